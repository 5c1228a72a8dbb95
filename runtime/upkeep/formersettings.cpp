// What a file, and each of its scripts, remembered: how records were sorted, found, exchanged and printed.
#include "runtime/upkeep/former_data.h"

#include "platform/toolbox/numbers.h"
#include "runtime/exchange/export.h"
#include "runtime/exchange/import.h"
#include "runtime/pages/setup.h"
#include "runtime/records/sorting.h"

#include <algorithm>

namespace upkeep {
namespace {

using exchange::CharacterSet;

const Bytes Language = Key({FileInformation, 12}), LastTypes = Key({FileInformation, 9}), Datum = Key({1});

class Settings {
public:
    Settings(Former &former, const Bytes &home)
        : m_former(former), m_document(former.document), m_home(home), m_to(former.document.write()) {}

    Failure convert() {
        using Convert = Failure (Settings::*)();
        for (const Convert step :
             {&Settings::convertRequests, &Settings::convertSorting, &Settings::convertTypes,
              &Settings::convertImport, &Settings::convertExport, &Settings::convertSetup})
            if (Failure failure = (this->*step)()) return failure;
        return {};
    }

private:
    Bytes read(const Bytes &key) const { return m_former.read(m_home + key); }
    std::vector<Bytes> entries(const Bytes &place) const {
        std::vector<Bytes> all;
        for (const Bytes &key : m_former.keysBelow(m_home + place)) {
            const Bytes entry = read(place + key);
            all.push_back(entry.empty() ? read(place + key + Datum) : entry);
        }
        return all;
    }
    static Bytes keyAt(std::string_view entry, size_t place) {
        return entry.size() > place ? ByteReader(entry.substr(place)).pstr() : Bytes();
    }
    // Settings are written to the file's own places; those of a script then move to it.
    Failure settle(const Bytes &place, const Failure &failure) {
        if (failure || m_home.empty()) return failure;
        return failureUnless(DBMakeCopy(m_to, place, m_to, m_home + place, true) && DBDelete(m_to, place));
    }

    Failure convertRequests() {
        const Bytes place = m_home + at::RequestTree;
        return failureUnless(!DBKeyExists(m_former.old, place) ||
                             DBMakeCopy(m_former.old, place, m_to, place, true));
    }

    Failure convertSorting() {
        records::SortOrder order;
        const int language = int(PStrToLong(read(Language)));
        for (const Bytes &entry : entries(at::SortFields)) {
            const unsigned flags = entry.size() > 1 ? uint8_t(entry[1]) : 0;
            records::SortField field;
            field.field.field = keyAt(entry, 3);
            if (!IsValidKey(field.field.field)) continue;
            const auto list = m_former.valueLists.find(field.field.field);
            const bool byList = flags & records::SortField::ByList && list != m_former.valueLists.end();
            field.order = byList                             ? records::SortField::ByList
                          : flags & records::SortField::Down ? records::SortField::Down
                                                             : records::SortField::Up;
            if (byList) field.valueList = list->second;
            if (language != m_document.formats().language && language > 0) field.language = uint8_t(language);
            order.push_back(std::move(field));
        }
        if (order.empty()) return {};
        records::checkSortOrder(m_document, order); // marks the summaries
        return records::writeSortOrder(m_to, m_home + at::SortFields, order);
    }

    Failure convertTypes() {
        Bytes last = read(LastTypes);
        if (last.empty()) return {};
        last.resize(std::max<size_t>(last.size(), 7));
        const auto at = [&](size_t i) { return uint8_t(last[i]); };
        const auto set = [&](size_t i) { return CharacterSet(std::min<int>(at(i), exchange::Utf8Set)); };
        exchange::ImportSettings in;
        in.replaces = at(3) == 1;
        in.splits = at(4) == 1;
        in.characterSet = set(5);
        if (const Text type = importType(at(0)); !type.empty()) in.type = type;
        exchange::ExportSettings out;
        out.formatted = at(2);
        out.characterSet = set(6);
        if (const Text type = exportType(at(1)); !type.empty()) out.type = type;
        const Failure failure = settle(at::ImportSettings, exchange::writeImportSettings(m_document, in));
        return failure ? failure : settle(at::ExportSettings, exchange::writeExportSettings(m_document, out));
    }

    Failure convertImport() {
        exchange::ImportOrder order;
        for (const Bytes &entry : entries(at::ImportFields))
            order.push_back({keyAt(entry, 3), entry.size() > 11 && entry[11] != 0});
        const std::vector<exchange::Column> columns(order.size());
        return order.empty()
                   ? Failure()
                   : settle(at::ImportFields, exchange::writeImportOrder(m_document, order, columns));
    }

    Failure convertExport() {
        exchange::ExportPlan plan;
        for (const Bytes &entry : entries(at::ExportFields)) {
            if (entry.size() <= 11 || entry[11] == 0) continue;
            exchange::ExportField field;
            field.field.field = keyAt(entry, 3);
            if (entry.size() > 14) field.groupBy.field = keyAt(entry, 13);
            if (IsValidKey(field.field.field)) plan.fields.push_back(std::move(field));
        }
        return plan.fields.empty() ? Failure()
                                   : settle(at::ExportTree, exchange::writeExportOrder(m_document, plan));
    }

