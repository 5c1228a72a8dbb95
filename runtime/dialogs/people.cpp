#include "platform/toolbox/events.h"
#include "platform/toolbox/filedialogs.h"
#include "runtime/dialogs/items.h"
#include "runtime/dialogs/modal.h"
#include "runtime/documents/references.h"

#include <QStyle>

namespace dialogs {

Document *(*documentInFront)() = nullptr;

std::optional<Text> People::ask(int number, const Text &proposed, const std::vector<Text> &texts) {
    Dialog dialog(number, texts);
    int edit = 0;
    if (dialog.widget())
        for (const auto &[item, each] : static_cast<Box *>(dialog.widget())->items)
            if (edit == 0 && (each.kind == DialogItem::Edit || each.kind == DialogItem::Password))
                edit = item;
    if (edit == 0) return {};
    dialog.setText(edit, proposed);
    for (;;) {
        const int hit = dialog.next();
        if (hit == 1) return dialog.text(edit);
        if (hit != edit) return {};
    }
}

bool People::file(FileRequest &request) {
    refuseInAction();
    // Beside the solution, unless the caller knows better.
    const Document *beside = documentInFront ? documentInFront() : nullptr;
    if (!beside && !openDocuments().empty()) beside = openDocuments().front();
    if (!request.path.contains('/') && beside)
        request.path = QString::fromStdString(folderForFiles(*beside)) + '/' + request.path;
    return StdFile(request);
}

} // namespace dialogs
