#include "tools/tbmake/maker.h"

#include "runtime/documents/fields.h"
#include "runtime/documents/relationships.h"
#include "runtime/documents/scripts.h"
#include "runtime/documents/valuelists.h"
#include "runtime/layouts/layouts.h"
#include "runtime/pages/setup.h"

#include <QFile>
#include <QRegularExpression>
#include <QTemporaryDir>
#include <filesystem>
#include <gtest/gtest.h>
#include <map>
#include <set>

using namespace documents;

struct Made {
    explicit Made(const char *source) : mistake(maker::make(source, path())) {
        if (mistake.empty()) document = openDocument(path()).valueOr(nullptr);
    }
    ~Made() {
        while (!openDocuments().empty())
            closeDocument(*openDocuments().back());
    }
    std::string path() const { return folder.filePath("Prova.TB3").toStdString(); }
    FieldEntry field(const char *name) {
        return readField(*document, fieldKeyByName(*document, toText(QString(name)))).valueOr({});
    }
    std::vector<Text> dependents(const char *name) {
        std::vector<Text> names;
        for (const DependencyEntry &entry : dependencies(*document, fieldKeyByName(*document, name))) {
            if (entry.kind != DependencyEntry::MatchField)
                names.push_back(fieldName(*document, {{}, entry.dependent}));
        }
        return names;
    }

    QTemporaryDir folder;
    std::string mistake;
    Document *document = nullptr;
};

TEST(Maker, MakesFieldsWithTheirOptions) {
    Made file(R"(
        value list Stati
          Nuovo
          Pagato
        field Codice number
          enter serial 100 by 10
          unique
          strict
        field Stato text
          enter "Nuovo"
          in Stati
          message "Scegli uno stato."
        field "Prezzo unitario" number
          from 0 to 1000
          repeats 3
        field Totale number = Quantità * 2
        field Quantità number
        field Doppio number = Totale + Prefisso
        field Prefisso global number
        field Somma summary total Totale running
        field Foto container
    )");
    ASSERT_EQ(file.mistake, "");
    Document &document = *file.document;
    EXPECT_EQ(fieldsInOrder(document).size(), 9u);

    const FieldEntry code = file.field("codice");
    EXPECT_EQ(code.autoEnter.nextSerial, "100");
    EXPECT_EQ(code.autoEnter.increment, 10);
    EXPECT_EQ(code.definition.validation, ValidUnique | ValidStrict);

    const FieldEntry state = file.field("Stato");
    EXPECT_EQ(state.autoEnter.data, "Nuovo");
    EXPECT_EQ(valueList(document, state.validation.valueList)->values, "Nuovo\rPagato");
    EXPECT_EQ(state.validation.message, "Scegli uno stato.");

    const FieldEntry price = file.field("Prezzo unitario");
    EXPECT_EQ(price.validation.to, "1000");
    EXPECT_EQ(price.definition.repetitions, 3);
    EXPECT_EQ(findFieldByName(document, "Prezzo unitario-3")->repetition, 3);
    EXPECT_FALSE(findFieldByName(document, "Prezzo unitario-4"));

    EXPECT_EQ(file.field("Totale").definition.storageKind, FieldDefinition::StoredCalculation);
    EXPECT_EQ(file.field("Doppio").definition.storageKind,
              FieldDefinition::Calculation); // reads a global field
    EXPECT_EQ(file.field("Somma").summary.option, 1);
    EXPECT_EQ(file.dependents("Quantit\x88"), (std::vector<Text>{"Totale", "Doppio", "Somma"}));
}

