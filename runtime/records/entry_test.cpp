#include "runtime/documents/items.h"
#include "runtime/documents/valuelists.h"
#include "runtime/records/matches.h"
#include "runtime/records/serials.h"
#include "runtime/records/test_solution.h"

#include <gtest/gtest.h>

using namespace records;

TEST(Serials, CountTheLastDigits) {
    const struct {
        const char *text;
        int64_t by;
        const char *next;
    } cases[] = {
        {"INV0099", 1, "INV0100"},
        {"A9", 1, "A10"},
        {"X", 1, "X"},
        {"A9B", 1, "A10B"},
        {"12-007", 5, "12-012"},
        {"100", -1, "099"},
        {"99999999999999999999999", 1, "100000000000000000000000"},
        {"5", 1234, "1239"},
        {"0", -1, "-1"},
        {"-9", -1, "-10"},
        {"-1", 1, "0"},
        {"-003", 5, "002"},
        {"A-1", -1, "A-0"},
    };
    for (const auto &check : cases) {
        const Answer<Text> next = advanceSerial(check.text, check.by);
        ASSERT_TRUE(next) << check.text;
        EXPECT_EQ(*next, check.next) << check.text;
    }
    EXPECT_TRUE(advanceSerial("A0", -1).failed());
    EXPECT_TRUE(advanceSerial(Text(255, '9'), 1).failed());
}

TEST(Serials, GoOnBeyondThoseThatRecordsBring) {
    const struct {
        const char *next;
        int by;
        std::vector<const char *> brought;
        const char *after;
    } cases[] = {
        {"1", 1, {"3", "5", "4"}, "6"},
        {"1", 10, {"25"}, "35"},
        {"9", 1, {"3", "5"}, "9"},
        {"9", 1, {"10", "0009"}, "11"},
        {"F001", 1, {"F010", "G099", "", "x"}, "F011"},
        {"5", -1, {"4", "-2", "7"}, "-3"},
        {"-5", 1, {"-3", "-7"}, "-2"},
    };
    for (const auto &check : cases) {
        Solution file;
        FieldEntry serial = Solution::entry("Codice", FieldDefinition::Data, TextType, EntersSerial);
        serial.autoEnter.nextSerial = check.next;
        serial.autoEnter.increment = int16_t(check.by);
        const CatalogKey code = file.add(serial);
        BroughtSerials serials(*file, code.field);
        for (const char *number : check.brought)
            serials.add(number);
        Action action;
        EXPECT_FALSE(serials.pass());
        EXPECT_FALSE(action.commit());
        EXPECT_EQ(file.get(file.record(), code), check.after) << check.next;
    }
}

// Whoever uses the file cannot change how it counts.
TEST(Entered, ACountThatHasEndedKeepsNoRecordBack) {
    Solution file;
    FieldEntry serial = Solution::entry("Posto", FieldDefinition::Data, TextType, EntersSerial);
    serial.autoEnter.nextSerial = "A1";
    serial.autoEnter.increment = -1;
    const CatalogKey place = file.add(serial);
    for (const char *expected : {"A1", "A0", "A0"})
        EXPECT_EQ(file.get(file.record(), place), expected);
}

