// Odd files, values and moments.
#include "runtime/documents/questions.h"
#include "runtime/documents/references.h"
#include "runtime/documents/rights.h"
#include "runtime/records/matches.h"
#include "runtime/records/showing.h"
#include "runtime/records/sorting.h"
#include "runtime/records/test_solution.h"

#include <gtest/gtest.h>

#include <ctime>
#include <filesystem>
#include <thread>

using namespace records;

namespace {

struct Quietly : Progress {
    bool step(int64_t) override { return true; }
};

// Of the processor's time: others may be using it too. Looking for each record anew would take minutes.
constexpr double Soon = 10;
double secondsSince(std::clock_t start) {
    return double(std::clock() - start) / CLOCKS_PER_SEC;
}

FieldEntry lookupField(const char *name, const Bytes &relationship, const CatalogKey &source) {
    FieldEntry entry = Solution::entry(name, FieldDefinition::Data, TextType, LooksUp);
    entry.lookup.relationship = relationship;
    entry.lookup.field = source.field;
    return entry;
}

} // namespace

TEST(Edges, AGlobalValueMayLeadToALookup) {
    Solution file;
    const CatalogKey code = file.data("Codice"), name = file.data("Nome");
    const CatalogKey wanted = file.add(Solution::entry("Cercato", FieldDefinition::Global, TextType));
    const Bytes self = file.relate("Scelto", wanted, code);
    const CatalogKey copied = file.add(lookupField("Copiato", self, name));
    FieldEntry entered = Solution::entry("Calcolato", FieldDefinition::Data, TextType, EntersFormula);
    entered.formula = file.compiled("Cercato & \"!\"");
    const CatalogKey filled = file.add(entered);
    RecordCursor record = file.record({{code, "a"}, {name, "Anna"}});
    EXPECT_EQ(file.set(record, wanted, "a"), 0);
    EXPECT_EQ(file.get(record, wanted), "a");
    EXPECT_EQ(file.get(record, copied), "Anna");
    EXPECT_EQ(file.get(record, filled), "a!");
}

// A name is copied from another file by a code.
struct LookingUp {
    Solution file;
    CatalogKey code = file.data("Codice");
    Solution other{"Altro.TB3"};
    CatalogKey key = other.data("Chiave"), name = other.data("Nome");
    Bytes relationship = file.relate("Altri", code, key, 0, other.document);
    CatalogKey copied = file.add(lookupField("Copiato", relationship, name));
};

TEST(Edges, ARecordCanBeWrittenWhereItsLookupsMayNotReadOrHaveNoFile) {
    LookingUp files;
    auto &[file, code, other, key, name, relationship, copied] = files;
    FieldEntry entered = Solution::entry("Calcolato", FieldDefinition::Data, TextType, EntersFormula);
    entered.formula = file.compiled("Altri::Nome & \"!\"");
    file.add(entered);
    other.record({{key, "b"}, {name, "Bice"}});
    other.record({{key, "d"}, {name, "Dora"}});
    RecordCursor filled = file.record({{code, "b"}});
    const Bytes step = file.compiled("Altri::Nome").code;
    const auto allow = [&](Access access) {
        setFieldAccess(*other, name.field, access);
        Action action;
        action.note({Change::Items, other->id(), {}, {}});
        must(action.commit());
    };
    allow(NoAccess);
    RecordCursor blank = file.record();
    EXPECT_EQ(file.set(blank, code, "b"), 0);
    EXPECT_EQ(file.get(blank, copied), "");
    EXPECT_EQ(file.set(filled, code, "d"), Fail::FieldHidden) << "the name would be that of another";
    EXPECT_EQ(file.set(filled, code, "b"), 0) << "it may be as it was";
    EXPECT_EQ(file.get(filled, code) + file.get(filled, copied), "bBice");
    allow(FullAccess);
    must(closeDocument(*other));
    std::filesystem::remove(other.path("Altro.TB3"));
    Answers user;
    RecordCursor record(*file, AllRecords);
    const auto add = [&] {
        Action action;
        Failure failure = addRecord(record);
        if (!failure) failure = endEdit(record);
        return failure ? failure.code : action.commit().code;
    };
    EXPECT_EQ(add(), 100);
    EXPECT_TRUE(askForMissing()); // nobody knows where it is
    EXPECT_EQ(add(), 0);
    EXPECT_EQ(file.set(record, code, "a"), 0);
    EXPECT_EQ(file.get(record, code), "a");
    EXPECT_EQ(file.set(filled, code, "c"), 100) << "the name would be that of another";
    EXPECT_EQ(file.get(filled, code) + file.get(filled, copied), "bBice");
    EXPECT_EQ(workOut(filled, step).failure().code, 100) << "nobody can tell: that is not nothing";
    EXPECT_FALSE(askForMissing());
}

