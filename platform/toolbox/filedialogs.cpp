#include "platform/toolbox/filedialogs.h"

#include <QApplication>
#include <QCheckBox>
#include <QComboBox>
#include <QFileDialog>
#include <QFileSystemModel>
#include <QGridLayout>
#include <QHeaderView>
#include <QLabel>
#include <QLineEdit>
#include <QPointer>
#include <QPushButton>
#include <QRegularExpression>
#include <QTreeView>
#include <algorithm>
#include <functional>
#include <map>

namespace toolbox {

static int dialogsUp = 0;

bool IsStdFileUp() {
    return dialogsUp > 0;
}

namespace {

class Dialog : public QFileDialog {
public:
    explicit Dialog(const FileRequest &request) : QFileDialog(QApplication::activeWindow(), request.prompt) {
        setObjectName("StdFile");
        setOption(DontUseNativeDialog);
        setAcceptMode(request.save ? AcceptSave : AcceptOpen);
        setFileMode(request.save ? AnyFile : ExistingFile);
        setLabelText(LookIn, "Cerca in:");
        setLabelText(FileName, "Nome file:");
        setLabelText(FileType, "Tipo file:");
        setLabelText(Accept, request.save ? "Salva" : "Apri");
        setLabelText(Reject, "Annulla");
        for (const FileRequest::Type &type : request.types) {
            filters << type.description + " (" + type.patterns + ")";
            patterns << type.patterns.split(' ');
        }
        setNameFilters(filters);
        if (request.type < filters.size()) selectNameFilter(filters[request.type]);
        const auto completeNames = [this,
                                    types = request.types] { // before the dialog looks for an existing file
            const qsizetype type = filters.indexOf(selectedNameFilter());
            if (type >= 0) setDefaultSuffix(firstSuffix(types[size_t(type)].patterns));
        };
        if (request.save) {
            completeNames();
            connect(this, &QFileDialog::filterSelected, this, completeNames);
        }
        const QFileInfo file(request.path);
        if (request.path.contains('/')) setDirectory(file.path());
        selectFile(file.fileName());
        prepareList();
        addExtras(request.extras);
        if (request.chooseElsewhere) addElsewhere(request);
    }

    void answer(FileRequest &request) {
        request.path = place.isEmpty() ? selectedFiles().value(0) : place;
        request.type = int(std::max<qsizetype>(0, filters.indexOf(selectedNameFilter())));
        for (size_t i = 0; i < request.extras.size(); ++i)
            request.extras[i].value = values[i]();
    }

protected:
    // While the rest of a path is proposed, the list may keep a file whose name was only the beginning of
    // what is typed: that one would be replaced.
    void accept() override {
        if (acceptMode() == AcceptSave) completeName();
        if (acceptMode() == AcceptSave && QFileInfo(selectedFiles().value(0)).isFile())
            findChild<QTreeView *>("treeView")->selectionModel()->clearSelection();
        QFileDialog::accept();
    }

private:
    QStringList filters, patterns;
    QString place; // that no folder has
    std::vector<std::function<int()>> values;

    // What follows the last point may belong to a date, or to a name: "Rossi S.r.l". Where there are several
    // types, files for other programs may have endings of their own.
    void completeName() {
        static const QRegularExpression own("^[A-Za-z][A-Za-z0-9]{2,3}$");
        const QFileInfo typed(directory(), typedName());
        const bool isComplete = QDir::match(patterns, typed.fileName()) ||
                                (filters.size() > 1 && own.match(typed.suffix()).hasMatch());
        if (defaultSuffix().isEmpty() || !typed.fileName().contains('.') || isComplete || typed.isDir())
            return;
        const QString point = typed.suffix().isEmpty() ? "" : ".";
        findChild<QLineEdit *>("fileNameEdit")->setText(typedName() + point + defaultSuffix());
    }

    static QString firstSuffix(const QString &patterns) { // ".txt" of "*.txt *.tab"
        const QString first = patterns.section(' ', 0, 0).mid(1);
        return first.contains('*') ? QString() : first;
    }

    void prepareList() {
        if (auto *files = findChild<QFileSystemModel *>())
            files->setNameFilterDisables(false);               // others are hidden
        if (auto *list = findChild<QTreeView *>("treeView")) { // names get what sizes and dates leave
            list->header()->setSectionResizeMode(QHeaderView::ResizeToContents);
            list->header()->setStretchLastSection(false);
            list->header()->setSectionResizeMode(0, QHeaderView::Stretch);
            list->setColumnHidden(2, true); // the type, which the name tells
        }
    }

    QString typedName() const { return findChild<QLineEdit *>("fileNameEdit")->text(); }

    void addElsewhere(const FileRequest &request) {
        auto *button = new QPushButton(request.elsewhere);
        button->setObjectName("item1034");
        auto *grid = qobject_cast<QGridLayout *>(layout());
        grid->addWidget(button, grid->rowCount(), 1, Qt::AlignLeft);
        connect(button, &QPushButton::clicked, this, [this, choose = request.chooseElsewhere] {
            place = choose();
            if (!place.isEmpty()) QDialog::accept(); // there is no such file for the list to look for
        });
    }

    void addExtras(const std::vector<FileRequest::Extra> &extras) {
        auto *grid = qobject_cast<QGridLayout *>(layout());
        for (const FileRequest::Extra &extra : extras) {
            const int row = grid->rowCount();
            const QString name = QString("item%1").arg(extra.number);
            if (extra.choices.empty()) {
                auto *box = new QCheckBox(extra.label);
                box->setObjectName(name);
                box->setChecked(extra.value);
                grid->addWidget(box, row, 1);
                values.push_back([box] { return int(box->isChecked()); });
                continue;
            }
            auto *list = new QComboBox;
            list->setObjectName(name);
            for (const QString &choice : extra.choices)
                list->addItem(choice);
            list->setCurrentIndex(extra.value);
            if (!extra.names.empty())
                connect(list, &QComboBox::currentIndexChanged, this, [this, names = extra.names](int choice) {
                    const bool proposed = std::ranges::count(names, typedName()) > 0;
                    if (proposed) selectFile(names[size_t(choice)]);
                });
            grid->addWidget(new QLabel(extra.label), row, 0);
            grid->addWidget(list, row, 1);
            values.push_back([list] { return list->currentIndex(); });
        }
    }
};

} // namespace

bool StdFile(FileRequest &request) {
    static std::map<QString, QString> folders; // by prompt
    const QPointer<QWidget> behind = QApplication::activeWindow();
    bool chosen = false;
    {
        Dialog dialog(request);
        QString &last = folders[request.prompt];
        if (request.followsLast && QFileInfo(last).isDir()) dialog.setDirectory(last);
        ++dialogsUp;
        chosen = dialog.exec() == QDialog::Accepted;
        --dialogsUp;
        if (chosen) {
            dialog.answer(request);
            last = QFileInfo(request.path).path();
        }
    }
    if (behind)
        behind->activateWindow(); // behind a question of the dialog's own it would not get the keys back
    return chosen;
}

} // namespace toolbox
