// The dialog that pairs the columns of a file with the fields of the solution, beside values that one can
// page through.
#include "runtime/transfer/importing.h"

#include <QAbstractScrollArea>
#include <QApplication>
#include <QFileInfo>
#include <QScrollBar>
#include <algorithm>

namespace transfer {
namespace {

using exchange::Arrangement;
using exchange::ImportOrder;

enum Item {
    ImportButton = 1,
    CancelButton = 2,
    ValueList = 3,
    FieldList = 4,
    AddRadio = 7,
    ReplaceRadio = 8,
    PreviousButton = 10,
    NextButton = 11,
    Counter = 12,
    CharacterLabel = 13,
    CharacterMenu = 14,
    ArrangementMenu = 16
};
constexpr int Template = 5039, Arrangements = 10009, CharacterSets = 44;
constexpr int ContentText = 9, NoAccessText = 10, UnreadableText = 11, NamesText = 27, CounterText = 28;

std::vector<Dialog::Choice> choicesOf(int list) {
    std::vector<Dialog::Choice> choices;
    for (int item = 1; item <= CountIndStrings(list); ++item)
        choices.emplace_back(GetIndString(list, item));
    return choices;
}

// Names stand above the two lists: one that took a second line would move its list's rows beside those of the
// other list.
Text onOneLine(const QString &name) {
    constexpr int Characters = 30; // the lists are wider
    const QFontMetrics font(QApplication::font());
    return toText(font.elidedText(name, Qt::ElideMiddle, font.averageCharWidth() * Characters));
}

class ImportDialog {
public:
    ImportDialog(Document &document, ImportSource &source, const Bytes &script, Arrangement &arrangement,
                 exchange::ImportSettings &settings, ImportOrder &order)
        : m_document(document), m_source(source), m_script(script), m_arrangement(arrangement),
          m_settings(settings), m_order(order),
          m_dialog(Template, {onOneLine(QFileInfo(QString::fromStdString(source.options.path)).fileName()),
                              onOneLine(toQString(document.title()))}) {
        m_dialog.setCancelItem(CancelButton);
        fields().setColumns({{}});
        fields().setCheckMarks();
        fields().setReorder(true, true);
        scrollTogether();
        m_dialog.setChoices(CharacterMenu, choicesOf(CharacterSets), source.options.characters + 1);
        m_dialog.setVisible(CharacterLabel, !source.isSolution());
        m_dialog.setVisible(CharacterMenu, !source.isSolution());
        const bool fixed = source.type == "DBF " || source.type == "XLS ";
        m_dialog.enable(CharacterMenu, !fixed);
        const bool mayAdd = document.may(PrivilegeCreateRecords);
        const bool mayReplace = document.may(PrivilegeEditRecords) && document.recordCount() > 0;
        // Who replaced records weeks ago may want to add some today: either would harm if it were not meant.
        const bool isOpen = settings.replaces && script.empty() && mayAdd && mayReplace;
        m_dialog.setChecked(mayReplace && (settings.replaces || !mayAdd) ? ReplaceRadio : AddRadio);
        if (isOpen) m_dialog.setUndecided(AddRadio);
        m_dialog.enable(ImportButton, !isOpen);
        m_dialog.enable(AddRadio, mayAdd);
        m_dialog.enable(ReplaceRadio, mayReplace);
        begin();
        arrange(arrangement);
    }

    bool run() {
        for (;;) {
            const int item = m_dialog.next();
            if (item == CancelButton) return false;
            if (item == ImportButton && isAsShown() && finish()) return true;
            if (m_source.rows) handle(item);
            if (!m_source.rows) return false; // it cannot be read any more, as was told
        }
    }

private:
    List &values() { return *m_dialog.list(ValueList); }
    List &fields() { return *m_dialog.list(FieldList); }
    const std::vector<exchange::Column> &columns() const { return m_source.rows->columns(); }

    void scrollTogether() {
        auto *left = qobject_cast<QAbstractScrollArea *>(values().widget());
        auto *right = qobject_cast<QAbstractScrollArea *>(fields().widget());
        if (!left || !right) return;
        for (const auto &[from, to] : {std::pair(left, right), std::pair(right, left)})
            QObject::connect(from->verticalScrollBar(), &QScrollBar::valueChanged, to->verticalScrollBar(),
                             &QScrollBar::setValue);
    }

