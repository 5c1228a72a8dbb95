#include "runtime/upkeep/former.h"

#include "runtime/documents/rights.h"
#include "runtime/documents/schema.h"
#include "runtime/documents/scripts.h"
#include "runtime/layouts/layouts.h"
#include "tools/tbmake/maker.h"

#include <QTemporaryDir>
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

namespace upkeep {
namespace fs = std::filesystem;
namespace {

// The former generation named relationships after their files.
const char *const Clients = R"(
    field Codice number
      enter serial 100 by 10
      unique
    field Stato text
    field Nome text
      lookup Fatture::Nome else "nessuno"
    field Prezzo number
      from "0" to "1000"
    field Doppio number = Arrotonda (Prezzo * 2; 1)
    field Totale summary total Prezzo
    relationship Fatture
      file Fatture.TB3
      match Codice = Codice
    layout Scheda
      body 200
        text "Cliente" 10 4 200 18
        field Nome 10 20 200 38
        field Prezzo 10 40 200 58 decimals 2
        rectangle 5 5 220 100
    layout Elenco list
      body 20
        field Codice 10 1 100 18
    script Avanti
      go to record next
      if Prezzo > 3
          beep
    table Codice | Stato | Prezzo
      1 | Nuovo | 5
      2 | Pagato | 7,5

    file Fatture.TB3
    field Codice number
    field Nome text
    table Codice | Nome
      1 | Anna
      2 | Bruno
)";

struct FormerFiles : testing::Test {
    FormerFiles() {
        documentSettings().passwordRounds = 10;
        addFormerFiles();
        fs::create_directory(at("today"));
        mistake = maker::make(Clients, at("today/Clienti.TB3"));
        for (const char *name : {"Clienti", "Fatture"}) {
            if (mistake.empty()) mistake = maker::makeFormer(at("today/") + name + ".TB3", at(name) + ".TB");
        }
    }
    ~FormerFiles() override {
        while (!openDocuments().empty())
            closeDocument(*openDocuments().back(), true);
        formerFiles() = nullptr;
    }
    std::string at(const std::string &name) const { return folder.path().toStdString() + '/' + name; }
    static std::string described(const std::string &path) {
        Document *document = openDocument(path).valueOr(nullptr);
        std::string text = document ? maker::describe(*document) : "does not open";
        // Indexes are made when they are needed.
        for (size_t at; (at = text.find("  indexed\n")) != text.npos;)
            text.erase(at, 10);
        // The opening had no script of its own then.
        if (const size_t at = text.find("# script Apertura"); at != text.npos)
            text.erase(at, text.find('\n', at) + 1 - at);
        return text;
    }
    static std::string bytes(const std::string &path) {
        std::ifstream in(path, std::ios::binary);
        return {std::istreambuf_iterator<char>(in), {}};
    }

