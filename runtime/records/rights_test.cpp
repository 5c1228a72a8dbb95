#include "runtime/documents/rights.h"
#include "runtime/records/finding.h"
#include "runtime/records/indexlist.h"
#include "runtime/records/sorting.h"
#include "runtime/records/test_solution.h"

#include <gtest/gtest.h>

using namespace records;

namespace {

struct Wages : Solution {
    CatalogKey name = data("Nome"), wage = data("Paga", NumberType), hours = data("Ore", NumberType),
               all = data("Tutte", TextType, 0, 3), due = calculation("Dovuto", "Paga * Ore"),
               now = unstored("Ora", "Paga * 2"), sum = summary("Somma", 1, wage);
    Bytes colleagues = relate("Colleghi", wage, wage);

    void hide(const CatalogKey &field) {
        setFieldAccess(*document, field.field, NoAccess);
        Action action;
        action.note({Change::Items, document->id(), {}, {}});
        must(action.commit());
    }
};

} // namespace

TEST(Rights, AFileReadsItsOwnFieldsButPeopleDoNot) {
    Wages file;
    RecordCursor anna = file.record({{file.name, "Anna"}, {file.wage, "20"}, {file.hours, "2"}});
    file.record({{file.name, "Bice"}, {file.wage, "20"}, {file.hours, "1"}});
    const CatalogKey byHiddenKey{file.relate("Ore pagate", file.wage, file.hours), file.name.field};
    file.hide(file.wage);
    EXPECT_EQ(file.set(anna, file.hours, "3"), 0);
    EXPECT_EQ(file.get(anna, file.due), "60") << "what follows from the hidden field stays right";
    EXPECT_EQ(file.get(anna, file.now), "40");
    EXPECT_EQ(file.get(anna, file.sum), "40");

    const Bytes script = file.compiled("Paga + 1").code;
    EXPECT_EQ(must(workOut(anna, script, NumberType)).text.text, "1")
        << "a formula of a script is the user's";
    const struct {
        const char *way;
        int code;
    } ways[] = {
        {"value", getValue(anna, file.wage).failure().code},
        {"index", indexedTexts(*file, file.wage.field, false).failure().code},
        {"find", findRecords(*file, {{{{file.wage, "20"}}}}).failure().code},
        {"find through it", findRecords(*file, {{{{byHiddenKey, "Anna"}}}}).failure().code},
        {"relationship", RecordCursor::related(anna, file.colleagues).failure().code},
    };
    for (const auto &[way, code] : ways)
        EXPECT_EQ(code, Fail::FieldHidden) << way;
    EXPECT_EQ(sortRecords(*file, {{file.wage, SortField::Up, {}, false, {}}}).code, Fail::SortFieldHidden);
}

TEST(Rights, TheRowForANewRecordAsksWhetherTheUserMayMakeOne) {
    Solution file;
    const CatalogKey code = file.data("Codice"), boss = file.data("Capo"), name = file.data("Nome");
    const Bytes staff = file.relate("Dipendenti", code, boss, Relationship::CreatesRelated);
    file.record({{code, "A"}});
    {
        Action action;
        must(addPassword(*file, "capo", AllPrivileges));
        must(addPassword(*file, "aggiunge", PrivilegeOpen | PrivilegeCreateRecords));
        must(addPassword(*file, "cambia", PrivilegeOpen | PrivilegeEditRecords));
        must(action.commit());
    }
    const struct {
        const char *password;
        int old, made;
    } users[] = {{"aggiunge", Fail::NoAccess, 0}, {"cambia", 0, Fail::NoAccess}};
    for (const auto &user : users) {
        file.reopen({.password = user.password});
        RecordCursor master(*file, AllRecords);
        master.goTo(1);
        RecordCursor row = must(RecordCursor::related(master, staff, 0));
        const CatalogKey field{staff, name.field};
        EXPECT_EQ(mayChange(master, name).code, user.old) << user.password;
        EXPECT_EQ(takesNewRows(*file, staff), user.made == 0) << user.password;
        EXPECT_EQ(mayChange(row, field).code, user.made) << user.password;
        EXPECT_EQ(file.set(row, field, "Elia"), user.made) << user.password;
    }
}

