#include "catalogue/records/fieldpage.h"

#include "catalogue/core/calendar.h"
#include "catalogue/core/tables.h"
#include "catalogue/pictures/pictures.h"
#include "catalogue/records/binding.h"

#include <QBoxLayout>
#include <QGridLayout>
#include <QLabel>
#include <QToolButton>

namespace catalogue {

namespace {

struct Cell {
    QString label, control, size;
};

int fieldIndex(int collection, const QString &control) {
    const auto &fields = aCampi[collection];
    for (int i = 0; i < fields.size(); ++i)
        if (fields[i].control == control) return i;
    Q_ASSERT_X(false, "CreaPagina", qPrintable(control));
    return -1;
}

constexpr int shortText = 6;

// Numbers, dates, times and short texts keep the width that their places need.
void fitDigits(QLineEdit *edit, int digits) {
    edit->setFixedWidth(edit->fontMetrics().horizontalAdvance(QString(digits + 2, '0')) + 10);
}

forms::Field *createField(const Cell &cell, const QString &kind, QWidget *page) {
    if (kind == "CBO") return new forms::DataCombo(page);
    if (kind == "CHK") return new forms::CheckBox(cell.label, page);
    if (kind == "TXTDTA") {
        auto *edit = new forms::DateEdit(page);
        fitDigits(edit, 10);
        return edit;
    }
    if (kind == "TXTTIM") {
        using Of = forms::TimeEdit::Of;
        auto *edit = new forms::TimeEdit(cell.size == "music" ? Of::Music : Of::Film, page);
        fitDigits(edit, 8);
        return edit;
    }
    if (cell.size.startsWith('*')) return new forms::MemoBox(page);
    if (cell.size.startsWith('#')) {
        const bool grouped = cell.size.startsWith("#,");
        const int digits = cell.size.mid(grouped ? 2 : 1).remove('_').toInt();
        auto *edit = new forms::NumberEdit(digits, grouped, page);
        if (cell.size.endsWith('_')) edit->setPlaceholderText(QString(digits, '_'));
        fitDigits(edit, digits);
        return edit;
    }
    auto *edit = new forms::TextBox(cell.size.toInt(), page);
    if (cell.size.toInt() <= shortText) fitDigits(edit, cell.size.toInt());
    return edit;
}

QToolButton *sideButton(QWidget *page, const QString &name, const QString &icon, const QString &tip) {
    auto *button = new QToolButton(page);
    button->setObjectName(name);
    button->setIcon(picture(icon));
    button->setToolTip(tip);
    button->setAutoRaise(true);
    button->setFocusPolicy(Qt::TabFocus);
    button->setFixedWidth(22);
    return button;
}

QString calendarButton(const QString &control) {
    static const QHash<QString, QString> names{{"txtDtaAcq", "cmdCalendAcq"},
                                               {"txtDtaPos", "cmdCalendPos"},
                                               {"txtData", "cmdData"},
                                               {"txtDtaScad", "cmdDtaScad"},
                                               {"txtPerDta", "cmdCalendAcq"}};
    return names.value(control);
}

// The field with the button that belongs to it.
void addField(QBoxLayout *box, const Cell &cell, QWidget *page, const FormContext &form) {
    const int index = fieldIndex(form.collection, cell.control);
    const QString &kind = aCampi[form.collection][index].kind;
    forms::Field *field = createField(cell, kind, page);
    QWidget *widget = field->widget();
    widget->setObjectName(cell.control);
    const bool wide =
        kind == "CBO" || cell.size.startsWith('*') || (kind == "TXTSTR" && cell.size.toInt() > shortText);
    box->addWidget(widget, wide ? 1 : 0);
    if (cell.label.isEmpty()) widget->setAccessibleName(aCampi[form.collection][index].caption);

    QToolButton *button = nullptr;
    if (kind == "CBO") {
        button = sideButton(page, QStringLiteral("cmdApriTabella(%1)").arg(index), "lookup",
                            "Modifica e aggiunta delle voci disponibili");
        QObject::connect(button, &QToolButton::clicked, page, [&form, index] { ApriTabella(form, index); });
    } else if (auto *date = dynamic_cast<forms::DateEdit *>(field)) {
        button = sideButton(page, calendarButton(cell.control), "calendar", "Calendario");
        QObject::connect(button, &QToolButton::clicked, date, [date] { ApriCalendario(date); });
    }
    if (button) box->addWidget(button);
}

void addLine(QGridLayout *grid, int row, QWidget *page) {
    auto *line = new QFrame(page);
    line->setFixedHeight(1);
    line->setStyleSheet("background: #800000");
    grid->addWidget(line, row, 0, 1, 4);
}

QList<QList<Cell>> groups(const QString &row) {
    QList<QList<Cell>> result;
    for (const QString &text : row.split('|')) {
        const QStringList parts = text.split(':');
        const Cell cell{parts[0], parts[1], parts.value(2)};
        if (cell.label.isEmpty())
            result.last().append(cell);
        else
            result.append({cell});
    }
    return result;
}

void addGroup(QBoxLayout *box, const QList<Cell> &cells, QWidget *page, const FormContext &form) {
    for (const Cell &cell : cells)
        addField(box, cell, page, form);
}

bool isCheckBox(const Cell &cell) {
    return cell.control.startsWith("chk");
}

} // namespace

void CreaPagina(QWidget *page, const FormContext &form, const QStringList &rows) {
    auto *grid = new QGridLayout(page);
    grid->setContentsMargins(8, 8, 8, 8);
    grid->setHorizontalSpacing(6);
    grid->setVerticalSpacing(7);
    grid->setColumnStretch(1, 1);
    grid->setColumnStretch(3, 1);

    bool fills = false;
    for (int row = 0; row < rows.size(); ++row) {
        if (rows[row] == "-") {
            addLine(grid, row, page);
            continue;
        }
        if (rows[row].isEmpty()) {
            grid->setRowMinimumHeight(row, 8);
            continue;
        }
        const auto cells = groups(rows[row]);
        const Cell &first = cells[0][0];
        const bool memo = first.size.startsWith('*');
        if (!isCheckBox(first))
            grid->addWidget(new QLabel(first.label, page), row, 0, memo ? Qt::AlignTop : Qt::Alignment());
        if (memo) {
            grid->setRowStretch(row, first.size.mid(1).toInt());
            fills = true;
        }

        // Two groups stand in columns; more, or one alone, share the row.
        const bool columns = cells.size() == 2 && !isCheckBox(cells[1][0]);
        auto *box = new QHBoxLayout;
        box->setSpacing(3);
        addGroup(box, cells[0], page, form);
        if (columns) {
            grid->addLayout(box, row, 1);
            grid->addWidget(new QLabel(cells[1][0].label, page), row, 2);
            auto *second = new QHBoxLayout;
            second->setSpacing(3);
            addGroup(second, cells[1], page, form);
            second->addStretch(0);
            grid->addLayout(second, row, 3);
        } else {
            for (int i = 1; i < cells.size(); ++i) {
                box->addSpacing(8);
                if (!isCheckBox(cells[i][0])) box->addWidget(new QLabel(cells[i][0].label, page));
                addGroup(box, cells[i], page, form);
            }
            grid->addLayout(box, row, isCheckBox(first) ? 0 : 1, 1, isCheckBox(first) ? 4 : 3);
        }
        box->addStretch(0);
    }
    if (!fills) grid->setRowStretch(int(rows.size()), 1);
    forms::nameFields(page);
}

QList<QWidget *> OrdineTabulazione(const FormContext &form) {
    QList<QWidget *> order;
    const auto &fields = aCampi[form.collection];
    for (int i = 0; i < fields.size(); ++i) {
        order.append(form.field(i)->widget());
        const QString button = fields[i].kind == "CBO" ? QStringLiteral("cmdApriTabella(%1)").arg(i)
                                                       : calendarButton(fields[i].control);
        if (auto *found = button.isEmpty() ? nullptr : form.window->findChild<QToolButton *>(button))
            order.append(found);
    }
    return order;
}

void OrdinaTabulazione(const FormContext &form) {
    const QList<QWidget *> order = OrdineTabulazione(form);
    for (int i = 1; i < order.size(); ++i)
        QWidget::setTabOrder(order[i - 1], order[i]);
}

} // namespace catalogue
