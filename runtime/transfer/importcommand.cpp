// File > Import records, and the step of the same name.
#include "runtime/documents/replacingfile.h"
#include "runtime/scripts/steps.h"
#include "runtime/transfer/importing.h"

#include <QFileInfo>
#include <algorithm>
#include <map>

namespace transfer {

using exchange::ImportSettings;

namespace {

enum Template { OptionsTemplate = 518 };
enum OptionItem { TogetherRadio = 3, SplitRadio = 4, EntersBox = 6 };
enum ProgressText { WithCount = 1300, WithoutCount = 1310 };
enum Question { NamesFirst = 1525, WordsFirst = 1526, HiddenFields = 3350, OtherTypes = 3351 };
enum { OtherOrder = 3353 };                 // than that of the records to replace
enum { MoreRows = 3902, FewerRows = 3903 }; // than records to replace

bool mayImport(Document &document) {
    const bool mayReplace = document.may(PrivilegeEditRecords) && document.recordCount() > 0;
    return !document.readOnly() && (document.may(PrivilegeCreateRecords) || mayReplace);
}

class Import {
public:
    Import(Document &document, CommandCall &call)
        : m_document(document), m_call(call), m_script(scriptFor(document, call)),
          m_settings(exchange::importSettings(document, m_script)) {
        const bool isOwn = call.options & Step::RestoresSettings; // a script's
        m_settings.byNames &= isOwn;                              // else a script left it there
        m_asks = showsDialog(call);
    }

    Failure run() {
        const int id = m_document.id();
        const Failure failure = takeRows();
        if (!dialogs::isScriptRunning() || !documentById(id)) return failure;
        // What a script does next is meant for the records that came in. Who has cancelled is asked about it.
        const bool mayStop =
            failure.code == Fail::Stopped && dialogs::mayStopScript() && !dialogs::doesScriptHearErrors();
        // Nobody has chosen to replace before the dialog was answered.
        const bool replaces = m_settings.replaces && (m_found > 0 || !m_script.empty());
        const bool inVain = !mayStop && !replaces && m_filled.records.empty();
        const Failure shown = inVain ? showNoRecords(m_document) : Failure();
        return failure ? failure : shown;
    }

private:
    // Whose settings hold before the file's. A step that has none and asks nothing goes on with those of the
    // one before it; one that asks is as in the menu.
    static Bytes scriptFor(const Document &document, const CommandCall &call) {
        const bool isOwn = call.options & Step::RestoresSettings;
        return isOwn || !showsDialog(call) ? broughtFrom(document, Setting::ImportOrder) : Bytes();
    }

    Failure takeRows() {
        if (Failure failure = findFile()) return failure;
        if (Failure failure = m_source.open()) return failure;
        if (Failure failure = choose()) return failure;
        if (Failure failure = remember()) return failure;
        if (Failure failure = fill()) return failure;
        report();
        return {};
    }

    Failure findFile() {
        const QFileInfo named(QString::fromStdString(m_call.file));
        m_source.type = m_settings.type;
        if (!m_call.file.empty() && named.exists()) {
            m_source.options.path = m_call.file;
            m_source.type = m_call.name.size() == 4 ? m_call.name : Text(exchange::AnyType);
        } else {
            const Failure missing{Fail::NoFile, {}, toText(named.fileName())};
            const bool names = m_call.options & Step::HasFile;
            if (names && dialogs::doesScriptHearErrors()) return missing;
            if (names) questions().report(missing);
            if (!chooseFile(m_source)) return Fail::Stopped;
        }
        m_settings.type = m_source.type;
        exchange::ReaderOptions &options = m_source.options;
        options.formats = m_document.formats();
        options.target = &m_document;
        m_source.followsScript = m_call.options & Step::RestoresSettings;
        recognize(m_source, m_settings.characterSet);
        return {};
    }

