#include "runtime/documents/references.h"
#include "runtime/layouts/layouts.h"
#include "tools/tbmake/maker.h"
#include "tools/tbmake/statements.h"

namespace maker {
namespace {

// In place of what is left out. Whoever listens for damage hears of it too.
void addUnread(Document &document, const std::string &what, const Failure &failure, std::string &out) {
    out += "# " + what + " cannot be read (error " + std::to_string(failure.code) + ")\n";
    if (const auto &report = databaseServices().reportFileFailure) report(document.path(), engine::kDamaged);
}

std::string nameOf(Document &document, const CatalogKey &field) {
    return asName(fieldName(document, field));
}

std::string typeName(uint8_t type) {
    static const char *const types[] = {"unknown", "text", "number", "date", "time", "container"};
    return types[type <= ContainerType ? type : 0];
}

class FieldWriter {
public:
    FieldWriter(Document &document, const FieldEntry &entry, std::string &out)
        : m_document(document), m_entry(entry), m_definition(entry.definition), m_out(out) {}

    void write() {
        m_out += "field " + asName(m_entry.name) + ' ' + head() + '\n';
        writeEntered();
        writeLookup();
        writeValidation();
        if (m_definition.storageKind == FieldDefinition::Calculation) detail("unstored");
        if (m_definition.options & Repeating) detail("repeats " + std::to_string(m_definition.repetitions));
        if (m_definition.indexFlags & 1) detail("indexed");
        if (m_definition.indexFlags & 2) detail("not indexed");
    }

private:
    void detail(const std::string &text) { m_out += "  " + text + '\n'; }
    void detailIf(int option, const std::string &text) {
        if (option) detail(text);
    }
    static std::string quoted(const Text &text) { return '"' + fromText(text) + '"'; }
    std::string formula(const StoredFormula &formula) {
        const Text typed = formulas::formulaText(m_document, formula.text);
        return "= " + fromText(withQuotedReturns(typed, ' '), '\\');
    }

    std::string head() {
        const std::string type = typeName(m_definition.dataType);
        switch (m_definition.storageKind) {
        case FieldDefinition::Global:
            return "global " + type;
        case FieldDefinition::Summary:
            return "summary " + summary();
        case FieldDefinition::StoredCalculation:
        case FieldDefinition::Calculation:
            return type + ' ' + formula(m_entry.formula);
        default:
            return type;
        }
    }
    std::string summary() {
        static const char *const kinds[] = {"?",       "total",   "average",   "count",
                                            "minimum", "maximum", "deviation", "fraction"};
        const SummaryOptions &summary = m_entry.summary;
        std::string text = std::string(kinds[summary.kind <= SummaryOptions::Fraction ? summary.kind : 0]) +
                           ' ' + nameOf(m_document, summary.field);
        if (!summary.option) return text;
        if (summary.kind == SummaryOptions::Average)
            return text + " weighted by " + nameOf(m_document, summary.second);
        if (summary.kind == SummaryOptions::Fraction)
            return text + " by " + nameOf(m_document, summary.second);
        return text + (summary.kind == SummaryOptions::Deviation ? " population" : " running");
    }

    void writeEntered() {
        static const char *const moments[] = {"creation date",     "creation time", "modification date",
                                              "modification time", "creator",       "modifier"};
        const int options = m_definition.options;
        const AutoEnter &enter = m_entry.autoEnter;
        detailIf(options & EntersMoment, std::string("enter ") + moments[enter.kind < 6 ? enter.kind : 0]);
        detailIf(options & EntersSerial,
                 "enter serial " + asName(enter.nextSerial) + " by " + std::to_string(enter.increment));
        detailIf(options & EntersData, "enter " + quoted(enter.data));
        if (options & EntersFormula) detail("enter " + formula(m_entry.formula));
        detailIf(options & EntersLastRecord, "enter last");
        detailIf(options & AlwaysEvaluated, "always");
        detailIf(options & NotModifiable, "protected");
    }
    void writeLookup() {
        if (!(m_definition.options & LooksUp)) return;
        const Lookup &lookup = m_entry.lookup;
        std::string text = "lookup " + nameOf(m_document, {lookup.relationship, lookup.field});
        if (lookup.options & 1) text += " or lower";
        if (lookup.options & 2) text += " or higher";
        if (lookup.options & 8) text += " even empty";
        if (lookup.options & 4) text += " else " + quoted(lookup.otherwise);
        detail(text);
    }
    void writeValidation() {
        const int checks = m_definition.validation;
        const Validation &validation = m_entry.validation;
        detailIf(checks & ValidNotEmpty, "required");
        detailIf(checks & ValidUnique, "unique");
        detailIf(checks & ValidExisting, "existing");
        detailIf(checks & ValidType, "only " + typeName(validation.strictType));
        detailIf(checks & ValidRange, "from " + quoted(validation.from) + " to " + quoted(validation.to));
        if (checks & ValidInList) {
            const Answer<ValueList> list = valueList(m_document, validation.valueList);
            detail("in " + asName(list ? list->name : ""));
        }
        if (checks & ValidFormula)
            detail((checks & ValidFormulaAtCommit ? "check at commit " : "check ") +
                   formula(m_entry.validationFormula));
        detailIf(checks & ValidStrict, "strict");
        detailIf(checks & ValidMessage, "message " + quoted(validation.message));
    }