    Failure convertSetup() {
        const Bytes stored = read(at::PageSetup);
        return stored.empty() ? Failure()
                              : pages::writeSetup(m_to, m_home + at::PageSetup, setupThen(stored));
    }

    // The settings of a printer, as its computer kept them: least significant byte first.
    static pages::Setup setupThen(const Bytes &stored) {
        constexpr size_t Device = 134, AllPages = 198, First = 199, Last = 201, ToFile = 203, Collated = 204;
        enum { Version = 32, Size = 36, Orientation = 44, Paper = 46, Length = 48, Width = 50, Copies = 54 };
        const auto byte = [&](size_t at) { return at < stored.size() ? uint8_t(stored[at]) : 0; };
        const auto word = [&](size_t at) { return byte(at) | byte(at + 1) << 8; };
        const auto device = [&](size_t at) { return word(Device + at); };
        pages::Setup setup;
        const int version = device(Version), size = device(Size);
        const bool known = (version == 0x0400 && size == 0x94) ||
                           (version >= 0x0300 && size == 0x40 && stored.size() > 136) || size == 0x44;
        if (!known) return setup;
        PrintSettings &print = setup.print;
        print.firstPage = int16_t(word(First) ? word(First) : 1);
        print.lastPage = int16_t(word(Last) ? word(Last) : 9999);
        print.allPages = byte(AllPages);
        print.toFile = byte(ToFile);
        print.collate = byte(Collated);
        print.portrait = device(Orientation) == 1;
        print.copies = int16_t(std::max(1, device(Copies)));
        static constexpr struct {
            int number, width, height;
        } Papers[] = {{1, 612, 792}, {5, 612, 1008}, {8, 842, 1191}, {9, 595, 842}, {11, 420, 595}};
        for (const auto &paper : Papers)
            if (paper.number == device(Paper)) setup.width = paper.width, setup.height = paper.height;
        const auto points = [](int tenths) { return int(tenths * 72 / 254.0 + 0.5); };
        if (points(device(Width)) >= 144 && points(device(Length)) >= 144)
            setup.width = points(device(Width)), setup.height = points(device(Length));
        return setup;
    }

    Former &m_former;
    Document &m_document;
    const Bytes m_home;
    FileSlot m_to;
};

StoredDictionarySettings::File dictionary(std::string_view reference) {
    ByteReader in(reference);
    in.skip(2);
    const bool hasFolder = in.u32() == 1;
    const Text name = in.pstr();
    if (name.size() % 2 == 0) in.skip(1);
    const Text folder = hasFolder ? in.pstr() : Text();
    return {folder, toText(QString::fromStdString(nameToday(toQString(name).toStdString())))};
}

} // namespace

Failure convertSettings(Former &former, const Bytes &home) {
    return Settings(former, home).convert();
}

// With one record for all in the oldest files.
Failure convertDictionaries(Former &former) {
    const Bytes place = at::Dictionaries, settings = former.read(place + Key({1})),
                oldest = former.read(place);
    StoredDictionarySettings today;
    const auto read = [&](std::string_view from, bool lowFirst) {
        ByteReader in(from);
        const auto word = [&] {
            const uint16_t value = in.u16();
            return int16_t(lowFirst ? value << 8 | value >> 8 : value);
        };
        for (int16_t *each : {&today.dialog.top, &today.dialog.left, &today.dialog.bottom,
                              &today.dialog.right, &today.alertMode, &today.placement})
            *each = word();
        today.reserved = in.u8();
        today.expanded = in.u8();
    };
    if (settings.size() > 14) {
        read(std::string_view(settings).substr(1), false);
        const auto file = [&](int element) {
            const Bytes stored = former.read(place + Key({element}));
            return stored.empty() ? StoredDictionarySettings::File()
                                  : dictionary(std::string_view(stored).substr(1));
        };
        today.main = file(2);
        today.user = file(3);
    } else if (oldest.size() >= 219) {
        read(std::string_view(oldest).substr(205), true);
        today.main.name = ByteReader(std::string_view(oldest).substr(1)).pstr();
        today.user.name = ByteReader(std::string_view(oldest).substr(65)).pstr();
    } else {
        return {};
    }
    FileSlot to = former.document.write();
    return failureUnless(DBPutRecord(to, place, today));
}

// Of the file's values. The rest is this program's.
IntlFormats formatsToday(FileSlot &old) {
    IntlFormats formats;
    const IntlFormats &system = SystemFormats();
    if (!DBGetRecord(old, at::Formats, formats)) formats = system;
    formats.monthZero = system.monthZero;
    formats.dayZero = system.dayZero;
    formats.fullYear = system.fullYear;
    formats.hourZero = system.hourZero;
    formats.twelveHours = system.twelveHours;
    if (formats.suffix24 == " Uhr Uhr") formats.suffix24.resize(4);
    formats.codeSet = system.codeSet;
    formats.string38 = system.string38;
    formats.string44 = system.string44;
    formats.fileCopy = true;
    return formats;
}

} // namespace upkeep