TEST(Edges, WhatIsShownDoesWithoutAMissingFile) {
    Solution file, other("Altro.TB3");
    const CatalogKey code = file.data("Codice"), key = other.data("Chiave");
    file.relate("Altri", code, key, 0, other.document);
    const CatalogKey label = file.calculation("Etichetta", "Codice & \"-\" & Altri::Chiave", TextType,
                                              FieldDefinition::Calculation),
                     count = file.summary("Quanti", 3, label);
    const RecordCursor record = file.record({{code, "a"}});
    must(closeDocument(*other));
    std::filesystem::remove(other.path("Altro.TB3"));
    const ForShowing showing;
    {
        const Quiet painting;
        EXPECT_EQ(file.get(record, label), "");
        EXPECT_TRUE(painting.missed()) << "nobody has looked for it";
    }
    Answers user;
    EXPECT_EQ(file.get(record, label), "a-");
    {
        const Quiet painting;
        EXPECT_EQ(file.get(record, label), "a-");
        EXPECT_EQ(file.get(record, count), "1");
        EXPECT_FALSE(painting.missed());
    }
    const Action storing;
    EXPECT_EQ(file.get(record, count), "failure 100") << "what is shown is not what can be stored";
}

TEST(Edges, ARelatedFileIsAskedForOnceAndUsedWhenItIsThere) {
    namespace fs = std::filesystem;
    for (const bool isBusy : {false, true}) {
        LookingUp files;
        auto &[file, code, other, key, name, relationship, copied] = files;
        other.record({{key, "a"}, {name, "Anna"}});
        RecordCursor record = file.record();
        const fs::path path = other->path(), away = path.string() + "~";
        must(closeDocument(*other));
        const int16_t refusal = isBusy ? int16_t(Fail::FileLocked) : 100;
        Answers user;
        user.files = {"not asked for"};
        if (!isBusy) user.files.insert(user.files.begin(), "");
        {
            engine::Cursor elsewhere;
            if (isBusy)
                ASSERT_EQ(engine::open(path, false, elsewhere), engine::kOk);
            else
                fs::rename(path, away);
            EXPECT_EQ(file.set(record, code, "a"), refusal);
            EXPECT_TRUE(askForMissing());
            EXPECT_EQ(file.set(record, code, "a"), 0);
            EXPECT_EQ(file.get(record, copied), "");
            EXPECT_FALSE(askForMissing());
        }
        if (!isBusy) fs::rename(away, path);
        std::this_thread::sleep_for(std::chrono::seconds(1)); // it is not looked for all the time
        EXPECT_EQ(file.set(record, code, ""), 0);
        EXPECT_EQ(file.set(record, code, "a"), 0);
        EXPECT_EQ(file.get(record, copied), "Anna") << isBusy;
        EXPECT_EQ(user.files.size(), 1u);
    }
}

