#include "platform/toolbox/postscript.h"

#include <QCryptographicHash>
#include <QDeadlineTimer>
#include <QProcess>
#include <QSet>
#include <QStandardPaths>
#include <cstdint>
#include <mutex>

namespace toolbox {
namespace {

constexpr int LongestDrawing = 15'000; // milliseconds
constexpr std::string_view Bounds = "%%BoundingBox:";

uint32_t lowFirst(std::string_view bytes, size_t at) {
    uint32_t value = 0;
    for (size_t i = 4; i-- > 0;)
        value = value << 8 | uint8_t(bytes[at + i]);
    return value;
}

// Some files have the program between a head and a preview.
std::string_view programIn(std::string_view eps) {
    constexpr size_t Head = 30;
    if (!eps.starts_with("\xC5\xD0\xD3\xC6")) return eps;
    if (eps.size() < Head) return {};
    const size_t start = lowFirst(eps, 4), length = lowFirst(eps, 8);
    if (start < Head || start > eps.size() || length > eps.size() - start) return {};
    return eps.substr(start, length);
}

// Programs that did not end in time.
class Endless {
public:
    bool contains(const QByteArray &program) {
        const std::lock_guard lock(m_mutex);
        return m_programs.contains(program);
    }
    void add(const QByteArray &program) {
        const std::lock_guard lock(m_mutex);
        m_programs.insert(program);
    }

private:
    std::mutex m_mutex;
    QSet<QByteArray> m_programs;
} endless;

enum class End { Done, TooLate, Unwanted };

// Takes up to `most` bytes of what the process answers.
End listen(QProcess &process, qsizetype most, const std::function<bool()> &isWanted, QByteArray &answer) {
    constexpr int Pause = 100; // milliseconds
    const QDeadlineTimer end(LongestDrawing);
    while (answer.size() < most) {
        const bool more = process.waitForReadyRead(Pause);
        answer += process.read(most - answer.size());
        if (!more && process.state() == QProcess::NotRunning) return End::Done;
        if (isWanted && !isWanted()) return End::Unwanted;
        if (end.hasExpired()) return End::TooLate;
    }
    return End::Done;
}

} // namespace

QRect PostScriptBounds(std::string_view eps) {
    const std::string_view program = programIn(eps);
    // At the end where the head says so.
    for (size_t at = program.find(Bounds); at != program.npos; at = program.find(Bounds, at + 1)) {
        const std::string_view line = program.substr(at + Bounds.size(), 100);
        const QByteArray numbers = QByteArray(line.data(), qsizetype(line.find_first_of("\r\n") == line.npos
                                                                         ? line.size()
                                                                         : line.find_first_of("\r\n")))
                                       .simplified();
        const QList<QByteArray> sides = numbers.split(' ');
        if (sides.size() < 4) continue;
        int side[4];
        bool sound = true;
        for (int i = 0; i < 4; ++i) {
            bool isNumber = false;
            const double value = sides[i].toDouble(&isNumber);
            sound = sound && isNumber && std::abs(value) < 32767;
            side[i] = sound ? int(value) : 0;
        }
        const QRect bounds(side[0], side[1], side[2] - side[0], side[3] - side[1]);
        if (sound && bounds.width() > 0 && bounds.height() > 0) return bounds;
    }
    return {};
}

QImage DrawPostScript(std::string_view eps, QSize dots, const std::function<bool()> &isWanted) {
    const std::string_view program = programIn(eps);
    const QRect bounds = PostScriptBounds(eps);
    if (!bounds.isValid() || dots.isEmpty()) return {};
    const QString ghostscript = QStandardPaths::findExecutable("gs");
    if (ghostscript.isEmpty()) return {};
    const QByteArray known =
        QCryptographicHash::hash({program.data(), qsizetype(program.size())}, QCryptographicHash::Sha256);
    if (endless.contains(known)) return {};
    const auto perInch = [](int dots, int points) { return QString::number(dots * 72.0 / points, 'f', 4); };
    QProcess process;
    process.setStandardErrorFile(QProcess::nullDevice());
    process.start(
        ghostscript,
        {"-q", "-dSAFER", "-dBATCH", "-dNOPAUSE", "-sDEVICE=pngalpha", "-dTextAlphaBits=4",
         "-dGraphicsAlphaBits=4", QString("-g%1x%2").arg(dots.width()).arg(dots.height()),
         "-r" + perInch(dots.width(), bounds.width()) + 'x' + perInch(dots.height(), bounds.height()),
         "-sOutputFile=-", "-sstdout=%stderr", "-c",
         QString("%1 %2 translate").arg(-bounds.x()).arg(-bounds.y()), "-f", "-"});
    process.write(program.data(), qint64(program.size()));
    process.write("\nshowpage\n"); // where the program has none of its own; the first page counts
    process.closeWriteChannel();
    // Only the first page is wanted, which is no longer than its dots are when nothing can be packed.
    const qsizetype page = qsizetype(dots.width()) * dots.height() * 4, most = page + page / 16 + 65'536;
    QByteArray answer;
    const End end = listen(process, most, isWanted, answer);
    if (end == End::TooLate) endless.add(known);
    process.kill();
    process.waitForFinished();
    return end == End::Done ? QImage::fromData(answer, "PNG") : QImage();
}

} // namespace toolbox
