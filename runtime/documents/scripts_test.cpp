#include "runtime/documents/scripts.h"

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
    ASSERT_FALSE(deleteScript(*file, other.key));
    EXPECT_EQ(namesOf(*file), std::vector<Text>{"(Nuova fattura)"});
    EXPECT_FALSE(loadScript(*file, other.key));
    EXPECT_EQ(deleteScript(*file, other.key).code, 104);
}

TEST(Scripts, FindBothPartsOfAFormulaWhereverTheyLie) {
    StepFormula formula;
    ASSERT_TRUE(fromParameters(toParameters({2, "text", "code"}), formula));
    EXPECT_EQ(formula.text + formula.code, "textcode");
    const Bytes turned = ByteWriter().u8(2).u8(0).u32(4).u32(4).u32(4).u32(0).raw("codetext").bytes();
    ASSERT_TRUE(fromParameters(turned, formula));
    EXPECT_EQ(formula.text + formula.code, "textcode");
    EXPECT_FALSE(fromParameters(std::string_view(turned).substr(0, 20), formula));
}

} // namespace
} // namespace documents