    QTemporaryDir folder;
    std::string mistake;
};

TEST_F(FormerFiles, BecomeWhatTheSameSourceMakesToday) {
    ASSERT_EQ(mistake, "");
    const std::string old = bytes(at("Clienti.TB"));
    const std::string converted = described(at("Clienti.TB"));
    ASSERT_EQ(openDocuments().front()->path(), at("Clienti.TB3"));
    EXPECT_EQ(converted, described(at("today/Clienti.TB3")));
    EXPECT_EQ(bytes(at("Clienti.TB")), old);

    // The old names lead to the new files, also from each other.
    while (!openDocuments().empty())
        closeDocument(*openDocuments().back(), true);
    EXPECT_EQ(described(at("Clienti.TB")), converted);
    EXPECT_TRUE(fs::exists(at("Fatture.TB3")));
    EXPECT_FALSE(fs::exists(at("Clienti 2.TB3")));
}

TEST_F(FormerFiles, KeepTheirPasswordsAndTheirLooks) {
    ASSERT_EQ(mistake, "");
    {
        FileSlot file;
        ASSERT_TRUE(DBOpenFile(file, at("Fatture.TB"), false));
        Text scrambled; // "capo"
        uint8_t running = 0x5A;
        for (size_t i = 1; i <= 4; ++i)
            scrambled += char(running ^= uint8_t("capo"[i - 1]) ^ uint8_t(0x52756432u >> i));
        const uint16_t rights = PrivilegeFullAccess | PrivilegePrint;
        DBPut(file, Key({AccessPrivileges, 5, 5, 1, 1}),
              ByteWriter().u8(0).u16(rights).pstr(scrambled).bytes());
    }
    EXPECT_TRUE(openDocument(at("Fatture.TB"), {.password = "wrong"}).failed());
    Document *document = openDocument(at("Fatture.TB"), {.password = "capo"}).valueOr(nullptr);
    ASSERT_TRUE(document);
    EXPECT_TRUE(document->privileges() & PrivilegeExport);

    document = openDocument(at("Clienti.TB")).valueOr(nullptr);
    ASSERT_TRUE(document);
    const auto names = layouts::layoutNames(*document);
    ASSERT_EQ(names.size(), 2u);
    const layouts::Layout form = *layouts::loadLayout(*document, names[0].key);
    ASSERT_EQ(form.objects.size(), 4u);
    EXPECT_EQ(form.objects[0].data.text.text, "Cliente");
    EXPECT_EQ(form.objects[1].rect, (Rect16{10, 20, 210, 58}));
    EXPECT_EQ(form.objects[2].data.field.number.decimals, 2);
    EXPECT_EQ(form.height(), 200);
    DocumentPrefs prefs;
    FileSlot slot = document->read();
    ASSERT_TRUE(DBGetRecord(slot, Key({FileInformation, 24}), prefs));
    const Answer<Script> opening = loadScript(*document, prefs.openScript);
    ASSERT_TRUE(opening);
    EXPECT_EQ(opening->name, "Apertura");
    EXPECT_EQ(opening->steps.at(0).code, Step::ShowStatusArea);
}

TEST_F(FormerFiles, LoopedByPerformingThemselves) {
    ASSERT_EQ(maker::make("field A number\nscript Giro\n  if A > 3\n    beep\n  perform Giro\n",
                          at("today/Giro.TB3")),
              "");
    ASSERT_EQ(maker::makeFormer(at("today/Giro.TB3"), at("Giro.TB")), "");
    Document *document = openDocument(at("Giro.TB")).valueOr(nullptr);
    ASSERT_TRUE(document);
    const Script script = *loadScript(*document, scriptByName(*document, "Giro"));
    std::vector<int> codes;
    for (const Step &step : script.steps)
        codes.push_back(step.code);
    EXPECT_EQ(codes, (std::vector<int>{Step::Loop, Step::If, Step::Beep, Step::EndIf, Step::EndLoop}));
    EXPECT_EQ(stepPlace(script.steps[0].name), 4u);
    EXPECT_EQ(stepPlace(script.steps[1].name), 3u);
    EXPECT_EQ(stepPlace(script.steps[4].name), 0u);
}

TEST_F(FormerFiles, HadAValueListForEachField) {
    ASSERT_EQ(maker::make("value list Stati\n  Nuovo\n  Pagato\nfield Stato text\n  in Stati\n"
                          "layout Scheda\n  body 90\n    field Stato 1 1 90 20\n",
                          at("today/Stati.TB3")),
              "");
    ASSERT_EQ(maker::makeFormer(at("today/Stati.TB3"), at("Stati.tb")), "");
    Document *document = openDocument(at("Stati.tb")).valueOr(nullptr);
    ASSERT_TRUE(document);
    EXPECT_EQ(document->path(), at("Stati.tb3"));
    const std::vector<ValueList> lists = valueLists(*document);
    ASSERT_EQ(lists.size(), 1u);
    EXPECT_EQ(lists[0].name, "Valori di Stato");
    EXPECT_EQ(lists[0].values, "Nuovo\rPagato");
    const layouts::Layout form = *layouts::loadLayout(*document, layouts::layoutNames(*document)[0].key);
    EXPECT_EQ(form.objects[0].data.field.valueList, lists[0].key);
}

} // namespace
} // namespace upkeep
