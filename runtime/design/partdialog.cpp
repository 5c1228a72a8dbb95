// Parts of a layout: which kind, and how they go on paper.
#include "runtime/commands/fieldrows.h"
#include "runtime/design/partdialogs.h"

namespace design {
namespace {

enum Item {
    Ok = 1,
    Cancel = 2,
    FirstKind = 3,
    SummaryItem = 7,
    LastKind = 10,
    GroupField = 11,
    EveryCount = 12,
    BreakBefore = 13,
    BreakAfter = 14,
    Restart = 15,
    Split = 17,
    DropRest = 18,
    Files = 19
};
constexpr int Template = 5030, WhereTo = 3502;
enum Where { Trails = 1, GivenUp = 2, Leads = 3 }; // the buttons of that question
constexpr int16_t NoGroupField = 3058, SameSummary = 3751, OncePerRun = 3753;

struct KindRow {
    int item;
    PartKind kind;
    bool breaks, restarts, splits;
};
constexpr KindRow Kinds[] = {{3, TitleHeader, false, true, false},
                             {4, Header, false, true, false},
                             {5, LeadingGrandSummary, true, true, true},
                             {6, Body, true, true, true},
                             {7, LeadingSummary, true, true, true},
                             {8, TrailingGrandSummary, true, false, true},
                             {9, Footer, false, true, false},
                             {10, TitleFooter, false, false, false}};

const KindRow &rowOf(int item) {
    return Kinds[std::clamp(item, int(FirstKind), int(LastKind)) - FirstKind];
}
int itemOf(int kind) {
    if (kind == TrailingSummary) return SummaryItem;
    return std::ranges::find(Kinds, kind, &KindRow::kind)->item;
}

class PartDialog {
public:
    PartDialog(Document &document, const Layout &layout, PartPlace place, LayoutPart &part)
        : m_layout(layout), m_place(place), m_part(part), m_files(document), m_dialog(Template) {
        int first = 0;
        for (const KindRow &row : Kinds) {
            const bool free = isFree(row);
            m_dialog.enable(row.item, free);
            if (free && !first) first = row.item;
        }
        m_dialog.setChecked(place.how == PartPlace::Change ? itemOf(part.kind) : first);
        const CatalogKey field = SplitCatalogKey(part.breakField);
        m_dialog.setChoices(Files, m_files.names(), m_files.choiceOf(field.relationship));
        showFields(field.field);
        m_dialog.setRange(EveryCount, 1, 32767);
        m_dialog.setNumber(EveryCount, std::max<int>(1, part.everyCount));
        for (const auto &[item, flag] : Flags)
            m_dialog.setChecked(item, part.flags & flag);
        m_dialog.makeExclusive(BreakBefore, BreakAfter);
    }

    bool run() {
        for (;;) {
            enable();
            const int item = m_dialog.next();
            if (item == Cancel) return false;
            if (item == Files) showFields({});
            if (item == BreakAfter && m_dialog.checked(BreakAfter)) m_dialog.selectText(EveryCount);
            if (item == Ok && read()) return true;
        }
    }

private:
    static constexpr std::pair<int, int> Flags[] = {{BreakBefore, BreaksBefore},
                                                    {BreakAfter, BreaksAfter},
                                                    {Restart, RestartsNumbers},
                                                    {Split, MaySplit},
                                                    {DropRest, DropsRest}};

    int kindAt(int index) const { // -1 beyond the ends
        return index < 0 || index >= int(m_layout.parts.size()) ? -1 : m_layout.parts[size_t(index)].kind;
    }
    int above() const { return kindAt(m_place.index - 1); }
    int below() const { return kindAt(m_place.index + (m_place.how == PartPlace::Change)); }

    bool isFree(const KindRow &row) const {
        if (m_place.how == PartPlace::Anywhere)
            return row.item == SummaryItem ||
                   std::ranges::count(m_layout.parts, int(row.kind),
                                      [](const LayoutPart &part) { return int(part.kind); }) == 0;
        const int low = above(), high = below() < 0 ? TitleFooter + 1 : below();
        if (row.item == SummaryItem) return low <= TrailingSummary && high >= LeadingSummary;
        return row.kind > low && row.kind < high;
    }

