#include "runtime/upkeep/former.h"

#include "runtime/documents/references.h"
#include "runtime/documents/rights.h"
#include "runtime/documents/scripts.h"
#include "runtime/exchange/export.h"
#include "runtime/exchange/import.h"
#include "runtime/formulas/former.h"
#include "runtime/layouts/layouts.h"
#include "runtime/pages/setup.h"
#include "runtime/records/sorting.h"
#include "runtime/upkeep/recovery.h"
#include "tools/tbmake/maker.h"

#include <QTemporaryDir>
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <random>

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

// As the former generation scrambled them.
void putFormerPassword(FileSlot &file, int entry, std::string_view password, uint16_t privileges) {
    Text scrambled;
    uint8_t running = 0x5A;
    for (size_t i = 1; i <= password.size(); ++i)
        scrambled += char(running ^= uint8_t(password[i - 1]) ^ uint8_t(0x52756432u >> i));
    DBPut(file, at::Passwords + Key({entry}) + at::password::Entry,
          ByteWriter().u8(0).u16(privileges).pstr(scrambled).bytes());
}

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

// A person's change needs the other file, which has not been converted yet.
TEST_F(FormerFiles, AreConvertedForEachOther) {
    ASSERT_EQ(mistake, "");
    Document *document = openDocument(at("Clienti.TB")).valueOr(nullptr);
    ASSERT_TRUE(document);
    ASSERT_FALSE(fs::exists(at("Fatture.TB3")));
    records::RecordCursor record(*document, records::AllRecords);
    ASSERT_TRUE(record.goTo(1));
    FieldValue two{NumberType, {}, 0, document};
    two.text.text = "2";
    const auto change = [&] {
        Action action;
        const Failure failure = records::setValue(record, *findFieldByName(*document, "Codice"), two,
                                                  {.options = false, .accepted = {}});
        return failure ? failure : action.commit();
    };
    Failure failure = change();
    if (failure && askForMissing()) failure = change();
    EXPECT_EQ(failure.code, 0);
    EXPECT_EQ(records::getValue(record, *findFieldByName(*document, "Nome"))->text.text, "Bruno");
}

