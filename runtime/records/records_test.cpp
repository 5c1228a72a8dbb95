#include "runtime/records/records.h"

#include "runtime/records/finding.h"
#include "runtime/records/sorting.h"
#include "runtime/records/test_solution.h"

#include <gtest/gtest.h>

using namespace records;

namespace {

int change(Failure (*what)(RecordCursor &), RecordCursor &cursor) {
    Action action;
    if (const Failure failure = what(cursor)) return failure.code;
    must(action.commit());
    return 0;
}

std::vector<Text> column(const Solution &file, const CatalogKey &field, const Bytes &list = AllRecords) {
    std::vector<Text> values;
    RecordCursor cursor(*file, list);
    for (bool more = cursor.goTo(1); more; more = cursor.step(1))
        values.push_back(file.get(cursor, field));
    return values;
}

} // namespace

TEST(Cursor, StaysOnItsRecordWhileTheListChanges) {
    Solution file;
    const CatalogKey name = file.data("Nome");
    for (const char *text : {"a", "b", "c", "d"})
        file.record({{name, text}});

    RecordCursor cursor(*file, AllRecords);
    EXPECT_EQ(cursor.count(), 4);
    EXPECT_EQ(cursor.number(), 0);
    ASSERT_TRUE(cursor.goTo(3));
    RecordCursor other = cursor;
    ASSERT_TRUE(other.step(-2));
    EXPECT_EQ(file.get(other, name), "a");
    EXPECT_EQ(file.get(cursor, name), "c");
    EXPECT_FALSE(cursor.step(2));
    EXPECT_EQ(cursor.number(), 3);

    EXPECT_EQ(change(deleteRecord, other), 0);
    EXPECT_EQ(file.get(other, name), "b") << "the next one";
    EXPECT_EQ(cursor.number(), 2);
    EXPECT_EQ(cursor.count(), 3);
    RecordCursor gone = cursor;
    EXPECT_EQ(change(deleteRecord, cursor), 0);
    EXPECT_EQ(gone.number(), 0);
    ASSERT_TRUE(gone.step(1)) << "goes on from where its record was";
    EXPECT_EQ(file.get(gone, name), "d");
    EXPECT_EQ(change(deleteRecord, gone), 0);
    EXPECT_EQ(file.get(gone, name), "b") << "behind the last one: the one before";
    EXPECT_FALSE(gone.goTo(0));
    EXPECT_TRUE(gone.record().empty());
}

TEST(Edit, IsSharedAndWrittenOnceAtItsLastEnd) {
    Solution file;
    const CatalogKey name = file.data("Nome"), twice = file.calculation("Doppio", "Nome & Nome", TextType);
    RecordCursor cursor = file.record({{name, "uno"}}), other = cursor;
    EXPECT_EQ(change(beginEdit, cursor), 0);
    EXPECT_EQ(change(beginEdit, other), 0);
    EXPECT_EQ(file.set(other, name, "due"), 0);
    EXPECT_EQ(file.get(cursor, twice), "duedue") << "seen at once";
    EXPECT_TRUE(isEdited(other));

    const Bytes place = at::Records + cursor.record() + name.field;
    FileSlot slot = file->read();
    Text stored;
    ASSERT_TRUE(DBGet(slot, place, stored));
    EXPECT_EQ(stored, "uno") << "the file waits for the end";
    {
        Action action;
        must(endEdit(cursor));
        must(action.commit());
    }
    EXPECT_TRUE(isEdited(cursor));
    {
        Action given;
        must(endEdit(other));
        EXPECT_FALSE(isEdited(cursor));
    }
    EXPECT_TRUE(isEdited(cursor)) << "an action that is taken back ends nothing";
    ASSERT_TRUE(DBGet(slot, place, stored));
    EXPECT_EQ(stored, "uno");
    {
        Action action;
        must(endEdit(other));
        must(action.commit());
    }
    ASSERT_TRUE(DBGet(slot, place, stored));
    EXPECT_EQ(stored, "due");

    EXPECT_EQ(change(beginEdit, cursor), 0);
    EXPECT_EQ(file.set(cursor, name, "tre"), 0);
    EXPECT_EQ(change(revertEdit, cursor), 0);
    EXPECT_EQ(file.get(cursor, twice), "duedue");
    EXPECT_FALSE(isEdited(cursor));
}

