#include "spelling/spelling.h"

#include "platform/profile/profile.h"

#include <QCoreApplication>
#include <QElapsedTimer>
#include <QFile>
#include <QFileInfo>
#include <QTemporaryDir>
#include <gtest/gtest.h>

namespace {

class SpellingTest : public testing::Test {
protected:
    void SetUp() override {
        qputenv("XDG_CONFIG_HOME", QFile::encodeName(folder.path()));
        write("it.mpr", "[Dizionario]\nAffissi=it_IT.aff\nParole=it_IT.dic\n");
        write("io.upr", "Zorbulo\n");
        load();
    }
    void TearDown() override { SP_UnloadSpell(&mainOpen, &userOpen); }

    QByteArray path(const char *name) { return QFile::encodeName(folder.path()) + '/' + name; }
    void write(const char *name, const QByteArray &bytes) {
        QFile file(path(name));
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(bytes);
    }
    QByteArray read(const char *name) {
        QFile file(path(name));
        return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray("(none)");
    }
    void load() {
        mainOpen = userOpen = 1;
        ASSERT_EQ(SP_LoadSpell(path("it.mpr"), path("io.upr"), 0, 0, &mainOpen, &userOpen, nullptr), 0);
    }

    QTemporaryDir folder;
    uint8_t mainOpen = 0, userOpen = 0;
};

TEST_F(SpellingTest, LoadsOnce) {
    EXPECT_EQ(SP_LoadSpell(path("it.mpr"), nullptr, 0, 0, &mainOpen, &userOpen, nullptr), 1);
    EXPECT_EQ(SP_VerifyWord("casa"), 0);
    SP_UnloadSpell(&mainOpen, &userOpen);
    EXPECT_EQ(SP_LoadSpell(path("it.mpr"), "", 0, 0, &mainOpen, &userOpen, nullptr), 0);
    EXPECT_TRUE(mainOpen);
    EXPECT_FALSE(userOpen);
    SP_UnloadSpell(&mainOpen, &userOpen);
    userOpen = 1;
    EXPECT_EQ(SP_LoadSpell(path("it.mpr"), path("none.upr"), 0, 0, &mainOpen, &userOpen, nullptr), 0);
    EXPECT_FALSE(userOpen);
}

// Positions count the bytes of the caller's text, however long it is.
TEST_F(SpellingTest, FindsWordsInLongTexts) {
    QByteArray sentence = "L\x92"
                          "acqua \xE8 gi\xE0 fredda.\r"; // L’acqua è già fredda.
    QByteArray text = sentence.repeated(10000) + "nerro e " + sentence;
    int32_t words = 5, start = -1, length = -1;
    EXPECT_EQ(SP_FindBadWord(text, int32_t(text.size()), &words, &start, &length, nullptr), 1);
    EXPECT_EQ(text.mid(start, length), "nerro");
    EXPECT_EQ(start, sentence.size() * 10000);
    EXPECT_EQ(words, 5 + 4 * 10000);
    int32_t next = start + length;
    EXPECT_EQ(SP_FindBadWord(text.constData() + next, int32_t(text.size()) - next, &words, &start, &length,
                             nullptr),
              0);
    EXPECT_EQ(start + length, 0);
    EXPECT_EQ(SP_FindBadWord("nerro", -1, &words, &start, &length, nullptr), 0);
}

TEST_F(SpellingTest, KnowsWhatBusinessLettersAreFullOf) {
    const QByteArray text = "Spett.le ditta, Dott. Rossi e Sig.ra Neri, tel. 0543 12345, pag. 3: IBAN "
                            "IT60X0542811101000000123456, cod. fisc. RSSMRA80A01H501U, file.pdf";
    int32_t words = 0, start = 0, length = 0;
    SP_FindBadWord(text, int32_t(text.size()), &words, &start, &length, nullptr);
    EXPECT_EQ(text.mid(start, length), "");
}

// The text grows letter by letter; the words reported are those completed since.
TEST_F(SpellingTest, ChecksWhileTyping) {
    struct {
        QByteArray text;
        QByteArrayList reported;
    } cases[] = {
        {"ciao mondo ", {}},
        {"(nerro), aqua. ", {"nerro", "aqua"}},
        {QByteArray(65, 'x') + " " + QByteArray(64, 'x') + " ", {QByteArray(64, 'x')}},
        {"nerro", {}},
    };
    for (const auto &c : cases) {
        intptr_t context = 1;
        EXPECT_EQ(SP_InitAYT(&context), 0);
        int32_t position = 0, start = 0, length = 0;
        QByteArrayList reported;
        for (int32_t typed = 1; typed <= c.text.size(); ++typed)
            if (SP_SpellLastWord(c.text, typed, &position, &start, &length, context))
                reported += c.text.mid(start, length);
        EXPECT_EQ(reported, c.reported) << c.text.constData();
    }
    EXPECT_EQ(SP_FindLastWord("uno due", 7, 0), 4);
    EXPECT_EQ(SP_FindLastWord("uno Mr.", 7, 0), 4);
    EXPECT_EQ(SP_FindLastWord("uno ; ", 6, 0), 3);
    EXPECT_EQ(SP_FindLastWord("", 0, 0), 0);
}

TEST_F(SpellingTest, AddsAndDeletesUserWords) {
    struct {
        const char *word;
        int error;
    } cases[] = {{"a", 5228},    {"-ab", 5225},     {"ab'", 5225},    {".ab", 5225},  {"a b", 5225},
                 {"casa", 5411}, {"Zorbulo", 5411}, {"Pwkw", 0},      {"Pwkw", 5411}, {"l'xyz-w", 0},
                 {"MP3x", 5411}, {"s.xw.", 0},      {"xwcitt\xE0", 0}};
    for (const auto &c : cases)
        EXPECT_EQ(SP_AddUserWord(c.word), c.error) << c.word;
    EXPECT_EQ(SP_AddUserWord(QByteArray(64, 'x')), 5224);
    EXPECT_EQ(read("io.upr"), "Zorbulo\nPwkw\nl'xyz-w\ns.xw.\nxwcittà\n");
    TearDown();
    load();
    for (const char *word : {"Pwkw", "PWKW", "l'xyz-w", "MP3x", "s.xw.", "xwcitt\xE0"})
        EXPECT_EQ(SP_VerifyWord(word), 0) << word;

    EXPECT_EQ(SP_DeleteUserWord("zorbulo"), 5414);
    EXPECT_EQ(SP_DeleteUserWord("Zorbulo"), 0);
    EXPECT_EQ(SP_DeleteUserWord("casa"), 5414);
    EXPECT_EQ(SP_VerifyWord("Zorbulo"), 1);
    EXPECT_EQ(SP_VerifyWord("casa"), 0);
    write("io.upr", "Altrox\n"); // by another program
    EXPECT_EQ(SP_AddUserWord("Zorbulo"), 0);
    EXPECT_EQ(read("io.upr"), "Altrox\nZorbulo\n");
}

TEST_F(SpellingTest, LoadsLargeUserDictionariesWithoutDelay) {
    QByteArray words;
    for (int i = 0; i < 100000; ++i) {
        QByteArray word = "zq";
        for (int digits = i, k = 0; k < 5; ++k, digits /= 26)
            word += char('a' + digits % 26);
        words += word + '\n';
    }
    write("io.upr", words);
    TearDown();
    QElapsedTimer timer;
    timer.start();
    load();
    EXPECT_EQ(SP_VerifyWord("zqbaaaa"), 0);
    EXPECT_LT(timer.elapsed(), 20000); // about 150 ms; sanitizers and busy machines need more
}

TEST_F(SpellingTest, FindsFilesAndSettings) {
    char buffer[SPPathSize], small[5];
    EXPECT_EQ(ML_GetVareloProfileString("Varelo", "x", "default", small, sizeof small, nullptr), 4);
    EXPECT_STREQ(small, "defa");
    EXPECT_TRUE(ML_WriteVareloProfileString("Varelo", "User Directory", path(""), nullptr));
    qstrncpy(buffer, "io.upr", sizeof buffer);
    EXPECT_EQ(SP_CFIsFileInPath(buffer, 10, nullptr, 0, 0, 0), 0); // does not fit
    EXPECT_STREQ(buffer, "io.upr");
    EXPECT_EQ(SP_CFIsFileInPath(buffer, sizeof buffer, nullptr, 0, 0, 0), 1);
    EXPECT_EQ(buffer, path("io.upr"));
    qstrncpy(buffer, "/none/io.upr", sizeof buffer);
    EXPECT_EQ(SP_CFIsFileInPath(buffer, sizeof buffer, nullptr, 0, 0, 0), 0);

    EXPECT_TRUE(ML_WriteVareloProfileString("Varelo", "Varelo Directory", path("none"), nullptr));
    EXPECT_STREQ(ML_GetVareloDir(buffer, nullptr), "");
    EXPECT_TRUE(ML_WriteVareloProfileString("Varelo", "Varelo Directory", folder.path().toUtf8(), nullptr));
    EXPECT_EQ(ML_GetVareloDir(buffer, nullptr), path(""));
}

TEST(Properties, AreKeptByOwner) {
    int a = 0, b = 0;
    EXPECT_EQ(CSetProp(&a, 3, 7), 1);
    EXPECT_EQ(CSetProp(&a, 3, 8), 1);
    EXPECT_EQ(CGetProp(&b, 3), 0);
    EXPECT_EQ(CRemoveProp(&a, 3), 8);
    EXPECT_EQ(CGetProp(&a, 3), 0);
}

} // namespace

// The library checks without a window when its host has none.
int main(int argc, char **argv) {
    testing::InitGoogleTest(&argc, argv);
    QCoreApplication application(argc, argv);
    return RUN_ALL_TESTS();
}
