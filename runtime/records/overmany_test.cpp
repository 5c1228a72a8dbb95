// What goes over many records at once follows from what these hold: not from the order of the work, nor from
// what a find before it has left.
#include "runtime/records/finding.h"
#include "runtime/records/sorting.h"
#include "runtime/records/test_solution.h"

#include <gtest/gtest.h>

using namespace records;

namespace {

using Kind = SummaryOptions::Kind;

struct Amounts : Solution {
    Answers answers;
    CatalogKey amount = data("N", NumberType), result = data("Esito", NumberType);
    CatalogKey total = summary("Sm", Kind::Total, amount), most = summary("Max", Kind::Maximum, amount);
    CatalogKey mean = summary("Media", Kind::Average, amount);
    CatalogKey running = summary("Finora", Kind::Total, amount, 1);
    CatalogKey share = unstored("Quota", "N / Sm");
    CatalogKey place = unstored("Posto", "Stato (NumeroRecord)");
    CatalogKey places = summary("Posti", Kind::Total, place);
    CatalogKey placesSoFar = summary("PostiFinora", Kind::Total, place, 1);

    Amounts() {
        for (const char *each : {"1", "100", "2", "3", "200", "4"})
            record({{amount, each}});
    }
    // Of the six records four, the largest first.
    void showSome() {
        std::vector<Bytes> some = recordsOf(*document, AllRecords);
        some.erase(some.begin() + 4);
        some.erase(some.begin() + 1);
        Action action;
        must(showFoundSet(*document, some));
        must(action.commit());
        must(sortRecords(*document, {{amount, SortField::Down, {}, false, {}}}));
    }
    std::string shown(const CatalogKey &field) {
        std::string all;
        RecordCursor cursor(*document, shownList(*document));
        for (bool more = cursor.goTo(1); more; more = cursor.step(1))
            all += (all.empty() ? "" : " ") + get(cursor, field);
        return all;
    }
};

TEST(OverMany, FieldsAreReplacedInTheOrderOfTheListByWhatStoodInIt) {
    static const struct {
        const char *formula, *sorted, *unsorted;
    } cases[] = {
        {"Stato (NumeroRecord)", "1 2 3 4", "1 2 3 4"},
        {"Stato (NumeroRecord) + 0 * N", "1 2 3 4", "1 2 3 4"},
        {"Stato (NumeroRecord) + 0 * Sm", "1 2 3 4", "1 2 3 4"}, // with what other records hold
        {"Posto * 10", "10 20 30 40", "10 20 30 40"},
        {"N / Sm * 100", "40 30 20 10", "10 20 30 40"},
        {"N / Riepilogo (Sm; Sm) * 100", "40 30 20 10", "10 20 30 40"},
        {"Quota * 100", "40 30 20 10", "10 20 30 40"},
        {"Max + 1", "5 6 7 8", "5 6 7 8"}, // it reads no amount: each goes on from the one before
    };
    for (const auto &[formula, sorted, unsorted] : cases)
        for (const bool sorts : {true, false}) {
            Amounts file;
            file.showSome();
            if (!sorts) must(unsortRecords(*file));
            const auto progress = questions().progress(0, 0, true);
            int changed = 0;
            must(replaceValues(*file, shownList(*file), file.amount, {{}, file.compiled(formula).code},
                               *progress, changed));
            EXPECT_EQ(changed, 4);
            EXPECT_EQ(file.shown(file.amount), sorts ? sorted : unsorted) << formula;
        }
}

TEST(OverMany, SumsOfPlacesFollowTheList) {
    Amounts file;
    EXPECT_EQ(file.shown(file.places), "21 21 21 21 21 21");
    file.showSome();
    EXPECT_EQ(file.shown(file.place), "1 2 3 4");
    EXPECT_EQ(file.shown(file.places), "10 10 10 10");
    EXPECT_EQ(file.shown(file.placesSoFar), "1 3 6 10");
    RecordCursor first(*file, FoundSetList);
    first.goTo(1);
    Action action;
    must(omitRecords(first, 1));
    must(action.commit());
    EXPECT_EQ(file.shown(file.places), "6 6 6");
}

TEST(OverMany, AFindAnswersTheSameBehindAnother) {
    static const struct {
        const char *formula, *wanted; // those that give 1
    } cases[] = {
        {"N > Media", "100 200"},    {"N > Riepilogo (Media; Media)", "100 200"},
        {"N * 2 > Max", "200"},      {"Quota * Stato (ConteggioTrovati) > 1", "100 200"},
        {"Finora > 105", "3 200 4"}, // 1, 101, 103, 106, 306, 310
    };
    for (const auto &[formula, wanted] : cases) {
        Amounts file;
        const CatalogKey asked = file.unstored("Chiesto", formula);
        for (const bool some : {false, true}) {
            if (some) file.showSome();
            const std::vector<Bytes> found = must(findRecords(*file, {{{{asked, "1"}}}}));
            std::string all;
            for (const Bytes &record : found) {
                RecordCursor cursor(*file, AllRecords);
                cursor.place(record);
                all += (all.empty() ? "" : " ") + file.get(cursor, file.amount);
            }
            EXPECT_EQ(all, wanted) << formula << (some ? ", behind another find" : "");
        }
    }
}

// An empty repetition is none; a field that does not repeat has a value, be it empty.
TEST(OverMany, WeightsCountForRepetitionsThatAreFilled) {
    Solution file;
    const CatalogKey several = file.data("Voti", NumberType, 0, 3), one = file.data("Voto", NumberType),
                     weight = file.data("Peso", NumberType);
    const CatalogKey ofSeveral = file.summary("A", Kind::Average, several, 1, weight),
                     ofOne = file.summary("B", Kind::Average, one, 1, weight);
    const auto repeated = [&](int at) { return CatalogKey{{}, several.field, at}; };
    file.record({{several, "10"}, {repeated(3), "40"}, {one, "30"}, {weight, "2"}});
    file.record({{repeated(2), "30"}, {weight, "4"}});
    const RecordCursor last = file.record({{weight, ""}, {several, "7"}, {one, "7"}});
    EXPECT_EQ(file.get(last, ofSeveral), "27,5"); // (20 + 80 + 120) / 8
    EXPECT_EQ(file.get(last, ofOne), "10");       // 60 / 6
}

} // namespace
