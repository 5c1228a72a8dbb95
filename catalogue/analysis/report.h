// The reports window. Hidden, it runs the one report of an analysis window.
#pragma once

#include "catalogue/core/ini.h"
#include "platform/forms/forms.h"

#include <functional>

class QListWidget;

namespace catalogue {

class frmReport : public forms::Dialog {
public:
    explicit frmReport(QWidget *owner);

    QString sReportName;   // path of the report file to run
    QString sDatabaseName; // path of the archive that it reads
    QString sSottotitolo;  // printed below its title
    // Stores the query that it reads: before each report, as others who have the archive open store theirs
    // under the same name.
    std::function<bool()> bCreaQuery;

    // Lists the report files that a section of the settings names.
    void Carica(const IniSezione &settings);
    void Anteprima(); // returns when the preview has been closed
    void Stampa();

protected:
    bool cancelled() override;

private:
    void RicaricaFiles(const IniSezione &settings);
    bool scegli(const QString &refusal); // sReportName from the list

    QString sDirReport;
    QStringList aFileReport;
    bool bAnteprimaAperta = false;
    QListWidget *lstFile;
};

// Previews or prints a report file of the common report folder over the open archive.
void StampaAnalisi(const QString &reportFile, const std::function<bool()> &bCreaQuery,
                   const QString &subtitle, bool bAnteprima, QWidget *owner);

} // namespace catalogue
