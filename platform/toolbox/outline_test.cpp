#include "platform/toolbox/outline.h"

#include <QTimer>
#include <QtTest>
#include <gtest/gtest.h>

namespace toolbox {
namespace {

class Outline : public testing::Test {
protected:
    void SetUp() override {
        window.widget()->resize(200, 200);
        window.show();
    }
    // The mouse goes through these places and is let go at the last one. Each step waits for the one before,
    // also on a slow machine.
    OutlineEnd drag(const OutlineDrag &how, Point16 start, const std::vector<QPoint> &places,
                    int pause = 25) {
        OutlineEnd end;
        window.mouseDown = [&](const MousePress &press) { end = DragRegionOutline(window, press.at, how); };
        shown.clear();
        goOn(places, 0, pause);
        QTest::mousePress(window.widget(), Qt::LeftButton, {}, {start.h, start.v});
        return end;
    }
    void goOn(const std::vector<QPoint> &places, size_t next, int pause) {
        const bool isLast = next == places.size();
        QTimer::singleShot(isLast ? pause : 25, window.widget(), [=, this] {
            if (next > 0) shown.push_back(isShown());
            if (isLast) return QTest::mouseRelease(window.widget(), Qt::LeftButton, {}, places.back());
            QTest::mouseMove(window.widget(), places[next]);
            goOn(places, next + 1, pause);
        });
    }
    bool isShown() const {
        const auto *overlay = window.widget()->findChild<QWidget *>("outline");
        return overlay && overlay->isVisible();
    }

    std::vector<bool> shown; // the outline, at each place before the mouse goes on
    Window window{WindowKind::Document, nullptr};
    // A thumb 10 high between 20 and 120, held 4 above its end.
    OutlineDrag thumb{.outline = {50, 20, 60, 30}, .limit = {50, 29, 60, 120}};
    const Point16 held{55, 26};
};

TEST_F(Outline, FollowsTheMouseWithinItsLimit) {
    const struct {
        const char *name;
        std::vector<QPoint> places;
        int distance;
        bool inside;
    } cases[] = {{"a click", {{55, 27}}, 0, true},
                 {"moved", {{55, 40}, {55, 66}}, 40, true},
                 {"across its axis only", {{52, 26}, {58, 26}}, 0, true},
                 {"past the end: stays there", {{55, 60}, {55, 130}}, 90, true},
                 {"far away: given up", {{55, 60}, {55, 190}}, 0, false},
                 {"and back", {{55, 60}, {55, 190}, {55, 46}}, 20, true}};
    for (const auto &c : cases) {
        const OutlineEnd end = drag(thumb, held, c.places);
        EXPECT_EQ(end.distance, c.distance) << c.name;
        EXPECT_EQ(end.inside, c.inside) << c.name;
        EXPECT_FALSE(isShown());
    }
    EXPECT_EQ(drag(thumb, held, {{55, 66}}, 0).distance, 40) << "let go at once";
    thumb.axis = OutlineDrag::Horizontal;
    thumb.limit = {50, 20, 100, 30};
    EXPECT_EQ(drag(thumb, held, {{60, 26}, {75, 29}}).distance, 20);
}

TEST_F(Outline, DisappearsOutsideAndKeepsToTheGrid) {
    std::vector<int> distances;
    thumb.moved = [&](int distance) { distances.push_back(distance); };
    thumb.snap = [](Point16 at) { return Point16{at.h, int16_t(at.v / 10 * 10)}; };
    thumb.tolerance = Rect16{40, 10, 70, 130};
    EXPECT_FALSE(drag(thumb, held, {{55, 47}, {90, 47}}).inside);
    EXPECT_EQ(shown, (std::vector<bool>{true, false}));
    EXPECT_EQ(distances, (std::vector<int>{20, 0}));
}

// Below the window the content comes up, and the outline goes with it.
TEST_F(Outline, ScrollsWhatLiesOutside) {
    thumb.limit.bottom = 320;
    std::vector<int> asked;
    thumb.scroll = [&](Point16 at) {
        asked.push_back(at.v);
        return Point16{0, -40};
    };
    EXPECT_EQ(drag(thumb, held, {{55, 100}, {55, 230}}).distance, 230 - 26 + 40);
    EXPECT_EQ(asked, std::vector<int>{230});
}

// The edge of a layout's part: dragged onto the one above, the part goes.
TEST_F(Outline, TellsWhenAPartHasNoHeightLeft) {
    const OutlineDrag edge{.outline = {0, 99, 200, 100}, .limit = {0, 60, 200, 160}, .guides = true};
    EXPECT_TRUE(drag(edge, {100, 99}, {{100, 80}, {100, 55}}).collapsed);
    const OutlineEnd end = drag(edge, {100, 99}, {{100, 80}});
    EXPECT_FALSE(end.collapsed);
    EXPECT_EQ(end.distance, -19);
}

} // namespace
} // namespace toolbox