TEST(Edit, ANewRecordIsGoneWhenItIsReverted) {
    Solution file;
    const CatalogKey name = file.data("Nome");
    file.record({{name, "a"}});
    RecordCursor cursor(*file, AllRecords);
    EXPECT_EQ(change(addRecord, cursor), 0);
    EXPECT_EQ(cursor.number(), 2);
    EXPECT_EQ(change(revertEdit, cursor), 0);
    EXPECT_EQ(cursor.count(), 1);
    EXPECT_EQ(file.get(cursor, name), "a");

    EXPECT_EQ(change(duplicateRecord, cursor), 0);
    EXPECT_EQ(cursor.number(), 2);
    EXPECT_EQ(file.get(cursor, name), "a");
    EXPECT_EQ(file.set(cursor, name, "b"), 0);
    {
        Action action;
        must(endEdit(cursor));
        must(action.commit());
    }
    EXPECT_EQ(column(file, name), (std::vector<Text>{"a", "b"}));
    file.reopen();
    EXPECT_EQ(column(file, name), (std::vector<Text>{"a", "b"}));
}

TEST(Values, RelatedOnesFollowTheirMatchFields) {
    Solution file;
    const CatalogKey code = file.data("Codice"), boss = file.data("Capo"), name = file.data("Nome");
    const Bytes staff = file.relate("Dipendenti", code, boss, 2),
                chief = file.relate("Superiore", boss, code);
    const CatalogKey chiefName{chief, name.field}, staffName{staff, name.field}, staffBoss{staff, boss.field};
    RecordCursor anna = file.record({{code, "A"}, {name, "Anna"}});
    RecordCursor bruno = file.record({{code, "B"}, {boss, "a"}, {name, "Bruno"}});
    RecordCursor carla = file.record({{code, "C"}, {boss, "A"}, {name, "Carla"}});

    EXPECT_EQ(file.get(bruno, chiefName), "Anna") << "case does not count";
    EXPECT_EQ(file.get(anna, chiefName), "absent");
    Answer<RecordCursor> row = RecordCursor::related(anna, staff, 2);
    ASSERT_TRUE(row);
    EXPECT_EQ(row->count(), 2);
    EXPECT_EQ(file.get(*row, staffName), "Carla") << "named as the master's file does";
    EXPECT_FALSE(RecordCursor::related(anna, staff, 3));

    EXPECT_EQ(file.set(carla, boss, "B"), 0);
    EXPECT_EQ(row->count(), 1);
    EXPECT_EQ(RecordCursor::related(bruno, staff)->count(), 1);
    EXPECT_EQ(file.set(anna, code, "A\rB"), 0);
    EXPECT_EQ(row->count(), 2) << "each line of a value matches";

    // Typing into the empty row below the others.
    RecordCursor fresh = must(RecordCursor::related(carla, staff, 0));
    EXPECT_EQ(file.set(fresh, staffName, "Dario"), 0);
    EXPECT_EQ(file.get(fresh, staffBoss), "C");
    EXPECT_EQ(RecordCursor::related(carla, staff)->count(), 1);
    RecordCursor nobody = file.record();
    RecordCursor none = must(RecordCursor::related(nobody, staff, 0));
    Action refused;
    const Failure failure = setValue(none, staffName, file.value("Elia"));
    EXPECT_EQ(std::pair(int(failure.code), failure.about), std::pair(510, Text("Codice")))
        << "the field to fill first";
    RecordCursor orphan = must(RecordCursor::related(RecordCursor(*file, AllRecords), staff, 0));
    EXPECT_EQ(setValue(orphan, staffName, file.value("Elia")).code, Fail::NoRecord)
        << "no fault of the relationship";
}

