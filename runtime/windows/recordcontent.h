// What forms and lists have in common: clicks and keys go to fields, buttons and portals.
#pragma once

#include "runtime/windows/contents.h"

namespace windows {

class RecordContent : public ContentHandler {
public:
    using ContentHandler::ContentHandler;

    void press(const MousePress &press) override;
    bool key(const KeyPress &key) override;
    bool wheel(int distance) override;
    void arrived() override { m_firstRows.clear(); }
    DrawSettings drawing() const override { return settings(); }
    void showRow(int portal, int row) override;

protected:
    struct Located {
        Hit hit;
        int number = 0; // of the record
        int part = -1;
    };
    virtual Located locate(Point16 point) = 0;
    virtual bool recordKey(const KeyPress &key) = 0; // while nothing is edited

    DrawSettings settings() const; // of the layout's corner, scrolled
    void drawEmpty(Canvas &canvas);

private:
    bool leave(Leave how = Leave::Record); // what is edited in this window
    void showContextMenu(const MousePress &press);
    void pressInPortal(const Hit &hit);

    std::map<int, int> m_firstRows; // of scrolled portals
};

std::unique_ptr<ContentHandler> makeForm(DocumentWindow &window);
std::unique_ptr<ContentHandler> makeList(DocumentWindow &window);

} // namespace windows
