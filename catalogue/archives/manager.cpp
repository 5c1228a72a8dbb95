#include "catalogue/archives/archives.h"
#include "catalogue/archives/dialogs.h"
#include "catalogue/archives/files.h"
#include "catalogue/core/ini.h"
#include "catalogue/core/session.h"
#include "catalogue/core/util.h"
#include "catalogue/pictures/pictures.h"

#include <QBoxLayout>
#include <QDir>
#include <QLabel>
#include <QListWidget>
#include <QPushButton>
#include <QRegularExpression>

namespace catalogue {

namespace {

// Asks until the name will do; the file name with its extension, or an empty text when the user gives up.
QString sChiediNomeArchivio(const QString &folder, const QString &prompt, const QString &extension) {
    static const QRegularExpression plain("^[A-Za-z0-9 _-]+$");
    for (;;) {
        QString name = sChiedi(prompt, {}, 30).trimmed();
        if (name.isEmpty()) return {};
        if (name.endsWith(extension)) name = name.chopped(extension.size()).trimmed();
        const bool valid = plain.match(name).hasMatch();
        if (!valid)
            iMessaggio("Nome dell'archivio non valido: puo' contenere solo lettere e numeri. L'estensione '" +
                           extension + "' viene aggiunta automaticamente.",
                       0);
        name += extension;
        // Names that differ in case alone would meet on the disks of other systems.
        const bool taken = QDir(folder).entryList(QDir::AllEntries).contains(name, Qt::CaseInsensitive);
        if (taken) iMessaggio("Nome archivio gia' esistente!", 0);
        if (valid && !taken) return name;
    }
}

class frmManArc : public forms::Dialog {
public:
    frmManArc() : Dialog("frmManArc", "Gestione archivi", forms::activeOwner()) {
        setWindowIcon(picture("archives"));
        int help = 0;
        if (bLeggiInt(scfIni("ManArc"), "HelpID", &help)) setProperty("helpContext", help);
        build();
        // A safety copy made here is of today's work, and not of an archive of the same name elsewhere. Who
        // has opened a copy to look at it does not go on in it.
        const QString &open = session().sArchivioCorrente;
        const QString own = open.left(open.lastIndexOf('/') + 1);
        const bool isElsewhere = std::exchange(bCartellaNuova, false) && own != CartellaArchivi();
        const bool begins = !isElsewhere && QFileInfo(open).isFile();
        folder = begins ? own : CartellaArchivi();
        if (folder == CartellaCopie()) folder = CartellaArchivi();
        RicaricaFiles(begins ? sNomeFile(open) : QString());
        lstFile->setFocus();
    }
    QString FileName;

private:
    static constexpr int listWidth = 500;
    struct Command {
        const char *name, *caption, *tip;
        bool needsArchive;
        void (frmManArc::*run)();
    };

    void build() {
        lblDir = yellowLabel("lblDir");
        lblFileInfo = yellowLabel("lblFileInfo");
        buildList();
        auto *cmdDirectory = named(new QPushButton("&Directory..."), "cmdDirectory");
        cmdDirectory->setToolTip("Cambia directory corrente");
        connect(cmdDirectory, &QPushButton::clicked, this, &frmManArc::changeFolder);

        auto *top = new QHBoxLayout;
        top->addWidget(lblDir, 1);
        top->addWidget(cmdDirectory);
        auto *left = new QVBoxLayout;
        left->addLayout(top);
        left->addWidget(lstFile, 1);
        left->addWidget(lblFileInfo);
        auto *all = new QHBoxLayout;
        all->addLayout(left, 1);
        all->addLayout(buildCommands());
        fixDialog(this, all);
    }

    void buildList() {
        lstFile = named(new QListWidget, "lstFile");
        lstFile->setViewMode(QListView::IconMode);
        lstFile->setMovement(QListView::Static);
        lstFile->setResizeMode(QListView::Adjust);
        lstFile->setIconSize({32, 32});
        lstFile->setGridSize({118, 72});
        lstFile->setWordWrap(true);
        lstFile->setTextElideMode(Qt::ElideMiddle);
        lstFile->setFixedSize(listWidth, 330);
        connect(lstFile, &QListWidget::currentItemChanged, this, &frmManArc::MostraInfoFile);
        connect(lstFile, &QListWidget::itemDoubleClicked, this, &frmManArc::open);
        QString own;
        if (bLeggiStr(scfIni("ManArc"), "Icon", &own)) image = QIcon(QPixmap(sPercorsoApp(own)));
        if (image.isNull()) image = picture("archive");
    }