TEST(Values, RelatedOnesCanBeSorted) {
    Solution file;
    const CatalogKey code = file.data("Codice"), owner = file.data("Di"), name = file.data("Nome");
    const Bytes all = file.relate("Tutti", code, owner);
    file.sortRelated(all, ByteWriter().u8(0).u8(2).pstr(name.field, 6).pstr("", 6).pstr("", 6).bytes());
    RecordCursor master = file.record({{code, "1"}});
    for (const char *text : {"b", "c", "a"})
        file.record({{owner, "1"}, {name, text}});
    RecordCursor row = must(RecordCursor::related(master, all));
    EXPECT_EQ(file.get(row, name), "c");
    EXPECT_TRUE(row.step(2));
    EXPECT_EQ(file.get(row, name), "a");
    EXPECT_EQ(file.set(row, name, "z"), 0);
    EXPECT_EQ(row.number(), 1);
}

// What a script does to the first row, it must do to the right one.
TEST(Values, OrdersOfRelatedOnesFollowOtherFilesAndGlobals) {
    Solution file, rates("Rate.TB3"), currencies("Valute.TB3");
    const CatalogKey code = file.data("Codice"), invoice = rates.data("Fattura"), name = rates.data("Nome"),
                     currency = rates.data("Valuta"),
                     sign = rates.add(Solution::entry("Segno", FieldDefinition::Global, NumberType)),
                     key = currencies.data("Valuta"), value = currencies.data("Valore", NumberType);
    const Bytes course = rates.relate("Valute", currency, key, 0, currencies.document);
    rates.unstored("Cambio", "Valute::Valore");
    const CatalogKey byOther = rates.unstored("Conto", "Cambio + 1"),
                     byGlobal = rates.unstored("Verso", "Se (Nome = \"a\"; 0; Segno)");
    const auto sorted = [&](const char *title, const CatalogKey &field) {
        const Bytes made = file.relate(title, code, invoice, 0, rates.document);
        file.sortRelated(made, storedRelatedOrder({{field, SortField::Up, {}, false, {}}}));
        return made;
    };
    const Bytes related = sorted("Per valore", {course, value.field}),
                calculated = sorted("Per conto", byOther), global = sorted("Per verso", byGlobal);
    RecordCursor master = file.record({{code, "1"}});
    for (const char *each : {"a", "b"})
        rates.record({{invoice, "1"}, {name, each}, {currency, each}});
    RecordCursor first = currencies.record({{key, "a"}, {value, "2"}});
    const auto rows = [&] {
        Text all;
        for (const Bytes &each : {related, calculated, global})
            all += file.get(master, {each, name.field});
        return all;
    };
    EXPECT_EQ(rows(), "bbb");
    currencies.record({{key, "b"}, {value, "3"}});
    EXPECT_EQ(rows(), "aab") << "a record has come there";
    EXPECT_EQ(currencies.set(first, value, "4"), 0);
    EXPECT_EQ(rows(), "bbb");
    RecordCursor row = must(RecordCursor::related(master, global));
    EXPECT_EQ(rates.set(row, sign, "1"), 0);
    EXPECT_EQ(rows(), "bba");
    {
        Action takenBack;
        must(setValue(row, sign, rates.value("-1")));
        must(setValue(first, value, currencies.value("1")));
        EXPECT_EQ(rows(), "aab");
    }
    EXPECT_EQ(rows(), "bba");
}

