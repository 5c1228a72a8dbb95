#include "catalogue/archives/dialogs.h"
#include "catalogue/archives/files.h"
#include "catalogue/core/ini.h"
#include "catalogue/core/util.h"
#include "catalogue/pictures/pictures.h"

#include <QBoxLayout>
#include <QFrame>
#include <QLabel>
#include <QPushButton>

namespace catalogue {

namespace {

const char advice[] = "A causa di un problema esterno non e' possibile leggere un file di archivio."
                      " Per recuperare il file, seguire le seguenti procedure:\n"
                      " 1 - Premere il pulsante 'USCITA DA PROGRAMMA' e riavviare il computer\n"
                      " Se il problema persiste...\n"
                      " 2 - Premere il pulsante 'TENTATIVO DI RECUPERO...'\n"
                      " Se il problema persiste...\n"
                      " 3 - Ripristinare una copia di sicurezza dell'archivio\n"
                      " Se il problema persiste...\n"
                      " 4 - Installare nuovamente il programma";
const char noRepair[] = "Per questo file non e' possibile il recupero automatico.\n"
                        "Per continuare a lavorare, scegliere un altro archivio o crearne uno nuovo.";

// A file that is in use or cannot be written has nothing wrong inside, and a foreign one nothing of ours.
bool canBeRepaired(const archive::Error &error, const QString &path) {
    using archive::Error;
    if (error.kind == Error::NotAnArchive) {
        const forms::Hourglass waiting;
        return bRecuperabile(path);
    }
    return error.kind == Error::Damaged || error.kind == Error::General;
}

class frmRecupero : public forms::Dialog {
public:
    frmRecupero(const QString &problem, const QString &path, bool repairable)
        : Dialog("frmRecupero", "Recupero archivio"), lblio(path) {
        auto *Image1 = named(new QLabel, "Image1");
        Image1->setPixmap(picture("recovery").pixmap({48, 48}, devicePixelRatioF()));
        auto *lblDsc = named(new QLabel(problem), "lblDsc");
        auto *lblCons = named(new QLabel(repairable ? advice : noRepair), "lblCons");
        for (QLabel *label : {lblDsc, lblCons}) {
            label->setTextFormat(Qt::PlainText);
            label->setWordWrap(true);
            label->setMinimumWidth(460);
        }
        auto *cmdRecupero =
            named(new QPushButton("&Tentativo di recupero automatico dell'archivio"), "cmdRecupero");
        cmdRecupero->setEnabled(repairable);
        auto *cmdAltro = named(new QPushButton("&Scelta di un altro archivio"), "cmdAltro");
        auto *cmdUscita = named(new QPushButton("&Uscita dal programma"), "cmdUscita");
        connect(cmdRecupero, &QPushButton::clicked, this, &frmRecupero::repair);
        connect(cmdAltro, &QPushButton::clicked, this, [this] {
            other = true;
            accept();
        });
        connect(cmdUscita, &QPushButton::clicked, this, &QDialog::reject);

        auto *panel = new QFrame;
        panel->setFrameStyle(int(QFrame::StyledPanel) | int(QFrame::Raised));
        auto *top = new QHBoxLayout;
        top->addWidget(Image1, 0, Qt::AlignTop);
        top->addWidget(lblDsc, 1);
        auto *inner = new QVBoxLayout(panel);
        inner->addLayout(top);
        inner->addWidget(lblCons);
        auto *column = new QVBoxLayout;
        column->addWidget(panel);
        column->addWidget(cmdRecupero);
        column->addWidget(cmdAltro);
        column->addWidget(cmdUscita);
        fixDialog(this, column);
        QPushButton *first = repairable ? cmdUscita : cmdAltro;
        first->setDefault(true);
        first->setFocus();
    }
    bool other = false; // the user wants to choose another archive

private:
    void repair() {
        Esegui("frmRecupero!cmdRecupero", [this] {
            QString report;
            {
                const forms::Hourglass waiting;
                forms::letEventsThrough();
                report = RiparaArchivio(lblio);
            }
            iMessaggio("Recupero dati terminato: ora bisogna riavviare il programma.\n\n" + report, 0);
        });
        accept();
    }
    const QString lblio; // the file that did not open
};

} // namespace

void ChiediAlProssimoAvvio() {
    const IniSezione ini = scfIni("ManArc");
    bScriviStr(ini, "db_AskOpen", "-1");
    bScriviStr(ini, "db_LastOpen", "0");
    bScriviStr(ini, "db_DefaultOpen", "0");
}

bool MostraRecupero(const archive::Error &error, const QString &path) {
    const bool repairable = canBeRepaired(error, path);
    // So far destroyed that only its rows tell what it was.
    const bool unrecognised = repairable && error.kind == archive::Error::NotAnArchive;
    frmRecupero window(QStringLiteral("Errore nr.%1:%2 durante apertura %3")
                           .arg(QString::number(error.number),
                                unrecognised ? "L'archivio e' danneggiato" : error.description, path),
                       path, repairable);
    ChiediAlProssimoAvvio();
    window.showModal();
    return window.other;
}

} // namespace catalogue
