// The texts of records, field by field as their layout has them; what can only be read comes last, and of a
// list only its rows count. Private to this folder.
#pragma once

#include "runtime/spelling/spelling.h"

namespace spelling {

class FieldWalk : public Texts {
public:
    // The record shown, or all that are. What is edited has to be left before.
    FieldWalk(DocumentWindow &window, bool allRecords);

    bool next() override;
    const Text &text() const override { return m_text; }
    bool show() override;
    EditRecord *edited() override { return ActiveEdit::host() == &m_window ? ActiveEdit::text() : nullptr; }
    bool isWritable() override { return ActiveEdit::isWritable(); }
    void reveal() override { m_window.scrollTo(m_window.placeOf(ActiveEdit::place())); }
    void insert(const Text &word) override;
    void leave() override { ActiveEdit::leave(); }
    void pause() override { m_progress = nullptr; }

private:
    struct Target { // a field that the layout shows
        int object;
        CatalogKey field;
        bool inPortal;
        int repetitions;
        bool isOnlyRead;
    };
    bool nextPlace();
    bool nextRecord();
    Answer<RecordCursor> home(const Target &target) const; // the record that holds the value

    DocumentWindow &m_window;
    std::vector<Target> m_targets;
    RecordCursor m_record;
    bool m_allRecords;
    size_t m_target = 0;
    FieldPlace m_place{-1, 1, 0};
    RecordCursor m_home; // that holds the text
    Text m_text;
    std::unique_ptr<Progress> m_progress;
};

} // namespace spelling
