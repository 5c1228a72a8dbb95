// An object of another system's program, which nobody here can open. It stays as it came, byte for byte;
// where the document in it can be told from the rest, it can become a file.
#include "embedding/look.h"
#include "embedding/server.h"
#include "embedding/texts.h"

#include "platform/profile/profile.h"

#include <QMimeDatabase>
#include <QPainter>
#include <QtEndian>
#include <algorithm>

namespace embedding {
namespace {

const QString DescriptionStream = QString(QChar(1)) + "CompObj";
constexpr int DescriptionStart = 28; // behind it the kind's name with its length

// Programs that keep their document as the object itself: a file of the former kind, as it is.
constexpr std::pair<const char *, const char *> wholeDocuments[] = {{"WordDocument", "doc"},
                                                                    {"Workbook", "xls"},
                                                                    {"Book", "xls"},
                                                                    {"PowerPoint Document", "ppt"},
                                                                    {"VisioDocument", "vsd"}};
// Others put a file of theirs into one stream.
const QString PictureStream = QString(QChar(1)) + "Ole10Native";
const QString documentStreams[] = {"Package", "EmbeddedOdf", "CONTENTS", PictureStream};
// These archives are told apart by the list of what is in them.
constexpr std::pair<const char *, const char *> archives[] = {
    {"wordprocessingml.document.main+xml", "docx"},
    {"spreadsheetml.sheet.main+xml", "xlsx"},
    {"ms-excel.sheet.binary.macroEnabled.main", "xlsb"},
    {"presentationml.presentation.main+xml", "pptx"}};

QString endingOf(const QByteArray &file) {
    const QByteArray list = zipMember(file, "[Content_Types].xml", 1 << 20);
    for (const auto &[type, ending] : archives)
        if (list.contains(type)) return ending;
    return QMimeDatabase().mimeTypeForData(file).preferredSuffix();
}

// A picture from a paint program stands behind its length.
QByteArray documentIn(const QString &name, const QByteArray &stream) {
    return name == PictureStream ? stream.mid(4) : stream;
}

class Foreign : public Server {
public:
    bool load(const Storage &storage) override {
        m_storage = storage;
        return !storage.whole.isEmpty();
    }
    Storage save() override { return m_storage; }
    bool isDirty() override { return false; }

    FileContent file() override {
        for (const auto &[stream, ending] : wholeDocuments)
            if (m_storage.streams.contains(stream)) return {title() + '.' + ending, m_storage.whole};
        for (const QString &name : documentStreams) {
            const auto stream = m_storage.streams.find(name);
            if (stream == m_storage.streams.end()) continue;
            const QByteArray document = documentIn(name, stream->second);
            if (const QString ending = endingOf(document); !ending.isEmpty())
                return {title() + '.' + ending, document};
        }
        return {};
    }
    bool take(const FileContent &) override { return false; }

    std::vector<Verb> verbs() override { return {}; }
    Error doVerb(int) override { return Error::UnknownKind; }
    bool isOpen() override { return false; }

    QString title() override {
        const auto stream = m_storage.streams.find(DescriptionStream);
        const QByteArray bytes = stream == m_storage.streams.end() ? QByteArray() : stream->second;
        const qsizetype start = DescriptionStart + 4;
        if (bytes.size() <= start) return textOf(Texts::UnknownKind);
        const quint32 length =
            std::min(qFromLittleEndian<quint32>(bytes.constData() + DescriptionStart), quint32(80));
        const QString name = fromWindowsText(bytes.mid(start, length).constData()).simplified();
        return name.isEmpty() ? textOf(Texts::UnknownKind) : name;
    }
    QImage icon(int size) override { return iconOf(file().name, size); }
    QSize extent() override { return extentOf(picture()); }
    void draw(QPainter &painter, const QRectF &place) override { painter.drawImage(place, picture()); }
    QImage picture() override { return iconWithTitle(icon(48), title()); }

private:
    Storage m_storage;
};

} // namespace

std::unique_ptr<Server> makeForeign() {
    return std::make_unique<Foreign>();
}

} // namespace embedding
