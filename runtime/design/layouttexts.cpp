#include "runtime/design/drawcontent.h"

namespace design {
void DrawContent::editText(int id, const MousePress *press) {
    const int index = indexOf(layout(), id);
    if (index < 0 || layout().objects[size_t(index)].options & Locked) return;
    m_editor.select({id});
    const LaidObject &object = layout().objects[size_t(index)];
    Document &document = m_window.document();
    const double zoom = settings().zoom;
    const Rect16 rect = toUnits(object.rect, settings());
    const FieldValue value{TextType, withMergedNames(document, object.data.text), object.data.ownStyles, &document};
    m_text = std::make_unique<EditRecord>(rect);
    m_textId = id;
    m_text->setPort(&m_window.window().port());
    EditSetup setup = editSetup(layout(), index, rect, toEdit(value, object.data.field, &document), &document, zoom);
    setup.active = true;
    setup.expand = object.textFlags & Wraps ? Expand::Down : Expand::Right;
    m_text->QTESetRecord(std::move(setup));
    m_text->QTEActivate();
    if (press)
        m_text->QTEClick(press->at);
    else
        m_text->QTESetSelect(0, EndOfText);
    m_window.refresh();
}

void DrawContent::endText() {
    if (!m_text) return;
    const std::unique_ptr<EditRecord> text = std::move(m_text);
    const int id = std::exchange(m_textId, 0), index = indexOf(layout(), id);
    if (index < 0) return;
    Document &document = m_window.document();
    const FieldFormat &format = layout().objects[size_t(index)].data.field;
    const FieldValue typed = fromEdit(text->QTECopyData(), TextType, format, document);
    const StyledText stored = withMergedKeys(document, typed.text);
    m_editor.change([&](Layout &layout, Selection &selection) {
        if (stored.text.empty()) {
            remove(layout, {id});
            selection.erase(id);
            return;
        }
        LaidObject &object = layout.objects[size_t(index)];
        object.data.text = stored;
        object.data.ownStyles = typed.ownStyles;
        const bool merges = stored.text != typed.text.text || stored.text.find("<<") != Text::npos || stored.text.find("##") != Text::npos ||
                            stored.text.find("@@") != Text::npos || stored.text.find("//") != Text::npos || stored.text.find("::") != Text::npos;
        object.textFlags = uint16_t(merges ? object.textFlags | Merges : object.textFlags & ~Merges);
        fitText(document, layout, index);
    });
}

} // namespace design
