#include "runtime/commands/formuladialog.h"

#include "runtime/commands/fieldrows.h"

namespace commands {

std::function<std::vector<FunctionGroup>()> pluginFunctions;

namespace {

enum Item {
    Accept = 1,
    Cancel = 2,
    Fields = 3,
    Operators = 4,
    Functions = 5,
    Edited = 6,
    Repeats = 7,
    Repetitions = 8,
    ResultType = 11,
    ResultName = 13,
    FirstButton = 14,
    Brackets = 20, // inserts a pair; the caret comes to stand within
    LastButton = 21,
    Files = 22,
    HeadOfDefinition = 24,
    AddField = 25,
    AddOperator = 26,
    AddFunction = 27,
    TrueOrFalse = 28,
    Group = 30,
    Storage = 32,
    SkipsEmpty = 33,
    OnlyWhenChanged = 35,
    HeadOfValidation = 36
};
constexpr int FormulaTemplate = 5003;
constexpr int Templates = 7, StatusWords = 28, OperatorTexts = 6, TypeNames = 2;
constexpr int Places = 22, Heads = 23; // of functions by group
constexpr int ByKind = 1, StatusGroup = 13, PluginGroup = 15;
constexpr int FirstKind = 3, LastKind = 14;
constexpr size_t LongestFormula = 32760;

// The functions that can be chosen, by kind, with the file's own sign between arguments.
class FunctionRows {
public:
    explicit FunctionRows(char separator) : m_separator(separator) {}

    std::vector<Row> of(int group) {
        m_rows.clear();
        if (group == ByKind) {
            for (int kind = FirstKind; kind <= LastKind; ++kind) {
                head(GetIndString(Heads, kind - 2));
                add(kind);
            }
            if (!addPlugins()) {
                head(GetIndString(Heads, 13));
                add(PluginGroup);
            }
        } else if (group != PluginGroup || !addPlugins()) {
            add(group);
        }
        return std::move(m_rows);
    }

private:
    Text separated(Text text) const {
        std::ranges::replace(text, ',', m_separator);
        return text;
    }
    void head(const Text &text) {
        Row row{{text}};
        row.disabled = true;
        m_rows.push_back(std::move(row));
    }
    void row(const Text &text) { m_rows.push_back({{text}, text}); }

    void add(int group) {
        const Text places = GetIndString(Places, group + 1);
        for (const char place : places) {
            if (group != StatusGroup) {
                row(separated(GetIndString(Templates, uint8_t(place))));
                continue;
            }
            const Text function = GetIndString(Templates, uint8_t(GetIndString(Places, 17)[0]));
            row(function.substr(0, function.find('(') + 1) + GetIndString(StatusWords, uint8_t(place)) + ')');
        }
    }

    bool addPlugins() {
        const std::vector<FunctionGroup> groups =
            pluginFunctions ? pluginFunctions() : std::vector<FunctionGroup>();
        const Text function = GetIndString(Templates, uint8_t(GetIndString(Places, 16)[0]));
        const size_t open = function.find('('), comma = function.find(',');
        for (const FunctionGroup &group : groups) {
            head(group.name);
            for (const Text &name : group.functions)
                row(separated(function.substr(0, open + 1) + '"' + name + '"' + function.substr(comma)));
        }
        return !groups.empty();
    }

    char m_separator;
    std::vector<Row> m_rows;
};

std::vector<Dialog::Choice> choicesOfMenu(int id) {
    std::vector<Dialog::Choice> choices;
    const std::unique_ptr<Menu> menu = GetMenu(id);
    for (const int item : menu->items())
        choices.emplace_back(item ? toText(menu->itemText(item)) : Text("-"));
    return choices;
}

class FormulaDialog {
public:
    FormulaDialog(Document &document, formulas::Formula &formula, const FormulaUse &use)
        : m_document(document), m_formula(formula), m_use(use), m_files(document),
          m_functions(document.formats().listSeparator), m_dialog(FormulaTemplate, {{}, use.field}) {
        m_dialog.setMaxLength(Edited, int(LongestFormula) - 1);
        StoredFormula stored{formula.text, formula.code};
        formulas::eachField(stored, [&](CatalogKey &field) {
            resolveField(document, field); // its file opens, so that it has a name
        });
        m_dialog.setText(Edited, formulas::formulaText(document, formula.text));
        m_dialog.setChoices(Files, m_files.names());
        m_dialog.setChoices(Group, choicesOfMenu(10010));
        m_dialog.list(Fields)->setDoubleClickItem(AddField);
        m_dialog.list(Operators)->setDoubleClickItem(AddOperator);
        m_dialog.list(Functions)->setDoubleClickItem(AddFunction);
        std::vector<Row> operators;
        for (int i = 1; i <= 11; ++i)
            operators.push_back({{GetIndString(OperatorTexts, i)}, GetIndString(OperatorTexts, i)});
        m_dialog.list(Operators)->setRows(operators);
        showUse();
        showFields();
        showFunctions();
        m_dialog.focus(Edited);
    }