TEST(Edges, ReplacingChangesNothingWhileAnotherProgramHasAFileThatItNeeds) {
    namespace fs = std::filesystem;
    LookingUp files;
    auto &[file, code, other, key, name, relationship, copied] = files;
    const CatalogKey note = file.data("Nota");
    other.record({{key, "a"}, {name, "Anna"}});
    const RecordCursor first = file.record({{note, "x"}}), second = file.record({{code, "a"}, {note, "x"}});
    const NewValue joined{{}, file.compiled("Nota & Altri::Nome").code}, same{file.value("a")};
    const fs::path path = other->path();
    must(closeDocument(*other));
    Answers user;
    const auto progress = questions().progress(283, 2, true);
    const auto replace = [&](const CatalogKey &field, const NewValue &value) {
        int changed = 0;
        return replaceValues(*file, AllRecords, field, value, *progress, changed).code;
    };
    {
        engine::Cursor elsewhere;
        ASSERT_EQ(engine::open(path, false, elsewhere), engine::kOk);
        for (int times = 0; times < 2; ++times) { // the first time nobody knows yet
            EXPECT_EQ(replace(note, joined), Fail::FileLocked);
            EXPECT_EQ(askForMissing(), times == 0);
            EXPECT_EQ(replace(code, same), Fail::FileLocked) << "names are looked up by it";
        }
        EXPECT_EQ(file.get(first, code) + file.get(first, note) + file.get(second, note), "xx");
    }
    std::this_thread::sleep_for(std::chrono::seconds(1));
    EXPECT_EQ(replace(note, joined), 0);
    EXPECT_EQ(replace(code, same), 0);
    EXPECT_EQ(file.get(first, note) + " " + file.get(second, note) + " " + file.get(first, copied),
              "x xAnna Anna");
}

TEST(Edges, LookupsFillWhatHasASource) {
    Solution file;
    const CatalogKey code = file.data("Codice"), wanted = file.data("Cercato"),
                     name = file.data("Nomi", TextType, 0, 2);
    const Bytes self = file.relate("Altri", wanted, code);
    const auto lookup = [&](const char *title, const CatalogKey &source, int options) {
        FieldEntry entry = lookupField(title, self, source);
        entry.definition.options |= Repeating;
        entry.definition.repetitions = 4;
        entry.lookup.options = uint8_t(options);
        entry.lookup.otherwise = "nessuno";
        return file.add(entry);
    };
    const CatalogKey one = lookup("Uno", code, 4), two = lookup("Due", name, 4);
    RecordCursor source = file.record({{code, "a"}, {name, "Anna"}});
    EXPECT_EQ(file.set(source, {{}, name.field, 2}, "Bice"), 0);
    RecordCursor record = file.record({{wanted, "a"}});
    const auto all = [&](const CatalogKey &field) {
        std::string texts;
        for (int at = 1; at <= 4; ++at)
            texts += file.get(record, {{}, field.field, at}) + ",";
        return texts;
    };
    EXPECT_EQ(all(one) + all(two), "a,,,,Anna,Bice,,,");
    EXPECT_EQ(file.set(record, wanted, "z"), 0);
    EXPECT_EQ(file.get(record, one), "nessuno");
    record = file.record({{wanted, "z"}});
    EXPECT_EQ(all(one), "nessuno,,,,");
}

TEST(Edges, ARangeMayBeGivenFromItsEnd) {
    Solution file;
    FieldEntry entry = Solution::entry("Voto", FieldDefinition::Data, NumberType);
    entry.definition.validation = ValidRange;
    entry.validation.from = "10";
    entry.validation.to = "2";
    const CatalogKey mark = file.add(entry);
    RecordCursor record = file.record();
    EXPECT_EQ(file.set(record, mark, "5"), 0);
    EXPECT_EQ(file.set(record, mark, "11"), Fail::OutOfRange);
}

TEST(Edges, SummariesFollowOtherFiles) {
    Solution file;
    Solution other("Altro.TB3");
    const CatalogKey code = file.data("Codice");
    const CatalogKey key = other.data("Chiave"), price = other.data("Prezzo", NumberType);
    file.relate("Altri", code, key, 0, other.document);
    const CatalogKey own = file.unstored("Suo", "Altri::Prezzo");
    const CatalogKey sum = file.summary("Somma", 1, own);
    RecordCursor article = other.record({{key, "a"}, {price, "5"}});
    RecordCursor first = file.record({{code, "a"}});
    file.record({{code, "a"}});
    EXPECT_EQ(file.get(first, sum), "10");
    EXPECT_EQ(other.set(article, price, "7"), 0);
    EXPECT_EQ(file.get(first, own), "7");
    EXPECT_EQ(file.get(first, sum), "14");
}

