#include "runtime/spelling/session.h"

#include "runtime/spelling/typing.h"

#include <QApplication>
#include <QScreen>
#include <algorithm>
#include <cstring>

namespace spelling {
namespace {

constexpr size_t BufferSize = 256;

void fill(char *buffer, std::string_view text) {
    text = text.substr(0, BufferSize - 1);
    memcpy(buffer, text.data(), text.size());
    buffer[text.size()] = 0;
}

// Answers the library, which asks for one misspelled word after the other and gives the words in their place.
class Session {
public:
    Session(DocumentWindow &window, Scope scope, Texts &texts)
        : m_window(window), m_scope(scope), m_texts(texts) {
        if (scope != Scope::All) {
            const EditRecord &edit = *texts.edited();
            const auto [start, end] = scope == Scope::Word ? typedWord(&edit).value() : edit.QTEGetSelRange();
            m_begin = start;
            m_behind = edit.QTEGetTextLen() - edit.QTEGetSelEnd();
            setText(edit.QTEGetText().substr(size_t(start), size_t(end - start)));
        }
        current = this;
    }
    ~Session() { current = nullptr; }

    void run() {
        constexpr int Titles = 25010;
        StoredDictionarySettings settings = settingsOf(m_window.document());
        const Rect16 &stored = settings.dialog;
        SPRect place{stored.left, stored.top, stored.right, stored.bottom};
        const bool automatic = settings.placement != PlaceStored, isWord = m_scope == Scope::Word;
        SPDialogRecord *record = nullptr;
        library()->openDialog(&record, hasUserDictionary(m_window.document()), automatic, settings.expanded,
                              &place);
        if (!record) return;
        record->nextWord = nextWord;
        record->replaceWord = replaceWord;
        const Text title = MapText(GetIndString(Titles, isWord ? 1 : 2), ToWindows);
        {
            const dialogs::Up dialog;
            library()->doDialog(record, title.c_str(), "", isWord, isWord, isWord, true, Frame::current());
        }
        uint8_t expanded = 0;
        library()->closeDialog(record, &expanded, &place);
        finish();
        keepContext(m_window.document(), expanded);
        if (automatic || m_window.document().readOnly()) return;
        settings.expanded = expanded;
        settings.dialog = {int16_t(place.left), int16_t(place.top), int16_t(place.right),
                           int16_t(place.bottom)};
        if (const Failure failure = writeSettings(m_window.document(), settings)) questions().report(failure);
    }

    static inline Session *current = nullptr;

private:
    static int16_t nextWord(char *word, char *context, int32_t *contextOffset, int32_t *repetitions,
                            SPDialogRecord *record) {
        return current->findNext(word, context, *contextOffset, *repetitions, *record);
    }
    static void replaceWord(const char *word) { current->replace(MapText(word, FromWindows)); }

    void setText(Text text) {
        m_text = std::move(text);
        m_windowsText = MapText(m_text, ToWindows); // the same positions
        m_at = 0;
    }

    // The next one in the text that is at hand, or in those that follow.
    bool find() {
        if (m_scope == Scope::Word) {
            m_start = 0;
            m_length = int(m_text.size());
            return !std::exchange(m_ended, true);
        }
        while (!m_ended) {
            int32_t passed = 0, start = 0, length = 0;
            const int32_t left = int32_t(m_windowsText.size()) - m_at;
            const bool found = left > 0 && library()->findBadWord(m_windowsText.data() + m_at, left, &passed,
                                                                  &start, &length, nullptr);
            m_words += passed + found;
            if (found) {
                m_start = m_at + start;
                m_length = length;
                m_at = m_start + length;
                return true;
            }
            m_ended = m_scope != Scope::All || !m_texts.next();
            if (!m_ended) setText(m_texts.text());
        }
        return false;
    }

    int16_t findNext(char *word, char *context, int32_t &contextOffset, int32_t &repetitions,
                     SPDialogRecord &record) {
        constexpr int Before = 26;
        const bool found = find();
        m_texts.pause();
        record.wordCount = m_scope == Scope::Word ? 1 : m_words;
        if (!found) return 0;
        const std::string_view text = m_windowsText;
        fill(word, text.substr(size_t(m_start), size_t(m_length)));
        const int from = std::max(0, m_start - Before);
        fill(context, text.substr(size_t(from)));
        contextOffset = m_start - from;
        repetitions = -1;
        record.uncertainCount = ++m_found;
        record.noReplace = !select();
        return 1;
    }