    bool run() {
        for (;;) {
            const bool any = !m_dialog.text(Edited).empty();
            m_dialog.enable(Accept, any);
            m_dialog.enable(Storage, any);
            m_dialog.setDefault(any ? Accept : Cancel);
            m_dialog.enable(Repetitions, m_dialog.checked(Repeats));
            for (const auto &[list, button] : {std::pair{Fields, AddField}, {Functions, AddFunction}})
                m_dialog.enable(button, m_dialog.list(list)->selected() >= 0);
            const int item = m_dialog.next();
            if (item == Cancel) return false;
            if (item == Accept && store()) return true;
            handle(item);
        }
    }

private:
    void showUse() {
        const FieldDefinition *definition = m_use.definition;
        const bool defines = m_use.kind == FormulaUse::Definition,
                   validates = m_use.kind == FormulaUse::Validation;
        m_dialog.setVisible(HeadOfDefinition, !m_use.field.empty() && !validates);
        m_dialog.setVisible(HeadOfValidation, !m_use.field.empty() && validates);
        for (const int item : {int(Repeats), int(Repetitions), 10, int(ResultType), int(Storage)})
            m_dialog.setVisible(item, defines);
        m_dialog.setVisible(ResultName, !defines);
        m_dialog.setVisible(TrueOrFalse, validates);
        m_dialog.setVisible(SkipsEmpty, defines || m_use.kind == FormulaUse::AutoEnter);
        m_dialog.setVisible(OnlyWhenChanged, validates);
        m_dialog.setText(ResultName, GetIndString(TypeNames, 10) +
                                         GetIndString(TypeNames, validates ? 8 : m_use.type) + '.');
        if (!definition) return;
        m_dialog.setChecked(SkipsEmpty, !(definition->options & AlwaysEvaluated));
        m_dialog.setChecked(OnlyWhenChanged, !(definition->validation & ValidFormulaAtCommit));
        if (!defines) return;
        std::vector<Dialog::Choice> types;
        for (int type = TextType; type <= ContainerType; ++type)
            types.emplace_back(GetIndString(TypeNames, type));
        m_dialog.setChoices(ResultType, types, definition->dataType);
        m_dialog.setRange(Repetitions, 2, 1000);
        m_dialog.setChecked(Repeats, definition->options & Repeating);
        m_dialog.setNumber(Repetitions, std::max<int>(2, definition->repetitions));
    }

    void showFields() {
        Document *home = m_files.document(m_dialog.choice(Files));
        m_dialog.list(Fields)->setRows(home ? fieldRows(*home, [](const FieldDefinition &) { return true; })
                                            : std::vector<Row>());
    }

    void showFunctions() { // lines in the menu are no choices, but have places
        m_dialog.list(Functions)->setRows(m_functions.of(std::max(0, m_dialog.choice(Group) - 1)));
    }

    // What stands between its brackets is selected then, to be typed over.
    void insert(const Text &text, bool isPair = false) {
        if (text.empty() || m_dialog.text(Edited).size() + text.size() >= LongestFormula) return;
        const size_t open = text.rfind('('), last = text.size() - 1;
        if (isPair)
            m_dialog.insertText(Edited, text, int(last), int(last));
        else if (open != Text::npos)
            m_dialog.insertText(Edited, text, int(open) + 1, int(last));
        else
            m_dialog.insertText(Edited, text);
        for (const int list : {int(Fields), int(Operators), int(Functions)})
            m_dialog.list(list)->select(-1);
    }

    void handle(int item) {
        switch (item) {
        case Files:
            return showFields();
        case Group:
            return showFunctions();
        case AddField:
            return insert(fieldName(m_document, {m_files.relationship(m_dialog.choice(Files)),
                                                 m_dialog.list(Fields)->selectedKey()}));
        case AddOperator:
            return insert(' ' + m_dialog.list(Operators)->selectedKey() + ' ');
        case AddFunction:
            return insert(m_dialog.list(Functions)->selectedKey());
        case Storage:
            if (compiles() && m_use.askStorage) m_use.askStorage(m_compiled);
            return;
        }
        if (item >= FirstButton && item <= LastButton) insert(m_dialog.text(item), item == Brackets);
    }

    // Failed: the mistake is told and marked.
    bool compiles() {
        m_compiled = {};
        const formulas::SyntaxError error =
            formulas::compile(m_document, m_dialog.text(Edited), m_compiled, m_use.owner);
        if (!error) return true;
        questions().report({error.code, {}, {}});
        m_dialog.selectText(Edited, error.start, error.end);
        return false;
    }

    bool store() {
        if (!compiles()) return false;
        m_formula = m_compiled;
        FieldDefinition *definition = m_use.definition;
        if (!definition) return true;
        const auto set = [](uint16_t &options, uint16_t option, bool on) {
            options = uint16_t(on ? options | option : options & ~option);
        };
        if (m_use.kind == FormulaUse::Validation) {
            set(definition->validation, ValidFormulaAtCommit, !m_dialog.checked(OnlyWhenChanged));
            return true;
        }
        set(definition->options, AlwaysEvaluated, !m_dialog.checked(SkipsEmpty));
        if (m_use.kind != FormulaUse::Definition) return true;
        definition->dataType = uint8_t(m_dialog.choice(ResultType));
        set(definition->options, Repeating, m_dialog.checked(Repeats));
        definition->repetitions = uint16_t(m_dialog.checked(Repeats) ? m_dialog.number(Repetitions) : 1);
        return true;
    }

    Document &m_document;
    formulas::Formula &m_formula, m_compiled;
    const FormulaUse &m_use;
    FileChoices m_files;
    FunctionRows m_functions;
    Dialog m_dialog;
};

} // namespace

bool askFormula(Document &document, formulas::Formula &formula, const FormulaUse &use) {
    return FormulaDialog(document, formula, use).run();
}

} // namespace commands
