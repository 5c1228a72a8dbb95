#include "runtime/exchange/export.h"

#include "runtime/exchange/filetypes.h"
#include "runtime/exchange/readers.h"
#include "runtime/layouts/layouts.h"
#include "runtime/records/sorting.h"
#include "tools/tbmake/maker.h"

#include <QFile>
#include <QImage>
#include <QTemporaryDir>
#include <gtest/gtest.h>

namespace exchange {
namespace {

constexpr char Fields[] = R"(
    field Nome text
    field Prezzo number
    field Nato date
    field Ora time
    field Telefoni text
      repeats 3
)",
               Rows[] = R"(
    table Nome | Prezzo | Nato | Ora | Telefoni-1 | Telefoni-2 | Telefoni-3
      Niccolò "Nic"; e, più | 1234,5 | 01/03/1998 | 09:05:00 | 06 | | 02
      due\nrighe | -0,125 | 29/02/2000 | 23:59:59 | 011 | 012 |
      | | | | | |
      È vuoto? | 1000000 | 12/11/2031 | 00:00:00 | | |
)";

struct Exporting : testing::Test {
    ~Exporting() override {
        while (!openDocuments().empty())
            closeDocument(*openDocuments().back());
    }
    std::string path(const char *name) const { return folder.filePath(name).toStdString(); }
    Document &make(const char *name, const std::string &source) const {
        EXPECT_EQ(maker::make(source, path(name), folder.path().toStdString()), "");
        return **openDocument(path(name));
    }
    static CatalogKey field(Document &document, const char *name) {
        return findFieldByName(document, toText(QString(name))).valueOr({});
    }
    static ExportRequest request(Document &document, const std::string &path, std::string_view type,
                                 const std::vector<const char *> &names = {}) {
        ExportRequest made{.path = path, .settings = {.type = Text(type)}};
        for (const char *name : names)
            made.order.fields.push_back({field(document, name)});
        if (names.empty())
            for (const Bytes &key : fieldsInOrder(document))
                made.order.fields.push_back({{{}, key}});
        return made;
    }
    std::string exported(Document &document, const ExportRequest &request) {
        remarks.clear();
        if (const Failure failure = exportRecords(document, request, remarks))
            return "failure " + std::to_string(failure.code);
        QFile file(QString::fromStdString(request.path));
        return file.open(QFile::ReadOnly)
                   ? file.readAll().replace("\r\n", "\n").replace(BetweenRepetitions, '|').toStdString()
                   : "no file";
    }

    QTemporaryDir folder;
    Answers answers;
    std::vector<Failure> remarks;
};

// What a format has no room for.
struct Limit {
    std::string_view type;
    bool quotes, breaks, repetitions, emptyRows = true;
};
constexpr Limit Limits[] = {
    {"TABS", true, true, true},          {"COMS", true, true, true},  {"BASC", false, false, true},
    {"MRGE", true, true, true},          {"DIF ", false, true, true}, {"SYLK", true, false, false},
    {"WKS ", true, false, false, false}, {"TBPR", true, true, true},  {"DBF ", true, true, false},
};

std::string within(const Limit &limit, std::string rows) {
    const auto replace = [&](const std::string &what, const std::string &by) {
        for (size_t at = 0; (at = rows.find(what, at)) != rows.npos; at += by.size())
            rows.replace(at, what.size(), by);
    };
    if (!limit.quotes) replace("\"", "'");
    if (!limit.breaks) replace("\\n", " ");
    if (!limit.repetitions) {
        replace("06 | | 02", "06 | |");
        replace("011 | 012 |", "011 | |");
    }
    if (!limit.emptyRows) replace("      | | | | | |\n", "");
    return rows;
}

TEST_F(Exporting, WhatGoesOutComesBack) {
    Document &source = make("Prova.TB3", std::string(Fields) + Rows);
    for (const FileType &type : fileTypes()) {
        if (!type.write || type.code == "HTML") continue; // which nothing reads
        const auto *limit = std::ranges::find(Limits, type.code, &Limit::type);
        ASSERT_NE(limit, std::end(Limits)) << type.code;
        ExportRequest wanted = request(source, path("uscita"), type.code);
        ASSERT_FALSE(exportRecords(source, wanted, remarks)) << type.code;

        Document &target = make("Altra.TB3", Fields);
        auto rows = openRows(
            type.code, {.path = wanted.path, .characters = type.code == "WKS " ? WorksheetSet : Utf8Set});
        ASSERT_TRUE(rows) << type.code;
        std::vector<Target> targets;
        for (const Bytes &key : fieldsInOrder(target))
            targets.push_back({{{}, key}});
        Filled filled;
        EXPECT_FALSE(addRecords(target, **rows, targets, {}, filled)) << type.code;
        EXPECT_EQ(filled.refusedValues, 0) << type.code;
        Document &expected = make("Attesa.TB3", Fields + within(*limit, Rows));
        EXPECT_EQ(maker::describe(target), maker::describe(expected)) << type.code;
        rows->reset();
        closeDocument(target);
        closeDocument(expected);
    }
}

