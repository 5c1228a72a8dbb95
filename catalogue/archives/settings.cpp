#include "catalogue/archives/archives.h"
#include "catalogue/archives/dialogs.h"
#include "catalogue/archives/files.h"
#include "catalogue/core/ini.h"
#include "catalogue/core/tables.h"
#include "catalogue/core/util.h"

#include <QBoxLayout>
#include <QCheckBox>
#include <QGridLayout>
#include <QGroupBox>
#include <QLabel>
#include <QPushButton>
#include <QRadioButton>

namespace catalogue {

namespace {

QString redTitle() {
    return "QGroupBox { color: " + forms::ink("#800000") + " }";
}

class frmManArcCfg : public forms::Dialog {
public:
    explicit frmManArcCfg(QWidget *owner)
        : Dialog("frmManArcCfg", "Impostazioni manutenzione archivi", owner) {
        chkModPos = named(new QCheckBox("Modificare la posizione degli archivi (funzione consigliata ad "
                                        "utenti esperti)"),
                          "chkModPos");
        auto *column = new QVBoxLayout;
        column->addWidget(startFrame());
        column->addWidget(chkModPos);
        column->addWidget(folderFrame());
        column->addLayout(confirmButtons(this));
        fixDialog(this, column);
        connect(chkModPos, &QCheckBox::toggled, frmPos, &QWidget::setEnabled);
        connect(this, &QDialog::accepted, this, &frmManArcCfg::save);
        load();
        EvidenziaFocus(this);
    }

private:
    QWidget *startFrame() {
        auto *Frame1 = named(new QGroupBox(" All'avvio "), "Frame1");
        Frame1->setStyleSheet(redTitle());
        optUltimo = named(new QRadioButton("Aprire l'archivio usato l'ultima volta"), "optUltimo");
        optAsk = named(new QRadioButton("Richiedere l'archivio da aprire"), "optAsk");
        optApri = named(new QRadioButton("Aprire l'archivio: "), "optApri");
        cboArc = named(new QComboBox, "cboArc");
        cboArc->setEnabled(false);
        cboArc->setMinimumWidth(240);
        connect(optApri, &QRadioButton::toggled, cboArc, &QWidget::setEnabled);
        auto *grid = new QGridLayout(Frame1);
        grid->addWidget(optUltimo, 0, 0, 1, 2);
        grid->addWidget(optAsk, 1, 0, 1, 2);
        grid->addWidget(optApri, 2, 0);
        grid->addWidget(cboArc, 2, 1);
        grid->setColumnStretch(1, 1);
        return Frame1;
    }

    QWidget *folderFrame() {
        frmPos = named(new QGroupBox(" Directory predefinite "), "frmPos");
        frmPos->setStyleSheet(redTitle());
        frmPos->setEnabled(false);
        auto *grid = new QGridLayout(frmPos);
        const auto add = [&](int row, const char *label, const char *caption, const char *text,
                             const char *command) {
            grid->addWidget(named(new QLabel(caption), label), 2 * row, 0);
            auto *box = named(new QLineEdit, text);
            box->setReadOnly(true);
            auto *button = named(new QPushButton("Directory..."), command);
            grid->addWidget(box, 2 * row + 1, 0);
            grid->addWidget(button, 2 * row + 1, 1);
            connect(button, &QPushButton::clicked, this, [this, box] {
                box->setText(ScegliDirectory(box->text(), this));
                if (box == txtDirArc) CaricaArchivi();
            });
            return box;
        };
        txtDirArc = add(0, "Label1(0)", "Posizione predefinita degli archivi", "txtDirArc", "cmdDirArc");
        txtDirCopie = add(1, "Label1(1)", "Posizione predefinita delle copie di sicurezza", "txtDirCopie",
                          "cmdDirCopie");
        return frmPos;
    }

    void load() {
        txtDirArc->setText(CartellaArchivi());
        txtDirCopie->setText(CartellaCopie());
        CaricaArchivi();
        for (const auto &[key, option] :
             {std::pair{"db_AskOpen", optAsk}, {"db_LastOpen", optUltimo}, {"db_DefaultOpen", optApri}}) {
            int wanted = 0;
            if (bLeggiInt(scfIni("ManArc"), key, &wanted) && wanted != 0) option->setChecked(true);
        }
        QString fixed;
        if (bLeggiStr(scfIni("ManArc"), "db_DefaultNameOpen", &fixed))
            SelezionaVoce(cboArc, sNomeFile(sPercorsoApp(fixed)));
    }

    void CaricaArchivi() {
        cboArc->clear();
        cboArc->addItems(ElencoArchivi(txtDirArc->text()));
        SelezionaPrimaVoce(cboArc);
    }

