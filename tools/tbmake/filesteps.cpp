// Steps that read and write files, and print.
#include "runtime/exchange/filetypes.h"
#include "tools/tbmake/stepreader.h"

#include <algorithm>

namespace maker {
namespace {

using exchange::CharacterSet;

std::string_view typeEndingIn(Words &words) {
    const std::string ending = words.name("the ending of its files, as in csv");
    const std::string_view type = exchange::typeOfName("x." + ending, {});
    if (type.empty()) words.mistake("no type of file ends in \"" + ending + "\".");
    return type;
}

CharacterSet characters(Words &words) {
    constexpr std::pair<const char *, CharacterSet> Sets[] = {
        {"utf-8", exchange::Utf8Set}, {"windows", exchange::WindowsSet}, {"dos", exchange::DosSet}};
    for (const auto &[name, set] : Sets)
        if (words.take(name)) return set;
    words.mistake("here follows utf-8, windows or dos.");
}

// Whatever is said of an exchange makes it independent of what people chose last.
KeptSettings::Import &import(Reader &it) {
    it.step.options |= Step::RestoresSettings;
    if (!it.kept.import) it.kept.import.emplace().settings.byNames = true;
    return *it.kept.import;
}
KeptSettings::Export &exports(Reader &it) {
    it.step.options |= Step::RestoresSettings;
    if (!it.kept.exports) it.kept.exports.emplace();
    return *it.kept.exports;
}

// A type belongs to the step where that names the file: further steps may share the other settings.
void importType(Reader &it) {
    Text &type = import(it).settings.type;
    const Text said(typeEndingIn(it.words));
    it.step.file.empty() ? void(type = said) : it.setName(said);
}
void importReplacing(Reader &it) {
    import(it).settings.replaces = true;
}
void importFields(Reader &it) {
    KeptSettings::Import &kept = import(it);
    kept.settings.byNames = false;
    while (!it.atEnd()) {
        const std::string name = it.words.name("the field for the next column, or -");
        const CatalogKey field = name == "-" ? CatalogKey() : fieldNamed(it.place, it.words.line(), name);
        if (!field.relationship.empty())
            it.words.mistake("records are imported into fields of their own file.");
        kept.order.push_back({field.field, !field.field.empty()});
    }
}
void importSplitting(Reader &it) {
    import(it).settings.splits = true;
}
void importAutomatic(Reader &it) {
    import(it).settings.automatic = true;
}
void importCharacters(Reader &it) {
    import(it).settings.characterSet = characters(it.words);
}

void exportType(Reader &it) {
    exchange::ExportSettings &settings = exports(it).settings;
    const Text said(typeEndingIn(it.words));
    it.step.file.empty() ? settings.setType(said) : it.setName(said);
}
void addGroup(exchange::ExportPlan &plan, const CatalogKey &field) {
    if (!std::ranges::count(plan.groupsBy, field)) plan.groupsBy.push_back(field);
}
CatalogKey group(Reader &it) {
    return fieldNamed(it.place, it.words.line(), it.words.name("the field that the records are sorted by"));
}
void exportFields(Reader &it) {
    exchange::ExportPlan &plan = exports(it).plan;
    while (!it.atEnd()) {
        exchange::ExportField field{fieldNamed(it.place, it.words.line(), it.words.name("the next field"))};
        if (it.words.take("per")) addGroup(plan, field.groupBy = group(it));
        plan.fields.push_back(field);
    }
}
void exportGroups(Reader &it) {
    while (!it.atEnd())
        addGroup(exports(it).plan, group(it));
}
void exportFormatted(Reader &it) {
    exports(it).settings.formatted = true;
}
void exportCharacters(Reader &it) {
    exports(it).settings.characterSet = characters(it.words);
}

template <char kind> void copyAs(Reader &it) {
    if (it.step.file.empty())
        it.words.mistake(
            "the copy's file stands first; without one it is asked for, and what becomes of it.");
    it.setName(Bytes(1, kind));
}

} // namespace

const std::vector<Further> ImportWords{{"type", 0, importType},
                                       {"replace", 0, importReplacing},
                                       {"fields", 0, importFields},
                                       {"split repetitions", 0, importSplitting},
                                       {"automatic values", 0, importAutomatic},
                                       {"characters", 0, importCharacters}},
    ExportWords{{"type", 0, exportType},
                {"fields", 0, exportFields},
                {"groups", 0, exportGroups},
                {"formatted", 0, exportFormatted},
                {"characters", 0, exportCharacters}},
    CopyWords{{"whole", 0, copyAs<0>}, {"compacted", 0, copyAs<1>}, {"without records", 0, copyAs<2>}};

void readFile(Reader &it) {
    if (!it.atEnd()) it.takeFile();
}

void readImport(Reader &it) {
    if (it.atEnd()) return;
    it.takeFile();
    import(it);
}

void readExport(Reader &it) {
    if (it.atEnd()) return;
    const std::string name = Words(it.words).name("the file's name");
    it.takeFile();
    it.setName(Bytes(exchange::typeOfName(name, exports(it).settings.type)));
}

void completeExport(Reader &it) {
    if (!it.kept.exports) return;
    exchange::ExportSettings &settings = it.kept.exports->settings;
    const Text type = it.step.file.empty() ? settings.type : it.step.name;
    const exchange::FileType *known = exchange::fileType(type);
    if (const CharacterSet said = settings.characterSet;
        said != exchange::Utf8Set && known && known->ownSet) {
        settings.setType(type); // else it would take its own characters
        settings.characterSet = said;
    }
    if (!it.kept.exports->plan.fields.empty()) return;
    for (const Bytes &key : fieldsInOrder(it.place.document)) {
        FieldDefinition field;
        const bool known = GetFieldDefinition(it.place.document, key, field);
        if (known && (field.dataType != ContainerType || type == exchange::SolutionType))
            it.kept.exports->plan.fields.push_back({{{}, key}});
    }
}

void readStepPaper(Reader &it) {
    Words said = it.words;
    pages::Setup setup;
    setup.hasPaper = false;
    setup.width = 0;
    while (readPaper(it.words, setup))
        it.step.options |= Step::RestoresSettings;
    if (!(it.step.options & Step::RestoresSettings)) return;
    if (setup.width == 0) { // without a size, what is said changes the file's paper
        setup = {};
        setup.hasPaper = false;
        setup.takePaper(pages::readSetup(it.place.document.lists(), at::PageSetup).valueOr({}));
        while (readPaper(said, setup)) {
        }
    }
    it.kept.paper = setup;
}

} // namespace maker
