// Windows that are sorted by something, and portals that find their rows by it, when it becomes another.
#include "runtime/records/sorting.h"
#include "runtime/upkeep/definitions.h"
#include "tools/tbmake/maker.h"

#include <QTemporaryDir>
#include <gtest/gtest.h>

namespace upkeep {
namespace {

const char Source[] = R"(
field Codice text
field N number
field Doppio number = N * 2
field Quattro number = Doppio * 2
  unstored
field Cambio global number
field Altro text
relationship Stessi
  match Codice = Codice
relationship Doppi
  match N = Doppio
relationship Clienti
  file Clienti.TB3
  match Codice = Codice
table Codice | N
  a | 10
  b | 9
  c | 9
file Clienti.TB3
field Codice text
field Nome text
table Codice | Nome
  a | Verdi
  b | Rossi
  c | Bianchi
)";

TEST(SortedBy, WhatIsAnotherNowSortsInPart) {
    constexpr int Refused = 3059;
    const struct {
        std::vector<const char *> by;
        const char *changed, *formula; // "": it becomes a number or a text; "-": it goes
        SortState after;
        int failure = 0;
    } cases[] = {
        {{"Codice", "N"}, "N", "", SortState::Changed},
        {{"N", "Quattro"}, "Quattro", "-", SortState::Sorted},
        {{"Quattro", "N"}, "Quattro", "-", SortState::Unsorted},
        {{"Codice"}, "N", "", SortState::Sorted},
        {{"Altro", "N"}, "Altro", "global", SortState::Unsorted},
        {{"Quattro"}, "N", "", SortState::Changed},
        {{"Doppio"}, "Doppio", "N * 3", SortState::Changed},
        {{"Quattro"}, "Doppio", "N * 3", SortState::Changed},
        {{"Clienti::Nome"}, "Clienti::Nome", "", SortState::Changed},
        {{"Clienti::Nome"}, "Doppio", "N * 3", SortState::Sorted},
        {{"Doppio"}, "Doppio", "N * Cambio", SortState::Sorted, Refused}, // nothing would be found by it
    };
    for (const auto &[by, changed, formula, after, failure] : cases) {
        SCOPED_TRACE(std::string(by[0]) + ", " + changed + " " + formula);
        QTemporaryDir folder;
        const std::string path = folder.filePath("Prova.TB3").toStdString();
        ASSERT_EQ(maker::make(Source, path), "");
        Document *document = *openDocument(path);
        const auto refOf = [&](const char *name) {
            return *resolveField(*document, *findFieldByName(*document, name));
        };
        SortOrder order;
        for (const char *name : by)
            order.push_back({refOf(name).key, SortField::Up, {}, false, {}});
        ASSERT_FALSE(sortRecords(*document, order));
        const FieldRef field = refOf(changed);
        std::optional<FieldEntry> entry = *readField(*field.document, field.key.field);
        if (*formula == '-') {
            entry.reset();
        } else if (formula == std::string("global")) {
            entry->definition.storageKind = FieldDefinition::Global;
        } else if (*formula) {
            formulas::Formula compiled;
            ASSERT_FALSE(formulas::compile(*document, formula, compiled));
            entry->formula = {compiled.text, compiled.code};
        } else {
            entry->definition.dataType = entry->definition.dataType == TextType ? NumberType : TextType;
        }
        EXPECT_EQ(changeFields(*field.document, {{field.key.field, entry}}).failure().code, failure);
        EXPECT_EQ(sortState(*document), after);
        closeDocument(*document);
        document = *openDocument(path);
        EXPECT_EQ(sortState(*document), after) << "opened again";
        while (!openDocuments().empty())
            closeDocument(*openDocuments().front());
    }
}

} // namespace
} // namespace upkeep