// Somebody has set the count back, or records came with numbers of their own.
TEST(Entered, NoNumberThatIsTakenWhereAllDiffer) {
    const struct {
        DataType type;
        const char *next;
        int by;
        std::vector<const char *> taken, entered; // by two new records and a copy
    } cases[] = {
        {NumberType, "1", 1, {"2", "1200", "1", ""}, {"1201", "1202", "1203"}},
        {NumberType, "3", 1, {"1", "2", "9"}, {"3", "4", "5"}},
        {NumberType, "8", 1, {"9", "312345678"}, {"8", "312345679", "312345680"}},
        {NumberType, "1", 10, {"1", "25"}, {"35", "45", "55"}},
        {NumberType, "998", 1, {"998", "999", "1.000"}, {"1001", "1002", "1003"}},
        {TextType, "F-0012", 1, {"F-0012", "F-0100", "G-0500", "f-0101"}, {"F-0102", "F-0103", "F-0104"}},
        {TextType, "A1", -1, {"A1"}, {"A0", "A0", "A0"}}, // the count has ended
        {TextType, "X", 1, {"X"}, {"X", "X", "X"}},
    };
    for (const auto &[type, next, by, taken, entered] : cases) {
        for (const bool indexed : {false, true}) {
            SCOPED_TRACE(Text(next) + (indexed ? " indexed" : ""));
            Solution file;
            const CatalogKey code = file.data("Codice", type);
            for (const char *number : taken)
                file.record({{code, number}});
            FieldEntry entry = Solution::entry("Codice", FieldDefinition::Data, type, EntersSerial);
            entry.definition.validation = ValidUnique;
            entry.autoEnter.nextSerial = next;
            entry.autoEnter.increment = int16_t(by);
            file.change(code, entry);
            if (indexed) must(makeIndex(*file, code.field));
            Action action;
            RecordCursor first(*file, AllRecords), second = first;
            must(addRecord(first));
            must(addRecord(second));
            RecordCursor copy = first;
            must(duplicateRecord(copy));
            EXPECT_EQ(file.get(first, code), entered[0]);
            EXPECT_EQ(file.get(second, code), entered[1]);
            EXPECT_EQ(file.get(copy, code), entered[2]);
        }
    }
}

// What a calculation makes of a record that is still empty is no first value for its fields.
TEST(Entered, FormulasWaitForWhatTheyFollowFrom) {
    const struct {
        const char *calculation, *entered, *atFirst;
        const char *later, *next; // when the person has written the department
    } cases[] = {
        {"Se (Reparto = \"libri\"; 4; 22)", "Calcolo", "", "4", "44"},
        {"Se (Reparto = \"libri\"; 4; 22)", "Calcolo & \"%\"", "", "4%", "4%4"},
        {"Se (Reparto = \"libri\"; 4; 22)", "Se (Calcolo = \"22\"; 1; 2)", "1", "1", "122"},
        {"Reparto & \" \" & Numero", "Calcolo", " 1", " 1", " 1 1"},
        {"Se (Numero > 0; 7; 8)", "Calcolo", "7", "7", "77"},
        {"2 * 3", "Calcolo", "6", "6", "66"},
    };
    for (const auto &[calculation, entered, atFirst, later, next] : cases) {
        SCOPED_TRACE(Text(calculation) + " " + entered);
        Solution file;
        const CatalogKey department = file.data("Reparto");
        file.data("Numero", NumberType, EntersSerial);
        file.calculation("Calcolo", calculation, TextType);
        FieldEntry entry = Solution::entry("Entrato", FieldDefinition::Data, TextType, EntersFormula);
        entry.formula = file.compiled(entered);
        const CatalogKey value = file.add(entry);
        entry.name = "Seguito";
        entry.formula = file.compiled("Entrato & Calcolo");
        const CatalogKey follower = file.add(entry);
        RecordCursor cursor = file.record();
        EXPECT_EQ(file.get(cursor, value), atFirst);
        EXPECT_EQ(file.set(cursor, department, "libri"), 0);
        EXPECT_EQ(file.get(cursor, value), later);
        EXPECT_EQ(file.get(cursor, follower), next);
    }
}

// A relationship may have the same key as a field: they are counted apart.
TEST(Entered, WhatFollowsHasTheFirstValuesBesideARelationshipThatFollowsToo) {
    Solution file;
    const CatalogKey number = file.data("Numero", NumberType, EntersSerial),
                     next = file.calculation("Dopo", "Numero + 1"), firm = file.calculation("Ditta", "2 - 1");
    ASSERT_EQ(file.relate("Dati", firm, number), number.field);
    EXPECT_EQ(file.get(file.record(), next), "2");
    EXPECT_EQ(file.get(file.record(), next), "3");
}

