#include "catalogue/archives/archives.h"
#include "catalogue/archives/dialogs.h"
#include "catalogue/archives/files.h"
#include "catalogue/core/ini.h"
#include "catalogue/core/session.h"
#include "catalogue/core/util.h"

#include <QBoxLayout>
#include <QDir>
#include <QGroupBox>
#include <QLabel>
#include <QPushButton>
#include <QRadioButton>

namespace catalogue {

namespace {

// The folder that stands for drive A or B, such as that of a memory stick; empty when there is none now.
QString driveFolder(const QString &letter) {
    QString folder;
    bLeggiStr(scfIni("ManArc"), "db_Unita" + letter, &folder);
    return !folder.isEmpty() && QFileInfo(sPercorsoApp(folder)).isDir() ? sPercorsoApp(folder) + '/'
                                                                        : QString();
}

QString fileFilter() {
    return "Tutti i file (*)";
}
QString archiveFilter() {
    return "Archivi Zelvani Scaffaro (*" + EstensioneArchivi() + ")";
}

// With the extension of the archives, or else no list would show the file. What follows the last point of a
// name may be a part of a date.
QString withExtension(const QString &name) {
    const QString extension = EstensioneArchivi();
    return name.endsWith(extension, Qt::CaseInsensitive) ? name : name + extension;
}

QString askTarget(QWidget *owner) {
    const QString typed =
        forms::questions().saveFile(owner, "Copie di sicurezza", {}, archiveFilter() + ";;" + fileFilter());
    if (typed.isEmpty()) return {};
    const QString name = withExtension(typed);
    return bAccettaNome(name, typed) ? name : QString();
}

bool mayReplace(const QString &source, const QString &target) {
    const QString copy =
        "Il file " + target + " del " + QFileInfo(target).lastModified().toString("dd-MM-yyyy HH:mm");
    if (bHaPersoDati(source))
        return bAccettaPerdita("Questo archivio e' stato riparato e ha perso una parte dei dati. " + copy +
                               " puo' contenerli ancora, o essere di un altro archivio. Vuoi "
                               "sostituirlo?\n\nPer conservarlo rispondere NO e usare 'Esegui "
                               "copia manuale' con un altro nome.");
    return bAccettaPerdita(
        copy +
        " non risulta una copia di sicurezza di questo archivio: puo' contenere altri dati, che andrebbero "
        "persi. Vuoi sostituirlo?\n\nRispondere SI se e' una copia piu' vecchia di questo archivio. "
        "Altrimenti rispondere NO e usare 'Esegui copia manuale' con un altro nome.");
}

class frmCopieSicurezza : public forms::Dialog {
public:
    frmCopieSicurezza(const QString &path, QWidget *owner)
        : Dialog("frmCopieSicurezza", "Copie di sicurezza", owner), sFileName(path) {
        auto *cmdCopiaAutomatica =
            button("cmdCopiaAutomatica", "Copia &automatica su unita' dischetti corrente", [this] {
                EseguiCopiaSicur(sFileName, (optDrive[0]->isChecked() ? "A:" : "B:") + sNomeFile(sFileName));
            });
        auto *cmdCopieSicurezzaHD = button(
            "cmdCopieSicurezzaHD",
            "Copia autom. su &disco fisso in: " + plainCaption(QDir::cleanPath(CartellaCopie())), [this] {
                if (!QDir(CartellaCopie()).exists() && !QDir().mkdir(CartellaCopie()))
                    throw archive::Error(archive::Error::ReadOnly, 76,
                                         "Impossibile creare la cartella " + CartellaCopie());
                EseguiCopiaSicur(sFileName, CartellaCopie() + sNomeFile(sFileName));
            });
        auto *cmdManuale = button("cmdManuale", "Esegui copia &manuale",
                                  [this] { EseguiCopiaSicur(sFileName, askTarget(this), true); });
        auto *cmdEsci = named(new QPushButton("&Esci"), "cmdEsci");
        connect(cmdEsci, &QPushButton::clicked, this, &QDialog::reject);

        auto *frame = new QGroupBox;
        auto *inner = new QVBoxLayout(frame);
        inner->addLayout(drives());
        for (auto *command : {cmdCopiaAutomatica, cmdCopieSicurezzaHD, cmdManuale})
            inner->addWidget(command);
        auto *column = new QVBoxLayout;
        column->addWidget(frame);
        column->addWidget(cmdEsci, 0, Qt::AlignRight);
        fixDialog(this, column);

        const bool anyDrive = optDrive[0]->isEnabled() || optDrive[1]->isEnabled();
        cmdCopiaAutomatica->setEnabled(anyDrive);
        (anyDrive ? cmdCopiaAutomatica : cmdCopieSicurezzaHD)->setDefault(true);
        (anyDrive ? cmdCopiaAutomatica : cmdCopieSicurezzaHD)->setFocus();
    }

private:
    QPushButton *button(const char *name, const QString &caption, const std::function<void()> &copy) {
        auto *made = named(new QPushButton(caption), name);
        connect(made, &QPushButton::clicked, this, [this, copy] {
            if (Esegui("frmCopieSicurezza!cmdCopieSicurezzHD", copy)) accept();
        });
        return made;
    }