    // How it is done: asked, or as stored.
    Failure choose() {
        const int id = m_document.id();
        if (m_document.recordCount() == 0) m_settings.replaces = false;
        const bool isKnown = m_settings.byNames || exchange::hasImportOrder(m_document, m_script) ||
                             exchange::isLastList(m_document, m_source.columns());
        if (!m_asks && !(isKnown && isForShownRecords())) {
            if (isUnattended()) return Fail::NothingToImport;
            m_asks = true;
        }
        if (!m_document.may(PrivilegeCreateRecords) && m_asks && !m_settings.replaces)
            questions().report(Fail::MayNotCreate);
        using enum exchange::Arrangement;
        // Only a person sees whether a first row is names indeed.
        const bool isNamed = m_asks ? m_source.isNamed : m_source.hasNames();
        const exchange::Arrangement first = !m_settings.byNames ? LastOrder : isNamed ? MatchingNames : Names;
        // What nobody looks at is paired as it was: columns that had no field get none.
        m_order = first == LastOrder
                      ? exchange::lastOrder(m_document, m_source.columns(), m_script)
                      : exchange::arranged(m_document, columns(), first, m_source.isSolution());
        exchange::Arrangement taken = first;
        if (m_asks && !askImportOrder(m_document, m_source, m_script, taken, m_settings, m_order))
            return Fail::Stopped;
        if (!documentById(id)) return Fail::Stopped;
        m_isScripts = !m_script.empty() && taken == first;
        // Names that all differ, or fewer columns than the last time, would bring empty records.
        if (std::ranges::none_of(m_order, &exchange::ImportRow::imports)) return Fail::NothingToImport;
        const Privilege needed = m_settings.replaces ? PrivilegeEditRecords : PrivilegeCreateRecords;
        if (!m_document.may(needed)) return Fail::NoAccess;
        const Failure unclear = leaveOutNames();
        if (Failure failure = remember(!unclear)) return failure; // also for who cancels what is asked
        if (unclear) return unclear;
        return agreesToLosses() && (!m_asks || (agreesToOrder() && askOptions())) ? Failure() : Fail::Stopped;
    }

    // What is replaced does not come back: without a dialog only a list with a row for each record does it
    // again. A script that has settings of its own counts on them.
    bool isForShownRecords() {
        if (!m_settings.replaces || !m_script.empty()) return true;
        const int shown = RecordCursor(m_document, shownList(m_document)).count();
        int rows = m_source.isNamed && !m_source.hasNames() ? -1 : 0;
        while (rows <= shown && m_source.rows->next())
            ++rows;
        return !m_source.rows->rewind() && rows == shown;
    }

    // One that names its file may run at night.
    bool isUnattended() const {
        return !m_asks && m_call.options & Step::HasFile && dialogs::doesScriptHearErrors();
    }

    // Sheets may begin with what their columns are called: a person is asked, and a button that replaces
    // records, which do not come back. What a script pairs itself it may count on, as it is.
    Failure leaveOutNames() {
        enum Answer { LeaveOut = 1, IsRecord = 2 };
        const bool mayBeNames =
            m_source.isNamed || ((m_asks || m_settings.replaces) && exchange::mayBeNames(m_source.headings));
        if (m_source.hasNames() || !mayBeNames || (!m_asks && !m_script.empty())) return {};
        const bool areAsThen = !m_asks && m_source.isNamed;
        if (!areAsThen && isUnattended()) return Fail::NothingToImport;
        const int answer =
            areAsThen ? LeaveOut : questions().choose(m_source.isNamed ? NamesFirst : WordsFirst);
        m_source.isNamed = m_leavesOutFirst = answer == LeaveOut;
        return answer == LeaveOut || answer == IsRecord ? Failure() : Fail::Stopped;
    }

    bool tells() const { return m_asks || !dialogs::doesScriptHearErrors(); }

    bool agreesToLosses() {
        bool hidden = false;
        for (size_t i = 0; i < std::min(m_order.size(), columns().size()); ++i) {
            if (!m_order[i].imports) continue;
            FieldDefinition definition;
            if (!GetFieldDefinition(m_document, m_order[i].field, definition)) continue;
            hidden |= columns()[i].isHidden() || definition.state != FullAccess;
            if (columns()[i].isHidden()) continue; // so is its type
            m_otherTypes |= (columns()[i].type == ContainerType) != (definition.dataType == ContainerType);
        }
        return (!m_otherTypes || !tells() || questions().confirm(OtherTypes, {})) &&
               (!hidden || !m_asks || questions().confirm(HiddenFields, {}));
    }

