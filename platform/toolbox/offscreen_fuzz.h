// For fuzzers of what is drawn: the application that fonts and pictures need, without a screen.
#pragma once

#include <QGuiApplication>

extern "C" int LLVMFuzzerInitialize(int *argc, char ***argv) {
    qputenv("QT_QPA_PLATFORM", "offscreen");
    static auto &application = *new QGuiApplication(*argc, *argv);
    (void)application;
    return 0;
}
