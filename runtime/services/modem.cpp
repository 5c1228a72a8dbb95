// A modem on a serial line, told by short texts what to do.
#include "runtime/services/phone.h"

#include <QDialog>
#include <QFile>
#include <QRegularExpression>
#include <QTimer>
#include <asm/termbits.h> // speeds that termios.h does not know
#include <fcntl.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <unistd.h>

namespace services {
namespace {

class SerialLine {
public:
    SerialLine(const QString &device, int speed)
        : m_file(::open(QFile::encodeName(device).constData(), O_RDWR | O_NOCTTY | O_NONBLOCK | O_CLOEXEC)) {
        termios2 settings;
        if (m_file < 0 || ioctl(m_file, TCGETS2, &settings) != 0) return; // a serial line has some
        settings.c_iflag = IGNBRK | IGNPAR;
        settings.c_oflag = 0;
        settings.c_lflag = 0;
        settings.c_cflag = CS8 | CREAD | CLOCAL | HUPCL | BOTHER;
        settings.c_ispeed = settings.c_ospeed = unsigned(speed);
        m_works = ioctl(m_file, TCSETS2, &settings) == 0;
    }
    ~SerialLine() {
        if (m_file >= 0) ::close(m_file);
    }
    SerialLine(const SerialLine &) = delete;
    SerialLine &operator=(const SerialLine &) = delete;

    bool works() const { return m_works; }
    bool write(QByteArray text) {
        constexpr int Patience = 3000;
        while (!text.isEmpty()) {
            pollfd ready{m_file, POLLOUT, 0};
            if (poll(&ready, 1, Patience) != 1) return false;
            const ssize_t written = ::write(m_file, text.constData(), size_t(text.size()));
            if (written <= 0) return false;
            text.remove(0, written);
        }
        // What is still on its way would be lost with the line.
        return ioctl(m_file, TCSBRK, 1) == 0;
    }

private:
    int m_file;
    bool m_works = false;
};

QString deviceOf(const QString &port) {
    static const QRegularExpression named("^COM([1-9])$", QRegularExpression::CaseInsensitiveOption);
    const QRegularExpressionMatch match = named.match(port.trimmed());
    return match.hasMatch() ? "/dev/ttyS" + QString::number(match.captured(1).toInt() - 1) : port.trimmed();
}

// Time to lift the receiver, before the modem leaves the line.
void waitForReceiver() {
    constexpr int Countdown = 1591, Left = 3, Seconds = 60, Step = 5;
    dialogs::Dialog dialog(Countdown, {std::to_string(Seconds)});
    if (!dialog.widget()) return;
    int left = Seconds;
    QTimer timer;
    QObject::connect(&timer, &QTimer::timeout, dialog.widget(), [&] {
        left -= Step;
        dialog.setTexts({std::to_string(left)});
        if (left <= 0) dialog.widget()->close();
    });
    timer.start(Step * 1000);
    while (dialog.next() == Left) {
    }
}

} // namespace

Failure dialWithModem(const QString &number) {
    using namespace DialSetting;
    SerialLine line(deviceOf(dialSetting(Port)), dialSetting(Speed).toInt());
    if (!line.works()) return Fail::NotAvailable;
    const QString command = dialSetting(Setup) + dialSetting(Command) + number + '\r';
    if (!line.write(command.toLatin1())) return Fail::NotAvailable;
    waitForReceiver();
    return line.write((dialSetting(HangUp) + '\r').toLatin1()) ? Fail::None : Fail::NotAvailable;
}

} // namespace services