    // Each row goes to the record at its place, which is another one's where the list was sorted elsewhere.
    // Values that no two records have tell.
    bool agreesToOrder() {
        const std::vector<exchange::Column> &named = m_source.columns();
        for (size_t i = 0; m_settings.replaces && i < std::min(m_order.size(), named.size()); ++i) {
            FieldDefinition definition;
            const CatalogKey field{{}, m_order[i].field};
            const bool isNamesake = fieldKeyByName(m_document, named[i].name) == field.field;
            if ((m_order[i].imports || isNamesake) &&
                GetFieldDefinition(m_document, field.field, definition) &&
                (definition.validation & ValidUnique || definition.options & EntersSerial) &&
                isMoved(field, i))
                return questions().confirm(OtherOrder, {fieldName(m_document, field)});
        }
        return true;
    }

    bool isMoved(const CatalogKey &field, size_t column) {
        std::map<Text, int> places;
        RecordCursor record(m_document, shownList(m_document));
        for (int place = 1; place <= record.count() && record.goTo(place); ++place)
            if (const auto value = getValue(record, field); value && !value->isEmpty())
                if (const auto [first, isNew] = places.emplace(value->text.text, place); !isNew)
                    first->second = 0; // tells nothing
        bool moved = false;
        if (m_source.rows->rewind()) return false;
        std::vector<bool> used(columns().size());
        used[column] = true;
        m_source.rows->use(used);
        int place = m_leavesOutFirst && !m_source.hasNames() ? 0 : 1;
        for (; const auto row = m_source.rows->next(); ++place) {
            if (row->size() <= column || (*row)[column].empty()) continue;
            const auto found = places.find((*row)[column][0].shown);
            moved |= found != places.end() && found->second != 0 && found->second != place;
        }
        return !m_source.rows->rewind() && moved;
    }

    const std::vector<exchange::Column> &columns() const { return m_source.rows->columns(); }

    bool mayEnterValues() const {
        constexpr int Automatic =
            EntersMoment | EntersSerial | EntersData | EntersFormula | EntersLastRecord | LooksUp;
        return std::ranges::any_of(fieldsInOrder(m_document), [&](const Bytes &field) {
            FieldDefinition definition;
            return GetFieldDefinition(m_document, field, definition) && definition.options & Automatic;
        });
    }

    bool askOptions() {
        const bool repeats = !m_settings.replaces && m_source.isSolution() &&
                             std::ranges::any_of(columns(), [](const exchange::Column &column) {
                                 return column.repetitions > 1;
                             });
        if (!repeats && !mayEnterValues()) return true;
        Dialog dialog(OptionsTemplate);
        dialog.setChecked(m_settings.splits && repeats ? SplitRadio : TogetherRadio);
        dialog.enable(TogetherRadio, repeats);
        dialog.enable(SplitRadio, repeats);
        dialog.setChecked(EntersBox, m_settings.automatic);
        int item = dialog.next();
        while (item > 2)
            item = dialog.next();
        if (item != 1) return false;
        if (repeats) m_settings.splits = dialog.checked(SplitRadio);
        m_settings.automatic = dialog.checked(EntersBox);
        return true;
    }

    Failure remember(bool isTaken = true) {
        if (!m_asks || m_isScripts) return {};
        if (!m_script.empty()) forgetBrought(m_document, Setting::ImportOrder);
        m_settings.byNames = false; // the person has paired them
        Action action;
        if (Failure failure = exchange::writeImportSettings(m_document, m_settings)) return failure;
        if (Failure failure = exchange::writeImportOrder(m_document, m_order, m_source.columns(), isTaken))
            return failure;
        return action.commit();
    }

    Failure fill() {
        exchange::RowReader &rows = *m_source.rows;
        if (Failure failure = rows.rewind()) return failure;
        const auto targets = exchange::targetsOf(m_document, m_order, columns(), m_source.isSolution());
        const auto progress =
            questions().progress(rows.count() > 0 ? WithCount : WithoutCount, exchange::ProgressSteps, true);
        const exchange::FillOptions options{.automatic = m_settings.automatic,
                                            .progress = progress.get(),
                                            .looksAhead = true,
                                            .namesFirst = m_leavesOutFirst};
        if (m_settings.replaces) {
            m_found = int(recordsOf(m_document, shownList(m_document)).size());
            return exchange::replaceRecords(m_document, shownList(m_document), rows, targets, options,
                                            m_filled);
        }
        const bool hadRecords = m_document.recordCount() > 0;
        const auto split = exchange::splitRepetitions(rows);
        const Failure failure =
            exchange::addRecords(m_document, m_settings.splits && m_source.isSolution() ? *split : rows,
                                 targets, options, m_filled);
        const Failure shown = showNewRecords(hadRecords);
        return failure ? failure : shown;
    }

