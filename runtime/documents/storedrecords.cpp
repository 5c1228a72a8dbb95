#include "runtime/documents/storedrecords.h"

#include "runtime/documents/keys.h"

#include <type_traits>

namespace documents {

namespace {

// Both directions have the same operations, so that one description of a record serves both.
class Reader {
public:
    static constexpr bool reading = true;

    explicit Reader(std::string_view stored) : m_in(stored) {}
    bool finished() const { return m_in.ok() && m_in.atEnd(); }
    bool atEnd() const { return m_in.atEnd(); }
    size_t remaining() const { return m_in.remaining(); }
    void fail() { m_in.fail(); }

    void operator()(uint8_t &v) { v = m_in.u8(); }
    void operator()(int8_t &v) { v = m_in.i8(); }
    void operator()(bool &v) { v = m_in.u8() != 0; }
    void operator()(uint16_t &v) { v = m_in.u16(); }
    void operator()(int16_t &v) { v = m_in.i16(); }
    void operator()(uint32_t &v) { v = m_in.u32(); }
    void operator()(int32_t &v) { v = m_in.i32(); }
    void text(Bytes &v, size_t width) { v = m_in.pstr(width); }
    void raw(Bytes &v, size_t size) { v = m_in.raw(size); }

private:
    ByteReader m_in;
};

class Writer {
public:
    static constexpr bool reading = false;

    Bytes bytes() const { return m_failed ? Bytes() : m_out.bytes(); }
    bool atEnd() const { return false; }
    void fail() { m_failed = true; }