    void handle(int item) {
        switch (item) {
        case NextButton:
            show(m_shown + 1);
            if (!m_dialog.isEnabled(NextButton)) m_dialog.focus(PreviousButton); // and not the import's
            break;
        case PreviousButton:
            show(m_shown - 1);
            break;
        case FieldList:
            if (fields().lastAction() == List::Marked || fields().lastAction() == List::Moved)
                m_dialog.setChoice(ArrangementMenu, int(Arrangement::Custom));
            values().select(fields().selected());
            break;
        case AddRadio:
        case ReplaceRadio:
            m_dialog.enable(ImportButton);
            break;
        case ArrangementMenu:
            if (m_dialog.choice(item) != int(Arrangement::Custom))
                arrange(Arrangement(m_dialog.choice(item)));
            break;
        case CharacterMenu:
            m_source.options.characters = exchange::CharacterSet(m_dialog.choice(CharacterMenu) - 1);
            m_choseCharacters = true;
            readAnew();
            break;
        }
    }

    // ---- The source's side

    // Page 0 has the names, the others the records that were read so far.
    void begin() {
        m_pages.assign(1, {});
        for (const exchange::Column &column : columns())
            m_pages[0].push_back(column.isHidden() ? GetIndString(ImportTexts, NoAccessText) : column.name);
        m_atEnd = false;
        m_shown = 0;
        show(m_source.hasNames() ? 0 : 1);
    }

    void readAnew() {
        const Failure failure = m_source.open();
        failure ? questions().report(failure) : begin();
    }

    // What somebody has corrected meanwhile comes in. False: names or the first record are others now.
    bool isAsShown() {
        if (m_source.isSolution()) return true;
        const std::vector<exchange::Column> columns = m_source.columns(), first = m_source.headings;
        if (!m_choseCharacters) recognize(m_source, m_settings.characterSet);
        m_dialog.setChoice(CharacterMenu, m_source.options.characters + 1);
        readAnew();
        const auto areSame = [](const auto &before, const auto &now) {
            return std::ranges::equal(before, now, {}, &exchange::Column::name, &exchange::Column::name);
        };
        if (m_source.rows && !areSame(columns, m_source.columns())) arrange(Arrangement::LastOrder);
        return m_source.rows && areSame(first, m_source.headings);
    }

    void readPage() {
        const Answer<exchange::Row> row = m_source.rows->next();
        m_atEnd = !row;
        if (row.failed()) questions().report(row.failure());
        if (!row) return;
        std::vector<Text> page;
        for (const std::vector<exchange::Cell> &column : *row) {
            const bool container =
                !column.empty() && column[0].value.type == ContainerType && !column[0].isEmpty();
            page.push_back(container        ? GetIndString(ImportTexts, ContentText)
                           : column.empty() ? Text()
                                            : column[0].shown);
        }
        for (size_t i = 0; i < std::min(page.size(), columns().size()); ++i)
            if (!columns()[i].readable)
                page[i] = GetIndString(ImportTexts, columns()[i].isHidden() ? NoAccessText : UnreadableText);
        m_pages.push_back(std::move(page));
    }

    void show(int page) {
        while (int(m_pages.size()) <= page + 1 && !m_atEnd)
            readPage();
        page = std::min(page, int(m_pages.size()) - 1);
        m_shown = page;
        std::vector<Row> rows;
        for (size_t i = 0; i < std::max(columns().size(), m_order.size()); ++i) {
            Text text = i < m_pages[size_t(page)].size() ? m_pages[size_t(page)][i] : Text();
            std::ranges::replace(text, '\r', ' ');
            rows.push_back({{text.substr(0, 255)}});
        }
        const int top = fields().selected();
        values().setRows(std::move(rows));
        values().select(top);
        const int64_t count = m_source.rows->count();
        m_dialog.enable(PreviousButton, page > (m_source.hasNames() ? 0 : 1));
        m_dialog.enable(NextButton, page < int(m_pages.size()) - 1);
        m_dialog.setText(Counter, counter(page, count));
    }

