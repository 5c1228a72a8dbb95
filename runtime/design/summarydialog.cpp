// What a summary field sums up, and how.
#include "runtime/commands/fieldrows.h"
#include "runtime/design/fieldoptions.h"
#include "runtime/upkeep/needs.h"

namespace design {
namespace {

enum Item {
    Ok = 1,
    Cancel = 2,
    FirstKind = 3,
    LastKind = 9,
    Option = 10,
    Fields = 11,
    Seconds = 12,
    Files = 22
};
using enum SummaryOptions::Kind;

class SummaryDialog {
public:
    SummaryDialog(Document &document, FieldEntry &entry)
        : m_document(document), m_entry(entry), m_files(document), m_dialog(8110, {entry.name}) {
        const SummaryOptions &summary = entry.summary;
        m_dialog.setChecked(FirstKind + std::clamp<int>(summary.kind, Total, Fraction) - Total);
        m_dialog.setChecked(Option, summary.option);
        m_dialog.setChoices(Files, m_files.names(), m_files.choiceOf(summary.second.relationship));
        showFields(summary.field.field);
        showSeconds(summary.second.field);
    }

    bool run() {
        for (;;) {
            m_dialog.setText(Option, GetIndString(8110, kind()));
            m_dialog.setVisible(Option, !GetIndString(8110, kind()).empty());
            const bool second = needsSecond();
            m_dialog.setVisible(Seconds, second);
            m_dialog.setVisible(Files, second);
            m_dialog.enable(Ok, fields().selected() >= 0 && (!second || seconds().selected() >= 0));
            const int item = m_dialog.next();
            if (item == Cancel) return false;
            if (item == Ok) return store();
            if (item >= FirstKind && item <= LastKind) {
                showFields(fields().selectedKey());
                showSeconds({});
            }
            if (item == Option || item == Files) showSeconds({});
        }
    }

private:
    int kind() const { return m_dialog.radio(FirstKind, LastKind) - FirstKind + Total; }
    bool needsSecond() const { return (kind() == Average || kind() == Fraction) && m_dialog.checked(Option); }
    List &fields() { return *m_dialog.list(Fields); }
    List &seconds() { return *m_dialog.list(Seconds); }

    void showFields(const Bytes &chosen) {
        fields().setRows(fieldRows(m_document, [kind = uint8_t(kind())](const FieldDefinition &field) {
            return upkeep::canBeSummed(field, kind);
        }));
        fields().select(fields().find(chosen));
    }

    // Weights, or the field whose groups a part is of.
    void showSeconds(const Bytes &chosen) {
        Document *home = m_files.document(m_dialog.choice(Files));
        if (!home || !needsSecond()) return seconds().setRows(std::vector<Row>());
        seconds().setRows(fieldRows(*home, [kind = uint8_t(kind())](const FieldDefinition &field) {
            return upkeep::canBeSecond(field, kind);
        }));
        seconds().select(seconds().find(chosen));
    }

    bool store() {
        SummaryOptions &summary = m_entry.summary;
        summary.kind = uint8_t(kind());
        summary.option = m_dialog.checked(Option) && !GetIndString(8110, kind()).empty();
        summary.field = {{}, fields().selectedKey()};
        summary.second =
            needsSecond() ? CatalogKey{m_files.relationship(m_dialog.choice(Files)), seconds().selectedKey()}
                          : CatalogKey();
        m_entry.definition.dataType = summaryType(m_document, summary);
        return true;
    }

    Document &m_document;
    FieldEntry &m_entry;
    FileChoices m_files;
    dialogs::Dialog m_dialog;
};

} // namespace

bool askSummary(Document &document, FieldEntry &entry) {
    return SummaryDialog(document, entry).run();
}

} // namespace design
