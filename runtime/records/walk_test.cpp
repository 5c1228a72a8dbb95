#include "runtime/documents/questions.h"
#include "runtime/records/test_solution.h"
#include "runtime/records/walkvalues.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <random>

using namespace records;

namespace {

struct Sales : Solution {
    CatalogKey region = data("Regione"), town = data("Città"), amount = data("Importo", NumberType),
               total = summary("Totale", 1, amount), running = summary("Progressivo", 1, amount, 1),
               most = summary("Massimo", 5, amount), share = summary("Parte", 7, amount, 1, region);

    void sell(const std::vector<std::array<const char *, 3>> &sales) {
        for (const auto &[where, city, price] : sales)
            record({{region, where}, {town, city}, {amount, price}});
    }
    static SortField by(const CatalogKey &field) { return {field, SortField::Up, {}, false, {}}; }
    void sort() { must(sortRecords(*document, {by(region), by(town)})); }
    // "group amount" of each record.
    std::string walked(Walk walk) const {
        std::string all;
        while (walk.next())
            all += std::to_string(walk.group()) + " " + get(walk.cursor(), amount) + ", ";
        return all;
    }
    Text at(const Walk &walk, const CatalogKey &field, const CatalogKey &by = {}) const {
        return must(walk.summary(field, by)).text.text;
    }
};

} // namespace

TEST(Walk, KeepsItsOrderAndTellsItsGroups) {
    Sales file;
    file.sell(
        {{"Lazio", "Roma", "1"}, {"Lazio", "Latina", "2"}, {"Umbria", "Terni", "3"}, {"Lazio", "Roma", "4"}});
    EXPECT_EQ(file.walked(Walk(*file)), "0 1, 0 2, 0 3, 0 4, ") << "nothing is sorted";
    file.sort();
    Walk walk(*file);
    EXPECT_EQ(file.walked(walk), "1 2, 2 1, 0 4, 1 3, ");
    ASSERT_TRUE(walk.goTo(3));
    EXPECT_EQ(file.at(walk, file.running), "7");
    EXPECT_EQ(file.at(walk, file.total, file.town), "5");
    EXPECT_EQ(file.at(walk, file.total, file.region), "7");
    EXPECT_EQ(file.at(walk, file.total, file.amount), "") << "not sorted by it";
    EXPECT_EQ(file.at(walk, file.running, file.running), "10");
    EXPECT_EQ(walk.cursor().number(), 3);

    const Walk kept = walk;
    RecordCursor first(*file, AllRecords);
    first.goTo(1);
    {
        Action action;
        must(deleteRecord(first));
        must(action.commit());
    }
    must(unsortRecords(*file));
    EXPECT_TRUE(walk.goTo(2));
    EXPECT_EQ(walk.group(), 1) << "the record before it is gone";
    EXPECT_FALSE(walk.goTo(1));
    EXPECT_EQ(file.walked(kept), "1 3, ");
    file.reopen();
    EXPECT_FALSE(walk.next()) << "its file was closed";
}

TEST(Walk, GroupsHoldWhereTheFileOfAnotherSortFieldIsMissing) {
    Sales file;
    Solution others("Altri.TB3");
    const CatalogKey seller = others.data("Venditore");
    const Bytes through = file.relate("Altri", file.town, seller, 0, others.document);
    must(closeDocument(*others));
    std::filesystem::remove(others.path("Altri.TB3"));
    file.sell({{"Lazio", "a", "1"}, {"Umbria", "b", "2"}, {"Lazio", "c", "4"}});
    const Answers nobody;
    must(sortRecords(*file.document, {Sales::by({through, seller.field}), Sales::by(file.region)}));
    EXPECT_EQ(file.walked(Walk(*file)), "1 1, 0 4, 2 2, ");
    RecordCursor changed(*file, AllRecords);
    ASSERT_TRUE(changed.goTo(3));
    {
        Action action;
        must(beginEdit(changed));
        must(setValue(changed, file.region, file.value("Lazio")));
        must(endEdit(changed));
        must(action.commit());
    }
    EXPECT_EQ(file.walked(Walk(*file)), "1 1, 0 4, 0 2, ");
}