    void showFields(const Bytes &selected) {
        Document *home = m_files.document(m_dialog.choice(Files));
        m_dialog.list(GroupField)
            ->setRows(home ? commands::fieldRows(*home,
                                                 [](const FieldDefinition &field) {
                                                     return field.dataType != ContainerType &&
                                                            field.storageKind != FieldDefinition::Summary &&
                                                            field.storageKind != FieldDefinition::Global;
                                                 })
                           : std::vector<dialogs::Row>());
        m_dialog.list(GroupField)->select(selected.empty() ? -1 : m_dialog.list(GroupField)->find(selected));
    }

    void enable() {
        const int kind = m_dialog.radio(FirstKind, LastKind);
        const KindRow &row = rowOf(kind);
        const bool grand = isGrand(kind), summary = kind == SummaryItem;
        const std::pair<int, bool> possible[] = {{BreakBefore, row.breaks && !grand},
                                                 {BreakAfter, row.breaks},
                                                 {Restart, row.restarts},
                                                 {Split, row.splits}};
        for (const auto &[item, may] : possible) {
            m_dialog.enable(item, may);
            if (!may) m_dialog.setChecked(item, false);
        }
        m_dialog.enable(EveryCount, m_dialog.checked(BreakAfter));
        m_dialog.enable(DropRest, m_dialog.checked(Split));
        if (!m_dialog.checked(Split)) m_dialog.setChecked(DropRest, false);
        m_dialog.enable(GroupField, summary);
        m_dialog.enable(Files, summary);
        m_dialog.enable(Ok, !summary || m_dialog.list(GroupField)->selected() >= 0);
    }
    static bool isGrand(int item) {
        return item == itemOf(LeadingGrandSummary) || item == itemOf(TrailingGrandSummary);
    }

    // Above or below the records that it sums up: its place tells, or the person.
    int summaryKind() const {
        const bool hasBody = partOfKind(m_layout, Body) >= 0;
        if (m_place.how == PartPlace::Change) {
            const int kind = m_part.kind;
            if (hasBody && kind != Body) return kind <= LeadingSummary ? LeadingSummary : TrailingSummary;
            if (!hasBody && above() == TrailingSummary) return TrailingSummary;
            if (!hasBody && below() == LeadingSummary) return LeadingSummary;
        } else if (m_place.how == PartPlace::Before) {
            const int next = kindAt(m_place.index), last = above();
            if (hasBody) return next >= 0 && next <= Body ? LeadingSummary : TrailingSummary;
            if (next >= 0 && next <= LeadingSummary) return LeadingSummary;
            if (last == TrailingSummary || (next < 0 && last == TrailingGrandSummary)) return TrailingSummary;
        }
        const int answer = questions().choose(WhereTo);
        return answer == Trails ? TrailingSummary : answer == Leads ? LeadingSummary : -1;
    }

    bool refuse(int16_t code, const Text &about = {}) const {
        questions().report({code, {}, about});
        return false;
    }

    bool read() {
        const int item = m_dialog.radio(FirstKind, LastKind);
        int kind = rowOf(item).kind;
        Bytes field;
        if (item == SummaryItem) {
            if (m_dialog.list(GroupField)->selected() < 0) return refuse(NoGroupField);
            kind = summaryKind();
            if (kind < 0) return false;
            field = MakeCatalogKey(
                {m_files.relationship(m_dialog.choice(Files)), m_dialog.list(GroupField)->selectedKey()});
            for (int i = 0; i < int(m_layout.parts.size()); ++i)
                if ((m_place.how != PartPlace::Change || i != m_place.index) && kindAt(i) == kind &&
                    m_layout.parts[size_t(i)].breakField == field)
                    return refuse(SameSummary);
        }
        if (isGrand(item) && m_dialog.checked(BreakAfter) && m_dialog.number(EveryCount) > 1) {
            m_dialog.setNumber(EveryCount, 1);
            return refuse(OncePerRun, partName(kind));
        }
        m_part.kind = uint8_t(kind);
        m_part.breakField = field;
        m_part.everyCount = int16_t(m_dialog.number(EveryCount));
        for (const auto &[box, flag] : Flags)
            m_part.flags = uint16_t(m_dialog.checked(box) && m_dialog.isEnabled(box) ? m_part.flags | flag
                                                                                     : m_part.flags & ~flag);
        return true;
    }

