#include "catalogue/records/binding.h"

#include "catalogue/core/tables.h"
#include "catalogue/core/util.h"
#include "catalogue/records/tab.h"

#include <QApplication>
#include <QCollator>
#include <QKeyEvent>
#include <QPointer>
#include <QPushButton>
#include <QScopedValueRollback>
#include <QTabWidget>
#include <QTimer>

namespace catalogue {

QList<std::pair<QString, qlonglong>> VociTAB(int owner, const QString &list) {
    const auto rows = session().dbArchivio->snapshot(
        QStringLiteral("SELECT ID, [Desc] FROM TAB WHERE TipoRac = %1 AND TipoTab IN (%2)")
            .arg(owner)
            .arg(archive::quoted(list)));
    struct Voice {
        QCollatorSortKey key;
        QString text;
        qlonglong id;
    };
    static const QCollator italian(QLocale(QLocale::Italian, QLocale::Italy));
    std::vector<Voice> voices;
    voices.reserve(size_t(rows->count()));
    for (int row = 0; row < rows->count(); ++row) {
        const QString text = rows->fieldAt(row, "Desc").toString();
        voices.push_back(
            {italian.sortKey(archive::asTyped(text)), text, rows->fieldAt(row, "ID").toLongLong()});
    }
    std::stable_sort(voices.begin(), voices.end(),
                     [](const Voice &a, const Voice &b) { return a.key.compare(b.key) < 0; });

    QList<std::pair<QString, qlonglong>> result{{QString(), 0}};
    for (const Voice &voice : voices)
        result.append({voice.text, voice.id});
    return result;
}

void CaricaComboTAB(int owner, const QString &list, forms::DataCombo *combo) {
    combo->setRows(VociTAB(owner, list));
}

void CaricaComboVoci(int collection, int field, forms::DataCombo *combo) {
    const tCampo &campo = aCampi[collection][field];
    CaricaComboTAB(campo.owner, campo.list, combo);
}

void RicaricaCombo(const FormContext &form, int field) {
    if (auto *combo = dynamic_cast<forms::DataCombo *>(form.field(field)))
        CaricaComboVoci(form.collection, field, combo);
}

void CaricaCombo(const FormContext &form) {
    const auto &fields = aCampi[form.collection];
    for (int i = 0; i < fields.size(); ++i)
        if (fields[i].kind == "CBO") RicaricaCombo(form, i);
}

void ImpostaDataField(const FormContext &form, bool bind) {
    const auto &fields = aCampi[form.collection];
    for (int i = 0; i < fields.size(); ++i) {
        forms::Field *field = form.field(i);
        if (!field) continue;
        field->setDataSource(form.data);
        field->setDataField(bind ? fields[i].column : QString());
    }
    form.data->updateControls();
}

void ImpostaValoriPredefiniti(const FormContext &form) {
    const auto &fields = aCampi[form.collection];
    for (int i = 0; i < fields.size(); ++i) {
        QVariant value;
        if (fields[i].kind == "CBO")
            value = session().dbArchivio->value(
                "SELECT ID FROM TAB WHERE TipoTab = ? AND TipoRac = ? AND [Default] <> 0",
                {fields[i].list, fields[i].owner});
        form.field(i)->setValue(value);
    }
}

QVariantList CopiaRecordCorrente(const FormContext &form) {
    QVariantList values;
    for (int i = 0; i < aCampi[form.collection].size(); ++i)
        values.append(form.field(i)->value());
    return values;
}

void IncollaRecord(const FormContext &form, const QVariantList &values) {
    for (int i = 0; i < values.size(); ++i)
        form.field(i)->setValue(values[i]);
}

qlonglong lAggiungiVoce(const QString &list, int owner, const QString &text) {
    auto &db = *session().dbArchivio;
    const QVariant known =
        db.value("SELECT ID FROM TAB WHERE TipoTab = ? AND TipoRac = ? AND [Desc] = " + archive::quoted(text),
                 {list, owner});
    if (known.isValid()) return known.toLongLong();
    db.execute("INSERT INTO TAB (TipoTab, TipoRac, [Desc], [Default]) VALUES (?, ?, ?, 0)",
               {list, owner, text});
    return db.lastInsertId();
}

void ApriTabella(const FormContext &form, int field) {
    auto *combo = dynamic_cast<forms::DataCombo *>(form.field(field));
    // A voice that the record has just given up is no longer in use.
    if (!combo || !form.Salva()) return;
    Esegui("modCuore!ApriTabella", [&] {
        frmTab editor(form.window->window());
        editor.CaricaTAB(form.collection, field);
        editor.ValoreCorrente(combo->value().toLongLong());
        editor.showModal();
        const qlonglong chosen = editor.IDScelto();
        RicaricaCombo(form, field);
        // The field's own voice may have been deleted there.
        if (chosen != 0 || combo->currentIndex() < 0) combo->setValue(chosen);
        combo->setFocus();
    });
}

namespace {

QTabWidget *pages(const FormContext &form) {
    return form.window->findChild<QTabWidget *>("panRecord");
}

int focusedField(const FormContext &form) {
    const QWidget *focus = QApplication::focusWidget();
    for (int i = 0; focus && i < aCampi[form.collection].size(); ++i)
        if (forms::Field *field = form.field(i); field && field->widget() == focus) return i;
    return -1;
}

// The form sees its fields' keys before they do.
class KeyPreview : public QObject {
public:
    explicit KeyPreview(const FormContext &form) : QObject(form.window), form_(form) {}

