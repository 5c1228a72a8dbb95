#include "embedding/server.h"

#include "embedding/texts.h"

namespace embedding {

const TbOleClass PackageType{{0x0C, 0, 3, 0, 0, 0, 0, 0, 0xC0, 0, 0, 0, 0, 0, 0, 0x46}};
const TbOleClass LinkType{
    {0x7E, 0xC7, 0x7C, 0xDD, 0xCE, 0xD0, 0x85, 0x4C, 0xB8, 0x26, 0x19, 0x65, 0x53, 0xD9, 0xE0, 0xF5}};
const TbOleClass NoteType{
    {0x42, 0x90, 0x2B, 0xE5, 0x2E, 0x66, 0x9F, 0x46, 0x93, 0x1A, 0xA7, 0x5E, 0x88, 0xC3, 0xC8, 0x92}};

const std::vector<ServerRow> &serverRows() {
    static const std::vector<ServerRow> rows = {
        {NoteType, textOf(Texts::Note), textOf(Texts::Note), true, makeNote},
        {PackageType, textOf(Texts::Package), textOf(Texts::PackageShort), false, makePackage},
        {LinkType, textOf(Texts::Link), textOf(Texts::LinkShort), false, makeLink},
    };
    return rows;
}

const ServerRow *serverRow(const TbOleClass &type) {
    for (const ServerRow &row : serverRows()) {
        if (row.type == type) return &row;
    }
    return nullptr;
}

} // namespace embedding
