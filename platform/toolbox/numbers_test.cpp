#include "platform/toolbox/numbers.h"

#include <gtest/gtest.h>

#include <clocale>
#include <cmath>
#include <cstdlib>
#include <filesystem>
#include <limits>

using namespace toolbox;

namespace {

constexpr double Infinite = std::numeric_limits<double>::infinity();
constexpr double Undefined = std::numeric_limits<double>::quiet_NaN();

TEST(Numbers, RoundAsPeopleDo) {
    const struct {
        double x;
        int decimals;
        Rounding direction;
        const char *text;
    } cases[] = {
        {2.5, 0, ToNearest, "3"},
        {-2.5, 0, ToNearest, "-3"},
        {1.005, 2, ToNearest, "1.01"},
        {0.004, 2, ToNearest, "0.00"},
        {-0.004, 2, ToNearest, "0.00"},
        {999.995, 2, ToNearest, "1000.00"},
        {0.1, 3, ToNearest, "0.100"},
        {1250, -2, ToNearest, "1300"},
        {49, -2, ToNearest, "0"},
        {1e-30, 2, ToNearest, "0.00"},
        {123456789012345678.0, 1, ToNearest, "123456789012345680.0"},
        {100 * 0.29, 0, TowardZero, "29"}, // the product is a little below 29
        {-2.7, 0, TowardZero, "-2"},
        {2.1, 0, Upward, "3"},
        {-2.1, 0, Upward, "-2"},
        {-2.1, 0, Downward, "-3"},
        {0, 2, ToNearest, "0.00"},
        {Infinite, 2, ToNearest, "INF"},
    };
    for (const auto &c : cases) {
        const RoundingScope scope(c.direction);
        EXPECT_EQ(Num2Str(c.x, c.decimals), c.text) << c.x << " to " << c.decimals;
    }
    EXPECT_EQ(GetRound(), ToNearest);
    EXPECT_FALSE(SetRound(4));

    // A formula may ask for any number of digits.
    constexpr int most = std::numeric_limits<int>::max();
    EXPECT_TRUE(Num2Str(1.5, most).starts_with("1.500"));
    EXPECT_EQ(Num2Str(1.5, -most - 1), "0");
    EXPECT_EQ(Num2Str(0, most).substr(0, 4), "0.00");
}

// Qt puts the whole program into the user's language, in which the C library writes a comma.
TEST(Numbers, TextsDoNotDependOnTheUsersLanguage) {
    const std::string folder = testing::TempDir() + "numbers_locale";
    std::filesystem::create_directory(folder);
    const std::string make = "localedef -i it_IT -f UTF-8 " + folder + "/it_IT.UTF-8 >/dev/null 2>&1";
    const bool made = std::system(make.c_str()) == 0;
    setenv("LOCPATH", folder.c_str(), 1);
    const bool italian = std::setlocale(LC_NUMERIC, "it_IT.UTF-8") != nullptr;
    const Text fixed = Num2Str(1.5, 2), digits = Num2Dec(1.5).digits;
    std::setlocale(LC_NUMERIC, "C");
    unsetenv("LOCPATH");
    std::filesystem::remove_all(folder);
    ASSERT_TRUE(made && italian) << "needs the package locales";
    EXPECT_EQ(fixed, "1.50");
    EXPECT_EQ(digits, "150000000000000");
}

TEST(Numbers, TextsBecomeNumbers) {
    const std::pair<const char *, double> cases[] = {
        {"12.5", 12.5},      {" -.5", -.5},         {"+3", 3},     {"1e3x", 1000}, {"", 0},
        {"1e999", Infinite}, {"-1e999", -Infinite}, {"1e-999", 0}, {"12 34", 12},  {"-INF", -Infinite},
    };
    for (const auto &[text, number] : cases)
        EXPECT_EQ(PStrToDouble(text), number) << text;
    for (const char *text : {"abc", "-", "nan", "inf", "--1"})
        EXPECT_TRUE(std::isnan(PStrToDouble(text))) << text;

    EXPECT_EQ(PStrToLong("x-12y"), -12);
    EXPECT_EQ(PStrToLong("1-2"), 12);
    EXPECT_EQ(PStrToLong("-99999999999999999999999"), std::numeric_limits<int32_t>::min());
}

TEST(Numbers, IntegerPartForgivesNoise) {
    EXPECT_EQ(IntPartTolerant(3 - 1e-17), 3);
    EXPECT_EQ(IntPartTolerant(3 - 1e-15), 2);
    EXPECT_EQ(IntPartTolerant(2.7), 2);
    EXPECT_EQ(IntPartTolerant(-2.7), -2);
    EXPECT_EQ(IntPartTolerantLong(1e20), std::numeric_limits<int32_t>::max());
    EXPECT_EQ(IntPartTolerantLong(Undefined), 0);
}

TEST(Numbers, SumsAreRoundedToWhatTheirOperandsTell) {
    const struct {
        double sum, largest, rounded;
    } cases[] = {
        {97 - 102.99, 102.99, -5.99},
        {0.1 - 0.1 - 1e-17, 0.1, 0},
        {1e-9 / 3, 1e-9, 1e-9 / 3}, // ends further behind the point than can be told
        {123456789012345.7, 123456789012345, 123456789012346}, // whole numbers at least
        {1e15 + 0.5, 1e15, 1e15 + 0.5},
        {-1e300, 1e300, -1e300},
    };
    for (const auto &[sum, largest, rounded] : cases)
        EXPECT_EQ(RoundedSum(sum, largest), rounded) << sum;
    EXPECT_FALSE(std::signbit(RoundedSum(-1e-17, 1)));
    EXPECT_TRUE(std::isnan(RoundedSum(NAN, NAN)));
}

TEST(Numbers, Money) {
    EXPECT_NEAR(Compound(0.05, 10), 1.62889462677744, 1e-13);
    EXPECT_NEAR(Annuity(0.05, 10), 7.72173492918481, 1e-13);
    EXPECT_EQ(Annuity(0, 12), 12);
}

TEST(Numbers, RandomSequenceTakesAnySeed) {
    double seed = 1;
    for (int i = 0; i < 10000; ++i)
        RandomX(seed);
    EXPECT_EQ(seed, 1043618065); // known value of this generator
    for (double first : {0.0, -5.5, Undefined, 1e300, 2147483647.0}) {
        seed = first;
        EXPECT_GE(RandomX(seed), 1) << first;
    }
}

} // namespace
