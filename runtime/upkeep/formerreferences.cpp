// Other files were named in the records of whoever needed them, or by items of their own.
#include "runtime/upkeep/former_data.h"

#include "runtime/documents/references.h"

#include <filesystem>

namespace upkeep {
namespace fs = std::filesystem;
namespace {

const Bytes Items = Key({FieldCatalogue, 31, 5});
constexpr size_t KindPlace = 122;
constexpr std::string_view AsItem = "EXFS";

void addName(Item &item, const Text &then) {
    const Text now = toText(QString::fromStdString(nameToday(toQString(then).toStdString())));
    item.push_back({"NAME", ByteWriter().pstr(now).bytes()});
    if (now != then) item.push_back({"MARI", ByteWriter().pstr(then).bytes()}); // not converted yet
}

// What a machine of today can look up is named as it names files; the rest is kept for people to read.
void addFolder(Item &item, const Text &folder) {
    if (!folder.empty()) item.push_back({"WSPC", folder + '\0'});
}

Text padded(ByteReader &in) {
    const Text text = in.pstr();
    if (text.size() % 2 == 0) in.skip(1);
    return text;
}

// A path text ends in the file's name.
Text pathToday(Text path) {
    constexpr size_t Shortest = 5;
    return path.size() < Shortest ? path : Text(nameToday(path));
}

Item fromRecord(Former &former, std::string_view record) {
    ByteReader in(record);
    in.skip(2);
    const bool hasPath = in.u32() == 1;
    const Text then = padded(in), folder = hasPath ? in.pstr() : Text();
    if (!in.ok() || then.empty()) return {};
    Item item;
    if (folder.empty() || folder[0] == '/') {
        const std::string before = toQString(then).toStdString(), today = nameToday(before);
        const fs::path home =
            folder.empty() ? fs::path(former.path).parent_path() : fs::path(toQString(folder).toStdString());
        item = fileReference(home / today, folderOf(former.document));
        if (today != before) item.push_back({"MARI", ByteWriter().pstr(then).bytes()});
        return item;
    }
    addName(item, then);
    addFolder(item, folder);
    return item;
}

Item fromItem(Former &former, const Bytes &key) {
    const Bytes home = Items + key;
    ItemHeader header;
    Item item;
    if (key.size() < 2 || !DBGetRecord(former.old, home + at::item::Header, header)) return item;
    for (const ItemHeader::Part &part : header.parts) {
        const Text type(part.type.data(), part.type.size());
        const Bytes data = former.read(home + itemPartKey(type));
        if (type == "PATH") item.push_back({"FPTH", pathToday(data)});
        if (type == "RPTH") item.push_back({"RPTH", pathToday(data)});
        if (type != "SPEC" || (data.size() != 363 && data.size() != 364)) continue;
        enum { HasPath = 1, NameAlone = 2 };
        ByteReader in(std::string_view(data).substr(260));
        const Bytes place(in.raw(6));
        const uint32_t code = ByteReader(std::string_view(place).substr(2)).u32();
        addName(item, padded(in));
        if (code != NameAlone) item.push_back({"MSPC", place});
        if (code == HasPath) addFolder(item, in.pstr());
    }
    return item;
}

} // namespace

Bytes convertReference(Former &former, std::string_view record, const Text &zone) {
    record = record.substr(0, FormerReferenceSize);
    const bool asItem = record.size() > KindPlace + 4 && record.substr(KindPlace, 4) == AsItem;
    Item item = asItem ? fromItem(former, ByteReader(record.substr(KindPlace + 4)).pstr())
                       : fromRecord(former, record);
    if (item.empty()) return {};
    if (!zone.empty()) item.push_back({"ZONE", ByteWriter().pstr(zone).bytes()});
    return addItem(former.document, ItemStore::FileReferences, item).valueOr({});
}

} // namespace upkeep