    bool eventFilter(QObject *object, QEvent *event) override {
        if (event->type() == QEvent::FocusOut) {
            // A menu or another window leaves the field in use.
            static const QList<Qt::FocusReason> moves{Qt::MouseFocusReason, Qt::TabFocusReason,
                                                      Qt::BacktabFocusReason, Qt::ShortcutFocusReason,
                                                      Qt::OtherFocusReason};
            // A button saves, deletes or asks by itself; a message now would take its click.
            if (moves.contains(static_cast<QFocusEvent *>(event)->reason()) &&
                !qobject_cast<QPushButton *>(QApplication::focusWidget()))
                QTimer::singleShot(0, this, [this] { SegnalaCampoNonValido(form_, true); });
        }
        if (event->type() != QEvent::KeyPress) return false;
        const int key = static_cast<QKeyEvent *>(event)->key();
        if (key != Qt::Key_Return && key != Qt::Key_Enter) return false;
        if (qobject_cast<forms::MemoBox *>(object)) return false;
        CampoSuccessivo(form_);
        ApriTendinaCombo(form_);
        return true;
    }

private:
    const FormContext &form_;
};

} // namespace

void VaiAlCampo(const FormContext &form, int field, Qt::FocusReason reason) {
    const int page = aCampi[form.collection][field].page;
    if (page >= 0) pages(form)->setCurrentIndex(page);
    form.field(field)->widget()->setFocus(reason);
}

void RiscriviCampo(const FormContext &form, int field) {
    form.window->activateWindow(); // "Trova" may have the keys
    VaiAlCampo(form, field, Qt::OtherFocusReason);
    if (auto *edit = qobject_cast<QLineEdit *>(form.field(field)->widget())) edit->selectAll();
}

void CampoSuccessivo(const FormContext &form) {
    const int current = focusedField(form);
    if (current >= 0)
        VaiAlCampo(form, (current + 1) % int(aCampi[form.collection].size()), Qt::TabFocusReason);
}

bool SegnalaCampoNonValido(const FormContext &form, bool onlyIfLeft) {
    static bool telling = false; // the message itself lets further complaints through
    static const QHash<QString, QString> wanted{{"TXTDTA", "una data valida"},
                                                {"TXTTIM", "ore, minuti e secondi"}};
    const auto &fields = aCampi[form.collection];
    for (int i = 0; i < fields.size(); ++i) {
        const forms::Field *field = form.field(i);
        if (!field->changed() || field->isValid()) continue;
        if (telling || (onlyIfLeft && focusedField(form) == i)) return true;
        const auto *number = dynamic_cast<const forms::NumberEdit *>(field);
        const QString what = number ? QString("un numero di al massimo %1 cifre").arg(number->digits())
                                    : wanted.value(fields[i].kind);
        const QPointer<QWidget> window = form.window;
        {
            const QScopedValueRollback guard(telling, true);
            iMessaggio(QString("Specificare %1 per il campo %2!").arg(what, fields[i].caption), 0);
        }
        if (!window) return true;
        RiscriviCampo(form, i);
        return true;
    }
    return false;
}

void ApriTendinaCombo(const FormContext &form) {
    const int current = focusedField(form);
    auto *combo = current < 0 ? nullptr : dynamic_cast<forms::DataCombo *>(form.field(current));
    if (combo && !combo->droppedDown()) combo->showPopup();
}

void CollegaCampi(FormContext &form) {
    auto *preview = new KeyPreview(form);
    for (int i = 0; i < aCampi[form.collection].size(); ++i)
        form.field(i)->widget()->installEventFilter(preview);
}

// Former repairs lost the columns' numbers, and added them anew.
void ConfiguraGriglia(int collection, forms::Grid *grid) {
    const auto rows = session().dbArchivio->snapshot(
        "SELECT * FROM GRDCONFIG WHERE NomeQuery = " + archive::quoted(aRaccolte[collection].query) +
        " AND Colonna IS NOT NULL ORDER BY Colonna");
    grid->removeColumns();
    for (int i = 0; i < rows->count(); ++i)
        grid->insertColumn(i, rows->fieldAt(i, "NomeCampo").toString(), rows->fieldAt(i, "titolo").toString(),
                           rows->fieldAt(i, "Larghezza").toDouble());
}

void SalvaLarghezze(int collection, const forms::Grid *grid) {
    auto &db = *session().dbArchivio;
    db.transaction([&] {
        for (int i = 0; i < grid->columnCount(); ++i)
            db.execute("UPDATE GRDCONFIG SET Larghezza = ? WHERE NomeQuery = ? AND Colonna = ?",
                       {grid->columnTwips(i), aRaccolte[collection].query, i});
    });
}

qlonglong lNewCont() {
    auto &db = *session().dbArchivio;
    if (db.execute("UPDATE CONT SET ID = ID + 1") != 1)
        throw archive::Error(archive::Error::Damaged, 3021, "Contatore dei record mancante (tabella CONT)");
    return db.value("SELECT ID FROM CONT").toLongLong();
}

} // namespace catalogue
