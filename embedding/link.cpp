// An object that stands for a file elsewhere: it keeps the way there and what the file showed last.
#include "embedding/application.h"
#include "embedding/look.h"
#include "embedding/open_file.h"
#include "embedding/server.h"
#include "embedding/texts.h"

#include <QBuffer>
#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QJsonDocument>
#include <QJsonObject>
#include <QPainter>

namespace embedding {
namespace {

const QString LinkStream = "Link", PictureStream = "Picture";

QDir folderOf(const QString &host) {
    return QFileInfo(host).absoluteDir();
}

// Where the file lies as seen from the host's: a folder that was copied or moved has its own. Else where it
// was.
QString placeOf(const QString &path, const QString &relative, const QString &host) {
    if (relative.isEmpty() || host.isEmpty()) return path;
    const QString own = QDir::cleanPath(folderOf(host).filePath(relative));
    return QFileInfo(own).isFile() ? own : path;
}

QString relativeTo(const QString &host, const QString &path) {
    return host.isEmpty() ? QString() : folderOf(host).relativeFilePath(path);
}

class FileLink : public Server, public Link {
public:
    explicit FileLink(Site &site) : m_site(site) {}

    bool load(const Storage &storage) override {
        const auto stream = storage.streams.find(LinkStream), picture = storage.streams.find(PictureStream);
        if (stream == storage.streams.end()) return false;
        const QJsonObject link = QJsonDocument::fromJson(stream->second).object();
        m_path = link["path"].toString();
        m_relative = link["relative"].toString();
        m_time = qint64(link["time"].toDouble());
        m_way = link["update"].toInt() == TbOleManual ? TbOleManual : TbOleAutomatic;
        if (picture != storage.streams.end()) m_picture.loadFromData(picture->second, "PNG");
        find();
        return !m_path.isEmpty();
    }
    Storage save() override {
        m_dirty = false;
        const QJsonObject link{
            {"path", m_path}, {"relative", m_relative}, {"time", double(m_time)}, {"update", int(m_way)}};
        QByteArray picture;
        QBuffer buffer(&picture);
        buffer.open(QIODevice::WriteOnly);
        m_picture.save(&buffer, "PNG");
        return {LinkType,
                {{LinkStream, QJsonDocument(link).toJson(QJsonDocument::Compact)}, {PictureStream, picture}}};
    }
    bool isDirty() override { return m_dirty; }

    FileContent file() override {
        QFile file(m_path);
        if (!file.open(QIODevice::ReadOnly)) return {};
        return {QFileInfo(m_path).fileName(), file.readAll()};
    }
    bool take(const FileContent &) override { return false; }

    std::vector<Verb> verbs() override { return {{textOf(Texts::Open), true}}; }
    Error doVerb(int verb) override {
        if (verb > 0) return Error::Failed;
        if (!QFileInfo(m_path).isFile()) return Error::SourceMissing;
        if (!opensSafely(head()) && !askToOpen(m_site.window(), m_path)) return Error::Cancelled;
        const auto failed = [alive = std::weak_ptr(m_alive), this](Error error) {
            if (!alive.expired()) m_site.failed(error);
        };
        if (!openWithDesktop(m_path, failed)) return Error::NoProgram;
        m_watch = std::make_unique<FileWatch>(m_path, [this] { written(); });
        return Error::None;
    }
    bool isOpen() override { return false; } // what is open is a file like any other

    QString title() override { return QFileInfo(m_path).fileName(); }
    QImage icon(int size) override { return iconOf(m_path, size); }
    QSize extent() override { return extentOf(picture()); }
    void draw(QPainter &painter, const QRectF &place) override { painter.drawImage(place, picture()); }
    QImage picture() override { return m_picture.isNull() ? iconWithTitle(icon(48), title()) : m_picture; }

    Link *link() override { return this; }
    QString source() override { return m_path; }
    void setSource(const QString &path) override {
        m_path = QFileInfo(path).absoluteFilePath();
        m_relative = relativeTo(m_site.hostFile(), m_path);
        m_time = 0;
        m_watch = nullptr;
        m_dirty = true;
    }
    TbOleUpdate way() override { return m_way; }
    void setWay(TbOleUpdate way) override {
        m_dirty = m_dirty || m_way != way;
        m_way = way;
    }
    bool isUpToDate() override { return m_time && timeOf(m_path) == m_time; }
    Error update() override {
        find();
        const qint64 time = timeOf(m_path);
        const FileContent content = file();
        if (content.name.isEmpty()) return Error::SourceMissing;
        m_time = time;
        m_picture = lookOf(content);
        m_dirty = true;
        m_site.changed();
        return Error::None;
    }

private:
    static qint64 timeOf(const QString &path) {
        const QFileInfo info(path);
        return info.isFile() ? info.lastModified().toMSecsSinceEpoch() : 0;
    }

    void find() {
        const QString now = placeOf(m_path, m_relative, m_site.hostFile());
        m_dirty = m_dirty || now != m_path;
        m_path = now;
    }

    FileContent head() {
        QFile file(m_path);
        file.open(QIODevice::ReadOnly);
        return {QFileInfo(m_path).fileName(), file.read(1 << 16)};
    }

    void written() {
        if (!m_watch->takeWritten() || m_way != TbOleAutomatic) return;
        const std::weak_ptr alive = m_alive;
        if (update() == Error::None && !alive.expired()) m_site.save();
    }

    Site &m_site;
    QString m_path, m_relative;
    qint64 m_time = 0; // of the file when it was read
    TbOleUpdate m_way = TbOleAutomatic;
    QImage m_picture;
    bool m_dirty = false;
    std::unique_ptr<FileWatch> m_watch;
    std::shared_ptr<int> m_alive = std::make_shared<int>();
};

} // namespace

std::unique_ptr<Server> makeLink(Site &site) {
    return std::make_unique<FileLink>(site);
}

std::unique_ptr<Server> linkTo(Site &site, const QString &path) {
    auto link = std::make_unique<FileLink>(site);
    link->setSource(path);
    return link;
}

Storage movedLink(Storage link, const QString &from, const QString &to) {
    QByteArray &stream = link.streams[LinkStream];
    QJsonObject told = QJsonDocument::fromJson(stream).object();
    const QString path = placeOf(told["path"].toString(), told["relative"].toString(), from);
    told["path"] = path;
    told["relative"] = relativeTo(to, path);
    stream = QJsonDocument(told).toJson(QJsonDocument::Compact);
    return link;
}

} // namespace embedding
