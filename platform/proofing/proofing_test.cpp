#include "platform/proofing/proofing.h"

#include <QElapsedTimer>
#include <QFile>
#include <QProcess>
#include <QTemporaryDir>
#include <gtest/gtest.h>
#include <random>

namespace {

class ProofingTest : public testing::Test {
protected:
    void SetUp() override {
        write("it.mpr", "[Dizionario]\nAffissi=it_IT.aff\nParole=it_IT.dic\n");
        proofing = Proofing::open(path("it.mpr"));
        ASSERT_TRUE(proofing);
    }
    QString path(const QString &name) { return folder.path() + '/' + name; }
    void write(const QString &name, const QByteArray &bytes) {
        QFile file(path(name));
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(bytes);
    }
    QStringList unknownWords(QString text) {
        QStringList words;
        for (auto found = proofing->find(text); found.length; found = proofing->find(text)) {
            words += text.mid(found.start, found.length);
            text.remove(0, found.start + found.length);
        }
        return words;
    }

    QTemporaryDir folder;
    std::unique_ptr<Proofing> proofing;
};

TEST_F(ProofingTest, SplitsItalianWords) {
    struct {
        const char *text;
        QStringList unknown;
    } cases[] = {
        {"L'acqua dell’acqua, un po' d'olio: c'è, com'è; dell' 'casa' all'", {}},
        {"perche' 'perche' citta' caffe'.", {"perche'", "perche", "citta'", "caffe'"}},
        {"'il gatto nerro' e 'la citta'", {"nerro", "citta'"}}, // the quotation keeps its end
        {"Dov'e' mezz'eta' xyzz'eta' c'e' cos’e’", {"Dov'e'", "mezz'eta'", "xyzz", "cos’e’"}},
        {"dell'acqau, xyzz'acqua", {"acqau", "xyzz"}},
        {"italo-francese, e-mail, nord-ovset", {"ovset"}},
        {"10:30 (3ª) 1° 2024-12-24 § -- '' -", {}},
        {"www.aaab.it aaab@bbbc.it http://bbbc.dd/xxyx?k=1 C:\\dddf aaab", {"aaab"}},
        {"RSSMRA80A01H501U, l'xw4, 12xkg, xkg", {"xkg"}},
        {"", {}},
    };
    for (const auto &c : cases)
        EXPECT_EQ(unknownWords(c.text), c.unknown) << c.text;

    auto found = proofing->find("Il gatto nerro dorme");
    EXPECT_EQ(found.start, 9);
    EXPECT_EQ(found.length, 5);
    EXPECT_EQ(found.passed, 2);
    EXPECT_EQ(proofing->find("Il gatto nero dorme").passed, 4);
}

TEST_F(ProofingTest, Suggests) {
    EXPECT_EQ(proofing->suggestions("perche'").value(0), "perché");
    EXPECT_EQ(proofing->suggestions("citta'").value(0), "città");
    EXPECT_EQ(proofing->suggestions("FORLI'").value(0), "FORLÌ");
    EXPECT_TRUE(proofing->suggestions("aqua").contains("acqua"));
    EXPECT_FALSE(proofing->suggestions("casa").contains("casa"));
}

TEST_F(ProofingTest, LearnsAndForgets) {
    proofing->learnOnly({"Zorbulo", "sig.", "casa"});
    EXPECT_EQ(unknownWords("Zorbulo ZORBULO dell'Zorbulo zorbulo sig. Neri"), QStringList("zorbulo"));
    EXPECT_EQ(proofing->suggestions("Zorbuloo").value(0), "Zorbulo");
    proofing->ignored = {"xyzz"};
    EXPECT_EQ(unknownWords("xyzz Xyzz"), QStringList("Xyzz"));
    proofing->learnOnly({});
    EXPECT_EQ(unknownWords("Zorbulo casa xyzz"), QStringList("Zorbulo"));
}

TEST_F(ProofingTest, RefusesBadDictionaries) {
    EXPECT_FALSE(Proofing::open(path("none.mpr")));
    write("a.mpr", "[Dizionario]\nAffissi=it_IT.aff\nParole=none.dic\n");
    EXPECT_FALSE(Proofing::open(path("a.mpr")));

    QStringList words{"kept"};
    EXPECT_EQ(readWords(path("none.upr"), words), WordFile::Unreadable);
    write("a.upr", "citt\xE0\n");
    EXPECT_EQ(readWords(path("a.upr"), words), WordFile::Damaged);
    write("b.upr", QByteArray("ab\0cd\n", 6));
    EXPECT_EQ(readWords(path("b.upr"), words), WordFile::Damaged);
    EXPECT_EQ(words, QStringList("kept"));
    write("c.upr", "\xEF\xBB\xBF"
                   "città\r\n\r\nsig.");
    EXPECT_EQ(readWords(path("c.upr"), words), WordFile::Good);
    EXPECT_EQ(words, QStringList({"città", "sig."}));
    EXPECT_FALSE(writeWords(path("none/x.upr"), words));
}

// A long text made of the thesaurus's words, every fortieth with a letter too many. The hunspell program cuts
// at each apostrophe and so also finds "dell" in "dell'acqua"; in all else both must agree.
TEST_F(ProofingTest, FindsWhatTheHunspellProgramFinds) {
    QFile source("/usr/share/mythes/th_it_IT_v2.dat");
    ASSERT_TRUE(source.open(QIODevice::ReadOnly));
    std::mt19937 random(7);
    QStringList words;
    for (const QString &line : QString::fromUtf8(source.readAll()).split('\n'))
        if (line.startsWith('(') && random() % 4 == 0) words += QString(line).replace('|', ", ").split(' ');
    for (qsizetype i = 0; i < words.size(); i += 40)
        words[i].insert(qsizetype(random() % (words[i].size() + 1)), QChar(char16_t('a' + random() % 26)));
    for (qsizetype i = 0; i < words.size(); i += 12)
        words[i] += '\n'; // the program reads long lines in pieces
    QString text = words.join(' ');
    ASSERT_GT(text.size(), 200000);
    write("long.txt", text.toUtf8());

    QProcess program;
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    environment.insert("LC_ALL", "C.UTF-8");
    program.setProcessEnvironment(environment);
    program.start("hunspell", {"-d", "it_IT", "-l", path("long.txt")});
    ASSERT_TRUE(program.waitForFinished());
    QStringList expected = QString::fromUtf8(program.readAllStandardOutput()).split('\n', Qt::SkipEmptyParts);
    QStringList found;
    for (const QString &line : text.split('\n'))
        found += unknownWords(line);
    EXPECT_GT(found.size(), 1000);
    qsizetype next = 0;
    for (const QString &word : expected)
        if (next < found.size() && found[next] == word)
            ++next;
        else
            ASSERT_TRUE(text.contains(word + '\'')) << word.toStdString();
    EXPECT_EQ(next, found.size());
}

} // namespace