// The formula fills what is empty: a copy has its value already, and no other record may have that.
TEST(Entered, ACopyIsCheckedForWhatAFormulaHasEntered) {
    Solution file;
    FieldEntry code = Solution::entry("Codice", FieldDefinition::Data, TextType, EntersFormula);
    code.formula = file.compiled("\"A\" & 1");
    code.definition.validation = ValidUnique;
    file.add(code);
    RecordCursor cursor = file.record();
    Action action;
    must(duplicateRecord(cursor));
    EXPECT_EQ(endEdit(cursor).code, Fail::NotUnique);
}

TEST(Entered, ACopyKeepsAllRepetitionsButTheFirst) {
    Solution file;
    FieldEntry entry = Solution::entry("Peso", FieldDefinition::Data, NumberType, EntersData, 5);
    entry.autoEnter.data = "1";
    const CatalogKey weight = file.add(entry);
    RecordCursor cursor =
        file.record({{weight, "3"}, {{{}, weight.field, 2}, "2"}, {{{}, weight.field, 3}, "0,5"}});
    Action action;
    must(duplicateRecord(cursor));
    Text all;
    for (int repetition = 1; repetition <= 5; ++repetition)
        all += file.get(cursor, {{}, weight.field, repetition}) + ";";
    EXPECT_EQ(all, "1;2;0,5;;;");
}

TEST(Entered, NewRecordsBeginWithTheirValues) {
    Solution file;
    FieldEntry serial = Solution::entry("Numero", FieldDefinition::Data, TextType, EntersSerial);
    serial.autoEnter.nextSerial = "F099";
    FieldEntry city = Solution::entry("Città", FieldDefinition::Data, TextType, EntersData);
    city.autoEnter.data = "Torino";
    FieldEntry changed = Solution::entry("Modificato", FieldDefinition::Data, DateType, EntersMoment);
    changed.autoEnter.kind = 2;
    FieldEntry due = Solution::entry("Scade", FieldDefinition::Data, DateType, EntersData);
    due.autoEnter.data = "31/12";
    const CatalogKey number = file.add(serial), place = file.add(city), date = file.add(changed),
                     end = file.add(due);
    FieldEntry label = Solution::entry("Etichetta", FieldDefinition::Data, TextType, EntersFormula);
    const CatalogKey name = file.data("Nome");
    label.formula = file.compiled("Numero & \"/\" & Nome");
    const CatalogKey tag = file.add(label);

    RecordCursor first = file.record(), second = file.record({{name, "Anna"}});
    const Text today = CurrentDateTimeText(DateType, file->formats());
    EXPECT_EQ(file.get(first, number), "F099");
    EXPECT_EQ(file.get(second, number), "F100");
    EXPECT_EQ(file.get(second, place), "Torino");
    EXPECT_EQ(file.get(second, date), today);
    EXPECT_EQ(file.get(second, end), "31/12" + today.substr(5)) << "next year it is still the same day";
    EXPECT_EQ(file.get(second, tag), "F100/") << "entered with the number; later changes leave it";

    EXPECT_EQ(file.set(second, date, "1/1/1999"), 0);
    EXPECT_EQ(file.get(second, date), today) << "entered again with every change";
    {
        RecordCursor given(*file, AllRecords);
        Action action;
        must(addRecord(given));
        EXPECT_EQ(file.get(given, number), "F101");
    }
    EXPECT_EQ(file.get(file.record(), number), "F101") << "a number is not lost with an action";
}

