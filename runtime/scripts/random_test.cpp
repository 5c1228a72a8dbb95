// Scripts as a damaged file may hold them: each step answers something, and the program goes on.
#include "runtime/dialogs/user_test.h"
#include "runtime/scripts/test_solution.h"

#include <random>

namespace scripts {
namespace {

class RandomScripts {
public:
    explicit RandomScripts(Document &document) : m_document(document) {
        for (const Bytes &field : fieldsInOrder(document))
            m_names.push_back(MakeCatalogKey({{}, field, 1}));
        for (const LayoutName &layout : layoutNames(document))
            m_names.push_back(layout.key);
        for (const ScriptName &script : scriptNames(document))
            m_names.push_back(script.key);
        for (const Relationship &each : relationships(document)) {
            m_names.push_back(each.key);
            m_names.push_back(MakeCatalogKey({each.key, each.relatedField, 1}));
        }
        for (int step = 0; step < 12; ++step)
            m_names.push_back(stepKey(size_t(step)));
        formulas::Formula formula;
        compile(document, "Numero + 1", formula);
        m_parameters = {toParameters({2, formula.text, formula.code}), Bytes(102, '\0') + "Ciao"};
    }

    Script make() {
        Script script;
        for (int count = number(12) + 1; count > 0; --count) {
            Step step;
            step.code = uint8_t(number(116));
            for (int bits = number(4); bits > 0; --bits)
                step.options |= 1u << number(32);
            step.name = number(4) ? m_names[size_t(number(int(m_names.size())))] : noise(16);
            if (number(3) == 0) step.name = Bytes(1, char(number(12)));
            if (number(3)) step.parameters = m_parameters[size_t(number(2))];
            if (number(3) == 0) damage(step.parameters);
            if (number(5) == 0) step.file = noise(5);
            script.steps.push_back(std::move(step));
        }
        return script;
    }
    // In the file itself, where lengths and keys are no longer checked.
    void damageStored(const Script &script) {
        FileSlot slot = m_document.write();
        const Bytes steps = at::Scripts + script.key + Key({5});
        const Bytes key = steps + stepKey(size_t(number(int(script.steps.size()))));
        Text stored;
        if (!DBGet(slot, key, stored)) return;
        damage(stored);
        DBPut(slot, key, stored);
    }
    int number(int below) { return int(m_random() % unsigned(below)); }

private:
    Bytes noise(int most) {
        Bytes bytes;
        for (int size = number(most + 1); size > 0; --size)
            bytes += char(m_random());
        return bytes;
    }
    void damage(Bytes &bytes) {
        if (bytes.empty()) return;
        if (number(2)) bytes.resize(m_random() % bytes.size());
        for (int times = number(4); times > 0 && !bytes.empty(); --times)
            bytes[m_random() % bytes.size()] = char(m_random());
    }

    Document &m_document;
    std::mt19937 m_random{7};
    std::vector<Bytes> m_names, m_parameters;
};

TEST(RandomScripts, DoNoHarm) {
    const char *const source = R"(
field Nome text
field Numero number
field Totale global number
relationship Uguali
  match Nome = Nome
  create related
layout Scheda
  body 200
    field Nome 10 10 200 18
    field Numero 10 40 200 18
    portal Uguali 10 70 300 80 rows 4
      field Uguali::Numero 4 2 100 16
layout Elenco list
  body 20
    field Nome 10 1 200 18
script Vuoto
  beep
table Nome | Numero
  Anna | 3
  Bruno | 4
  Anna | 5
)";
    auto solution = std::make_unique<Solution>(source);
    auto random = std::make_unique<RandomScripts>(solution->document());
    QTimer nobody; // closes every dialog
    QObject::connect(&nobody, &QTimer::timeout, [] {
        if (QWidget *front = dialogs::front()) QTest::keyClick(front, Qt::Key_Escape);
    });
    nobody.start(1);
    const int most =
        qEnvironmentVariableIntValue("RANDOM_SCRIPTS") ? qEnvironmentVariableIntValue("RANDOM_SCRIPTS") : 300;
    for (int times = 0; times < most; ++times) {
        if (openDocuments().empty()) { // a script has closed it
            random.reset();
            solution.reset();
            solution = std::make_unique<Solution>(source);
            random = std::make_unique<RandomScripts>(solution->document());
        }
        Script script = random->make();
        script.key = scriptByName(solution->document(), script.name); // in place of the last one
        {
            Action action;
            ASSERT_FALSE(saveScript(solution->document(), script));
            if (random->number(2)) random->damageStored(script);
            ASSERT_FALSE(action.commit());
        }
        startScript(solution->document(), script.key);
        for (int slices = 0; slices < 3 && state() == State::Running; ++slices)
            QTest::qWait(1);
        halt();
        EXPECT_EQ(state(), State::Idle);
    }
}

} // namespace
} // namespace scripts
