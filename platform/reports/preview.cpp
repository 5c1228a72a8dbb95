#include "platform/reports/preview.h"

#include "platform/forms/forms.h"

#include <QComboBox>
#include <QElapsedTimer>
#include <QFile>
#include <QKeyEvent>
#include <QLabel>
#include <QPainter>
#include <QProgressBar>
#include <QRegularExpression>
#include <QScrollArea>
#include <QScrollBar>
#include <QToolButton>
#include <QVBoxLayout>

namespace reports {

static const QStringList zooms{"Pagina intera", "Larghezza", "50%",  "75%", "100%",
                               "125%",          "150%",      "200%", "300%"};

Preview::Preview(std::unique_ptr<Document> document, QWidget *owner)
    // A dialog stays above its owner; as a window of its own it would get lost behind one that waits for it.
    : QWidget(owner, Qt::Dialog | Qt::WindowMinMaxButtonsHint | Qt::WindowCloseButtonHint),
      document_(std::move(document)) {
    setObjectName("frmAnteprima");
    setWindowTitle("Anteprima di stampa");
    resize(forms::roomOnScreen(this)); // GNOME maximizes no dialog

    cmdPrima_ = button("cmdPrima", "|◀", "Prima pagina", &Preview::first);
    cmdIndietro_ = button("cmdIndietro", "◀", "Pagina precedente", &Preview::previous);
    cmdAvanti_ = button("cmdAvanti", "▶", "Pagina successiva", &Preview::next);
    cmdUltima_ = button("cmdUltima", "▶|", "Ultima pagina", &Preview::last);
    lblPagina_ = new QLabel;
    lblPagina_->setObjectName("lblPagina");
    cboZoom_ = new QComboBox;
    cboZoom_->setObjectName("cboZoom");
    cboZoom_->setToolTip("Ingrandimento");
    cboZoom_->addItems(zooms);
    cboZoom_->setCurrentIndex(1);
    progress_ = new QProgressBar;
    progress_->setObjectName("progBar");
    progress_->setFormat("Preparazione delle pagine: %p%");
    cmdInterrompi_ = button("cmdInterrompi", "Interrompi", "Non preparare le altre pagine", &Preview::stop);

    auto *bar = new QHBoxLayout;
    for (QWidget *widget : {(QWidget *)cmdPrima_, (QWidget *)cmdIndietro_, (QWidget *)lblPagina_,
                            (QWidget *)cmdAvanti_, (QWidget *)cmdUltima_})
        bar->addWidget(widget);
    bar->addSpacing(16);
    bar->addWidget(button("cmdRiduci", "−", "Riduci", &Preview::zoomOut));
    bar->addWidget(cboZoom_);
    bar->addWidget(button("cmdIngrandisci", "+", "Ingrandisci", &Preview::zoomIn));
    bar->addSpacing(16);
    bar->addWidget(button("cmdStampa", "Stampa", "Stampa il documento", &Preview::print));
    bar->addWidget(button("cmdSalva", "Salva PDF", "Salva il documento come file PDF", &Preview::savePdf));
    bar->addStretch();
    bar->addWidget(button("cmdChiudi", "Chiudi", "Chiudi l'anteprima", &Preview::shut));

    paper_ = new QLabel;
    paper_->setObjectName("lblFoglio");
    scroll_ = new QScrollArea;
    scroll_->setWidget(paper_);
    scroll_->setAlignment(Qt::AlignCenter);
    scroll_->setBackgroundRole(QPalette::Dark);
    scroll_->setFocusPolicy(Qt::NoFocus);
    auto *column = new QVBoxLayout(this);
    column->setContentsMargins(6, 6, 6, 6);
    column->addLayout(bar);
    column->addWidget(scroll_, 1);
    auto *below = new QHBoxLayout; // while the report is being laid out
    below->addWidget(progress_, 1);
    below->addWidget(cmdInterrompi_);
    column->addLayout(below);

    connect(cboZoom_, &QComboBox::currentIndexChanged, this, &Preview::drawPage);
    connect(&rest_, &QTimer::timeout, this, &Preview::layOutSome);
    rest_.start(0);
    showState();
}

QToolButton *Preview::button(const char *name, const QString &text, const QString &tip,
                             void (Preview::*action)()) {
    auto *button = new QToolButton;
    button->setObjectName(name);
    button->setText(text);
    button->setToolTip(tip);
    button->setMinimumSize(button->sizeHint().expandedTo({28, 28}));
    connect(button, &QToolButton::clicked, this, action);
    return button;
}

// A few pages at each turn of the event loop, so that the window answers meanwhile.
void Preview::layOutSome() {
    if (busy_) return;
    QElapsedTimer time;
    time.start();
    try {
        while (!document_->complete() && time.elapsed() < 30)
            document_->layOutPage();
    } catch (const Error &error) {
        rest_.stop();
        showError(error);
    }
    if (document_->complete()) rest_.stop();
    showState();
}

void Preview::stop() {
    rest_.stop();
    showState();
}

void Preview::showState() {
    const int pages = document_->pages();
    const bool running = rest_.isActive();
    lblPagina_->setText(
        QString("Pagina %1 di %2%3").arg(page_ + 1).arg(pages).arg(document_->complete() ? "" : "..."));
    cmdPrima_->setEnabled(page_ > 0);
    cmdIndietro_->setEnabled(page_ > 0);
    cmdAvanti_->setEnabled(page_ + 1 < pages);
    cmdUltima_->setEnabled(page_ + 1 < pages);
    progress_->setVisible(running);
    cmdInterrompi_->setVisible(running);
    progress_->setRange(0, qMax(1, document_->records()));
    progress_->setValue(document_->recordsLaidOut());
}

void Preview::showPage(int page) {
    page_ = qBound(0, page, document_->pages() - 1);
    scroll_->verticalScrollBar()->setValue(0);
    drawPage();
    showState();
}

double Preview::scale() const {
    const QSizeF paper = document_->pageLayout().fullRect(QPageLayout::Point).size();
    const QSize room = scroll_->maximumViewportSize() - QSize(12, 12);
    const int bar = scroll_->verticalScrollBar()->sizeHint().width();
    const int choice = cboZoom_->currentIndex();
    if (choice == 0) return qMax(0.2, qMin(room.width() / paper.width(), room.height() / paper.height()));
    if (choice == 1) return qBound(0.2, (room.width() - bar) / paper.width(), 1.8);
    return zooms[choice].chopped(1).toInt() / 100.0 * logicalDpiX() / 72;
}

// Only the page on the screen exists as a picture.
void Preview::drawPage() {
    const double toPixels = scale(), ratio = devicePixelRatioF();
    const QSizeF paper = document_->pageLayout().fullRect(QPageLayout::Point).size();
    QPixmap picture((paper * toPixels * ratio).toSize());
    picture.fill(Qt::white);
    QPainter painter(&picture);
    painter.setRenderHints(QPainter::Antialiasing | QPainter::TextAntialiasing);
    painter.scale(toPixels * ratio, toPixels * ratio);
    try {
        document_->draw(page_, painter);
    } catch (const Error &error) {
        showError(error);
    }
    painter.end();
    picture.setDevicePixelRatio(ratio);
    paper_->setPixmap(picture);
    paper_->resize((paper * toPixels).toSize());
}

void Preview::zoomBy(int steps) {
    // From the two fitted sizes, on from the nearest fixed one.
    int choice = cboZoom_->currentIndex();
    if (choice < 2) {
        choice = 2;
        while (choice + 1 < zooms.size() &&
               zooms[choice].chopped(1).toInt() / 100.0 * logicalDpiX() / 72 < scale())
            ++choice;
        if (steps > 0) --choice;
    }
    cboZoom_->setCurrentIndex(qBound(2, choice + steps, int(zooms.size()) - 1));
}

void Preview::print() {
    if (busy_) return;
    busy_ = true;
    try {
        printChoosing(*document_, this);
    } catch (const Error &error) {
        showError(error);
    }
    busy_ = false;
    showState();
}

void Preview::savePdf() {
    if (busy_) return;
    static const QRegularExpression notInNames(R"(\s*[/\\:*?"<>|]+\s*)");
    const QString name = document_->title().replace(notInNames, " - ") + ".pdf";
    QString file = forms::questions().saveFile(this, "Salva PDF", name, "PDF (*.pdf)");
    if (file.isEmpty()) return;
    if (!file.endsWith(".pdf", Qt::CaseInsensitive)) {
        file += ".pdf"; // the dialog asked about the name without it
        if (QFile::exists(file) &&
            forms::questions().message(windowTitle(), "Il file " + file + " esiste gia'. Vuoi sostituirlo?",
                                       forms::Icon::Exclamation, true) != forms::Answer::Yes) {
            forms::questions().message(windowTitle(), "Il PDF non e' stato salvato!",
                                       forms::Icon::Exclamation, false);
            return;
        }
    }
    busy_ = true;
    try {
        withProgress(this, "Salvataggio in corso...",
                     [&](const Progress &progress) { return writePdf(*document_, file, progress); });
    } catch (const Error &error) {
        showError(error);
    }
    busy_ = false;
    showState();
}

void Preview::resizeEvent(QResizeEvent *event) {
    QWidget::resizeEvent(event);
    layout()->activate();
    drawPage();
}

void Preview::keyPressEvent(QKeyEvent *event) {
    switch (event->key()) {
    case Qt::Key_PageDown:
        return next();
    case Qt::Key_PageUp:
        return previous();
    case Qt::Key_Home:
        return first();
    case Qt::Key_End:
        return last();
    case Qt::Key_Plus:
        return zoomIn();
    case Qt::Key_Minus:
        return zoomOut();
    case Qt::Key_Escape:
        close();
        return;
    case Qt::Key_Down:
    case Qt::Key_Up: {
        QScrollBar *bar = scroll_->verticalScrollBar();
        bar->setValue(bar->value() + (event->key() == Qt::Key_Down ? 40 : -40));
        return;
    }
    default:
        QWidget::keyPressEvent(event);
    }
}

void Preview::closeEvent(QCloseEvent *event) {
    event->setAccepted(!busy_);
}

} // namespace reports
