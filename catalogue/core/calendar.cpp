#include "catalogue/core/calendar.h"

#include "catalogue/core/util.h"

#include <QEvent>
#include <QGridLayout>
#include <QLabel>
#include <QPushButton>
#include <QScreen>
#include <QSignalBlocker>

namespace catalogue {

static constexpr int firstYear = 1900, dayCells = 37;

frmCalendario::frmCalendario(QWidget *owner) : Dialog("frmCalendario", "Calendario", owner) {
    setWindowFlags(Qt::Dialog | Qt::CustomizeWindowHint | Qt::WindowTitleHint);
    auto *cmdIndietro = named(new QPushButton("<"), "cmdIndietro");
    auto *cmdAvanti = named(new QPushButton(">"), "cmdAvanti");
    cboMese = named(new QComboBox, "cboMese");
    cboAnno = named(new QComboBox, "cboAnno");
    CaricaComboMesi(cboMese);
    CaricaComboAnni(cboAnno);
    auto *cmdOggi = named(new QPushButton("&Oggi"), "cmdOggi");
    auto *cmdOK = named(new QPushButton("OK"), "cmdOK");
    cmdOK->setDefault(true);
    for (auto *button : {cmdIndietro, cmdAvanti})
        button->setFixedWidth(28);
    for (auto *button : {cmdIndietro, cmdAvanti, cmdOggi})
        button->setFocusPolicy(Qt::TabFocus); // after a click, Enter still says OK
    for (auto *button : {cmdOggi, cmdOK})
        button->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed);

    auto *top = new QHBoxLayout;
    top->addWidget(cmdIndietro);
    top->addWidget(cboMese, 1);
    top->addWidget(cboAnno);
    top->addWidget(cmdAvanti);

    auto *days = new QGridLayout;
    days->setSpacing(2);
    const QString heads = "LMMGVSD";
    for (int i = 0; i < heads.size(); ++i) {
        auto *head = named(new QLabel(heads.mid(i, 1)), QString("Label1(%1)").arg(i));
        head->setAlignment(Qt::AlignCenter);
        days->addWidget(head, 0, i);
    }
    for (int i = 0; i < dayCells; ++i) {
        auto *cell = named(new QLabel, QString("cmdGiorno(%1)").arg(i));
        cell->setAlignment(Qt::AlignCenter);
        cell->setMinimumSize(30, 22);
        cell->installEventFilter(this);
        cmdGiorno.append(cell);
        days->addWidget(cell, 1 + i / 7, i % 7);
    }
    days->addWidget(cmdOggi, 6, 2, 1, 3);
    days->addWidget(cmdOK, 6, 5, 1, 2);

    auto *all = new QVBoxLayout(this);
    all->setContentsMargins(6, 6, 6, 6);
    all->addLayout(top);
    all->addLayout(days);
    all->setSizeConstraint(QLayout::SetFixedSize);

    connect(cmdIndietro, &QPushButton::clicked, this, [this] { vai(-1); });
    connect(cmdAvanti, &QPushButton::clicked, this, [this] { vai(1); });
    connect(cboMese, &QComboBox::currentIndexChanged, this, &frmCalendario::AggiornaMeseAnno);
    connect(cboAnno, &QComboBox::currentIndexChanged, this, &frmCalendario::AggiornaMeseAnno);
    connect(cmdOggi, &QPushButton::clicked, this, [this] { ImpostaData(QDate::currentDate()); });
    connect(cmdOK, &QPushButton::clicked, this, &QDialog::accept);
    ImpostaData(QDate::currentDate());
}

void frmCalendario::ImpostaData(QDate date) {
    const int lastYear = firstYear + cboAnno->count() - 1;
    const int year = date.year() < firstYear ? firstYear : date.year() > lastYear ? 2000 : date.year();
    date_ = date.addYears(year - date.year()); // 29 February may become the 28th
    const QSignalBlocker month(cboMese), years(cboAnno);
    cboMese->setCurrentIndex(date_.month() - 1);
    cboAnno->setCurrentIndex(year - firstYear);
    DisegnaMese();
}

// A day that the month lacks becomes the first.
void frmCalendario::AggiornaMeseAnno() {
    const int month = cboMese->currentIndex() + 1, year = cboAnno->currentIndex() + firstYear;
    date_ = QDate(year, month, date_.day() > iGiorniMese(month, year) ? 1 : date_.day());
    DisegnaMese();
}

// Past either end only the month turns round, the year stays.
void frmCalendario::vai(int months) {
    const int month = cboMese->currentIndex() + months;
    const int year = cboAnno->currentIndex() + (month < 0 ? -1 : month > 11 ? 1 : 0);
    {
        const QSignalBlocker blocker(cboMese), years(cboAnno);
        cboMese->setCurrentIndex((month + 12) % 12);
        cboAnno->setCurrentIndex(qBound(0, year, cboAnno->count() - 1));
    }
    AggiornaMeseAnno();
}

void frmCalendario::DisegnaMese() {
    const int offset = QDate(date_.year(), date_.month(), 1).dayOfWeek() - 1;
    for (int i = 0; i < dayCells; ++i) {
        const int day = i - offset + 1;
        const bool inMonth = day >= 1 && day <= date_.daysInMonth();
        cmdGiorno[i]->setText(inMonth ? QString::number(day) : QString());
        cmdGiorno[i]->setStyleSheet(
            QString("background: #ffffe1; border: 1px solid #a0a0a0; %1")
                .arg(day == date_.day() ? "font-weight: bold; text-decoration: underline; color: #0000ff"
                                        : "color: black"));
    }
}

bool frmCalendario::eventFilter(QObject *object, QEvent *event) {
    const bool twice = event->type() == QEvent::MouseButtonDblClick;
    const auto *cell = qobject_cast<QLabel *>(object);
    if (!cell || cell->text().isEmpty() || (!twice && event->type() != QEvent::MouseButtonPress))
        return Dialog::eventFilter(object, event);
    date_ = QDate(date_.year(), date_.month(), cell->text().toInt());
    DisegnaMese();
    setFocus(); // the next Enter turns no month
    if (twice) accept();
    return true;
}

// ---- Beside a field

static void placeBelow(QWidget *window, const QWidget *field) {
    window->adjustSize();
    const QRect screen = field->screen()->availableGeometry();
    const QPoint wanted = field->mapToGlobal(QPoint(0, field->height()));
    window->move(
        qBound(screen.left(), wanted.x(), qMax(screen.left(), screen.right() - window->width())),
        qBound(screen.top(), wanted.y(), qMax(screen.top(), screen.bottom() - window->height() - 30)));
}

void ApriCalendario(forms::DateEdit *field) {
    frmCalendario calendar(field->window());
    calendar.ImpostaData(field->date().isValid() ? field->date() : QDate::currentDate());
    placeBelow(&calendar, field);
    calendar.showModal();
    if (calendar.result() == QDialog::Accepted) field->setRawData(calendar.data().toString("ddMMyyyy"));
    field->setFocus();
}

} // namespace catalogue
