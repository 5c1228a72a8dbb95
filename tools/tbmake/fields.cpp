#include "runtime/formulas/formulas.h"
#include "tools/tbmake/statements.h"

#include <array>

namespace maker {
namespace {

constexpr std::array<std::pair<const char *, DataType>, 5> Types = {{{"text", TextType},
                                                                     {"number", NumberType},
                                                                     {"date", DateType},
                                                                     {"time", TimeType},
                                                                     {"container", ContainerType}}};

bool takeType(Words &words, uint8_t &type) {
    for (const auto &[name, known] : Types) {
        if (words.take(name)) return type = known, true;
    }
    return false;
}

// "field NAME TYPE", "... global TYPE", "... summary KIND of FIELD", "... TYPE = FORMULA"
struct Head {
    Text name;
    uint8_t kind = FieldDefinition::Data, type = 0;
    std::string formula; // or what a summary is made of
};

Head readHead(const Line &line) {
    Words words(line);
    words.take("field");
    Head head{words.text("the field's name"), FieldDefinition::Data, 0, {}};
    if (words.take("summary")) {
        head.kind = FieldDefinition::Summary;
        head.type = NumberType;
        head.formula = words.rest();
        return head;
    }
    if (words.take("global")) head.kind = FieldDefinition::Global;
    if (!takeType(words, head.type))
        words.mistake(
            "here follows the field's type: text, number, date, time, container, global TYPE or summary.");
    if (words.take("=")) {
        head.kind = FieldDefinition::StoredCalculation;
        head.formula = words.rest();
    }
    words.end();
    return head;
}

struct Details {
    Place &place;
    FieldEntry &entry;