    Document &m_document;
    const FieldEntry &m_entry;
    const FieldDefinition &m_definition;
    std::string &m_out;
};

} // namespace

void describeField(Document &document, const Bytes &field, std::string &out) {
    const Answer<FieldEntry> entry = readField(document, field);
    if (entry) FieldWriter(document, *entry, out).write();
    if (entry.failed()) addUnread(document, "a field", entry.failure(), out);
}

void describeValueList(Document &document, const ValueList &list, std::string &out) {
    out += "value list " + asName(list.name);
    if (list.isFromField()) {
        // Fields of another file are named there.
        const Answer<std::string> path =
            list.file.empty() ? Answer<std::string>() : resolveFileReference(document, list.file);
        const Answer<Document *> other = path ? openDocument(*path) : Answer<Document *>();
        Document &holder = other ? **other : document;
        out += " from " + nameOf(holder, list.field);
        if (!list.second.field.empty()) out += " with " + nameOf(holder, list.second);
        if (!list.file.empty()) out += " in " + asName(fileReferenceName(document, list.file));
    }
    out += '\n';
    Text value;
    for (size_t at = 0; GetTextLine(list.values, 1, at, value);)
        out += "  " + fromText(value, '\\') + '\n';
}

void describeRelationship(Document &document, const Relationship &relationship, std::string &out) {
    out += "relationship " + asName(relationship.name) + '\n';
    if (!relationship.file.empty())
        out += "  file " + asName(fileReferenceName(document, relationship.file)) + '\n';
    const Answer<Document *> related = relatedDocument(document, relationship.key);
    out += "  match " + nameOf(document, {{}, relationship.masterField}) + " = " +
           (related ? nameOf(**related, {{}, relationship.relatedField}) : "?") + '\n';
    if (relationship.options & Relationship::CreatesRelated) out += "  create related\n";
    if (relationship.options & Relationship::DeletesRelated) out += "  delete related\n";
}

namespace {

// Only for people: what a layout shows.
void describeLayouts(Document &document, std::string &out) {
    for (const layouts::LayoutName &each : layouts::layoutNames(document)) {
        const Answer<layouts::Layout> layout = layouts::loadLayout(document, each.key);
        if (layout.failed()) addUnread(document, "layout " + asName(each.name), layout.failure(), out);
        if (!layout) continue;
        std::string fields;
        for (const auto &[key, objects] : layout->derived.ofField)
            if (!key.second.empty())
                fields += (fields.empty() ? ": " : ", ") + nameOf(document, {key.first, key.second});
        out += "# layout " + asName(each.name) + (layout->isList() ? " list" : "") + fields + '\n';
    }
}

void describeScripts(Document &document, std::string &out) {
    for (const ScriptName &each : scriptNames(document)) {
        const Answer<Script> script = loadScript(document, each.key);
        if (script.failed()) addUnread(document, "script " + asName(each.name), script.failure(), out);
        std::string steps;
        for (const Step &step : script ? script->steps : std::vector<Step>()) {
            const Text name = stepName(step.code);
            steps += (steps.empty() ? ": " : ", ") + (name.empty() ? "?" : fromText(name));
        }
        out += "# script " + asName(each.name) + steps + '\n';
    }
}

} // namespace

std::string describe(Document &document) {
    for (const Relationship &each : relationships(document))
        relatedDocument(document, each.key); // their fields have names
    std::string out;
    for (const ValueList &list : valueLists(document))
        describeValueList(document, list, out);
    for (const Bytes &field : fieldsInOrder(document))
        describeField(document, field, out);
    for (const Relationship &relationship : relationships(document))
        describeRelationship(document, relationship, out);
    describeLayouts(document, out);
    describeScripts(document, out);
    describeRecords(document, out);
    return out;
}

} // namespace maker
