#include "runtime/shell/dialing.h"

#include "runtime/shell/preferences.h"

namespace shell {
namespace {

using dialogs::Dialog;
using services::dialSetting, services::initialDialSetting, services::storeDialSetting;
namespace DialSetting = services::DialSetting;

enum Item {
    UsesModem = 27,
    FirstText,
    LastText = 30,
    Port,
    Speed,
    Defaults,
    LocationChoice = 48,
    FirstEntry,
    Note = 57
};
constexpr int LocationNames = 708, Speeds = 10004, Ports = 10006; // lists
constexpr int TextLength = 40, EntryLength = 50, Entries = services::LocationPrefixes;
constexpr int UsualLocation = 1;

QString text(int list, int item) {
    return toQString(GetIndString(list, item));
}

std::vector<Dialog::Choice> choices(int list) {
    std::vector<Dialog::Choice> all;
    for (int item = 1; item <= CountIndStrings(list); ++item)
        all.emplace_back(GetIndString(list, item));
    return all;
}

// Ports go by their last digit.
int portChoice(const QString &port) {
    const int number = port.right(1).toInt();
    return number >= 1 && number <= CountIndStrings(Ports) ? number : 1;
}

// The first speed that is enough, else the highest.
int speedChoice(const QString &speed) {
    const int last = CountIndStrings(Speeds);
    int choice = 1;
    while (choice < last && text(Speeds, choice).toInt() < speed.toInt())
        ++choice;
    return choice;
}

int textSetting(int item) {
    return DialSetting::Setup + item - FirstText;
}

QString storedText(int item) {
    return dialSetting(textSetting(item)).left(TextLength);
}

} // namespace

DialingPages::DialingPages(Dialog &dialog) : m_dialog(dialog) {
    dialog.setChecked(UsesModem, !services::dialsWithDesktop());
    for (int item = FirstText; item <= LastText; ++item) {
        dialog.setMaxLength(item, TextLength);
        dialog.setText(item, toText(storedText(item)));
    }
    dialog.setChoices(Port, choices(Ports), portChoice(dialSetting(DialSetting::Port)));
    dialog.setChoices(Speed, choices(Speeds), speedChoice(dialSetting(DialSetting::Speed)));

    m_location = UsualLocation;
    const QString name = dialSetting(DialSetting::Location);
    for (int i = 0; i < Locations; ++i) {
        if (text(LocationNames, i + 1) == name) m_location = i;
        for (int part = 0; part < Parts; ++part)
            m_locations[i][part] = dialSetting(DialSetting::Locations + Parts * i + part);
    }
    dialog.setChoices(LocationChoice, choices(LocationNames), m_location + 1);
    for (int item = FirstEntry; item <= Note; ++item)
        dialog.setMaxLength(item, EntryLength);
    showLocation();
}

void DialingPages::showLocation() {
    const QString *parts = m_locations[m_location];
    for (int list = 0; list < 2; ++list) {
        const QStringList entries = parts[list].split('|');
        for (int i = 0; i < Entries; ++i)
            m_dialog.setText(FirstEntry + 2 * i + list, toText(entries.value(i)));
    }
    m_dialog.setText(Note, toText(parts[2]));
}

void DialingPages::takeLocation() {
    QString *parts = m_locations[m_location];
    for (int list = 0; list < 2; ++list) {
        QStringList entries;
        for (int i = 0; i < Entries; ++i)
            entries +=
                toQString(m_dialog.text(FirstEntry + 2 * i + list)).remove('|'); // it parts the entries
        parts[list] = entries.join('|');
    }
    parts[2] = toQString(m_dialog.text(Note));
}

void DialingPages::hit(int item) {
    if (item == Defaults) {
        for (int i = FirstText; i <= LastText; ++i)
            m_dialog.setText(i, toText(initialDialSetting(textSetting(i))));
        m_dialog.setChoice(Speed, speedChoice(initialDialSetting(DialSetting::Speed)));
        m_dialog.setChoice(Port, portChoice(initialDialSetting(DialSetting::Port)));
    }
    if (item < LocationChoice || item > Note) return;
    m_hasLocation = true;
    if (item != LocationChoice) return takeLocation();
    m_location = m_dialog.choice(LocationChoice) - 1;
    showLocation();
}

bool DialingPages::save() {
    bool written = true;
    if (const bool uses = m_dialog.checked(UsesModem); uses == services::dialsWithDesktop())
        written = storeDialSetting(DialSetting::UsesModem, uses ? "1" : "0");
    for (int item = FirstText; item <= LastText; ++item) {
        const QString typed = toQString(m_dialog.text(item));
        if (typed != storedText(item)) written &= storeDialSetting(textSetting(item), typed);
    }
    const int port = m_dialog.choice(Port), speed = m_dialog.choice(Speed);
    if (port != portChoice(dialSetting(DialSetting::Port)))
        written &= storeDialSetting(DialSetting::Port, text(Ports, port));
    if (speed != speedChoice(dialSetting(DialSetting::Speed)))
        written &= storeDialSetting(DialSetting::Speed, text(Speeds, speed));
    if (!m_hasLocation) return written;
    for (int i = 0; i < Locations; ++i)
        for (int part = 0; part < Parts; ++part) {
            const int setting = DialSetting::Locations + Parts * i + part;
            if (m_locations[i][part] != dialSetting(setting))
                written &= storeDialSetting(setting, m_locations[i][part]);
        }
    return storeDialSetting(DialSetting::Location, text(LocationNames, m_location + 1)) && written;
}

} // namespace shell
