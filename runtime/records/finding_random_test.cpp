// Random records against answers worked out in another way: every criterion by reading all values, every
// order by the collator. RECORDS=100000 for the full number.
#include "runtime/records/finding.h"
#include "runtime/records/sorting.h"
#include "runtime/records/test_solution.h"

#include <gtest/gtest.h>

#include <QCollator>
#include <QRegularExpression>
#include <QStringList>
#include <numeric>
#include <random>

using namespace records;

namespace {

struct Person {
    QString name;
    std::optional<double> amount;
    int day = 0; // 0: no date
};

QString folded(QString text) {
    text = text.toLower().normalized(QString::NormalizationForm_D);
    return text.removeIf([](QChar c) { return c.isMark(); });
}

struct People : Solution {
    Answers answers;
    CatalogKey name = data("Nome"), amount = data("Importo", NumberType), day = data("Data", DateType);
    // The same values where no index can be.
    CatalogKey nameAgain = calculation("Nome2", "Nome", TextType, FieldDefinition::Calculation);
    CatalogKey amountAgain = unstored("Importo2", "Importo");
    std::vector<Person> people;
    std::vector<Bytes> keys;
    std::mt19937 random{7};

    explicit People(int count) {
        const QStringList parts{"rossi", "Rossi", "Ròssini", "De Luca", "D'Angelo", "Perché", "perch",
                                "ba",    "Bà",    "San",     "Marco",   "x1",       "12"};
        for (int at = 0; at < count;) {
            Action action;
            for (const int end = std::min(count, at + 1000); at < end; ++at)
                add(parts);
            must(action.commit());
        }
        keys = recordsOf(*document, AllRecords);
    }
    int pick(int below) { return int(random() % unsigned(below)); }
    void add(const QStringList &parts) {
        Person person;
        for (int words = pick(4); words > 0; --words)
            person.name += (person.name.isEmpty() ? "" : " ") + parts[pick(int(parts.size()))];
        if (pick(10)) person.amount = (pick(4001) - 2000) / 4.0;
        if (pick(10)) person.day = 737000 + pick(3000);
        RecordCursor cursor(*document, AllRecords);
        must(addRecord(cursor));
        const auto put = [&](const CatalogKey &field, const Text &text) {
            if (!text.empty()) must(setValue(cursor, field, value(text)));
        };
        put(name, toText(person.name));
        put(amount, person.amount ? NumberToText(document->formats(), *person.amount) : Text());
        put(day, person.day ? Intl_IntToStr(DateType, person.day, document->formats()) : Text());
        must(endEdit(cursor));
        people.push_back(person);
    }
    template <class Holds> void expect(const CatalogKey &field, const QString &criterion, Holds holds) {
        const auto found = must(findRecords(*document, {{{{field, toText(criterion)}}}}));
        std::vector<Bytes> wanted;
        for (size_t at = 0; at < people.size(); ++at)
            if (holds(people[at])) wanted.push_back(keys[at]);
        EXPECT_TRUE(found == wanted) << criterion.toStdString() << ": " << found.size() << " for "
                                     << wanted.size();
    }
};

int wantedRecords() {
    const char *wish = std::getenv("RECORDS");
    return wish ? std::atoi(wish) : 1500;
}

TEST(FindingRandom, EveryCriterionFindsWhatReadingAllFinds) {
    People file(wantedRecords());
    for (const int limit : {0, 1 << 30}) { // read record by record, in an index
        manyRecords = limit;
        const auto words = [](const Person &person) {
            return folded(person.name).split(QRegularExpression("[ ']"), Qt::SkipEmptyParts);
        };
        for (const CatalogKey &field : {file.name, file.nameAgain}) {
            for (const QString word : {"ro", "ba", "rossini", "perche", "1", "angelo", "zz"}) {
                file.expect(field, word, [&](const Person &one) {
                    return std::ranges::any_of(words(one),
                                               [&](const QString &own) { return own.startsWith(word); });
                });
                file.expect(field, "=" + word, [&](const Person &one) { return words(one).contains(word); });
                file.expect(field, "==" + word, [&](const Person &one) { return folded(one.name) == word; });
                file.expect(field, ">=" + word, [&](const Person &one) {
                    return !one.name.isEmpty() && folded(one.name) >= word;
                });
            }
            file.expect(field, "\"san marco\"",
                        [&](const Person &one) { return (' ' + folded(one.name)).contains(" san marco"); });
            file.expect(field, "san mar", [&](const Person &one) {
                return words(one).contains("san") && words(one).contains("marco");
            });
            file.expect(field, "r@ss",
                        [&](const Person &one) { return (' ' + folded(one.name)).contains(" ross"); });
            file.expect(field, "=*i", [&](const Person &one) {
                return std::ranges::any_of(words(one), [](const QString &own) { return own.endsWith('i'); });
            });
            file.expect(field, "=", [](const Person &one) { return one.name.isEmpty(); });
        }
        for (const CatalogKey &field : {file.amount, file.amountAgain}) {
            const double limit = file.pick(400);
            const QString typed = QString::number(limit);
            file.expect(field, typed, [&](const Person &one) { return one.amount == limit; });
            file.expect(field, "<" + typed,
                        [&](const Person &one) { return one.amount && *one.amount < limit; });
            file.expect(field, ">" + typed,
                        [&](const Person &one) { return one.amount && *one.amount > limit; });
            file.expect(field, "-50..." + typed, [&](const Person &one) {
                return one.amount && *one.amount >= -50 && *one.amount <= limit;
            });
            file.expect(field, "*", [&](const Person &one) { return one.amount.has_value(); });
        }
        std::map<double, int> times;
        for (const Person &one : file.people)
            if (one.amount) ++times[*one.amount];
        file.expect(file.amount, "!",
                    [&](const Person &one) { return one.amount && times[*one.amount] > 1; });
        file.expect(file.day, "3/2021", [&](const Person &one) {
            const DateRec date = Intl_DaysToDRec(one.day);
            return one.day && date.month == 3 && date.year == 2021;
        });
    }
    manyRecords = 20'000;
}

TEST(SortingRandom, EveryOrderIsTheCollators) {
    People file(wantedRecords());
    QCollator collator(QLocale(QLocale::Italian, QLocale::Italy));
    collator.setCaseSensitivity(Qt::CaseInsensitive);
    std::vector<QCollatorSortKey> names;
    for (const Person &one : file.people)
        names.push_back(collator.sortKey(one.name));
    const auto byName = [&](int a, int b) { return names[a].compare(names[b]); };
    const auto number = [&](int at) { return file.people[at].amount.value_or(-1e9); };
    const auto byAmount = [&](int a, int b) { return number(a) < number(b) ? -1 : number(a) > number(b); };
    const auto byDay = [&](int a, int b) { return file.people[a].day - file.people[b].day; };
    using Compare = std::function<int(int, int)>;
    const std::pair<CatalogKey, Compare> fields[] = {
        {file.name, byName}, {file.amount, byAmount}, {file.day, byDay}, {file.amountAgain, byAmount}};
    for (const auto &[first, compareFirst] : fields)
        for (const auto &[second, compareSecond] : fields)
            for (const bool down : {false, true}) {
                std::vector<int> order(file.people.size());
                std::iota(order.begin(), order.end(), 0);
                std::ranges::stable_sort(order, [&](int a, int b) {
                    const int result = compareFirst(a, b);
                    return result ? (down ? result > 0 : result < 0) : compareSecond(a, b) < 0;
                });
                const SortField::Order way = down ? SortField::Down : SortField::Up;
                must(sortRecords(*file,
                                 {{first, way, {}, false, {}}, {second, SortField::Up, {}, false, {}}}));
                std::vector<Bytes> wanted;
                for (const int at : order)
                    wanted.push_back(file.keys[at]);
                EXPECT_TRUE(recordsOf(*file, AllRecords) == wanted)
                    << fieldName(*file, first) << ' ' << fieldName(*file, second) << down;
            }
}

} // namespace