constexpr char Orders[] = R"(
    field Cliente text
    field Codice text
    relationship Righe
      match Codice = Codice
      file Righe.TB3
    table Cliente | Codice
      Anna | a
      Bruno | b
      Carla | c
    file Righe.TB3
    field Codice text
    field Importo number
    field Valuta global text
    table Codice | Importo
      a | 10
      a | 20
      c | 5
)";

TEST_F(Exporting, EachRelatedRecordHasARow) {
    Document &document = make("Clienti.TB3", Orders);
    EXPECT_EQ(exported(document, request(document, path("a.txt"), "TABS",
                                         {"Cliente", "Righe::Importo", "Righe::Codice"})),
              "Anna\t10\ta\n\t20\ta\nBruno\t\t\nCarla\t5\tc\n");
    Action action;
    RecordCursor any(document, AllRecords);
    ASSERT_FALSE(setValue(any, field(document, "Righe::Valuta"), {TextType, {"EUR", {}, {}}}));
    ASSERT_FALSE(action.commit());
    EXPECT_EQ(exported(document, request(document, path("a.txt"), "TABS", {"Cliente", "Righe::Valuta"})),
              "Anna\tEUR\n\tEUR\nBruno\tEUR\nCarla\tEUR\n");
    // The header tells of all of them; the new solution names them without its file.
    EXPECT_TRUE(exported(document, request(document, path("a.slk"), "SYLK", {"Cliente", "Righe::Importo"}))
                    .starts_with("ID;PTabulo Rud\nB;Y00000004;X2\n"));
    ASSERT_FALSE(exportRecords(
        document, request(document, path("a.TB3"), "TBPR", {"Cliente", "Righe::Importo"}), remarks));
    Document &made = **openDocument(path("a.TB3"));
    EXPECT_EQ(layouts::loadLayout(made, layouts::layoutNames(made)[0].key)->objects[0].data.text.text,
              "Clienti");
    const std::string text = maker::describe(made);
    EXPECT_NE(text.find("Righe:Importo"), text.npos);
    EXPECT_NE(text.find("  Anna | 10\n   | 20\n  Bruno | \n  Carla | 5\n"), text.npos) << text;
}

constexpr char Sales[] = R"(
    field Zona text
    field Mese text
    field Importo number
    field Totale summary total Importo
    table Zona | Mese | Importo
      sud | gen | 1
      nord | feb | 2
      nord | gen | 4
      sud | gen | 8
      nord | gen | 16
)";

SortField sortedBy(const CatalogKey &field) {
    SortField sorted;
    sorted.field = field;
    return sorted;
}

TEST_F(Exporting, GroupsHaveOneRowWithTheirSummaries) {
    Document &document = make("Vendite.TB3", Sales);
    const CatalogKey area = field(document, "Zona"), month = field(document, "Mese"),
                     total = field(document, "Totale");
    ExportRequest wanted = request(document, path("a.txt"), "TABS", {"Zona", "Mese", "Totale"});
    wanted.order.fields.push_back({total, area});
    wanted.order.fields.push_back({total, month});
    wanted.order.groupsBy = {area, month};
    ASSERT_FALSE(sortRecords(document, std::vector{sortedBy(area), sortedBy(month)}));
    EXPECT_EQ(exported(document, wanted), "nord\tfeb\t31\t22\t2\n\tgen\t\t\t20\nsud\tgen\t\t9\t9\n");
    wanted.order.groupsBy = {area};
    EXPECT_EQ(exported(document, wanted), "nord\tfeb\t31\t22\t2\nsud\tgen\t\t9\t9\n");
    ASSERT_FALSE(sortRecords(document, std::vector{sortedBy(month)}));
    EXPECT_EQ(exported(document, wanted), "failure 404");
    ASSERT_FALSE(unsortRecords(document)); // no groups: each record has its row
    EXPECT_EQ(exported(document, wanted), "failure 404");
    EXPECT_EQ(exported(document, request(document, path("b.txt"), "TABS", {"Zona", "Totale"})),
              "sud\t31\nnord\t31\nnord\t31\nsud\t31\nnord\t31\n");
}

