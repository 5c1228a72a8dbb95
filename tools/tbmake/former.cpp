// A file of the former generation, from one of today. Only tests need such files: nobody has any.
#include "tools/tbmake/maker.h"

#include "platform/toolbox/colours.h"
#include "runtime/documents/schema.h"
#include "runtime/formulas/former.h"
#include "runtime/formulas/formulas.h"
#include "runtime/layouts/layouts.h"
#include "runtime/records/sorting.h"

#include <algorithm>
#include <filesystem>
#include <stdexcept>

namespace maker {
namespace fs = std::filesystem;
using namespace documents;
namespace {

constexpr char Version[] = "Rud 2.1";

// There were those of the palette: the nearest one.
uint8_t indexOf(Colour colour) {
    const auto distance = [&](int position) {
        const Colour other = PaletteColourAt(position);
        int sum = 0;
        for (int shift : {0, 8, 16}) {
            const int apart = int(colour >> shift & 0xFF) - int(other >> shift & 0xFF);
            sum += apart * apart;
        }
        return sum;
    };
    int nearest = 1;
    for (int position = 2; position <= PaletteColours; ++position)
        if (distance(position) < distance(nearest)) nearest = position;
    return uint8_t(nearest - 1);
}

// Steps that had numbers of their own, of scripts and buttons alike.
void toFormerStep(uint16_t &code, uint32_t &options, Bytes &name) {
    constexpr uint16_t Scrolls[] = {51, 54, 52, 53};
    const size_t choice = name.empty() ? 0 : uint8_t(name[0]);
    if (code == Step::GoToRecord && (choice == 3 || choice == 4)) code = choice == 4 ? 2 : 3, name.clear();
    if (code == Step::GoToRecord && choice && choice < 3)
        throw std::runtime_error("going to the first or last record is newer.");
    if (code == Step::ScrollWindow && choice && choice <= std::size(Scrolls))
        code = Scrolls[choice - 1], name.clear();
    if (code == Step::ViewAsList && options & Step::FirstChoice) options ^= Step::SecondChoice;
}

std::string nameThen(std::string name) {
    if (name.ends_with(".TB3")) name.pop_back();
    return name;
}

// 134 bytes
Bytes reference(const Text &name) {
    ByteWriter out;
    out.u16(0).u32(0);
    if (!name.empty()) out.pstr(toText(QString::fromStdString(nameThen(toQString(name).toStdString()))));
    Bytes record = out.bytes();
    record.resize(134);
    return record;
}

class FormerWriter {
public:
    FormerWriter(Document &from, FileSlot &to) : m_from(from), m_to(to) {}

    void write() {
        FileSlot source = m_from.read();
        for (const Bytes &key :
             {at::Records, at::Graphics, at::Fonts, at::LastKey, at::WindowState, at::Formats, at::GroupTree})
            if (DBKeyExists(source, key)) check(DBMakeCopy(source, key, m_to, key, true));
        put(at::CreatorVersion, Version);
        put(at::Version, Version);
        DocumentPrefs prefs;
        DBGetRecord(source, at::Preferences, prefs);
        // With the status area shown: the former generation could ask for it without a script.
        put(at::Preferences,
            ByteWriter().u8(0).u16(1).pstr(prefs.openScript, 8).pstr(prefs.firstLayout, 8).bytes());
        for (const Bytes &field : fieldsInOrder(m_from))
            writeField(field, *readField(m_from, field));
        for (const layouts::LayoutName &layout : layouts::layoutNames(m_from))
            writeLayout(layout.key, *layouts::loadLayout(m_from, layout.key));
        for (const ScriptName &script : scriptNames(m_from))
            writeScript(*loadScript(m_from, script.key));
        writeSettings({});
    }

private:
    static void check(bool good) {
        if (!good) throw std::runtime_error("the file cannot be written.");
    }
    void put(const Bytes &key, const Bytes &data) {
        check(data.size() > 255 ? DBBigPut(m_to, key, data) : DBPut(m_to, key, data));
    }

    // ---- Fields

    static uint8_t typeOf(const FieldDefinition &definition) {
        if (definition.storageKind == FieldDefinition::Global)
            throw std::runtime_error("global fields are newer.");
        const int type = definition.dataType - 1;
        return uint8_t(definition.isCalculation()                           ? 5 + type
                       : definition.storageKind == FieldDefinition::Summary ? 9 + type
                                                                            : type);
    }

