// Filling the field that is being edited from elsewhere: from its index, from the record visited before.
#include "runtime/commands/commands.h"
#include "runtime/records/indexlist.h"

namespace commands {
namespace {

enum Item { PasteButton = 1, CancelButton = 2, TextList = 3, WordsBox = 4 };
constexpr int IndexTemplate = 277;

// The choice holds while the file is open.
struct IndexChoice {
    explicit IndexChoice(Document &) {}
    bool words = false;
};

class IndexRows : public dialogs::Rows {
public:
    IndexRows(Document &document, Bytes field, bool isText, std::vector<IndexedText> texts)
        : m_document(document), m_field(std::move(field)), m_isText(isText), m_texts(std::move(texts)) {}
    int count() override { return int(m_texts.size()); }
    dialogs::Row row(int number) override {
        const IndexedText &text = m_texts[size_t(number)];
        return {{textOf(m_document, m_field, text)}, text.entry};
    }
    bool sorted() override { return m_isText; } // 100 stands behind 20

private:
    Document &m_document;
    Bytes m_field;
    bool m_isText;
    std::vector<IndexedText> m_texts;
};

// Other fields have none.
bool hasIndex(const CommandCall &call) {
    const Answer<FieldRef> field = resolveField(call.window->document(), ActiveEdit::shownField());
    const uint8_t kind = field ? field->definition.storageKind : 0;
    return kind == FieldDefinition::Data || kind == FieldDefinition::StoredCalculation;
}

Failure insertFromIndex(CommandCall &call) {
    const Answer<FieldRef> field = resolveField(call.window->document(), ActiveEdit::shownField());
    if (!field) return field.failure();
    if (field->definition.state == 0) return {202, field->key, {}};
    constexpr int HasOne = 1, NeverMade = 2;
    if ((field->definition.indexFlags & (HasOne | NeverMade)) == NeverMade)
        return fieldFailure(Fail::CannotBeIndexed, call.window->document(), field->key);
    Document &document = *field->document;
    const bool isText = field->definition.dataType == TextType;
    bool &words = document.state<IndexChoice>().words;
    const auto rows = [&]() -> Answer<std::shared_ptr<IndexRows>> {
        Answer<std::vector<IndexedText>> texts = indexedTexts(document, field->key.field, isText && words);
        if (!texts) return texts.failure();
        return std::make_shared<IndexRows>(document, field->key.field, isText, std::move(*texts));
    };
    Answer<std::shared_ptr<IndexRows>> shown = rows();
    if (!shown) return shown.failure();

    dialogs::Dialog dialog(IndexTemplate, {fieldName(document, {{}, field->key.field})});
    dialogs::List &list = *dialog.list(TextList);
    list.setRows(std::make_unique<IndexRows>(**shown));
    list.setDoubleClickItem(PasteButton);
    dialog.setVisible(WordsBox, isText);
    dialog.setChecked(WordsBox, words);
    dialog.focus(TextList);
    for (;;) {
        const bool chosen = list.selected() >= 0 && ActiveEdit::isWritable();
        dialog.enable(PasteButton, chosen);
        dialog.setDefault(chosen ? PasteButton : CancelButton);
        switch (dialog.next()) {
        case WordsBox:
            words = dialog.checked(WordsBox);
            shown = rows();
            if (!shown) return shown.failure();
            list.setRows(std::make_unique<IndexRows>(**shown));
            break;
        case PasteButton: {
            Text text = list.row(list.selected()).cells[0].text;
            // Between words of a text; in a request it would be looked for.
            if (isText && words && !call.window->findMode()) text += ' ';
            return {ActiveEdit::insert({TextType, {text, {}, {}}, 0, &document}), {}, {}};
        }
        case CancelButton:
            return Fail::Stopped;
        }
    }
}

bool mayFill(const CommandCall &call) {
    return call.step != 0 || ActiveEdit::isWritable();
}

template <bool goesOn> Failure insertFromLast(CommandCall &call) {
    DocumentWindow &window = *call.window;
    const CatalogKey key = ActiveEdit::shownField();
    const Answer<FieldRef> field = resolveField(window.document(), key);
    if (!field) return field.failure();
    // A request, or a portal's empty row, is no record yet: the last one is the one before it.
    const bool isRecord = !window.findMode() && !ActiveEdit::record()->record().empty();
    const Bytes before = lastEntered(*field->document, isRecord);
    if (before.empty()) return {};
    RecordCursor source(*field->document, AllRecords);
    source.place(before);
    const Answer<FieldValue> value = getValue(source, {{}, key.field, key.repetition});
    if (!value) return value.failure();
    if (ActiveEdit::text()) {
        if (const int16_t failed = ActiveEdit::insert(*value)) return {failed, {}, {}};
    } else if (ActiveEdit::isContainer() && ActiveEdit::isWritable()) {
        const Answer<Contents> contents = contentsOf(*value);
        if (contents.failed()) return contents.failure();
        if (const int16_t failed = ActiveEdit::setContents(contents.valueOr({}), value->home))
            return {failed, {}, {}};
    } else {
        if (Failure failure = setInUse(window, key, *value)) return failure;
        window.refresh();
    }
    if (goesOn) ActiveEdit::enterNext(window, true);
    return {};
}

} // namespace

void addInsertCommands() {
    using namespace Needs;
    constexpr uint32_t Edited = Needs::Window | Needs::Browse | Needs::Find | Field;
    static const CommandRow rows[] = {
        {Do::InsertFromIndex, Edited | Needs::Text, {}, hasIndex, insertFromIndex, nullptr},
        {Do::InsertFromLast, Edited, {}, mayFill, insertFromLast<false>, nullptr},
        {Do::InsertFromLastAndGoOn, Edited, {}, mayFill, insertFromLast<true>, nullptr},
    };
    addCommands(rows);
}

} // namespace commands
