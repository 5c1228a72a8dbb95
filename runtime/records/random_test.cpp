// A solution in which values follow from each other in chains, edited at random. After every few changes each
// value is compared with one worked out here from the entered values alone.
#include "runtime/records/test_solution.h"

#include <gtest/gtest.h>

#include <map>
#include <random>

using namespace records;

namespace {

struct Line { // of an order
    int article = 0, amount = 0;
    int price = 0; // looked up when the article was entered
};
struct Article {
    int code = 0, price = 0;
};

class Shop : public Solution {
public:
    Shop() {
        article = data("Articolo", NumberType);
        amount = data("Quantità", NumberType);
        code = data("Codice", NumberType);
        listPrice = data("Listino", NumberType);
        toArticle = relate("Articoli", article, code);
        toLines = relate("Righe", code, article);
        FieldEntry lookup = entry("Prezzo", FieldDefinition::Data, NumberType, LooksUp | EntersData);
        lookup.lookup = {4 | 8, listPrice.field, toArticle, "0"};
        lookup.autoEnter.data = "0";
        price = add(lookup);
        // Defined in the wrong order on purpose: the last one is read by the first.
        const CatalogKey net = data("Netto", NumberType);
        tax = calculation("Imposta", "Netto / 5");
        total = calculation("Totale", "Netto + Imposta");
        label = calculation("Etichetta", "Articolo & \":\" & Totale", TextType);
        FieldEntry calculated = entry("Netto", FieldDefinition::StoredCalculation, NumberType);
        calculated.formula = compiled("Quantità * Prezzo * 5");
        change(net, calculated);
        sum = summary("Somma", 1, total);
        running = summary("Progressivo", 1, total, 1);
        ordered = unstored("Ordinato", "Somma (Righe::Quantità)");
    }

    CatalogKey article, amount, code, listPrice, price, tax, total, label, sum, running, ordered;
    Bytes toArticle, toLines;
};

std::string number(int n) {
    return std::to_string(n);
}

} // namespace

TEST(Random, ValuesAreThoseOfACalculationFromScratch) {
    Shop shop;
    std::mt19937 random(7);
    const auto any = [&](int below) { return int(random() % unsigned(below)); };
    std::map<Bytes, Line, std::less<>> lines; // serial keys of these few records sort as they were made
    std::map<Bytes, Article> articles;

    const auto check = [&] {
        int64_t sum = 0;
        RecordCursor cursor(*shop, AllRecords);
        ASSERT_EQ(cursor.count(), int(lines.size() + articles.size()));
        for (const auto &[record, article] : articles) {
            cursor.place(record);
            int ordered = 0;
            for (const auto &[key, line] : lines)
                ordered += line.article == article.code ? line.amount : 0;
            const Text found = shop.get(cursor, shop.ordered);
            ASSERT_EQ(found.empty() ? "0" : found, number(ordered));
        }
        for (bool more = cursor.goTo(1); more; more = cursor.step(1)) {
            const auto at = lines.find(cursor.record());
            if (at != lines.end()) {
                const Line &line = at->second;
                const int net = line.amount * line.price * 5, total = net + net / 5;
                ASSERT_EQ(shop.get(cursor, shop.price), number(line.price));
                ASSERT_EQ(shop.get(cursor, shop.tax), number(net / 5));
                ASSERT_EQ(shop.get(cursor, shop.total), number(total));
                ASSERT_EQ(shop.get(cursor, shop.label), number(line.article) + ":" + number(total));
                sum += total;
            }
            ASSERT_EQ(shop.get(cursor, shop.running), std::to_string(sum));
        }
        if (cursor.count()) {
            ASSERT_EQ(shop.get(cursor, shop.sum), std::to_string(sum));
        }
    };
    const auto priceOf = [&](int code) { // the first article with that code
        for (const auto &[record, article] : articles) {
            if (article.code == code) return article.price;
        }
        return 0;
    };
    const auto pick = [&](const auto &all) {
        auto at = all.begin();
        std::advance(at, any(int(all.size())));
        RecordCursor cursor(*shop, AllRecords);
        cursor.place(at->first);
        return cursor;
    };

    for (int step = 0; step < 1500; ++step) {
        Action action;
        const bool keep = any(5) > 0; // else all is taken back
        auto newLines = lines;
        auto newArticles = articles;
        for (int changes = 1 + any(4); changes > 0; --changes) {
            const int what = any(7);
            if (what == 0) {
                RecordCursor cursor(*shop, AllRecords);
                must(addRecord(cursor));
                const Article made{any(12), any(50)};
                // The price first: an article is found as soon as its code is written.
                must(setValue(cursor, shop.listPrice, shop.value(number(made.price))));
                must(setValue(cursor, shop.code, shop.value(number(made.code))));
                must(setValue(cursor, shop.amount, shop.value("0")));
                must(setValue(cursor, shop.price, shop.value("0")));
                must(endEdit(cursor));
                newArticles[cursor.record()] = made;
            } else if (what == 1) {
                RecordCursor cursor(*shop, AllRecords);
                must(addRecord(cursor));
                must(endEdit(cursor));
                std::swap(articles, newArticles);
                Line made{any(12), any(9)};
                made.price = priceOf(made.article);
                std::swap(articles, newArticles);
                must(setValue(cursor, shop.amount, shop.value(number(made.amount))));
                must(setValue(cursor, shop.article, shop.value(number(made.article))));
                newLines[cursor.record()] = made;
            } else if (what < 5 && !newLines.empty()) {
                RecordCursor cursor = pick(newLines);
                Line &line = newLines[cursor.record()];
                if (what == 2) {
                    line.amount = any(9);
                    must(setValue(cursor, shop.amount, shop.value(number(line.amount))));
                } else if (what == 3) {
                    line.article = any(12);
                    std::swap(articles, newArticles);
                    line.price = priceOf(line.article);
                    std::swap(articles, newArticles);
                    must(setValue(cursor, shop.article, shop.value(number(line.article))));
                } else {
                    must(beginEdit(cursor));
                    must(setValue(cursor, shop.amount, shop.value("77")));
                    must(revertEdit(cursor));
                }
            } else if (what == 5 && !newArticles.empty()) {
                RecordCursor cursor = pick(newArticles);
                newArticles[cursor.record()].price = any(50);
                must(
                    setValue(cursor, shop.listPrice, shop.value(number(newArticles[cursor.record()].price))));
            } else if (what == 6 && newLines.size() + newArticles.size() > 30) {
                RecordCursor cursor = any(2) && !newLines.empty() ? pick(newLines) : pick(newArticles);
                newLines.erase(cursor.record());
                newArticles.erase(cursor.record());
                must(deleteRecord(cursor));
            }
        }
        if (!keep) continue;
        must(action.commit());
        lines = std::move(newLines);
        articles = std::move(newArticles);
        if (step % 10 == 0) {
            ASSERT_NO_FATAL_FAILURE(check()) << "after step " << step;
        }
    }
    shop.reopen();
    check();
}