// A mistyped word must not cost the records of a solution, nor an odd path a device.
TEST(Maker, LeavesWhatIsThereUntilTheNewFilesAreWhole) {
    const QTemporaryDir folder;
    const std::string path = folder.filePath("a.TB3").toStdString(),
                      other = folder.filePath("b.TB3").toStdString();
    const auto contents = [](const std::string &file) {
        QFile read(QString::fromStdString(file));
        return read.open(QIODevice::ReadOnly) ? read.readAll() : QByteArray();
    };
    const char *both =
        "field Nome text\nrelationship R\n  file b.TB3\n  match Nome = Nome\nfile b.TB3\nfield Nome text\n";
    ASSERT_EQ(maker::make(both, path), "");
    const QByteArray first = contents(path), second = contents(other);
    EXPECT_NE(maker::make(std::string(both) + "field Anni nummber\n", path), "");
    EXPECT_EQ(contents(path), first);
    EXPECT_EQ(contents(other), second);
    EXPECT_NE(maker::make(both, "/dev/null"), "");
    EXPECT_TRUE(std::filesystem::is_character_file("/dev/null"));
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.path().toStdString()), {}), 2);

    // References are those of the place where the files lie in the end, also when only one is moved.
    std::filesystem::rename(path, folder.filePath("c").toStdString());
    std::filesystem::create_directory(folder.filePath("d").toStdString());
    std::filesystem::rename(folder.filePath("c").toStdString(), folder.filePath("d/a.TB3").toStdString());
    Document *moved = openDocument(folder.filePath("d/a.TB3").toStdString()).valueOr(nullptr);
    ASSERT_TRUE(moved);
    const Answer<Document *> related = relatedDocument(*moved, relationships(*moved).at(0).key);
    ASSERT_TRUE(related);
    EXPECT_EQ((*related)->path(), other);
    while (!openDocuments().empty())
        closeDocument(*openDocuments().back());
}

// Other files know scripts and fields by their keys.
TEST(Maker, NamesKeepTheirKeysWhenAFileIsMadeAgain) {
    const QTemporaryDir folder;
    const std::string path = folder.filePath("a.TB3").toStdString();
    using Keys = std::map<std::string, Bytes>;
    const auto made = [&](const std::vector<std::string> &names) {
        std::string source = "script -\n";
        for (const std::string &name : names)
            source += "field " + name + " text\nscript " + name + "\nscript -\n";
        EXPECT_EQ(maker::make(source, path), "");
        Document &document = **openDocument(path);
        Keys fields, scripts;
        for (const std::string &name : names) {
            fields[name] = fieldKeyByName(document, name);
            scripts[name] = scriptByName(document, name);
        }
        EXPECT_EQ(fieldsInOrder(document).size(), names.size());
        EXPECT_FALSE(closeDocument(document));
        return std::pair{fields, scripts};
    };
    const auto before = made({"Nome", "Anni", "Via"}), after = made({"Luogo", "Via", "Nome"}),
               last = made({"Anni", "Nome", "Luogo"});
    for (const auto keys : {&std::pair<Keys, Keys>::first, &std::pair<Keys, Keys>::second}) {
        for (const char *name : {"Nome", "Via"})
            EXPECT_EQ((after.*keys).at(name), (before.*keys).at(name)) << name;
        for (const char *name : {"Nome", "Luogo"})
            EXPECT_EQ((last.*keys).at(name), (after.*keys).at(name)) << name;
        std::set<Bytes> given;
        for (const auto &all : {before, after, last})
            for (const auto &[name, key] : all.*keys)
                given.insert(key);
        EXPECT_EQ(given.size(), 5u) << "Anni was gone, and is new when it comes back";
    }
}

TEST(Maker, RelatesFilesOfOneSource) {
    Made file(R"(
        field Numero number
        field Cliente text
          lookup Righe::Testo else "nessuno"
        field Somma number = Somma (Righe::Importo)
        relationship Righe
          file Righe.TB3
          match Numero = Fattura
          delete related

        file Righe.TB3
        field Fattura number
        field Importo number
        field Testo text
        value list Testi from Testo with Importo
        records 10
          Fattura: {n / 5}
          Importo: {1..9}
    )");
    ASSERT_EQ(file.mistake, "");
    const CatalogKey amount = *findFieldByName(*file.document, "Righe::Importo");
    EXPECT_EQ(fieldName(*file.document, amount), "Righe::Importo");
    const Answer<FieldRef> field = resolveField(*file.document, amount);
    ASSERT_TRUE(field);
    EXPECT_NE(field->document, file.document);
    EXPECT_EQ(field->definition.dataType, NumberType);
    EXPECT_EQ(file.field("Cliente").lookup.relationship, amount.relationship);
    EXPECT_EQ(file.field("Somma").definition.storageKind, FieldDefinition::Calculation);
    EXPECT_EQ(file.dependents("Numero"), (std::vector<Text>{"Cliente", "Somma"}));
    EXPECT_EQ(valueListByName(*field->document, "Testi")->second.field, amount.field);
}

