#include "runtime/dialogs/names.h"

#include "runtime/dialogs/dialogs.h"

#include <QFileInfo>
#include <algorithm>

namespace dialogs {
namespace {

constexpr int ShorterDialog = 5041, Name = 2;
constexpr int Words = 11, CopyWord = 6;
constexpr int LongestFileName = 255 - 8; // bytes, on every disk in use; solutions need "-journal" beside them

// "Vini copia 7" -> "Vini copia 8", "Vini" -> "Vini copia"
Text nextName(const Text &name) {
    const Text word = GetIndString(Words, CopyWord);
    const size_t at = UpperString(name).rfind(UpperString(word));
    if (at == Text::npos || (at > 0 && name[at - 1] != ' ')) return name + ' ' + word;
    const size_t behind = at + word.size();
    const size_t digits = std::min(name.find_first_not_of(' ', behind), name.size());
    if (name.size() - digits > 9 ||
        !std::ranges::all_of(name.substr(digits), [](char c) { return c >= '0' && c <= '9'; }))
        return name + ' ' + word;
    const int number = digits < name.size() ? std::stoi(name.substr(digits)) : 0;
    return name.substr(0, behind) + (digits == behind && number > 0 ? "" : " ") + std::to_string(number + 1);
}

Text askShorter(const Text &name, size_t longest) {
    Dialog dialog(ShorterDialog);
    dialog.setMaxLength(Name, int(longest));
    dialog.setText(Name, name.substr(0, longest));
    while (dialog.widget() && dialog.next() != 1) {
    }
    if (nobodyThere) return name.substr(0, longest / 2); // leaves room for a number
    return dialog.widget() ? dialog.text(Name) : name.substr(0, longest);
}

} // namespace

Text uniqueName(const Text &name, size_t longest, const std::function<bool(const Text &)> &taken) {
    Text next = name;
    do {
        next = nextName(next);
        if (next.size() > longest) next = taken ? askShorter(next, longest) : next.substr(0, longest);
    } while (taken && taken(next));
    return next;
}

std::string uniqueFile(const std::string &path, const Text &suffix) {
    const QFileInfo file(QString::fromStdString(path));
    const QString extension = file.suffix().isEmpty() ? QString() : "." + file.suffix();
    QString added = toQString(suffix);
    for (int number = 2;; ++number) {
        QString base = file.completeBaseName();
        while (!base.isEmpty() && (base + added + extension).toUtf8().size() > LongestFileName)
            base.chop(1);
        const QFileInfo next(file.path() + '/' + base + added + extension);
        if (!next.exists() && !next.isSymLink()) return next.filePath().toStdString();
        added = toQString(suffix) + ' ' + QString::number(number);
    }
}

} // namespace dialogs