TEST(Edges, ATotalThatIsNotKnownYetIsBlank) {
    Solution file;
    Solution other("Altro.TB3");
    const CatalogKey code = file.data("Codice"), key = other.data("Chiave"),
                     price = other.data("Prezzo", NumberType);
    file.relate("Altri", code, key, 0, other.document);
    FieldEntry entry = Solution::entry("Tutto", FieldDefinition::Calculation, NumberType, AlwaysEvaluated);
    entry.formula = file.compiled("Somma(Altri::Prezzo)");
    const CatalogKey total = file.add(entry);
    other.record({{key, "a"}, {price, "5"}});
    file.record({{code, "a"}});
    closeDocument(*other.document);
    file.reopen({.readOnly = true});
    RecordCursor cursor(*file, AllRecords);
    ASSERT_TRUE(cursor.goTo(1));
    {
        const Quiet painting;
        EXPECT_EQ(file.get(cursor, total), "");
        EXPECT_TRUE(painting.missed());
    }
    EXPECT_EQ(file.get(cursor, total), "5");
}

TEST(Edges, RelatedRecordsInAFileThatCannotBeWritten) {
    Solution file;
    const CatalogKey code = file.data("Codice"), name = file.data("Nome");
    const Bytes self = file.relate("Pari", code, code);
    file.record({{code, "a"}, {name, "Anna"}});
    file.record({{code, "a"}, {name, "Aldo"}});
    file.reopen({.readOnly = true});
    RecordCursor cursor(*file, AllRecords);
    cursor.goTo(1);
    EXPECT_EQ(file.get(cursor, {self, name.field}), "Anna");
    EXPECT_EQ(must(RecordCursor::related(cursor, self)).count(), 2);
}

TEST(Edges, GlobalsOfAFileThatCannotBeWrittenOutlastATakenBackAction) {
    Solution file;
    const CatalogKey global = file.add(Solution::entry("Sempre", FieldDefinition::Global, TextType));
    RecordCursor record = file.record();
    EXPECT_EQ(file.set(record, global, "prima"), 0);
    file.reopen({.readOnly = true});
    RecordCursor cursor(*file, AllRecords);
    {
        Action action;
        must(setValue(cursor, global, file.value("poi")));
    }
    EXPECT_EQ(file.get(cursor, global), "prima");
    EXPECT_EQ(file.set(cursor, global, "dopo"), 0);
    EXPECT_EQ(file.get(cursor, global), "dopo");
}

TEST(Edges, ANewDayIsNoModification) {
    Solution file;
    const CatalogKey text = file.data("Testo");
    const CatalogKey today = file.calculation("Oggi", "DataOdierna", DateType);
    RecordCursor record = file.record({{text, "a"}});
    FieldEntry stamp = Solution::entry("Cambiato", FieldDefinition::Data, DateType, EntersMoment);
    stamp.autoEnter.kind = 2;
    const CatalogKey changed = file.add(stamp);
    must(updateForToday(*file));
    EXPECT_NE(file.get(record, today), "");
    EXPECT_EQ(file.get(record, changed), "");
    EXPECT_EQ(file.set(record, text, "b"), 0);
    EXPECT_EQ(file.get(record, changed), file.get(record, today));
}

TEST(Edges, ALongChainGoesWithItsFirstRecord) {
    Solution file;
    const CatalogKey own = file.data("Codice"), before = file.data("Prima");
    file.relate("Seguenti", own, before, 1);
    constexpr int Length = 30000;
    {
        Action action;
        for (int at = 0; at < Length; ++at)
            file.record({{own, std::to_string(at + 1)}, {before, std::to_string(at)}});
        must(action.commit());
    }
    RecordCursor cursor(*file, AllRecords);
    cursor.goTo(1);
    Action action;
    must(deleteRecord(cursor));
    must(action.commit());
    EXPECT_EQ(cursor.count(), 0);
}

