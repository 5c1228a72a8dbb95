#include "catalogue/main/recordlist.h"

#include "catalogue/core/repos.h"
#include "catalogue/core/tables.h"
#include "catalogue/pictures/pictures.h"

#include <QButtonGroup>
#include <QToolButton>
#include <QVBoxLayout>

namespace catalogue {

RecordList::RecordList(QWidget *parent) : QWidget(parent) {
    setObjectName("frmGrid");
    dbCurr_.setObjectName("dbCurr");

    tabSelez_ = new QWidget(this);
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

    const int left = tabSelez_->sizeHint().width();
    panGrd_ = new QWidget(this);
    panGrd_->setObjectName("panGrd");
    grd_ = new forms::Grid(panGrd_);
    grd_->setObjectName("grd");
    resize(forms::pixels(3495), forms::pixels(4590));
    tabSelez_->setGeometry(0, 0, left, height());
    panGrd_->setGeometry(left, 0, width() - left, height());
    grd_->setGeometry(0, 0, panGrd_->width(), panGrd_->height());
    grd_->setDataSource(&dbCurr_);

    RegistraControllo(this, panGrd_, 2, 2);
    RegistraControllo(this, grd_, 2, 2);
    MemorizzaPosizioni(this, true);
}

int RecordList::selected() const {
    return tabs_->checkedId();
}

void RecordList::select(int collection) {
    if (auto *button = tabs_->button(collection)) button->setChecked(true);
}

void RecordList::resizeEvent(QResizeEvent *) {
    PosChange(this);
}

} // namespace catalogue