TEST(Maker, ValuesAreCheckedAgainstListsOfOtherFiles) {
    const std::string source = R"(
        value list Codici from Codice in Altri.TB3
        field Codice text
          in Codici
        file Altri.TB3
        field Nome text
        field Codice text
        table Codice
          A1
        file Prova.TB3
        record
          Codice: )";
    EXPECT_EQ(Made((source + "A1").c_str()).mistake, "");
    EXPECT_EQ(Made((source + "B1").c_str()).mistake,
              "line 12: the file did not take this: the value is not in the field's value list.");
}

TEST(Maker, TellsWhereTheMistakeIsAndLeavesNoFile) {
    const struct {
        const char *source, *mistake;
    } cases[] = {
        {"field Nome tetx", "line 1: here follows the field's type"},
        {"field A text\nfield a text", "line 2: there is another field \"a\""},
        {"feild A text", "line 1: \"feild A text\" is not known here"},
        {"field A number\n  uniqe", "line 2: \"uniqe\" is no option of a field"},
        {"field A number = 1 +", "line 1: this formula is not understood"},
        {"field A number\nfield B number = Sum (A)",
         "line 2: this formula is not understood from \"Sum (A)\" on: there is no such field or function."},
        {"field A number\n  unique\ntable A\n  1\n  1",
         "line 5: the file did not take this: another record has this value, and the field is unique."},
        {"field A number = B\nfield B number = A",
         "line 2: this formula would in the end read its own result."},
        {"field A number\ntable A | B", "line 2: there is no field \"B\""},
        {"field A number\ntable A\n  1 | 2", "line 3: this row has 2 values"},
        {"field A number\nrecords 5\n  A: {x}", "line 3: {x} is no rule"},
        {"field A date\nrecords 5\n  A: {today..today - 1}", "line 3: {today..today - 1} is no rule"},
        {"field A text\n  required\n    unique", "line 3: \"unique\" belongs to nothing"},
        {"value list L\n  a\n    b", "line 3: \"b\" belongs to nothing"},
        {"words L Rossi\n  Bianchi", "line 2: \"Bianchi\" belongs to nothing"},
        {"script A\nscript a", "line 2: there is another script of this name"},
        {"layout A\n  body 10\nlayout A\n  body 10", "line 3: there is another layout of this name"},
        {"field A B number", "line 1: here follows the field's type"},
        {"field \"A B\" number\nfield C number = \"A B\" + 1",
         "line 2: in formulas the names of fields stand without quotes: A B."},
        {"field A text\n  required\n  message \"Chi?\"\nfield B text\ntable B\n  x",
         "line 5: the file did not take \"A\": the field is required, and empty"},
        {"field A text\nglobal values\n  A: x", "line 3: this field has a value for each record"},
        {"field A number\nlayout L\n  body 99\n    button X 0 0 9 9\n      open A.TB3",
         "line 5: a button cannot keep all that"},
    };
    for (const auto &[source, mistake] : cases) {
        Made file(source);
        EXPECT_TRUE(file.mistake.starts_with(mistake)) << file.mistake;
        EXPECT_FALSE(std::filesystem::exists(file.path()));
    }
}

TEST(Maker, DescribesAFileSoThatItCanBeMadeAgain) {
    const char *source = R"(value list "Stati d'ordine"
  Nuovo
  Pagato \\ chiuso
value list Codici from Codice with "Prezzo \"netto\""
field Codice number
  enter serial A100 by 10
  protected
  unique
  strict
field "Prezzo \"netto\"" number
  enter = Codice * 2
  always
  required
  only number
  from "0" to "1000"
  in "Stati d'ordine"
  check at commit = Codice > 1
  message "Riga 1\nRiga 2"
  repeats 3
  indexed
field Cliente text
  lookup Altri::Codice or lower even empty else "no body"
field Totale number = Codice * 2
field Ora time = Ora_globale
  unstored
field Ora_globale global time
field Peso summary average Codice weighted by Totale
field Quota summary fraction Codice by Cliente
relationship Altri
  match Codice = Totale
  create related
)";
    Made file(source);
    ASSERT_EQ(file.mistake, "");
    EXPECT_EQ(maker::describe(*file.document), source);
}