TEST(Entered, RowsBeginAsThoseOfTheRecordShownLast) {
    Solution file;
    const CatalogKey code = file.data("Codice"), order = file.data("Di"), name = file.data("Nome");
    const Bytes rows = file.relate("Righe", code, order, 2);
    const CatalogKey day =
        file.add(Solution::entry("Giorno", FieldDefinition::Data, TextType, EntersLastRecord));
    const RecordCursor first = file.record({{code, "A"}, {day, "ieri"}});
    file.record({{order, "A"}, {day, "oggi"}});
    setLastVisited(*file, first.record());
    EXPECT_EQ(file.get(file.record(), day), "ieri");
    RecordCursor row = must(RecordCursor::related(first, rows, 0));
    EXPECT_EQ(file.set(row, {rows, name.field}, "x"), 0);
    EXPECT_EQ(file.get(row, day), "oggi");
}

TEST(Lookup, RepetitionsFindRecordsOfTheirOwn) {
    Solution file;
    const CatalogKey code = file.data("Codice"), price = file.data("Prezzo"),
                     wanted = file.data("Articolo", TextType, 0, 3);
    FieldEntry entry = Solution::entry("Copiato", FieldDefinition::Data, TextType, LooksUp, 3);
    entry.lookup = {0, price.field, file.relate("Articoli", wanted, code), ""};
    const CatalogKey copied = file.add(entry);
    file.record({{code, "a"}, {price, "5"}});
    file.record({{code, "b"}, {price, "7"}});
    RecordCursor bill = file.record({{wanted, "b"}, {{{}, wanted.field, 3}, "a"}});
    const Text all = file.get(bill, copied) + "," + file.get(bill, {{}, copied.field, 2}) + "," +
                     file.get(bill, {{}, copied.field, 3});
    EXPECT_EQ(all, "7,,5");
}

TEST(Lookup, OneThatCannotBeDoneKeepsNobodyFromTyping) {
    Solution file;
    const CatalogKey code = file.data("Codice"), price = file.data("Prezzo"), wanted = file.data("Articolo"),
                     picture = file.data("Foto", ContainerType);
    FieldEntry entry = Solution::entry("Copiato", FieldDefinition::Data, TextType, LooksUp);
    entry.lookup = {0, price.field, file.relate("Articoli", wanted, code), ""};
    const CatalogKey copied = file.add(entry);
    file.record({{code, "a"}, {price, "5"}});
    file.record({{code, "b"}, {price, "7"}});
    RecordCursor order = file.record({{wanted, "a"}});
    const struct {
        Bytes source;
        int code; // when it is asked for by itself
    } cases[] = {{Key({77}), Fail::WrongRelationship}, {picture.field, Fail::NoField}};
    for (const auto &[source, code] : cases) {
        entry.lookup.field = source;
        file.change(copied, entry);
        EXPECT_EQ(file.set(order, wanted, "b"), 0);
        EXPECT_EQ(file.get(order, wanted) + file.get(order, copied), "b5");
        const auto progress = questions().progress(0, 3, false);
        int changed = 0;
        EXPECT_EQ(lookUpAgain(*file, AllRecords, wanted.field, *progress, changed).code, code);
        EXPECT_EQ(file.set(order, wanted, "a"), 0);
    }
}

TEST(Lookup, CopiesWhatTheRelatedRecordHasNow) {
    Solution file;
    const CatalogKey code = file.data("Codice", NumberType), price = file.data("Prezzo"),
                     wanted = file.data("Articolo", NumberType);
    const Bytes article = file.relate("Articolo", wanted, code);
    const auto lookup = [&](const char *name, int options, const char *otherwise) {
        FieldEntry entry = Solution::entry(name, FieldDefinition::Data, TextType, LooksUp);
        entry.lookup = {uint8_t(options), price.field, article, otherwise};
        return file.add(entry);
    };
    const CatalogKey exact = lookup("esatto", 0, ""), lower = lookup("minore", 1, ""),
                     other = lookup("altro", 4, "manca"), upper = lookup("maggiore", 2, ""),
                     empty = lookup("vuoto", 8, "");
    RecordCursor ten = file.record({{code, "10"}, {price, "dieci"}});
    file.record({{code, "20"}, {price, "venti"}});
    file.record({{code, "30"}});
    RecordCursor order = file.record({{wanted, "10"}});
    EXPECT_EQ(file.get(order, exact), "dieci");
    EXPECT_EQ(file.set(ten, price, "10 euro"), 0);
    EXPECT_EQ(file.get(order, exact), "dieci") << "a copy";
    EXPECT_EQ(file.set(order, wanted, "15"), 0);
    EXPECT_EQ(file.get(order, exact), "dieci") << "nothing found, nothing changed";
    EXPECT_EQ(file.get(order, other), "manca");
    EXPECT_EQ(file.get(order, lower), "10 euro");
    EXPECT_EQ(file.get(order, upper), "venti");
    EXPECT_EQ(file.set(order, wanted, "30"), 0);
    EXPECT_EQ(file.get(order, exact), "dieci") << "an empty value is not copied";
    EXPECT_EQ(file.get(order, empty), "");
}

