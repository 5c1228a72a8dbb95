#include "catalogue/archives/code.h"

#include "catalogue/archives/dialogs.h"
#include "catalogue/core/util.h"

#include <QGroupBox>
#include <QPasswordDigestor>
#include <QPushButton>
#include <QRandomGenerator>
#include <QVBoxLayout>

namespace catalogue {

namespace {

constexpr int rounds = 200'000;
const QString noCode = "senza codice"; // no verifier looks like this

QString normal(const QString &code) {
    return code.trimmed().toUpper();
}

QByteArray digest(const QString &code, const QByteArray &salt, int iterations) {
    return QPasswordDigestor::deriveKeyPbkdf2(QCryptographicHash::Sha256, normal(code).toUtf8(), salt,
                                              iterations, 32);
}

class frmAskPassword : public forms::Dialog {
public:
    explicit frmAskPassword(const QString &caption = "Controllo codice d'accesso")
        : Dialog("frmAskPassword", caption) {
        pan = named(new QGroupBox(this), "pan");
        txtCodice = named(new forms::TextBox(255, pan), "txtCodice");
        txtCodice->setEchoMode(QLineEdit::Password);
        txtCodice->setMinimumWidth(320);
        auto *cmdConferma = named(new QPushButton("&Conferma", this), "cmdConferma");
        cmdConferma->setDefault(true);
        connect(cmdConferma, &QPushButton::clicked, this, &QDialog::accept);
        auto *inner = new QVBoxLayout(pan);
        inner->addWidget(txtCodice);
        auto *outer = new QVBoxLayout(this);
        outer->addWidget(pan);
        outer->addWidget(cmdConferma, 0, Qt::AlignRight);
        EvidenziaFocus(this);
    }

    // The text typed; nothing when the window was closed instead.
    std::optional<QString> ask(const QString &prompt) {
        pan->setTitle(plainCaption(prompt));
        txtCodice->clear();
        txtCodice->setFocus();
        showModal();
        if (result() != Accepted) return std::nullopt;
        return txtCodice->value().toString();
    }

private:
    QGroupBox *pan;
    forms::TextBox *txtCodice;
};

} // namespace

void ConfWrite(archive::Database &db, const QString &key, const QString &text, double number) {
    db.execute("INSERT INTO CFG (dsc, nVal, sVal) VALUES (?, ?, ?) "
               "ON CONFLICT (dsc) DO UPDATE SET nVal = excluded.nVal, sVal = excluded.sVal",
               {key, number, text});
}

bool bConfRead(archive::Database &db, const QString &key, QString *text, double *number) {
    const auto rows = db.snapshot("SELECT nVal, sVal FROM CFG WHERE dsc = " + archive::quoted(key));
    const bool found = rows->count() > 0;
    *text = found ? rows->fieldAt(0, "sVal").toString() : QString();
    if (number) *number = found ? rows->fieldAt(0, "nVal").toDouble() : 0;
    return found;
}

std::optional<QString> sLeggiCodiceAccesso(archive::Database &db) {
    try {
        QString verifier;
        bConfRead(db, "PWD", &verifier);
        return verifier;
    } catch (const archive::Error &) {
        return std::nullopt;
    }
}

std::optional<QString> sLeggiCodiceAccesso(const QString &path) {
    try {
        return sLeggiCodiceAccesso(*archive::Database::open(path));
    } catch (const archive::Error &) {
        return std::nullopt;
    }
}

QString VerificatoreCodice(const QString &code) {
    QByteArray salt(16, 0);
    QRandomGenerator::system()->fillRange(reinterpret_cast<quint32 *>(salt.data()), 4);
    return QStringLiteral("pbkdf2$%1$%2$%3")
        .arg(rounds)
        .arg(QString::fromLatin1(salt.toHex()), QString::fromLatin1(digest(code, salt, rounds).toHex()));
}

bool bCodiceGiusto(const QString &verifier, const QString &code) {
    const QStringList parts = verifier.split('$');
    if (parts.size() != 4 || parts[0] != "pbkdf2") return false;
    const int iterations = parts[1].toInt();
    if (iterations < 1 || iterations > 10 * rounds) return false; // a file must not keep us busy for hours
    const QByteArray salt = QByteArray::fromHex(parts[2].toLatin1());
    return digest(code, salt, iterations) == QByteArray::fromHex(parts[3].toLatin1());
}

bool bRichiediPWD(archive::Database &db) {
    bool granted = false;
    Esegui("modManArc!bRichiediPWD", [&] {
        QString verifier;
        bConfRead(db, "PWD", &verifier);
        if (verifier == noCode) {
            granted = true;
            return;
        }
        if (verifier.isEmpty()) {
            iMessaggio("Codice d'accesso manomesso dall'esterno!", 0);
            return;
        }
        frmAskPassword prompt;
        for (int attempt = 0; attempt < 2 && !granted; ++attempt) {
            const auto typed = prompt.ask(" Digitare codice di accesso archivio: " + db.path() + " ");
            granted = typed && bCodiceGiusto(verifier, *typed);
            if (!granted) iMessaggio("Codice d'accesso errato!", 0);
        }
    });
    return granted;
}

bool bModificaCodiceAccesso(archive::Database &db) {
    bool changed = false;
    Esegui("modManArc!bModificaCodiceAccesso", [&] {
        const QString name = sNomeFile(db.path());
        frmAskPassword prompt("Modifica codice d'accesso arc.: " + name);
        QString verifier;
        if (!bConfRead(db, "PWD", &verifier) || verifier.isEmpty()) {
            iMessaggio("Codice d'accesso manomesso dall'esterno!", 0);
            return;
        }
        if (verifier != noCode) {
            const auto old = prompt.ask(" Digitare il vecchio codice d'accesso ");
            if (!old) return;
            if (!bCodiceGiusto(verifier, *old)) {
                iMessaggio("Codice d'accesso errato!", 0);
                return;
            }
        }
        if (iMessaggio(
                "Ora sara' richiesto di inserire per due volte il nuovo codice d'accesso (rappresentato da "
                "una "
                "sequenza di asterischi per motivi di sicurezza). Se alla prima richiesta si inserisce un "
                "codice "
                "vuoto, si disabilita il controllo di ingresso.\r\rATTENZIONE: SE SI DIMENTICA IL CODICE "
                "D'ACCESSO IL CORRENTE ARCHIVIO DIVENTA INUTILIZZABILE! VUOI VERAMENTE MODIFICARLO?",
                2) != 1)
            return;
        const auto first = prompt.ask(" Digitare il nuovo codice d'accesso arc.: " + name);
        if (!first) return; // closing the window must not take the code away
        if (!normal(*first).isEmpty()) {
            const auto second = prompt.ask(" Ridigitare il nuovo codice ");
            if (!second || normal(*second) != normal(*first)) {
                iMessaggio("I due codici non coincidono: codice d'accesso non modificato!", 0);
                return;
            }
        }
        ConfWrite(db, "PWD", normal(*first).isEmpty() ? noCode : VerificatoreCodice(*first), 0);
        changed = true;
    });
    return changed;
}

} // namespace catalogue