TEST(Maker, FillsAndShowsRecords) {
    const char *source = R"(field Nome text
field Anni number
  repeats 2
field Doppio number = Anni * 2
field Tasso global number
global values
  Tasso: 22
table Nome | Anni | Anni-2 | (Doppio)
  Rossi \| C. | 30 | 3 | 60
  Due\nrighe | 1 |  | 2
   | 4 |  | 8
  \#1 | 1 |  | 2
)";
    Made file(source);
    ASSERT_EQ(file.mistake, "");
    EXPECT_EQ(maker::describe(*file.document), source);
}

TEST(Maker, TextsInFormulasMayHaveSeveralLines) {
    Made file("field Via text\nfield Indirizzo text = Via & \"\\n00100 Roma\"\ntable Via\n  Via Po 1\n");
    ASSERT_EQ(file.mistake, "");
    const std::string shown = maker::describe(*file.document);
    EXPECT_NE(shown.find("Via Po 1 | Via Po 1\\n00100 Roma\n"), shown.npos) << shown;
}

// The first value of a row may be empty, and the others stand below each other all the same.
TEST(Maker, RowsMayBeAligned) {
    Made file(
        "field A text\nfield B text\ntable A | B\n  Rossi | 1\n        | 2\n        | 3\n  Verdi | 4\n");
    ASSERT_EQ(file.mistake, "");
    EXPECT_EQ(maker::describe(*file.document),
              "field A text\nfield B text\ntable A | B\n  Rossi | 1\n   | 2\n   | 3\n  Verdi | 4\n");
}

TEST(Maker, LaysOutForPaper) {
    using namespace layouts;
    Made file(R"(field Ora time
field Foto container
layout L margins 10 20 30 40 facing pages columns 3 column width 150 down
  body 100 new page after 2 may split drop the rest
    field Ora 0 0 80 20 hours and minutes tab 3 slides up shrinks part
    field Foto 0 30 80 20 fitted picture left picture top turned 90
  footer 20 restart page numbers new page before
)");
    ASSERT_EQ(file.mistake, "");
    const Layout layout = *loadLayout(*file.document, layoutNames(*file.document)[0].key);
    EXPECT_EQ(layout.header.flags & (FixedMargins | FacingPages | InColumns | ColumnsDown),
              FixedMargins | FacingPages | InColumns | ColumnsDown);
    EXPECT_EQ(layout.header.margins, (Rect16{10, 20, 30, 40}));
    EXPECT_EQ(layout.header.columns, 3);
    EXPECT_EQ(layout.header.columnWidth, 150);
    EXPECT_EQ(layout.parts[0].flags, BreaksAfter | MaySplit | DropsRest | Slides);
    EXPECT_EQ(layout.parts[0].everyCount, 2);
    EXPECT_EQ(layout.parts[1].flags, BreaksBefore | RestartsNumbers);
    const LaidObject &time = layout.objects[0], &picture = layout.objects[1];
    EXPECT_EQ(time.data.field.time.flags, TimeFormat::Hours | TimeFormat::Minutes | TimeFormat::Clock24);
    EXPECT_EQ(time.data.tabOrder, std::vector<uint16_t>{3});
    EXPECT_EQ(time.options & (SlidesUp | ShrinksPart), SlidesUp | ShrinksPart);
    EXPECT_EQ(picture.rotation, 900);
    EXPECT_EQ(picture.data.field.pictureFormat & (Reduces | Enlarges | KeepsShape | AtLeft | AtTop),
              Reduces | Enlarges | KeepsShape | AtLeft | AtTop);
}

