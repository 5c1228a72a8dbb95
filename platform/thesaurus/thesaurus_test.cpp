#include "platform/thesaurus/thesaurus.h"

#include <QFile>
#include <QTemporaryDir>
#include <gtest/gtest.h>

namespace {

QString write(const QString &path, const char *text) {
    QFile file(path);
    if (file.open(QIODevice::WriteOnly)) file.write(text);
    return path;
}

TEST(Thesaurus, FindsMeaningsAndNeighbours) {
    QTemporaryDir folder;
    auto thesaurus = Thesaurus::open(
        write(folder.path() + "/it.mth", "[Thesaurus]\nIndice=th_it_IT_v2.idx\nDati=th_it_IT_v2.dat\n"));
    ASSERT_TRUE(thesaurus);
    auto meanings = thesaurus->find("Casa");
    ASSERT_EQ(meanings.size(), 5u);
    EXPECT_EQ(meanings[0].kind, "s.f.");
    EXPECT_EQ(meanings[0].words,
              QStringList({"abitazione", "costruzione", "edificio", "immobile", "stabile"}));
    EXPECT_EQ(thesaurus->find("abbacchio").at(0).kind, "s.m.");
    EXPECT_FALSE(thesaurus->find("città").empty());
    EXPECT_TRUE(thesaurus->find("casaa").empty());
    EXPECT_TRUE(thesaurus->find("").empty());
    EXPECT_TRUE(thesaurus->near("casaa", 18).contains("casa"));
    EXPECT_EQ(thesaurus->near("zzzz", 18).size(), 18);
    EXPECT_EQ(thesaurus->near("", 18).size(), 18);
}

TEST(Thesaurus, RefusesWhatItCannotRead) {
    QTemporaryDir folder;
    EXPECT_FALSE(Thesaurus::open(folder.path() + "/none.mth"));
    EXPECT_FALSE(Thesaurus::open(write(folder.path() + "/a.mth", "not a thesaurus")));
    EXPECT_FALSE(Thesaurus::open(write(folder.path() + "/b.mth", "[Thesaurus]\nIndice=none\nDati=none\n")));
}

} // namespace
