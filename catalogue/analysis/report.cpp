#include "catalogue/analysis/report.h"

#include "catalogue/analysis/analysis.h"
#include "catalogue/core/session.h"
#include "catalogue/core/util.h"
#include "catalogue/pictures/pictures.h"
#include "platform/reports/reports.h"

#include <QBoxLayout>
#include <QDir>
#include <QListWidget>
#include <QPushButton>
#include <QVBoxLayout>

namespace catalogue {

static constexpr int mostFiles = 50;

static QString setting(const IniSezione &ini, const QString &key, const QString &otherwise) {
    QString value;
    return bLeggiStr(ini, key, &value) ? value : otherwise;
}
static QString reportFolder(const IniSezione &ini) {
    return setting(ini, "rep_dir", ".\\report\\");
}

frmReport::frmReport(QWidget *owner) : Dialog("frmReport", "Stampe", owner) {
    lstFile = named(new QListWidget, "lstFile");
    lstFile->setIconSize({24, 24});
    lstFile->setSpacing(2);
    auto *buttons = new QHBoxLayout;
    buttons->addStretch(1);
    const auto preview = [this] {
        if (scegli("Esiste gia' una finestra di anteprima aperta!")) Anteprima();
    };
    addButton(buttons, "cmdAnteprima", "&Anteprima", "preview", "", preview)->setDefault(true);
    addButton(buttons, "cmdStampa", "&Stampa", "print", "", [this] {
        if (scegli("Prima di eseguire la stampa, chiudere la finestra di anteprima!")) Stampa();
    });
    addButton(buttons, "cmdEsci", "&Esci", "exit", "", [this] { reject(); });
    connect(lstFile, &QListWidget::itemDoubleClicked, this, preview);

    auto *column = new QVBoxLayout(this);
    column->addWidget(lstFile, 1);
    column->addLayout(buttons);
    resize(420, 260);
}

void frmReport::Carica(const IniSezione &settings) {
    sDirReport = reportFolder(settings);
    Esegui("frmReport!RicaricaFiles_ERR", [&] { RicaricaFiles(settings); });
}

void frmReport::RicaricaFiles(const IniSezione &settings) {
    lstFile->clear();
    aFileReport.clear();
    const IniSezione descriptions{sPercorsoApp(sDirReport + "/report.ini"), "Descrizioni"};
    const QString pattern = setting(settings, "rep_search", "*.rpt");
    for (const QString &file : QDir(sPercorsoApp(sDirReport)).entryList({pattern}, QDir::Files, QDir::Name)) {
        if (aFileReport.size() == mostFiles)
            throw archive::Error(archive::Error::General, 9, "Indice non compreso nell'intervallo");
        aFileReport.append(sPercorsoApp(sDirReport + '/' + file));
        new QListWidgetItem(picture("report"), setting(descriptions, file, file), lstFile);
    }
    lstFile->setCurrentRow(0);
}

bool frmReport::scegli(const QString &refusal) {
    if (lstFile->currentRow() < 0) return false;
    if (bAnteprimaAperta) {
        iMessaggio(refusal, 1);
        return false;
    }
    sReportName = aFileReport[lstFile->currentRow()];
    return true;
}

void frmReport::Anteprima() {
    if (!bCreaQuery() ||
        !reports::bEseguiReport(reports::Output::Preview, sReportName, sDatabaseName, this, sSottotitolo))
        return;
    bAnteprimaAperta = true;
    reports::waitForPreview();
    bAnteprimaAperta = false;
}

void frmReport::Stampa() {
    if (bCreaQuery())
        reports::bEseguiReport(reports::Output::Printer, sReportName, sDatabaseName, this, sSottotitolo);
}

bool frmReport::cancelled() {
    if (bAnteprimaAperta) iMessaggio("Finestra di anteprima ancora attiva!", 1);
    return !bAnteprimaAperta;
}

void StampaAnalisi(const QString &reportFile, const std::function<bool()> &bCreaQuery,
                   const QString &subtitle, bool bAnteprima, QWidget *owner) {
    frmReport form(owner);
    form.sDatabaseName = sPercorsoApp(session().sArchivioCorrente);
    const QDir folder(sPercorsoApp(reportFolder(scfIni("Report"))));
    // File names are matched without regard to case, which the file system does not do.
    form.sReportName = folder.filePath(folder.entryList({reportFile}, QDir::Files).value(0, reportFile));
    form.sSottotitolo = subtitle;
    form.bCreaQuery = bCreaQuery;
    bAnteprima ? form.Anteprima() : form.Stampa();
}

void MostraStampe() {
    if (!mainWindow()->Salva()) return;
    Esegui("frmMain!FileStampe", [] {
        const QString collection = QString::number(session().iRacCorrente);
        const QString list = session().listSource(session().iRacCorrente);
        frmReport form(mainWindow()->window());
        form.bCreaQuery = [&, database = session().dbArchivio] {
            return bCreaQueryDef("Q_REP_" + collection, list, database);
        };
        if (!form.bCreaQuery()) return;
        form.sDatabaseName = sPercorsoApp(session().sArchivioCorrente);
        form.Carica(scfIni("REPORT_" + collection));
        form.showModal();
    });
}

} // namespace catalogue