TEST(Maker, AStepThatLeavesThePaperToTheFilePrintsOnA4InEveryCountry) {
    Made file("field A text\nscript S\n  print current record\n");
    ASSERT_EQ(file.mistake, "");
    const Answer<pages::Setup> paper = pages::readSetup(file.document->lists(), at::PageSetup);
    ASSERT_TRUE(paper) << "else that of the computer is taken";
    EXPECT_EQ(std::pair(paper->width, paper->height), std::pair(595, 842));
}

TEST(Maker, WhatBeginsOnAPortalsLineStandsInItsRows) {
    using namespace layouts;
    Made file(R"(field Nome text
relationship Uguali
  match Nome = Nome
layout L
  body 200
    portal Uguali 10 10 300 62 rows 3
      rectangle 0 0 300 62
      field Uguali::Nome 0 2 80 16
      button "Vai" 100 0 40 16
        go to related Uguali
      text "fuori" 0 -12 80 10
)");
    ASSERT_EQ(file.mistake, "");
    const Layout layout = *loadLayout(*file.document, layoutNames(*file.document)[0].key);
    std::vector<std::pair<int, Rect16>> found;
    for (const LaidObject &object : layout.objects)
        if (object.kind != LayoutObject::GroupBegin && object.kind != LayoutObject::GroupEnd)
            found.emplace_back(object.portal, object.rect);
    EXPECT_EQ(found, (std::vector<std::pair<int, Rect16>>{{-1, {10, 10, 310, 72}},
                                                          {-1, {10, 10, 310, 72}},
                                                          {0, {10, 12, 90, 28}},
                                                          {0, {110, 10, 150, 26}},
                                                          {-1, {10, -2, 90, 8}}}));
}

// Else a choice in the field before leads into another record's name, and the next word typed changes it.
TEST(Maker, TheTabKeyPassesRelatedFieldsOutsidePortalsUnlessTheyHaveATabPlace) {
    const std::pair<std::string, std::vector<int>> cases[] = {
        {"", {0, 2}}, {" tab 1", {1, 0, 2}}, {" tab 0", {0, 2}}};
    for (const auto &[words, objects] : cases) {
        Made file(("field Codice number\nfield Nome text\nfield Nota text\n"
                   "relationship Altri\n  match Codice = Codice\nlayout L\n  body 100\n"
                   "    field Codice 0 0 50 20\n    field Altri::Nome 60 0 50 20" +
                   words + "\n    field Nota 120 0 50 20\n")
                      .c_str());
        ASSERT_EQ(file.mistake, "");
        std::vector<int> order;
        const auto layout = layouts::loadLayout(*file.document, layouts::layoutNames(*file.document)[0].key);
        for (const layouts::TabPlace &place : layout->derived.tabOrder)
            order.push_back(place.object);
        EXPECT_EQ(order, objects) << words;
    }
}

TEST(Maker, MenusHaveSeveralLines) {
    Made file("field Nome text\nlayout A\nlayout -\nlayout B\nlayout -\nlayout C\n"
              "script -\nscript D\nscript -\n");
    ASSERT_EQ(file.mistake, "");
    Text names;
    for (const layouts::LayoutName &layout : layouts::layoutNames(*file.document))
        names += layout.name;
    EXPECT_EQ(names, "A-B-C");
}

TEST(Maker, GivesRights) {
    Made file(R"(
        field Nome text
        field Paga number
        group Banco
          field Paga hidden
        group Soci
          field Nome read only
        group Ufficio
        password capo full access
        password banco edit create group Banco
        password soci edit group Soci
        password ufficio edit group Ufficio
        record
          Nome: Anna
    )");
    ASSERT_EQ(file.mistake, "");
    EXPECT_EQ(file.document, nullptr); // without a password nor somebody to ask
    const auto open = [&](const char *password) {
        return *openDocument(file.path(), {.password = password});
    };
    file.document = open("banco");
    EXPECT_EQ(file.field("Paga").definition.state, 1); // as stored
    FieldDefinition definition;
    GetFieldDefinition(*file.document, fieldKeyByName(*file.document, "Paga"), definition);
    EXPECT_EQ(definition.state, 0);
    EXPECT_FALSE(file.document->may(PrivilegeDeleteRecords));
    closeDocument(*file.document);
    const std::tuple<const char *, Access, Access> others[] = {{"soci", ReadOnlyAccess, FullAccess},
                                                               {"ufficio", FullAccess, FullAccess}};
    for (const auto &[password, name, pay] : others) {
        file.document = open(password);
        const auto state = [&](const char *field) {
            GetFieldDefinition(*file.document, fieldKeyByName(*file.document, field), definition);
            return definition.state;
        };
        EXPECT_EQ(state("Nome"), name) << password;
        EXPECT_EQ(state("Paga"), pay) << password;
        closeDocument(*file.document);
    }
    file.document = open("capo");
    EXPECT_TRUE(file.document->may(PrivilegeDeleteRecords));
}

