#include "platform/toolbox/fonts.h"

#include <QFontDatabase>
#include <map>
#include <vector>

namespace toolbox {

namespace {

std::vector<QString> &names() {
    static std::vector<QString> list{QFontDatabase::systemFont(QFontDatabase::GeneralFont).family(),
                                     QStringLiteral("Liberation Sans")};
    return list;
}

std::map<int16_t, int16_t> &substitutes() {
    static std::map<int16_t, int16_t> all;
    return all;
}

} // namespace

int16_t fontNumber(const QString &name) {
    std::vector<QString> &list = names();
    for (size_t n = 0; n < list.size(); ++n)
        if (list[n].compare(name, Qt::CaseInsensitive) == 0) return int16_t(n);
    list.push_back(name);
    return int16_t(list.size() - 1);
}

QString fontName(int16_t number) {
    const std::vector<QString> &list = names();
    return number >= 0 && size_t(number) < list.size() ? list[size_t(number)] : QString();
}

void substituteFont(int16_t missing, int16_t similar) {
    if (missing != similar) substitutes()[missing] = similar;
}

int16_t drawnFont(int16_t number) {
    const auto found = substitutes().find(number);
    return found == substitutes().end() ? number : found->second;
}

bool isFontInstalled(int16_t number) {
    return QFontDatabase::hasFamily(fontName(number));
}

QStringList installedFonts() {
    QStringList families;
    for (const QString &family : QFontDatabase::families())
        if (!QFontDatabase::isPrivateFamily(family)) families << family;
    families.sort(Qt::CaseInsensitive);
    return families;
}

} // namespace toolbox