    const Layout &m_layout;
    const PartPlace m_place;
    LayoutPart &m_part;
    commands::FileChoices m_files;
    dialogs::Dialog m_dialog;
};

} // namespace

Text partName(int kind) {
    constexpr int Names = 8301;
    return resources::GetIndString(Names, kind + 1);
}

Text partLabel(Document &document, const LayoutPart &part) {
    if (part.breakField.empty()) return partName(part.kind);
    return partName(part.kind) + " (" + fieldName(document, SplitCatalogKey(part.breakField)) + ')';
}

bool askPart(Document &document, const Layout &layout, PartPlace place, LayoutPart &part) {
    return PartDialog(document, layout, place, part).run();
}

void changeSelectedPart(Editor &editor, Document &document) {
    const int index = editor.part();
    if (index < 0) return;
    LayoutPart part = editor.layout().parts[size_t(index)];
    if (askPart(document, editor.layout(), {PartPlace::Change, index}, part))
        editor.change([&](Layout &layout, Selection &) { changePart(layout, index, part); });
}

void removePartAsked(Editor &editor, int index, bool keepsObjects) {
    constexpr int16_t LastPart = 3750;
    constexpr int WithObjects = 3754;
    const Layout &layout = editor.layout();
    if (layout.parts.size() < 2) return questions().report({LastPart, {}, {}});
    const bool keeps = keepsObjects && index + 1 < int(layout.parts.size());
    const bool holds = std::ranges::any_of(blocksOf(layout), [&](const Block &block) {
        return partAt(layout, layout.objects[size_t(block.last)].rect.top) == index;
    });
    if (holds && !keeps && !questions().confirm(WithObjects)) return;
    editor.change([&](Layout &changed, Selection &selection) {
        removePart(changed, index, !keeps);
        selection.clear();
    });
    editor.select({}); // the next one is not meant
}

void setUpParts(Editor &editor, Document &document) {
    enum Item { Close = 1, Create = 2, Change = 3, Delete = 4, Parts = 5 };
    constexpr int BodyHeight = 234, FooterHeight = 18, OtherHeight = 19;
    dialogs::Dialog dialog(5036, {editor.layout().name});
    dialogs::List &list = *dialog.list(Parts);
    list.setReorder(true);
    list.setDoubleClickItem(Change);
    const auto show = [&](int selected) {
        std::vector<dialogs::Row> rows;
        for (const LayoutPart &part : editor.layout().parts)
            rows.push_back({.cells = {partLabel(document, part)},
                            .key = Bytes(1, char(rows.size())),
                            .fixed = part.kind < LeadingSummary || part.kind > TrailingSummary});
        list.setRows(std::move(rows));
        list.select(selected);
    };
    show(-1);
    for (;;) {
        const int index = list.selected();
        dialog.enable(Change, index >= 0);
        dialog.enable(Delete, index >= 0);
        const int item = dialog.next();
        const int at = list.selected();
        if (item == Close || item == 0) return;
        if (editor.finish) editor.finish(); // a text that is being typed stands in a part, too
        if (item == Create) {
            LayoutPart part;
            if (!askPart(document, editor.layout(), {PartPlace::Anywhere, -1}, part)) continue;
            part.height = part.kind == Body ? BodyHeight : part.kind == Footer ? FooterHeight : OtherHeight;
            const int place = placeForPart(editor.layout(), part.kind);
            editor.change([&](Layout &layout, Selection &) { insertPart(layout, part); });
            show(place);
        } else if (item == Change && at >= 0) {
            editor.selectPart(at);
            changeSelectedPart(editor, document);
            show(at);
        } else if (item == Delete && at >= 0) {
            removePartAsked(editor, at, false);
            show(-1);
        } else if (item == Parts && list.lastAction() == dialogs::List::Moved) {
            const int from = uint8_t(list.selectedKey()[0]);
            movePartAsked(editor, from, at);
            show(at);
        }
    }
}

void movePartAsked(Editor &editor, int from, int to) {
    if (from == to) return;
    if (!mayMovePart(editor.layout(), from, to)) return questions().report({Fail::NoPlaceForPart, {}, {}});
    Layout moved = editor.layout();
    if (!movePart(moved, from, to)) return questions().report({SameSummary, {}, {}});
    editor.change([&](Layout &layout, Selection &) { movePart(layout, from, to); });
}

} // namespace design
