#include "runtime/records/indexes.h"

#include <algorithm>

namespace records {
namespace {

// Neither a strict field nor a date that is none can be had by insisting.
bool mayInsist(const Held &held, int16_t code) {
    const FieldDefinition &definition = held.info->definition;
    const bool unreadable = definition.dataType == DateType || definition.dataType == TimeType;
    return held.document().may(PrivilegeValidationOverride) && !(definition.validation & ValidStrict) &&
           !(unreadable && (code == Fail::NoDate || code == Fail::NoTime));
}

Failure refuse(const Held &held, int16_t code, const Check &check) {
    const Bytes &field = held.field.field;
    const bool isAccepted = std::ranges::any_of(check.accepted, [&](const Check::Accepted &one) {
        return one.field == field && one.code == code && (one.isOutOfReach || mayInsist(held, code));
    });
    if (code == 0 || isAccepted) return {};
    return {code, {held.cursor.relationship(), field}, validationOf(held.document(), field).message};
}

int16_t checkRange(const Held &held, const FieldValue &value) {
    const DataType type = DataType(held.info->definition.dataType);
    const Validation range = validationOf(held.document(), held.field.field);
    const auto entry = [&](const Text &text) {
        FieldValue bound{type, {}, 0, &held.document()};
        bound.text.text = text;
        return indexEntry(bound, type);
    };
    Bytes low = entry(range.from), high = entry(range.to);
    const Bytes own = entry(value.text.text);
    if (low.empty() && high.empty()) return 0;
    const KeyOrder before;
    if (!high.empty() && before(high, low)) std::swap(low, high); // "from 10 to 2"
    return before(own, low) || (!high.empty() && before(high, own)) ? Fail::OutOfRange : 0;
}

// Whether another record has the value: as a whole, not among its lines.
Answer<bool> isElsewhere(const Held &held, const FieldValue &value) {
    const DataType type = DataType(held.info->definition.dataType);
    FieldValue line = value;
    // Indexes hold texts line by line, without the empty ones.
    size_t at = 0;
    while (GetTextLine(value.text.text, 1, at, line.text.text) && visible(line.text.text).empty()) {
    }
    const Answer<std::vector<Bytes>> found = matches(held.document(), held.field.field, line);
    if (!found) return found.failed() ? Answer<bool>(found.failure()) : Answer<bool>(false);
    const Bytes whole = wholeEntry(value, type);
    FileSlot slot = held.document().read();
    return std::ranges::any_of(*found, [&](const Bytes &record) {
        if (record == held.cursor.record()) return false;
        const auto values = storedValues(held.document(), slot, record, held.field.field, *held.info);
        return std::ranges::any_of(values, [&](const auto &one) { return wholeEntry(one, type) == whole; });
    });
}

Failure checkOthers(const Held &held, const FieldValue &value, const Check &check) {
    const bool unique = held.info->definition.validation & ValidUnique;
    const Answer<bool> elsewhere = isElsewhere(held, value);
    if (elsewhere.failed()) return elsewhere.failure(); // not known is not unique
    if (unique) return refuse(held, *elsewhere ? Fail::NotUnique : 0, check);
    return refuse(held, *elsewhere ? 0 : Fail::NotExisting, check);
}

Answer<bool> formulaHolds(const Held &held) {
    const StoredFormula formula = validationFormulaOf(held.document(), held.field.field);
    if (formula.isEmpty()) return true;
    FieldInfo result = *held.info;
    result.definition.dataType = TextType;
    result.definition.options |= AlwaysEvaluated;
    const Answer<FieldValue> value = calculate(held.cursor, held.field, result, formula.code);
    if (value.failure().code == Fail::NoFile) return false; // nobody can tell: the user may insist
    if (value.failed()) return value.failure();
    return value && formulas::isTrue(*value);
}

Failure checkFormulaNow(const Held &held, const Check &check) {
    const Answer<bool> holds = formulaHolds(held);
    return holds.failed() ? holds.failure() : refuse(held, *holds ? 0 : Fail::AgainstFormula, check);
}

bool hasValue(const RecordCursor &cursor, const Bytes &field, const FieldInfo &info) {
    for (int repetition = 1; repetition <= info.repetitions(); ++repetition) {
        const Answer<Held> held = holderOf(cursor, {{}, field, repetition});
        const Answer<FieldValue> value = held ? storedValue(*held) : Answer<FieldValue>();
        if (value && !value->isEmpty()) return true;
    }
    return false;
}

} // namespace

bool mayAccept(const RecordCursor &cursor, const Failure &refusal) {
    const Answer<Held> held = holderOf(cursor, refusal.field, true); // a new row has no record yet
    // A criterion that cannot be read finds nothing, whoever insists.
    return held && !held->cursor.isRequest() && Fail::isRefusal(refusal.code) &&
           mayInsist(*held, refusal.code);
}

Failure checkValue(const Held &held, FieldValue &value, const Check &check) {
    const FieldDefinition &definition = held.info->definition;
    if (value.isEmpty() || definition.dataType == ContainerType) return {};
    const OwnRights rights(held.document());
    DataType type = DataType(definition.dataType);
    if (held.cursor.isRequest()) { // a criterion
        const Answer<Criterion> criterion = parseCriterion(value.text.text, type, held.document().formats());
        return criterion ? Failure() : Failure{criterion.failure().code, held.field, {}};
    }
    if (type != DateType && type != TimeType) {
        const bool strict = definition.validation & ValidType;
        type = strict ? DataType(validationOf(held.document(), held.field.field).strictType) : TextType;
    }
    if (type != TextType) {
        const IntlFormats &formats = held.document().formats();
        int code = CheckTypedValueText(type, formats, value.text.text);
        // A text without any digit is no number either.
        if (type == NumberType && Intl_NumStrToNRec(value.text.text, formats).status == NumberRec::None)
            code = 502;
        if (Failure failure = refuse(held, int16_t(code), check)) return failure;
    }
    if (definition.validation & ValidRange) {
        if (Failure failure = refuse(held, checkRange(held, value), check)) return failure;
    }
    if (definition.validation & (ValidUnique | ValidExisting)) {
        if (Failure failure = checkOthers(held, value, check)) return failure;
    }
    if (definition.validation & ValidInList && !isInValueList(held, value)) {
        return refuse(held, Fail::NotInList, check);
    }
    return {};
}

Failure checkFormula(const Held &held, const Check &check) {
    const int wanted = held.info->definition.validation & (ValidFormula | ValidFormulaAtCommit);
    return wanted == ValidFormula ? checkFormulaNow(held, check) : Failure();
}

Failure checkRecord(const RecordCursor &cursor, const Check &check) {
    if (!check.options) return {};
    const Definitions &definitions = stateOf(*cursor.document()).definitions();
    for (const Bytes &field : definitions.checkedAtCommit) {
        const Answer<Held> held = holderOf(cursor, {{}, field});
        if (!held || held->info->definition.state != 1) continue;
        if (held->info->definition.validation & ValidFormulaAtCommit) {
            if (Failure failure = checkFormulaNow(*held, check)) return failure;
        }
        if (held->info->definition.validation & ValidNotEmpty && !hasValue(cursor, field, *held->info)) {
            if (Failure failure = refuse(*held, Fail::MustNotBeEmpty, check)) return failure;
        }
    }
    return {};
}

Failure checkCopy(const RecordCursor &cursor, const Check &check) {
    if (!check.options) return {};
    for (const Bytes &field : stateOf(*cursor.document()).definitions().uniqueCopied) {
        const Answer<Held> held = holderOf(cursor, {{}, field});
        if (!held || held->info->definition.state != FullAccess) continue;
        const Answer<FieldValue> value = storedValue(*held);
        if (!value || value->isEmpty()) continue;
        if (Failure failure = checkOthers(*held, *value, check)) return failure;
    }
    return {};
}

} // namespace records
