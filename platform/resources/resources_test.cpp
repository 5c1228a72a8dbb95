#include "platform/resources/resources.h"
#include "platform/resources/store.h"
#include "platform/toolbox/bytes.h"

#include <QFile>
#include <QTemporaryDir>
#include <gtest/gtest.h>

using namespace resources;

TEST(Resources, FilesAreCompiledIn) {
    EXPECT_EQ(GetString(2075), "Preferences");
    EXPECT_EQ(GetIndString(0, 10), "Altra: ") << "blanks at the end count";
    EXPECT_EQ(GetIndString(0, 99), "");
    EXPECT_EQ(GetIndPattern(128, 2), Patterns::Black);
    const std::unique_ptr<Menu> file = GetMenu(2);
    ASSERT_TRUE(file);
    EXPECT_EQ(file->items().front(), 22);
    EXPECT_FALSE(GetMenu(99));
    for (const double scale : {1.0, 2.0}) {
        const QImage upwards = GetPicture(560, scale);
        EXPECT_EQ(upwards.size(), QSize(12, 12) * scale);
        EXPECT_EQ(upwards.devicePixelRatio(), scale);
    }
}

TEST(Resources, ReadsEveryKindOfBlock) {
    Store store;
    store.read("good.txt", R"(# a comment
list 71 max 13
12 "Vai a \"casa\" "   # behind it too
13 bytes 4 0 10
table CTRY 1
words 39 -2
text "ab"
bytes 0xFF
dialog 17 "Avviso ^0"
static 3 "^1\nfine"
group 4 "Prova"
static "Nome:"
+ edit 5 30 2
end
button 1 "OK" default
alert 18 "Eliminare?" "Elimina" "Annulla"
menu 5 "&Prova"
4 "Uno"
-
9 "Due" hidden
accelerators KEYS
Ctrl+N 5 9
)");
    store.checkReferences();
    EXPECT_EQ(store.mistakes, std::vector<std::string>());
    EXPECT_EQ(store.lists[71][12], "Vai a \"casa\" ");
    EXPECT_EQ(store.lists[71][13], std::string("\4\0\n", 3));
    EXPECT_EQ((store.tables[{"CTRY", 1}]), std::string("\0\x27\xFF\xFE\x02"
                                                       "ab\xFF",
                                                       8));
    const DialogTemplate &dialog = store.dialogs[17];
    ASSERT_EQ(dialog.items.size(), 3u);
    EXPECT_EQ(dialog.defaultItem, 1);
    EXPECT_EQ(dialog.items[0].text, "^1\nfine");
    ASSERT_EQ(dialog.items[1].items.size(), 2u);
    EXPECT_EQ(dialog.items[1].items[1].height, 2);
    EXPECT_TRUE(dialog.items[1].items[1].beside);
    EXPECT_EQ(store.dialogs[18].items[2].number, 2);
    EXPECT_TRUE(store.menus[5].items[2].hidden);
}

TEST(Resources, EveryStepHasANameAndAnExistingCommand) {
    const Text table = GetResource("VRB_", 60), codes = GetResource("VRBX", 60);
    ASSERT_EQ(table.size(), 114u * 8);
    ASSERT_EQ(int(codes.size()), CountIndStrings(60));
    ByteReader steps(table);
    for (int code = 1; code <= 114; ++code) {
        const int menu = steps.u16(), item = steps.u16();
        steps.skip(4);
        if (menu == 0 || (menu == 6 && item == 11))
            continue; // that item comes with the first file that needs it
        const std::vector<int> items = GetMenu(menu)->items();
        EXPECT_EQ(std::count(items.begin(), items.end(), item), 1) << code;
        const size_t name = codes.find(char(code));
        ASSERT_NE(name, Text::npos) << code;
        EXPECT_NE(GetIndString(60, int(name) + 1), "") << code;
    }
    EXPECT_EQ(GetIndString(60, 71), GetIndString(25000, 1)) << "both stand for a cancel button";
}

TEST(Resources, TheCheckFindsEveryMistake) {
    const char *const files[] = {
        "string 1 \"a\"\nstring 1 \"b\"",
        "list 1\n1 \"a\"\n1 \"b\"",
        "list 1 max 3\n1 \"abcd\"",
        "string 1 \"\u4e00\"",
        "string 1",
        "string x \"a\"",
        "\"lost\"",
        "patterns 1\n1 FF",
        "dialog 1 \"\"\nbutton 1 \"OK\"\nend",
        "dialog 1 \"\"\nbutton 1 \"OK\"\ncheck 1 \"OK\"",
        "dialog 1 \"\"\nuser 1 9 9 picture 9999",
        "menu 2 \"a\"\n1 \"b\" opens 99",
        "menu 2 \"a\"\n1 \"b\" what",
        "accelerators A\nCtrl+N 77 1",
        "cursor 9999 1 1",
    };
    for (const char *file : files) {
        Store store;
        store.read("bad.txt", QString::fromUtf8(file));
        store.checkReferences();
        EXPECT_EQ(store.mistakes.size(), 1u) << file;
    }
}

TEST(Resources, SourcesAreCheckedForNumbersThatDoNotExist) {
    QTemporaryDir folder;
    const auto write = [&](const char *name, const char *text) {
        QFile file(folder.filePath(name));
        ASSERT_TRUE(file.open(QFile::WriteOnly));
        file.write(text);
    };
    write("numbers.h", "constexpr int NoList = 9999, Good = 0;\nenum Alerts { Missing = 9998 };");
    write("a.cpp", R"(enum { TooFar = 999 };
        void f(int item) { GetIndString(Good, 10); GetIndString(Good, item); GetIndString(item, 1);
        GetIndString(Good, TooFar); GetIndString(NoList, item); GetString(9997); GetDialog(Alerts::Missing); })");
    std::vector<std::string> mistakes;
    checkSources(folder.path(), mistakes);
    std::string all;
    for (const std::string &mistake : mistakes)
        all += mistake.substr(mistake.find(": ") + 2) + '\n';
    EXPECT_EQ(all, "GetIndString(Good, TooFar) has no resource\nGetIndString(NoList, item) has no resource\n"
                   "GetString(9997) has no resource\nGetDialog(Alerts::Missing) has no resource\n");
}

TEST(Resources, AlertsWithoutAUseAreFound) {
    QTemporaryDir folder;
    QFile file(folder.filePath("a.cpp"));
    ASSERT_TRUE(file.open(QFile::WriteOnly));
    file.write("enum { First = 10, Second, Third }; constexpr int Named = 20, Idle = 21;\n"
               "void f() { report(Second); report(Named); code = 30; } // 31\n");
    file.close();
    std::map<int, DialogTemplate> alerts;
    for (const int code : {10, 11, 12, 20, 21, 30, 31})
        alerts[code];
    std::vector<std::string> mistakes;
    checkAlerts(alerts, folder.path(), mistakes);
    std::string all;
    for (const std::string &mistake : mistakes)
        all += mistake.substr(0, mistake.find(':')) + ' ';
    EXPECT_EQ(all, "error 10 error 12 error 21 error 31 ");
}
