// Making layouts, copying and deleting them, their set-up and their order in the menu.
#include "runtime/commands/fieldrows.h"
#include "runtime/design/design.h"
#include "runtime/design/labels.h"
#include "runtime/design/layoutmode.h"
#include "runtime/dialogs/names.h"
#include "runtime/layouts/newfields.h"
#include "runtime/layouts/taborder.h"
#include "runtime/pages/setup.h"
#include "runtime/upkeep/uses.h"

#include <cmath>

namespace design {
namespace {

constexpr int Ok = 1, Cancel = 2, LongestName = 63, Texts = 8310;

enum Type { Form = 1, SinglePage, ListOfFields, ListInRows, Labels, Letter, Blank };

// ---- Which fields

std::optional<std::vector<CatalogKey>> askFields(Document &document) {
    enum Item { All = 3, Chosen = 9, Move = 4, Files = 5 };
    const FileChoices files(document);
    dialogs::Dialog dialog(501);
    dialog.setChoices(Files, files.names());
    dialog.list(All)->setDoubleClickItem(Move);
    dialog.list(Chosen)->setDoubleClickItem(Move);
    dialog.list(Chosen)->setReorder(true);
    const auto show = [&] {
        Document *home = files.document(dialog.choice(Files));
        dialog.list(All)->setRows(home ? fieldRows(*home, [](const FieldDefinition &) { return true; })
                                       : std::vector<dialogs::Row>());
    };
    show();
    for (;;) {
        dialogs::List &all = *dialog.list(All), &chosen = *dialog.list(Chosen);
        dialog.enable(Ok, chosen.count() > 0);
        dialog.enable(Move, all.selected() >= 0 || chosen.selected() >= 0);
        dialog.setText(Move, GetIndString(12, chosen.selected() >= 0 ? 4 : 3));
        switch (const int item = dialog.next()) {
        case Cancel:
            return {};
        case Files:
            show();
            break;
        case All:
        case Chosen:
            if (dialog.list(item)->selected() >= 0) dialog.list(item == All ? Chosen : All)->select(-1);
            break;
        case Move:
            if (chosen.selected() >= 0) {
                chosen.removeRow(chosen.selected());
            } else if (all.selected() >= 0) {
                const CatalogKey field{files.relationship(dialog.choice(Files)), all.selectedKey()};
                if (chosen.find(MakeCatalogKey(field)) < 0)
                    chosen.insertRow(-1, {{fieldName(document, field)}, MakeCatalogKey(field)});
                all.select(std::min(all.selected() + 1, all.count() - 1)); // ready for the next one
            }
            break;
        case Ok:
            std::vector<CatalogKey> fields;
            for (const dialogs::Row &row : chosen.rows())
                fields.push_back(SplitCatalogKey(row.key));
            return fields;
        }
    }
}

// ---- Texts with fields in them, for labels and letters

std::optional<Text> askMerged(Document &document) {
    enum Item { Fields = 3, Insert = 4, Files = 5, Merged = 12 };
    const FileChoices files(document);
    dialogs::Dialog dialog(5290);
    dialog.setChoices(Files, files.names());
    dialog.list(Fields)->setDoubleClickItem(Insert);
    const auto show = [&] {
        Document *home = files.document(dialog.choice(Files));
        dialog.list(Fields)->setRows(
            home ? fieldRows(*home,
                             [](const FieldDefinition &field) { return field.dataType != ContainerType; })
                 : std::vector<dialogs::Row>());
    };
    show();
    for (;;) {
        dialog.enable(Ok, !dialog.text(Merged).empty());
        dialog.enable(Insert, dialog.list(Fields)->selected() >= 0);
        const int item = dialog.next();
        if (item == Cancel) return {};
        if (item == Ok) return dialog.text(Merged);
        if (item == Files) show();
        if (item == Insert && dialog.list(Fields)->selected() >= 0)
            dialog.insertText(Merged, "<<" +
                                          fieldName(document, {files.relationship(dialog.choice(Files)),
                                                               dialog.list(Fields)->selectedKey()}) +
                                          ">>");
    }
}

// ---- The kinds of layouts

// Names above, values below them in the same columns. `inRows`: as wide as a page, else as wide as a layout
// may be.
void addList(Document &document, Layout &layout, const std::vector<CatalogKey> &fields, bool inRows) {
    constexpr int Left = 10, Gap = 8, Edge = 3, PictureHeight = 61, FooterHeight = 30;
    const int widest =
        std::min(inRows ? printableArea(document, layout).width() : WidestLayout, WidestLayout - Left);
    const documents::TextFormat text = defaultFormats(document).text;
    const documents::TextFormat bold =
        textFormat(document, {document.localFont(text.font), text.size, Face::Bold});
    const int height = text.lineHeight + 4;
    struct Column {
        CatalogKey field;
        Rect16 name, value; // from the tops of their parts
    };
    std::vector<Column> columns;
    int left = Left, name = Edge, value = Edge, deepest = height;
    for (const CatalogKey &field : fields) {
        const Answer<FieldRef> found = resolveField(document, field);
        const int type = found ? found->definition.dataType : int(TextType),
                  deep = type == ContainerType ? PictureHeight : height;
        const int title = widthFor(document, fieldName(document, field), bold);
        const int width = std::min(std::max(type == TextType ? 120 : 80, title), widest - Left);
        if (left > Left && left + width > widest) {
            left = Left, name += height, value += deepest;
            deepest = height;
        }
        deepest = std::max(deepest, deep);
        if (name + height + value + deepest + 2 * Edge + FooterHeight > HighestLayout)
            break; // there is no more room
        const auto box = [&](int top, int tall) {
            return Rect16{int16_t(left), int16_t(top), int16_t(left + width), int16_t(top + tall - 2)};
        };
        columns.push_back({field, box(name, height), box(value, deep)});
        left += width + Gap;
    }
    const int header = name + height + Edge;
    addPart(layout, Header, header);
    addPart(layout, Body, value + deepest + Edge);
    addPart(layout, Footer, FooterHeight);
    for (const Column &column : columns) {
        const int title = addText(document, layout, fieldName(document, column.field), column.name, bold);
        layout.objects[size_t(title)].textFlags &= uint16_t(~Merges); // a name is a name
        addField(document, layout, column.field, offsetRect(column.value, 0, header));
    }
    layout.header.flags |= ListView;
}

// It looks the same whatever was drawn in this file before: it has to fit a label, and a page.
int addMerged(Document &document, Layout &layout, const Text &text, const Rect16 &box) {
    const DefaultTextFormat formats = programFormats(document);
    const int index = addText(document, layout, text, box, formats.text);
    LaidObject &object = layout.objects[size_t(index)];
    object.textFlags |= Wraps;
    FieldFormat &values = object.data.field;
    values.number = formats.number, values.date = formats.date, values.time = formats.time;
    return index;
}

bool addLabels(Document &document, Layout &layout) {
    constexpr int Edge = 8;
    const std::optional<Rect16> label = askLabels(document, layout);
    const std::optional<Text> text = label ? askMerged(document) : std::nullopt;
    if (!text) return false;
    addMerged(document, layout, *text, insetRect(*label, Edge, Edge));
    return true;
}

bool addLetter(Document &document, Layout &layout) {
    const std::optional<Text> text = askMerged(document);
    if (!text) return false;
    constexpr int Edge = 36;
    const Rect16 page = printableArea(document, layout);
    const int body = addPart(layout, Body, std::min(700, page.height()));
    layout.parts[size_t(body)].flags |= BreaksBefore; // on larger paper too each has its own sheet
    // As high as the page: values may have any number of lines, and what follows them is not to be cut off.
    const Rect16 box{Edge, Edge, int16_t(std::min(500, page.width())), int16_t(layout.height() - Edge)};
    const int object = addMerged(document, layout, *text, box);
    fitText(document, layout, object);
    growLastPart(layout, layout.objects[size_t(object)].rect.bottom - layout.height());
    return true;
}

// False: given up on the way.
bool build(Document &document, Layout &layout, Type type) {
    switch (type) {
    case Form:
        layout = defaultLayout(document, layout.name, true);
        return true;
    case SinglePage: {
        std::vector<Bytes> fields = fieldsInOrder(document);
        addPart(layout, Body, printableArea(document, layout).height());
        appendFields(document, layout, fields);
        return true;
    }
    case ListOfFields:
    case ListInRows: {
        const std::optional<std::vector<CatalogKey>> fields = askFields(document);
        if (fields) addList(document, layout, *fields, type == ListInRows);
        return fields.has_value();
    }
    case Labels:
        return addLabels(document, layout);
    case Letter:
        return addLetter(document, layout);
    default:
        addPart(layout, Header, 40);
        addPart(layout, Body, 250);
        addPart(layout, Footer, 30);
        return true;
    }
}

// `rightsOf`: the layout that it is a copy of; who may not see that one may not see this one either.
Failure store(DocumentWindow &window, Layout &layout, const Bytes &rightsOf = {}) {
    Action action;
    if (Failure failure = saveLayout(window.document(), layout)) return failure;
    FileSlot from = window.document().read(), to = window.document().write();
    const Bytes rights = at::Layouts + rightsOf + at::layout::Access;
    if (!rightsOf.empty() && DBKeyExists(from, rights) &&
        !DBMakeCopy(from, rights, to, at::Layouts + layout.key + at::layout::Access, true))
        return engineFailure(layout.name);
    if (Failure failure = action.commit()) return failure;
    return window.goToLayout(Bytes(layout.key)) ? Failure() : Failure(Fail::Stopped);
}

Text freeName(Document &document, const Text &wanted) {
    return dialogs::uniqueName(wanted, LongestName, [&](const Text &name) {
        return std::ranges::count(layoutNames(document), name, &LayoutName::name) > 0;
    });
}

// What shows all fields while there is no layout would be gone with the first one.
Failure keepForm(Document &document) {
    if (!layoutNames(document).empty() || fieldsInOrder(document).empty()) return {};
    Layout form = defaultLayout(document, document.title(), true);
    Action action;
    if (Failure failure = saveLayout(document, form)) return failure;
    return action.commit();
}

Failure newLayout(CommandCall &call) {
    enum Item { Name = 4, FirstType = 5, LastType = 11, InMenu = 14 };
    Document &document = call.window->document();
    dialogs::Dialog dialog(5014);
    dialog.setMaxLength(Name, LongestName);
    dialog.setText(Name, GetIndString(Texts, 1) + std::to_string(layoutNames(document).size() + 1));
    dialog.setChecked(FirstType);
    dialog.setChecked(InMenu);
    dialog.selectText(Name);
    if (!confirmed(dialog)) return Fail::Stopped;
    Layout layout;
    layout.name = dialog.text(Name).empty() ? Text(" ") : dialog.text(Name);
    if (!build(document, layout, Type(dialog.radio(FirstType, LastType) - FirstType + 1)))
        return Fail::Stopped;
    if (!dialog.checked(InMenu)) layout.header.flags |= NotInMenu;
    arrange(layout);
    passRelated({}, layout);
    if (Failure failure = keepForm(document)) return failure;
    return store(*call.window, layout);
}

Failure duplicateLayout(CommandCall &call) {
    if (!leaveDrawing(*call.window)) return Fail::Stopped;
    Document &document = call.window->document();
    Answer<Layout> layout = loadLayout(document, call.window->layout().key);
    if (!layout) return layout.failure();
    for (LaidObject &object : layout->objects) {
        if (object.kind == LayoutObject::Graphic)
            if (Failure failure = holdPicture(document, object)) return failure;
        const bool shares = object.kind == LayoutObject::Graphic || object.kind == LayoutObject::GroupBegin ||
                            (object.kind == LayoutObject::GroupEnd && object.data.stepParameters.empty());
        if (!shares) object.dataKey.clear();
    }
    const Bytes original = std::exchange(layout->key, {});
    layout->name = freeName(document, layout->name);
    return store(*call.window, *layout, original);
}

Failure removeLayout(CommandCall &call) {
    Document &document = call.window->document();
    const Bytes key = call.window->layout().key;
    if (Failure failure = mayDesign(document, call.window->layout())) return failure;
    if (Failure failure = upkeep::mayDelete(document, upkeep::Named::Layout, key)) return failure;
    if (!questions().confirm(3430, {call.window->layout().name})) return Fail::Stopped;
    for (const LayoutName &other : layoutNames(document))
        if (other.key != key) {
            if (!call.window->goToLayout(other.key)) return Fail::Stopped;
            break;
        }
    Action action;
    if (Failure failure = deleteLayout(document, key)) return failure;
    return action.commit();
}

bool hasLayout(const CommandCall &call) {
    return !call.window->layout().key.empty();
}
bool hasOther(const CommandCall &call) {
    return hasLayout(call) && layoutNames(call.window->document()).size() > 1;
}

// Only labels have a height that has to suit the page's.
bool columnsFit(Document &document, const Layout &layout) {
    if (!(layout.header.flags & InColumns)) return true;
    return fitsPaper(document, layout, layout.header.columns * layout.header.columnWidth,
                     hasLabels(layout) ? layout.parts[0].height : 0);
}

Failure setUpLayout(CommandCall &call) {
    enum Item {
        Name = 4,
        InMenu = 5,
        Columns = 10,
        ColumnCount = 11,
        RowByRow = 8,
        ColumnByColumn = 9,
        Margins = 13,
        FirstCaption = 16, // of the margins at the sides
        FirstMargin = 18,
        Facing = 26,
        Width = 12
    };
    Document &document = call.window->document();
    Answer<Layout> layout = loadLayout(document, call.window->layout().key);
    if (!layout) return layout.failure();
    if (Failure failure = mayDesign(document, *layout)) return failure;
    LayoutHeader &header = layout->header;
    dialogs::Dialog dialog(5015);
    dialog.setMaxLength(Name, LongestName);
    dialog.setText(Name, layout->name);
    dialog.setChecked(InMenu, layout->inMenu());
    dialog.setChecked(Columns, header.flags & InColumns);
    dialog.setRange(ColumnCount, 1, 99);
    dialog.setNumber(ColumnCount, header.columns);
    const double unit = centimetre(document, *layout);
    dialog.setRealRange(Width, 0.1, WidestLayout / unit, 2);
    const auto showWidth = [&] { // columns share the page until somebody says how wide they are
        const int share = printableArea(document, *layout).width() / std::max(1, dialog.number(ColumnCount));
        dialog.setReal(Width, (header.columnWidth > 0 ? header.columnWidth : share) / unit);
    };
    showWidth();
    dialog.setChecked(header.flags & ColumnsDown ? ColumnByColumn : RowByRow);
    dialog.setChecked(Margins, header.flags & FixedMargins);
    dialog.setChecked(Facing, header.flags & FacingPages);
    int16_t *const sides[] = {&header.margins.left, &header.margins.top, &header.margins.right,
                              &header.margins.bottom};
    // What they leave of the paper is worth printing on.
    constexpr double Least = 1;
    const pages::Sheet sheet = pages::setupOf(document).options(*layout).sheet;
    const auto limit = [&](int side) {
        const double paper = (side % 2 ? sheet.height : sheet.width) / PointsPerCentimetre,
                     other = dialog.real(FirstMargin + (side + 2) % 4);
        dialog.setRealRange(FirstMargin + side, 0,
                            std::max(paper - other - Least, *sides[side] / PointsPerCentimetre), 2);
    };
    for (int i = 0; i < 4; ++i) {
        dialog.setRealRange(FirstMargin + i, 0, 300, 2);
        dialog.setReal(FirstMargin + i, *sides[i] / PointsPerCentimetre);
    }
    const auto update = [&](int item) {
        if (item == ColumnCount && !dialog.changed(Width)) showWidth();
        for (int i = 0; i < 4; ++i)
            limit(i);
        for (int i = 0; i < 2; ++i)
            dialog.setText(FirstCaption + i, GetIndString(8311, (dialog.checked(Facing) ? 3 : 1) + i));
        for (const int each : {int(ColumnCount), int(Width), int(RowByRow), int(ColumnByColumn)})
            dialog.enable(each, dialog.checked(Columns));
        for (int i = 0; i < 4; ++i)
            dialog.enable(FirstMargin + i, dialog.checked(Margins));
    };
    const auto read = [&] {
        const std::pair<unsigned, bool> flags[] = {{NotInMenu, !dialog.checked(InMenu)},
                                                   {InColumns, dialog.checked(Columns)},
                                                   {ColumnsDown, dialog.checked(ColumnByColumn)},
                                                   {FixedMargins, dialog.checked(Margins)},
                                                   {FacingPages, dialog.checked(Facing)}};
        for (const auto &[flag, on] : flags)
            header.flags = uint16_t(on ? header.flags | flag : header.flags & ~flag);
        // What is shown of the others is less exact than what they are.
        if (dialog.changed(ColumnCount)) header.columns = int16_t(dialog.number(ColumnCount));
        if (dialog.changed(Width)) header.columnWidth = int16_t(std::lround(dialog.real(Width) * unit));
        for (int i = 0; i < 4; ++i)
            if (dialog.changed(FirstMargin + i))
                *sides[i] = int16_t(std::lround(dialog.real(FirstMargin + i) * PointsPerCentimetre));
    };
    const auto columns = [&] {
        return std::tuple(dialog.checked(Columns), dialog.number(ColumnCount), dialog.real(Width));
    };
    const auto before = columns();
    do {
        if (!confirmed(dialog, update)) return Fail::Stopped;
        read();
    } while (columns() != before && !columnsFit(document, *layout));
    layout->name = dialog.text(Name).empty() ? Text(" ") : dialog.text(Name);
    return store(*call.window, *layout);
}

Failure orderLayouts(CommandCall &call) {
    enum Item { All = 3 };
    Document &document = call.window->document();
    const std::vector<LayoutName> before = layoutNames(document);
    dialogs::Dialog dialog(5020);
    dialogs::List &list = *dialog.list(All);
    std::vector<dialogs::Row> rows;
    for (const LayoutName &layout : before)
        rows.push_back({.cells = {layout.name}, .key = layout.key, .mark = layout.inMenu});
    list.setCheckMarks();
    list.setReorder(true);
    list.setRows(std::move(rows));
    if (!confirmed(dialog)) return Fail::Stopped;
    Action action;
    std::vector<Bytes> order;
    for (const dialogs::Row &row : list.rows()) {
        order.push_back(row.key);
        const auto was = std::ranges::find(before, row.key, &LayoutName::key);
        if (was->inMenu == bool(row.mark)) continue;
        Answer<Layout> layout = loadLayout(document, row.key);
        if (!layout) return layout.failure();
        layout->header.flags =
            uint16_t(row.mark ? layout->header.flags & ~NotInMenu : layout->header.flags | NotInMenu);
        if (Failure failure = saveLayout(document, *layout)) return failure;
    }
    if (Failure failure = orderLayoutsAs(document, order)) return failure;
    return action.commit();
}

} // namespace

void addLayoutCommands() {
    constexpr uint32_t Needed = Needs::Window | Needs::Writable | Needs::Layout;
    static const CommandRow rows[] = {
        {Do::NewLayout, Needed, Leave::Record, nullptr, newLayout, nullptr},
        {Do::DuplicateLayout, Needed, Leave::Record, hasLayout, duplicateLayout, nullptr},
        {Do::SetUpLayout, Needed, Leave::Record, hasLayout, setUpLayout, nullptr},
        {Do::OrderLayouts, Needed, Leave::Record, hasLayout, orderLayouts, nullptr},
        {Do::DeleteLayout, Needed, Leave::Record, hasOther, removeLayout, nullptr},
    };
    addCommands(rows);
}

} // namespace design