    QLayout *drives() {
        auto *row = new QHBoxLayout;
        auto *Label1 = named(new QLabel("&Unita' dischetti corrente:"), "Label1");
        row->addWidget(Label1);
        QStringList missing;
        for (int i = 1; i >= 0; --i) {
            const QString letter = i == 0 ? "A" : "B", folder = driveFolder(letter);
            optDrive[i] = named(new QRadioButton(letter + ':', this), i == 0 ? "optDrive(0)" : "optDrive(1)");
            optDrive[i]->setToolTip(folder);
            optDrive[i]->setEnabled(!folder.isEmpty());
            if (folder.isEmpty())
                missing.prepend("db_Unita" + letter);
            else
                optDrive[i]->setChecked(true);
            row->insertWidget(1, optDrive[i]);
        }
        Label1->setBuddy(optDrive[0]->isEnabled() ? optDrive[0] : optDrive[1]);
        row->addStretch();
        auto *column = new QVBoxLayout;
        column->addLayout(row);
        if (missing.isEmpty()) return column;
        auto *lblUnita = named(
            new QLabel("Cartella non trovata: va indicata in scf.ini alla voce " + missing.join(" o ") + "."),
            "lblUnita");
        lblUnita->setStyleSheet("color: " + forms::ink("#606060"));
        column->addWidget(lblUnita);
        return column;
    }

    const QString sFileName;
    QRadioButton *optDrive[2];
};

} // namespace

void EseguiCopiaSicur(const QString &source, QString target, bool chosen) {
    using archive::Error;
    if (source.trimmed().isEmpty() || target.trimmed().isEmpty()) return;
    if (const QString drive = target.left(2); drive == "A:" || drive == "B:") {
        const QString folder = driveFolder(drive.left(1));
        if (folder.isEmpty()) {
            iMessaggio("Unita' " + drive + " non disponibile!", 0);
            return;
        }
        target = folder + target.mid(2);
        if (!bStessoFile(source, target) &&
            iMessaggio("Inserire un dischetto formattato nell'unita' " + drive +
                           " e premere SI per procedere con la copia.",
                       2) != 1)
            return;
    }
    if (bStessoFile(source, target)) {
        iMessaggio("Impossibile eseguire copie di sicurezza nella stessa directory del file originale!", 0);
        return;
    }
    if (!chosen && QFile::exists(target) && !bCopiaNota(source, target) && !mayReplace(source, target))
        return;
    for (int attempt = 1; attempt <= 2; ++attempt) {
        try {
            CopiaArchivio(source, target);
            AnnotaCopia(source, target);
            iMessaggio("Copia di sicurezza eseguita!", 0);
            return;
        } catch (const Error &error) {
            if (error.kind == Error::Full) {
                iMessaggio(
                    "Impossibile eseguire la copia: disco pieno!\rProvare con un disco vuoto, oppure, se "
                    "l'archivio corrente supera la dimensione di 1,44Mb bisogna fare una copia sul disco "
                    "fisso.",
                    0);
                return;
            }
            if (error.kind != Error::ReadOnly) return MostraErrore(error, "modManArc!EseguiCopiaSicur");
            iMessaggio("Disco protetto da scrittura: per salvare, abbassare la linguetta di protezione del "
                       "dischetto!",
                       0);
        }
    }
}

void MostraCopieSicurezza(const QString &path, QWidget *owner) {
    frmCopieSicurezza(path, owner).showModal();
}

QString RecuperaCopia(const QString &folder) {
    const QString start = QDir(CartellaCopie()).exists() ? CartellaCopie() : QString();
    QString chosen, target;
    do {
        if (!chosen.isEmpty())
            iMessaggio("Non ha senso recuperare un archivio dalla directory nella quale deve poi essere "
                       "posizionato!!",
                       0);
        chosen = forms::questions().openFile(forms::activeOwner(), "Recupera copie", start,
                                             archiveFilter() + ";;" + fileFilter());
        if (chosen.trimmed().isEmpty()) return {};
        target = folder + withExtension(sNomeFile(chosen));
    } while (bStessoFile(chosen, target));

    if (QFile::exists(target) &&
        !bAccettaPerdita(
            "Il recupero di questa copia di sicurezza sostituisce i dati dell'archivio " +
            sNomeArchivio(target) +
            " con quelli di un archivio precedentemente memorizzato con la funzione 'COPIE DI "
            "SICUREZZA ARC. CORRENTE' del menu 'File'. Verra' ripristinato anche l'eventuale codice "
            "d'accesso presente nell'archivio precedente. Vuoi continuare subito con il recupero?"))
        return {};
    CopiaArchivio(chosen, target);
    AnnotaCopia(target, chosen);
    // Who had opened the copy to look at it goes on in the archive, and not in its copy.
    QString &open = session().sArchivioCorrente;
    if (bStessoFile(open, chosen)) open = target;
    iMessaggio("Recupero copia di sicurezza eseguito!", 0);
    return sNomeFile(target);
}

} // namespace catalogue
