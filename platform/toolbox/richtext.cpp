#include "platform/toolbox/richtext.h"

#include "platform/toolbox/fonts.h"

#include <QRegularExpression>
#include <QTextBlock>
#include <QTextDocument>
#include <QTextTable>
#include <algorithm>

namespace toolbox {
namespace {

class Closed : public QTextDocument {
protected:
    QVariant loadResource(int, const QUrl &) override { return QByteArray(); }
};

int sizeOf(const QTextCharFormat &format) {
    static constexpr int Steps[] = {8, 10, 12, 14, 18, 24, 36};
    if (format.hasProperty(QTextFormat::FontPointSize)) return int(format.fontPointSize() + 0.5);
    if (format.hasProperty(QTextFormat::FontPixelSize))
        return format.intProperty(QTextFormat::FontPixelSize) * 3 / 4;
    return Steps[std::clamp(format.intProperty(QTextFormat::FontSizeAdjustment) + 2, 0, 6)];
}

// Colours are chosen for what lies behind them, which does not come along: white letters of a dark page would
// stand on white.
bool hasOwnBackground(const QTextBlock &block, const QTextCharFormat &format) {
    const auto isSet = [](const QBrush &brush) { return brush.style() != Qt::NoBrush; };
    std::vector<QBrush> behind{format.background(), block.blockFormat().background()};
    const QTextCursor place(block);
    if (const QTextTable *table = place.currentTable())
        behind.push_back(table->cellAt(block.position()).format().background());
    for (const QTextFrame *frame = place.currentFrame(); frame; frame = frame->parentFrame())
        behind.push_back(frame->frameFormat().background());
    const auto nearest = std::ranges::find_if(behind, isSet);
    return nearest != behind.end() && nearest->color() != Qt::white && nearest->color().alpha() > 0;
}

CharStyle styleOf(const QTextCharFormat &format, bool coloured) {
    CharStyle style;
    const QStringList families = format.fontFamilies().toStringList();
    if (!families.isEmpty() && !families[0].isEmpty()) style.text.font = fontNumber(families[0]);
    style.text.size = int16_t(std::clamp(sizeOf(format), 4, 500));
    const auto face = [&](bool on, int bit) {
        if (on) style.text.face = uint16_t(style.text.face | bit);
    };
    face(format.fontWeight() >= QFont::DemiBold, Face::Bold);
    face(format.fontItalic(), Face::Italic);
    face(format.fontUnderline() && !format.isAnchor(), Face::Underline);
    face(format.fontStrikeOut(), Face::StrikeThrough);
    face(format.verticalAlignment() == QTextCharFormat::AlignSuperScript, Face::Superscript);
    face(format.verticalAlignment() == QTextCharFormat::AlignSubScript, Face::Subscript);
    if (coloured && format.foreground().style() == Qt::SolidPattern && !format.isAnchor()) {
        const QColor colour = format.foreground().color();
        style.colour = {uint16_t(colour.red() * 257), uint16_t(colour.green() * 257),
                        uint16_t(colour.blue() * 257)};
    }
    return style;
}

QString cssOf(const CharStyle &style) {
    const QColor colour(style.colour.red >> 8, style.colour.green >> 8, style.colour.blue >> 8);
    QString css = QString("font-size:%1pt;color:%2").arg(style.text.size).arg(colour.name());
    if (const QString font = fontName(style.text.font); !font.isEmpty())
        css += ";font-family:'" + QString(font).remove('\'').toHtmlEscaped() + '\'';
    const auto add = [&](int bit, const char *text) {
        if (style.text.face & bit) css += text;
    };
    add(Face::Bold, ";font-weight:bold");
    add(Face::Italic, ";font-style:italic");
    const bool underlined = style.text.face & (Face::Underline | Face::WordUnderline | Face::DoubleUnderline);
    if (underlined || style.text.face & Face::StrikeThrough)
        css += QString(";text-decoration:") + (underlined ? "underline " : "") +
               (style.text.face & Face::StrikeThrough ? "line-through" : "");
    return css;
}

// Other programs hand over cells of a sheet as a table, which has an empty block before and behind it.
struct Place {
    explicit Place(const QTextBlock &block) : table(QTextCursor(block).currentTable()) {
        if (!table) return;
        const QTextTableCell cell = table->cellAt(block.position());
        row = cell.row();
        column = cell.column();
    }
    bool operator==(const Place &) const = default;

