#include "platform/toolbox/events.h"
#include "platform/toolbox/filedialogs.h"
#include "runtime/dialogs/items.h"
#include "runtime/dialogs/modal.h"

#include <QStyle>

namespace dialogs {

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

// ---- Files

namespace {

// "Soluzioni (*.TB3);;Tutti i file (*)"
std::vector<FileRequest::Type> typesOf(const std::string &filter) {
    std::vector<FileRequest::Type> types;
    for (const QString &each : QString::fromStdString(filter).split(";;", Qt::SkipEmptyParts)) {
        const qsizetype open = each.lastIndexOf('('), close = each.lastIndexOf(')');
        if (open > 0 && close > open)
            types.push_back({each.left(open).trimmed(), each.mid(open + 1, close - open - 1)});
    }
    return types;
}

std::string file(bool save, const Text &title, const std::string &proposed, const std::string &filter) {
    refuseInAction();
    FileRequest request;
    request.save = save;
    request.prompt = toQString(title);
    request.path = QString::fromStdString(proposed);
    request.types = typesOf(filter);
    return StdFile(request) ? request.path.toStdString() : std::string();
}

} // namespace

std::string People::openFile(const Text &title, const std::string &filter) {
    return file(false, title, {}, filter);
}

std::string People::saveFile(const Text &title, const std::string &proposed, const std::string &filter) {
    return file(true, title, proposed, filter);
}

} // namespace dialogs
