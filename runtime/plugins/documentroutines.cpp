// Open files, their layouts and fields, and the commands that people have in their windows.
#include "runtime/plugins/filesettings.h"
#include "runtime/plugins/host.h"

#include "platform/profile/profile.h"

namespace plugins {
namespace {

int32_t none(char *buffer, int32_t size) {
    giveUtf8({}, buffer, size);
    return -1;
}

// Those with windows, the front one first.
std::vector<Document *> shown() {
    std::vector<Document *> all;
    DocumentWindow *front = frontWindow();
    if (front) all.push_back(&front->document());
    for (Document *document : openDocuments())
        if (windowOf(*document) && (!front || document != &front->document())) all.push_back(document);
    return all;
}

Answer<FieldRef> fieldOf(TBDocument number, const char *name) {
    Document *document = documentById(number);
    const Answer<CatalogKey> key = document ? findFieldByName(*document, take(name)) : Answer<CatalogKey>();
    return key ? resolveField(*document, *key, !ReadingOnly::isOn()) : Answer<FieldRef>();
}

template <int menu, int item> int16_t command(TBDocument document) {
    CommandCall call;
    call.window = windowById(document);
    if (!call.window || ReadingOnly::isOn()) return TBNotOffered;
    return perform({menu, item}, call).code;
}
#define COMMAND(which) command<which.menu, which.item>

std::string fileName(const Document &document) {
    return document.path().substr(document.path().rfind('/') + 1);
}

void addFiles(TBRoutines &all) {
    all.CountDocumentWindows = [] { return int16_t(shown().size()); };
    all.GetDocumentWindowByIndex = [](int16_t number, char *title, int32_t size) {
        const std::vector<Document *> documents = shown();
        giveUtf8({}, title, size);
        if (number < 1 || documents.empty()) return 0;
        const Document &document = *documents[std::min(size_t(number), documents.size()) - 1];
        give(document.title(), title, size);
        return document.id();
    };
    all.GetDocumentPath = [](TBDocument number, char *path, int32_t size) {
        const Document *document = documentById(number);
        return document ? giveUtf8(document->path(), path, size) : none(path, size);
    };
    all.OpenDocumentByPath = [](const char *path) {
        if (!path || ReadingOnly::isOn()) return 0;
        const Answer<Document *> document = openDocument(path);
        if (!document) return 0;
        present(**document);
        return (*document)->id();
    };
    all.CloseDocumentWindow = [](TBDocument number) {
        Document *document = documentById(number);
        if (!document || ReadingOnly::isOn()) return int16_t(TBNotOffered);
        return ActiveEdit::leave() ? closeFile(*document).code : int16_t(Fail::Stopped);
    };
    all.GetDocumentWindowTitle = [](TBDocument number, char *title, int32_t size) {
        const Document *document = documentById(number);
        return document ? give(document->title(), title, size) : none(title, size);
    };
    all.GetDocumentPassword = [](TBDocument, char *password, int32_t size) {
        return giveUtf8({}, password, size);
    };
    all.GetCurrentUserName = [](char *name, int32_t size) {
        return give(documentSettings().userName, name, size);
    };
    all.GetApplicationInfo = [](char *folder, int32_t size) {
        return giveUtf8(programFolder().toStdString(), folder, size);
    };
    all.GetDocumentInfo = [](TBDocument number, TBDocumentInfo *info) {
        constexpr uint32_t ReadOnly = 0x10000, HasWindow = 0x20000, HasSettings = 0x200000;
        Document *document = documentById(number);
        if (!document || !info) return uint8_t(0);
        info->flags = document->privileges() | (document->readOnly() ? ReadOnly : 0) |
                      (windowOf(*document) ? HasWindow : 0) |
                      (hasSettingsFor(*document, calledPlugin()) ? HasSettings : 0);
        giveUtf8(fileName(*document), info->name, sizeof info->name);
        giveUtf8(document->path(), info->path, sizeof info->path);
        return uint8_t(1);
    };
    all.NextOpenDocument = [](TBDocument number) {
        const std::vector<Document *> &open = openDocuments();
        const auto at = std::ranges::find(open, number, &Document::id);
        const auto next = number == 0 ? open.begin() : at == open.end() ? at : at + 1;
        return next == open.end() ? 0 : (*next)->id();
    };
    all.FindDocumentByName = [](const char *name) {
        for (const Document *document : openDocuments())
            if (EqualString(take(fileName(*document).c_str()), take(name))) return document->id();
        return 0;
    };
    all.GetPrivilegeFlags = [](TBDocument number) {
        const Document *document = documentById(number);
        return document ? document->privileges() : uint16_t(0);
    };
    all.IsDocumentReadOnly = [](TBDocument number) {
        const Document *document = documentById(number);
        return uint8_t(document && document->readOnly());
    };
}

void addLayoutsAndFields(TBRoutines &all) {
    all.GetCurrentLayoutKey = [](TBDocument number) {
        DocumentWindow *window = windowById(number);
        if (!window) return int16_t(0);
        const std::vector<LayoutName> layouts = layoutNames(window->document());
        const auto at = std::ranges::find(layouts, window->layout().key, &LayoutName::key);
        return at == layouts.end() ? int16_t(0) : int16_t(at - layouts.begin() + 1);
    };
    all.LayoutNumberToName = [](TBDocument number, int16_t layout, char *name, int32_t size) {
        Document *document = documentById(number);
        const std::vector<LayoutName> layouts = document ? layoutNames(*document) : std::vector<LayoutName>();
        if (layout < 1 || size_t(layout) > layouts.size()) return none(name, size);
        return give(layouts[size_t(layout) - 1].name, name, size);
    };
    all.LayoutNameToNumber = [](TBDocument number, const char *name) {
        Document *document = documentById(number);
        const std::vector<LayoutName> layouts = document ? layoutNames(*document) : std::vector<LayoutName>();
        const auto at = std::ranges::find(layouts, take(name), &LayoutName::name);
        return at == layouts.end() ? int16_t(0) : int16_t(at - layouts.begin() + 1);
    };
    all.GetFieldRefName = [](TBDocument number, int16_t field, char *name, int32_t size) {
        Document *document = documentById(number);
        const std::vector<Bytes> fields = document ? fieldsInOrder(*document) : std::vector<Bytes>();
        if (field < 1 || size_t(field) > fields.size()) return none(name, size);
        return give(fieldName(*document, {{}, fields[size_t(field) - 1]}), name, size);
    };
    all.GetFieldType = [](TBDocument document, const char *name) {
        const Answer<FieldRef> field = fieldOf(document, name);
        return field ? int16_t(field->definition.dataType) : int16_t(0);
    };
    all.GetFieldRepetitions = [](TBDocument document, const char *name) {
        const Answer<FieldRef> field = fieldOf(document, name);
        return field ? int16_t(std::max<uint16_t>(1, field->definition.repetitions)) : int16_t(0);
    };
    all.FindFieldRefByName = [](TBDocument document, const char *name) {
        return uint8_t(bool(fieldOf(document, name)));
    };
    all.FieldAccessAllowed = [](TBDocument document, const char *name) {
        const Answer<FieldRef> field = fieldOf(document, name);
        return field ? field->definition.state : uint8_t(0);
    };
}

void addCommandRoutines(TBRoutines &all) {
    all.CommitActiveEdit = [] {
        return ReadingOnly::isOn() ? int16_t(TBNotOffered) : int16_t(ActiveEdit::leave() ? 0 : Fail::Stopped);
    };
    all.CommitCurrentRecord = [](TBDocument) { return routines().CommitActiveEdit(); };
    all.GoToRecordCommand = [](TBDocument document, int32_t number) {
        DocumentWindow *window = windowById(document);
        if (!window || ReadingOnly::isOn()) return int16_t(TBNotOffered);
        const bool isThere = number >= 1 && number <= window->cursor().count();
        return int16_t(isThere && window->goToRecord(number) ? 0 : Fail::NoRecord);
    };
    all.GetFoundCount = [](TBDocument number) {
        Document *document = documentById(number);
        return document ? RecordCursor(*document, shownList(*document)).count() : 0;
    };
    all.NewRecordCommand = COMMAND(Do::NewRecord);
    all.DeleteRecordCommand = COMMAND(Do::DeleteRecord);
    all.DeleteAllRecordsCommand = COMMAND(Do::DeleteAllRecords);
    all.PerformFindCommand = COMMAND(Do::PerformFind);
    all.FindAllCommand = all.ShowAllRecords = COMMAND(Do::FindAll);
    all.FindOmittedCommand = COMMAND(Do::FindOmitted);
    all.OmitMultipleCommand = COMMAND(Do::OmitSeveral);
    all.FindScriptKeyByName = [](TBDocument number, const char *name) {
        Document *document = documentById(number);
        return uint8_t(document && !scriptByName(*document, take(name)).empty());
    };
    all.PerformScriptNow = [](TBDocument number, const char *name) {
        Document *document = documentById(number);
        if (!document || ReadingOnly::isOn()) return int16_t(TBNotOffered);
        if (state() == State::Running) return int16_t(TBNotOffered); // it would go on in another record
        return startScript(*document, scriptByName(*document, take(name))).code;
    };
    all.GetPluginInterfaceVersion = [](int32_t *version) {
        if (version) *version = 0x00100103;
    };
    constexpr uint8_t Captured = 2;
    all.GetScriptAlertFlags = [] { return dialogs::doesScriptHearErrors() ? Captured : uint8_t(0); };
    all.SetScriptAlertFlags = [](uint8_t flags) { dialogs::hideErrors(flags != 0); };
}

} // namespace

void addDocumentRoutines(TBRoutines &all) {
    addFiles(all);
    addLayoutsAndFields(all);
    addCommandRoutines(all);
}

} // namespace plugins