    const QTextTable *table;
    int row = 0, column = 0;
};

bool isBesideTable(const QTextBlock &block) {
    if (!block.text().trimmed().isEmpty()) return false;
    const auto isOutside = [&](const QTextBlock &other) {
        const QTextTable *table = other.isValid() ? QTextCursor(other).currentTable() : nullptr;
        return table &&
               (block.position() < table->firstPosition() || block.position() > table->lastPosition());
    };
    return isOutside(block.previous()) || isOutside(block.next());
}

// The line end that stands last in a block is not seen, nor are blanks, unless the other program says so.
void dropUnseenEnd(StyledText &text, size_t start, std::string_view unseen) {
    for (const char end : unseen)
        if (text.text.size() > start && text.text.back() == end) text.text.pop_back();
    while (text.styles.size() > 1 && text.styles.back().start >= int(text.text.size()))
        text.styles.pop_back();
}

// What parts two blocks in a text: cells of a row stand in columns.
Text between(const Place &last, const Place &next) {
    if (!next.table || next.table != last.table || next == last) return "\r";
    if (next.row == last.row) return Text(size_t(std::max(1, next.column - last.column)), '\t');
    return "\r" + Text(size_t(next.column), '\t');
}

} // namespace

static QString linesOf(const StyledText &text) {
    QString html = "<meta charset=\"utf-8\"><p style=\"white-space:pre-wrap;margin:0\">";
    const auto part = [&](size_t from, size_t to) {
        return toQString(text.text.substr(from, to - from))
            .toHtmlEscaped()
            .replace('\t', "&#9;") // else word processors make one blank of them
            .replace("  ", "&#32;&#32;")
            .replace('\n', "</span></p><p style=\"white-space:pre-wrap;margin:0\"><span>");
    };
    if (text.styles.empty()) return html + "<span>" + part(0, text.text.size()) + "</span></p>";
    for (size_t i = 0; i < text.styles.size(); ++i) {
        const size_t from = std::min(size_t(std::max(0, text.styles[i].start)), text.text.size());
        const size_t to =
            i + 1 < text.styles.size() ? size_t(std::max(0, text.styles[i + 1].start)) : text.text.size();
        if (from >= to) continue;
        const QString span = "<span style=\"" + cssOf(text.styles[i].style) + "\">";
        QString piece = span + part(from, std::min(to, text.text.size())).replace("<span>", span) + "</span>";
        const auto put = [&](int bit, const QString &tag) { // what word processors read from no style
            if (text.styles[i].style.text.face & bit)
                piece.replace("<span", '<' + tag + "><span").replace("</span>", "</span></" + tag + '>');
        };
        put(Face::Superscript, "sup");
        put(Face::Subscript, "sub");
        html += piece;
    }
    return html + "</p>";
}

QString toHtml(const StyledText &text) {
    static const QRegularExpression empty("></span>((</su[bp]>)*</p>)");
    return linesOf(text).replace(empty, "><br></span>\\1"); // else an empty line has no height
}

StyledText fromHtml(const QString &html) {
    Closed document;
    document.setHtml(html.left(LongestHtml));
    StyledText result;
    bool styled = false;
    const bool isOwn = html.contains("white-space:pre-wrap"); // as toHtml() has it
    const std::string_view unseen = isOwn ? "\r" : " \r ";
    std::optional<Place> last;
    for (QTextBlock block = document.begin(); block.isValid(); block = block.next()) {
        if (isBesideTable(block)) continue;
        const Place place(block);
        if (last) result.text += between(*last, place);
        last = place;
        const size_t start = result.text.size();
        for (auto it = block.begin(); !it.atEnd(); ++it) {
            QString characters = it.fragment().text();
            characters.remove(QChar::ObjectReplacementCharacter);
            characters.replace(QChar::LineSeparator, '\n');
            if (!isOwn) characters.replace(QChar::Nbsp, ' '); // "Mario Rossi" is found as it is typed
            const Text piece = toText(characters);
            if (piece.empty()) continue;
            const QTextCharFormat format = it.fragment().charFormat();
            const CharStyle style = styleOf(format, !hasOwnBackground(block, format));
            styled = styled || style != CharStyle();
            // The first run covers what stands before it.
            if (result.styles.empty() || result.styles.back().style != style)
                result.styles.push_back({result.styles.empty() ? 0 : int(result.text.size()), style});
            result.text += piece;
        }
        dropUnseenEnd(result, start, unseen);
    }
    if (!styled) result.styles.clear();
    return result;
}

} // namespace toolbox