    void save() {
        const IniSezione ini = scfIni("ManArc");
        if (txtDirArc->text() != CartellaArchivi()) bCartellaNuova = true;
        const auto flag = [](const QRadioButton *option) { return option->isChecked() ? "-1" : "0"; };
        bScriviStr(ini, "db_DirArc", sPercorsoIni(txtDirArc->text()));
        bScriviStr(ini, "db_DirCopie", sPercorsoIni(txtDirCopie->text()));
        bScriviStr(ini, "db_AskOpen", flag(optAsk));
        bScriviStr(ini, "db_LastOpen", flag(optUltimo));
        bScriviStr(ini, "db_DefaultOpen", flag(optApri));
        bScriviStr(ini, "db_DefaultNameOpen", sPercorsoIni(txtDirArc->text() + cboArc->currentText()));
    }

    QRadioButton *optUltimo, *optAsk, *optApri;
    QComboBox *cboArc;
    QCheckBox *chkModPos;
    QGroupBox *frmPos;
    QLineEdit *txtDirArc, *txtDirCopie;
};

class frmConfig : public forms::Dialog {
public:
    explicit frmConfig(QWidget *owner) : Dialog("frmConfig", "Configurazione", owner) {
        auto *frame = new QGroupBox(" All'avvio ... ");
        cboRac = named(new QComboBox, "cboRac");
        for (int i = 0; i < 8; ++i)
            cboRac->addItem(aRaccolte[i].caption);
        chkSugg = named(new QCheckBox("Mostra suggerimenti"), "chkSugg");
        auto *cmdArchivi = named(new QPushButton("Configura apertura archivi ..."), "cmdArchivi");
        connect(cmdArchivi, &QPushButton::clicked, this, [this] { MostraImpostazioniArchivi(this); });

        auto *first = new QHBoxLayout;
        first->addWidget(new QLabel("Inizia con la raccolta"));
        first->addWidget(cboRac, 1);
        auto *inner = new QVBoxLayout(frame);
        inner->addLayout(first);
        inner->addWidget(choice(" Posizione finestra principale ", "Come da impostazione predefinita",
                                "Come da ultimo utilizzo", optPos));
        inner->addWidget(
            choice(" Visualizzazione elenco record ", "Estensione minima", "Estensione massima ", optElenco));
        inner->addWidget(chkSugg);
        inner->addWidget(cmdArchivi);
        auto *column = new QVBoxLayout;
        column->addWidget(frame);
        column->addLayout(confirmButtons(this));
        fixDialog(this, column);
        connect(this, &QDialog::accepted, this, &frmConfig::save);
        load();
        EvidenziaFocus(this);
    }

private:
    static QWidget *choice(const char *title, const char *first, const char *second,
                           QRadioButton *(&options)[2]) {
        auto *frame = new QGroupBox(title);
        auto *column = new QVBoxLayout(frame);
        column->addWidget(options[0] = new QRadioButton(first));
        column->addWidget(options[1] = new QRadioButton(second));
        return frame;
    }

    void load() {
        const IniSezione ini = scfIni("Application");
        const auto value = [&](const char *key, int fallback) {
            int number = 0;
            return bLeggiInt(ini, key, &number) ? number : fallback;
        };
        const int start = value("RacAvvio", 0);
        cboRac->setCurrentIndex(start >= 0 && start < cboRac->count() ? start : 0);
        optElenco[value("ElencoExt", -1) == -1 ? 0 : 1]->setChecked(true);
        optPos[value("Win_RePos", 0) == -1 ? 1 : 0]->setChecked(true);
        chkSugg->setChecked(value("SuggAvvio", 1) != 0);
    }

    void save() {
        const IniSezione ini = scfIni("Application");
        bScriviStr(ini, "RacAvvio", QString::number(cboRac->currentIndex()));
        bScriviStr(ini, "ElencoExt", optElenco[0]->isChecked() ? "-1" : "0");
        bScriviStr(ini, "Win_RePos", optPos[1]->isChecked() ? "-1" : "0");
        bScriviStr(ini, "SuggAvvio", chkSugg->isChecked() ? "1" : "0");
    }

    QComboBox *cboRac;
    QRadioButton *optPos[2], *optElenco[2];
    QCheckBox *chkSugg;
};

} // namespace

void MostraImpostazioniArchivi(QWidget *owner) {
    frmManArcCfg(owner).showModal();
}

void MostraConfigurazione(QWidget *owner) {
    frmConfig(owner).showModal();
}

} // namespace catalogue
