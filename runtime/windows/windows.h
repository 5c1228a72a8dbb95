// The program's frame and the window of each open file.
#pragma once

#include "runtime/fields/fields.h"

#include <QMainWindow>

namespace windows {
using namespace fields;

enum Mode : uint8_t { Browse = 0, Find = 1, Preview = 3 };

// One file on the screen: its records through its layouts, with status area, scroll bars and zoom.
class DocumentWindow : public FieldHost {
public:
    virtual Document &document() = 0;

    virtual Mode mode() = 0;
    virtual bool setMode(Mode mode) = 0; // false: the edit refused to be left

    virtual bool goToLayout(const Bytes &key) = 0;
    virtual bool isList() = 0; // one row for each record
    virtual void showAsList(bool list) = 0;

    // In browse mode the records, in find mode the requests.
    virtual bool goToRecord(int number) = 0; // the nearest one there is. False: the edit refused, or there is none
    virtual void recordsChanged() = 0;       // another list or order: stays on its record where that is still there

    virtual int zoom() = 0; // percent
    virtual void setZoom(int percent) = 0;
    virtual void showStatusArea(bool show) = 0;
    virtual void showRuler(bool show) = 0;

    virtual void updateNow() = 0;
};

DocumentWindow *windowOf(Document &document); // made when there is none; it belongs to the frame
DocumentWindow *frontWindow();                // null when no file is shown
QMainWindow &frame();

} // namespace windows