    void writeField(const Bytes &field, const FieldEntry &entry) {
        const Bytes place = at::Fields + field;
        const FieldDefinition &definition = entry.definition;
        const Answer<ValueList> list = valueList(m_from, entry.validation.valueList);
        put(place + Key({1}), entry.name);
        put(place + Key({2}), Bytes(1, char(typeOf(definition))));
        put(place + Key({7}),
            ByteWriter()
                .u8(0)
                .u16((definition.options & 0x0707) | (definition.validation & 0xF8) | (list ? 0x0800 : 0))
                .u8(entry.autoEnter.kind)
                .u8(entry.validation.strictType - 2u)
                .u16(uint16_t(entry.autoEnter.increment))
                .u16(definition.repetitions)
                .bytes());
        if (list) put(place + Key({9}), list->values);
        if (definition.isCalculation())
            put(place + Key({5}),
                formulas::formulaThen(formulas::formulaText(m_from, entry.formula.text), m_from.formats()));
        if (definition.options & EntersSerial) put(place + Key({12}), entry.autoEnter.nextSerial);
        if (definition.options & EntersData) put(place + Key({13}), entry.autoEnter.data);
        if (definition.validation & ValidRange)
            put(place + Key({10}), ByteWriter()
                                       .u8(entry.validation.options)
                                       .pstr(entry.validation.from, 64)
                                       .pstr(entry.validation.to, 64)
                                       .bytes());
        if (definition.options & LooksUp) writeLookup(place, entry.lookup);
        if (definition.storageKind == FieldDefinition::Summary)
            put(place + Key({5}), ByteWriter()
                                      .u8(entry.summary.option)
                                      .u8(entry.summary.kind)
                                      .u8(0)
                                      .pstr(MakeCatalogKey(entry.summary.field), 8)
                                      .pstr(MakeCatalogKey(entry.summary.second))
                                      .bytes());
    }

    void writeLookup(const Bytes &place, const Lookup &lookup) {
        const Relationship through = *relationship(m_from, lookup.relationship);
        const int kind = lookup.options & 4 ? 3 : lookup.options & 3;
        const Text file = through.file.empty()
                              ? toText(QString::fromStdString(fs::path(m_from.path()).filename()))
                              : fileReferenceName(m_from, through.file);
        put(place + Key({8}), ByteWriter()
                                  .u8(unsigned(kind | (lookup.options & 8 ? 4 : 0)))
                                  .pstr(lookup.field, 8)
                                  .pstr(through.masterField, 8)
                                  .pstr(through.relatedField, 8)
                                  .raw(reference(file))
                                  .bytes());
        if (!lookup.otherwise.empty()) put(place + Key({11}), lookup.otherwise);
    }

    // ---- Layouts

    static void writeText(ByteWriter &out, const TextFormat &format) {
        out.u16(uint16_t(format.font)).u16(uint16_t(format.size)).u16(format.face);
        out.u8((format.flags & 7) | 8).u8(0).u16(indexOf(format.colour));
        out.u16(uint16_t(format.ascent)).u16(uint16_t(format.lineHeight));
    }
    static void writeLook(ByteWriter &out, const GraphicAttributes &look) {
        out.u8(look.penPattern).u8(0).u8(uint8_t(look.penWidth)).u8(indexOf(look.penColour));
        out.u8(look.fillPattern).u8(indexOf(look.fillColour));
    }
    static Bytes formatOf(const layouts::LaidObject &object) {
        const FieldFormat &format = object.data.field;
        ByteWriter out;
        out.pstr(object.field, 8);
        writeLook(out, format.box);
        out.u8(format.borders)
            .u8(format.baselinePattern)
            .u8(uint8_t(format.baselineWidth))
            .u8(indexOf(format.baselineColour));
        writeText(out, format.text);
        const NumberFormat &number = format.number;
        if (object.dataType == NumberType)
            out.u16((number.flags & 0x183F) | (number.negativeForm ? 0x0040u << number.negativeForm : 0))
                .pstr(number.currency, 7)
                .u8(number.thousandsSeparator)
                .u8(0)
                .u8(number.decimalSeparator)
                .u16(indexOf(number.negativeColour))
                .u16(uint16_t(number.decimals))
                .pstr(number.nonZeroText, 8)
                .pstr(number.zeroText, 8);
        if (object.dataType == DateType) out.u8(1).zeros(9);
        if (object.dataType == TimeType) out.u8(uint8_t(format.time.flags)).zeros(2).u8(':').zeros(22);
        if (object.dataType == ContainerType) out.u16(format.pictureFormat);
        return out.bytes();
    }

    void writeLayout(const Bytes &key, const layouts::Layout &layout) {
        const Bytes place = at::Layouts + key;
        FileSlot source = m_from.read();
        put(place + Key({1}), layout.name);
        for (const Bytes &element : {Key({2}), Key({10})})
            check(DBMakeCopy(source, place + element, m_to, place + element, true));
        ByteWriter objects;
        uint8_t number = 0;
        for (const layouts::LaidObject &object : layout.objects) {
            if (object.kind == LayoutObject::Portal) throw std::runtime_error("portals are newer.");
            const Bytes record = Key({++number});
            ByteWriter out;
            out.u16(uint16_t(object.rect.top)).u16(uint16_t(object.rect.left));
            out.u16(uint16_t(object.rect.bottom)).u16(uint16_t(object.rect.right));
            out.u8(object.kind).u8(0).u16(object.options & 0x8E72);
            writeRest(out, object, record, place);
            Bytes whole = out.bytes();
            whole.resize(24);
            objects.raw(whole);
        }
        check(DBBigPut(m_to, place + Key({4}), objects.bytes()));
    }

