// The record list: the tabs of the collections and the grid of the current one.
#pragma once

#include "catalogue/core/session.h"

class QButtonGroup;
class QScrollArea;

namespace catalogue {

class RecordList : public QWidget {
    Q_OBJECT
public:
    RecordList();

    forms::DataControl *dbCurr() { return &dbCurr_; }
    forms::Grid *grd() { return grd_; }
    QWidget *panGrd() { return panGrd_; }
    QWidget *tabSelez() { return tabSelez_; }

    int selected() const;        // collection of the selected tab
    void select(int collection); // moves the mark without a click

signals:
    void collectionClicked(int collection);

protected:
    void resizeEvent(QResizeEvent *event) override;

private:
    forms::DataControl dbCurr_;
    forms::Grid *grd_;
    QWidget *panGrd_, *tabSelez_;
    QScrollArea *tabColumn_;
    QButtonGroup *tabs_;
};

} // namespace catalogue
