#include "catalogue/core/tables.h"
#include "platform/archive/archive.h"

#include <QTemporaryDir>

#include <gtest/gtest.h>

using namespace archive;

namespace {

class TemplateTest : public testing::Test {
protected:
    void open(const QString &name) {
        const QString path = folder.filePath(name);
        copy(QString(BIN_DIR "/") + name, path);
        db = Database::open(path);
    }
    QTemporaryDir folder;
    DatabasePtr db;
};

QVariant sample(const tCampo &field) {
    if (field.kind == "TXTSTR") return "è un testo";
    return field.kind == "CHK" ? -1 : 7;
}

// Every field of every form reaches its table through the collection's query, and can be asked for by the
// name that find and filter use.
TEST_F(TemplateTest, EveryFieldIsKept) {
    open("modello.mdb");
    for (int c = 0; c < aRaccolte.size(); ++c) {
        const tRaccolta &collection = aRaccolte[c];
        const RecordsetPtr set = db->dynaset("SELECT * FROM " + collection.query);
        set->addNew();
        if (collection.subLink.isEmpty()) {
            set->setField(collection.link, 100 + c);
            set->setField(collection.detailTable + '.' + collection.key, 100 + c);
            set->setField("TipoRac", c);
        } else {
            set->setField(collection.subLink, 1);
        }
        for (const tCampo &field : aCampi[c])
            set->setField(field.column, sample(field));
        set->update();
        for (const tCampo &field : aCampi[c]) {
            const QString column = sqlColumn(c, field);
            const QString table = column.section('.', 0, 0);
            EXPECT_EQ(db->value(QString("SELECT %1 FROM %2 ORDER BY ID DESC").arg(column, table)),
                      sample(field))
                << column.toStdString();
            EXPECT_EQ(db->dynaset("SELECT * FROM " + collection.query + " WHERE " + column + " Is Not Null")
                          ->count(),
                      1)
                << column.toStdString();
        }
    }
}

TEST_F(TemplateTest, ListsShowColumnsThatExist) {
    open("modello.mdb");
    for (const tRaccolta &collection : aRaccolte) {
        const QStringList columns = db->dynaset("SELECT * FROM " + collection.query)->columns();
        const RecordsetPtr layout = db->snapshot(
            "SELECT * FROM GRDCONFIG WHERE NomeQuery = " + quoted(collection.query) + " ORDER BY Colonna");
        int shown = 0;
        for (; layout->hasCurrent(); layout->moveNext()) {
            EXPECT_EQ(layout->field("Colonna"), shown++);
            EXPECT_TRUE(columns.contains(layout->field("NomeCampo").toString()))
                << layout->field("NomeCampo").toString().toStdString();
        }
        EXPECT_GE(shown, 4) << collection.query.toStdString();
    }
}

TEST_F(TemplateTest, AnalysesReadTheSampleItems) {
    open("esempi.db");
    db->runQuery("Q_AggiornaTitoliRiviste");
    EXPECT_EQ(db->value("SELECT Titolo FROM Q_RIV WHERE RIV.Numero = 12"),
              "Il Giardino d'Inverno n. 12 del 01-12-1997");
    EXPECT_EQ(db->value("SELECT count(*) FROM Q_AggiornaTitoliRiviste"), 0);
    EXPECT_EQ(db->value("SELECT count(*) FROM Q_ELENCHI_MULTIPLI_STEP1"),
              db->value("SELECT count(*) FROM MAIN WHERE TipoRac < 7"));

    db->execute("UPDATE MAIN SET TABGenereID = 0 WHERE RacID = 1");
    const RecordsetPtr groups = db->snapshot("SELECT * FROM Q_GRUPPI_STEP3");
    EXPECT_FALSE(groups->fieldAt(0, "Desc").isValid()); // the items without a genre
    double items = 0;
    for (int i = 0; i < groups->count(); ++i)
        items += groups->fieldAt(i, "TotQuantita").toDouble();
    EXPECT_EQ(items, db->dynaset("SELECT * FROM Q_LIB")->count());
}

} // namespace
