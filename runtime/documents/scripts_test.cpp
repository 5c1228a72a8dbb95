#include "runtime/documents/scripts.h"
#include "runtime/documents/stepparameters.h"

#include "runtime/documents/keys.h"
#include "runtime/documents/test_document.h"

#include <gtest/gtest.h>

namespace documents {
namespace {

std::vector<Text> namesOf(Document &document) {
    std::vector<Text> names;
    for (const ScriptName &script : scriptNames(document))
        names.push_back(script.inMenu ? script.name : '(' + script.name + ')');
    return names;
}

TEST(Scripts, KeepTheirStepsWithAllThatTheyStore) {
    TestDocument file;
    const Step steps[] = {
        {7, 0, {}, {}, {}},
        {6, Step::HasName, "\1\2", {}, {}},
        {61, Step::HasParameters, {}, Bytes(5000, 't'), {}},
        {76, Step::InField | Step::HasParameters, "\1\3", "formula", {}},
        {1, Step::HasName | Step::HasFile, "\1\4", {}, "\1\5"},
    };
    Script script{{}, "Nuova fattura", true, {std::begin(steps), std::end(steps)}};
    Script other{{}, "Chiusura", false, {}};
    Action action;
    ASSERT_FALSE(saveScript(*file, script));
    ASSERT_FALSE(saveScript(*file, other));
    EXPECT_EQ(loadScript(*file, script.key)->steps, script.steps);
    EXPECT_EQ(namesOf(*file), (std::vector<Text>{"Nuova fattura", "(Chiusura)"}));
    EXPECT_EQ(scriptByName(*file, "nuova FATTURA"), script.key);

    script.steps.resize(1);
    script.inMenu = false;
    ASSERT_FALSE(saveScript(*file, script));
    EXPECT_EQ(loadScript(*file, script.key)->steps.size(), 1u);
    EXPECT_EQ(namesOf(*file), (std::vector<Text>{"(Nuova fattura)", "(Chiusura)"}));
}

// Files have them so already.
TEST(Scripts, KeepWhatOtherProgramsGetInItsPlace) {
    EXPECT_EQ(toParameters(AddressParameters{{true, "key", {}}}).size(), 273u);
    const Bytes dial = toParameters(DialParameters{{true, "key", {}}, true});
    EXPECT_EQ(dial.substr(0, 4) + dial.substr(272), "\3key\1\1");

    const Bytes pause = toParameters(PauseParameters{true, "key", (2 * 60 + 3) * 60 + 4});
    EXPECT_EQ(pause, "\1" + Bytes("\0\3key", 5) + Bytes(12, '\0') + Bytes("\0\2\0\3\0\4", 6));

    MailParameters mail;
    mail.to.field = "to";
    mail.cc.text = "cc";
    mail.subject.text = "subject";
    mail.attachesFile = true;
    mail.message.text = "message";
    const Bytes stored = toParameters(mail);
    EXPECT_EQ(stored.substr(2, 3), "\2to");
    EXPECT_EQ(stored.substr(292, 3), "\2cc");
    EXPECT_EQ(stored.substr(566, 8), "\7subject");
    EXPECT_EQ(stored[822], 1);
    EXPECT_EQ(stored.substr(844), std::string("\0\7message", 9));

    EXPECT_EQ(toParameters(MessageParameters{.source = MessageParameters::Own, .command = "ls"}),
              std::string("aevtodoc\0\0\0\1\1\0\0\0\0\0\0\2ls", 22));
    ExchangeParameters exchange{{false, {}, "service"}, {true, "topic", {}}, false, {false, {}, "ls"}};
    const Bytes told = toParameters(exchange);
    EXPECT_EQ(told.substr(0, 10), std::string("\0\2\7service", 10));
    EXPECT_EQ(told.substr(132, 8), std::string("\0\0\5topic", 8));
    EXPECT_EQ(told.substr(264), std::string("\0\2\0\2ls", 6));
    EXPECT_FALSE(fromParameters(told.substr(0, 265), exchange));
    EXPECT_EQ(exchange.command.text, "ls");
}

TEST(Scripts, FindBothPartsOfAFormulaWhereverTheyLie) {
    StepFormula formula;
    ASSERT_TRUE(fromParameters(toParameters(StepFormula{2, "text", "code"}), formula));
    EXPECT_EQ(formula.text + formula.code, "textcode");
    const Bytes turned = ByteWriter().u8(2).u8(0).u32(4).u32(4).u32(4).u32(0).raw("codetext").bytes();
    ASSERT_TRUE(fromParameters(turned, formula));
    EXPECT_EQ(formula.text + formula.code, "textcode");
    EXPECT_FALSE(fromParameters(std::string_view(turned).substr(0, 20), formula));
}

} // namespace
} // namespace documents
