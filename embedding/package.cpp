// An object that is a file: its bytes are kept, and the desktop's program opens it.
#include "embedding/application.h"
#include "embedding/look.h"
#include "embedding/open_file.h"
#include "embedding/server.h"
#include "embedding/texts.h"

#include "platform/profile/profile.h"

#include <QDir>
#include <QFile>
#include <QPainter>
#include <QtEndian>

namespace embedding {
namespace {

// The stream of packages as other systems have it: sizes, the name three times, the bytes. The names follow
// once more with all their characters.
const QString PackageStream = QString(QChar(1)) + "Ole10Native";

template <class Number> void put(QByteArray &bytes, Number value) {
    value = qToLittleEndian(value);
    bytes.append(reinterpret_cast<const char *>(&value), sizeof value);
}

void putWide(QByteArray &bytes, const QString &text) {
    put(bytes, quint32(text.size()));
    for (QChar c : text)
        put(bytes, quint16(c.unicode()));
}

QByteArray toStream(const FileContent &file) {
    const QByteArray name = toWindowsText(file.name) + '\0';
    QByteArray stream;
    stream.reserve(file.bytes.size() + 8 * name.size() + 64);
    put(stream, quint32(0));
    put(stream, quint16(2));
    stream += name + name;
    put(stream, quint32(0x30000));
    put(stream, quint32(name.size()));
    stream += name;
    put(stream, quint32(file.bytes.size()));
    stream += file.bytes;
    for (int i = 0; i < 3; ++i)
        putWide(stream, file.name);
    qToLittleEndian(quint32(stream.size() - 4), stream.data());
    return stream;
}

class Reader {
public:
    explicit Reader(const QByteArray &bytes) : m_bytes(bytes) {}
    bool good() const { return m_good; }
    template <class Number> Number number() {
        const QByteArray raw = bytes(sizeof(Number));
        return m_good ? qFromLittleEndian<Number>(raw.constData()) : Number(0);
    }
    QByteArray bytes(qsizetype size) {
        m_good = m_good && size >= 0 && size <= m_bytes.size() - m_at;
        if (!m_good) return {};
        m_at += size;
        return m_bytes.mid(m_at - size, size);
    }
    QByteArray text() {
        const qsizetype end = m_bytes.indexOf('\0', m_at);
        const QByteArray found = bytes(end < 0 ? -1 : end - m_at);
        bytes(1);
        return found;
    }
    QString wideText() {
        const QByteArray raw = bytes(qsizetype(number<quint32>()) * 2);
        QString text;
        for (qsizetype i = 0; i < raw.size(); i += 2)
            text += QChar(qFromLittleEndian<quint16>(raw.constData() + i));
        return text;
    }

private:
    const QByteArray &m_bytes;
    qsizetype m_at = 0;
    bool m_good = true;
};

std::optional<FileContent> fromStream(const QByteArray &stream) {
    Reader reader(stream);
    reader.number<quint32>();
    reader.number<quint16>();
    const QByteArray label = reader.text();
    reader.text();
    reader.number<quint32>();
    reader.bytes(reader.number<quint32>());
    FileContent file;
    file.bytes = reader.bytes(reader.number<quint32>());
    if (!reader.good()) return {};
    reader.wideText();
    const QString name = reader.wideText();
    file.name = plainName(reader.good() && !name.isEmpty() ? name : fromWindowsText(label));
    return file;
}

class Package : public Server {
public:
    explicit Package(Site &site) : m_site(site) {}

    bool load(const Storage &storage) override {
        const auto stream = storage.streams.find(PackageStream);
        std::optional<FileContent> file;
        if (stream != storage.streams.end()) file = fromStream(stream->second);
        if (!file || !take(*file)) return false;
        m_dirty = false;
        return true;
    }
    Storage save() override {
        m_dirty = false;
        return {PackageType, {{PackageStream, toStream(m_file)}}};
    }
    bool isDirty() override {
        readBack();
        return m_dirty;
    }

    FileContent file() override { return m_file; }
    bool take(const FileContent &file) override {
        m_file = {plainName(file.name), file.bytes};
        m_picture = {};
        m_dirty = true;
        return true;
    }

    std::vector<Verb> verbs() override { return {{textOf(Texts::Open), false}}; }
    Error doVerb(int verb) override {
        if (verb > 0) return Error::Failed;
        if (!opensSafely(m_file) && !askToOpen(m_site.window(), m_file.name)) return Error::Cancelled;
        if (!m_watch && !write()) return Error::Failed;
        const auto failed = [alive = std::weak_ptr(m_alive), this](Error error) {
            if (alive.expired()) return;
            end();
            m_site.failed(error);
        };
        if (openWithDesktop(m_path, failed)) return Error::None;
        end();
        return Error::NoProgram;
    }
    bool isOpen() override { return m_watch != nullptr; }

    QString title() override { return m_file.name; }
    QImage icon(int size) override { return iconOf(m_file.name, size); }
    QSize extent() override { return extentOf(picture()); }
    void draw(QPainter &painter, const QRectF &place) override { painter.drawImage(place, picture()); }
    QImage picture() override {
        if (m_picture.isNull()) m_picture = lookOf(m_file);
        return m_picture;
    }

private:
    // The folder is told before anybody can change the file in it.
    bool write() {
        const QString folder = makePrivateFolder(application().folder);
        if (folder.isEmpty()) return false;
        m_path = folder + '/' + m_file.name;
        QFile file(m_path);
        const bool whole = file.open(QIODevice::WriteOnly | QIODevice::NewOnly) &&
                           file.write(m_file.bytes) == m_file.bytes.size() && file.flush();
        file.close();
        if (!whole) { // a full disk
            QDir(folder).removeRecursively();
            return false;
        }
        m_watch = std::make_unique<FileWatch>(m_path, [this] { written(); });
        m_site.shown(true, folder);
        return true;
    }

    void written() {
        if (!readBack()) return;
        const std::weak_ptr alive = m_alive;
        m_site.changed();
        if (!alive.expired()) m_site.save();
    }

    // What the program has saved. True when that is new.
    bool readBack() {
        QFile file(m_path);
        if (!m_watch || !m_watch->takeWritten() || !file.open(QIODevice::ReadOnly)) return false;
        QByteArray bytes = file.readAll();
        if (file.error() != QFile::NoError || bytes == m_file.bytes) return false;
        m_file.bytes = std::move(bytes);
        m_picture = {};
        return m_dirty = true;
    }

    void end() {
        if (!m_watch) return;
        m_watch = nullptr;
        m_site.shown(false);
    }

    Site &m_site;
    FileContent m_file;
    QImage m_picture;
    bool m_dirty = false;
    QString m_path;
    std::unique_ptr<FileWatch> m_watch;
    std::shared_ptr<int> m_alive = std::make_shared<int>();
};

} // namespace

std::unique_ptr<Server> makePackage(Site &site) {
    return std::make_unique<Package>(site);
}

} // namespace embedding
