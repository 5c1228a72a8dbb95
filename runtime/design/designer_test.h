// The program that designs solutions, driven by mouse and keys.
#pragma once

#include "runtime/design/design.h"
#include "runtime/design/editor.h"
#include "runtime/shell/program_test.h"

namespace design {

struct Designer : shell::Program {
    explicit Designer(const char *source, const std::string &folder = ".")
        : Program((resources::showDesignItems(), source), folder) {
        install(shell().frame());
    }
    ~Designer() { end(); }
    void drag(Point16 from, Point16 to) {
        QWidget *canvas = window().window().widget();
        QTimer::singleShot(30, canvas, [=] { QTest::mouseMove(canvas, {to.h, to.v}); });
        QTimer::singleShot(60, canvas,
                           [=] { QTest::mouseRelease(canvas, Qt::LeftButton, {}, {to.h, to.v}); });
        QTest::mousePress(canvas, Qt::LeftButton, {}, {from.h, from.v});
        settle();
    }
};

} // namespace design