TEST(Walk, TextsThatLookTheSameAreOneGroup) {
    Sales file;
    file.sell(
        {{"400", "", "1"}, {"400 A", "", "2"}, {"400 ", "b", "4"}, {"400\r", "a", "8"}, {" ", "", "16"}});
    file.sell({{"", "", "32"}});
    file.sort();
    Walk walk(*file);
    EXPECT_EQ(file.walked(walk), "1 16, 0 32, 1 1, 2 8, 2 4, 1 2, ");
    ASSERT_TRUE(walk.goTo(3));
    EXPECT_EQ(file.at(walk, file.total, file.region), "13");
}

TEST(Walk, LongNamesThatDifferAtTheirEndAreTwoGroups) {
    Sales file;
    const Text tile(80, 't'), walnut = tile + " noce", beech = tile + " faggio";
    file.sell({{walnut.c_str(), "", "1"}, {beech.c_str(), "", "2"}, {walnut.c_str(), "", "4"}});
    file.sort();
    EXPECT_EQ(file.walked(Walk(*file)), "1 2, 1 1, 0 4, ");
}

// A person closes the dialog with another order than the window has: its groups are not those of the new
// fields.
TEST(Walk, GroupsAreThoseOfTheStoredOrder) {
    Sales file;
    file.sell({{"Lazio", "Roma", "1"}, {"Umbria", "Terni", "2"}, {"Lazio", "Latina", "3"}});
    const auto keep = [&](const SortOrder &order) {
        Action action;
        must(setSortOrder(*file, order));
        must(action.commit());
    };
    file.sort();
    keep({Sales::by(file.region)});
    EXPECT_EQ(file.walked(Walk(*file)), "1 3, 0 1, 1 2, ");
    keep({Sales::by(file.town)});
    EXPECT_EQ(file.walked(Walk(*file)), "0 1, 0 2, 0 3, ");
}

TEST(Walk, OrdersGroupsByASummary) {
    Sales file;
    file.sell({{"Lazio", "Roma", "1"},
               {"Lazio", "Latina", "2"},
               {"Lazio", "Roma", "4"},
               {"Lazio", "Rieti", "1"},
               {"Umbria", "Terni", "3"},
               {"Umbria", "Orte", "9"}});
    file.sort();
    const SortField down{file.total, SortField::Down, {}, true, {}},
        up{file.total, SortField::Up, {}, true, {}};
    const struct {
        WalkOptions options;
        const char *walked;
    } cases[] = {
        {{{}, down, 0}, "1 1, 0 4, 2 2, 2 1, 1 9, 2 3, "},
        {{{}, up, 2}, "1 1, 2 2, 2 1, 0 4, 1 3, 2 9, "},
        {{{}, down, 1}, "1 9, 2 3, 1 2, 2 1, 2 1, 0 4, "},
        {{{}, Sales::by(file.amount), 1}, "1 2, 2 1, 2 1, 0 4, 1 9, 2 3, "}, // no summary
    };
    for (const auto &each : cases)
        EXPECT_EQ(file.walked(Walk(*file, each.options)), each.walked);
    Walk walk(*file, cases[0].options);
    walk.goTo(3);
    EXPECT_EQ(file.at(walk, file.running), "7") << "in the order of the walk";
    EXPECT_EQ(walk.cursor().number(), 1) << "in that of the window";
}

