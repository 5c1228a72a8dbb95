// spellcheck FILE [OUTPUT]    lets the user correct a text file with the spelling library's dialog
#include "platform/profile/profile.h"
#include "tools/spellcheck/spellhost.h"

#include <QApplication>
#include <QFile>
#include <QStringDecoder>
#include <cstdio>

int main(int argc, char **argv) {
    QApplication application(argc, argv);
    QStringList arguments = application.arguments().mid(1);
    if (arguments.isEmpty() || arguments.size() > 2) {
        fprintf(stderr, "usage: spellcheck FILE [OUTPUT]\n");
        return 2;
    }
    QFile file(arguments.first());
    if (!file.open(QIODevice::ReadOnly)) {
        fprintf(stderr, "%s: %s\n", qPrintable(file.fileName()), qPrintable(file.errorString()));
        return 1;
    }
    QByteArray bytes = file.readAll();
    QStringDecoder utf8(QStringDecoder::Utf8, QStringDecoder::Flag::ConvertInitialBom);
    QString text = utf8(bytes);
    bool isWindowsText = utf8.hasError();
    if (isWindowsText) text = fromWindowsText(bytes);

    SpellHost host;
    if (!host.check(text, "Italiano.mpr", "Utente.upr")) {
        fprintf(stderr, "Spelling is not available. %s\n",
                qPrintable(host.loaded() ? QString() : host.error()));
        return 1;
    }
    QString error;
    if (!replaceFile(arguments.last(), isWindowsText ? toWindowsText(text) : text.toUtf8(), &error)) {
        fprintf(stderr, "%s: %s\n", qPrintable(arguments.last()), qPrintable(error));
        return 1;
    }
    return 0;
}
