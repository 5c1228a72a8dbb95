// Parts of a layout: which kind, and how they go on paper.
#include "runtime/commands/fieldrows.h"
#include "runtime/design/objectdialogs.h"

namespace design {
namespace {

enum Item {
    Ok = 1,
    Cancel = 2,
    FirstKind = 3,
    LastKind = 10,
    GroupField = 11,
    EveryCount = 12,
    BreakBefore = 13,
    BreakAfter = 14,
    Restart = 15,
    Split = 17,
    DropRest = 18,
    FollowsBody = 20 // a sub-summary stands below the body
};
constexpr int Template = 5030, SummaryKind = 7;

struct KindRow {
    int item;
    PartKind kind;
    bool breaks, restarts, splits;
};
constexpr KindRow Kinds[] = {{3, TitleHeader, false, true, false},        {4, Header, false, true, false},
                             {5, LeadingGrandSummary, true, true, true},  {6, Body, true, true, true},
                             {7, LeadingSummary, true, true, true},       {8, TrailingGrandSummary, true, false, true},
                             {9, Footer, false, true, false},             {10, TitleFooter, false, false, false}};

const KindRow &rowOf(int item) {
    return Kinds[std::clamp(item, int(FirstKind), int(LastKind)) - FirstKind];
}
int itemOf(int kind) {
    if (kind == TrailingSummary) return SummaryKind;
    return std::ranges::find(Kinds, kind, &KindRow::kind)->item;
}

} // namespace

bool askPartKind(Document &document, const Layout &layout, int index, LayoutPart &part) {
    dialogs::Dialog dialog(Template);
    const auto taken = [&](int kind) {
        for (int i = 0; i < int(layout.parts.size()); ++i)
            if (i != index && layout.parts[size_t(i)].kind == kind) return true;
        return false;
    };
    int first = 0;
    for (const KindRow &row : Kinds) {
        const bool free = row.item == SummaryKind || !taken(row.kind);
        dialog.enable(row.item, free);
        if (free && !first) first = row.item;
    }
    dialog.setChecked(index < 0 ? first : itemOf(part.kind));
    dialog.setChecked(FollowsBody, part.kind == TrailingSummary);
    dialog.list(GroupField)->setRows(fieldRows(document, [](const FieldDefinition &field) {
        return field.dataType != ContainerType && field.storageKind != FieldDefinition::Summary && field.storageKind != FieldDefinition::Global;
    }));
    dialog.list(GroupField)->select(dialog.list(GroupField)->find(SplitCatalogKey(part.breakField).field));
    dialog.setRange(EveryCount, 1, 32767);
    dialog.setNumber(EveryCount, std::max<int>(1, part.everyCount));
    constexpr std::pair<int, int> flags[] = {{BreakBefore, BreaksBefore}, {BreakAfter, BreaksAfter}, {Restart, RestartsNumbers}, {Split, MaySplit}, {DropRest, DropsRest}};
    for (const auto &[item, flag] : flags) dialog.setChecked(item, part.flags & flag);
    dialog.makeExclusive(BreakBefore, BreakAfter);
    for (;;) {
        const int kind = dialog.radio(FirstKind, LastKind);
        const KindRow &row = rowOf(kind);
        const bool grand = kind == 5 || kind == 8, summary = kind == SummaryKind;
        const std::pair<int, bool> possible[] = {{BreakBefore, row.breaks && !grand}, {BreakAfter, row.breaks}, {Restart, row.restarts}, {Split, row.splits}};
        for (const auto &[item, may] : possible) {
            dialog.enable(item, may);
            if (!may) dialog.setChecked(item, false);
        }
        dialog.enable(EveryCount, dialog.checked(BreakAfter) && !grand);
        dialog.enable(DropRest, dialog.checked(Split));
        dialog.enable(GroupField, summary);
        dialog.enable(FollowsBody, summary);
        dialog.enable(Ok, !summary || dialog.list(GroupField)->selected() >= 0);
        const int item = dialog.next();
        if (item == Cancel) return false;
        if (item != Ok) continue;
        part.kind = uint8_t(summary && dialog.checked(FollowsBody) ? int(TrailingSummary) : int(row.kind));
        part.breakField = summary ? MakeCatalogKey({{}, dialog.list(GroupField)->selectedKey()}) : Bytes();
        part.everyCount = int16_t(grand ? 1 : dialog.number(EveryCount));
        for (const auto &[box, flag] : flags) part.flags = uint16_t(dialog.checked(box) && dialog.isEnabled(box) ? part.flags | flag : part.flags & ~flag);
        return true;
    }
}

void askPart(Editor &editor, Document &document) {
    const int index = editor.part();
    if (index < 0) return;
    LayoutPart part = editor.layout().parts[size_t(index)];
    if (askPartKind(document, editor.layout(), index, part)) editor.change([&](Layout &layout, Selection &) { changePart(layout, index, part); });
}

void addNewPart(Editor &editor, Document &document) {
    constexpr int Height = 60;
    LayoutPart part;
    part.height = Height;
    if (askPartKind(document, editor.layout(), -1, part)) editor.change([&](Layout &layout, Selection &) { insertPart(layout, part); });
}

} // namespace design
