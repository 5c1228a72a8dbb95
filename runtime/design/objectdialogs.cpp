#include "runtime/design/objectdialogs.h"

#include "platform/toolbox/colours.h"
#include "runtime/commands/fieldrows.h"
#include "runtime/design/nameddialog.h"
#include "runtime/design/partdialogs.h"
#include "runtime/design/selectedobjects.h"
#include "runtime/design/transfer.h"
#include "runtime/design/valueformats.h"
#include "runtime/formulas/formulas.h"
#include "runtime/upkeep/named.h"

namespace design {
namespace {

constexpr int OkButton = 1, CancelButton = 2;

} // namespace

bool askField(Document &document, CatalogKey &field, bool *label) {
    enum Item { Fields = 3, LabelBox = 4, Files = 5 };
    const FileChoices files(document);
    dialogs::Dialog dialog(5013);
    dialog.setChoices(Files, files.names(), files.choiceOf(field.relationship));
    dialog.setVisible(LabelBox, label != nullptr);
    dialog.setChecked(LabelBox, label && *label);
    dialog.list(Fields)->setDoubleClickItem(OkButton);
    const auto show = [&] {
        Document *home = files.document(dialog.choice(Files));
        dialog.list(Fields)->setRows(home ? fieldRows(*home, [](const FieldDefinition &) { return true; })
                                          : std::vector<dialogs::Row>());
        dialog.list(Fields)->select(0);
    };
    show();
    if (!field.field.empty()) dialog.list(Fields)->select(dialog.list(Fields)->find(field.field));
    dialog.focus(Fields);
    for (;;) {
        dialog.enable(OkButton, dialog.list(Fields)->selected() >= 0);
        const int item = dialog.next();
        if (item == CancelButton) return false;
        if (item == Files) show();
        if (item != OkButton || dialog.list(Fields)->selected() < 0) continue;
        field = {files.relationship(dialog.choice(Files)), dialog.list(Fields)->selectedKey()};
        if (label) *label = dialog.checked(LabelBox);
        return true;
    }
}

bool askPortal(Document &document, LaidObject &portal) {
    enum Item {
        Through = 4,
        ScrollsBox = 5,
        AlternatesBox = 6,
        AlternateColour = 8,
        Rows = 13,
        DeletesBox = 17
    };
    const Colour lightRows = PaletteColourAt(10);
    const std::vector<Relationship> all = relationshipsToOffer(document);
    if (all.empty()) return false;
    dialogs::Dialog dialog(8100);
    std::vector<dialogs::Dialog::Choice> names;
    int chosen = portal.relationship.empty() ? 1 : 0; // one that is gone is no other
    for (const Relationship &one : all) {
        names.emplace_back(one.name);
        if (one.key == portal.relationship) chosen = int(names.size());
    }
    dialog.setChoices(Through, names, chosen);
    dialog.focus(Through);
    dialog.setRange(Rows, 1, 1000);
    dialog.setNumber(Rows, std::max<int>(1, portal.portalRows));
    const int shownRows = dialog.number(Rows);
    constexpr std::pair<int, int> Boxes[] = {
        {ScrollsBox, Scrolls}, {AlternatesBox, Alternates}, {DeletesBox, MayDelete}};
    for (const auto &[item, flag] : Boxes)
        dialog.setChecked(item, portal.portalFlags & flag);
    PortalFormat &look = portal.data.portal;
    dialog.setColours(AlternateColour, look.alternatePattern > 1 ? look.alternateColour : lightRows);
    for (;;) {
        dialog.enable(AlternateColour, dialog.checked(AlternatesBox));
        const int item = dialog.next();
        if (item == CancelButton) return false;
        if (item != OkButton) continue;
        if (dialog.choice(Through)) portal.relationship = all[size_t(dialog.choice(Through) - 1)].key;
        if (const int rows = dialog.number(Rows); rows != shownRows) {
            Layout alone;
            alone.objects.push_back(portal);
            // Rows stay as high as they are, and the portal ends with the last one.
            const PortalRows now = portalRows(alone, 0);
            const int pen = now.first.top - portal.rect.top;
            portal.rect.bottom = int16_t(std::min(portal.rect.top + pen + rows * now.step, HighestLayout));
            portal.portalRows = uint16_t(rows);
        }
        for (const auto &[item, flag] : Boxes)
            portal.portalFlags =
                uint16_t(dialog.checked(item) ? portal.portalFlags | flag : portal.portalFlags & ~flag);
        if (dialog.checked(AlternatesBox)) {
            look.alternatePattern = std::max<uint8_t>(2, look.alternatePattern);
            look.alternateColour = PaletteColourAt(dialog.choice(AlternateColour));
        }
        return true;
    }
}

// Of values where the object shows some that have one, else of its text.
static void openFormat(Editor &editor, Document &document) {
    const std::vector<ValueKind> kinds = valueKinds(editor, document);
    if (!kinds.empty())
        askValueFormat(editor, document, kinds[0]);
    else if (textTarget(frontWindow()).canFormat())
        choose(Do::TextFormat);
}

static void setStep(LaidObject &button, const ButtonStep &step) {
    button.stepCode = step.code;
    button.stepOptions = step.options;
    button.dataKey = step.name;
    button.data.stepParameters = step.parameters;
}

// The only text of a button; -1: it has none, or several.
static int titleOf(const Layout &layout, int end) {
    int found = -1;
    for (int i = end - 1; i >= 0 && layout.objects[size_t(i)].kind != LayoutObject::GroupBegin; --i) {
        const int kind = layout.objects[size_t(i)].kind;
        if (kind == LayoutObject::GroupEnd || (kind == LayoutObject::TextObject && found >= 0)) return -1;
        if (kind == LayoutObject::TextObject) found = i;
    }
    return found;
}

// In the style of its first letter.
static void setTitle(Document &document, Layout &layout, int text, const Text &title) {
    keepBreaks(document, layout.objects[size_t(text)]);
    StyledText &own = layout.objects[size_t(text)].data.text;
    own = withMergedKeys(document, {title, own.styles, own.paras});
    if (own.styles.size() > 1) own.styles.resize(1);
    if (own.paras.size() > 1) own.paras.resize(1);
    fitText(document, layout, text);
}

void makeButton(Editor &editor, Document &document) {
    constexpr int16_t OnlyOne = 3407;
    if (editor.selection().size() != 1) return questions().report({OnlyOne, {}, {}});
    const int id = *editor.selection().begin(), index = indexOf(editor.layout(), id);
    if (editor.layout().objects[size_t(index)].stepCode)
        return openObject(editor, *windowOf(document), id, false);
    ButtonStep step;
    if (!askButton(document, step, false)) return;
    if (editor.finish) editor.finish(); // a text that was emptied is gone then
    if (selectedBlocks(editor.layout(), editor.selection()).empty())
        return questions().report({OnlyOne, {}, {}});
    editor.change([&](Layout &layout, Selection &selection) {
        selection = group(layout, selection);
        setStep(layout.objects[size_t(indexOf(layout, *selection.begin()))], step);
    });
}

// Only through the portal's own relationship does an object in its row reach that row's record; through any
// other one it reaches the first record, in every row.
static void reachThrough(LaidObject &object, const Bytes &former, const Bytes &next) {
    const auto follow = [&](CatalogKey &field) {
        if (field.relationship == former) field.relationship = next;
    };
    if (object.kind == LayoutObject::Field && object.relationship == former) object.relationship = next;
    if (object.kind == LayoutObject::TextObject)
        object.data.text = withMergedFields(object.data.text, follow);
    if (object.kind != LayoutObject::GroupEnd || !object.stepCode) return;
    upkeep::eachStepKey(object, [&](upkeep::Named kind, Bytes &key) {
        StepFormula step;
        if (kind == upkeep::Named::Relationship && key == former) {
            key = next;
        } else if (kind == upkeep::Named::Field) {
            CatalogKey field = SplitCatalogKey(key);
            follow(field);
            key = MakeCatalogKey(field);
        } else if (kind == upkeep::Named::Formula && fromParameters(key, step)) {
            StoredFormula formula{step.text, step.code};
            formulas::eachField(formula, follow);
            key = toParameters({step.type, formula.text, formula.code});
        }
        return true;
    });
}

// Which field an object is to show, as what has to be done to it; no function when it was given up.
static std::function<void(LaidObject &)> askShown(Document &document, const LaidObject &object) {
    CatalogKey field{object.relationship, object.field};
    if (!askField(document, field)) return {};
    const Answer<FieldRef> chosen = resolveField(document, field);
    if (!chosen) return questions().report(chosen.failure()), nullptr;
    return [field, definition = chosen->definition](LaidObject &shown) {
        shown.field = field.field, shown.relationship = field.relationship;
        followField(shown, definition);
    };
}

void duplicateSelected(Editor &editor, Document &document, std::optional<Place> by) {
    if (editor.finish) editor.finish(); // a text that was being typed is selected then
    const std::vector<Block> blocks = selectedBlocks(editor.layout(), editor.selection());
    std::function<void(LaidObject &)> show;
    if (blocks.size() == 1)
        if (const LaidObject &only = editor.layout().objects[size_t(blocks[0].last)]; isField(only))
            if (show = askShown(document, only); !show) return;
    editor.duplicateBy(by, show);
}

void openObject(Editor &editor, DocumentWindow &window, int id, bool format) {
    Document &document = window.document();
    const int index = indexOf(editor.layout(), id);
    if (index < 0) return;
    if (editor.layout().objects[size_t(index)].options & Locked)
        return questions().report({Fail::ObjectsLocked, {}, {}});
    if (format) return openFormat(editor, document);
    LaidObject object = editor.layout().objects[size_t(index)];
    if (object.kind == LayoutObject::Field) {
        if (const auto show = askShown(document, object))
            editor.change([&](Layout &layout, Selection &) { show(layout.objects[size_t(index)]); });
    } else if (object.kind == LayoutObject::Portal) {
        const Bytes former = object.relationship;
        if (!askPortal(document, object)) return;
        const Answer<Relationship> before = relationship(document, former),
                                   now = relationship(document, object.relationship);
        // Keys of fields tell nothing in another file.
        const bool follows = former != object.relationship && before && now && before->file == now->file;
        editor.change([&](Layout &layout, Selection &) {
            if (follows)
                for (const int inRow : layout.derived.ofPortal[size_t(index)])
                    reachThrough(layout.objects[size_t(inRow)], former, object.relationship);
            layout.objects[size_t(index)] = object;
            growLastPart(layout, object.rect.bottom - layout.height());
        });
    } else if (object.kind == LayoutObject::GroupEnd && object.stepCode) {
        const int text = titleOf(editor.layout(), index);
        const Text title =
            text < 0 ? Text()
                     : withMergedNames(document, editor.layout().objects[size_t(text)].data.text).text;
        ButtonStep step{title, object.stepCode, object.stepOptions, object.data.stepParameters,
                        object.dataKey};
        if (!askButton(document, step, text >= 0)) return;
        editor.change([&](Layout &layout, Selection &) {
            setStep(layout.objects[size_t(index)], step);
            if (text >= 0 && step.title != title) setTitle(document, layout, text, step.title);
        });
    } else if (object.kind == LayoutObject::Graphic) {
        adjustMenus(); // the verbs are those of the object that was selected before
        if (objectVerbs().empty())
            openFormat(editor, document);
        else
            openActive();
    }
}

void removeSelected(Editor &editor, bool keepsObjects) {
    if (editor.part() >= 0) return removePartAsked(editor, editor.part(), keepsObjects);
    if (editor.selection().empty()) return;
    editor.change([](Layout &layout, Selection &selection) {
        remove(layout, selection);
        std::erase_if(selection, [&](int id) { return indexOf(layout, id) < 0; });
    });
}

} // namespace design