TEST(Validation, RefusesWithItsNumber) {
    Solution file;
    const auto field = [&](const char *name, int validation, DataType type = TextType,
                           const std::function<void(FieldEntry &)> &more = {}) {
        FieldEntry entry = Solution::entry(name, FieldDefinition::Data, type);
        entry.definition.validation = uint16_t(validation);
        if (more) more(entry);
        return file.add(entry);
    };
    Bytes colours;
    {
        Action action;
        colours =
            must(addItem(*file, ItemStore::ValueLists, {{"VDEF", Bytes(40, '\0')}, {"LIST", "rosso\rblu"}}));
        must(action.commit());
    }
    const CatalogKey date = field("Data", 0, DateType), loose = field("Libero", 0, NumberType);
    const CatalogKey strict =
        field("Numero", ValidType, NumberType, [](FieldEntry &e) { e.validation.strictType = NumberType; });
    const CatalogKey range = field("Voto", ValidRange, NumberType,
                                   [](FieldEntry &e) { e.validation.from = "1", e.validation.to = "10"; });
    const CatalogKey unique = field("Unico", ValidUnique), existing = field("Noto", ValidExisting);
    const CatalogKey colour =
        field("Colore", ValidInList, TextType, [&](FieldEntry &e) { e.validation.valueList = colours; });
    const CatalogKey even = [&] {
        const CatalogKey key = field("Pari", ValidFormula, NumberType);
        FieldEntry entry = must(readField(*file, key.field));
        entry.validationFormula = file.compiled("Pari / 2 = Intero (Pari / 2)");
        file.change(key, entry);
        return key;
    }();
    const Text path(100, 'x');
    RecordCursor first = file.record({{unique, "a"}}), cursor = file.record();
    file.record({{unique, "Via Roma 1\rBologna"}});
    file.record({{unique, path + "1"}});
    file.record({{unique, "\r\rVia Po"}});
    const struct {
        CatalogKey field;
        Text value;
        int code;
    } cases[] = {
        {date, "31/2/1999", 500},
        {date, "28/2/1999", 0},
        {loose, "abc", 0},
        {strict, "abc", 502},
        {strict, "1,5", 0},
        {range, "11", 503},
        {range, "9", 0},
        {range, "0", 503},
        {unique, "A", 504},
        {unique, "a ", 504},
        {unique, "b", 0},
        {unique, "b", 0},
        {existing, "x", 505},
        {unique, "Via Roma 1", 0},
        {unique, "Via Roma 1\rbologna", 504},
        {unique, "Bologna", 0},
        {unique, path + "2", 0},
        {unique, path + "1", 504},
        {unique, "\r\rvia po", 504},
        {unique, "\rVia Po", 0},
        {colour, "blu\rrosso ", 0},
        {colour, "blu\rnero", 506},
        {even, "3", 507},
        {even, "4", 0},
        {even, "", 0},
        {colour, "", 0},
    };
    for (const auto &check : cases) {
        const Text before = file.get(cursor, check.field);
        EXPECT_EQ(file.set(cursor, check.field, check.value), check.code) << check.value;
        EXPECT_EQ(file.get(cursor, check.field), check.code ? before : check.value);
    }
    EXPECT_EQ(file.set(cursor, colour, "Rosso "), 0);
    EXPECT_EQ(file.get(cursor, colour), "Rosso") << "as formulas compare it";
    EXPECT_EQ(file.set(cursor, range, "11", {true, {{range.field, 503}}}), 0) << "accepted by the user";
    EXPECT_EQ(file.set(cursor, range, "12", {true, {{even.field, 503}}}), 503) << "of another field";
    EXPECT_EQ(file.set(cursor, date, "31/2/1999", {true, {{date.field, 500}}}), 500)
        << "there is no such day";
    EXPECT_EQ(file.set(cursor, even, "5", {false, {}}), 0);

    const CatalogKey needed = field("Obbligatorio", ValidNotEmpty);
    EXPECT_EQ(file.set(first, loose, "1"), 509);
    EXPECT_FALSE(isEdited(first));
    EXPECT_EQ(file.get(first, loose), "");
    EXPECT_EQ(file.set(first, needed, "sì"), 0);
}