TEST_F(Exporting, FormattedValuesLookAsOnTheLayout) {
    Document &document =
        make("Prova.TB3", "field Prezzo number\nfield Nome text\ntable Prezzo | Nome\n  1234,5 | a\n");
    ExportRequest wanted = request(document, path("a.txt"), "COMS");
    FieldFormat format;
    format.number.flags = 2 | 8; // thousands, two decimals
    format.number.decimals = 2;
    wanted.formats[MakeCatalogKey(field(document, "Prezzo"))] = format;
    EXPECT_EQ(exported(document, wanted), "\"1234.5\",\"a\"\n");
    wanted.settings.formatted = true;
    EXPECT_EQ(exported(document, wanted), "\"1.234,50\",\"a\"\n");
}

TEST_F(Exporting, AFailureLeavesTheFormerFile) {
    Document &document = make("Prova.TB3", std::string(Fields) + "    field Foto container\n" + Rows);
    const std::string target = path("a.txt");
    const ExportRequest good = request(document, target, "TABS", {"Nome"});
    const std::string former = exported(document, good);
    const QStringList files = QDir(folder.path()).entryList(QDir::Files | QDir::Hidden);
    const auto failureOf = [&](const ExportRequest &request) {
        const int code = exportRecords(document, request, remarks).code;
        QFile file(QString::fromStdString(target));
        EXPECT_TRUE(file.open(QFile::ReadOnly));
        EXPECT_EQ(file.readAll().replace("\r\n", "\n").toStdString(), former) << code;
        EXPECT_EQ(QDir(folder.path()).entryList(QDir::Files | QDir::Hidden), files) << code;
        return code;
    };
    EXPECT_EQ(failureOf(request(document, target, "TABS", {"Foto"})), 3900);
    EXPECT_EQ(failureOf(request(document, target, "ABCD", {"Nome"})), 711);
    EXPECT_EQ(failureOf({.path = target}), 410);
    EXPECT_EQ(failureOf(request(document, document.path(), "TABS", {"Nome"})), 800);
    ExportRequest gone = good;
    gone.order.fields.push_back({{{}, Bytes("\1\x7F")}});
    EXPECT_EQ(failureOf(gone), 102);
    for (const char *type : {"COMS", "DBF ", "TBPR"}) {
        answers.stopAt = 2;
        EXPECT_EQ(failureOf(request(document, target, type, {"Nome"})), 1) << type;
    }
    answers.stopAt = -1;
    {
        Action action;
        ASSERT_FALSE(showFoundSet(document, {}));
        ASSERT_FALSE(action.commit());
    }
    EXPECT_EQ(failureOf(good), 401);
}

TEST_F(Exporting, OrderAndSettingsAreKeptAsFilesHaveThem) {
    Document &document = make("Clienti.TB3", Orders);
    EXPECT_EQ(exportSettings(document), ExportSettings());
    const CatalogKey client = field(document, "Cliente"), amount = field(document, "Righe::Importo");
    const ExportPlan plan{{{amount}, {client, client}, {client}}, {client}};
    const ExportSettings settings{true, "DBF ", DosSet};
    {
        Action action;
        ASSERT_FALSE(writeExportOrder(document, plan));
        ASSERT_FALSE(writeExportSettings(document, settings));
        ASSERT_FALSE(action.commit());
    }
    EXPECT_EQ(exportOrder(document), plan);
    EXPECT_EQ(exportSettings(document), settings);

    FileSlot slot = document.read();
    const std::pair<Bytes, Bytes> stored[] = {
        {Key({12, 1, 1}), Bytes("\1\0\1\2", 4)}, // the relationship's key without its length
        {Key({12, 1, 2}), Bytes("\0\1\1\0\1\1", 6)}, {Key({12, 1, 3}), Bytes("\0\1\1", 3)},
        {Key({12, 2}) + IdKey(1), Bytes("\1\1")},    {Key({2, 15}), Bytes("\1DBF \1")},
    };
    for (const auto &[key, bytes] : stored) {
        Text found;
        EXPECT_TRUE(DBGet(slot, key, found)) << engine::keyText(key);
        EXPECT_EQ(found, bytes) << engine::keyText(key);
    }

    // A file that cannot be written shows what it has, and keeps changes for itself.
    const std::string file = document.path();
    slot = FileSlot();
    closeDocument(document);
    Document &fixed = **openDocument(file, {.readOnly = true});
    EXPECT_EQ(exportOrder(fixed), plan);
    EXPECT_EQ(exportSettings(fixed), settings);
    const ExportPlan other{{{client}}, {}};
    Action change;
    ASSERT_FALSE(writeExportOrder(fixed, other));
    ASSERT_FALSE(change.commit());
    EXPECT_EQ(exportOrder(fixed), other);
}

