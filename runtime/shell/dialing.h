// The pages of the program's preferences that tell how a modem dials.
#pragma once

#include "runtime/services/dialsettings.h"
#include "runtime/services/services.h"

namespace shell {

class DialingPages {
public:
    explicit DialingPages(dialogs::Dialog &dialog); // shows what is stored
    void hit(int item);                             // any item of the dialog
    bool save();                                    // only what was changed; false: it could not be written

private:
    static constexpr int Locations = services::DialLocations,
                         Parts =
                             services::LocationParts; // a location's beginnings, their replacements, a note

    void showLocation();
    void takeLocation();

    dialogs::Dialog &m_dialog;
    QString m_locations[Locations][Parts]; // as stored
    int m_location = 0;
    bool m_hasLocation = false; // the user chose or filled in one
};

} // namespace shell
