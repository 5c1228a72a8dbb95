#include "runtime/shell/lostfiles.h"

#include "platform/engine/overwritten.h"
#include "platform/resources/resources.h"
#include "runtime/dialogs/names.h"
#include "runtime/upkeep/copies.h"
#include "runtime/windows/unseen.h"
#include "runtime/windows/windows.h"

#include <QFileInfo>

#include <sys/stat.h>

#include <chrono>

namespace shell {
using namespace windows;
namespace {

constexpr int Lost = 6929, Save = 1, Prompt = 6930;
constexpr int CopyTexts = 17, CopySuffix = 6;

// Which file lay at the document's path when it was opened, or when its loss was told.
struct Place {
    explicit Place(const Document &document) {
        found(document);
        told = false; // it may be gone before the first look
    }
    bool found(const Document &document) { // false when it is another one than before, or none
        struct stat info = {};
        const bool there = stat(document.path().c_str(), &info) == 0 || errno != ENOENT;
        const bool same = there &&
                          (info.st_ino == 0 || node == 0 || (info.st_dev == device && info.st_ino == node)) &&
                          !engine::isOverwritten(document.read().cursor);
        device = info.st_dev;
        node = info.st_ino;
        return same || std::exchange(told, !same);
    }
    dev_t device = 0;
    ino_t node = 0;
    bool told = false;
};

// Another program may have put its own file there.
std::string freePlace(const Document &document) {
    const std::string path = document.path();
    return QFileInfo::exists(QString::fromStdString(path))
               ? dialogs::uniqueFile(path, GetIndString(CopyTexts, CopySuffix))
               : path;
}

// False: the person has not chosen a place.
bool saveLost(Document &document, const OpenSaved &open) {
    const int id = document.id();
    for (;;) {
        const std::string path = questions().saveFile(resources::GetString(Prompt), freePlace(document),
                                                      resources::GetString(5171));
        if (documentById(id) != &document) return true;
        if (path.empty()) return false;
        ActiveEdit::end(); // what is being typed comes along
        // Record by record: at its path is another file, or none.
        if (const Failure failure = upkeep::saveCopy(document, path, upkeep::CopyKind::Compacted)) {
            questions().report(failure);
            continue;
        }
        closeDocument(document, true);
        open(path);
        return true;
    }
}

// The first one that was not told yet: others may have been closed meanwhile. False: there is none.
bool tellLost(const OpenSaved &open) {
    const std::vector<Document *> all = openDocuments();
    for (Document *document : all) {
        if (document->readOnly() || isOnHost(*document) || document->state<Place>().found(*document))
            continue;
        // Whoever has closed it may put another one there.
        if (closeUnseen(document->path(), true)) return true;
        const int id = document->id();
        do { // whoever has not chosen a place is asked again; a logout answers for nobody
            if (questions().choose(Lost, {document->title()}) != Save) break;
        } while (!saveLost(*document, open) && !dialogs::nobodyThere && documentById(id));
        return true;
    }
    return false;
}

} // namespace

void watchFiles(const OpenSaved &open) {
    using Clock = std::chrono::steady_clock;
    static Clock::time_point last;
    if (Clock::now() - last < std::chrono::seconds(1) || dialogs::isTyping()) return;
    last = Clock::now();
    tellLost(open);
}

void tellLostFiles(const OpenSaved &open) {
    while (tellLost(open)) {
    }
}

} // namespace shell