TEST_F(Exporting, ANewSolutionHasPicturesStylesAndRepetitions) {
    QImage logo(8, 8, QImage::Format_RGB32);
    logo.fill(Qt::red);
    logo.save(folder.filePath("logo.png"));
    Document &document = make("Prova.TB3", R"(
        field Foto container
          repeats 2
        field Anno global number
        field Doppio number = Anno * 2
        field "Doppio:1" text
        global values
          Anno: 7
        record
          Foto-2: logo.png
    )");
    RecordCursor cursor(document, AllRecords);
    ASSERT_TRUE(cursor.goTo(1));
    StyledText bold{"grasso", {}, {}};
    bold.styles.push_back({});
    bold.styles[0].style.text.face = Face::Bold;
    {
        Action action;
        ASSERT_FALSE(setValue(cursor, field(document, "Doppio:1"), {TextType, bold, StyleFace, &document}));
        ASSERT_FALSE(action.commit());
    }
    ASSERT_FALSE(exportRecords(document, request(document, path("Nuova.TB3"), "TBPR"), remarks));
    Document &made = **openDocument(path("Nuova.TB3"));
    RecordCursor copy(made, AllRecords);
    ASSERT_TRUE(copy.goTo(1));
    CatalogKey photo = field(made, "Foto");
    EXPECT_TRUE(getValue(copy, photo)->isEmpty());
    photo.repetition = 2;
    const Answer<Item> picture = readItem(made, ItemStore::ContainerValues, getValue(copy, photo)->text.text);
    ASSERT_TRUE(picture);
    EXPECT_TRUE((*picture)[0].data.starts_with("\x89PNG"));
    EXPECT_EQ(getValue(copy, field(made, "Anno"))->text.text, "7");
    EXPECT_EQ(resolveField(made, field(made, "Anno"))->definition.storageKind, FieldDefinition::Global);
    EXPECT_EQ(getValue(copy, field(made, "Doppio"))->text.text, "14");
    EXPECT_EQ(resolveField(made, field(made, "Doppio"))->definition.storageKind, FieldDefinition::Data);
    const FieldValue text = *getValue(copy, field(made, "Doppio:1"));
    ASSERT_FALSE(text.text.styles.empty());
    EXPECT_EQ(text.text.styles[0].style.text.face, Face::Bold);
}

struct Batches : Observer {
    void changed(const std::vector<Change> &changes) override {
        most = std::max(most, std::ranges::count(changes, Change::Added, &Change::kind));
    }
    int64_t most = 0;
};

// Memory would not hold hundreds of them.
TEST_F(Exporting, LargePicturesComeAndGoOneByOne) {
    for (const char name : {'a', 'b'}) {
        QFile file(folder.filePath(QChar(name)));
        ASSERT_TRUE(file.open(QFile::WriteOnly));
        file.write("\x89PNG" + QByteArray(1 << 20, name));
    }
    const size_t room = std::exchange(Action::room, 1 << 20);
    Batches batches;
    Document &document = make("Prova.TB3", "field Foto container\ntable Foto\n  a\n  b\n");
    EXPECT_EQ(std::exchange(batches.most, 0), 1);
    EXPECT_FALSE(exportRecords(document, request(document, path("Nuova.TB3"), "TBPR"), remarks));
    EXPECT_EQ(batches.most, 1);
    Action::room = room;
}

TEST_F(Exporting, WhatAPasswordHidesStaysEmpty) {
    Document &document =
        make("Prova.TB3", "field Nome text\nfield Paga number\ntable Nome | Paga\n  Anna | 1\n");
    setFieldAccess(document, field(document, "Paga").field, NoAccess);
    EXPECT_EQ(exported(document, request(document, path("a.txt"), "COMS")), "\"Anna\",\"\"\n");
}

} // namespace
} // namespace exchange
