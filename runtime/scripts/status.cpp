#include "runtime/scripts/status.h"

#include "runtime/documents/sight.h"
#include "runtime/formulas/files.h"
#include "runtime/pages/output.h"
#include "runtime/records/indexlist.h"
#include "runtime/scripts/engine.h"

#include <QGuiApplication>
#include <QScreen>
#include <algorithm>

namespace scripts {
namespace {

using formulas::Asks;
using formulas::Call;
using formulas::fileOf;
using formulas::lineOf;
using formulas::linesResult;
using formulas::numberResult;
using formulas::Tells;
using formulas::textResult;

// ---- The state of the window and of the script

DocumentWindow *windowOfCall(const Call &call) {
    return windowOf(call.document);
}

// The field in edit, when it is one of the window's.
const LayoutObject *editedObject(const Call &call) {
    DocumentWindow *window = windowOfCall(call);
    if (!window || ActiveEdit::host() != window || ActiveEdit::place().object < 0) return nullptr;
    return &window->layout().objects[size_t(ActiveEdit::place().object)];
}

bool isScriptOpen() {
    return state() != State::Idle;
}

int layoutNumber(const Call &call) {
    DocumentWindow *window = windowOfCall(call);
    const std::vector<LayoutName> all = layoutNames(call.document);
    const auto at = window ? std::ranges::find(all, window->layout().key, &LayoutName::key) : all.end();
    return at == all.end() ? 0 : int(at - all.begin()) + 1;
}

int mode(const Call &call) {
    DocumentWindow *window = windowOfCall(call);
    return window ? std::min(int(window->mode()), 2) : 0;
}

int requestCount(const Call &call) {
    const bool asks = mode(call) == Find || hasCriteria(call.document);
    return asks ? RecordCursor(call.document, RequestList).count() : 0;
}

int keysHeld() {
    const int held = heldModifiers();
    return (held & ShiftKey ? 1 : 0) + (held & CommandKey ? 4 : 0) + (held & OptionKey ? 8 : 0);
}

QSize screenSize() {
    const QScreen *screen = QGuiApplication::primaryScreen();
    return screen ? screen->size() * screen->devicePixelRatio() : QSize();
}

Text editedField(const Call &call) {
    const LayoutObject *object = editedObject(call);
    return object ? fieldName(call.document, {object->relationship, object->field, 1}) : Text();
}

struct NumberStatus {
    Tells what;
    double (*value)(const Call &);
};
const NumberStatus Numbers[] = {
    {Tells::LastError, [](const Call &) { return isScriptOpen() ? double(Engine::one().lastError) : 0; }},
    {Tells::LayoutCount, [](const Call &call) { return double(layoutNames(call.document).size()); }},
    {Tells::LayoutNumber, [](const Call &call) { return double(layoutNumber(call)); }},
    {Tells::MessageChoice,
     [](const Call &) { return isScriptOpen() ? double(Engine::one().messageChoice) : 0; }},
    {Tells::Mode, [](const Call &call) { return double(mode(call)); }},
    {Tells::PageNumber,
     [](const Call &call) {
         return mode(call) == 2 ? std::max(1.0, double(windowOfCall(call)->pages().number)) : 0;
     }},
    {Tells::RowNumber,
     [](const Call &call) {
         DocumentWindow *window = windowOfCall(call);
         return window ? double(inUse(*window).number) : 0;
     }},
    {Tells::Repetition,
     [](const Call &call) { return editedObject(call) ? double(ActiveEdit::place().repetition) : 0; }},
    {Tells::RequestCount, [](const Call &call) { return double(requestCount(call)); }},
    {Tells::ColourDepth,
     [](const Call &) {
         return QGuiApplication::primaryScreen() ? double(QGuiApplication::primaryScreen()->depth()) : 0;
     }},
    {Tells::ScreenHeight, [](const Call &) { return double(screenSize().height()); }},
    {Tells::ScreenWidth, [](const Call &) { return double(screenSize().width()); }},
    {Tells::KeysHeld, [](const Call &) { return double(keysHeld()); }},
};

struct TextStatus {
    Tells what;
    Text (*value)(const Call &);
};
const TextStatus Texts[] = {
    {Tells::FieldName, editedField},
    {Tells::LayoutName,
     [](const Call &call) { return windowOfCall(call) ? windowOfCall(call)->layout().name : Text(); }},
    {Tells::PrinterName, [](const Call &) { return pages::usualPrinter(); }},
    {Tells::ScriptName,
     [](const Call &) {
         return isScriptOpen() && Engine::one().current() ? Engine::one().current()->name : Text();
     }},
    {Tells::NetworkName, [](const Call &) { return Text(); }}, // there is no network module
};

// ---- What a file consists of

Answer<Layout> layoutOf(const Call &call) {
    Document *file = fileOf(call);
    const Text name = lineOf(call, 1);
    if (!file) return {};
    for (const LayoutName &each : layoutNames(*file))
        if (EqualString(each.name, name)) return loadLayout(*file, each.key);
    return {};
}

Answer<FieldValue> layoutNamesOf(const Call &call) {
    Document *file = fileOf(call);
    if (!file) return textResult(call, {});
    return linesResult(call, layoutNames(*file), [](const LayoutName &layout) { return layout.name; });
}

Answer<FieldValue> scriptNamesOf(const Call &call) {
    Document *file = fileOf(call);
    if (!file) return textResult(call, {});
    return linesResult(call, scriptNames(*file), [](const ScriptName &script) { return script.name; });
}

// Of a layout; of the whole file when none is named.
Answer<FieldValue> fieldNamesOf(const Call &call) {
    Document *file = fileOf(call);
    if (!file) return textResult(call, {});
    if (call.arguments[1].isEmpty())
        return linesResult(call, fieldsInOrder(*file),
                           [&](const Bytes &field) { return fieldName(*file, {{}, field, 1}); });
    std::vector<Text> names;
    const Answer<Layout> layout = layoutOf(call);
    for (const LayoutObject &object : layout ? layout->objects : std::vector<LaidObject>())
        if (object.kind == LayoutObject::Field)
            names.push_back(fieldName(*file, {object.relationship, object.field, 1}));
    return linesResult(call, names, [](const Text &name) { return name; });
}

// Values typed by the list's author, or those of its field.
Answer<FieldValue> valueListItemsOf(const Call &call) {
    Document *file = fileOf(call);
    const Answer<ValueList> list = file ? valueListByName(*file, lineOf(call, 1)) : Answer<ValueList>();
    const Answer<std::vector<Choice>> choices =
        list ? choicesOf(*file, list->key) : Answer<std::vector<Choice>>();
    if (choices.failure().code == Fail::FieldHidden && ToBeStored::isOn())
        return fieldFailure(Fail::FieldHidden, **sourceOf(*file, *list), list->field);
    if (!choices) return textResult(call, {});
    return linesResult(call, *choices, [](const Choice &choice) { return choice.value; });
}

// What the first object of a field on a layout is like.
template <Text (*tell)(Document &, const Layout &, int object)>
Answer<FieldValue> objectInfo(const Call &call) {
    Document *file = fileOf(call);
    const Answer<Layout> layout = layoutOf(call);
    const Answer<CatalogKey> field = file ? findFieldByName(*file, lineOf(call, 2)) : Answer<CatalogKey>();
    if (!layout || !field) return textResult(call, {});
    for (size_t i = 0; i < layout->objects.size(); ++i) {
        const LayoutObject &object = layout->objects[i];
        if (object.kind == LayoutObject::Field && object.field == field->field &&
            object.relationship == field->relationship)
            return textResult(call, tell(*file, *layout, int(i)));
    }
    return textResult(call, {});
}

Text styleOf(Document &file, const Layout &layout, int index) {
    constexpr const char *styles[] = {"Standard",     "Popuplist ", "Popupmenu ", "Checkbox ",
                                      "RadioButton ", "Scrolling",  "Selectlist "};
    const LayoutObject &object = layout.objects[size_t(index)];
    if (object.displayStyle >= std::size(styles)) return {};
    Text style = styles[object.displayStyle];
    if (style.back() == ' ')
        style += itemName(file, ItemStore::ValueLists, layout.objects[size_t(index)].data.field.valueList);
    return style;
}

Text repetitionsOf(Document &, const Layout &layout, int index) {
    const int repetitions = layout.objects[size_t(index)].repetitions;
    return std::to_string(std::abs(repetitions)) + (repetitions < 0 ? " horizontal" : " vertical");
}

Text placeOfObject(Document &, const Layout &layout, int index) {
    const LayoutObject &object = layout.objects[size_t(index)];
    Text place;
    for (const int edge : {object.rect.left, object.rect.top, object.rect.right, object.rect.bottom})
        place += std::to_string(edge) + ' ';
    return place + std::to_string(object.rotation / 10);
}

} // namespace

void addStatusFunctions() {
    for (const NumberStatus &each : Numbers)
        formulas::setFunction(each.what, [&each](const Call &call) -> Answer<FieldValue> {
            return numberResult(call, each.value(call));
        });
    for (const TextStatus &each : Texts)
        formulas::setFunction(each.what, [&each](const Call &call) -> Answer<FieldValue> {
            return textResult(call, each.value(call));
        });
    formulas::setFunction(Asks::LayoutNames, layoutNamesOf);
    formulas::setFunction(Asks::FieldNames, fieldNamesOf);
    formulas::setFunction(Asks::ValueListItems, valueListItemsOf);
    formulas::setFunction(Asks::ScriptNames, scriptNamesOf);
    formulas::setFunction(Asks::FieldStyle, objectInfo<styleOf>);
    formulas::setFunction(Asks::FieldRepetitions, objectInfo<repetitionsOf>);
    formulas::setFunction(Asks::FieldBounds, objectInfo<placeOfObject>);
}

} // namespace scripts