    void operator()(uint8_t v) { m_out.u8(v); }
    void operator()(int8_t v) { m_out.u8(uint8_t(v)); }
    void operator()(bool v) { m_out.u8(v); }
    void operator()(uint16_t v) { m_out.u16(v); }
    void operator()(int16_t v) { m_out.u16(uint16_t(v)); }
    void operator()(uint32_t v) { m_out.u32(v); }
    void operator()(int32_t v) { m_out.u32(uint32_t(v)); }
    void text(const Bytes &v, size_t width) { m_out.pstr(v, width); }
    void raw(const Bytes &v, size_t) { m_out.raw(v); }

private:
    ByteWriter m_out;
    bool m_failed = false;
};

template <class C, class... Fields> void all(C &c, Fields &...fields) {
    (c(fields), ...);
}

template <class C, class T, size_t N> void each(C &c, std::array<T, N> &values) {
    for (T &value : values)
        c(value);
}

template <class C, size_t N> void texts(C &c, std::array<Text, N> &values, size_t width) {
    for (Text &value : values)
        c.text(value, width);
}

// A colour is kept as the bytes red, green, blue, 0.
template <class C> void colour(C &c, Colour &value) {
    std::array<uint8_t, 4> bytes{uint8_t(value), uint8_t(value >> 8), uint8_t(value >> 16),
                                 uint8_t(value >> 24)};
    each(c, bytes);
    value = bytes[0] | bytes[1] << 8 | bytes[2] << 16 | Colour(bytes[3]) << 24;
}

template <class C> void rect(C &c, Rect16 &r) {
    all(c, r.top, r.left, r.bottom, r.right);
}

// All that is left of the record.
template <class C> void theRest(C &c, Bytes &bytes) {
    if constexpr (C::reading)
        c.raw(bytes, c.remaining());
    else
        c.raw(bytes, bytes.size());
}

// Part of the bytes that have no meaning here.
template <class C, size_t N> void keep(C &c, std::array<uint8_t, N> &unused, size_t from, size_t count) {
    for (size_t i = from; i < from + count; ++i)
        c(unused[i]);
}

template <class C> void fields(C &c, GraphicAttributes &r) {
    all(c, r.penPattern, r.penWidth);
    colour(c, r.penColour);
    all(c, r.fillPattern, r.style);
    colour(c, r.fillColour);
}

template <class C> void fields(C &c, TextFormat &r) {
    all(c, r.font, r.size, r.face);
    each(c, r.unused);
    c(r.flags);
    colour(c, r.colour);
    all(c, r.ascent, r.lineHeight);
}

template <class C> void fields(C &c, NumberFormat &r) {
    all(c, r.flags, r.unused, r.negativeForm);
    c.text(r.currency, 6);
    all(c, r.thousandsSeparator, r.decimalSeparator);
    colour(c, r.negativeColour);
    c(r.decimals);
    c.text(r.nonZeroText, 8);
    c.text(r.zeroText, 8);
}

template <class C> void fields(C &c, DateFormat &r) {
    all(c, r.form, r.unused, r.monthPadding, r.dayPadding, r.separator);
    each(c, r.elements);
    texts(c, r.texts, 8);
}

template <class C> void fields(C &c, TimeFormat &r) {
    all(c, r.flags, r.unused, r.hourPadding, r.minutePadding, r.unused5, r.separator);
    c.text(r.morning, 8);
    c.text(r.afternoon, 8);
    c.text(r.suffix24, 10);
}

template <class C> void fields(C &c, FieldFormat &r) {
    fields(c, r.text);
    fields(c, r.number);
    fields(c, r.date);
    fields(c, r.time);
    if (c.atEnd()) return; // the format of a text
    c(r.pictureFormat);
    fields(c, r.box);
    all(c, r.baselinePattern, r.baselineWidth);
    colour(c, r.baselineColour);
    all(c, r.borders, r.unused);
    c.text(r.valueList, 6);
}

template <class C> void fields(C &c, PortalFormat &r) {
    fields(c, r.rows);
    all(c, r.alternatePattern, r.unused);
    colour(c, r.alternateColour);
}

template <class C> void paragraph(C &c, ParaStyle &style) {
    constexpr size_t size = 272;
    Bytes stored;
    if constexpr (!C::reading) stored = QTESwapParaStyle(style);
    c.raw(stored, size);
    if constexpr (C::reading) {
        if (!QTESwapParaStyle(stored, style)) c.fail();
    }
}

template <class C> void fields(C &c, DefaultTextFormat &r) {
    fields(c, r.text);
    paragraph(c, r.paragraph);
    fields(c, r.number);
    fields(c, r.date);
    fields(c, r.time);
    c(r.pictureFormat);
    fields(c, r.objects);
    all(c, r.borderPattern, r.borderWidth);
    colour(c, r.borderColour);
    all(c, r.rowsPattern, r.rowsUnused);
    colour(c, r.rowsColour);
    all(c, r.portalFlags, r.portalRows);
    c.text(r.portalRelationship, 6);
    all(c, r.fieldOptions, r.displayStyle, r.unused, r.repetitions, r.borders, r.unused453);
    c.text(r.valueList, 6);
}

template <class C> void fields(C &c, LayoutObject &r) {
    rect(c, r.rect);
    rect(c, r.secondRect);
    all(c, r.kind, r.flags, r.options, r.portal, r.rotation);
    c.text(r.dataKey, 6);
    switch (r.kind) { // 20 bytes in every case
    case LayoutObject::Field:
        all(c, r.repetitions, r.fieldOptions, r.unused[4], r.displayStyle, r.storageKind, r.dataType);
        c.text(r.field, 6);
        c.text(r.relationship, 6);
        break;
    case LayoutObject::TextObject:
        c(r.textFlags);
        keep(c, r.unused, 2, 6);
        fields(c, r.attributes);
        break;
    case LayoutObject::Graphic:
        c(r.pictureFormat);
        keep(c, r.unused, 2, 2);
        colour(c, r.pictureColour);
        fields(c, r.attributes);
        break;
    case LayoutObject::RisingLine:
    case LayoutObject::FallingLine:
    case LayoutObject::Rectangle:
    case LayoutObject::RoundedRectangle:
    case LayoutObject::Oval:
        keep(c, r.unused, 0, 8);
        fields(c, r.attributes);
        break;
    case LayoutObject::GroupEnd:
    case LayoutObject::GroupBegin:
        keep(c, r.unused, 0, 10);
        all(c, r.stepOptions, r.memberCount, r.stepCode);
        keep(c, r.unused, 18, 2);
        break;
    case LayoutObject::Portal:
        all(c, r.portalFlags, r.portalRows);
        keep(c, r.unused, 4, 10);
        c.text(r.relationship, 6);
        break;
    default:
        each(c, r.unused);
    }
}

// An array that takes up the whole record.
template <class C, class T> void fields(C &c, std::vector<T> &values) {
    if constexpr (C::reading) values.clear();
    for (size_t i = 0; C::reading ? !c.atEnd() : i < values.size(); ++i) {
        if constexpr (C::reading) values.emplace_back();
        if constexpr (std::is_integral_v<T>)
            c(values[i]);
        else
            fields(c, values[i]);
    }
}

template <class C> void fields(C &c, LayoutHeader &r) {
    all(c, r.unused, r.flags, r.columnWidth, r.columns);
    rect(c, r.margins);
}

template <class C> void fields(C &c, LayoutPart &r) {
    all(c, r.kind, r.flags, r.everyCount, r.top, r.height);
    c.text(r.breakField, 16);
    all(c, r.fillPattern, r.unused);
    colour(c, r.fillColour);
}

template <class C> void fields(C &c, FieldDefinition &r) {
    all(c, r.storageKind, r.dataType, r.indexFlags, r.indexLanguage, r.codeSet, r.state);
    all(c, r.options, r.validation, r.repetitions);
}

template <class C> void fields(C &c, FieldOptionRecord &r) {
    all(c, r.valueKind, r.dataType, r.increment);
    c.text(r.valueList, 6);
    each(c, r.unused);
}

template <class C> void fields(C &c, ItemHeader &r) {
    all(c, r.reserved, r.checksum, r.references, r.layoutReferences, r.changes);
    uint16_t count = uint16_t(r.parts.size());
    c(count);
    if (count < 1 || count > ItemHeader::MaxParts) return c.fail();
    r.parts.resize(count);
    for (ItemHeader::Part &part : r.parts) {
        for (char &letter : part.type) {
            uint8_t code = uint8_t(letter);
            c(code);
            letter = char(code);
        }
        c(part.size);
    }
}

template <class C> void fields(C &c, WindowStateRecord &r) {
    all(c, r.sortState, r.fieldOrder, r.unused);
    rect(c, r.window);
    rect(c, r.window2);
    all(c, r.flags, r.units, r.secondSetting, r.gridSpacing, r.guides.v, r.guides.h);
    each(c, r.alignment);
}

template <class C> void fields(C &c, DocumentPrefs &r) {
    all(c, r.unused, r.flags);
    for (Bytes *key : {&r.openScript, &r.firstLayout, &r.closeScript})
        c.text(*key, 6);
    c.text(r.defaultPassword, 32);
}

template <class C> void fields(C &c, PasswordEntry &r) {
    all(c, r.filler, r.privileges);
    each(c, r.typed);
    c(r.keyFiller);
    theRest(c, r.upperCase);
}

template <class C> void fields(C &c, FileInfoRecord &r) {
    each(c, r.values);
}

template <class C> void fields(C &c, PrintSettings &r) {
    all(c, r.firstPageNumber, r.printKind, r.blankStyle);
    c.text(r.script, 6);
    all(c, r.firstPage, r.lastPage, r.copies, r.scale);
    all(c, r.portrait, r.allPages, r.toFile, r.collate);
}

template <class C> void fields(C &c, RelationshipHead &r) {
    c(r.flags);
    for (Bytes *key : {&r.matchField, &r.relatedMatchField, &r.file, &r.fourthKey})
        c.text(*key, 6);
    theRest(c, r.rest);
}

template <class C> void fields(C &c, OleRefRecord &r) {
    all(c, r.size, r.aspect, r.link, r.linkAvailable);
}

// A text that ends with a zero byte.
template <class C> void path(C &c, Text &text, size_t width) {
    Bytes field = text.substr(0, width - 1);
    field.resize(width);
    c.raw(field, width);
    text = field.substr(0, field.find('\0'));
}

template <class C> void fields(C &c, StoredDictionarySettings &r) {
    rect(c, r.dialog);
    all(c, r.alertMode, r.placement, r.reserved, r.expanded);
    each(c, r.unused);
    for (StoredDictionarySettings::File *file : {&r.main, &r.user}) {
        path(c, file->folder, 260);
        c.text(file->name, 256);
    }
}

} // namespace

template <class Record> Bytes toStored(const Record &record) {
    Record copy = record;
    Writer out;
    fields(out, copy);
    return out.bytes();
}

template <class Record> bool fromStored(std::string_view stored, Record &record) {
    Record read;
    Reader in(stored);
    fields(in, read);
    if (!in.finished()) return false;
    record = std::move(read);
    return true;
}

#define STORED(Record)                                                                                       \
    template Bytes toStored(const Record &);                                                                 \
    template bool fromStored(std::string_view, Record &);
STORED(GraphicAttributes)
STORED(TextFormat)
STORED(FieldFormat)
STORED(PortalFormat)
STORED(DefaultTextFormat)
STORED(LayoutObjects)
STORED(LayoutHeader)
STORED(LayoutPart)
STORED(WordArray)
STORED(FieldDefinition)
STORED(FieldOptionRecord)
STORED(ItemHeader)
STORED(WindowStateRecord)
STORED(DocumentPrefs)
STORED(PasswordEntry)
STORED(FileInfoRecord)
STORED(PrintSettings)
STORED(RelationshipHead)
STORED(OleRefRecord)
STORED(StoredDictionarySettings)
#undef STORED

// These records come with their own form.
template <> Bytes toStored(const IntlFormats &formats) {
    return formats.toRecord();
}
template <> bool fromStored(std::string_view stored, IntlFormats &formats) {
    return IntlFormats::fromRecord(stored, formats);
}
template <> Bytes toStored(const IntlNames &names) {
    return names.toRecord();
}
template <> bool fromStored(std::string_view stored, IntlNames &names) {
    return IntlNames::fromRecord(stored, names);
}
template <> Bytes toStored(const StyleRuns &runs) {
    return SwapStyleScrap(runs);
}
template <> bool fromStored(std::string_view stored, StyleRuns &runs) {
    return SwapStyleScrap(stored, runs);
}
template <> Bytes toStored(const ParaRuns &runs) {
    return QTESwapParaScrap(runs);
}
template <> bool fromStored(std::string_view stored, ParaRuns &runs) {
    return QTESwapParaScrap(stored, runs);
}

// Page setup -----------------------------------------------------------------------------------------------

namespace {

const Bytes SettingsKey = Key({3}), OlderRecordKey = Key({1}), PrinterKey = Key({2});

// The printer's part keeps its rectangle as memory has it: low bytes first; left, top, right, bottom.
template <class C> void printerPart(C &c, PageSetup &r) {
    c(r.printerFlags);
    for (int16_t *side : {&r.printable.left, &r.printable.top, &r.printable.right, &r.printable.bottom}) {
        uint8_t low = uint8_t(*side), high = uint8_t(*side >> 8);
        all(c, low, high);
        *side = int16_t(low | high << 8);
    }
    c(r.recordBox);
    each(c, r.unused);
}

} // namespace

Found DBGetPageSetup(FileSlot &slot, std::string_view key, PageSetup &setup) {
    PageSetup read;
    const Bytes prefix(key);
    const Found found = DBGetRecord(slot, prefix + SettingsKey, read.settings);
    if (!found) return found;
    DBBigGet(slot, prefix + OlderRecordKey, read.olderRecord);
    Bytes printer;
    if (DBBigGet(slot, prefix + PrinterKey, printer)) {
        Reader in(printer);
        printerPart(in, read);
        in.raw(read.device, in.remaining());
        if (!in.finished()) return Found::failure(engine::kDamaged);
    }
    setup = std::move(read);
    return found;
}

Found DBPutPageSetup(FileSlot &slot, std::string_view key, const PageSetup &setup, int parts) {
    const Bytes prefix(key);
    DBTransaction transaction(slot);
    Found good = DBPutRecord(slot, prefix + SettingsKey, setup.settings);
    if (good && parts & 1) good = DBBigPut(slot, prefix + OlderRecordKey, setup.olderRecord);
    if (good && parts & 2) {
        PageSetup copy = setup;
        Writer out;
        printerPart(out, copy);
        good = DBBigPut(slot, prefix + PrinterKey, out.bytes() + setup.device);
    }
    if (!good) return good;
    return transaction.commit() ? good : Found::failure(EngineError());
}

} // namespace documents
