// A note: a styled text that is written in place.
#include "embedding/server.h"
#include "embedding/texts.h"

#include "platform/profile/profile.h"

#include <QAbstractTextDocumentLayout>
#include <QAction>
#include <QApplication>
#include <QBuffer>
#include <QIcon>
#include <QKeyEvent>
#include <QMenu>
#include <QMimeData>
#include <QMimeDatabase>
#include <QPainter>
#include <QStyle>
#include <QTextDocumentWriter>
#include <QTextEdit>
#include <QTextList>
#include <QToolBar>

namespace embedding {
namespace {

const QString NoteStream = "Note", SizeStream = "Size";
constexpr double UnitsPerDot = 2540.0 / 96;
constexpr QSize NewExtent(9000, 5000);
constexpr int Sharpness = 2;

// Notes come from elsewhere: they show the pictures that are written out in them, and nothing that they only
// name.
class Document : public QTextDocument {
public:
    using QTextDocument::QTextDocument;

protected:
    QVariant loadResource(int type, const QUrl &url) override {
        if (type != ImageResource) return {};
        if (url.scheme() == "data") {
            const QVariant own = QTextDocument::loadResource(type, url);
            if (own.typeId() == QMetaType::QPixmap || own.typeId() == QMetaType::QImage) return own;
        }
        static const QImage blank = [] {
            QImage image(16, 16, QImage::Format_ARGB32_Premultiplied);
            image.fill(Qt::transparent);
            return image;
        }();
        return blank; // without an answer Qt would take the name for a file's
    }
};

// Its own keys go before those of the host's commands.
class View : public QTextEdit {
public:
    std::map<QString, QAction *> keys;

protected:
    void insertFromMimeData(const QMimeData *source) override { // Qt 6.4 crashes at an empty clipboard
        if (!source->formats().isEmpty()) QTextEdit::insertFromMimeData(source);
    }
    bool event(QEvent *event) override {
        if (event->type() == QEvent::ShortcutOverride && actionOf(static_cast<QKeyEvent *>(event))) {
            event->accept();
            return true;
        }
        return QTextEdit::event(event);
    }
    void keyPressEvent(QKeyEvent *event) override {
        if (QAction *action = actionOf(event)) return action->trigger();
        QTextEdit::keyPressEvent(event);
        if (event->key() == Qt::Key_Return) event->accept(); // with Ctrl the host would leave the record
    }
    void mousePressEvent(QMouseEvent *event) override {
        QTextEdit::mousePressEvent(event);
        event->accept(); // the right button's too: the host's menu would cut or replace the whole note
    }

private:
    QAction *actionOf(const QKeyEvent *event) {
        const auto found = keys.find(QKeySequence(event->keyCombination()).toString());
        return found == keys.end() ? nullptr : found->second;
    }
};

void toggleBold(QTextEdit &view) {
    view.setFontWeight(view.fontWeight() > QFont::Normal ? QFont::Normal : QFont::Bold);
}
void toggleItalic(QTextEdit &view) {
    view.setFontItalic(!view.fontItalic());
}
void toggleUnderline(QTextEdit &view) {
    view.setFontUnderline(!view.fontUnderline());
}
template <int Step> void resizeText(QTextEdit &view) {
    const double size =
        view.fontPointSize() > 0 ? view.fontPointSize() : view.document()->defaultFont().pointSizeF();
    view.setFontPointSize(std::clamp(size + Step, 6.0, 96.0));
}
void toggleList(QTextEdit &view) {
    QTextCursor cursor = view.textCursor();
    if (QTextList *list = cursor.currentList()) {
        list->remove(cursor.block());
        QTextBlockFormat format = cursor.blockFormat();
        format.setIndent(0);
        cursor.setBlockFormat(format);
    } else {
        cursor.createList(QTextListFormat::ListDisc);
    }
}
template <Qt::GlobalColor Colour> void colourText(QTextEdit &view) {
    view.setTextColor(Colour);
}

struct Row {
    Texts text;
    const char *key, *icon; // as themes name it; null: in the menu only
    void (*run)(QTextEdit &);
};
constexpr Row rows[] = {
    {Texts::Bold, "Ctrl+B", "format-text-bold", toggleBold},
    {Texts::Italic, "Ctrl+I", "format-text-italic", toggleItalic},
    {Texts::Underline, "Ctrl+U", "format-text-underline", toggleUnderline},
    {Texts::Larger, nullptr, "format-font-size-more", resizeText<2>},
    {Texts::Smaller, nullptr, "format-font-size-less", resizeText<-2>},
    {Texts::List, nullptr, "format-list-unordered", toggleList},
    {Texts::Black, nullptr, nullptr, colourText<Qt::black>},
    {Texts::Red, nullptr, nullptr, colourText<Qt::darkRed>},
    {Texts::Blue, nullptr, nullptr, colourText<Qt::darkBlue>},
    {Texts::Green, nullptr, nullptr, colourText<Qt::darkGreen>},
};

class Note : public Server {
public:
    explicit Note(Site &site) : m_site(site) {
        m_text.setDocumentMargin(4);
        m_text.setModified(true);
    }