TEST(Maker, ScriptStepsKnowTheirPartners) {
    Made file(R"(
        field A number
        script Conta
          loop
            exit loop if A > 3
            if A = 1
              set A = A + 1
            else
              beep
        layout Scheda
          body 100
            button Conta 10 10 80 20
              perform Conta
    )");
    ASSERT_EQ(file.mistake, "");
    const Script script = *loadScript(*file.document, scriptByName(*file.document, "Conta"));
    std::vector<int> codes;
    for (const Step &step : script.steps)
        codes.push_back(step.code);
    EXPECT_EQ(codes, (std::vector<int>{71, 72, 68, 76, 69, 93, 70, 73}));
    EXPECT_EQ(script.steps[0].name, stepKey(7));
    EXPECT_EQ(script.steps[2].name, stepKey(4));
    EXPECT_EQ(script.steps[4].name, stepKey(6));
    EXPECT_EQ(script.steps[7].name, stepKey(0));
    StepFormula formula;
    EXPECT_TRUE(fromParameters(script.steps[2].parameters, formula));

    const auto layout = *layouts::loadLayout(*file.document, layouts::layoutNames(*file.document)[0].key);
    EXPECT_EQ(layout.objects.back().stepCode, 1);
    EXPECT_EQ(layout.objects.back().dataKey, script.key);
}

TEST(Maker, StepsThatKeepSettingsTakeTheirWordsBehindThem) {
    Made file(R"(
        field Nome text
        script Ordina
          sort by Nome down without dialog
    )");
    ASSERT_EQ(file.mistake, "");
    const Bytes script = scriptByName(*file.document, "Ordina");
    EXPECT_TRUE(loadScript(*file.document, script)->steps[0].options & Step::WithoutDialog);
}

TEST(Maker, MakesTheExampleSolution) {
    const QString folder = SOURCE_DIR "/../../runtime/examples";
    QFile file(folder + "/Bottega.txt");
    ASSERT_TRUE(file.open(QFile::ReadOnly));
    QString source = QString::fromUtf8(file.readAll());
    source.replace(QRegularExpression("records \\d+"), "records 30"); // of each kind
    source.replace("{1..300}", "{1..30}");
    const QTemporaryDir target;
    const std::string path = target.filePath("Fatture.TB3").toStdString();
    ASSERT_EQ(maker::make(source.toStdString(), path, folder.toStdString()), "");

    Document &document = **openDocument(path);
    records::RecordCursor cursor(document, records::AllRecords);
    ASSERT_TRUE(cursor.goTo(2));
    const auto value = [&](const char *name) {
        return records::getValue(cursor, *findFieldByName(document, name))->text.text;
    };
    EXPECT_EQ(records::RecordCursor::related(cursor, relationshipByName(document, "Righe")->key)->count(), 3);
    EXPECT_FALSE(value("Intestatario").empty());
    EXPECT_GT(PStrToReal(value("Totale")), PStrToReal(value("Imponibile")));
    while (!openDocuments().empty())
        closeDocument(*openDocuments().back());
}

TEST(Maker, CountsOnBehindTheNumbersThatRecordsBring) {
    Made file(R"(
        field Codice number
          enter serial 1 by 1
          unique
        field Nome text
        table Codice | Nome
          3 | Anna
          5 | Carla
          4 | Bruno
        record
          Nome: Dario
    )");
    ASSERT_EQ(file.mistake, "");
    EXPECT_EQ(file.field("Codice").autoEnter.nextSerial, "7") << "Dario has 6";
}