TEST(Values, OrdersOfRelatedOnesMayFollowFromTheirNumber) {
    Solution file;
    const CatalogKey code = file.data("Codice"), owner = file.data("Di"),
                     day = file.data("Giorno", NumberType);
    const Bytes all = file.relate("Tutti", code, owner);
    file.relate("Capo", owner, code);
    file.unstored("Quanti", "Conteggio (Tutti::Giorno)");
    const CatalogKey notice = file.unstored("Avviso", "Capo::Quanti * 2"),
                     due = file.unstored("Scadenza", "Giorno + Capo::Quanti"),
                     delay = file.unstored("Ritardo", "Scadenza - Giorno");
    file.sortRelated(all, storedRelatedOrder({{due, SortField::Up, {}, false, {}}}));
    const RecordCursor master = file.record({{code, "1"}}), first = file.record({{owner, "1"}, {day, "9"}});
    file.record({{owner, "1"}, {day, "5"}});
    const ReadingMany reading;
    EXPECT_EQ(file.get(first, notice), "4");
    EXPECT_EQ(file.get(first, delay), "2");
    EXPECT_EQ(file.get(master, {all, day.field}), "5");
}

TEST(Values, OrdersOfRelatedOnesMayFollowFromASumOfThem) {
    for (const int runs : {0, 1}) {
        Solution file, orders("Ordini.TB3");
        const CatalogKey name = file.data("Nome"), customer = orders.data("Cliente"),
                         price = orders.data("Prezzo", NumberType);
        const Bytes all = file.relate("Ordini", name, customer, 0, orders.document);
        orders.relate("Cliente", customer, name, 0, file.document);
        const CatalogKey spent = file.unstored("Speso", "Ordini::Prezzo"),
                         total = file.summary("Totale", 1, spent, runs),
                         share = orders.unstored("Quota", "Prezzo / Cliente::Totale");
        file.sortRelated(all, storedRelatedOrder({{share, SortField::Up, {}, false, {}}}));
        const RecordCursor first = file.record({{name, "Anna"}});
        file.record({{name, "Bruno"}});
        for (const auto &[who, paid] : {std::pair("Anna", "9"), {"Anna", "3"}, {"Bruno", "4"}})
            orders.record({{customer, who}, {price, paid}});
        EXPECT_EQ(file.get(first, total), runs ? "3" : "7");
        EXPECT_EQ(file.get(first, {all, price.field}), "3");
    }
}

TEST(Values, FormulasKnowTheirRecord) {
    Solution file;
    const CatalogKey name = file.data("Nome");
    const CatalogKey place = file.calculation("Posto", "Stato(NumeroRecord) & \"/\" & Stato(ConteggioRecord)",
                                              TextType, FieldDefinition::Calculation);
    file.record({{name, "uno"}});
    const RecordCursor second = file.record({{name, "due"}});
    EXPECT_EQ(file.get(second, place), "2/2");
}

// Each row reads two values of the one before it, which follow from each other.
TEST(Values, PlansFollowFromRowToRow) {
    constexpr int Rows = 1000;
    Solution file, other("Altro.TB3");
    const CatalogKey number = file.data("Numero", NumberType), before = file.data("Prima", NumberType),
                     amount = file.data("Importo", NumberType);
    file.relate("Precedente", before, number);
    file.relate("Altri", number, other.data("Codice", NumberType), 0, other.document);
    const CatalogKey left = file.unstored("Residuo", "Importo"),
                     paid = file.unstored("Quota", "Se (Residuo > 0; 1; 0)");
    FieldEntry entry = Solution::entry("Residuo", FieldDefinition::Calculation, NumberType);
    entry.formula = file.compiled("Se (Numero = 1; Importo; Precedente::Residuo - Precedente::Quota) + "
                                  "Conteggio (Altri::Codice)");
    file.change(left, entry);
    RecordCursor first = file.record({{number, "1"}, {amount, "2000"}}), last;
    for (int at = 2; at <= Rows; ++at)
        last = file.record({{number, std::to_string(at)}, {before, std::to_string(at - 1)}});

    EXPECT_EQ(file.get(last, left), std::to_string(2001 - Rows));
    EXPECT_EQ(findRecords(*file, {{{{left, "<" + std::to_string(2011 - Rows)}}}})->size(), 10u);
    EXPECT_EQ(file.set(first, amount, "3000"), 0);
    EXPECT_EQ(file.get(last, left), std::to_string(3001 - Rows));
    must(closeDocument(*other));
    {
        const Quiet painting;
        EXPECT_EQ(file.get(last, left), "");
        EXPECT_TRUE(painting.missed());
    }
    EXPECT_EQ(file.set(last, before, std::to_string(Rows)), 0);
    EXPECT_EQ(file.get(last, left), "failure 2") << "it follows from itself";
}

