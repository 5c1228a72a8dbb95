// Choosing in which form the clipboard's data is pasted.
#include "embedding/object.h"
#include "embedding/texts.h"
#include "embedding/transfer.h"

#include <QButtonGroup>
#include <QCheckBox>
#include <QDialog>
#include <QDialogButtonBox>
#include <QGridLayout>
#include <QLabel>
#include <QListWidget>
#include <QMimeData>
#include <QPushButton>
#include <QRadioButton>

using namespace embedding;

namespace {

constexpr int32_t MostFormats = 20;

struct PasteFormat {
    QByteArray format;
    QString name, result;
    bool asIcon, link;
};
std::vector<PasteFormat> formats;

class PasteDialog : public QDialog {
public:
    PasteDialog(QWidget *owner, const TbOlePasteRequest &request) : QDialog(owner) {
        setObjectName("pasteSpecial");
        setWindowTitle(textOf(Texts::PasteSpecialTitle));
        auto *grid = new QGridLayout(this);
        grid->addWidget(m_paste, 0, 0);
        grid->addWidget(m_link, 1, 0);
        grid->addWidget(m_list, 0, 1, 3, 1);
        grid->addWidget(m_icon, 3, 1);
        grid->addWidget(m_result, 4, 0, 1, 2);
        auto *buttons = new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel);
        buttons->button(QDialogButtonBox::Cancel)->setText(textOf(Texts::Cancel));
        m_ok = buttons->button(QDialogButtonBox::Ok);
        grid->addWidget(buttons, 5, 0, 1, 2);
        m_paste->setObjectName("paste");
        m_link->setObjectName("link");
        m_icon->setObjectName("icon");
        m_result->setWordWrap(true);
        m_result->setMinimumHeight(3 * fontMetrics().height());
        m_paste->setEnabled(!request.onlyLink && has(false));
        m_link->setEnabled(has(true));
        const bool link =
            m_link->isEnabled() && (!m_paste->isEnabled() || request.flags & TbOlePasteLinkChoice);
        (link ? m_link : m_paste)->setChecked(true);
        m_icon->setChecked(request.flags & TbOlePasteAsIcon);
        connect(m_link, &QRadioButton::toggled, this, &PasteDialog::load);
        connect(m_list, &QListWidget::currentRowChanged, this, &PasteDialog::adjust);
        connect(m_list, &QListWidget::itemDoubleClicked, this, &QDialog::accept);
        connect(buttons, &QDialogButtonBox::accepted, this, &QDialog::accept);
        connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);
        load();
    }

    const PasteFormat *chosen() const {
        const int row = m_list->currentRow();
        return row < 0 ? nullptr : m_rows[size_t(row)];
    }
    bool asIcon() const { return m_icon->isEnabled() && m_icon->isChecked(); }

private:
    static bool isOffered(const PasteFormat &format) { return TbOleQueryGetData(nullptr, format.format); }
    static bool has(bool link) {
        return std::any_of(formats.begin(), formats.end(),
                           [=](const PasteFormat &f) { return f.link == link && isOffered(f); });
    }

    void load() {
        m_list->clear();
        m_rows.clear();
        for (const PasteFormat &format : formats) {
            if (format.link != m_link->isChecked() || !isOffered(format)) continue;
            m_rows.push_back(&format);
            m_list->addItem(format.name);
        }
        m_list->setCurrentRow(0);
        adjust();
    }
    void adjust() {
        const PasteFormat *format = chosen();
        m_ok->setEnabled(format);
        m_icon->setEnabled(format && format->asIcon);
        m_result->setText(format ? format->result : QString());
    }

    QRadioButton *m_paste = new QRadioButton(textOf(Texts::Paste));
    QRadioButton *m_link = new QRadioButton(textOf(Texts::PasteLink));
    QListWidget *m_list = new QListWidget;
    QCheckBox *m_icon = new QCheckBox(textOf(Texts::AsIcon));
    QLabel *m_result = new QLabel;
    QPushButton *m_ok;
    std::vector<const PasteFormat *> m_rows;
};

} // namespace

int32_t TbOleSetupPasteFmts(const TbOlePasteEntry *entries, int32_t count) {
    formats.clear();
    for (int32_t i = 0; i < std::min(count, MostFormats); ++i) {
        const TbOlePasteEntry &e = entries[i];
        formats.push_back(
            {e.format, QString::fromUtf8(e.name), QString::fromUtf8(e.result), bool(e.asIcon), bool(e.link)});
    }
    for (size_t i = 0; i < formats.size(); ++i) {
        if (TbOleQueryGetData(nullptr, formats[i].format)) return int32_t(i);
    }
    return -1;
}

int32_t TbOlePasteSpecial(TbOleDoc *document, TbOlePasteRequest *request) {
    if (!document || !request || !clipboardData()) return 0;
    PasteDialog dialog(document->window, *request);
    const PasteFormat *chosen = dialog.exec() == QDialog::Accepted ? dialog.chosen() : nullptr;
    *request = {};
    if (!chosen) return 0;
    request->entry = int32_t(chosen - formats.data());
    request->format = chosen->format; // as long as the table stays
    request->link = chosen->link;
    request->asIcon = dialog.asIcon();
    request->flags =
        (chosen->link ? TbOlePasteLinkChoice : TbOlePasteChoice) | (request->asIcon ? TbOlePasteAsIcon : 0);
    return 1;
}

int32_t TbOlePasteSpecialDlgFree(TbOlePasteRequest *request) {
    return request != nullptr;
} // it owns nothing

int32_t TbOleGetUserType(const TbOleClass *type, char *name, int32_t size) {
    if (!name || size <= 0) return 0;
    *name = 0;
    QByteArray found;
    if (type) {
        if (const ServerRow *row = serverRow(*type)) found = row->name.toUtf8();
    } else {
        const auto best = std::find_if(formats.begin(), formats.end(), [](const PasteFormat &f) {
            return TbOleQueryGetData(nullptr, f.format);
        });
        if (best == formats.end()) return 0;
        found = best->name.toUtf8();
        if (best->format == TbOleEmbeddedObject) {
            // The kind's name follows its class, aspect and size.
            const QByteArray descriptor = clipboardData()->data(TbOleObjectDescriptor);
            if (descriptor.size() > 28) found = descriptor.mid(28, descriptor.indexOf('\0', 28) - 28);
        }
    }
    qstrncpy(name, found, size_t(size));
    return !found.isEmpty();
}