TEST(Repetitions, AreWorkedOutOneByOne) {
    Solution file;
    const CatalogKey price = file.data("Prezzo", NumberType, 0, 3),
                     count = file.data("Numero", NumberType, 0, 3);
    const CatalogKey total =
        file.calculation("Importo", "Prezzo * Numero", NumberType, FieldDefinition::StoredCalculation, 3);
    const CatalogKey sum = file.calculation("Somma", "Somma (Importo)");
    const auto at = [](CatalogKey key, int repetition) {
        key.repetition = repetition;
        return key;
    };
    RecordCursor cursor = file.record({{price, "2"}, {count, "3"}, {at(price, 3), "5"}, {at(count, 3), "4"}});
    EXPECT_EQ(file.get(cursor, total), "6");
    EXPECT_EQ(file.get(cursor, at(total, 2)), "");
    EXPECT_EQ(file.get(cursor, at(total, 3)), "20");
    EXPECT_EQ(file.get(cursor, sum), "26");
    EXPECT_EQ(file.set(cursor, at(count, 3), ""), 0);
    EXPECT_EQ(file.get(cursor, at(total, 3)), "0");
    EXPECT_EQ(file.get(cursor, sum), "6");
}

// The last value gives the second repetition a result, too, or takes it away.
TEST(Repetitions, FollowThoseThatChangeAlong) {
    Solution file;
    const CatalogKey price = file.data("Prezzo", NumberType, 0, 3),
                     more = file.data("Altro", NumberType, 0, 3);
    constexpr auto Stored = FieldDefinition::StoredCalculation;
    file.calculation("Minimo", "Se (Vuoto (Prezzo); 1; Prezzo)", NumberType, Stored, 3);
    const CatalogKey sum = file.calculation("Insieme", "Minimo + Altro", NumberType, Stored, 3);
    const CatalogKey drawn = file.calculation("Sorte", "Minimo + NumeroCasuale", NumberType, Stored, 3);
    const auto at = [](const CatalogKey &field, int repetition) {
        return CatalogKey{{}, field.field, repetition};
    };
    RecordCursor cursor = file.record({{price, "1"}, {at(more, 2), "10"}});
    const Text chance = file.get(cursor, drawn);
    EXPECT_EQ(file.set(cursor, at(price, 3), "5"), 0);
    EXPECT_EQ(file.get(cursor, at(sum, 2)), "11");
    EXPECT_EQ(file.get(cursor, drawn), chance);
    EXPECT_EQ(file.set(cursor, at(price, 3), ""), 0);
    EXPECT_EQ(file.get(cursor, at(sum, 2)), "10");
}

