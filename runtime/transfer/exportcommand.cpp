// File > Export records, and the step of the same name.
#include "runtime/documents/replacingfile.h"
#include "runtime/exchange/filetypes.h"
#include "runtime/transfer/exporting.h"
#include "runtime/transfer/transfer.h"
#include "runtime/windows/unseen.h"

#include <QFileInfo>
#include <algorithm>

namespace transfer {
using exchange::ExportField;
using exchange::ExportPlan;
using exchange::ExportRequest;

namespace {

constexpr int AskTitle = 3998, OneRepetition = 3901, NameOfSheet = 3909;

// What the step names, else what the user chooses.
bool chooseFile(const Document &document, const CommandCall &call, ExportRequest &request) {
    exchange::ExportSettings &settings = request.settings;
    if (!call.file.empty()) {
        request.path = call.file;
        settings.setType(call.name.empty()     ? Text(exchange::typeOfName(request.path, settings.type))
                         : call.name == "EDTN" ? "TABS"
                                               : call.name);
        return true;
    }
    FileRequest asked;
    asked.save = true;
    asked.path = QString::fromStdString(folderForFiles(document) + '/');
    asked.prompt = toQString(GetString(AskTitle));
    std::vector<std::string_view> types;
    for (const exchange::FileType &type : exchange::fileTypes()) {
        if (!type.write) continue;
        if (type.code == settings.type) asked.type = int(types.size());
        types.push_back(type.code);
        asked.types.push_back(exchange::forDialog(type));
    }
    for (;;) {
        if (!questions().file(asked)) return false;
        const QFileInfo named(asked.path);
        const QString ending = named.suffix().toLower();
        if (ending != "xlsx" && ending != "ods") break;
        questions().report({NameOfSheet, {}, toText(named.fileName())});
        asked.path = named.path() + '/' + named.completeBaseName() + ".csv";
    }
    request.path = asked.path.toStdString();
    settings.setType(Text(exchange::typeOfName(request.path, types[size_t(asked.type)])));
    return true;
}

// That it cannot be written is told before all the questions about its contents.
Failure tryFile(const std::string &path) {
    closeUnseen(path);
    return ReplacingFile(path).begin();
}

// How the layout shows numbers, dates and times; of a field that stands there twice, the front one counts.
void takeFormats(const Layout &layout, ExportRequest &request) {
    for (const LaidObject &object : layout.objects) {
        const bool typed = object.dataType >= NumberType && object.dataType <= TimeType;
        if (object.kind == LayoutObject::Field && typed)
            request.formats[MakeCatalogKey({object.relationship, object.field})] = object.data.field;
    }
}

bool hasRepetitions(Document &document, const ExportPlan &plan) {
    return std::ranges::any_of(plan.fields, [&](const ExportField &entry) {
        const Answer<FieldRef> field = resolveField(document, entry.field);
        return field && field->definition.options & Repeating && field->definition.repetitions > 1;
    });
}

Failure keep(Document &document, const ExportRequest &request) {
    Action action;
    if (Failure failure = exchange::writeExportSettings(document, request.settings)) return failure;
    if (Failure failure = exchange::writeExportOrder(document, request.order)) return failure;
    return action.commit();
}

Failure exportCommand(CommandCall &call) {
    Document &document = call.window->document();
    if (call.window->cursor().count() == 0) return Fail::NothingFound;
    if (call.options & Step::HasFile && call.file.empty()) return Fail::NoFile; // nor its folder
    ExportRequest request{
        .path = {}, .settings = exchange::exportSettings(document), .order = exchange::exportOrder(document)};
    if (!chooseFile(document, call, request)) return Fail::Stopped;
    if (Failure failure = tryFile(request.path)) return failure;
    if (showsDialog(call)) {
        if (!askExportOrder(document, request.order, request.settings)) return Fail::Stopped;
        if (Failure failure = keep(document, request)) return failure;
        const exchange::FileType *type = exchange::fileType(request.settings.type);
        if (type && !type->takesRepetitions && hasRepetitions(document, request.order))
            questions().report(OneRepetition);
    }
    if (!request.order.groupsBy.empty())
        if (const Failure failure = gatherGroups(*call.window, true)) return failure;
    takeFormats(call.window->layout(), request);
    std::vector<Failure> remarks;
    if (Failure failure = exchange::exportRecords(document, request, remarks)) return failure;
    Failure cutOff; // a script must not take the file for all of its records
    for (const Failure &remark : remarks) {
        if (remark.code == Fail::TooManyRows)
            cutOff = remark;
        else
            questions().report(remark);
    }
    return cutOff;
}

// Scripts hear from the command itself that there is nothing to export.
bool hasRecords(const CommandCall &call) {
    return dialogs::isScriptRunning() || call.window->cursor().count() > 0;
}

} // namespace

void addExportCommands() {
    using namespace Needs;
    static const CommandRow rows[] = {{Do::ExportRecords,
                                       Needs::Window | Needs::Browse | Needs::Paged | Needs::Export,
                                       Leave::Record, hasRecords, exportCommand, nullptr}};
    addCommands(rows);
}

} // namespace transfer