// Whatever happens to single records, summaries are what summing up anew gives.
TEST(Summaries, FollowSingleRecords) {
    Sales file;
    const CatalogKey twice = file.unstored("Doppio", "Importo * 2"),
                     ofTwice = file.summary("Doppi", 1, twice),
                     count = file.summary("Conta", 3, file.amount, 1);
    std::mt19937 random(7);
    const auto number = [&] {
        return std::to_string(int(random() % 2000) - 1000) + "," + std::to_string(random() % 100);
    };
    const char *const towns[] = {"Roma", "Latina", "Terni", "Orte"};
    for (int at = 0; at < 20; ++at)
        file.sell({{towns[random() % 2], towns[random() % 4], number().c_str()}});
    const CatalogKey fields[] = {file.total, file.running, file.most, file.share, ofTwice, count};
    const auto shown = [&] {
        std::string all;
        RecordCursor cursor(*file, shownList(*file));
        for (bool more = cursor.goTo(1); more; more = cursor.step(3))
            for (const CatalogKey &field : fields)
                all += file.get(cursor, field) + " " +
                       must(getSummary(cursor, field, file.region)).text.text + ";";
        return all;
    };
    const auto change = [&](RecordCursor cursor, int kind) {
        Action action;
        if (kind == 0) {
            must(addRecord(cursor));
            must(endEdit(cursor));
        } else if (kind == 1) {
            if (cursor.count() > 3) must(deleteRecord(cursor));
        } else if (kind == 2) {
            must(duplicateRecord(cursor));
            must(random() % 2 ? endEdit(cursor) : revertEdit(cursor));
        } else if (kind == 3) {
            must(beginEdit(cursor));
            must(setValue(cursor, file.amount, file.value(number())));
            shown();
            must(revertEdit(cursor));
        } else if (kind == 4) {
            must(random() % 2 ? setSortState(*file, SortState::Unsorted) : showOmitted(*file));
        } else {
            must(setValue(cursor, file.amount, file.value(random() % 5 ? number() : "")));
        }
        if (random() % 4) must(action.commit()); // else it is taken back
    };
    for (int round = 0; round < 400; ++round) {
        RecordCursor cursor(*file, shownList(*file));
        cursor.goTo(1 + int(random() % cursor.count()));
        change(cursor, int(random() % 12));
        if (round % 25 == 0) file.sort();
        if (RecordCursor(*file, shownList(*file)).count() == 0) {
            Action action;
            must(showAllRecords(*file));
            must(action.commit());
        }
        const std::string followed = shown();
        Action action;
        action.note({Change::Items, file->id(), {}, {}}); // all is read anew
        must(action.commit());
        ASSERT_EQ(followed, shown()) << "in round " << round;
    }
}

// Each movement adds a hundredth of the balance before it.
TEST(Summaries, MayFollowFromTheRecordsBefore) {
    Solution file;
    const CatalogKey number = file.data("Numero", NumberType), before = file.data("Prima", NumberType),
                     amount = file.data("Importo", NumberType), moved = file.unstored("Mossa", "Importo"),
                     balance = file.summary("Saldo", 1, moved, 1), total = file.summary("Totale", 1, moved);
    file.relate("Precedente", before, number);
    const auto follows = [&](const char *formula) {
        FieldEntry entry = Solution::entry("Mossa", FieldDefinition::Calculation, NumberType);
        entry.formula = file.compiled(formula);
        file.change(moved, entry);
    };
    RecordCursor first = file.record({{number, "1"}, {amount, "100"}});
    for (int at = 2; at <= 4; ++at)
        file.record({{number, std::to_string(at)}, {before, std::to_string(at - 1)}, {amount, "100"}});
    const auto shown = [&](const CatalogKey &field) {
        std::string all;
        RecordCursor cursor(*file, shownList(*file));
        for (bool more = cursor.goTo(1); more; more = cursor.step(1))
            all += file.get(cursor, field) + " ";
        return all;
    };
    const auto sort = [&](SortField::Order way) { must(sortRecords(*file, {{number, way, {}, false, {}}})); };
    follows("Importo + Precedente::Saldo / 100");
    EXPECT_EQ(shown(balance), "100 201 303,01 406,0401 ");
    EXPECT_EQ(shown(total), "406,0401 406,0401 406,0401 406,0401 ");
    const Walk begun(*file); // it keeps sums of its own from now on
    EXPECT_EQ(file.set(first, amount, "200"), 0);
    EXPECT_EQ(shown(balance), "200 302 405,02 509,0702 ");
    Walk walk = begun;
    ASSERT_TRUE(walk.goTo(4));
    EXPECT_EQ(must(walk.summary(balance, {})).text.text, "509,0702");
    const std::string missing = "failure 2 failure 2 failure 2 failure 2 ";
    sort(SortField::Down); // each balance would follow from itself
    EXPECT_EQ(shown(balance), missing);
    sort(SortField::Up);
    EXPECT_EQ(shown(balance), "200 302 405,02 509,0702 ");
    follows("Importo / Totale");
    EXPECT_EQ(shown(total), missing);
}

