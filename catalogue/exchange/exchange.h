// What goes out of the archive and comes into it: delimited text, and the address book of a household
// organiser.
#pragma once

#include <QString>

class QIODevice;

namespace catalogue {

// ---- Export

// The export dialog, frmExport, for the current collection.
void MostraExport();

struct FormatoTesto {
    QString separator = ";", delimiter = "\""; // one character or none
    bool doubleDelimiter = true;               // inside texts
    bool captions = true;                      // in the first line
};
// Writes every record of a collection, whatever the list's filter, in UTF-8. Lines end in CR LF. Throws
// archive::Error, also when the device takes no more.
void EsportaTesto(int collection, const FormatoTesto &format, QIODevice &file);

// ---- Import

// Asks for an address book and adds its entries to the people of the open archive: all of them or none.
void ImportaRubrica();

} // namespace catalogue
