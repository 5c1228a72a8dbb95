// The table of a file's fonts: [0] holds the highest number, [n] the name of font n.
#include "platform/toolbox/fonts.h"
#include "platform/profile/profile.h"
#include "platform/resources/resources.h"
#include "runtime/documents/document.h"
#include "runtime/documents/storedrecords.h"

#include <algorithm>
#include <map>

namespace documents {
namespace {

using namespace resources;

// A mark of the character set may stand behind the name.
Text plainName(Text stored) {
    if (!stored.empty() && uint8_t(stored.back()) < 5) stored.pop_back();
    return stored;
}

// The font, or the similar one that the settings name, which may be replaced itself once more.
int16_t installedFont(QString name) {
    for (int step = 0; step < 3 && !name.isEmpty(); ++step) {
        const int16_t number = fontNumber(name);
        if (isFontInstalled(number)) return number;
        name = Profile::varelo().text(toQString(GetString(2072)), name, QString());
    }
    return fontNumber(toQString(GetIndString(701, 1)));
}

// One that the machine lacks keeps its name, so that texts in it are stored as they were.
int16_t fontHere(const QString &name) {
    const int16_t installed = installedFont(name);
    if (name.isEmpty()) return installed;
    substituteFont(fontNumber(name), installed);
    return fontNumber(name);
}

class Fonts : public Observer {
public:
    explicit Fonts(Document &document) : m_document(document) {}

    const std::map<int16_t, Text> &names() {
        if (!m_read) read();
        return m_names;
    }

    int16_t numberOf(std::string_view name) {
        const auto found =
            std::ranges::find_if(names(), [&](const auto &font) { return EqualString(font.second, name); });
        return found == m_names.end() ? int16_t(0) : found->first;
    }

    int16_t add(std::string_view name) {
        const int highest = names().empty() ? 0 : m_names.rbegin()->first;
        if (name.empty() || highest == INT16_MAX || m_document.readOnly() || !Action::current()) return 0;
        const int16_t number = int16_t(highest + 1);
        FileSlot file = m_document.write();
        if (!DBPut(file, at::Fonts + IdKey(uint16_t(number)), name)) return 0;
        DBPut(file, at::Fonts + IdKey(0), IdKey(uint16_t(number)));
        m_names.emplace(number, name);
        return number;
    }

    int16_t local(int16_t stored) {
        const auto name = names().find(stored);
        if (const auto known = m_local.find(stored); known != m_local.end()) return known->second;
        return m_local[stored] = fontHere(name == m_names.end() ? QString() : toQString(name->second));
    }

    void changed(const std::vector<Change> &changes) override {
        if (std::ranges::any_of(changes, [&](const Change &change) {
                return change.kind == Change::TakenBack && change.document == m_document.id();
            }))
            m_read = false;
    }

private:
    void read() {
        m_read = true;
        m_names.clear();
        m_local.clear();
        FileSlot fonts = m_document.read();
        if (!DBFindPtr(fonts, at::Fonts, fonts)) return;
        DBSeekFirst(fonts);
        uint16_t number = 0;
        Text name;
        while (DBNextIdKey(fonts, number))
            if (number > 0 && number <= INT16_MAX && DBGet(fonts, IdKey(number), name))
                m_names.emplace(number, plainName(name));
    }

    Document &m_document;
    bool m_read = false;
    std::map<int16_t, Text> m_names;
    std::map<int16_t, int16_t> m_local;
};

Fonts &fontsOf(const Document &document) {
    return const_cast<Document &>(document).state<Fonts>();
}

} // namespace

int16_t Document::localFont(int16_t stored) const {
    return fontsOf(*this).local(stored);
}

Text Document::fontNameOf(int16_t stored) const {
    const auto &names = fontsOf(*this).names();
    const auto found = names.find(stored);
    return found == names.end() ? Text() : found->second;
}

int16_t Document::storedFont(int16_t local) {
    return storedFontByName(toText(fontName(local)));
}

int16_t Document::storedFontByName(std::string_view name) {
    Fonts &fonts = fontsOf(*this);
    const int16_t number = fonts.numberOf(name);
    return number ? number : fonts.add(name);
}

} // namespace documents
