// What forms and lists have in common: clicks and keys go to fields, buttons and portals.
#pragma once

#include "runtime/windows/contents.h"

#include <QRubberBand>
#include <map>
#include <memory>

namespace windows {

class RecordContent : public ContentHandler {
public:
    using ContentHandler::ContentHandler;
    ~RecordContent() override { endDrag(); }

    void press(const MousePress &press) override;
    Met metAt(Point16 point) override;
    Clicked clickedAt(Point16 point) override;
    bool key(const KeyPress &key) override;
    bool wheel(int distance) override;
    void arrived() override { m_firstRows.clear(); }
    DrawSettings drawing() const override { return settings(); }
    void showRow(int portal, int row) override;
    bool drag(const Parts &parts, Point16 at) override;
    void endDrag() final;
    bool drop(const Parts &parts, Point16 at, int modifiers) override;

protected:
    struct Located {
        Hit hit;
        int number = 0;       // of the record
        bool isInRow = false; // of a list
    };
    virtual Located locate(Point16 point) = 0;
    virtual bool recordKey(const KeyPress &key) = 0; // while nothing is edited

    bool leave(Leave how = Leave::Record); // what is edited in this window
    DrawSettings settings() const;         // of the layout's corner, scrolled
    void drawEmpty(Canvas &canvas, int top = 0);
    void settleRows(); // before drawing: where rows have gone, others come down to their place

private:
    RecordCursor recordOf(const Located &found) const;
    bool comeTo(Located &found); // its record; false: what was hit is not to be used
    void tellWhenEmpty();
    void tellWhenReadElsewhere(int portal, int row);
    void showContextMenu(const MousePress &press);
    bool openContextMenu(); // by a key
    bool takesDrop(const Located &found, const Parts &parts);
    void pressInPortal(const Hit &hit); // its scroll bar
    bool leaveToScroll(int portal);     // as far as the field in edit cannot go along
    int firstRow(int portal) const;
    int lastFirstRow(int portal) const;      // when it is scrolled to its end
    int scrollPortal(int portal, int first); // as far as it goes

    std::map<std::pair<Bytes, int>, int> m_firstRows; // of scrolled portals, by their record
    std::unique_ptr<QRubberBand> m_target;            // around the field that a drag is over
};

std::unique_ptr<ContentHandler> makeForm(DocumentWindow &window);
std::unique_ptr<ContentHandler> makeList(DocumentWindow &window);

} // namespace windows
