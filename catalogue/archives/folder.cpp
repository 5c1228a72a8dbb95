#include "catalogue/archives/dialogs.h"
#include "catalogue/archives/files.h"
#include "catalogue/core/util.h"

#include <QBoxLayout>
#include <QDir>
#include <QKeyEvent>
#include <QLabel>
#include <QListWidget>
#include <QPushButton>
#include <QStorageInfo>
#include <QStyle>

namespace catalogue {

namespace {

QString withSlash(const QString &path) {
    return path.endsWith('/') ? path : path + '/';
}

// Where a user keeps files: the personal folder, the disks and what was plugged in. The archives' own folder
// may be hidden, and nobody would find the way back to it.
QStringList places() {
    QStringList found = {"/", withSlash(QDir::homePath())};
    if (QDir(CartellaArchivi()).exists()) found.append(CartellaArchivi());
    for (const QStorageInfo &volume : QStorageInfo::mountedVolumes())
        if (volume.isReady() && !volume.isReadOnly() && volume.device().startsWith("/dev/") &&
            QFileInfo(volume.rootPath()).isDir())
            found.append(withSlash(volume.rootPath()));
    found.removeDuplicates();
    return found;
}

class frmSceltaDir : public forms::Dialog {
public:
    frmSceltaDir(const QString &start, QWidget *owner)
        : Dialog("frmSceltaDir", "Selezione directory", owner) {
        cboDrive = named(new QComboBox, "cboDrive");
        cboDrive->addItems(places());
        lstDir = named(new QListWidget, "lstDir");
        lstDir->setFixedSize(360, 260);
        lstDir->installEventFilter(this);
        lblDir = yellowLabel("lblDir");
        lblDir->setWordWrap(true);
        auto *column = new QVBoxLayout;
        column->addWidget(cboDrive);
        column->addWidget(lstDir);
        column->addWidget(lblDir);
        column->addLayout(confirmButtons(this));
        fixDialog(this, column);

        connect(cboDrive, &QComboBox::activated, this, [this] { showFolder(cboDrive->currentText()); });
        connect(lstDir, &QListWidget::itemDoubleClicked, this, &frmSceltaDir::enter);
        QDir folder(start);
        while (!folder.exists() && !folder.isRoot())
            folder.setPath(QFileInfo(folder.absolutePath()).path());
        showFolder(folder.absolutePath());
        lstDir->setFocus();
    }
    QString folder() const { return lblDir->text(); }

protected:
    // Enter opens the folder marked in the list; elsewhere it confirms.
    bool eventFilter(QObject *, QEvent *event) override {
        if (event->type() != QEvent::KeyPress) return false;
        const int key = static_cast<QKeyEvent *>(event)->key();
        if ((key != Qt::Key_Return && key != Qt::Key_Enter) || !lstDir->currentItem()) return false;
        enter();
        return true;
    }

private:
    void enter() { showFolder(QDir::cleanPath(folder() + lstDir->currentItem()->text())); }

    void showFolder(const QString &path) {
        lblDir->setText(withSlash(path));
        lstDir->clear();
        auto filter = QDir::Dirs | QDir::NoDot;
        if (path == "/") filter |= QDir::NoDotDot;
        for (const QString &name : QDir(path).entryList(filter, QDir::Name | QDir::IgnoreCase))
            lstDir->addItem(new QListWidgetItem(style()->standardIcon(QStyle::SP_DirIcon), name));
        lstDir->setCurrentRow(0);
        // The innermost place that the folder lies in.
        int place = 0;
        for (int i = 0; i < cboDrive->count(); ++i)
            if (folder().startsWith(cboDrive->itemText(i)) &&
                cboDrive->itemText(i).size() > cboDrive->itemText(place).size())
                place = i;
        cboDrive->setCurrentIndex(place);
    }

    QComboBox *cboDrive;
    QListWidget *lstDir;
    QLabel *lblDir;
};

} // namespace

QString ScegliDirectory(const QString &folder, QWidget *owner) {
    frmSceltaDir window(folder, owner);
    window.showModal();
    return window.result() == QDialog::Accepted ? window.folder() : folder;
}

} // namespace catalogue
