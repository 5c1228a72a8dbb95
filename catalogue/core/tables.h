// The collections and their fields, as data. The record list, the record forms, find, filter, sort, grouping,
// export and import are written once and work from these two tables.
#pragma once

#include <QList>
#include <QString>

// A collection (0 to 7) or a sub-collection (8 to 10). A collection's index is what MAIN.TipoRac stores.
struct tRaccolta {
    QString query; // the stored query with its records
    QString caption;
    QString subLink;     // sub-collections: the column with the number of the master item...
    QString masterKey;   // ...and the column of the master's query that it refers to
    QString table;       // the table of the common fields: MAIN, or the sub-collection's own
    QString link;        // collections: the column of MAIN with the number of the detail row
    QString detailTable; // collections: the table of the fields that are not common
    QString key;         // collections: the key of the detail table
    int sub;             // the collection's sub-collection, or -1
    QString form;        // object name of the window that edits a record
};

struct tCampo {
    QString control; // object name in the record form; an item of a control array is "name(index)"
    int page;        // tab of the record form, 0 to 2; -1 in a sub-collection
    bool common;     // in tRaccolta::table, else in tRaccolta::detailTable
    QString kind;    // TXTSTR text, TXTNUM number, TXTDTA date, TXTTIM time, CBO lookup list, CHK check box
    QString caption;
    QString column;
    QString list; // CBO: TipoTab and TipoRac of the list's voices in table TAB
    int owner;
};

constexpr int subArticoli = 8, subBrani = 9, subContatti = 10;

extern const QList<tRaccolta> aRaccolte;
// aCampi[collection][field], in the order of the record form.
extern const QList<QList<tCampo>> aCampi;

// The field's column as statements name it: "MAIN.Titolo", "LIB.SottoTitolo".
QString sqlColumn(int collection, const tCampo &field);
