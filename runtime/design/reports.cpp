// Lists of a file's fields and scripts on paper, or in a PDF.
#include "platform/toolbox/fonts.h"
#include "runtime/design/design.h"
#include "runtime/documents/scripts.h"
#include "runtime/pages/output.h"
#include "runtime/pages/setup.h"

#include <QDate>

namespace design {
namespace {

enum Item { Ok = 1, Cancel = 2, Fields = 3, Scripts = 4, Printer = 5, Pdf = 6 };
constexpr int Texts = 8320, PointSize = 9, ColumnGap = 8;

struct Report {
    Text title;
    std::array<Text, 3> heads;
    std::vector<std::array<Text, 3>> lines;
};

// ---- What they tell

Report fieldReport(Document &document) {
    Report report{
        GetIndString(Texts, 1), {GetIndString(Texts, 3), GetIndString(Texts, 4), GetIndString(Texts, 5)}, {}};
    for (const Bytes &field : fieldsInOrder(document)) {
        FieldDefinition definition;
        if (!GetFieldDefinition(document, field, definition)) continue;
        report.lines.push_back(
            {fieldName(document, {{}, field}), fieldTypeText(definition), fieldRulesText(document, field)});
    }
    return report;
}

Report scriptReport(Document &document) {
    Report report{
        GetIndString(Texts, 2), {GetIndString(Texts, 6), GetIndString(Texts, 7), GetIndString(Texts, 8)}, {}};
    for (const ScriptName &name : scriptNames(document)) {
        const Answer<Script> script = loadScript(document, name.key);
        if (!script) continue;
        Text shown = name.name;
        for (const Step &step : script->steps)
            report.lines.push_back(
                {std::exchange(shown, {}), stepName(step.code), stepText(document, name.key, step)});
        if (script->steps.empty()) report.lines.push_back({shown, {}, {}});
    }
    return report;
}

// ---- On pages

std::vector<QString> wrapped(const TextStyle &style, const Text &text, int width) {
    std::vector<QString> lines;
    for (const QString &paragraph : toQString(text).split('\r')) {
        QString line;
        for (QString word : paragraph.split(' ')) {
            while (textWidth(style, QStringView(word)) > width &&
                   word.size() > 1) { // longer than a line: cut where it must be
                qsizetype fits = word.size() - 1;
                while (fits > 1 && textWidth(style, QStringView(word).left(fits)) > width)
                    --fits;
                if (!line.isEmpty()) lines.push_back(std::exchange(line, {}));
                lines.push_back(word.left(fits));
                word = word.mid(fits);
            }
            const QString longer = line.isEmpty() ? word : line + ' ' + word;
            if (textWidth(style, QStringView(longer)) <= width || line.isEmpty()) {
                line = longer;
                continue;
            }
            lines.push_back(line);
            line = word;
        }
        lines.push_back(line);
    }
    return lines;
}

class Writer {
public:
    Writer(pages::Output &output, const pages::Sheet &sheet, Text file, const Report &report)
        : m_output(output), m_report(report), m_file(std::move(file)), m_left(sheet.margins.left),
          m_top(sheet.margins.top), m_right(sheet.width - sheet.margins.right),
          m_bottom(sheet.height - sheet.margins.bottom) {
        const int width = m_right - m_left;
        const int widths[] = {width * 3 / 10, width * 25 / 100, width * 45 / 100};
        int at = m_left;
        for (int i = 0; i < 3; ++i) {
            m_columns[size_t(i)] = at;
            m_widths[size_t(i)] = widths[i] - ColumnGap;
            at += widths[i];
        }
        const FontInfo font = fontInfo(m_style);
        m_height = font.ascent + font.descent + font.leading + 3;
    }

