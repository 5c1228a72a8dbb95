// Which object to insert: a new one, a copy of a file, or a link to it.
#include "embedding/application.h"
#include "embedding/texts.h"

#include <QCheckBox>
#include <QDialog>
#include <QDialogButtonBox>
#include <QFileDialog>
#include <QFileInfo>
#include <QGridLayout>
#include <QLineEdit>
#include <QListWidget>
#include <QPushButton>
#include <QRadioButton>

using namespace embedding;

namespace {

class InsertDialog : public QDialog {
public:
    explicit InsertDialog(const TbOleInsertRequest &request) : QDialog(request.owner) {
        setObjectName("insertObject");
        setWindowTitle(request.caption ? QString::fromUtf8(request.caption) : textOf(Texts::InsertTitle));
        auto *grid = new QGridLayout(this);
        grid->addWidget(m_new, 0, 0, Qt::AlignTop);
        grid->addWidget(m_kinds, 0, 1, 1, 2);
        grid->addWidget(m_file, 1, 0);
        grid->addWidget(m_path, 1, 1);
        auto *browse = new QPushButton(textOf(Texts::Browse));
        grid->addWidget(browse, 1, 2);
        grid->addWidget(m_link, 2, 1, 1, 2);
        grid->addWidget(m_icon, 3, 1, 1, 2);
        auto *buttons = new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel);
        buttons->button(QDialogButtonBox::Cancel)->setText(textOf(Texts::Cancel));
        grid->addWidget(buttons, 4, 0, 1, 3);
        m_ok = buttons->button(QDialogButtonBox::Ok);

        for (const ServerRow &row : serverRows()) {
            if (!row.isNew) continue;
            m_kinds->addItem(row.name);
            m_rows.push_back(&row);
        }
        m_kinds->setCurrentRow(0);
        m_kinds->setMaximumHeight(100);
        m_path->setMinimumWidth(320);
        m_path->setText(QString::fromUtf8(request.file));
        (request.flags & (TbOleInsertFile | TbOleInsertLink) ? m_file : m_new)->setChecked(true);
        m_link->setChecked(request.flags & TbOleInsertLink);
        m_icon->setChecked(request.flags & TbOleInsertAsIcon);
        m_new->setObjectName("new");
        m_file->setObjectName("file");
        m_path->setObjectName("path");
        m_link->setObjectName("link");
        m_icon->setObjectName("icon");

        connect(browse, &QPushButton::clicked, this, &InsertDialog::browse);
        connect(m_path, &QLineEdit::textEdited, m_file, [this] { m_file->setChecked(true); });
        connect(m_path, &QLineEdit::textChanged, this, &InsertDialog::adjust);
        connect(m_file, &QRadioButton::toggled, this, &InsertDialog::adjust);
        connect(m_kinds, &QListWidget::itemDoubleClicked, this, &QDialog::accept);
        connect(buttons, &QDialogButtonBox::accepted, this, &QDialog::accept);
        connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);
        adjust();
    }

    void accept() override {
        if (m_file->isChecked() && !QFileInfo(m_path->text()).isFile()) {
            offer(this, textOf(Texts::NoSuchFile).arg(m_path->text()));
            return m_path->setFocus();
        }
        QDialog::accept();
    }

    bool take(TbOleInsertRequest &request) const {
        const QByteArray path = QFileInfo(m_path->text()).absoluteFilePath().toUtf8();
        if (m_new->isChecked()) {
            request.flags = TbOleInsertNew;
            request.type = m_rows[size_t(m_kinds->currentRow())]->type;
        } else {
            if (path.size() >= qsizetype(sizeof request.file)) return false;
            request.flags = m_link->isChecked() ? TbOleInsertLink : TbOleInsertFile;
            qstrcpy(request.file, path.constData());
        }
        if (m_icon->isChecked()) request.flags |= TbOleInsertAsIcon;
        return true;
    }

private:
    void browse() {
        const QString path = QFileDialog::getOpenFileName(this, textOf(Texts::InsertTitle), m_path->text());
        if (path.isEmpty()) return;
        m_file->setChecked(true);
        m_path->setText(path);
    }
    void adjust() {
        const bool file = m_file->isChecked();
        m_kinds->setEnabled(!file);
        m_link->setEnabled(file);
        m_ok->setEnabled(!file || !m_path->text().isEmpty());
    }

    QRadioButton *m_new = new QRadioButton(textOf(Texts::InsertNew));
    QRadioButton *m_file = new QRadioButton(textOf(Texts::InsertFile));
    QListWidget *m_kinds = new QListWidget;
    QLineEdit *m_path = new QLineEdit;
    QCheckBox *m_link = new QCheckBox(textOf(Texts::InsertLink));
    QCheckBox *m_icon = new QCheckBox(textOf(Texts::AsIcon));
    QPushButton *m_ok;
    std::vector<const ServerRow *> m_rows;
};

} // namespace

int32_t TbOleInsertObjectDlg(void *, TbOleInsertRequest *request) {
    if (!request) return 0;
    InsertDialog dialog(*request);
    return dialog.exec() == QDialog::Accepted && dialog.take(*request);
}

int32_t TbOleInsertObjectDlgFree(TbOleInsertRequest *request) {
    return request != nullptr;
} // it owns nothing
