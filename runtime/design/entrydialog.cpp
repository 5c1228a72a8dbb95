// What a field's values begin with, and which ones it accepts.
#include "runtime/commands/formuladialog.h"
#include "runtime/design/fieldoptions.h"
#include "runtime/documents/valuelists.h"

namespace design {
namespace {

enum Item {
    Ok = 1,
    Cancel = 2,
    Storage = 3,
    Pages = 4,
    // Values that the program enters
    Moment = 10,
    Serial = 11,
    LastRecord = 12,
    Data = 13,
    Calculated = 14,
    LookedUp = 15,
    MomentKind = 16,
    SpecifyFormula = 17,
    SpecifyLookup = 18,
    Protected = 19,
    NextSerial = 25,
    Increment = 26,
    DataText = 27,
    Repeats = 40,
    Repetitions = 41,
    // Values that are accepted
    OnlyType = 110,
    Unique = 112,
    Existing = 113,
    InList = 114,
    Range = 115,
    Checked = 116,
    NotEmpty = 117,
    Message = 118,
    SpecifyCheck = 119,
    TypeMenu = 120,
    ListMenu = 121,
    Strict = 122,
    From = 130,
    To = 131,
    MessageText = 132
};
constexpr int MomentNames = 8111, TypeNames = 2;
constexpr int LongestBound = 63; // of a range

struct Option {
    int item;
    uint16_t bit;
    int companion; // takes the keys once the box is on; 0 none
};
constexpr Option Automatic[] = {{Moment, EntersMoment, MomentKind}, {Serial, EntersSerial, NextSerial},
                                {LastRecord, EntersLastRecord, 0},  {Data, EntersData, DataText},
                                {Calculated, EntersFormula, 0},     {LookedUp, LooksUp, 0},
                                {Protected, NotModifiable, 0},      {Repeats, Repeating, Repetitions}};
constexpr Option Rules[] = {{OnlyType, ValidType, TypeMenu}, {Unique, ValidUnique, 0},
                            {Existing, ValidExisting, 0},    {InList, ValidInList, ListMenu},
                            {Range, ValidRange, From},       {Checked, ValidFormula, 0},
                            {NotEmpty, ValidNotEmpty, 0},    {Message, ValidMessage, MessageText},
                            {Strict, ValidStrict, 0}};

class EntryDialog {
public:
    EntryDialog(Document &document, const Bytes &field, const FieldEntry &entry)
        : m_document(document), m_field(field), m_entry(entry), m_lists(valueLists(document)),
          m_dialog(5000, {entry.name}) {
        static int lastPage = 0;
        m_page = &lastPage;
        m_dialog.makeExclusive(Moment, Data);
        m_dialog.makeExclusive(Calculated, LookedUp);
        m_dialog.makeExclusive(Unique, Existing);
        for (const int item : {NextSerial, DataText, MessageText})
            m_dialog.setMaxLength(item, LongestOption);
        for (const int item : {From, To})
            m_dialog.setMaxLength(item, LongestBound);
        showAutomatic();
        showRules();
        m_dialog.setPage(Pages, lastPage);
    }

    bool run(FieldEntry &entry) {
        for (;;) {
            update();
            const int item = m_dialog.next();
            *m_page = m_dialog.page(Pages);
            if (item == Cancel) return false;
            if (item == Ok) {
                store();
                entry = m_entry;
                return true;
            }
            handle(item);
        }
    }

private:
    void showAutomatic() {
        for (const Option &option : Automatic)
            m_dialog.setChecked(option.item, m_entry.definition.options & option.bit);
        std::vector<dialogs::Dialog::Choice> moments;
        const auto type = DataType(m_entry.definition.dataType);
        for (int i = 1; i <= CountIndStrings(MomentNames); ++i)
            moments.emplace_back(GetIndString(MomentNames, i), suitsMoment(type, uint8_t(i - 1)));
        if (!suitsMoment(type, m_entry.autoEnter.kind)) m_entry.autoEnter.kind = type == TimeType;
        m_dialog.setChoices(MomentKind, moments, m_entry.autoEnter.kind + 1);
        m_dialog.setText(NextSerial, m_entry.autoEnter.nextSerial);
        m_dialog.setRange(Increment, -32767, 32767);
        m_dialog.setNumber(Increment, m_entry.autoEnter.increment);
        m_dialog.setText(DataText, m_entry.autoEnter.data);
        m_dialog.setRange(Repetitions, 2, 1000);
        m_dialog.setNumber(Repetitions, std::max<int>(2, m_entry.definition.repetitions));
    }