    void writeRest(ByteWriter &out, const layouts::LaidObject &object, const Bytes &record,
                   const Bytes &place) {
        switch (object.kind) {
        case LayoutObject::Field:
            out.u8(0).u8(0).u16(uint16_t(object.repetitions)).pstr(record, 6).u8(object.fieldOptions & 3);
            put(place + Key({3}) + record, formatOf(object));
            break;
        case LayoutObject::TextObject: {
            out.u16(object.textFlags)
                .u8(object.attributes.fillPattern)
                .u8(indexOf(object.attributes.fillColour));
            out.pstr(record, 6);
            ByteWriter format;
            writeText(format, object.data.field.text);
            put(place + Key({5}) + record, format.bytes());
            check(!writeValue(m_to, place + Key({5}) + record + Key({5}),
                              {TextType, object.data.text, object.data.ownStyles, &m_from}));
            break;
        }
        case LayoutObject::Graphic:
            out.u16(object.pictureFormat)
                .u8(object.attributes.fillPattern)
                .u8(indexOf(object.attributes.fillColour));
            out.pstr(object.dataKey, 7).u8(indexOf(object.pictureColour));
            break;
        case LayoutObject::GroupBegin:
        case LayoutObject::GroupEnd: {
            uint16_t code = object.stepCode;
            uint32_t options = object.stepOptions;
            Bytes name = object.dataKey;
            toFormerStep(code, options, name);
            out.u16(object.memberCount).u16(code).pstr(name, 6).u16(uint16_t(options));
            break;
        }
        default:
            writeLook(out, object.attributes);
        }
    }

    // ---- Scripts

    // Some steps named their file within their parameters.
    Bytes parametersThen(const Step &step) {
        Bytes data = step.parameters;
        const Bytes file = reference(step.file.empty() ? Text() : fileReferenceName(m_from, step.file));
        if (step.code == Step::SendMessage) return file + data;
        if (step.code == Step::SendMail) {
            constexpr size_t Recipient = 274, File = 3 * Recipient, Kept = 6;
            data.erase(File + Kept + 8, 8);
            data.insert(File + Kept, file.substr(Kept));
            for (size_t i = 3; i-- > 0;)
                data.erase(i * Recipient + 10, 8).erase(i * Recipient + 1, 1);
        }
        if (step.code == Step::ExchangeData) {
            constexpr size_t Topic = 132, Command = 264;
            data.insert(Command, 4, '\0');
            if (!step.file.empty()) data.replace(Topic + 2, file.size(), file);
        }
        return data;
    }

    Bytes stepThen(const Bytes &place, Step step, Bytes &parameters) {
        uint16_t former = step.code;
        toFormerStep(former, step.options, step.name);
        const bool namesFile = !step.file.empty() && step.parameters.empty();
        const int code = former > 87 ? former + 25 : former;
        ByteWriter out;
        out.u8(unsigned(code)).u16((uint16_t(step.options) & ~0x0808u) | (namesFile ? 0x0800u : 0u));
        if (namesFile)
            return out.pstr(step.name, 6)
                .raw(reference(fileReferenceName(m_from, step.file)))
                .pstr({})
                .bytes();
        if (step.parameters.empty()) return out.pstr(step.name).bytes();
        check(DBIncSerialNumber(parameters));
        put(place + Key({7}) + parameters, parametersThen(step));
        return step.name.empty() ? out.pstr(parameters).bytes()
                                 : out.pstr(step.name, 16).pstr(parameters).bytes();
    }

    void writeScript(const Script &script) {
        const Bytes place = at::Scripts + script.key;
        put(place + Key({1}), script.name);
        put(place + Key({17}), ByteWriter().u16(script.inMenu).bytes());
        Bytes parameters;
        for (size_t i = 0; i < script.steps.size(); ++i)
            put(place + Key({5}) + stepKey(i), stepThen(place, script.steps[i], parameters));
        writeSettings(place);
    }

    // How the file, or a script, sorts and finds.
    void writeSettings(const Bytes &home) {
        FileSlot source = m_from.read();
        uint16_t number = 0;
        for (const records::SortField &field : records::readSortOrder(source, home + at::SortFields))
            put(home + at::SortFields + IdKey(++number),
                ByteWriter().u8(0).u8(field.order).u8(0).pstr(field.field.field, 8).bytes());
        const Bytes requests = home + at::RequestTree;
        if (DBKeyExists(source, requests)) check(DBMakeCopy(source, requests, m_to, requests, true));
    }

    Document &m_from;
    FileSlot &m_to;
};

} // namespace

std::string makeFormer(const std::string &path, const std::string &former) {
    try {
        const Answer<Document *> document = openUnasked(path);
        if (!document) return path + " does not open.";
        FileSlot file;
        bool written = DBCreateFile(file, former, Version);
        std::string mistake;
        try {
            if (written) FormerWriter(**document, file).write();
        } catch (const std::exception &wrong) {
            mistake = wrong.what();
        }
        written = written && engine::flush(file.cursor) == engine::kOk;
        file = {};
        closeDocument(**document, true);
        return !mistake.empty() ? mistake : written ? "" : former + " cannot be written.";
    } catch (const std::exception &wrong) {
        return wrong.what();
    }
}

} // namespace maker