    FieldDefinition &definition() { return entry.definition; }
    void enters(uint16_t option) { definition().options |= option; }
    void checks(uint16_t option) { definition().validation |= option; }
};

using Read = void (*)(Details &, Words &);

template <uint8_t kind> void enterMoment(Details &field, Words &) {
    field.enters(EntersMoment);
    field.entry.autoEnter.kind = kind;
}
template <uint16_t option> void enterOption(Details &field, Words &) {
    field.enters(option);
}
template <uint16_t option> void checkOption(Details &field, Words &) {
    field.checks(option);
}

StoredFormula formula(Details &field, Words &words) {
    const formulas::Formula formula = compiled(field.place, words);
    return {formula.text, formula.code};
}

void enterSerial(Details &field, Words &words) {
    field.enters(EntersSerial);
    if (!words.atEnd()) field.entry.autoEnter.nextSerial = words.text("the first number");
    if (words.take("by")) field.entry.autoEnter.increment = int16_t(words.number("the step"));
}
void enterFormula(Details &field, Words &words) {
    field.enters(EntersFormula);
    field.entry.formula = formula(field, words);
}
void enterData(Details &field, Words &words) {
    field.enters(EntersData);
    field.entry.autoEnter.data = words.text("the text to enter");
}
void repeats(Details &field, Words &words) {
    field.enters(Repeating);
    const int count = words.number("how many repetitions there are");
    if (count < 1 || count > 1000) words.mistake("a field has 1 to 1000 repetitions.");
    field.definition().repetitions = uint16_t(count);
}
void lookUp(Details &field, Words &words) {
    Lookup &lookup = field.entry.lookup;
    const std::string name = words.name("the related field, as in Cliente::Nome");
    const CatalogKey source = fieldNamed(field.place, words.line(), name);
    if (source.relationship.empty())
        words.mistake("a value is looked up in a related field, as in Cliente::Nome.");
    field.enters(LooksUp);
    lookup.field = source.field;
    lookup.relationship = source.relationship;
    if (words.take("or lower")) lookup.options |= 1;
    if (words.take("or higher")) lookup.options |= 2;
    if (words.take("even empty")) lookup.options |= 8;
    if (words.take("else")) {
        lookup.options |= 4;
        lookup.otherwise = words.text("what to enter when nothing matches");
    }
}
void onlyType(Details &field, Words &words) {
    field.checks(ValidType);
    if (!takeType(words, field.entry.validation.strictType))
        words.mistake("here follows number, date or time.");
}
void range(Details &field, Words &words) {
    Validation &validation = field.entry.validation;
    field.checks(ValidRange);
    validation.from = words.text("the lowest value");
    if (!words.take("to")) words.mistake("write: from LOWEST to HIGHEST");
    validation.to = words.text("the highest value");
}
void inList(Details &field, Words &words) {
    field.checks(ValidInList);
    field.entry.validation.valueList = valueListNamed(field.place, words);
}
void checkFormula(Details &field, Words &words) {
    field.checks(ValidFormula);
    field.entry.validationFormula = formula(field, words);
}
void checkAtCommit(Details &field, Words &words) {
    field.checks(ValidFormulaAtCommit);
    checkFormula(field, words);
}
void message(Details &field, Words &words) {
    field.checks(ValidMessage);
    field.entry.validation.message = words.text("the message");
}
void unstored(Details &field, Words &) {
    field.definition().storageKind = FieldDefinition::Calculation;
}
void indexed(Details &field, Words &) {
    field.definition().indexFlags = 1;
}
void notIndexed(Details &field, Words &) {
    field.definition().indexFlags = 2;
}

struct Detail {
    const char *words;
    Read read;
};
// Longer ones first where one begins another.
const Detail FieldDetails[] = {
    {"enter creation date", enterMoment<0>},
    {"enter creation time", enterMoment<1>},
    {"enter modification date", enterMoment<2>},
    {"enter modification time", enterMoment<3>},
    {"enter creator", enterMoment<4>},
    {"enter modifier", enterMoment<5>},
    {"enter serial", enterSerial},
    {"enter last", enterOption<EntersLastRecord>},
    {"enter =", enterFormula},
    {"enter", enterData},
    {"lookup", lookUp},
    {"protected", enterOption<NotModifiable>},
    {"always", enterOption<AlwaysEvaluated>},
    {"repeats", repeats},
    {"required", checkOption<ValidNotEmpty>},
    {"unique", checkOption<ValidUnique>},
    {"existing", checkOption<ValidExisting>},
    {"only", onlyType},
    {"from", range},
    {"in", inList},
    {"check at commit =", checkAtCommit},
    {"check =", checkFormula},
    {"message", message},
    {"strict", checkOption<ValidStrict>},
    {"unstored", unstored},
    {"indexed", indexed},
    {"not indexed", notIndexed},
};

void readDetail(Details &field, const Line &line) {
    Words words(line);
    for (const Detail &detail : FieldDetails) {
        if (!words.take(detail.words)) continue;
        detail.read(field, words);
        return words.end();
    }
    std::string known;
    for (const Detail &detail : FieldDetails)
        known += known.empty() ? detail.words : std::string(", ") + detail.words;
    words.mistake("\"" + line.text + "\" is no option of a field. There are: " + known + '.');
}

// "total Importo running", "average Voto weighted by Crediti", "fraction Importo by Cliente"
SummaryOptions summary(Place &place, const Line &line, std::string text) {
    static constexpr std::array<const char *, 7> kinds = {"total",   "average",   "count",   "minimum",
                                                          "maximum", "deviation", "fraction"};
    const Line part{line.number, std::move(text), {}};
    Words words(part);
    SummaryOptions summary;
    summary.kind = 0;
    for (uint8_t kind = SummaryOptions::Total; kind <= kinds.size() && !summary.kind; ++kind) {
        if (words.take(kinds[kind - 1])) summary.kind = kind;
    }
    if (!summary.kind)
        words.mistake(
            "here follows total, average, count, minimum, maximum, deviation or fraction, then the field.");
    summary.field = fieldNamed(place, line, words.name("the field to sum up"));
    if (words.take("running") || words.take("population")) summary.option = 1;
    if (words.take("by") || words.take("weighted by")) {
        summary.option = 1;
        summary.second = fieldNamed(place, line, words.name("the second field"));
    }
    words.end();
    return summary;
}

} // namespace

void makeField(Place &place, const Line &line) {
    const Head head = readHead(line);
    FieldEntry entry;
    entry.name = head.name;
    entry.definition.storageKind = head.kind;
    entry.definition.dataType = head.type;
    entry.definition.indexLanguage = place.document.formats().language;
    Bytes key; // other files know the field by it
    DBGet(place.replaced, at::FieldsByName + engine::element(NormalizeNameKey(head.name)), key);
    demand(addField(place.document, entry, key), line, "");
}

void completeField(Place &place, const Line &line) {
    const Head head = readHead(line);
    const Bytes field = fieldKeyByName(place.document, head.name);
    FieldEntry entry = demand(readField(place.document, field), line, "");
    Details details{place, entry};
    if (head.kind == FieldDefinition::Summary) {
        entry.summary = summary(place, line, head.formula);
    } else if (!head.formula.empty()) {
        const Line part{line.number, head.formula, {}};
        Words words(part);
        entry.formula = formula(details, words);
        if (isCircular(place.document, field, entry.formula.code))
            throw Mistake(line, "this formula would in the end read its own result.");
    }
    for (const Line &detail : line.below)
        readDetail(details, detail);
    demand(writeField(place.document, field, entry), line);
}

} // namespace maker