    EditRecord *editedText() { return m_isShown ? m_texts.edited() : nullptr; }

    // In its window, too. False: it cannot be changed there.
    bool select() {
        m_isShown = m_scope != Scope::All || m_texts.show();
        EditRecord *edit = editedText();
        const size_t start = size_t(m_begin + m_start), length = size_t(m_length);
        // Numbers may be shown in another form than they are kept in.
        if (!edit || edit->QTEGetTextLen() < int(start + length) ||
            edit->QTEGetText().substr(start, length) != m_text.substr(size_t(m_start), length))
            return false;
        edit->QTESetSelect(int(start), int(start + length));
        m_texts.reveal();
        edit->QTESelView(false); // in a field that scrolls
        m_window.refresh();
        stepAside(*edit);
        return m_texts.isWritable();
    }

    // The dialog begins at the lower end of the screen, where a word may stand too. Where the person places
    // it, it stays.
    void stepAside(const EditRecord &edit) {
        constexpr int Gap = 10;
        QWidget *dialog = QApplication::activeModalWidget();
        if (!dialog || settingsOf(m_window.document()).placement == PlaceStored) return;
        QRect word = edit.QTEGetSelectionRgn().boundingRect();
        word.moveTopLeft(m_window.window().toScreen({int16_t(word.left()), int16_t(word.top())}));
        const QRect frame = dialog->frameGeometry();
        if (!frame.intersects(word)) return;
        const int above = word.top() - Gap - frame.height();
        const bool fits = above >= dialog->screen()->availableGeometry().top();
        dialog->move(frame.left(), fits ? above : word.bottom() + Gap);
    }

    void replace(Text word) {
        EditRecord *edit = editedText();
        if (!edit || !m_texts.isWritable()) return SysBeep();
        if (usesTypographicQuotes(m_window.document())) {
            std::ranges::replace(word, '\'', RightApostrophe);
            std::ranges::replace(word, '"', RightQuote);
        }
        edit->QTESetSelect(m_begin + m_start, m_begin + m_start + m_length);
        m_texts.insert(word);
        m_text.replace(size_t(m_start), size_t(m_length), word);
        m_windowsText = MapText(m_text, ToWindows);
        m_length = int(word.size());
        m_at = m_start + m_length;
    }

    void finish() {
        if (m_scope == Scope::All) {
            m_texts.leave();
        } else if (EditRecord *edit = m_texts.edited()) {
            // A typed word is corrected, and typing goes on where it was.
            const bool isWord = m_scope == Scope::Word;
            const int end = isWord ? edit->QTEGetTextLen() - m_behind : m_begin + int(m_text.size());
            edit->QTESetSelect(isWord ? end : m_begin, end);
            m_window.refresh();
        }
    }

    DocumentWindow &m_window;
    Scope m_scope;
    Texts &m_texts;
    int m_begin = 0;  // of what is checked, in the edited text
    int m_behind = 0; // what follows the place where the person types
    Text m_text, m_windowsText;
    int m_at = 0, m_start = 0, m_length = 0; // what follows is to be checked; the word found last
    int m_words = 0, m_found = 0;
    bool m_ended = false, m_isShown = false; // the text that holds the word
};

} // namespace

bool isChecking() {
    return Session::current != nullptr;
}

bool canCheck(Document &document, Scope scope, const EditRecord *edited) {
    if (!hasMainDictionary(document)) return false;
    if (scope == Scope::Word) return typedWord(edited).has_value();
    return scope == Scope::All || (edited && edited->QTEIsSelected());
}

Failure check(DocumentWindow &window, Scope scope, Texts &texts) {
    if (isChecking() || !useDictionaries(window.document())) return Fail::NotAvailable;
    showDocument(window.document()); // a script may work in a file behind
    Session(window, scope, texts).run();
    return {};
}

} // namespace spelling
