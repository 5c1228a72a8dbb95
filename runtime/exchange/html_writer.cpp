// A page with one table.
#include "runtime/exchange/outfile.h"

namespace exchange {
namespace {

class HtmlWriter : public FileWriter {
    using FileWriter::FileWriter;

    void header() override {
        m_out.line("<!DOCTYPE html>");
        m_out.line("<HTML>");
        m_out.line("<HEAD><META HTTP-EQUIV=\"Content-Type\" CONTENT=\"text/html; charset=utf-8\"><TITLE>" +
                   escaped(m_options.title) + "</TITLE></HEAD>");
        m_out.line("<BODY><TABLE BORDER=1>").line("<TR>");
        for (const Column &column : m_columns)
            m_out.line("<TH>" + escaped(column.name) + "</TH>");
        m_out.line("</TR>");
    }

    Failure write(const Row &row) override {
        m_out.line("<TR>");
        for (size_t i = 0; i < row.size(); ++i) {
            const bool repeats = m_columns[i].repetitions > 1;
            m_out << (repeats ? "<TD><TABLE BORDER=1><TR><TD>" : "<TD>");
            for (size_t n = 0; n < size_t(m_columns[i].repetitions); ++n) {
                const Text text = n < row[i].size() ? escaped(textOf(row[i][n])) : Text();
                m_out << (n > 0 ? "</TD><TD>" : "") << (text.empty() ? "<BR>" : text);
            }
            m_out.line(repeats ? "</TD></TR></TABLE></TD>" : "</TD>");
        }
        m_out.line("</TR>");
        return m_out.failure();
    }

    void trailer() override { m_out.line("</TABLE></BODY></HTML>"); }

    // Plain ASCII, so that no character set can spoil it.
    static Text escaped(const Text &text) {
        Text out;
        for (const QChar c : toQString(text)) {
            switch (c.unicode()) {
            case u'\n':
                out += "<BR>";
                break;
            case u'"':
                out += "&quot;";
                break;
            case u'&':
                out += "&amp;";
                break;
            case u'<':
                out += "&lt;";
                break;
            case u'>':
                out += "&gt;";
                break;
            case 0xA0:
                out += "&nbsp;";
                break;
            default:
                if (c.unicode() > 127)
                    out += "&#" + std::to_string(c.unicode()) + ';';
                else
                    out += c.unicode() < 32 ? ' ' : char(c.unicode());
            }
        }
        return out;
    }
};

} // namespace

std::unique_ptr<RowWriter> htmlWriter(const WriterOptions &options) {
    return std::make_unique<HtmlWriter>(options);
}

} // namespace exchange