TEST(Values, RepetitionsFollowWhatDoesNotRepeat) {
    Solution file;
    const CatalogKey price = file.data("Prezzo", NumberType, 0, 3),
                     discount = file.data("Sconto", NumberType);
    const CatalogKey left = file.calculation("Resta", "100 - Sconto");
    const CatalogKey net =
        file.calculation("Netto", "Prezzo * Resta / 100", NumberType, FieldDefinition::StoredCalculation, 3);
    const CatalogKey gross =
        file.calculation("Ivato", "Netto * 2", NumberType, FieldDefinition::StoredCalculation, 3);
    const CatalogKey total = file.calculation("Totale", "Somma(Netto)");
    const auto at = [](const CatalogKey &field, int repetition) {
        return CatalogKey{{}, field.field, repetition};
    };
    RecordCursor record =
        file.record({{price, "10"}, {at(price, 2), "20"}, {at(price, 3), "30"}, {discount, "0"}});
    EXPECT_EQ(file.get(record, total), "60");
    EXPECT_EQ(file.set(record, discount, "50"), 0);
    EXPECT_EQ(file.get(record, at(net, 1)) + " " + file.get(record, at(net, 2)) + " " +
                  file.get(record, at(net, 3)),
              "5 10 15");
    EXPECT_EQ(file.get(record, at(gross, 3)), "30");
    EXPECT_EQ(file.get(record, total), "30");
    EXPECT_EQ(file.set(record, at(price, 2), "40"), 0);
    EXPECT_EQ(file.get(record, total), "40");
    EXPECT_EQ(file.get(record, left), "50");

    FieldEntry changer = Solution::entry("Da", FieldDefinition::Data, TextType, EntersMoment);
    changer.autoEnter.kind = 5;
    file.add(changer);
    const CatalogKey tag =
        file.calculation("Cartellino", "Prezzo & Da", TextType, FieldDefinition::StoredCalculation, 3);
    const Text me = std::exchange(documentSettings().userName, "Olga");
    EXPECT_EQ(file.set(record, discount, "0"), 0);
    documentSettings().userName = me;
    EXPECT_EQ(file.get(record, tag) + " " + file.get(record, at(tag, 3)), "10Olga 30Olga");
}

TEST(Values, BeyondTheLastRepetitionThereIsNone) {
    Solution file;
    const CatalogKey size = file.data("Misura", NumberType, 0, 3), unit = file.data("Cambio", NumberType);
    const CatalogKey longer =
        file.calculation("Lunga", "Misura * Cambio", NumberType, FieldDefinition::Calculation, 5);
    RecordCursor record = file.record({{size, "7"}, {{{}, size.field, 3}, "9"}, {unit, "2"}});
    const std::pair<const char *, const char *> formulas[] = {
        {"Ripetizione(Misura; 3)", "9"}, {"Ripetizione(Misura; 4)", ""},  {"Ripetizione(Misura; 9)", ""},
        {"Ripetizione(Cambio; 9)", "2"}, {"Ripetizione(Lunga; 3)", "18"}, {"Ripetizione(Lunga; 4)", ""}};
    for (const auto &[formula, result] : formulas)
        EXPECT_EQ(must(workOut(record, file.compiled(formula).code)).text.text, result) << formula;
    EXPECT_NE(file.set(record, {{}, size.field, 4}, "1"), 0);
    EXPECT_EQ(file.get(record, size), "7") << "not what was meant";
}