TEST_F(FormerFiles, KeepTheirPasswordsAndTheirLooks) {
    ASSERT_EQ(mistake, "");
    {
        FileSlot file;
        ASSERT_TRUE(DBOpenFile(file, at("Fatture.TB"), false));
        putFormerPassword(file, 1, "capo", PrivilegeFullAccess | PrivilegePrint);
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
    ASSERT_TRUE(DBGetRecord(slot, at::Preferences, prefs));
    const Answer<Script> opening = loadScript(*document, prefs.openScript);
    ASSERT_TRUE(opening);
    EXPECT_EQ(opening->name, "Apertura");
    EXPECT_EQ(opening->steps.at(0).code, Step::ShowStatusArea);
}

// Nobody gets more rights than he had, and nobody loses the file.
TEST_F(FormerFiles, NeedNoPasswordWithFullAccess) {
    ASSERT_EQ(mistake, "");
    {
        FileSlot file;
        ASSERT_TRUE(DBOpenFile(file, at("Clienti.TB"), false));
        putFormerPassword(file, 1, "legge", PrivilegeOpen);
        putFormerPassword(file, 2, "scrive", PrivilegeOpen | PrivilegeEditRecords);
        putFormerPassword(file, 3, "legge", PrivilegeFullAccess); // never reached behind the first
    }
    const std::pair<Text, uint16_t> people[] = {{"legge", PrivilegeOpen},
                                                {"scrive", PrivilegeOpen | PrivilegeEditRecords}};
    for (const auto &[password, privileges] : people) {
        Document *document = openDocument(at("Clienti.TB"), {.password = password}).valueOr(nullptr);
        ASSERT_TRUE(document) << password;
        EXPECT_EQ(document->privileges(), privileges);
        closeDocument(*document);
    }
    EXPECT_TRUE(openDocument(at("Clienti.TB"), {.password = "capo"}).failed());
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

// What people did since then is in the converted file, also when that cannot be read now.
TEST_F(FormerFiles, NeverBeginAnew) {
    ASSERT_EQ(mistake, "");
    closeDocument(**openDocument(at("Fatture.TB")));
    const std::string whole = bytes(at("Fatture.TB3"));
    {
        FileSlot elsewhere; // not as a document, as another program has it
        ASSERT_TRUE(DBOpenFile(elsewhere, at("Fatture.TB3"), false));
        EXPECT_TRUE(openDocument(at("Fatture.TB")).failed());
    }
    std::ofstream(at("Fatture.TB3"), std::ios::binary) << whole.substr(0, 4096) + std::string(4096, 'x');
    EXPECT_TRUE(openDocument(at("Fatture.TB")).failed());
    EXPECT_EQ(*fileToOpen(at("Fatture.TB")), at("Fatture.TB3")); // for who recovers it
    EXPECT_FALSE(fs::exists(at("Fatture 2.TB3")));
}

// A damaged one stays what it is, and is converted when it opens.
TEST_F(FormerFiles, AreRecoveredToo) {
    ASSERT_EQ(mistake, "");
    const std::string whole = bytes(at("Clienti.TB"));
    std::mt19937 random(5);
    int opened = 0;
    for (int round = 0; round < 10; ++round) {
        std::string damaged = whole;
        const size_t place = 4096 + random() % (damaged.size() - 4096 - 400);
        std::generate_n(damaged.begin() + long(place), 1 + random() % 400, [&] { return char(random()); });
        std::ofstream(at("Rotto.TB"), std::ios::binary) << damaged;
        const Answer<Recovered> recovered = recoverFile(at("Rotto.TB"));
        Document *document = recovered ? openDocument(at("Rotto.TB")).valueOr(nullptr) : nullptr;
        opened += document && document->path() == at("Rotto.TB3");
        if (document) closeDocument(*document);
        for (const auto &entry : fs::directory_iterator(folder.path().toStdString()))
            if (entry.path().filename().string().starts_with("Rotto")) fs::remove(entry);
    }
    EXPECT_GE(opened, 6);
}

// Whatever stands in its records, a file opens or is refused.
TEST_F(FormerFiles, MayHoldAnything) {
    ASSERT_EQ(mistake, "");
    const std::string whole = bytes(at("Clienti.TB"));
    const char *more = std::getenv("FORMER_ROUNDS");
    std::mt19937 random(11);
    int opened = 0;
    for (int round = 0; round < (more ? std::atoi(more) : 10); ++round) {
        SCOPED_TRACE(round);
        std::ofstream(at("Strano.TB"), std::ios::binary) << whole;
        {
            FileSlot file;
            ASSERT_TRUE(DBOpenFile(file, at("Strano.TB"), false));
            std::vector<std::pair<Bytes, Bytes>> all;
            DBWalk(file, {}, [&](std::string_view key, std::string_view datum) {
                const bool isRecord = key.starts_with(at::Records);
                if (!datum.empty() && !isRecord) all.emplace_back(key, datum);
                return true;
            });
            for (int i = 0; i < 6; ++i) {
                auto &[key, datum] = all[random() % all.size()];
                if (random() % 4 == 0) datum.resize(random() % (datum.size() + 20), char(random()));
                for (size_t bytes = random() % 4; bytes > 0 && !datum.empty(); --bytes)
                    datum[random() % datum.size()] = char(random());
                if (random() % 8 == 0 && key.size() > 4)
                    key[key.size() - 1 - random() % 3] ^= char(1 << random() % 8);
                DBPut(file, key, datum);
            }
        }
        if (Document *document = openDocument(at("Strano.TB")).valueOr(nullptr)) {
            ++opened;
            maker::describe(*document);
            closeDocument(*document);
        }
        fs::remove(at("Strano.TB3"));
    }
    EXPECT_GE(opened, 3);
}

TEST_F(FormerFiles, CalledSomeFunctionsOtherwise) {
    const IntlFormats &formats = SystemFormats();
    const char *const cases[][2] = {
        {"Parte (Nome; 1; 2) & parte(Nome; 3; 1)", "Estrai (Nome; 1; 2) & Estrai(Nome; 3; 1)"},
        {"Posizione (Nome; \"a)\"; 1)", "Posizione (Nome; \"a)\"; 1; 1)"},
        {"ValoreAttualeNetto (Se (A; \"x;\"; 2); Valori)", "ValoreAttualeNetto (Valori; Se (A; \"x;\"; 2))"},
        {"Data (1; 12; 1998) + Data(Giorno (D); Mese (D); 2000)",
         "Data (12; 1; 1998) + Data(Mese (D); Giorno (D); 2000)"},
        {"\"Parte (1)\" & Parte", "\"Parte (1)\" & Parte"}};
    for (const auto &[then, now] : cases) {
        EXPECT_EQ(formulas::formulaToday(then, formats).text, now);
        EXPECT_TRUE(EqualString(formulas::formulaThen(now, formats), then)) << then;
    }
    EXPECT_TRUE(formulas::formulaToday("Sommario (Totale; Stato)", formats).isUnstored);
    for (const char *broken : {"Parte (", "Parte (1; \"", ")))", "", "((Data(1;2;3)"})
        formulas::formulaToday(broken, formats);
}

// What the file and its scripts remembered, and files that steps named.
TEST_F(FormerFiles, KeepTheirSettings) {
    ASSERT_EQ(
        maker::make("value list Stati\n  Nuovo\n  Pagato\nfield Nome text\nfield Stato text\n  in Stati\n"
                    "layout Scheda\n  body 90\n    field Stato 1 1 90 20\n"
                    "script Ordina\n  sort by Nome down Stato\n  perform find Nome Anna\n"
                    "table Nome | Stato\n  Anna | Nuovo\n",
                    at("today/Stati.TB3")),
        "");
    ASSERT_EQ(maker::makeFormer(at("today/Stati.TB3"), at("Stati.TB")), "");
    const Bytes nome = Key({1}), stato = Key({2});
    {
        FileSlot file;
        ASSERT_TRUE(DBOpenFile(file, at("Stati.TB"), false));
        const auto entry = [](unsigned flags, const Bytes &field, unsigned chosen = 0) {
            return ByteWriter().u8(0).u8(flags).u8(0).pstr(field, 8).u8(chosen).bytes();
        };
        DBPut(file, Key({SortSpecification, 1}), entry(4, stato));
        DBPut(file, Key({SortSpecification, 2}), entry(2, nome));
        DBPut(file, Key({FileInformation, 9}), Bytes("\3\2\1\1\1\2\0", 7));
        DBPut(file, Key({ImportOrder, 1, 1}), entry(0, stato, 1));
        DBPut(file, Key({ImportOrder, 2, 1}), entry(0, nome, 0));
        DBPut(file, Key({ExportOrder, 1, 1}), entry(0, nome, 0));
        DBPut(file, Key({ExportOrder, 1, 2}), entry(0, stato, 1));
        Bytes setup(205, '\0');
        setup[134 + 33] = 4, setup[134 + 36] = char(0x94), setup[134 + 44] = 2, setup[134 + 46] = 8,
                    setup[134 + 54] = 3;
        DBPut(file, at::PageSetup, setup);
        // A dictionary, and a script's step that names a file by an item.
        DBPut(file, Key({FileInformation, 11, 1}), Bytes(15, '\0'));
        Bytes reference = ByteWriter().u8(0).u16(0).u32(1).pstr("MIO.DIC").pstr("C:\\DATI\\").bytes();
        DBPut(file, Key({FileInformation, 11, 3}), reference);
        const Bytes item = Key({FieldCatalogue, 31, 5, 7});
        Bytes spec(363, '\0');
        spec.replace(260, 6, Bytes("\0\0\0\0\0\1", 6));
        const Bytes name = ByteWriter().pstr("Altro.TB").u8(0).pstr("C:\\DATI\\").bytes();
        spec.replace(266, name.size(), name);
        ItemHeader header;
        header.parts = {{{'S', 'P', 'E', 'C'}, 363}, {{'R', 'P', 'T', 'H'}, 9}};
        DBPutRecord(file, item + Key({1}), header);
        DBBigPut(file, item + itemPartKey("SPEC"), spec);
        DBBigPut(file, item + itemPartKey("RPTH"), ":Altro.TB");
        Bytes byItem = ByteWriter().u16(0).u32(0).pstr("Altro.TB").bytes();
        byItem.resize(122);
        byItem += "EXFS" + ByteWriter().pstr(Key({7})).bytes();
        byItem.resize(134);
        DBPut(file, Key({ScriptKeys, 5, 1, 5}) + stepKey(2),
              ByteWriter().u8(Step::OpenFile).u16(8).pstr({}, 6).raw(byItem).pstr({}).bytes());
    }
    Document *document = openDocument(at("Stati.TB")).valueOr(nullptr);
    ASSERT_TRUE(document);
    EXPECT_EQ(Intl_DateStrToDRec("31/12/30", document->formats()).year, 1930) << "as it was there";
    records::SortOrder order = records::sortOrder(*document);
    ASSERT_EQ(order.size(), 2u);
    EXPECT_EQ(order[0].order, records::SortField::ByList);
    EXPECT_EQ(order[0].valueList, valueLists(*document).at(0).key);
    EXPECT_EQ(order[1].order, records::SortField::Down);
    const exchange::ImportSettings in = exchange::importSettings(*document);
    EXPECT_EQ(in.type, "COMS");
    EXPECT_TRUE(in.replaces && in.splits);
    EXPECT_EQ(exchange::exportSettings(*document).type, "SYLK");
    EXPECT_EQ(exchange::lastOrder(*document, {{}, {}}),
              (exchange::ImportOrder{{stato, true}, {nome, false}}));
    ASSERT_EQ(exchange::exportOrder(*document).fields.size(), 1u);
    EXPECT_EQ(exchange::exportOrder(*document).fields[0].field.field, stato);
    const pages::Setup setup = pages::setupOf(*document);
    EXPECT_EQ(std::tuple(setup.width, setup.height, setup.print.portrait, setup.print.copies),
              std::tuple(842, 1191, false, 3));
    FileSlot slot = document->read();
    StoredDictionarySettings dictionaries;
    ASSERT_TRUE(DBGetRecord(slot, at::Dictionaries, dictionaries));
    EXPECT_EQ(dictionaries.user.name, "MIO.DIC");
    EXPECT_EQ(dictionaries.user.folder, "C:\\DATI\\");

    const Script script = *loadScript(*document, scriptByName(*document, "Ordina"));
    ASSERT_EQ(script.steps.size(), 3u);
    EXPECT_EQ(fileReferenceName(*document, script.steps[2].file), "Altro.TB3");
    const Bytes home = at::Scripts + script.key;
    order = records::readSortOrder(slot, home + at::SortFields);
    ASSERT_EQ(order.size(), 2u);
    EXPECT_EQ(order[1].field.field, stato);
    EXPECT_TRUE(DBKeyExists(slot, home + at::RequestTree));
}

} // namespace
} // namespace upkeep
