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
        {"<p>uno<br></p><p><br></p><p>due</p>", "uno\r\rdue"},
    };
    for (const auto &[html, text] : cases)
        EXPECT_EQ(fromHtml(html).text, text);
}

TEST(RichText, ItsOwnTextsComeBack) {
    StyledText text;
    text.text = " due  parole \r\r\rfine ";
    EXPECT_EQ(fromHtml(toHtml(text)).text, text.text);
}
