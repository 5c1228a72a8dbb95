// Steps that go to records, find, sort, and change what fields hold.
#include "embedding/embedding.h"
#include "tools/tbmake/stepreader.h"

#include <algorithm>

namespace maker {
namespace {

Bytes numberedName(int kind, int number) {
    return ByteWriter().u8(unsigned(kind)).u32(uint32_t(number)).bytes();
}

} // namespace

void readRecord(Reader &it) {
    constexpr std::pair<const char *, Step::Place> Targets[] = {
        {"first", Step::First}, {"last", Step::Last}, {"previous", Step::Previous}, {"next", Step::Next}};
    for (const auto &[words, target] : Targets)
        if (it.words.take(words)) return it.setName(Bytes(1, char(target)));
    if (it.words.take("by")) return it.takeField();
    const bool asks = it.words.take("ask");
    const int number =
        asks ? 1 : it.words.number("first, last, previous, next, ask, by FIELD or the record's number");
    it.setName(numberedName(Step::ByNumber, number));
    if (!asks) it.step.options |= Step::WithoutDialog;
}

// Without one the record is left.
void readField(Reader &it) {
    if (!it.atEnd()) it.takeField();
}

void readOmitted(Reader &it) {
    if (it.atEnd()) return;
    it.setName(numberedName(0, it.words.number("how many records")));
    it.step.options |= Step::WithoutDialog;
}

// "sort by Scadenza Fase in Fasi Numero down Totali": summaries order the groups.
void readOrder(Reader &it) {
    if (!it.words.take("by")) return;
    it.step.options |= Step::RestoresSettings | Step::WithoutDialog;
    SortOrder &order = it.kept.sortOrder.emplace();
    do {
        SortField by;
        by.field = fieldNamed(it.place, it.words.line(), it.words.name("the field to sort by"));
        demand(checkSortField(it.place.document, order, by.field), it.words.line());
        const Answer<FieldRef> field = resolveField(it.place.document, by.field);
        by.isSummary = field && field->definition.storageKind == FieldDefinition::Summary;
        if (it.words.take("down")) {
            by.order = SortField::Down;
        } else if (!by.isSummary && it.words.take("in")) {
            by.order = SortField::ByList;
            by.valueList = valueListNamed(it.place, it.words);
        }
        const auto behind =
            by.isSummary ? order.end() : std::ranges::find(order, true, &SortField::isSummary);
        order.insert(behind, by);
    } while (!it.atEnd());
}

// "Situazione Scaduta Totale >100 or Fase Bozza omit Totale 0"
void readRequests(Reader &it) {
    if (it.atEnd()) return;
    it.step.options |= Step::RestoresSettings;
    std::vector<Request> &requests = it.kept.requests.emplace(1);
    while (!it.atEnd()) {
        const bool omits = it.words.take("omit");
        if (omits || it.words.take("or")) {
            if (!requests.back().wishes.empty()) requests.emplace_back();
            requests.back().omits = omits;
        }
        const CatalogKey field =
            fieldNamed(it.place, it.words.line(), it.words.name("the field to look into"));
        requests.back().wishes.push_back({field, it.words.text("what to look for")});
    }
}

// "set Totale = 3", "insert result Nota all = DataOdierna"; without a field: where the person is.
void readValue(Reader &it) {
    const auto takeAll = [&] {
        if (it.step.code == Step::InsertResult && it.words.take("all")) it.step.options |= Step::SelectsAll;
    };
    takeAll();
    if (!it.words.take("=")) {
        it.takeField();
        takeAll();
        if (!it.words.take("=")) it.words.mistake("here follows: = FORMULA");
    }
    it.step.parameters = readFormula(it.place, it.words);
}

// A replacement is worked out for the records that get it: those of a related field lie in another file.
static Bytes readReplacingFormula(Reader &it) {
    const Answer<FieldRef> field = resolveField(it.place.document, SplitCatalogKey(it.step.name));
    Place home{*demand(field, it.words.line(), "no such field.").document, it.place.folder, it.place.words,
               it.place.looks};
    return readFormula(home, it.words);
}

// Asks how, unless it is told.
void readReplacement(Reader &it) {
    it.takeField();
    const bool asks = it.words.take("with dialog");
    Replacement replacement;
    if (it.words.take("=")) {
        replacement.kind = Replacement::Formula;
        fromParameters(readReplacingFormula(it), replacement.formula);
    } else if (it.words.take("with serials")) {
        replacement.kind = Replacement::Serials;
        replacement.asField = it.atEnd() || it.words.follows("keep next");
        if (!replacement.asField) replacement.first = it.words.text("the first number");
        if (!replacement.asField && it.words.take("by")) replacement.step = it.words.number("the step");
        replacement.keepsNext = it.words.take("keep next") || replacement.asField;
    } else if (!it.words.take("with contents")) {
        return;
    }
    it.step.parameters = toStored(replacement);
    if (!asks) it.step.options |= Step::WithoutDialog;
}

void readText(Reader &it) {
    it.step.parameters = it.words.text("the text");
}

// A picture or a film
void readContents(Reader &it) {
    if (!it.atEnd()) it.takeFile();
}

// "insert object note", "insert object Listino.pdf as reference as icon"
void readObject(Reader &it) {
    // Notes are the only objects that begin empty.
    constexpr TbOleClass Note{
        {0x42, 0x90, 0x2B, 0xE5, 0x2E, 0x66, 0x9F, 0x46, 0x93, 0x1A, 0xA7, 0x5E, 0x88, 0xC3, 0xC8, 0x92}};
    if (it.atEnd()) return;
    const bool isNew = it.words.take("note");
    if (!isNew) it.takeFile();
    int flags = isNew ? TbOleInsertNew : it.words.take("as reference") ? TbOleInsertLink : TbOleInsertFile;
    if (it.words.take("as icon")) flags |= TbOleInsertAsIcon;
    const TbOleClass kind = isNew ? Note : TbOleClass{};
    it.step.parameters = ByteWriter()
                             .u32(uint32_t(flags))
                             .raw({reinterpret_cast<const char *>(kind.bytes), sizeof kind.bytes})
                             .bytes();
    it.step.options |= Step::WithoutDialog;
}

} // namespace maker
