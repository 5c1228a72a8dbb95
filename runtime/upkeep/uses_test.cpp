#include "runtime/upkeep/uses.h"

#include "runtime/exchange/export.h"
#include "runtime/formulas/formulas.h"
#include "runtime/records/finding.h"
#include "runtime/upkeep/definitions.h"
#include "runtime/upkeep/leading.h"
#include "tools/tbmake/maker.h"

#include <QTemporaryDir>
#include <gtest/gtest.h>

namespace upkeep {
namespace {

struct Solution { // of several files
    explicit Solution(const std::string &source) {
        EXPECT_EQ(maker::make(source, path("Fatture")), "") << source;
        document = open("Fatture");
    }
    ~Solution() {
        for (Document *file : std::vector<Document *>(openDocuments()))
            closeDocument(*file);
    }
    std::string path(const char *name) const { return folder.filePath(QString(name) + ".TB3").toStdString(); }
    Document *open(const char *name) const { return openDocument(path(name)).valueOr(nullptr); }
    Bytes layout(std::string_view name) const {
        for (const LayoutName &each : layoutNames(*document))
            if (each.name == name) return each.key;
        return {};
    }

    QTemporaryDir folder;
    Document *document = nullptr;
};

std::string plain(const Text &text) {
    return toQString(text).toStdString();
}

// 0: what a field may become without anybody missing it.
struct Case {
    const char *field;
    int16_t deleted, container, summary;
    const char *by; // of the first refusal
};

void check(Document &document, const Case &wanted) {
    SCOPED_TRACE(wanted.field);
    const Bytes field = fieldKeyByName(document, wanted.field);
    FieldEntry container = *readField(document, field), summary = container;
    container.definition.dataType = ContainerType;
    summary.definition.storageKind = FieldDefinition::Summary;
    const Failure gone = mayChange(document, {field, {}});
    EXPECT_EQ(gone.code, wanted.deleted);
    EXPECT_EQ(plain(gone.other), wanted.by);
    EXPECT_EQ(mayChange(document, {field, container}).code, wanted.container);
    EXPECT_EQ(mayChange(document, {field, summary}).code, wanted.summary);
    const std::string before = maker::describe(document);
    EXPECT_EQ(changeFields(document, {{field, {}}}).failure().code, wanted.deleted);
    EXPECT_EQ(maker::describe(document) == before, wanted.deleted != 0);
}

TEST(Uses, FieldsStayWhileAnotherOneWorksWithThem) {
    Solution solution(R"(
        field Stato text
        field Data date
        field Uscita text
        field Entrata text
        field Scartata text
        field Mostrato text
        field Premuto text
        field Attesa number
        field Scelto text
        field Libero text
        value list Scelte from Scelto
        relationship Stesse
          match Libero = Libero
        relationship Clienti
          file Clienti.TB3
          match Libero = Codice
        script Chiudi
          perform find Stato Chiuso
          delete all records without dialog
        script Ordina
          sort by Stesse::Data Clienti::Nome
        script Scambia
          export fuori.csv fields Uscita
          import dentro.csv fields Entrata
        script Porta
          export tutto.csv
          pause by Attesa
        layout Scheda
          body 100
            field Mostrato 10 10 90 18
            button "Vuoto" 10 40 90 18
              go to field Premuto
        layout Gruppi
          leading summary by Scartata 20
          body 100
        file Clienti.TB3
        field Codice text
        field Nome text
        field Altro text
    )");
    Document &document = *solution.document, &clients = *solution.open("Clienti");
    for (const Case &wanted : std::initializer_list<Case>{
             {"Stato", 3051, 3064, 3064, "Chiudi"},
             {"Data", 3051, 3064, 0, "Ordina"},
             {"Uscita", 3051, 3064, 0, "Scambia"},
             {"Entrata", 3051, 3064, 0, "Scambia"},
             {"Premuto", 3060, 0, 0, "un pulsante del formato “Scheda”"},
             {"Attesa", 3051, 0, 0, "Porta"},
             {"Scelto", 3060, 3064, 3064, "la lista valori “Scelte”"},
             {"Scartata", 0, 0, 0, ""},
             {"Mostrato", 0, 0, 0, ""},
         })
        check(document, wanted);
    // Others know them through a relationship.
    for (const Case &wanted : std::initializer_list<Case>{{"Nome", 3051, 3064, 0, "Fatture::Ordina"},
                                                          {"Codice", 3052, 3064, 3064, "Fatture::Clienti"},
                                                          {"Altro", 0, 0, 0, ""}})
        check(clients, wanted);
}

// What a person looked for last goes with the field; a script sorts by a summary too.
TEST(Uses, WhatIsLeftOfStoredSettings) {
    Solution solution("field A text\nfield B text\nfield C number\nscript Ordina\n  sort by B C\n");
    Document &document = *solution.document;
    const Bytes a = fieldKeyByName(document, "A"), c = fieldKeyByName(document, "C");
    {
        Action action;
        ASSERT_FALSE(writeRequests(document, {{{{{{}, a}, "uno"}, {{{}, c}, "2"}}}}));
        SortField first, second;
        first.field.field = a, second.field.field = c;
        ASSERT_FALSE(setSortOrder(document, {first, second}));
        ASSERT_FALSE(action.commit());
    }
    FieldEntry sum = *readField(document, c);
    sum.definition.storageKind = FieldDefinition::Summary;
    sum.summary = {SummaryOptions::Count, 0, {{}, fieldKeyByName(document, "B")}, {}};
    ASSERT_TRUE(changeFields(document, {{a, {}}, {c, sum}}));
    EXPECT_TRUE(requestsOf(document)[0].wishes.empty());
    EXPECT_TRUE(sortOrder(document).empty());
    const Bytes script = at::Scripts + scriptNames(document)[0].key;
    EXPECT_EQ(readSortOrder(document.read(), script + at::SortFields).size(), 2u);
}

TEST(Uses, ListsRelationshipsAndLayoutsStayToo) {
    Solution solution(R"(
        value list Stati
          Nuovo
        value list Mesi
          Gennaio
        value list Colori
          Rosso
        field Stato text
          in Stati
        field Mese text
        field Nome text
          lookup Clienti::Nome
        field Totale number = Somma (Righe::Importo)
        relationship Clienti
          match Mese = Mese
        relationship Righe
          match Stato = Stato
        relationship Note
          match Stato = Mese
        relationship Foto
          match Mese = Stato
        field Importo number
        layout Menu
          body 100
            button "Qui" 10 10 90 18
              go to layout Menu
            button "Scheda" 10 40 90 18
              go to layout Scheda
        layout Scheda
          body 100
            portal Foto 10 10 90 18 rows 1
              field Foto::Mese 0 0 90 18 menu Colori
        layout Stampa
          body 100
        script Ordina
          sort by Mese in Mesi
          go to layout Stampa
          go to related Note
    )");
    Document &document = *solution.document;
    const struct {
        Named kind;
        const char *name;
        int16_t refusal;
        const char *by;
    } cases[] = {{Named::ValueList, "Stati", 3062, "il campo “Stato”"},
                 {Named::ValueList, "Mesi", 3062, "lo script “Ordina”"},
                 {Named::ValueList, "Colori", 0, ""},
                 {Named::Relationship, "Clienti", 3061, "il campo “Nome”"},
                 {Named::Relationship, "Righe", 3061, "il campo “Totale”"},
                 {Named::Relationship, "Note", 3061, "lo script “Ordina”"},
                 {Named::Relationship, "Foto", 0, ""},
                 {Named::Layout, "Scheda", 3063, "un pulsante del formato “Menu”"},
                 {Named::Layout, "Stampa", 3063, "lo script “Ordina”"},
                 {Named::Layout, "Menu", 0, ""}};
    for (const auto &[kind, name, refusal, by] : cases) {
        SCOPED_TRACE(name);
        const Bytes key =
            kind == Named::Layout
                ? solution.layout(name)
                : itemByName(document,
                             kind == Named::ValueList ? ItemStore::ValueLists : ItemStore::Relationships,
                             name);
        ASSERT_FALSE(key.empty());
        const Failure failure = mayDelete(document, kind, key);
        EXPECT_EQ(failure.code, refusal);
        EXPECT_EQ(failure.about, refusal ? name : "");
        EXPECT_EQ(plain(failure.other), by);
    }
}

// What a script of the solution keeps, as people read it.
std::string keptText(Document &document) {
    const Bytes home = at::Scripts + scriptNames(document)[0].key;
    std::string text;
    for (const Request &request : requestsIn(document, document.read(), home + at::Requests))
        for (const Request::Wish &wish : request.wishes)
            text += fieldName(document, wish.field) + '=' + wish.criterion + ' ';
    for (const SortField &field : readSortOrder(document.read(), home + at::SortFields))
        text += fieldName(document, field.field) + ' ';
    for (const exchange::ExportField &field : exchange::exportOrderIn(document.read(), home).fields)
        text += fieldName(document, field.field) + ' ';
    return text;
}

TEST(Uses, ARelationshipThatLeadsElsewhereReadsFieldsOfTheSameNames) {
    const std::string source = R"(
        field Codice text
        field Nome text
          lookup Clienti::Nome
        field Dove text = "a " & Clienti::Città & Clienti::Nome
        field Controllato text
          check = Controllato = Clienti::Città
        relationship Clienti
          file FILE.TB3
          match Codice = Codice
        layout Scheda
          body 200
            field Clienti::Città 10 10 90 18
            text "<<Clienti::Nome>> di <<Clienti::Città>>" 10 40 190 18
            button "Vai" 10 80 90 18
              set = Clienti::Nome
        script Cerca
          perform find Clienti::Nome Rossi Clienti::Città Roma
          sort by Clienti::Città Clienti::Nome
          export fuori.csv fields Clienti::Nome Clienti::Città
          set Nome = Clienti::Città
        table Codice
          1
        file Uno.TB3
        field Codice text
        field Nome text
        field Città text
        table Codice | Nome | Città
          1 | Rossi | Roma
        file Due.TB3
        field Città text
        field Nome text
        field Codice text
        table Codice | Nome | Città
          1 | Rossi | Roma
        file Tre.TB3
        field Codice text
        field Nome text
    )";
    const auto to = [&](const char *name) {
        return std::string(source).replace(source.find("FILE"), 4, name);
    };
    std::string wanted, kept;
    {
        Solution anew(to("Due"));
        wanted = maker::describe(*anew.document);
        kept = keptText(*anew.document);
    }
    Solution solution(to("Uno"));
    Document &document = *solution.document;
    Relationship clients = *relationshipByName(document, "Clienti");
    Document &former = **relatedDocument(document, clients);
    const auto lead = [&](const char *name) -> Failure {
        Document &next = *solution.open(name);
        Action action;
        if (Failure failure =
                leadElsewhere(document, clients.key, **relatedDocument(document, clients), next))
            return failure;
        clients.file = *addFileReference(document, next.path());
        clients.relatedField = fieldKeyByName(next, "Codice");
        if (Failure failure = writeRelationship(document, clients)) return failure;
        if (Failure failure = rebuildDependencies(document)) return failure;
        action.note({Change::Items, document.id(), {}, {}});
        return action.commit();
    };
    const std::string before = maker::describe(document), keptBefore = keptText(document);
    const Failure refused = lead("Tre");
    EXPECT_EQ(refused.code, 3065);
    EXPECT_EQ(plain(refused.about), "Città");
    EXPECT_EQ(plain(refused.other), "il campo “Dove”");
    EXPECT_EQ(maker::describe(document), before);