// An import from a copy of the solution brings the same numbers again.
TEST(Edges, WhatIsRelatedStaysWithTheOtherRecordOfItsNumber) {
    const struct {
        uint16_t validation, options;
        size_t atOnce, left;
    } cases[] = {{ValidUnique, 0, 1, 2}, {0, EntersSerial, 1, 2}, {0, 0, 1, 1}, {ValidUnique, 0, 2, 0}};
    for (const auto &[validation, options, atOnce, left] : cases) {
        SCOPED_TRACE(::testing::Message() << validation << ' ' << options << ' ' << atOnce);
        Solution file;
        const CatalogKey code = file.data("Codice"), owner = file.data("Di");
        file.relate("Righe", code, owner, Relationship::DeletesRelated);
        std::vector<Bytes> visits;
        for (int each = 0; each < 2; ++each)
            visits.push_back(file.record({{code, "1"}}).record());
        file.record({{owner, "1"}});
        FieldEntry entry = Solution::entry("Codice", FieldDefinition::Data, TextType, options);
        entry.definition.validation = validation;
        file.change(code, entry);
        const auto remove = [&](const std::vector<Bytes> &some) {
            must([&] {
                Action action;
                must(writeList(*file, Key({99}), some));
                return action.commit();
            }());
            Quietly progress;
            Deleted deleted;
            must(deleteRecords(*file, Key({99}), progress, deleted));
            return recordsOf(*file, AllRecords).size();
        };
        EXPECT_EQ(remove({visits.begin(), visits.begin() + int64_t(atOnce)}), left);
        EXPECT_EQ(remove({visits.back()}), 0u);
    }
}

TEST(Edges, OmittingManyOfASortedWindow) {
    Solution file;
    const CatalogKey text = file.data("Testo");
    {
        Action action;
        for (int at = 0; at < 20000; ++at)
            file.record({{text, std::to_string(at)}});
        must(action.commit());
    }
    SortField by;
    by.field = text;
    must(sortRecords(*file, {by}));
    RecordCursor cursor(*file, AllRecords);
    cursor.goTo(100);
    const std::clock_t start = std::clock();
    Action action;
    must(omitRecords(cursor, 10000));
    must(action.commit());
    EXPECT_LT(secondsSince(start), Soon);
    EXPECT_EQ(cursor.count(), 10000);
}

TEST(Edges, DeletingSomeOfASortedWindow) {
    Solution file;
    const CatalogKey text = file.data("Testo"), kind = file.data("Tipo");
    std::vector<Bytes> some;
    {
        Action action;
        for (int at = 0; at < 20000; ++at) {
            RecordCursor made = file.record({{text, std::to_string(at)}});
            if (at % 200 == 0) some.push_back(made.record());
        }
        must(action.commit());
    }
    SortField by;
    by.field = text;
    must(sortRecords(*file, {by}));
    must([&] {
        Action action;
        must(writeList(*file, Key({99}), some));
        return action.commit();
    }());
    const std::clock_t start = std::clock();
    Quietly progress;
    Action action;
    Deleted deleted;
    must(deleteRecords(*file, Key({99}), progress, deleted));
    EXPECT_EQ(deleted.count, 100);
    must(action.commit());
    EXPECT_LT(secondsSince(start), Soon);
    EXPECT_EQ(sortState(*file), SortState::Sorted);
}

TEST(Edges, ADamagedNumberOfRepetitionsKeepsNobodyWaiting) {
    Solution file;
    const CatalogKey many = file.data("Valori", NumberType, 0, 65535);
    const CatalogKey sum = file.summary("Somma", 1, many);
    RecordCursor record = file.record({{many, "2"}});
    FieldDefinition definition;
    ASSERT_TRUE(GetFieldDefinition(*file, many.field, definition));
    EXPECT_EQ(definition.repetitions, 1000);
    EXPECT_EQ(file.get(record, sum), "2");
}
