#include "catalogue/main/recordlist.h"

#include "catalogue/core/tables.h"
#include "catalogue/pictures/pictures.h"

#include <QButtonGroup>
#include <QScrollArea>
#include <QScrollBar>
#include <QToolButton>
#include <QVBoxLayout>

namespace catalogue {

RecordList::RecordList() {
    setObjectName("frmGrid");
    dbCurr_.setObjectName("dbCurr");

    tabSelez_ = new QWidget;
    tabSelez_->setObjectName("tabSelez");
    auto *column = new QVBoxLayout(tabSelez_);
    column->setContentsMargins(2, 4, 2, 4);
    column->setSpacing(3);
    tabs_ = new QButtonGroup(this);
    struct Tab {
        const char *caption, *icon;
        int collection;
    };
    for (const Tab &tab : {Tab{"Persone e contatti", "people", 7},
                           {"Libri", "books", 0},
                           {"Riviste", "magazines", 1},
                           {"Audio", "audio", 2},
                           {"Video", "video", 3},
                           {"Software", "software", 4},
                           {"Medicinali", "medicines", 5},
                           {"Oggetti vari", "objects", 6}}) {
        auto *button = new QToolButton(tabSelez_);
        button->setObjectName(QStringLiteral("tabSelez(%1)").arg(tab.collection));
        button->setIcon(picture(tab.icon));
        button->setIconSize({28, 28});
        button->setToolTip(tab.caption);
        button->setCheckable(true);
        button->setAutoRaise(true);
        tabs_->addButton(button, tab.collection);
        column->addWidget(button);
    }
    column->addStretch(1);
    connect(tabs_, &QButtonGroup::idClicked, this, &RecordList::collectionClicked);

    tabColumn_ = forms::scrollable(tabSelez_);
    tabColumn_->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    panGrd_ = new QWidget;
    panGrd_->setObjectName("panGrd");
    grd_ = new forms::Grid;
    grd_->setObjectName("grd");
    grd_->setDataSource(&dbCurr_);

    auto *panel = new QVBoxLayout(panGrd_);
    panel->setContentsMargins(0, 0, 0, 0);
    panel->addWidget(grd_);
    auto *row = new QHBoxLayout(this);
    row->setContentsMargins(0, 0, 0, 0);
    row->setSpacing(0);
    row->addWidget(tabColumn_);
    row->addWidget(panGrd_, 1);
    setMinimumWidth(forms::pixels(3000));
}

int RecordList::selected() const {
    return tabs_->checkedId();
}

void RecordList::select(int collection) {
    if (auto *button = tabs_->button(collection)) {
        button->setChecked(true);
        tabColumn_->ensureWidgetVisible(button);
    }
}

// A low window leaves room for the scroll bar beside the tabs.
void RecordList::resizeEvent(QResizeEvent *) {
    const QSize tabs = tabSelez_->sizeHint();
    const int bar = tabs.height() > height() ? tabColumn_->verticalScrollBar()->sizeHint().width() : 0;
    tabColumn_->setFixedWidth(tabs.width() + bar);
}

} // namespace catalogue
