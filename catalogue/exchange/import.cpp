#include "catalogue/exchange/exchange.h"

#include "catalogue/core/session.h"
#include "catalogue/core/util.h"
#include "catalogue/records/binding.h"

#include <QDir>

namespace catalogue {

namespace {

constexpr int people = 7;
constexpr double knownVersion = 4;

struct Column {
    const char *source, *target;
};

// A new row with the mapped columns and some fixed ones.
void aggiungi(const QString &table, const QList<Column> &map, const archive::Recordset &entry,
              QList<std::pair<QString, QVariant>> values) {
    for (const Column &column : map)
        values.append({column.target, entry.field(column.source)});
    QStringList names, places;
    QVariantList given;
    for (const auto &[name, value] : values) {
        names += archive::bracketed(name);
        places += "?";
        given += value;
    }
    session().dbArchivio->execute(
        "INSERT INTO " + table + " (" + names.join(", ") + ") VALUES (" + places.join(", ") + ")", given);
}

const QList<Column> details{{"ind", "Indirizzo"}, {"Cap", "Cap"},   {"Cit", "Citta"}, {"Prv", "Provincia"},
                            {"Tel1", "Tel1"},     {"Tel2", "Tel2"}, {"Fax", "Tel3"},  {"Rif", "Riferimento"}};
const QList<Column> common{{"den", "Titolo"}, {"nte", "Note"}, {"Lib", "DescLibera"}};

void aggiungiPersona(const archive::Recordset &entry) {
    const auto voice = [&](const char *column, const char *list) {
        const QString text = entry.field(column).toString();
        return text.isEmpty() ? 0 : lAggiungiVoce(list, people, text);
    };
    const qlonglong number = lNewCont();
    aggiungi(
        "PER", details, entry,
        {{"ID", number}, {"TABTel1ID", voice("Dsc1", "TIPOTEL1")}, {"TABTel2ID", voice("Dsc2", "TIPOTEL2")}});
    aggiungi("MAIN", common, entry, {{"TipoRac", people}, {"RacID", number}, {"Cod", ""}});
}

} // namespace

void ImportaRubrica() {
    if (!mainWindow()->Salva()) return;
    const QString path = forms::questions()
                             .openFile(mainWindow()->window(), "Apri con nome", QDir::homePath(),
                                       "Zelvani Casalino 3.x (*.arc *.ARC);;Tutti i file (*)")
                             .trimmed();
    if (path.isEmpty()) return;

    archive::DatabasePtr book; // an SQLite file with the tables CFG and RUB
    archive::RecordsetPtr entries;
    try {
        book = archive::Database::open(path, true);
        // The column of the settings' names is known by its index only.
        const QString name = book->value("SELECT name FROM pragma_index_info('CFG_00i')").toString();
        const QVariant version = book->value("SELECT nVal FROM CFG INDEXED BY CFG_00i WHERE " +
                                             archive::bracketed(name) + " = 'VERSIONEDB'");
        if (version.toDouble() != knownVersion) {
            iMessaggio("Archivio non compatibile ZCA 3.x!", 0);
            return;
        }
        entries = book->dynaset("SELECT * FROM RUB");
    } catch (const archive::Error &error) {
        iMessaggio("Errore " + QString::number(error.number) + ":" + error.description +
                       ". Impossibile aprire l'archivio per l'importazione",
                   0);
        return;
    }
    const bool done = Esegui("frmMain!mnuImportaRubZCA3", [&] {
        const forms::Hourglass waiting;
        session().dbArchivio->transaction([&] {
            for (; entries->hasCurrent(); entries->moveNext())
                aggiungiPersona(*entries);
        });
    });
    if (!done) return;
    book->close();
    iMessaggio("Importazione rubrica eseguita con successo!", 0);
    session().clauses[people].filter.clear(); // it might hide them
    mainWindow()->SelezionaRaccolta(people);
}

} // namespace catalogue
