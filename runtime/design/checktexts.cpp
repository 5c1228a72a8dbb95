// The Spelling menu in layout mode: it checks the text that is being typed, or all texts of the layout.
#include "runtime/design/layoutmode.h"
#include "runtime/design/objectdialogs.h"
#include "runtime/design/sharedcommand.h"
#include "runtime/spelling/spelling.h"

#include <algorithm>

namespace design {
namespace {

// Names of fields between their signs are no words.
Text withoutFields(Text text) {
    for (size_t at = 0; (at = text.find("<<", at)) != Text::npos;) {
        const size_t end = text.find(">>", at);
        if (end == Text::npos) break;
        std::fill(text.begin() + ptrdiff_t(at), text.begin() + ptrdiff_t(end + 2), ' ');
    }
    return text;
}

class LayoutTexts : public spelling::Texts {
public:
    explicit LayoutTexts(DocumentWindow &window) : m_window(window) {
        for (const LaidObject &object : layout().objects)
            if (object.kind == LayoutObject::TextObject) m_ids.push_back(object.id);
    }

    bool next() override {
        if (m_next == m_ids.size()) return false;
        const int index = indexOf(layout(), m_ids[m_next++]);
        m_text =
            index < 0
                ? Text()
                : withoutFields(
                      withMergedNames(m_window.document(), layout().objects[size_t(index)].data.text).text);
        return true;
    }
    const Text &text() const override { return m_text; }
    bool show() override {
        if (m_shown != m_next && !editText(m_window, m_ids[m_next - 1])) return false;
        m_shown = m_next; // its other words are corrected in the same edit
        return true;
    }
    EditRecord *edited() override { return editedText(m_window); }
    bool isWritable() override { return true; }
    void reveal() override { m_window.scrollTo(edited()->QTEGetViewRect()); }
    void insert(const Text &word) override { edited()->QTEInsert(word); }
    void leave() override { endTextEdit(m_window); }

private:
    const Layout &layout() const { return editorOf(m_window.document()).layout(); }

    DocumentWindow &m_window;
    std::vector<int> m_ids;
    size_t m_next = 0, m_shown = 0;
    Text m_text;
};

using spelling::Scope;

template <Scope scope> Failure checkTexts(CommandCall &call) {
    DocumentWindow &window = *call.window;
    if (scope == Scope::All) endTextEdit(window);
    LayoutTexts texts(window);
    const Failure failure = spelling::check(window, scope, texts);
    if (const EditRecord *text = editedText(window))
        spelling::followTyping(window.document(), *text, Typing::Moved);
    return failure;
}
template <Scope scope> bool mayCheck(const CommandCall &call) {
    return spelling::canCheck(call.window->document(), scope, editedText(*call.window));
}

} // namespace

void addCheckCommands() {
    const CommandRow rows[] = {
        Shared<Do::CheckSelection.menu, Do::CheckSelection.item>::row(checkTexts<Scope::Selection>,
                                                                      mayCheck<Scope::Selection>),
        Shared<Do::CheckRecord.menu, Do::CheckRecord.item>::row(checkTexts<Scope::All>, mayCheck<Scope::All>),
        Shared<Do::CorrectWord.menu, Do::CorrectWord.item>::row(checkTexts<Scope::Word>,
                                                                mayCheck<Scope::Word>),
    };
    addCommands(rows);
}

} // namespace design