// The program joins them to their master itself, in whichever direction the value goes.
TEST(Rights, WhoMayOnlyReadTheMatchFieldsAddsRecordsThroughThem) {
    for (const bool bySerial : {false, true}) {
        Solution file;
        const CatalogKey number = file.data("Numero"), name = file.data("Nome"),
                         order = file.data("Fattura", TextType, bySerial ? EntersSerial : 0);
        const Bytes rows = file.relate("Righe", number, order, Relationship::CreatesRelated);
        RecordCursor master = file.record({{number, bySerial ? "" : "7"}});
        for (const CatalogKey &field : {number, order})
            setFieldAccess(*file, field.field, ReadOnlyAccess);
        Action action;
        action.note({Change::Items, file->id(), {}, {}});
        must(action.commit());
        RecordCursor row = must(RecordCursor::related(master, rows, 0));
        EXPECT_EQ(file.set(row, {rows, name.field}, "vino"), 0) << bySerial;
        EXPECT_EQ(file.get(master, {rows, name.field}), "vino") << bySerial;
        EXPECT_NE(file.get(row, order), "") << bySerial;
        EXPECT_EQ(file.set(row, order, "8"), Fail::FieldNotWritable) << bySerial;
    }
}

namespace {

// The boss and two clerks, who may not see what is paid.
struct Staff : Solution {
    CatalogKey name = data("Nome"), wage = data("Paga", NumberType), note = data("Nota");
    CatalogKey paid = summary("Pagato", 1, wage);
    static constexpr const char *Boss = "capo", *Clerk = "banco", *Other = "cassa";

    Staff() {
        documentSettings().passwordRounds = 1000;
        record({{name, "Anna"}, {wage, "30"}, {note, "a"}});
        record({{name, "Bice"}, {wage, "10"}, {note, "b"}});
        record({{name, "Carlo"}, {wage, "20"}, {note, "c"}});
        Action action;
        const Bytes bosses = must(addGroup(*document, "Capi")), clerks = must(addGroup(*document, "Banchi"));
        must(addPassword(*document, Boss, AllPrivileges, {bosses}));
        for (const char *each : {Clerk, Other})
            must(addPassword(*document, each, PrivilegeOpen | PrivilegeEditRecords, {clerks}));
        must(setFieldRule(*document, wage.field, bosses, FullAccess));
        must(action.commit());
    }
    void leave(const CatalogKey &sortedBy, const CatalogKey &asked) {
        Action action;
        must(writeRequests(*document, {{{{asked, ">10"}, {name, "*"}}}}));
        must(showFoundSet(*document,
                          {recordsOf(*document, AllRecords)[0], recordsOf(*document, AllRecords)[2]}));
        must(action.commit());
        must(sortRecords(*document,
                         {{sortedBy, SortField::Down, {}, false, {}}, {name, SortField::Up, {}, false, {}}}));
    }
    // What is shown, how many fields it is sorted by, and how many are asked for.
    std::string view() {
        RecordCursor cursor(*document, shownList(*document));
        std::string names;
        for (bool more = cursor.goTo(1); more; more = cursor.step(1))
            names += get(cursor, name)[0];
        const std::vector<Request> requests = requestsOf(*document);
        return names + (sortState(*document) == SortState::Unsorted ? " " : " sorted ") +
               std::to_string(sortOrder(*document).size()) +
               std::to_string(requests.empty() ? 0 : requests[0].wishes.size());
    }
};

} // namespace

TEST(Rights, WhatAnotherPasswordFoundAndSortedTellsNothing) {
    Staff file;
    const struct {
        const char *left, *opens;
        bool readOnly, names; // it was sorted and found by a field that everyone may see
        const char *view;
    } cases[] = {
        {Staff::Boss, Staff::Boss, false, false, "AC sorted 22"},
        {Staff::Boss, Staff::Clerk, false, false, "ABC 00"},
        {Staff::Boss, Staff::Clerk, true, false, "ABC 00"},
        {Staff::Boss, Staff::Boss, true, false, "AC sorted 20"},
        {Staff::Clerk, Staff::Boss, false, true, "CA sorted 22"},
        {Staff::Clerk, Staff::Clerk, false, true, "CA sorted 22"},
        {Staff::Clerk, Staff::Clerk, true, true, "CA sorted 20"},
        {Staff::Clerk, Staff::Other, false, true, "ABC 00"},
    };
    for (const auto &each : cases) {
        file.reopen({.password = each.left});
        file.leave(each.names ? file.name : file.wage, each.names ? file.note : file.wage);
        file.reopen({.readOnly = each.readOnly, .password = each.opens});
        EXPECT_EQ(file.view(), each.view)
            << each.left << " then " << each.opens << (each.readOnly ? ", read-only" : "");
    }
}