    static Text counter(int page, int64_t count) {
        Text text = GetIndString(ImportTexts, page == 0 ? NamesText : CounterText);
        ReplaceAll(text, "^2", std::to_string(page));
        ReplaceAll(text, "^3", count > 0 ? std::to_string(count) : "?");
        return text;
    }

    // ---- The solution's side

    void arrange(Arrangement arrangement) {
        m_dialog.setChoices(ArrangementMenu, arrangements(), int(arrangement));
        m_order =
            exchange::arranged(m_document, m_source.columns(), arrangement, m_source.isSolution(), m_script);
        if (arrangement == Arrangement::MatchingNames ||
            (arrangement == Arrangement::LastOrder && m_script.empty()))
            keepGlobals();
        m_order.resize(std::max(m_order.size(), columns().size()));
        std::vector<Row> rows;
        for (const exchange::ImportRow &row : m_order) {
            const bool importable =
                !row.field.empty() && exchange::isImportable(m_document, row.field, m_source.isSolution());
            Row shown{{row.field.empty() ? Text() : fieldName(m_document, {{}, row.field})},
                      row.field,
                      row.imports};
            shown.markLocked = !importable;
            shown.italic = !importable;
            rows.push_back(std::move(shown));
        }
        fields().setRows(std::move(rows));
        show(m_shown);
    }

    // Who takes records has settings of their own, unless that list has brought them before. A copy may have
    // done so when there were none here.
    void keepGlobals() {
        exchange::ImportOrder last = exchange::lastOrder(m_document, m_source.columns(), m_script);
        if (m_source.isSolution()) last.clear();
        const RecordCursor cursor(m_document, AllRecords);
        std::vector<exchange::ImportRow *> kept;
        bool bringsRecords = false;
        for (size_t at = 0; at < m_order.size(); ++at) {
            exchange::ImportRow &row = m_order[at];
            FieldDefinition field;
            if (!row.imports || !GetFieldDefinition(m_document, row.field, field)) continue;
            bringsRecords |= field.storageKind != FieldDefinition::Global;
            if (at < last.size() && row == last[at]) continue;
            for (int i = 1; field.storageKind == FieldDefinition::Global && i <= field.repetitions; ++i)
                if (const auto value = getValue(cursor, {{}, row.field, i}); value && !value->isEmpty())
                    kept.push_back(&row);
        }
        if (m_document.recordCount() == 0 || !bringsRecords) return;
        for (exchange::ImportRow *row : kept)
            row->imports = false;
    }

    std::vector<Dialog::Choice> arrangements() const {
        std::vector<Dialog::Choice> choices = choicesOf(Arrangements);
        if (!choices.empty()) choices[0].enabled = m_source.isNamed;
        return choices;
    }

    bool finish() {
        m_order.clear();
        for (const Row &row : fields().rows()) // a field beside no column gets nothing
            m_order.push_back({row.key, row.mark != 0 && m_order.size() < columns().size()});
        if (std::ranges::none_of(m_order, &exchange::ImportRow::imports)) {
            questions().report(Fail::NothingToImport);
            return false;
        }
        m_settings.replaces = m_dialog.checked(ReplaceRadio);
        m_arrangement = Arrangement(m_dialog.choice(ArrangementMenu));
        const exchange::FileType *type = exchange::fileType(m_source.type);
        if (m_choseCharacters && type && !type->ownSet) m_settings.characterSet = m_source.options.characters;
        return true;
    }

    Document &m_document;
    ImportSource &m_source;
    const Bytes &m_script;
    Arrangement &m_arrangement;
    exchange::ImportSettings &m_settings;
    ImportOrder &m_order;
    Dialog m_dialog;
    std::vector<std::vector<Text>> m_pages;
    int m_shown = 0;
    bool m_atEnd = false, m_choseCharacters = false;
};

} // namespace

bool askImportOrder(Document &document, ImportSource &source, const Bytes &script, Arrangement &arrangement,
                    exchange::ImportSettings &settings, ImportOrder &order) {
    return ImportDialog(document, source, script, arrangement, settings, order).run();
}

} // namespace transfer