    // Whoever has imported wants to see what came in.
    Failure showNewRecords(bool hadRecords) {
        if (m_filled.records.empty()) return {};
        const Failure failure = inAction([&] {
            return hadRecords ? showFoundSet(m_document, m_filled.records) : showAllRecords(m_document);
        });
        if (failure) return failure;
        m_call.window->recordsChanged();
        m_call.window->goToRecord(1);
        return {};
    }

    void report() {
        m_call.window->recordsChanged();
        const exchange::Filled &filled = m_filled;
        if (!m_asks) {
            if (const int code = codeOfLosses()) dialogs::noteError(code);
            const bool misses = !filled.unreadColumns.empty() || filled.refusedRecords > 0 ||
                                (filled.refusedValues > 0 && !m_otherTypes) || filled.moreRows ||
                                hasFewerRows();
            // Who has stopped it wants to know how far it came.
            if (!filled.stopped && !(misses && tells())) return;
        }
        Text losses = lossesOf(m_document, filled);
        const auto add = [&](bool tells, int item, int count = 0) {
            if (tells) losses += "\r\r" + importText(item, count);
        };
        add(filled.refusedRecords > 0, 44, filled.refusedRecords);
        add(filled.moreRows, 45);
        add(hasFewerRows(), 46);
        add(m_asks && notShown() > 0, 51, notShown());
        if (m_asks) losses += warningsOf(m_document, m_source, m_order, imported());
        tellLosses(m_settings.replaces ? importText(41, filled.changed) : importText(40, filled.added),
                   losses);
    }

    // Records of another solution: it gives those that it showed last.
    int notShown() const {
        Document *from =
            m_source.isSolution() && !m_settings.replaces ? openDocumentOf(m_source.options.path) : nullptr;
        return from ? from->recordCount() - int(m_source.rows->count()) : 0;
    }

    std::vector<Bytes> imported() const {
        if (!m_settings.replaces) return m_filled.records;
        std::vector<Bytes> records = recordsOf(m_document, shownList(m_document));
        records.resize(std::min(records.size(), size_t(m_filled.changed + m_filled.refusedRecords)));
        return records;
    }

    bool hasFewerRows() const {
        return m_settings.replaces && !m_filled.stopped &&
               m_filled.changed + m_filled.refusedRecords < m_found;
    }

    // What a script sees of them, records before values; 0: nothing was left out.
    int codeOfLosses() const {
        if (hasFewerRows()) return FewerRows;
        if (m_filled.moreRows) return MoreRows;
        if (m_filled.refusedRecords > 0) return Fail::SomeRecordsInUse;
        if (m_otherTypes) return OtherTypes;
        return m_filled.refusedValues > 0 ? refusalCode() : 0;
    }

    int refusalCode() const {
        FieldDefinition definition;
        GetFieldDefinition(m_document, m_filled.samples[0].first.field, definition);
        return definition.dataType == DateType   ? Fail::NoDate
               : definition.dataType == TimeType ? Fail::NoTime
                                                 : Fail::NoNumber;
    }

    Document &m_document;
    CommandCall &m_call;
    bool m_asks = false;
    Bytes m_script; // below which it keeps its settings
    ImportSettings m_settings;
    ImportSource m_source;
    exchange::ImportOrder m_order;
    exchange::Filled m_filled;
    int m_found = 0;
    bool m_isScripts = false;      // the pairing, as it was offered: the person's own stays
    bool m_leavesOutFirst = false; // of the rows: it holds names
    bool m_otherTypes = false;     // contents of containers for other fields, or the reverse
};

// Scripts hear from the command itself that the password does not allow it.
bool isImportPossible(const CommandCall &call) {
    return call.step != 0 || mayImport(call.window->document());
}

Failure importRecords(CommandCall &call) {
    if (!mayImport(call.window->document())) return Fail::NoAccess;
    return Import(call.window->document(), call).run();
}

} // namespace

void addImportCommands() {
    static const CommandRow rows[] = {
        {{20, 1},
         Needs::Window | Needs::Browse | Needs::Paged | Needs::Writable,
         Leave::Record,
         isImportPossible,
         importRecords,
         nullptr},
    };
    addCommands(rows);
}

} // namespace transfer
