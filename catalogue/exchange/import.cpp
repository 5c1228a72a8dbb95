#include "catalogue/exchange/exchange.h"

#include "catalogue/core/session.h"
#include "catalogue/core/tables.h"
#include "catalogue/core/util.h"
#include "catalogue/records/binding.h"

#include <QDir>

namespace catalogue {

namespace {

constexpr int people = 7;
constexpr double knownVersion = 4;

class SqliteRubrica : public Rubrica {
public:
    explicit SqliteRubrica(const QString &path) : file_(archive::Database::open(path, true)) {}
    ~SqliteRubrica() override { file_->close(); }

    double versione() override {
        const auto settings = file_->table("CFG", "00i");
        return settings->seek("=", {"VERSIONEDB"}) ? settings->field("nVal").toDouble() : 0;
    }
    int voci() override {
        entries_ = file_->dynaset("SELECT * FROM RUB");
        return entries_->count();
    }
    QVariant campo(int entry, const QString &column) override { return entries_->fieldAt(entry, column); }

private:
    archive::DatabasePtr file_;
    archive::RecordsetPtr entries_;
};

using Voce = std::function<QVariant(const QString &column)>; // one entry of the address book

struct Column {
    const char *source, *target;
};

// A new row with the mapped columns and some fixed ones.
void aggiungi(const QString &table, const QList<Column> &map, const Voce &entry,
              QList<std::pair<QString, QVariant>> values) {
    for (const Column &column : map)
        values.append({column.target, entry(column.source)});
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

QString didascalia(const QString &column) {
    for (const tCampo &field : aCampi[people])
        if (field.column.compare(column, Qt::CaseInsensitive) == 0) return field.caption;
    return column;
}

QStringList troppoLunghi(const QString &table, const QList<Column> &map, const QList<Voce> &entries) {
    QStringList found;
    for (const Column &column : map) {
        const int most = session().dbArchivio->textLength(table, column.target);
        if (most == 0) continue;
        for (const Voce &entry : entries) {
            const QString text = entry(column.source).toString();
            if (text.size() <= most) continue;
            found += QStringLiteral("%1 di %2: \"%3\" (al massimo %4 caratteri)")
                         .arg(didascalia(column.target), entry("den").toString().left(40), text.left(60),
                              QString::number(most));
        }
    }
    return found;
}

// All texts that do not fit are told at once, so that the address book can be mended in one go.
void controllaLunghezze(const QList<Voce> &entries) {
    constexpr int shown = 10;
    const QStringList found = troppoLunghi("MAIN", common, entries) + troppoLunghi("PER", details, entries);
    if (found.isEmpty()) return;
    QString text = "Nessuna voce e' stata importata, perche' la rubrica ha testi troppo lunghi:\n - " +
                   found.mid(0, shown).join("\n - ");
    if (found.size() > shown) text += QStringLiteral("\n... e altri %1").arg(found.size() - shown);
    throw archive::Error(archive::Error::Constraint, 3000 + archive::Error::Constraint, text);
}

void aggiungiPersona(const Voce &entry) {
    const auto voice = [&](const char *column, const char *list) {
        const QString text = entry(column).toString();
        return text.isEmpty() ? 0 : lAggiungiVoce(list, people, text);
    };
    const qlonglong number = lNewCont();
    aggiungi(
        "PER", details, entry,
        {{"ID", number}, {"TABTel1ID", voice("Dsc1", "TIPOTEL1")}, {"TABTel2ID", voice("Dsc2", "TIPOTEL2")}});
    aggiungi("MAIN", common, entry, {{"TipoRac", people}, {"RacID", number}, {"Cod", ""}});
}

} // namespace

std::unique_ptr<Rubrica> ApriRubrica(const QString &path) {
    return std::make_unique<SqliteRubrica>(path);
}

void ImportaRubrica() {
    if (!mainWindow()->Salva()) return;
    const QString path = forms::questions()
                             .openFile(mainWindow()->window(), "Apri con nome", QDir::homePath(),
                                       "Zelvani Casalino 3.x (*.arc *.ARC);;Tutti i file (*)")
                             .trimmed();
    if (path.isEmpty()) return;

    std::unique_ptr<Rubrica> book;
    int entries = 0;
    try {
        book = ApriRubrica(path);
        if (book->versione() != knownVersion) {
            iMessaggio("Archivio non compatibile ZCA 3.x!", 0);
            return;
        }
        entries = book->voci();
    } catch (const archive::Error &error) {
        iMessaggio("Errore " + QString::number(error.number) + ":" + error.description +
                       ". Impossibile aprire l'archivio per l'importazione",
                   0);
        return;
    }
    const bool done = Esegui("frmMain!mnuImportaRubZCA3", [&] {
        const forms::Hourglass waiting;
        QList<Voce> persons;
        for (int i = 0; i < entries; ++i)
            persons.append([&, i](const QString &column) { return book->campo(i, column); });
        controllaLunghezze(persons);
        session().dbArchivio->transaction([&] {
            for (const Voce &person : std::as_const(persons))
                aggiungiPersona(person);
        });
    });
    if (!done) return;
    book.reset();
    iMessaggio("Importazione rubrica eseguita con successo!", 0);
    mainWindow()->SelezionaRaccolta(people);
}

} // namespace catalogue