// An index is made for it, and what is shown of that lets windows be painted.
TEST(Summaries, AreWholeThoughWindowsArePaintedMeanwhile) {
    struct Painter : Answers {
        std::function<void()> paint;
        std::unique_ptr<Progress> progress(int title, int64_t total, bool mayStop) override {
            if (const auto once = std::exchange(paint, {})) once();
            return Answers::progress(title, total, mayStop);
        }
    } painter;
    for (const int runs : {0, 1}) {
        Solution file;
        const CatalogKey number = file.data("Numero", NumberType), before = file.data("Prima", NumberType);
        const Bytes previous = file.relate("Precedente", before, number);
        const CatalogKey sum = file.summary("Somma", 1, {previous, number.field}, runs);
        RecordCursor last;
        for (int at = 1; at <= 4; ++at)
            last = file.record({{number, std::to_string(at)}, {before, std::to_string(at - 1)}});
        bool missed = false;
        painter.paint = [&] {
            const Quiet painting;
            file.get(last, sum);
            missed = painting.missed();
        };
        EXPECT_EQ(file.get(last, sum), "6");
        EXPECT_TRUE(missed);
    }
}

TEST(Summaries, OfRelatedFieldsFollowTheirRecords) {
    Solution file, rows("Righe.TB3");
    const CatalogKey number = file.data("Numero", NumberType), cost = file.data("Spese", NumberType),
                     invoice = rows.data("Fattura", NumberType), amount = rows.data("Importo", NumberType);
    rows.relate("Testata", invoice, number, 0, file.document);
    file.summary("Spese in tutto", 1, cost);
    const CatalogKey value = rows.unstored("Valore", "Importo + Testata::Spese in tutto"),
                     total = file.summary(
                         "Totale", 1, {file.relate("Righe", number, invoice, 0, rows.document), value.field});
    RecordCursor first = file.record({{number, "1"}, {cost, "1"}}),
                 row = rows.record({{invoice, "1"}, {amount, "10"}});
    EXPECT_EQ(file.get(first, total), "11");
    EXPECT_EQ(rows.set(row, amount, "20"), 0);
    EXPECT_EQ(file.get(first, total), "21");
    EXPECT_EQ(file.set(first, cost, "2"), 0);
    EXPECT_EQ(file.get(first, total), "22");
}

TEST(Walk, ValuesReadManyAtATimeAreThoseOfEachRecord) {
    Sales file;
    std::mt19937 random{5};
    const CatalogKey twice = file.calculation("Doppio", "Importo * 2"),
                     shown = file.unstored("Triplo", "Importo * 3"),
                     lines = file.data("Righe", TextType, 0, 2);
    for (int at = 0; at < 60; ++at)
        file.record({{file.region, std::to_string(random() % 5)},
                     {file.town, Text(random() % 3 * 150, 'x')}, // the long ones are stored in another way
                     {file.amount, at % 4 ? std::to_string(random() % 99) : ""},
                     {lines, "a"}});
    const std::vector<CatalogKey> fields{file.region, file.town,    file.amount,          twice,
                                         shown,       lines,        file.total,           file.most,
                                         file.share,  file.running, {{}, lines.field, 2}, file.amount,
                                         file.region}; // some people want a column twice
    manyRecords = 7;
    RecordCursor edited(*file, AllRecords);
    edited.goTo(20);
    Action action;
    must(beginEdit(edited));
    must(setValue(edited, file.amount, file.value("1000")));
    must(action.commit());
    for (const bool sorted : {false, true}) {
        if (sorted) file.sort();
        WalkValues values(*file, fields);
        for (Walk walk(*file); walk.next();)
            for (size_t at = 0; at < fields.size(); ++at)
                ASSERT_EQ(must(values.get(walk, at)).text.text, file.get(walk.cursor(), fields[at]))
                    << at << " " << walk.position();
    }
    manyRecords = 20'000;
}
