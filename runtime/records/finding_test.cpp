#include "runtime/records/finding.h"

#include "runtime/records/indexlist.h"
#include "runtime/records/matches.h"
#include "runtime/records/sorting.h"
#include "runtime/records/test_solution.h"

#include <gtest/gtest.h>

#include <QString>
#include <csignal>

using namespace records;

namespace {

Text internal(const char *text) {
    return toText(QString::fromUtf8(text));
}

// Records are named by one letter each; answers are these letters, or the failure's number.
struct Finding : ::testing::Test, Solution {
    Answers answers;
    CatalogKey name = data("Sigla"), text = data("Testo", TextType, 0, 3),
               number = data("Numero", NumberType), date = data("Data", DateType),
               time = data("Ora", TimeType);
    CatalogKey twice = unstored("Doppio", "Numero * 2");

    std::string letters(const std::vector<Bytes> &records) {
        std::string all;
        RecordCursor cursor(*document, AllRecords);
        for (const Bytes &record : records) {
            cursor.place(record);
            all += get(cursor, name);
        }
        return all;
    }
    std::string find(const std::vector<Request> &requests) {
        const auto found = findRecords(*document, requests);
        return found ? letters(*found) : std::to_string(found.failure().code);
    }
    std::string find(const CatalogKey &field, const char *criterion) {
        return find({{{{field, internal(criterion)}}}});
    }
};

TEST_F(Finding, UnderstandsWhatPeopleType) {
    const auto add = [&](const char *letter, const char *words, const char *amount, const char *day,
                         const char *hour) {
        record({{name, letter}, {text, internal(words)}, {number, amount}, {date, day}, {time, hour}});
    };
    add("a", "Mario Rossi", "100", "31/12/2023", "9:30");
    add("b", "Anna Rossini", "-5,5", "1/1/2024", "12:00");
    add("c", "Hôtel “San Marco”, Forlì", "1000", "29/2/2024", "23:59:59");
    add("d", "mario@rossi.it\nseconda riga", "100", "1/3/2024", "");
    add("e", "ROSSI", "7", "1/1/2025", "0:00");
    add("f", "", "", "", "");
    add("g", "San Giorgio di Marco", "0", "", "10:00");
    RecordCursor last(*document, AllRecords);
    last.goTo(7);
    {
        Action action;
        must(setValue(last, number, value("circa un metro"), {false, {}}));
        must(setValue(last, {{}, text.field, 3}, value("terza")));
        must(action.commit());
    }
    const struct {
        const CatalogKey &field;
        const char *criterion, *found;
    } cases[] = {
        {text, "ros", "abde"},
        {text, "ROS mar", "ad"},
        {text, "=rossi", "ade"},
        {text, "==rossi", "e"},
        {text, "==mario rossi", "a"},
        {text, "==seconda riga", "d"},
        {text, "forli", "c"},
        {text, "\"san marco\"", "c"},
        {text, "san marco", "cg"},
        {text, "\"an\"", "b"},
        {text, "r@ssi", "abde"},
        {text, "=r*i", "abde"},
        {text, "*ini", "b"},
        {text, "*\"ini\"", "b"},
        {text, "==*marco*", "cg"},
        {text, "\"mario@\"", "d"},
        {text, "terza", "g"},
        {text, "=", "f"},
        {text, "*", "abcdeg"},
        {text, "=riga", "d"},
        {text, "a...m", "abcd"},
        {text, ">m", "deg"},
        {text, "<=m", "abcd"},
        {text, "!", ""},
        {text, "nessuno", ""},
        {text, "...", ""},
        {number, "100", "ad"},
        {number, "=100", "ad"},
        {number, ">100", "c"},
        {number, ">=100", "acd"},
        {number, "<7", "b"},
        {number, "-10...7", "be"},
        {number, "100...", "acd"},
        {number, "!", "ad"},
        {number, "?", "g"},
        {number, "=", "f"},
        {number, "1.000,0", "c"},
        {number, "niente", ""},
        {number, ">5 <50", "502"},
        {number, "1...5...100", "502"},
        {date, "2024", "bcd"},
        {date, "2/2024", "c"},
        {date, "29/2/2024", "c"},
        {date, "<=2024", "abcd"},
        {date, ">2024", "e"},
        {date, "2023...1/1/2024", "ab"},
        {date, "31/2/2024", "500"},
        {date, "//", ""},
        {date, "<//", "abcde"},
        {date, "//domani", "508"},
        {date, "...// domani", "abcde"},
        {time, "9:30", "a"},
        {time, ">=12:00", "bc"},
        {time, "9:30...12:00", "abg"},
        {time, "25:99", "501"},
        {twice, ">150", "acd"},
        {twice, "!", "400"},
        {twice, "=14", "e"},
        {name, "  ", "400"},
    };
    for (const auto &[field, criterion, found] : cases)
        EXPECT_EQ(find(field, criterion), found) << criterion;
}

TEST_F(Finding, TextsAreFoundAsTheyStand) {
    const char *const texts[] = {"Rossi & Figli",
                                 "Bianchi - Verdi",
                                 "Fiera (Bologna)",
                                 "S.p.A. +39 051/1234",
                                 "l'arte: 50% in più",
                                 "«Da Gino» #7",
                                 "Bar \"Sport\", (“da Gina”)",
                                 "> 65 anni",
                                 "< 65 anni",
                                 ">= dell'anno"};
    Text letter = "a";
    for (const char *each : texts) {
        record({{name, letter}, {text, internal(each)}, {{{}, text.field, 2}, "altro"}});
        ++letter[0];
    }
    const auto omitted = [&](const char *each) { return find({{{{text, internal(each)}}, true}}); };
    const auto check = [&](const char *how) {
        for (size_t at = 0; at < std::size(texts); ++at) {
            const std::string own(1, char('a' + at));
            EXPECT_EQ(find(text, texts[at]), own) << texts[at] << how;
            EXPECT_EQ(omitted(texts[at]).find(own), std::string::npos) << texts[at] << how;
            EXPECT_EQ(omitted(texts[at]).size(), std::size(texts) - 1) << texts[at] << how;
        }
        EXPECT_EQ(find(text, "(bol"), "c") << how;
        EXPECT_EQ(find(text, "&"), "a") << how;
        for (const char *each : {"l’arte", "=L‘Arte", "==l’arte: 50% in più"})
            EXPECT_EQ(find(text, each), "e") << each << how;
        EXPECT_EQ(find(text, "(Rossi)"), "") << how;
    };
    check(", by its index");
    FieldEntry plain = must(readField(*document, text.field)); // values that are read one by one
    plain.definition.indexFlags = 2;
    change(text, plain);
    check(", without one");
}

TEST(Criteria, KeepTheirSignsInOtherFormats) {
    IntlFormats italian = SystemFormats(), american = italian;
    american.dateOrder = MonthDayYear;
    american.decimalSeparator = '.';
    american.thousandsSeparator = ',';
    const struct {
        DataType type;
        const char *typed, *there;
    } cases[] = {
        {DateType, ">=31/12/2020", ">=12/31/2020"},
        {DateType, "1/2/2020...//", "02/01/2020...//"},
        {DateType, "!", "!"},
        {NumberType, "1,5...1.000,5", "1.5...1,000.5"},
        {TimeType, "<12:30", "<12:30"},
        {TextType, "=1,5", "=1,5"},
    };
    for (const auto &[type, typed, there] : cases)
        EXPECT_EQ(criterionInFormats(type, italian, american, typed), there);
}

TEST_F(Finding, RequestsAddAndOmit) {
    for (const char *letter : {"a", "b", "c", "d", "e", "f"})
        record({{name, letter}, {number, std::to_string(letter[0] % 3)}});
    const auto wish = [&](const char *letter) { return Request::Wish{name, letter}; };
    EXPECT_EQ(find({{{wish("a")}}, {{wish("c")}}}), "ac");
    EXPECT_EQ(find({{{wish("a")}}, {{wish("c")}}, {{wish("a")}, true}}), "c");
    EXPECT_EQ(find({{{wish("b")}, true}}), "acdef") << "the first one takes from all";
    EXPECT_EQ(find({{{wish("a"), {number, "9"}, wish("a")}}}), "") << "all wishes of a request must hold";
    EXPECT_EQ(find({{{{twice, "2"}, {name, "b...f"}}}}), "d") << "in whatever order they are looked for";
    EXPECT_EQ(find({{{{name, "x"}, {twice, "!"}}}}), "") << "where nothing is left, nothing is refused";
    EXPECT_EQ(find({{{{name, "a"}, {twice, "!"}}}}), "400");
    EXPECT_EQ(find({{{}, true}}), "400");
    EXPECT_EQ(find({{{}, false}, {{wish("d")}}}), "d");

    Action action;
    const std::vector<Request> asked{{{wish("a"), {number, ">0"}}, false}, {{wish("b")}, true}};
    must(writeRequests(*document, asked));
    must(action.commit());
    const std::vector<Request> kept = requestsOf(*document);
    ASSERT_EQ(kept.size(), 2u);
    EXPECT_EQ(kept[0].wishes.size(), 2u);
    EXPECT_FALSE(kept[0].omits);
    EXPECT_TRUE(kept[1].omits);
    EXPECT_EQ(kept[1].wishes[0].criterion, "b");
}

TEST_F(Finding, ThroughRelationships) {
    const CatalogKey parent = data("Padre");
    const Bytes children = relate("Figli", name, parent);
    for (const char *letter : {"a", "b", "c", "d"}) {
        const RecordCursor made = record({{name, letter},
                                          {parent, letter[0] == 'a'   ? ""
                                                   : letter[0] == 'd' ? "b"
                                                                      : "a"}});
        EXPECT_EQ(get(made, name), letter);
    }
    // b and c are children of a, d is one of b.
    EXPECT_EQ(find({children, name.field}, "c"), "a");
    EXPECT_EQ(find({children, name.field}, "*"), "ab");
    EXPECT_EQ(find({children, name.field}, "=d"), "b");
}

TEST_F(Finding, ThroughRelationshipsToManyRecords) {
    const Bytes same = relate("Omonimi", text, text);
    const SortOrder byRelated{{{same, number.field}, SortField::Up, {}, false, {}}};
    for (int at = 0; at < 300; ++at)
        record({{name, at / 2 % 3 ? "x" : "a"},
                {text, std::to_string(at / 2)},
                {number, std::to_string(at % 7)}});
    const auto slowly = [&](const auto &wanted) {
        std::vector<Bytes> found;
        RecordCursor cursor(*document, AllRecords);
        for (bool more = cursor.goTo(1); more; more = cursor.step(1))
            if (wanted(cursor)) found.push_back(cursor.record());
        return found;
    };
    EXPECT_EQ(must(findRecords(*document, {{{{{same, name.field}, "x"}}}})),
              slowly([&](const RecordCursor &cursor) {
                  return get(must(RecordCursor::related(cursor, same)), name) == "x";
              }));
    // Sorted by what the first related record has.
    Text last;
    for (const Bytes &one : must(sorted(*document, recordsOf(*document, AllRecords), byRelated))) {
        RecordCursor cursor(*document, AllRecords);
        cursor.place(one);
        const Text now = get(cursor, {same, number.field});
        EXPECT_LE(last, now);
        last = now;
    }
}

// A record is found by what it shows of its related ones, whatever the keys are.
TEST_F(Finding, ThroughKeysThatDoNotLeadBack) {
    const CatalogKey code = data("Codice"), kind = data("Tipo"),
                     unstored = calculation("Copia", "Testo", TextType, FieldDefinition::Calculation);
    const CatalogKey third{{}, text.field, 3};
    record({{name, "v"}, {kind, "Vite"}, {number, "7"}, {text, "007"}, {third, "8"}});
    record({{name, "a"}, {code, "007"}});
    record({{name, "b"}, {code, "x\r7"}});
    record({{name, "c"}, {code, "8"}});
    record({{name, "d"}, {number, "8"}});
    const struct {
        const char *keys;
        CatalogKey own, related;
        const char *found;
    } cases[] = {
        {"text to number", code, number, "ab"},
        {"text to repetitions", code, text, "ac"},
        {"number to repetitions of texts", number, text, "d"},
        {"text to what is not stored", code, unstored, ""},
    };
    for (const auto &each : cases)
        EXPECT_EQ(find({relate(each.keys, each.own, each.related), kind.field}, "Vite"), each.found)
            << each.keys;
}

// Paths and titles: an index knows no more than their beginning.
TEST_F(Finding, TextsThatBeginAlikeAreOthers) {
    const Text start(120, 'x');
    const CatalogKey path = data("Percorso");
    const Bytes same = relate("Uguali", path, path, Relationship::DeletesRelated);
    constexpr int Many = 300; // enough to go through all of them at once
    for (int at = 0; at < Many; ++at)
        record({{name, at % 3 ? "a" : "b"}, {path, start + std::to_string(at / 2)}});
    RecordCursor first(*document, AllRecords);
    ASSERT_TRUE(first.goTo(1));
    EXPECT_EQ(must(RecordCursor::related(first, same)).count(), 2);
    EXPECT_EQ(find({same, name.field}, "b").size(), 200u) << "the pairs with a b, not all";
    EXPECT_EQ(find(path, "!").size(), size_t(Many));
    Text last;
    const SortOrder byRelated{{{same, name.field}, SortField::Up, {}, false, {}}};
    for (const Bytes &one : must(sorted(*document, recordsOf(*document, AllRecords), byRelated))) {
        RecordCursor cursor(*document, AllRecords);
        cursor.place(one);
        EXPECT_LE(last, get(cursor, {same, name.field}));
        last = get(cursor, {same, name.field});
    }
    {
        Action action;
        must(deleteRecord(first));
        must(action.commit());
    }
    EXPECT_EQ(recordsOf(*document, AllRecords).size(), size_t(Many - 2)) << "with the one that is equal";
    EXPECT_EQ(set(first, path, start + "un altro"), 0);
    EXPECT_EQ(find(path, "!").size(), size_t(Many - 4)) << "neither of the last pair any more";
}

TEST_F(Finding, TextsThatLookTheSameAreTheSame) {
    const CatalogKey client = data("Cliente");
    const Bytes same = relate("Uguali", client, client);
    record({{name, "a"}, {client, internal("D’Amico ")}});
    record({{name, "b"}, {client, "D'Amico"}});
    record({{name, "c"}, {client, "D'Amico Luca"}});
    record({{name, "d"}, {client, " "}});
    RecordCursor cursor(*document, AllRecords);
    for (const int related : {2, 2, 1, 0}) {
        ASSERT_TRUE(cursor.step(1));
        EXPECT_EQ(RecordCursor::related(cursor, same).valueOr({}).count(), related) << get(cursor, client);
    }
    for (const char *each : {"==d'amico", "==D’AMICO", "==\"D'Amico \"", "==d@amico"})
        EXPECT_EQ(find(client, each), "ab") << each;
    EXPECT_EQ(find(client, "!"), "ab");
    EXPECT_EQ(find(client, "="), "d") << "nobody sees anything there";
    const std::vector<IndexedText> listed = must(indexedTexts(*document, client.field, false));
    ASSERT_EQ(listed.size(), 2u);
    EXPECT_EQ(textOf(*document, client.field, listed[0]), internal("D’Amico")) << "without its blank";
}

// It knows nothing of the indexes that this one has made.
TEST_F(Finding, WhatAFormerVersionHasChangedIsFound) {
    const Bytes one = record({{name, "a"}, {text, "Rossi"}}).record();
    EXPECT_EQ(find(text, "=rossi"), "a");
    const std::string path = document->path();
    must(closeDocument(*document));
    {
        constexpr size_t AllOpenings = 30;
        FileSlot file;
        FileInfoRecord use;
        ASSERT_TRUE(DBOpenFile(file, path, false) && DBGetRecord(file, at::Use, use));
        ++use.values[AllOpenings];
        ASSERT_TRUE(DBPutRecord(file, at::Use, use));
        must(writeValue(file, at::Records + one + text.field, {TextType, {"Verdi", {}, {}}}));
    }
    enum { ReadOnly, TakenBack, Written };
    for (const int way : {ReadOnly, TakenBack, Written, ReadOnly}) {
        {
            Action action;
            document = must(openDocument(path, {.readOnly = way == ReadOnly}));
            if (way != TakenBack) must(action.commit()); // else the step that needed the file has failed
        }
        id = document->id();
        EXPECT_EQ(find(text, "=verdi"), "a") << way;
        EXPECT_EQ(find(text, "=rossi"), "") << way;
        must(closeDocument(*document));
    }
}

TEST_F(Finding, IndexesFollowEveryEdit) {
    RecordCursor one = record({{name, "a"}, {text, "Rossi"}});
    EXPECT_EQ(find(text, "=rossi"), "a"); // makes the index
    EXPECT_EQ(set(one, text, "Rossi Anna"), 0);
    EXPECT_EQ(find(text, "==rossi"), "") << "now only a word";
    EXPECT_EQ(find(text, "=rossi"), "a");
    EXPECT_EQ(set(one, text, ""), 0);
    EXPECT_EQ(find(text, "rossi"), "");
    EXPECT_EQ(find(text, "="), "a");
    const RecordCursor two = record({{name, "b"}});
    EXPECT_EQ(find(text, "="), "ab") << "new records have no value";
    Action action;
    RecordCursor copy = two;
    must(duplicateRecord(copy));
    must(setValue(copy, text, value("Verdi")));
    must(endEdit(copy));
    must(deleteRecord(one));
    must(action.commit());
    EXPECT_EQ(find(text, "="), "b");
    EXPECT_EQ(find(text, "verdi"), "b") << "the copy has the same letter";
}

TEST_F(Finding, StoppedIndexIsMadeAnew) {
    for (const char *letter : {"a", "b", "c"})
        record({{name, letter}, {text, letter}});
    answers.stopAt = 2;
    EXPECT_EQ(find(text, "b"), "1");
    answers.stopAt = -1;
    EXPECT_EQ(find(text, "b"), "b");
}

// Ends the program in the middle of long work.
struct Killing : Answers {
    struct Blow : Progress {
        bool step(int64_t done) override { return done < 40 || raise(SIGKILL); }
    };
    std::unique_ptr<Progress> progress(int, int64_t, bool) override { return std::make_unique<Blow>(); }
};

TEST_F(Finding, ProgramKilledWhileAnIndexIsMade) {
    for (int at = 0; at < 60; ++at)
        record({{name, "a"}, {text, at % 2 ? "pari" : "dispari"}});
    const std::string file = document->path();
    must(closeDocument(*document));
    EXPECT_EXIT(
        {
            const Killing killing;
            document = must(openDocument(file));
            find(text, "=pari");
        },
        ::testing::KilledBySignal(SIGKILL), "");
    document = must(openDocument(file));
    id = document->id();
    EXPECT_EQ(find(text, "=pari").size(), 30u);
    EXPECT_EQ(find(text, "="), "");
}

TEST_F(Finding, ListsValuesAndWords) {
    record({{text, internal("Mario Rossi\nsolo")}, {number, "12"}});
    record({{text, "rossi"}, {number, "no"}});
    record({{text, "Anna"}, {number, "7"}});
    const auto list = [&](const CatalogKey &field, bool words) {
        std::string all;
        for (const IndexedText &one : must(indexedTexts(*document, field.field, words)))
            all += textOf(*document, field.field, one) + "|";
        return all;
    };
    EXPECT_EQ(list(text, false), "Anna|Mario Rossi|rossi|solo|");
    EXPECT_EQ(list(text, true), "Anna|Mario|Rossi|solo|");
    EXPECT_EQ(list(number, false), "7|12|");
    EXPECT_EQ(indexedTexts(*document, twice.field, false).failure().code, 3153);
    FieldDefinition definition;
    ASSERT_TRUE(GetFieldDefinition(*document, text.field, definition));
    EXPECT_TRUE(definition.indexFlags & 1) << "known at once, not only when the file is opened again";
}

struct Sorting : Finding {
    std::string sort(const SortOrder &order) {
        const Failure failure = sortRecords(*document, order);
        return failure ? std::to_string(failure.code) : letters(recordsOf(*document, shownList(*document)));
    }
};

TEST_F(Sorting, OrdersByFieldsListsAndDownwards) {
    const char *const rows[][3] = {{"a", "rossi", "10"},   {"b", "Ross", "9"},  {"c", "Róssi", "-1"},
                                   {"d", "", "9"},         {"e", "Rossi", "2"}, {"f", "Älteste", ""},
                                   {"g", "De Luca", "100"}};
    for (const auto &row : rows)
        record({{name, row[0]}, {text, internal(row[1])}, {number, row[2]}});
    ValueList list;
    list.name = "Ordine";
    list.values = "Rossi\rDe Luca";
    const auto added = [&](const ValueList &made) {
        Action action;
        const Bytes key = must(addValueList(*document, made));
        must(action.commit());
        return key;
    };
    const Bytes key = added(list);
    ValueList byNumber; // texts of the records, in the order of their numbers
    byNumber.name = "Numeri";
    byNumber.field = text;
    byNumber.second = number;
    using enum SortField::Order;
    EXPECT_EQ(sort({{text, Up, {}, false, {}}}), "dfgbaec")
        << "case does not count, records keep their order";
    EXPECT_EQ(sort({{text, Down, {}, false, {}}}), "caebgfd");
    EXPECT_EQ(sort({{text, Up, {}, false, {}}, {number, Up, {}, false, {}}}), "dfgbeac");
    EXPECT_EQ(sort({{number, Down, {}, false, {}}, {name, Down, {}, false, {}}}), "gadbecf");
    EXPECT_EQ(sort({{text, ByList, key, false, {}}}), "aegdfbc");
    EXPECT_EQ(sort({{text, ByList, added(byNumber), false, {}}}), "caebgdf");
    EXPECT_EQ(sort({{twice, Up, {}, false, {}}}).back(), 'g');
    EXPECT_EQ(sort({}), "404");
}

TEST_F(Sorting, ByARelatedRecordThatHasSeveralKeys) {
    Solution agents("Agenti.TB3");
    const CatalogKey agent = agents.data("Nome"), provinces = agents.data("Province"),
                     province = data("Provincia");
    agents.record({{agent, "Verdi"}, {provinces, "BO\rMO"}});
    agents.record({{agent, "Bianchi"}, {provinces, "RE"}});
    const Bytes through = relate("Agente", province, provinces, 0, agents.document);
    for (const auto &[letter, where] :
         {std::pair{"a", "BO"}, {"b", "MO"}, {"c", "RE"}, {"d", "BO"}, {"e", "MO"}})
        record({{name, letter}, {province, where}});
    EXPECT_EQ(sort({{{through, agent.field}, SortField::Up, {}, false, {}}}), "cabde");
    reopen();
    EXPECT_EQ(letters(recordsOf(*document, AllRecords)), "cabde");
}

TEST_F(Sorting, StaysWithTheFile) {
    for (const char *letter : {"b", "d", "a", "c"})
        record({{name, letter}, {number, letter[0] < 'c' ? "1" : "2"}});
    const SortOrder order{{number, SortField::Down, {}, false, {}}, {name, SortField::Up, {}, false, {}}};
    EXPECT_EQ(sort(order), "cdab");
    reopen();
    EXPECT_EQ(letters(recordsOf(*document, AllRecords)), "cdab") << "as the pages have it";
    EXPECT_EQ(sortOrder(*document), order);
    RecordCursor first(*document, AllRecords);
    first.goTo(1);
    EXPECT_EQ(set(first, text, "altro"), 0);
    EXPECT_EQ(sortState(*document), SortState::Sorted);
    EXPECT_EQ(set(first, number, "3"), 0);
    EXPECT_EQ(sortState(*document), SortState::Changed);
    must(sortRecords(*document, {{twice, SortField::Up, {}, false, {}}}));
    EXPECT_EQ(set(first, text, "un altro"), 0);
    EXPECT_EQ(sortState(*document), SortState::Sorted);
    EXPECT_EQ(set(first, number, "4"), 0);
    EXPECT_EQ(sortState(*document), SortState::Changed) << "what it is sorted by follows from it";
    EXPECT_EQ(set(first, number, "3"), 0);
    must(sortRecords(*document, order));
    record({{name, "e"}});
    EXPECT_EQ(letters(recordsOf(*document, AllRecords)), "cdabe");
    EXPECT_EQ(sortState(*document), SortState::Changed);
    reopen();
    EXPECT_EQ(sortState(*document), SortState::Changed) << "also when it is opened again";
    must(sortRecords(*document, order));
    reopen();
    EXPECT_EQ(sortState(*document), SortState::Sorted);
    must(unsortRecords(*document));
    EXPECT_EQ(letters(recordsOf(*document, AllRecords)), "bdace");
}

} // namespace