    QBoxLayout *buildCommands() {
        static const Command commands[] = {
            {"cmdAprire", "&Apri", "Apri l'archivio selezionato", true, &frmManArc::open},
            {"cmdCreare", "Crea &nuovo", "Crea un nuovo archivio vuoto", false, &frmManArc::CreaNuovo},
            {"cmdDuplica", "Duplica", "Crea una copia identica dell'archivio selezionato", true,
             &frmManArc::duplicate},
            {"cmdEliminare", "Elimina", "Elimina l'archivio selezionato", true, &frmManArc::erase},
            {"cmdRinominare", "&Rinomina", "Modifica il nome dell'archivio selezionato", true,
             &frmManArc::rename},
            {"cmdCorreggere", "Comprimi e ripara", "Comprimi e ripara l'archivio selezionato", true,
             &frmManArc::compact},
            {"cmdEseguiCopie", "E&segui copia sicur.",
             "Crea una copia di sicurezza dell'archivio selezionato", true, &frmManArc::backUp},
            {"cmdRecupero", "Recupera copie", "Recupera una copia di sicurezza", false, &frmManArc::restore},
            {"cmdImpostazioni", "Impostazioni", "", false, &frmManArc::settings},
        };
        auto *column = new QVBoxLayout;
        for (const Command &command : commands) {
            auto *button = named(new QPushButton(command.caption), command.name);
            button->setToolTip(command.tip);
            connect(button, &QPushButton::clicked, this, command.run);
            column->addWidget(button);
            if (command.needsArchive) needArchive.append(button);
        }
        needArchive.first()->setDefault(true);

        auto *pictures = new QHBoxLayout;
        const auto add = [&](const char *name, const char *icon, const char *tip) {
            auto *button = named(new QPushButton(picture(icon), {}), name);
            button->setIconSize({24, 24});
            button->setToolTip(tip);
            pictures->addWidget(button);
            return button;
        };
        connect(add("cmdAiuto", "help", "Aiuto"), &QPushButton::clicked, this, [this] { PremiF1(this); });
        connect(add("cmdEsci", "exit", "Esci"), &QPushButton::clicked, this, &QDialog::reject);
        column->addStretch();
        column->addLayout(pictures);
        return column;
    }

    // The list with the named archive selected, or else the one that was, or the first.
    void RicaricaFiles(const QString &selected = {}) {
        const QString former = lstFile->currentItem() ? name() : QString();
        showCut(lblDir, ' ' + folder, listWidth - 120); // beside the button "Directory"
        lstFile->clear();
        for (const QString &name : ElencoArchivi(folder))
            lstFile->addItem(new QListWidgetItem(image, name));
        const auto found =
            lstFile->findItems(selected, Qt::MatchExactly) + lstFile->findItems(former, Qt::MatchExactly);
        lstFile->setCurrentItem(found.isEmpty() ? lstFile->item(0) : found.first());
        MostraInfoFile();
        for (QPushButton *button : std::as_const(needArchive))
            button->setEnabled(lstFile->count() > 0);
    }

    void MostraInfoFile() {
        showCut(lblFileInfo,
                lstFile->currentItem()
                    ? " Archivio selezionato: " + name() + " (" +
                          forms::formatValue(QFileInfo(folder + name()).size(), "#,##0") + " bytes)"
                    : QString(),
                listWidth);
    }

    // A long text would push the buttons off the screen; the tip shows it whole.
    static void showCut(QLabel *label, const QString &text, int room) {
        constexpr int border = 10;
        const QString shown = label->fontMetrics().elidedText(text, Qt::ElideMiddle, room - border);
        label->setText(shown);
        label->setToolTip(shown == text ? QString() : text.trimmed());
    }

    QString name() const { return lstFile->currentItem()->text(); }

    // Runs work on the files and shows what they are then.
    void change(const QString &tag, const std::function<void()> &work, const QString &selected = {}) {
        Esegui("frmManArc!" + tag, work);
        RicaricaFiles(selected);
    }

    void open() {
        FileName = folder + name();
        accept();
    }
    void changeFolder() {
        folder = ScegliDirectory(folder, this);
        RicaricaFiles();
    }
    void CreaNuovo() {
        const QString made = sChiediNomeArchivio(folder, "Nome del nuovo archivio", EstensioneArchivi());
        if (!made.isEmpty())
            change("CreaNuovo", [&] { archive::copy(ArchivioModello(), folder + made); }, made);
        lstFile->setFocus(); // the next Enter opens it
    }
    void duplicate() {
        const QString made = sChiediNomeArchivio(folder, "Nome del nuovo archivio ", EstensioneArchivi());
        if (!made.isEmpty())
            change("cmdDuplicare", [&] { CopiaArchivio(folder + name(), folder + made); }, made);
    }
    void erase() {
        if (bAccettaPerdita("Sei veramente sicuro di volere eliminare l'archivio " +
                            sNomeArchivio(folder + name()) + " con tutti i dati in esso contenuti?"))
            change("cmdEliminare", [&] { EliminaArchivio(folder + name()); });
        lstFile->setFocus(); // the next Enter must not ask for the next archive
    }
    void rename() {
        const QString made = sChiediNomeArchivio(folder, "Nuovo nome arc. " + name(), EstensioneArchivi());
        if (made.isEmpty()) return;
        const auto work = [&] {
            QString &open = session().sArchivioCorrente; // who leaves the manager goes on in it
            const bool isOpen = bStessoFile(open, folder + name());
            RinominaArchivio(folder + name(), folder + made);
            if (isOpen) open = folder + made;
        };
        change("cmdRinominare", work, made);
    }
    void compact() {
        const auto work = [&] {
            QString report;
            {
                const forms::Hourglass waiting;
                report = ComprimiERipara(folder + name());
            }
            iMessaggio(report.isEmpty() ? "Riparazione e compressione dell'archivio avvenuta con successo!"
                                        : "L'archivio era danneggiato ed e' stato riparato.\n\n" + report,
                       0);
        };
        change("cmdCorreggere", work);
    }
    void backUp() { MostraCopieSicurezza(folder + name(), this); }
    void restore() {
        QString restored;
        Esegui("frmManArc!cmdRecupero", [&] { restored = RecuperaCopia(folder); });
        RicaricaFiles(restored);
    }
    void settings() { MostraImpostazioniArchivi(this); }

    QString folder; // ends with "/"
    QIcon image;
    QLabel *lblDir, *lblFileInfo;
    QListWidget *lstFile;
    QList<QPushButton *> needArchive;
};

} // namespace

QString ScegliArchivio() {
    frmManArc window;
    window.showModal();
    return window.FileName;
}

} // namespace catalogue