TEST(Values, StepsAndReplacingReadTheRepetitionThatTheyStoreInto) {
    Solution file;
    const CatalogKey eye = file.data("Occhio", NumberType, 0, 2), add = file.data("Aggiunta", NumberType);
    file.calculation("Doppio", "Occhio * 2", NumberType, FieldDefinition::Calculation, 2);
    file.calculation("Media", "Media(Occhio)", NumberType, FieldDefinition::StoredCalculation, 2);
    const CatalogKey left{{}, eye.field, 2};
    RecordCursor record = file.record({{eye, "10"}, {left, "20"}, {add, "3"}});
    const std::pair<const char *, const char *> formulas[] = {
        {"Occhio + Aggiunta", "23"},      {"Doppio", "40"},
        {"Ripetizione(Occhio; 1)", "10"}, {"Somma(Occhio) + Occhio", "50"},
        {"UltimoValore(Occhio)", "20"},   {"Occhio - Media", "5"}};
    for (const auto &[formula, result] : formulas)
        EXPECT_EQ(must(workOut(record, file.compiled(formula).code, NumberType, 2)).text.text, result)
            << formula;
    EXPECT_EQ(must(workOut(record, file.compiled("Occhio + 1").code, NumberType, 3)).text.text, "11");

    int changed = 0;
    const auto progress = questions().progress(0, 1, false);
    must(replaceValues(*file, AllRecords, left, {{}, file.compiled("Occhio + 1").code}, *progress, changed));
    EXPECT_EQ(file.get(record, left), "21");
}

TEST(Values, TextsWithoutCharactersAreEmptyInScriptsToo) {
    Solution file;
    const CatalogKey first = file.data("A"), second = file.data("B");
    const CatalogKey empty = file.calculation("Vuoti", "Vuoto(A & B)");
    RecordCursor record = file.record();
    const Bytes asked = file.compiled("Vuoto(A & B)").code;
    for (const char *result : {"1", "0"}) {
        EXPECT_EQ(must(workOut(record, asked, NumberType)).text.text, result);
        EXPECT_EQ(file.get(record, empty), result);
        file.set(record, second, "x");
    }
}

TEST(Values, GlobalsAreTheSameForAllRecords) {
    Solution file;
    const CatalogKey rate = file.add(Solution::entry("Aliquota", FieldDefinition::Global, NumberType));
    const CatalogKey price = file.data("Prezzo", NumberType);
    const CatalogKey tax = file.unstored("Imposta", "Prezzo * Aliquota");
    RecordCursor a = file.record({{price, "10"}}), b = file.record({{price, "20"}});
    EXPECT_EQ(file.set(a, rate, "2"), 0);
    EXPECT_EQ(file.get(b, tax), "40");
    OpenOptions options;
    options.readOnly = true;
    file.reopen(options);
    RecordCursor cursor(*file, AllRecords);
    cursor.goTo(1);
    EXPECT_EQ(file.set(cursor, rate, "3"), 0) << "a closed file still takes them for the time it is open";
    EXPECT_EQ(file.get(cursor, tax), "30");
    EXPECT_EQ(file.set(cursor, price, "1"), 200);
}

TEST(Deletion, TakesRelatedRecordsAlong) {
    Solution file;
    const CatalogKey code = file.data("Codice"), part = file.data("Parte di");
    file.relate("Parti", code, part, 1);
    RecordCursor a = file.record({{code, "1"}});
    file.record({{code, "2"}, {part, "1"}});
    file.record({{code, "3"}, {part, "2"}});
    file.record({{code, "4"}, {part, "9"}});
    file.record({{code, "1"}, {part, "3"}}); // leads back to the first one
    EXPECT_EQ(change(deleteRecord, a), 0);
    EXPECT_EQ(column(file, code), (std::vector<Text>{"4"}));
}