TEST(Summaries, CoverWhatIsShown) {
    Solution file;
    const CatalogKey amount = file.data("Importo", NumberType), weight = file.data("Peso", NumberType);
    const struct {
        int kind, option;
        const char *first, *second; // for the first and the third record
    } cases[] = {
        {1, 0, "10", "10"},
        {1, 1, "1", "6"},
        {2, 0, "2,5", "2,5"},
        {2, 1, "2,88888888888889", "2,88888888888889"},
        {3, 0, "4", "4"},
        {3, 1, "1", "3"},
        {4, 0, "1", "1"},
        {5, 0, "4", "4"},
        {6, 1, "1,11803398874989", "1,11803398874989"},
        {7, 0, ",1", ",3"},
    };
    std::vector<CatalogKey> summaries;
    for (const auto &check : cases) {
        const std::string name = "S" + std::to_string(summaries.size());
        summaries.push_back(file.summary(name.c_str(), check.kind, amount, check.option,
                                         check.kind == 2 ? weight : CatalogKey()));
    }
    std::vector<Bytes> records;
    for (const char *value : {"1", "2", "3", "4", ""}) {
        RecordCursor cursor = file.record({{amount, value}, {weight, Text(value) == "4" ? "10" : "2"}});
        records.push_back(cursor.record());
    }
    RecordCursor cursor(*file, AllRecords);
    for (size_t at = 0; at < summaries.size(); ++at) {
        cursor.goTo(1);
        EXPECT_EQ(file.get(cursor, summaries[at]), cases[at].first) << at;
        cursor.goTo(3);
        EXPECT_EQ(file.get(cursor, summaries[at]), cases[at].second) << at;
    }
    {
        Action action;
        must(showFoundSet(*file, {records[3], records[0]}));
        must(action.commit());
    }
    EXPECT_EQ(file.get(cursor, summaries[0]), "5");
    cursor = RecordCursor(*file, shownList(*file));
    cursor.goTo(1);
    EXPECT_EQ(file.set(cursor, amount, "7"), 0);
    EXPECT_EQ(file.get(cursor, summaries[0]), "11");
}

TEST(Validation, TakesTheValuesOfAnotherField) {
    Solution file;
    const CatalogKey known = file.data("Colore");
    FieldEntry entry = Solution::entry("Scelti", FieldDefinition::Data, TextType);
    entry.definition.validation = ValidInList;
    {
        Action action;
        ValueList list;
        list.name = "Colori";
        list.field = known;
        entry.validation.valueList = must(addValueList(*file, list));
        must(action.commit());
    }
    const CatalogKey chosen = file.add(entry);
    RecordCursor cursor = file.record({{known, "rosso"}});
    file.record({{known, "blu\rverde"}});
    EXPECT_EQ(file.set(cursor, chosen, "Verde\rrosso"), 0);
    EXPECT_EQ(file.set(cursor, chosen, "rosso\rnero"), 506);
    EXPECT_EQ(file.set(cursor, chosen, "Verde "), 0);
    EXPECT_EQ(file.get(cursor, chosen), "Verde");
}

TEST(Status, KnowsTheRecordThatAFormulaIsFor) {
    Solution file;
    const CatalogKey name = file.data("Nome");
    for (const char *text : {"a", "b", "c"})
        file.record({{name, text}});
    RecordCursor cursor(*file, AllRecords);
    cursor.goTo(2);
    const auto status = [&](int selector) {
        // A number constant and the function: selectors have names only in typed formulas.
        const Bytes code = Bytes("\x09") + char(selector) + char(87);
        return must(workOut(cursor, code)).text.text;
    };
    EXPECT_EQ(status(20), "3");
    EXPECT_EQ(status(21), "2");
    EXPECT_EQ(status(36), "2");
    EXPECT_EQ(status(5), "Prova");
    Action action;
    must(addGroup(*file, "Vendite"));
    must(addGroup(*file, "Personale"));
    EXPECT_EQ(status(33), "Vendite\rPersonale") << "all, for who has full access";
}