    void showRules() {
        const Validation &rules = m_entry.validation;
        for (const Option &option : Rules)
            m_dialog.setChecked(option.item, m_entry.definition.validation & option.bit);
        std::vector<dialogs::Dialog::Choice> types, lists;
        for (int type = NumberType; type <= TimeType; ++type)
            types.emplace_back(GetIndString(TypeNames, type));
        m_dialog.setChoices(TypeMenu, types,
                            std::clamp<int>(rules.strictType, NumberType, TimeType) - NumberType + 1);
        int chosen = 1;
        for (const ValueList &list : m_lists) {
            lists.emplace_back(list.name);
            if (list.key == rules.valueList) chosen = int(lists.size());
        }
        m_dialog.setChoices(ListMenu, lists, chosen);
        m_dialog.setText(From, rules.from);
        m_dialog.setText(To, rules.to);
        m_dialog.setText(MessageText, rules.message);
    }

    void update() {
        const bool container = m_entry.definition.dataType == ContainerType;
        for (const auto &options : {std::span<const Option>(Automatic), std::span<const Option>(Rules)})
            for (const Option &option : options) {
                const bool suits = !container || option.item == Protected || option.item == Repeats ||
                                   option.item == NotEmpty || option.item == Calculated ||
                                   option.item == LookedUp;
                m_dialog.enable(option.item, suits && (option.item != InList || !m_lists.empty()));
                if (option.companion) m_dialog.enable(option.companion, m_dialog.checked(option.item));
            }
        m_dialog.enable(Increment, m_dialog.checked(Serial));
        m_dialog.enable(To, m_dialog.checked(Range));
        m_dialog.enable(Storage, !container);
    }

    void handle(int item) {
        for (const auto &options : {std::span<const Option>(Automatic), std::span<const Option>(Rules)})
            for (const Option &option : options)
                if (option.item == item && option.companion && m_dialog.checked(item)) {
                    m_dialog.enable(option.companion);
                    m_dialog.focus(option.companion);
                }
        const bool on = m_dialog.checked(item);
        if (item == SpecifyFormula || (item == Calculated && on && m_entry.formula.isEmpty()))
            m_dialog.setChecked(Calculated, specify(FormulaUse::AutoEnter, m_entry.formula) ||
                                                !m_entry.formula.isEmpty());
        if (item == SpecifyCheck || (item == Checked && on && m_entry.validationFormula.isEmpty()))
            m_dialog.setChecked(Checked, specify(FormulaUse::Validation, m_entry.validationFormula) ||
                                             !m_entry.validationFormula.isEmpty());
        if (item == SpecifyLookup || (item == LookedUp && on && m_entry.lookup.field.empty())) {
            askLookup(m_document, m_entry);
            m_dialog.setChecked(LookedUp, !m_entry.lookup.field.empty());
        }
        if (m_dialog.checked(LookedUp) && m_dialog.checked(Calculated))
            m_dialog.setChecked(item == SpecifyLookup || item == LookedUp ? Calculated : LookedUp, false);
        if (item == Storage) askStorage(m_entry);
    }

    bool specify(FormulaUse::Kind kind, StoredFormula &stored) {
        formulas::Formula formula{stored.text, stored.code};
        const FormulaUse use{kind,
                             m_entry.name,
                             kind == FormulaUse::AutoEnter ? m_field : Bytes(),
                             DataType(m_entry.definition.dataType),
                             &m_entry.definition,
                             {}};
        if (!askFormula(m_document, formula, use)) return false;
        stored = {formula.text, formula.code};
        return true;
    }

    void store() {
        FieldDefinition &definition = m_entry.definition;
        const auto take = [&](uint16_t &bits, std::span<const Option> options) {
            for (const Option &option : options)
                bits = uint16_t(m_dialog.checked(option.item) ? bits | option.bit : bits & ~option.bit);
        };
        take(definition.options, Automatic);
        take(definition.validation, Rules);
        definition.repetitions = uint16_t(m_dialog.checked(Repeats) ? m_dialog.number(Repetitions) : 1);
        AutoEnter &enter = m_entry.autoEnter;
        enter.kind = uint8_t(std::max(1, m_dialog.choice(MomentKind)) - 1);
        enter.nextSerial = m_dialog.text(NextSerial);
        enter.increment = int16_t(m_dialog.number(Increment));
        enter.data = m_dialog.text(DataText);
        Validation &rules = m_entry.validation;
        rules.strictType = uint8_t(NumberType + std::max(1, m_dialog.choice(TypeMenu)) - 1);
        const int list = m_dialog.choice(ListMenu);
        rules.valueList = m_dialog.checked(InList) && list > 0 ? m_lists[size_t(list - 1)].key : Bytes();
        rules.from = m_dialog.text(From);
        rules.to = m_dialog.text(To);
        rules.message = m_dialog.text(MessageText);
    }

    Document &m_document;
    const Bytes &m_field;
    FieldEntry m_entry;
    std::vector<ValueList> m_lists;
    dialogs::Dialog m_dialog;
    int *m_page; // opened on the one that was shown last
};

} // namespace

bool askEntryOptions(Document &document, const Bytes &field, FieldEntry &entry) {
    return EntryDialog(document, field, entry).run(entry);
}

} // namespace design
