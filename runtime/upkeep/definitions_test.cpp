#include "runtime/upkeep/definitions.h"

#include "runtime/layouts/layouts.h"
#include "tools/tbmake/maker.h"

#include <QTemporaryDir>
#include <csignal>
#include <gtest/gtest.h>
#include <sys/wait.h>

namespace upkeep {
namespace {

struct Made {
    explicit Made(const std::string &source) {
        EXPECT_EQ(maker::make(source, path()), "") << source;
        open();
    }
    ~Made() { close(); }
    void open() { document = openDocument(path()).valueOr(nullptr); }
    void close() {
        if (document) closeDocument(*std::exchange(document, nullptr));
    }
    std::string path() const { return folder.filePath("Prova.TB3").toStdString(); }
    std::string text() const { return maker::describe(*document); }
    Bytes field(const char *name) const { return fieldKeyByName(*document, name); }

    QTemporaryDir folder;
    Document *document = nullptr;
};

// What has to be changed in a file so that its fields are those of another one. Equal sources give equal
// keys.
std::vector<DefinitionChange> differences(Document &from, Document &to) {
    std::vector<DefinitionChange> changes;
    for (const Bytes &field : fieldsInOrder(from)) {
        if (const Answer<FieldEntry> entry = readField(to, field)) {
            changes.push_back({field, *entry});
        } else {
            changes.push_back({field, {}});
        }
    }
    for (const Bytes &field : fieldsInOrder(to)) {
        if (!readField(from, field)) changes.push_back({{}, *readField(to, field)});
    }
    return changes;
}

TEST(Definitions, AChangedFileEqualsOneMadeAnew) {
    const struct {
        const char *what, *before, *after;
    } cases[] = {
        {"a text becomes a number", "field A text\nfield B number = A * 2\ntable A\n  1\\n2\n  7",
         "field A number\nfield B number = A * 2\ntable A\n  1 2\n  7"},
        {"a text becomes a date", "field A text\ntable A\n  3.4.98", "field A date\ntable A\n  03/04/1998"},
        {"a value becomes a calculation, and what follows from it follows",
         "field A number\nfield B number\nfield C number = B + 1\ntable A | B\n  1 | 5\n  2 | ",
         "field A number\nfield B number = A * 10\nfield C number = B + 1\ntable A\n  1\n  2"},
        {"a calculation keeps its values as a field of its own",
         "field A number\nfield B number = A * 10\ntable A\n  1\n  2",
         "field A number\nfield B number\ntable A | B\n  1 | 10\n  2 | 20"},
        {"another formula",
         "field A number\nfield B number = A * 10\nfield C number = B * 2\ntable A\n  1\n  2",
         "field A number\nfield B number = A + 1\nfield C number = B * 2\ntable A\n  1\n  2"},
        {"a field that others read becomes a global one",
         "field A number\nfield B number = A * 10\nfield C number = B * 2\ntable A\n  1",
         "field A global number\nfield B number = A * 10\nfield C number = B * 2\nrecord"},
        {"another name", "field A number\nfield B number = A * 10\ntable A\n  1",
         "field Alfa number\nfield B number = Alfa * 10\ntable Alfa\n  1"},
        {"one goes, one comes", "field A number\nfield B number\ntable A | B\n  1 | 2",
         "field A number\nfield C number = A * 2\n  unstored\ntable A\n  1"},
        {"more repetitions", "field A number\nfield B number = A * 2\ntable A\n  1",
         "field A number\n  repeats 2\nfield B number = A * 2\ntable A\n  1"},
        {"a text becomes a picture", "field A text\nfield B text\ntable A | B\n  1 | b",
         "field A container\nfield B text\ntable B\n  b"},
        {"a value becomes a summary", "field A number\nfield B number\ntable A | B\n  1 | 2",
         "field A number\nfield B summary total A\ntable A\n  1"},
    };
    for (const auto &[what, before, after] : cases) {
        SCOPED_TRACE(what);
        Made changed(before), anew(after);
        const std::string wanted = anew.text();
        const Answer<std::vector<Bytes>> keys =
            changeFields(*changed.document, differences(*changed.document, *anew.document));
        EXPECT_FALSE(keys.failed()) << keys.failure().code;
        EXPECT_EQ(changed.text(), wanted);
        changed.close();
        changed.open();
        EXPECT_EQ(changed.text(), wanted);
    }
}

TEST(Definitions, SummariesHaveTheTypeOfTheirField) {
    Made file("field A text\nfield Ultima summary maximum A\nfield Quante summary count A"),
        dates("field A date");
    const auto type = [&](const char *name) {
        return readField(*file.document, file.field(name))->definition.dataType;
    };
    EXPECT_EQ(type("Ultima"), TextType);
    EXPECT_EQ(type("Quante"), NumberType);
    changeFields(*file.document, {{file.field("A"), *readField(*dates.document, dates.field("A"))}});
    EXPECT_EQ(type("Ultima"), DateType);
    EXPECT_EQ(type("Quante"), NumberType);
}

TEST(Definitions, NamesOnLayoutsGoWithTheirFields) {
    Made file("field A text\nfield B text\nlayout Scheda\n  body 200\n    text \"B\" 10 10 90 28\n    text "
              "\"B:\" 10 40 90 58\n"
              "    field A 100 10 200 28\n    field B 100 40 200 58\n    button \"B\" 10 110 90 128\n      "
              "new record\n");
    const auto layout = [&] {
        return *layouts::loadLayout(*file.document, layouts::layoutNames(*file.document)[0].key);
    };
    {
        Action action;
        layouts::Layout other = layout();
        layouts::addText(*file.document, other, {}, {10, 80, 90, 98}, {}); // a box without a text
        ASSERT_FALSE(layouts::saveLayout(*file.document, other));
        ASSERT_FALSE(action.commit());
    }
    ASSERT_TRUE(changeFields(*file.document, {{file.field("B"), {}}}));
    ASSERT_EQ(layout().objects.size(), 6u) << "three and the button's";
    EXPECT_EQ(layout().objects[0].data.text.text, "B:");
    EXPECT_EQ(layout().objects[1].kind, layouts::LayoutObject::Field);
}

// Also through a relationship, whose file may be another one.
TEST(Definitions, LayoutsKnowTheTypeOfRelatedFields) {
    Made file("field A text\nfield B text\nrelationship R\n  match A = A\nlayout Scheda\n  body 200\n    "
              "field R::B 10 10 90 28\n");
    const auto type = [&] {
        return layouts::loadLayout(*file.document, layouts::layoutNames(*file.document)[0].key)
            ->objects[0]
            .dataType;
    };
    EXPECT_EQ(type(), TextType);
    FieldEntry entry = *readField(*file.document, file.field("B"));
    entry.definition.dataType = NumberType;
    ASSERT_TRUE(changeFields(*file.document, {{file.field("B"), entry}}));
    EXPECT_EQ(type(), NumberType);
}

TEST(Definitions, StoredImportsFollowTheFields) {
    Made made("field A text\nfield B text\ntable A\n  1");
    const Bytes list = at::ImportFields, a = made.field("A"), b = made.field("B");
    Action action;
    FileSlot slot = made.document->write();
    DBPut(slot, list + Bytes("\1\1"), '\1' + b);
    DBPut(slot, list + Bytes("\1\2"), '\1' + a);
    ASSERT_FALSE(action.commit());
    ASSERT_TRUE(changeFields(*made.document, {{b, {}}}));
    std::vector<Bytes> stored;
    slot = made.document->read();
    FileSlot entries;
    ASSERT_TRUE(DBFindPtr(slot, list, entries));
    Text datum;
    for (Bytes key; DBNext(entries, key, datum);)
        stored.push_back(datum);
    EXPECT_EQ(stored, (std::vector<Bytes>{Bytes(1, '\0'), '\1' + a})) << "each takes its former column";
}

TEST(Definitions, WhatIsNeededStays) {
    Made file("field A number\nfield B number = A * 2\nfield C text\nfield D text\nfield S "
              "text\nrelationship R\n  match C "
              "= D\ntable A\n  1\n"
              "script Avanti\n  set S = \"x\"");
    const std::string before = file.text();
    EXPECT_EQ(changeFields(*file.document, {{file.field("A"), {}}}).failure().code, 3050);
    EXPECT_EQ(changeFields(*file.document, {{file.field("C"), {}}}).failure().code, 3052);
    EXPECT_EQ(changeFields(*file.document, {{file.field("S"), {}}}).failure().code, 3051);
    FieldEntry entry = *readField(*file.document, file.field("A"));
    entry.name = "c";
    EXPECT_EQ(changeFields(*file.document, {{file.field("A"), entry}}).failure().code, 3054);
    EXPECT_EQ(file.text(), before);
}

// Each field is needed by another one, by a summary, a relationship or a script; who needs it is told.
TEST(Definitions, WhoNeedsAFieldIsNamed) {
    Made file("field A text\nfield Prezzo number\nfield C text\nfield Controllato text\n  check = A = \"x\" "
              "OR Controllato = \"y\"\n"
              "field Lungo number = Lunghezza (C)\nfield Somma summary total Prezzo\nfield Codice "
              "text\nfield Altro text\n"
              "relationship Altri\n  match Codice = Altro\ntable A\n  1\n");
    const auto changed = [&](const char *name, uint8_t type) {
        FieldEntry entry = *readField(*file.document, file.field(name));
        entry.definition.dataType = type;
        return DefinitionChange{file.field(name), type ? std::optional(entry) : std::nullopt};
    };
    const struct {
        const char *field;
        uint8_t type; // 0: it is deleted
        int16_t refusal;
        const char *by;
    } cases[] = {{"A", 0, 3050, "Controllato"},
                 {"A", ContainerType, 3056, "Controllato"},
                 {"C", ContainerType, 3056, "Lungo"},
                 {"Prezzo", TextType, 3057, "Somma"},
                 {"Prezzo", 0, 3050, "Somma"},
                 {"Codice", ContainerType, 3059, "Altri"},
                 {"Altro", ContainerType, 3059, "Altri"},
                 {"Altro", 0, 3052, "Altri"},
                 {"Prezzo", DateType, 0, ""},
                 {"C", NumberType, 0, ""},
                 {"Controllato", 0, 0, ""}};
    for (const auto &[field, type, refusal, by] : cases) {
        SCOPED_TRACE(field + std::to_string(type));
        const DefinitionChange change = changed(field, type);
        EXPECT_EQ(mayChange(*file.document, change).code, refusal);
        const Failure failure = changeFields(*file.document, {change}).failure();
        EXPECT_EQ(failure.code, refusal);
        EXPECT_EQ(failure.other, by);
        EXPECT_EQ(failure.about, refusal ? field : "");
    }
}

// The program goes away in the middle of its work on the records.
struct Killing : Answers {
    struct Step : Progress {
        int64_t last;
        explicit Step(int64_t last) : last(last) {}
        bool step(int64_t done) override { return done < last || std::raise(SIGKILL) == 0; }
    };
    int64_t last;
    explicit Killing(int64_t last) : last(last) {}
    std::unique_ptr<Progress> progress(int, int64_t, bool) override { return std::make_unique<Step>(last); }
};

TEST(Definitions, AnInterruptedChangeLeavesTheOldOrTheNewState) {
    const std::string records = "records 300\n  A: {n}";
    Made file("field A number\nfield B number = A * 2\n" + records),
        anew("field A number\nfield B number = A * 3\n" + records);
    const std::string before = file.text(), after = anew.text();
    const std::vector<DefinitionChange> changes = differences(*file.document, *anew.document);
    anew.close();
    file.close();
    for (const int64_t last : {1, 150, 300, 301}) {
        const pid_t child = fork();
        if (child == 0) {
            file.open();
            Killing killing(last);
            changeFields(*file.document, changes);
            file.close();
            _exit(0);
        }
        int status = 0;
        waitpid(child, &status, 0);
        EXPECT_EQ(WIFSIGNALED(status), last <= 300);
        file.open();
        EXPECT_EQ(file.text(), last <= 300 ? before : after);
        file.close();
    }
}

} // namespace
} // namespace upkeep
