// Results against calculations made in another way.
#include "runtime/formulas/test_record.h"

#include <QDate>
#include <cmath>
#include <gtest/gtest.h>
#include <random>

namespace formulas {
namespace {

struct Calculations : testing::Test {
    TestFile file;
    TestRecord record{file};
    std::mt19937 random{20240229};

    int number(int from, int to) { return std::uniform_int_distribution(from, to)(random); }
    double result(const Text &formula) {
        double number = NAN;
        TextToNumber(record.result(formula), number, file.document.formats());
        return number;
    }
    Text typed(double number) const { return NumberToText(file.document.formats(), number); }
};

TEST_F(Calculations, DatesAgreeWithTheCalendar) {
    for (int i = 0; i < 300; ++i) {
        const QDate date = QDate(1583, 1, 1).addDays(number(0, 300000));
        const Text formula = "Data(" + std::to_string(date.month()) + ";" + std::to_string(date.day()) + ";" +
                             std::to_string(date.year()) + ")";
        ASSERT_EQ(record.result(formula, {DateType}), date.toString("dd/MM/yyyy").toStdString());
        EXPECT_EQ(result("Giorno(" + formula + ")"), date.day());
        EXPECT_EQ(result("Mese(" + formula + ")"), date.month());
        EXPECT_EQ(result("Anno(" + formula + ")"), date.year());
        EXPECT_EQ(result("GiornoAnno(" + formula + ")"), date.dayOfYear());
        EXPECT_EQ(result("GiornoSettimana(" + formula + ")"), date.dayOfWeek() % 7 + 1) << formula;
        EXPECT_EQ(result("SettimanaFiscale(" + formula + "; 2)"), date.weekNumber()) << formula;

        int week = 1;
        for (QDate day(date.year(), 1, 2); day <= date; day = day.addDays(1))
            week += day.dayOfWeek() == Qt::Sunday;
        EXPECT_EQ(result("SettimanaAnno(" + formula + ")"), week) << formula;

        const int months = number(-40, 40);
        const QDate later = QDate(date.year(), date.month(), 1).addMonths(months);
        EXPECT_EQ(record.result("Data(" + std::to_string(date.month() + months) + ";1;" +
                                    std::to_string(date.year()) + ")",
                                {DateType}),
                  later.toString("dd/MM/yyyy").toStdString());
    }
}

TEST_F(Calculations, NumbersRoundAsOnPaper) {
    for (int i = 0; i < 1000; ++i) {
        const int thousandths = number(-2000000, 2000000), size = std::abs(thousandths);
        const int rounded = (size + 5) / 10, cut = size / 10;
        const Text text = typed(thousandths / 1000.0);
        const double sign = thousandths < 0 ? -1 : 1;
        EXPECT_EQ(result("Arrotonda(" + text + "; 2)"), sign * rounded / 100) << text;
        EXPECT_EQ(result("Tronca(" + text + "; 2)"), sign * cut / 100) << text;
        EXPECT_EQ(result("Intero(" + text + ")"), sign * (size / 1000)) << text;
    }
}

TEST_F(Calculations, CentsStayCents) {
    for (int i = 0; i < 1000; ++i) {
        const int a = number(-2000000, 2000000), b = number(1, 2000), times = number(-500, 500);
        const Text first = typed(a / 100.0), second = typed(b / 100.0), multiple = typed(b * times / 100.0);
        EXPECT_EQ(result(first + "-" + second), (a - b) / 100.0) << first << " - " << second;
        EXPECT_EQ(result("Somma(" + first + ";" + second + ";" + multiple + ")"),
                  (a + b + b * times) / 100.0);
        EXPECT_EQ(result("Resto(" + multiple + ";" + second + ")"), 0) << multiple << " : " << second;
        EXPECT_EQ(result("Resto(" + first + ";" + second + ")"), a % b / 100.0) << first << " : " << second;
    }
}

TEST_F(Calculations, PowersMultiply) {
    for (int i = 0; i < 200; ++i) {
        const double base = number(-300, 300) / 100.0;
        const int exponent = number(0, 12);
        double product = 1;
        for (int n = 0; n < exponent; ++n)
            product *= base;
        EXPECT_NEAR(result("(" + typed(base) + ")^" + typed(exponent)), product,
                    1e-12 + std::fabs(product) * 1e-12);
    }
}

TEST_F(Calculations, LoansArePaidOffAndSavingsGrow) {
    for (int i = 0; i < 200; ++i) {
        const double rate = number(0, 200) / 1000.0, amount = number(1, 5000);
        const int periods = number(1, 60);
        const Text arguments = "(" + typed(amount) + ";" + typed(rate) + ";" + typed(periods) + ")";

        const double payment = result("Rata" + arguments);
        double owed = amount, saved = 0, worth = 0, discount = 1;
        for (int n = 0; n < periods; ++n) {
            owed = owed * (1 + rate) - payment;
            saved = saved * (1 + rate) + amount;
            worth += amount * (discount /= 1 + rate);
        }
        const double grown = std::pow(1 + rate, periods);
        EXPECT_NEAR(owed, 0, amount * grown * 1e-10) << arguments;
        EXPECT_NEAR(result("ValoreFuturo" + arguments), saved, saved * 1e-12) << arguments;
        EXPECT_NEAR(result("ValoreAttuale" + arguments), worth, worth * 1e-12) << arguments;
    }
}

} // namespace
} // namespace formulas