    SortField town, gone;
    town.field.field = fieldKeyByName(former, toText(u"Città"));
    gone.field.field = IdKey(99);
    SortOrder order{gone, town}, shorter = order;
    EXPECT_EQ(followNames(shorter, "Clienti", former, *solution.open("Tre")).code, 3065);
    EXPECT_TRUE(shorter.empty());
    EXPECT_EQ(followNames(order, "Clienti", former, *solution.open("Due")).code, 0);
    ASSERT_EQ(order.size(), 1u);
    EXPECT_EQ(plain(fieldName(*solution.open("Due"), order[0].field)), "Città");

    EXPECT_EQ(lead("Due").code, 0);
    EXPECT_EQ(maker::describe(document), wanted);
    EXPECT_EQ(keptText(document), kept);
    const Answer<Layout> layout = loadLayout(document, solution.layout("Scheda"));
    EXPECT_EQ(withMergedNames(document, layout->objects[1].data.text).text,
              toText(u"<<Clienti::Nome>> di <<Clienti::Città>>"));
    StepFormula pressed;
    for (const LaidObject &object : layout->objects)
        if (object.kind == LayoutObject::GroupEnd) fromParameters(object.data.stepParameters, pressed);
    EXPECT_EQ(formulas::formulaText(document, pressed.text), "Clienti::Nome");

    EXPECT_EQ(lead("Uno").code, 0);
    EXPECT_EQ(maker::describe(document), before);
    EXPECT_EQ(keptText(document), keptBefore);
}

} // namespace
} // namespace upkeep
