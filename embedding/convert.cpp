// Turning an object into one of another kind, or into an icon and back.
#include "embedding/object.h"
#include "embedding/texts.h"

#include <QCheckBox>
#include <QDialog>
#include <QDialogButtonBox>
#include <QLabel>
#include <QListWidget>
#include <QPushButton>
#include <QVBoxLayout>

using namespace embedding;

namespace {

class ConvertDialog : public QDialog {
public:
    ConvertDialog(TbOleObject &object, const TbOleConvertRequest &request)
        : QDialog(request.owner ? request.owner : object.window()) {
        setObjectName("convert");
        setWindowTitle(request.caption ? QString::fromUtf8(request.caption) : textOf(Texts::ConvertTitle));
        const ServerRow *now = serverRow(object.type());
        auto *rows = new QVBoxLayout(this);
        auto *kind = new QLabel(textOf(Texts::ConvertKind).arg(object.kind()));
        kind->setTextFormat(Qt::PlainText);
        rows->addWidget(kind);
        auto *label = new QLabel(textOf(Texts::ConvertTo));
        label->setBuddy(m_kinds);
        rows->addWidget(label);
        rows->addWidget(m_kinds);
        rows->addWidget(m_icon);
        auto *buttons = new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel);
        buttons->button(QDialogButtonBox::Cancel)->setText(textOf(Texts::Cancel));
        rows->addWidget(buttons);
        if (!now) add(nullptr, object.kind());
        const bool hasFile = !object.server->file().name.isEmpty();
        for (const ServerRow &row : serverRows()) {
            // Only a file elsewhere can be linked to.
            if (row.type == LinkType && &row != now) continue;
            add(&row, row.name);
            if (&row == now || (!now && hasFile && row.type == PackageType))
                m_kinds->setCurrentRow(m_kinds->count() - 1);
        }
        m_kinds->setMaximumHeight(100);
        m_icon->setObjectName("icon");
        m_icon->setChecked(object.aspect == TbOleIcon);
        connect(buttons, &QDialogButtonBox::accepted, this, &QDialog::accept);
        connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);
    }

    // Null: stays of a kind that nobody here reads.
    const ServerRow *kind() const { return m_rows[size_t(std::max(0, m_kinds->currentRow()))]; }
    int32_t aspect() const { return m_icon->isChecked() ? TbOleIcon : TbOleContent; }

private:
    void add(const ServerRow *row, const QString &name) {
        m_kinds->addItem(name);
        m_rows.push_back(row);
    }

    QListWidget *m_kinds = new QListWidget;
    QCheckBox *m_icon = new QCheckBox(textOf(Texts::AsIcon));
    std::vector<const ServerRow *> m_rows;
};

// The object stays as it is when the other kind cannot hold what is in it.
bool convert(TbOleObject &object, const ServerRow &to) {
    const FileContent file = object.server->file();
    std::unique_ptr<Server> converted = to.make(object);
    if (file.name.isEmpty() || !converted->take(file)) return false;
    object.server = std::move(converted);
    object.saveIfDirty();
    object.refreshExtent(true);
    object.extentPending = false;
    return true;
}

} // namespace

int32_t TbOleConvertObjDlg(TbOleObject *object, const TbOleConvertRequest *request, int32_t run) {
    if (!object || !object->server || !request) return 0;
    object->endEditing();
    ConvertDialog dialog(*object, *request);
    if (dialog.exec() != QDialog::Accepted) return 0;
    const ServerRow *to = dialog.kind();
    const bool other = to && !(to->type == object->type()), otherAspect = dialog.aspect() != object->aspect;
    if (other && !convert(*object, *to)) {
        offer(object->window(), textOf(Texts::CannotConvert).arg(to->name));
        return 0;
    }
    if (otherAspect) {
        TbOleSetDrawAspect(object, dialog.aspect(), 1);
        object->tell(TbOleMsgAspectChanged);
    }
    if (other || otherAspect) {
        object->tellChanged(1);
        object->tell(TbOleMsgRefreshAfterConvert, 1);
    }
    if (run && to) TbOleDoVerb(object, TbOlePrimary, nullptr, nullptr, 1, 0);
    return 1;
}
