#include "catalogue/analysis/grafico.h"

#include "catalogue/analysis/chart.h"
#include "catalogue/core/util.h"
#include "catalogue/windows/windows.h"
#include "platform/reports/reports.h"

#include <QApplication>
#include <QBoxLayout>
#include <QMouseEvent>
#include <QPagedPaintDevice>
#include <QPainter>
#include <QPrinter>
#include <QPushButton>
#include <QVBoxLayout>

namespace catalogue {

// The chart on the screen: a click on a part shows its label, a drag turns a chart with depth.
class ChartView : public QWidget {
public:
    ChartView() {
        setObjectName("grf");
        setMinimumSize(480, 320);
    }
    Chart chart;

protected:
    void paintEvent(QPaintEvent *) override {
        QPainter painter(this);
        painter.fillRect(rect(), Qt::white);
        outlines_ = chart.draw(painter, QRectF(rect()).adjusted(12, 12, -12, -12));
    }
    void mousePressEvent(QMouseEvent *event) override {
        pressed_ = last_ = event->position();
        turning_ = false;
    }
    void mouseMoveEvent(QMouseEvent *event) override {
        const QPointF way = event->position() - last_;
        turning_ |= (event->position() - pressed_).manhattanLength() >= QApplication::startDragDistance();
        if (!turning_ || !chart.depth) return;
        last_ = event->position();
        chart.rotation -= way.x() / 2;
        if (chart.bars) chart.rotation = qBound(-45.0, chart.rotation, 45.0);
        chart.rotation = std::remainder(chart.rotation, 360);
        chart.elevation =
            qBound(chart.bars ? 5.0 : 25.0, chart.elevation + way.y() / 2, chart.bars ? 45.0 : 85.0);
        update();
    }
    void mouseReleaseEvent(QMouseEvent *event) override {
        if (turning_) return;
        // Of two parts in one place, the one drawn last is in front.
        for (int i = 0; i < outlines_.size(); ++i)
            if (outlines_[i].contains(event->position())) chart.labelled = i;
        update();
    }

private:
    QList<QPainterPath> outlines_;
    QPointF pressed_, last_;
    bool turning_ = false;
};

frmGrafico::frmGrafico(QWidget *owner) : Dialog("frmGrafico", "Grafico", owner) {
    setWindowFlag(Qt::WindowMaximizeButtonHint);
    grf = new ChartView;
    auto *buttons = new QHBoxLayout;
    addButton(buttons, "cmdStampa", "&Stampa   ", "print", "Stampa grafico corrente", [this] { Stampa(); });
    addButton(buttons, "cmdTorta", "&Torta   ", "grouping", "Grafico a torta",
              [this] { CambiaTipoGrafico(false); });
    addButton(buttons, "cmdBarre", "&Barre    ", "bars", "Grafico a barre",
              [this] { CambiaTipoGrafico(true); });
    opt3D = named(new QCheckBox("3D"), "opt3D");
    opt3D->setChecked(true);
    connect(opt3D, &QCheckBox::clicked, this, [this] { CambiaTipoGrafico(grf->chart.bars); });
    buttons->addWidget(opt3D);
    buttons->addStretch(1);
    addButton(buttons, "cmdIdea", "", "tips", "Suggerimenti...",
              [this] { MostraSuggerimenti("GRAFICI", this); });
    addButton(buttons, "cmdAiuto", "", "help", "Guida in linea", [this] { PremiF1(this); });
    addButton(buttons, "cmdEsci", "&Esci", "exit", "", [this] { reject(); });

    auto *column = new QVBoxLayout(this);
    column->addWidget(grf, 1);
    column->addLayout(buttons);
    resize(860, 600);
}

bool frmGrafico::bDisegnaGrafico(const QString &title, const archive::RecordsetPtr &rows,
                                 const QString &labelColumn, const QString &valueColumn, bool keepZero) {
    if (rows->count() == 0) return false;
    Chart chart;
    double total = 0;
    for (int row = 0; row < rows->count(); ++row) {
        const double value = rows->fieldAt(row, valueColumn).toDouble();
        if (value == 0 && !keepZero) continue;
        const QString label = rows->fieldAt(row, labelColumn).toString();
        chart.parts.append({label.isEmpty() ? "<<Ness. descr.>>" : label, value});
        total += value;
    }
    if (chart.parts.isEmpty()) {
        iMessaggio("Nessun dato trovato!", 0);
        return false;
    }
    chart.title = title;
    chart.footnote = "Totale " + forms::formatValue(total, "#,##0");
    grf->chart = chart;
    return true;
}

void frmGrafico::CambiaTipoGrafico(bool bars) {
    grf->chart.bars = bars;
    grf->chart.depth = opt3D->isChecked();
    grf->chart.elevation = bars ? 20 : 60;
    if (bars) grf->chart.rotation = 345 - 360;
    grf->chart.labelled = -1;
    grf->update();
}

void frmGrafico::Stampa() {
    QPrinter printer(QPrinter::HighResolution);
    if (!forms::questions().choosePrinter(this, printer)) return;
    forms::letEventsThrough();
    grf->chart.labelled = -1;
    grf->update();
    try {
        reports::print(printer, grf->chart.title, [this](QPagedPaintDevice &device) {
            QPainter painter(&device);
            const double scale = device.logicalDpiX() / 96.0;
            painter.scale(scale, scale);
            const QRectF page(0, 0, device.width() / scale, device.height() / scale);
            grf->chart.draw(painter, page.adjusted(20, 20, -20, -20));
            return true;
        });
    } catch (const reports::Error &error) {
        iMessaggio(error.text, 0);
    }
}

} // namespace catalogue