    bool load(const Storage &storage) override {
        const auto stream = storage.streams.find(NoteStream);
        if (stream == storage.streams.end()) return false;
        m_text.setHtml(QString::fromUtf8(stream->second));
        m_text.setModified(false);
        if (const auto size = storage.streams.find(SizeStream); size != storage.streams.end())
            setExtent({size->second.left(9).toInt(), size->second.mid(9).toInt()});
        return true;
    }
    Storage save() override {
        m_text.setModified(false);
        const QString size = QString("%1%2").arg(m_extent.width(), 9).arg(m_extent.height(), 9);
        return {NoteType, {{NoteStream, m_text.toHtml().toUtf8()}, {SizeStream, size.toLatin1()}}};
    }
    bool isDirty() override { return m_text.isModified(); }

    FileContent file() override {
        FileContent file{title() + ".odt", {}};
        QBuffer buffer(&file.bytes);
        buffer.open(QIODevice::WriteOnly);
        QTextDocumentWriter(&buffer, "ODF").write(&m_text);
        return file;
    }
    bool take(const FileContent &file) override {
        const QMimeType type = QMimeDatabase().mimeTypeForFileNameAndData(file.name, file.bytes);
        const QString text = fromAnyText(file.bytes);
        if (type.inherits("text/html")) {
            m_text.setHtml(text);
        } else if (type.inherits("text/markdown")) {
            m_text.setMarkdown(text);
        } else if (type.inherits("text/plain")) {
            m_text.setPlainText(text);
        } else {
            return false;
        }
        m_text.setModified(true);
        return true;
    }

    std::vector<Verb> verbs() override {
        return {{textOf(Texts::Edit), false}, {textOf(Texts::OpenOwn), false}};
    }
    Error doVerb(int verb) override {
        if (verb > 1) return Error::Failed;
        if (!m_editor.view) makeEditor();
        m_open = true;
        const Error error = m_site.edit(m_editor, verb == 1 || verb == TbOleOpen);
        if (error != Error::None) m_open = false;
        return error;
    }
    bool isOpen() override { return m_open; }
    void edited() override { m_open = false; }

    QString title() override {
        const QString line = m_text.firstBlock().text().simplified().left(40);
        return line.isEmpty() ? textOf(Texts::Note) : line;
    }
    QImage icon(int size) override {
        QIcon icon = QIcon::fromTheme("text-x-generic");
        if (icon.isNull()) icon = QApplication::style()->standardIcon(QStyle::SP_FileDialogDetailedView);
        return icon.pixmap({size, size}, 1).toImage();
    }
    QSize extent() override { return m_extent; }
    void setExtent(QSize extent) override { m_extent = extent.expandedTo({500, 500}); }
    bool composes() override { return true; }

    void draw(QPainter &painter, const QRectF &place) override {
        const QSizeF size = QSizeF(m_extent) / UnitsPerDot;
        const std::unique_ptr<QTextDocument> text(m_text.clone(
            &m_text)); // the editor has a width of its own; the copy asks its parent for pictures
        text->setTextWidth(size.width());
        painter.save();
        painter.translate(place.topLeft());
        painter.scale(place.width() / size.width(), place.height() / size.height());
        painter.setClipRect(QRectF({}, size), Qt::IntersectClip);
        text->drawContents(&painter, QRectF({}, size));
        painter.restore();
    }
    QImage picture() override {
        QImage image((QSizeF(m_extent) / UnitsPerDot * Sharpness).toSize(),
                     QImage::Format_ARGB32_Premultiplied);
        image.fill(Qt::transparent);
        image.setDotsPerMeterX(int(100000 / UnitsPerDot * Sharpness));
        image.setDotsPerMeterY(image.dotsPerMeterX());
        QPainter painter(&image);
        draw(painter, image.rect());
        return image;
    }

private:
    void makeEditor() {
        auto *view = new View;
        m_view.reset(view);
        view->setObjectName("note");
        view->setDocument(&m_text);
        view->setFrameShape(QFrame::NoFrame);
        m_menu = std::make_unique<QMenu>(textOf(Texts::NoteMenu));
        m_tools = std::make_unique<QToolBar>(textOf(Texts::Note));
        m_tools->setObjectName("noteTools");
        m_tools->setMovable(false);
        for (const Row &row : rows) {
            const QString text = textOf(row.text);
            QAction *action = m_menu->addAction(row.key ? text + '\t' + row.key : text);
            if (row.icon) {
                action->setIcon(QIcon::fromTheme(row.icon));
                action->setIconText(QString(text).remove('&'));
                m_tools->addAction(action);
            }
            if (row.key) view->keys[row.key] = action;
            QObject::connect(action, &QAction::triggered, view, [view, &row] { row.run(*view); });
        }
        m_editor = {view, {m_menu.get()}, m_tools.get()};
    }

    Site &m_site;
    Document m_text;
    QSize m_extent = NewExtent;
    bool m_open = false;
    Editor m_editor{};
    std::unique_ptr<View> m_view; // before its text
    std::unique_ptr<QMenu> m_menu;
    std::unique_ptr<QToolBar> m_tools;
};

} // namespace

std::unique_ptr<Server> makeNote(Site &site) {
    return std::make_unique<Note>(site);
}

} // namespace embedding
