#include "runtime/documents/document.h"

#include "runtime/documents/document_data.h"
#include <QLocale>

#include <algorithm>
#include <cassert>

#include <QDir>
#include <QFileInfo>

namespace documents {
namespace {

struct Registry {
    Registry() {
        engine::cacheSize();
    } // what the engine keeps must outlive the files that are open at the end

    std::vector<std::unique_ptr<Document>> owned;
    std::vector<Document *> open;
    int lastId = 0;
};

Registry &registry() {
    static Registry registry;
    return registry;
}

FileSlot joined(const FileSlot &slot) {
    if (Action *action = Action::current()) action->join(slot);
    return slot;
}

// In folders of Windows a file is found by its name in any case, but listed once. Its number may differ there
// for each of them.
bool differByCaseOnly(const QFileInfo &one, const QFileInfo &other) {
    if (one.filePath() == other.filePath()) return true;
    const auto isOne = [&](const QString &name) {
        return name.compare(one.fileName(), Qt::CaseInsensitive) == 0;
    };
    return isOne(other.fileName()) && differByCaseOnly(QFileInfo(one.path()), QFileInfo(other.path())) &&
           one.exists() && other.exists() &&
           std::ranges::count_if(one.dir().entryList(QDir::AllEntries | QDir::Hidden), isOne) == 1;
}

} // namespace

Text titleOf(const std::string &path) {
    return toText(QFileInfo(QString::fromStdString(path)).completeBaseName());
}

Document &OpenFiles::add(std::unique_ptr<DocumentData> data) {
    Registry &files = registry();
    data->id = ++files.lastId;
    files.owned.push_back(std::unique_ptr<Document>(new Document(std::move(data))));
    files.open.push_back(files.owned.back().get());
    return *files.open.back();
}

void OpenFiles::remove(Document &document) {
    auto &states = document.d->states;
    while (!states.empty()) {
        const auto last = std::move(states.back()); // may use the others until it is gone
        states.pop_back();
    }
    Registry &files = registry();
    std::erase(files.open, &document);
    std::erase_if(files.owned, [&](const auto &owned) { return owned.get() == &document; });
}

const std::vector<Document *> &openDocuments() {
    return registry().open;
}

Document *documentById(int id) {
    const auto &open = openDocuments();
    const auto found = std::ranges::find(open, id, &Document::id);
    return found == open.end() ? nullptr : *found;
}

Document *documentAt(const std::string &path) {
    const auto &open = openDocuments();
    if (const auto same = std::ranges::find(open, path, &Document::path); same != open.end()) return *same;
    const QFileInfo wanted(QString::fromStdString(path));
    const auto alike = std::ranges::find_if(open, [&](const Document *document) {
        return differByCaseOnly(wanted, QFileInfo(QString::fromStdString(document->path())));
    });
    return alike == open.end() ? nullptr : *alike;
}

DocumentSettings &documentSettings() {
    static DocumentSettings settings;
    return settings;
}

Document::Document(std::unique_ptr<DocumentData> data) : d(std::move(data)) {}
Document::~Document() = default;

int Document::id() const {
    return d->id;
}

std::string Document::path() const {
    return d->path;
}

Text Document::title() const {
    return titleOf(d->path);
}

bool Document::readOnly() const {
    return d->readOnly;
}

bool Document::isReadElsewhere() const {
    return d->readElsewhere;
}

int Document::recordCount() const {
    return d->recordCount;
}

FileSlot Document::read() const {
    return d->file;
}

FileSlot Document::write() {
    assert(Action::current());
    return joined(d->file);
}

FileSlot Document::temporary() {
    return joined(d->temporary);
}

FileSlot Document::lists() {
    return joined(hasOwnLists() ? d->temporary : d->file);
}

bool Document::hasOwnLists() const {
    return d->readOnly || d->onHost;
}

const IntlFormats &Document::formats() const {
    return d->formats;
}

const IntlNames &Document::names() const {
    return d->names;
}

// As this computer's language has them; without one, the program's own.
static IntlFormats formatsOfLocale(const QLocale &locale) {
    IntlFormats formats = SystemFormats();
    if (locale.language() == QLocale::C) return formats;
    const auto plain = [](const QString &text, char otherwise) {
        const char first = text.isEmpty() ? '\0' : text[0].toLatin1();
        return first > ' ' && first < 127 ? first : otherwise;
    };
    formats.decimalSeparator = plain(locale.decimalPoint(), ',');
    const bool isApostrophe = locale.groupSeparator() == u"’";
    formats.thousandsSeparator =
        isApostrophe ? '\xD5' : plain(locale.groupSeparator(), formats.decimalSeparator == ',' ? '.' : ',');
    const QString date = locale.dateFormat(QLocale::ShortFormat),
                  time = locale.timeFormat(QLocale::ShortFormat);
    const auto day = date.indexOf('d'), month = date.indexOf('M'), year = date.indexOf('y');
    formats.dateOrder = year < day && year < month ? (month < day ? YearMonthDay : YearDayMonth)
                        : month < day              ? MonthDayYear
                                                   : DayMonthYear;
    const auto separator = [](const QString &pattern) {
        for (const QChar each : pattern)
            if (!each.isLetter()) return QString(each);
        return QString();
    };
    formats.dateSeparator = plain(separator(date), '/');
    formats.timeSeparator = plain(separator(time), ':');
    formats.twelveHours = time.contains('A', Qt::CaseInsensitive);
    if (formats.twelveHours) {
        formats.morning = toText(' ' + locale.amText()).substr(0, 5);
        formats.evening = toText(' ' + locale.pmText()).substr(0, 5);
    }
    return formats;
}

static const IntlFormats &computerFormats() {
    static const IntlFormats formats = formatsOfLocale(QLocale::system());
    return formats;
}

const IntlFormats &Document::formatsInUse() const {
    return d->usesSystemFormats && hasForeignFormats() ? computerFormats() : d->formats;
}

bool Document::hasForeignFormats() const {
    return !d->formats.sameAs(computerFormats());
}

void Document::useSystemFormats(bool use) {
    d->usesSystemFormats = use;
}

uint16_t Document::privileges() const {
    return d->privileges;
}

Text Document::userName() const {
    return documentSettings().userName;
}

void *Document::findState(std::type_index type) const {
    const auto found =
        std::ranges::find(d->states, type, &std::pair<std::type_index, std::shared_ptr<void>>::first);
    return found == d->states.end() ? nullptr : found->second.get();
}

void Document::keepState(std::type_index type, std::shared_ptr<void> state) {
    d->states.emplace_back(type, std::move(state));
}

} // namespace documents
