// The preview window: one page at a time, at any size. The rest of the report is laid out while the user
// looks.
#pragma once

#include "platform/reports/reports.h"

#include <QTimer>
#include <QWidget>

class QComboBox;
class QLabel;
class QProgressBar;
class QScrollArea;
class QToolButton;

namespace reports {

class Preview : public QWidget {
    Q_OBJECT
public:
    Preview(std::unique_ptr<Document> document, QWidget *owner);

    int page() const { return page_; }
    void showPage(int page); // from 0; the nearest there is

protected:
    void resizeEvent(QResizeEvent *event) override;
    void keyPressEvent(QKeyEvent *event) override;
    void closeEvent(QCloseEvent *event) override;

private:
    QToolButton *button(const char *name, const QString &text, const QString &tip, void (Preview::*action)());
    void layOutSome();
    void stop();
    void showState();
    void drawPage();
    void zoomBy(int steps);
    double scale() const; // screen pixels to a point
    void first() { showPage(0); }
    void previous() { showPage(page_ - 1); }
    void next() { showPage(page_ + 1); }
    void last() { showPage(document_->pages() - 1); }
    void zoomIn() { zoomBy(1); }
    void zoomOut() { zoomBy(-1); }
    void shut() { close(); }
    void print();
    void savePdf();

    std::unique_ptr<Document> document_;
    int page_ = 0;
    bool busy_ = false; // printing or saving
    QTimer rest_;
    QLabel *paper_, *lblPagina_;
    QScrollArea *scroll_;
    QComboBox *cboZoom_;
    QProgressBar *progress_;
    QToolButton *cmdPrima_, *cmdIndietro_, *cmdAvanti_, *cmdUltima_, *cmdInterrompi_;
};

// Tells the user what went wrong.
void showError(const Error &error);
// Shows a progress dialog with a stop button while work runs.
bool withProgress(QWidget *owner, const QString &text, const std::function<bool(const Progress &)> &work);
// Asks for a printer and prints on it. False: cancelled or stopped.
bool printChoosing(Document &document, QWidget *owner);

} // namespace reports
