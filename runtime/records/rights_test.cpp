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
               now = calculation("Ora", "Paga * 2", NumberType, FieldDefinition::Calculation),
               sum = summary("Somma", 1, wage);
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