TEST(Rights, WhatWasFoundAndSortedThroughAnotherFileIsShownWithoutAskingForThat) {
    Staff staff;
    Solution list("Elenco.TB3");
    const CatalogKey name = list.data("Nome");
    const Bytes people = list.relate("Persone", name, staff.name, 0, staff.document);
    for (const char *each : {"Anna", "Bice"})
        list.record({{name, each}});
    {
        Action action;
        must(showFoundSet(*list, {recordsOf(*list, AllRecords)[1]}));
        must(action.commit());
    }
    must(sortRecords(*list, {{{people, staff.wage.field}, SortField::Down, {}, false, {}}}));
    must(closeDocument(*staff.document));
    Answers user;
    list.reopen({});
    EXPECT_TRUE(user.asked.empty());
    EXPECT_EQ(recordsOf(*list, shownList(*list)).size(), 1u);
    EXPECT_EQ(sortState(*list), SortState::Sorted);
}

TEST(Rights, AReadOnlyFileShowsAndSumsWhatItWasLeftWith) {
    Staff file;
    file.reopen({.password = Staff::Boss});
    file.leave(file.wage, file.wage);
    file.reopen({.readOnly = true, .password = Staff::Boss});
    const Bytes shown = shownList(*file); // the first question to it
    EXPECT_EQ(shown, FoundSetList);
    RecordCursor cursor(*file, shown);
    ASSERT_TRUE(cursor.goTo(1));
    EXPECT_EQ(file.get(cursor, file.paid), "50");
}

TEST(Rights, NothingIsReplacedByWhatTheUserMayNotSee) {
    Staff file;
    file.reopen({.password = Staff::Clerk});
    const auto progress = questions().progress(283, 3, true);
    for (const char *formula : {"Paga", "Nome & Somma(Paga)", "Se(Paga > 15; \"molto\"; \"poco\")"}) {
        int changed = -1;
        const NewValue value{{}, file.compiled(formula).code};
        const Failure refused = replaceValues(*file, AllRecords, file.note, value, *progress, changed);
        EXPECT_EQ(refused.code, Fail::FieldHidden) << formula;
        EXPECT_EQ(refused.about, "Paga");
        EXPECT_EQ(changed, 0);
    }
    RecordCursor cursor(*file, AllRecords);
    ASSERT_TRUE(cursor.goTo(2));
    EXPECT_EQ(file.get(cursor, file.note), "b");
}

namespace {

// A file and one that it is related to, each of which hides a field.
struct Related {
    Solution file, other{"Dip.TB3"};
    CatalogKey code = file.data("Codice"), note = file.data("Nota"),
               secret = file.data("Segreto", NumberType);
    CatalogKey key = other.data("Codice"), name = other.data("Nome"), wage = other.data("Paga", NumberType),
               rate = other.add(Solution::entry("Tasso", FieldDefinition::Global, NumberType));
    Bytes staff = file.relate("Dip", code, key, 0, other.document),
          byWage = file.relate("PerPaga", code, wage, 0, other.document),
          home = other.relate("Casa", key, code, 0, file.document);
    CatalogKey doubled = other.unstored("Doppio", "Paga * 2"),
               back = other.unstored("Indietro", "5 + Casa::Segreto"),
               own = file.unstored("Proprio", "Segreto + 1"), paid = file.unstored("Pagato", "Dip::Paga"),
               total = file.unstored("Totale", "Lunghezza(Codice) + Pagato"),
               sum = file.summary("Somma", 1, total);

    void setAccess(Access access) {
        setFieldAccess(*file, secret.field, access);
        setFieldAccess(*other, wage.field, access);
        tellChanged({{Change::Items, file->id(), {}, {}}, {Change::Items, other->id(), {}, {}}});
    }
};

} // namespace

TEST(Rights, NothingIsStoredOfWhatIsMadeOfHiddenValues) {
    Related files;
    Solution &file = files.file;
    files.other.record({{files.key, "a"}, {files.name, "Anna"}, {files.wage, "20"}});
    RecordCursor record = file.record({{files.code, "a"}, {files.note, "x"}, {files.secret, "7"}});
    files.setAccess(NoAccess);
    const struct {
        const char *formula, *hidden; // by the refusal's name; null: it may be stored
    } cases[] = {
        {"Pagato", "Dip::Paga"},
        {"Totale", "Dip::Paga"},
        {"Somma", "Dip::Paga"},
        {"PerPaga::Nome", "PerPaga::Paga"},
        {"Dip::Indietro", "Casa::Segreto"},
        {"Dip::Nome", nullptr},
        {"Dip::Doppio", nullptr},
        {"Proprio", nullptr},
        {"PerPaga::Tasso", nullptr},
    };
    const auto progress = questions().progress(283, 1, true);
    for (const auto &each : cases) {
        int changed = 0;
        const NewValue value{{}, file.compiled(each.formula).code};
        const Failure failure = replaceValues(*file, AllRecords, files.note, value, *progress, changed);
        EXPECT_EQ(failure.code, each.hidden ? Fail::FieldHidden : 0) << each.formula;
        EXPECT_EQ(failure.about, each.hidden ? each.hidden : "") << each.formula;
        EXPECT_EQ(changed, !each.hidden) << each.formula;
    }
    EXPECT_EQ(file.get(record, files.total), "1") << "what is only shown leaves it out";
}