    Failure write() {
        if (Failure failure = newPage()) return failure;
        for (const std::array<Text, 3> &line : m_report.lines) {
            std::array<std::vector<QString>, 3> cells;
            size_t rows = 1;
            for (size_t i = 0; i < 3; ++i) {
                cells[i] = wrapped(m_style, line[i], m_widths[i]);
                rows = std::max(rows, cells[i].size());
            }
            for (size_t row = 0; row < rows; ++row) { // at least one line a page, however low it is
                if (m_at + m_height > m_bottom - 2 * m_height && m_linesHere > 0)
                    if (Failure failure = newPage()) return failure;
                for (size_t i = 0; i < 3; ++i)
                    if (row < cells[i].size()) draw(m_columns[i], toText(cells[i][row]));
                m_at += m_height;
                ++m_linesHere;
            }
        }
        return m_output.end();
    }

private:
    void draw(int left, const Text &text) {
        m_page->moveTo(left, m_at);
        m_page->drawString(text);
    }

    Failure newPage() {
        m_page = m_output.page();
        if (!m_page) return m_output.failure() ? m_output.failure() : Failure(Fail::PrintFailed);
        ++m_number;
        m_linesHere = 0;
        TextStyle bold = m_style;
        bold.face = Face::Bold;
        m_page->textStyle(bold);
        m_at = m_top + m_height;
        for (size_t i = 0; i < 3; ++i)
            draw(m_columns[i], m_report.heads[i]);
        m_page->moveTo(m_left, m_at + 4);
        m_page->lineTo(m_right, m_at + 4);
        m_page->textStyle(m_style);
        m_at = m_bottom;
        const Text page = "- " + std::to_string(m_number) + " -", title = m_file + " - " + m_report.title;
        draw(m_left, toText(QDate::currentDate().toString("dd/MM/yyyy")));
        draw((m_left + m_right - int(textWidth(m_style, title))) / 2, title);
        draw(m_right - int(textWidth(m_style, page)), page);
        m_at = m_top + 2 * m_height + 8;
        return {};
    }

    pages::Output &m_output;
    const Report &m_report;
    Text m_file;
    int m_left, m_top, m_right, m_bottom, m_height = 12, m_at = 0, m_number = 0, m_linesHere = 0;
    std::array<int, 3> m_columns{}, m_widths{};
    TextStyle m_style{ApplicationFont, PointSize, Face::Plain};
    Canvas *m_page = nullptr;
};

Failure printReport(CommandCall &call) {
    Document &document = call.window->document();
    dialogs::Dialog dialog(8320);
    const Text printer = pages::usualOrOwn();
    const bool hasPrinter = !printer.empty() || pages::hasPrinter({});
    dialog.setChecked(Fields);
    dialog.setChecked(hasPrinter ? Printer : Pdf);
    dialog.enable(Printer, hasPrinter);
    if (!confirmed(dialog)) return Fail::Stopped;
    for (const Relationship &each : relationships(document))
        relatedDocument(document, each.key); // their fields have names
    const Report report = dialog.checked(Fields) ? fieldReport(document) : scriptReport(document);
    std::unique_ptr<pages::Output> output;
    if (dialog.checked(Pdf)) {
        const std::string path = questions().saveFile(
            report.title,
            folderForFiles(document) + "/" +
                toQString(document.title() + " - " + report.title + ".pdf").toStdString(),
            "PDF (*.pdf)");
        if (path.empty()) return Fail::Stopped;
        output = pages::toPdf(path);
    } else {
        output = pages::toPrinter(printer);
    }
    const pages::Sheet sheet = pages::setupOf(document).sheet();
    if (Failure failure = output->begin(report.title, sheet, 100)) return failure;
    return Writer(*output, sheet, document.title(), report).write();
}

bool mayList(const CommandCall &call) {
    return call.window->document().may(PrivilegeFullAccess);
}

} // namespace

void addReportCommands() {
    static const CommandRow rows[] = {
        {Do::PrintDefinitions, Needs::Window | Needs::Print, Leave::Record, mayList, printReport, nullptr}};
    addCommands(rows);
}

} // namespace design
