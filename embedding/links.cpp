// Links: their state, and the dialog in which people see and change them. The host walks through its links;
// the dialog keeps nothing beyond their handles.
#include "embedding/object.h"
#include "embedding/texts.h"

#include <QComboBox>
#include <QDialog>
#include <QDialogButtonBox>
#include <QFileDialog>
#include <QFileInfo>
#include <QHeaderView>
#include <QPushButton>
#include <QTreeWidget>
#include <QVBoxLayout>

using namespace embedding;

int32_t TbOleIsLink(TbOleObject *object) {
    return object && object->link();
}

int32_t TbOleLinkGetUpdateOptions(TbOleObject *object) {
    return TbOleIsLink(object) ? object->link()->way() : 0;
}

int32_t TbOleCanUpdateLink(TbOleObject *object) {
    return TbOleIsLink(object) && !object->unavailable;
}

int32_t TbOleLinkIsUpToDate(TbOleObject *object) {
    return TbOleIsLink(object) && object->link()->isUpToDate();
}

int32_t TbOleUpdateLink(TbOleObject *object) {
    if (!object || !object->server) return 0;
    if (!object->link() || object->link()->isUpToDate()) {
        object->setAvailable(true);
        return 1;
    }
    const bool updated = object->link()->update() == Error::None;
    object->setAvailable(updated);
    return updated;
}

namespace {

enum Column { Source, Way, State };

void changed(TbOleObject &object) {
    object.saveIfDirty();
    object.tell(TbOleMsgLinkChanged);
}

class LinksDialog : public QDialog {
public:
    explicit LinksDialog(TbOleDoc &document) : QDialog(document.window), m_document(document) {
        setObjectName("links");
        setWindowTitle(textOf(Texts::LinksTitle));
        m_list->setHeaderLabels(
            {textOf(Texts::LinkSource), textOf(Texts::LinkWay), textOf(Texts::LinkState)});
        m_list->setRootIsDecorated(false);
        m_list->header()->setStretchLastSection(false);
        m_list->header()->setSectionResizeMode(Source, QHeaderView::Stretch);
        m_way->setObjectName("way");
        m_way->addItems({textOf(Texts::Automatic), textOf(Texts::Manual)});

        auto *actions = new QHBoxLayout;
        actions->addWidget(m_way);
        addButton(actions, "update", Texts::UpdateNow, &LinksDialog::updateNow);
        addButton(actions, "open", Texts::OpenSource, &LinksDialog::openSource);
        m_change = addButton(actions, "change", Texts::ChangeSource, &LinksDialog::changeSource);
        m_break = addButton(actions, "break", Texts::BreakLink, &LinksDialog::breakLink);
        auto *close = new QPushButton(textOf(Texts::Close));
        actions->addStretch();
        actions->addWidget(close);
        auto *all = new QVBoxLayout(this);
        all->addWidget(m_list);
        all->addLayout(actions);
        resize(760, 320);

        connect(close, &QPushButton::clicked, this, &QDialog::accept);
        connect(m_list, &QTreeWidget::currentItemChanged, this, &LinksDialog::refresh);
        connect(m_way, &QComboBox::activated, this, &LinksDialog::changeWay);
        load();
        refresh();
    }

private:
    QPushButton *addButton(QLayout *row, const char *name, Texts text,
                           void (LinksDialog::*run)(TbOleObject &)) {
        auto *button = new QPushButton(textOf(text));
        button->setObjectName(name);
        button->setAutoDefault(false);
        row->addWidget(button);
        m_buttons.push_back(button);
        connect(button, &QPushButton::clicked, this, [this, run] {
            if (TbOleObject *object = current()) (this->*run)(*object);
            refresh();
        });
        return button;
    }

    // The host has them, and knows which one is selected.
    void load() {
        TbOleMessage next{};
        next.message = TbOleMsgNextLink;
        next.window = m_document.window;
        while (tellHost(next), next.object) {
            m_links.push_back(next.object);
            auto *item = new QTreeWidgetItem(m_list);
            if (next.object->tell(TbOleMsgIsLinkSelected)) m_list->setCurrentItem(item);
        }
        if (!m_list->currentItem()) m_list->setCurrentItem(m_list->topLevelItem(0));
    }

    TbOleObject *current() {
        const int row = m_list->indexOfTopLevelItem(m_list->currentItem());
        return row < 0 ? nullptr : m_links[size_t(row)];
    }

    void refresh() {
        for (size_t i = 0; i < m_links.size(); ++i) {
            TbOleObject &object = *m_links[i];
            QTreeWidgetItem &item = *m_list->topLevelItem(int(i));
            const bool isMissing = object.unavailable || !QFileInfo(object.link()->source()).isFile();
            item.setText(Source, object.link()->source());
            item.setText(Way, textOf(object.link()->way() == TbOleManual ? Texts::Manual : Texts::Automatic));
            item.setText(State, textOf(isMissing                     ? Texts::Unavailable
                                       : object.link()->isUpToDate() ? Texts::UpToDate
                                                                     : Texts::OutOfDate));
        }
        m_list->resizeColumnToContents(Way);
        m_list->resizeColumnToContents(State);
        TbOleObject *object = current();
        const bool mayChange = object && !object->tell(TbOleMsgIsLinkKept);
        for (QPushButton *button : m_buttons)
            button->setEnabled(button == m_change || button == m_break ? mayChange : bool(object));
        m_way->setEnabled(mayChange);
        if (object) m_way->setCurrentIndex(object->link()->way() == TbOleManual);
    }

    void changeWay(int way) {
        TbOleObject *object = current();
        if (!object) return;
        object->link()->setWay(way ? TbOleManual : TbOleAutomatic);
        changed(*object);
        refresh();
    }

    void updateNow(TbOleObject &object) {
        const Error error = object.link()->update();
        object.setAvailable(error == Error::None);
        if (error == Error::None) return changed(object);
        report(error, &object, false);
    }

    void openSource(TbOleObject &object) { TbOleDoVerb(&object, TbOleShow, nullptr, nullptr, 1, 0); }

    void changeSource(TbOleObject &object) {
        const QString path =
            QFileDialog::getOpenFileName(this, textOf(Texts::LinksTitle), object.link()->source());
        if (path.isEmpty()) return;
        object.link()->setSource(path);
        updateNow(object);
    }

    void breakLink(TbOleObject &object) {
        if (!confirm(this, textOf(Texts::BreakAsk), textOf(Texts::BreakLink).remove("..."))) return;
        if (!object.tell(TbOleMsgCancelLink)) return;
        m_links.erase(std::find(m_links.begin(), m_links.end(), &object));
        delete m_list->currentItem();
    }

    TbOleDoc &m_document;
    QTreeWidget *m_list = new QTreeWidget;
    QComboBox *m_way = new QComboBox;
    std::vector<QPushButton *> m_buttons;
    QPushButton *m_change, *m_break;
    std::vector<TbOleObject *> m_links;
};

} // namespace

int32_t TbOleEditLinksDlg(TbOleDoc *document) {
    if (!document) return 0;
    LinksDialog(*document).exec();
    return 1;
}