TEST(Rights, LookupsTakeNothingThatIsMadeOfHiddenValues) {
    Related files;
    Solution &file = files.file;
    const auto lookup = [&](const char *name, const CatalogKey &source) {
        FieldEntry entry = Solution::entry(name, FieldDefinition::Data, NumberType, LooksUp);
        entry.lookup.relationship = files.staff;
        entry.lookup.field = source.field;
        return file.add(entry);
    };
    const CatalogKey taken = lookup("Preso", files.back), doubled = lookup("Preso doppio", files.doubled);
    files.other.record({{files.key, "a"}, {files.wage, "20"}});
    RecordCursor old = file.record({{files.secret, "7"}, {files.code, "a"}});
    int changed = 0;
    must(lookUpAgain(*file, AllRecords, files.code.field, *questions().progress(283, 1, true), changed));
    ASSERT_EQ(file.get(old, taken) + " " + file.get(old, doubled), "12 40");
    files.setAccess(NoAccess);
    EXPECT_EQ(
        lookUpAgain(*file, AllRecords, files.code.field, *questions().progress(283, 1, true), changed).code,
        Fail::FieldHidden);
    EXPECT_EQ(file.get(old, taken), "12");
    const RecordCursor made = file.record({{files.code, "a"}});
    EXPECT_EQ(file.get(made, taken) + " " + file.get(made, doubled), " 40")
        << "new records are made all the same";
    EXPECT_EQ(file.set(old, files.code, "b"), 0) << "nobody is there whose value could be taken";
}

TEST(Summaries, OfMoneyAreMoneyWhateverCameBefore) {
    Solution file;
    const CatalogKey amount = file.data("Importo", NumberType), sum = file.summary("Saldo", 1, amount),
                     running = file.summary("Progressivo", 1, amount, 1),
                     deviation = file.summary("Scarto", 6, amount);
    RecordCursor first = file.record({{amount, "97"}}), last = file.record({{amount, "-102,99"}});
    EXPECT_EQ(file.get(first, sum), "-5,99");
    EXPECT_EQ(file.get(last, running), "-5,99");
    for (const char *other : {"123456789,01", "0,1", "97"})
        EXPECT_EQ(file.set(first, amount, other), 0);
    EXPECT_EQ(file.get(first, sum), "-5,99");
    EXPECT_EQ(file.set(first, amount, "102,99"), 0);
    EXPECT_EQ(file.get(last, running) + " " + file.get(first, sum), "0 0");
    EXPECT_EQ(file.get(first, deviation), "145,649854788805");
    EXPECT_EQ(file.set(first, amount, "12,57") + file.set(last, amount, "12,57"), 0);
    file.record({{amount, "12,57"}});
    EXPECT_EQ(file.get(first, deviation), "0");
}

TEST(Summaries, HaveTheirOwnType) {
    Solution file;
    const CatalogKey price = file.data("Prezzo", NumberType), day = file.data("Giorno", DateType);
    file.summary("Tot", 1, price);
    file.summary("MaxD", 5, day);
    file.summary("Corrente", 1, price, 1);
    file.record({{price, "1000,5"}, {day, "3/4/2024"}});
    const RecordCursor last = file.record({{price, "30"}, {day, "1/4/2023"}});
    const std::pair<const char *, const char *> formulas[] = {{"Tot > 9", "1"},
                                                              {"Anno(MaxD)", "2024"},
                                                              {"Tot / 2", "515,25"},
                                                              {"Riepilogo(Tot; Tot)", "1030,5"},
                                                              {"Corrente - 30", "1000,5"}};
    for (const auto &[formula, result] : formulas)
        EXPECT_EQ(must(workOut(last, file.compiled(formula).code, NumberType)).text.text, result) << formula;
}
