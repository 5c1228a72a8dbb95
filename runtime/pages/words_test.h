// A sheet that notes which texts are drawn on it, and where.
#pragma once

#include "platform/toolbox/canvas.h"

#include <QPaintDevice>
#include <QPaintEngine>
#include <algorithm>
#include <vector>

namespace pages {

class Words : public QPaintDevice {
public:
    struct Word {
        std::string text;
        double x, y;
    };
    std::vector<Word> all; // also what a clip hides: paper would keep it

    // Line by line, words of a line by "|".
    std::string text() const {
        std::vector<Word> sorted = all;
        std::ranges::stable_sort(sorted, [](const Word &a, const Word &b) {
            return std::abs(a.y - b.y) > 2 ? a.y < b.y : a.x < b.x;
        });
        std::string joined;
        for (size_t i = 0; i < sorted.size(); ++i) {
            if (i > 0) joined += std::abs(sorted[i].y - sorted[i - 1].y) > 2 ? "\n" : "|";
            joined += sorted[i].text;
        }
        return joined;
    }

    QPaintEngine *paintEngine() const override { return &m_engine; }

protected:
    int metric(PaintDeviceMetric metric) const override {
        switch (metric) {
        case PdmWidth:
        case PdmHeight:
            return 4000;
        case PdmDevicePixelRatio:
            return 1;
        case PdmDevicePixelRatioScaled:
            return int(devicePixelRatioFScale());
        case PdmDpiX:
        case PdmDpiY:
        case PdmPhysicalDpiX:
        case PdmPhysicalDpiY:
            return 72;
        default:
            return 1000;
        }
    }

private:
    struct Engine : QPaintEngine {
        explicit Engine(Words &words) : QPaintEngine(AllFeatures), words(words) {}
        bool begin(QPaintDevice *) override { return true; }
        bool end() override { return true; }
        void updateState(const QPaintEngineState &state) override {
            if (state.state() & DirtyTransform) transform = state.transform();
        }
        void drawPixmap(const QRectF &, const QPixmap &, const QRectF &) override {}
        void drawImage(const QRectF &, const QImage &, const QRectF &, Qt::ImageConversionFlags) override {}
        void drawPath(const QPainterPath &) override {}
        void drawTextItem(const QPointF &at, const QTextItem &item) override {
            const QPointF place = transform.map(at);
            words.all.push_back({item.text().toStdString(), place.x(), place.y()});
        }
        Type type() const override { return User; }
        Words &words;
        QTransform transform;
    };
    mutable Engine m_engine{*this};
};

} // namespace pages
