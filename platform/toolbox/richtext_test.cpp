#include "platform/toolbox/richtext.h"

#include <gtest/gtest.h>

using namespace toolbox;

TEST(RichText, CellsOfASheetKeepTheirRowsAndColumns) {
    const auto sheet = [](const char *rows) {
        return QString(
                   "<!DOCTYPE html>\n<html>\n<head>\n<style>body { font-size:x-small }</style>\n</head>\n\n"
                   "<body>\n<table cellspacing=\"0\" border=\"0\">\n\t<colgroup width=\"85\"></colgroup>\n") +
               QString::fromUtf8(rows) + "</table>\n</body>\n\n</html>\n";
    };
    const struct {
        QString html;
        const char *text;
    } cases[] = {
        {sheet("\t<tr>\n\t\t<td height=\"17\" align=\"left\" valign=bottom>Pane</td>\n\t</tr>\n"), "Pane"},
        {sheet("<tr><td>Pane </td></tr>"), "Pane"},
        {sheet("<tr><td>a</td><td>b</td></tr>\n<tr><td>c</td><td>d</td></tr>"), "a\tb\rc\td"},
        {sheet("<tr><td>a</td><td><br></td><td>b</td></tr><tr><td></td><td></td><td>c</td></tr>"),
         "a\t\tb\r\t\tc"},
        {sheet("<tr><td colspan=2>a</td><td>b</td></tr>"), "a\t\tb"},
        {sheet("<tr><td>Via Roma 1<br>Bologna</td></tr>"), "Via Roma 1\rBologna"},
        {"<p>prima</p>" + sheet("<tr><td>a</td></tr>") + "<p>dopo</p>", "prima\ra\rdopo"},
        {"<p>uno </p>\n<p></p>\n<p>due</p>", "uno\rdue"},
        {"<b>uno</b> <i>due</i>", "uno due"},
        {"Mario&nbsp;Rossi", "Mario Rossi"},
        {"<p>uno<br></p><p><br></p><p>due</p>", "uno\r\rdue"},
    };
    for (const auto &[html, text] : cases)
        EXPECT_EQ(fromHtml(html).text, text);
}

TEST(RichText, ColoursComeWithoutTheirBackgroundOnlyWhereTheyCanBeRead) {
    const std::pair<const char *, bool> cases[] = {
        {"<span style=\"color:#fff;background-color:#202124\">a</span>", false},
        {"<body style=\"background-color:#000\"><p style=\"color:#ff0\">a</p></body>", false},
        {"<table><tr><td bgcolor=\"#000080\"><font color=\"#ffffff\">a</font></td></tr></table>", false},
        {"<span style=\"color:#f00;background-color:#fff\">a</span>", true},
        {"<body bgcolor=\"#000000\"><p><span style=\"color:#f00;background-color:#fff\">a</span></p></body>",
         true},
        {"<font color=\"#ff0000\">a</font>", true},
    };
    for (const auto &[html, coloured] : cases) {
        const StyledText text = fromHtml(html);
        EXPECT_EQ(text.text, "a");
        EXPECT_EQ(!text.styles.empty() && text.styles[0].style.colour != CharStyle().colour, coloured)
            << html;
    }
}

TEST(RichText, ItsOwnTextsComeBack) {
    StyledText text;
    text.text = " due  parole \r\r\rfine ";
    EXPECT_EQ(fromHtml(toHtml(text)).text, text.text);
    text.styles.push_back({});
    text.styles[0].style.text.face = Face::Superscript;
    EXPECT_EQ(fromHtml(toHtml(text)).text, text.text);
}
