#include "runtime/windows/recordcontent.h"

namespace windows {
namespace {

constexpr int RecordBar = 6; // left of the rows: marks the current record

void drawEdge(Canvas &canvas, int v) { // between the rows and what stays
    canvas.penNormal();
    canvas.foreColor(Black);
    canvas.paintRect({canvas.bounds().left, int16_t(v), canvas.bounds().right, int16_t(v + 1)});
}

// One row for each record, between header and footer.
class List : public RecordContent {
public:
    explicit List(DocumentWindow &window) : RecordContent(window), m_metrics(listMetrics(window.layout())) {}

    Extent extent() override {
        const Rows all = rows();
        Extent extent;
        extent.area = m_window.window().port().bounds();
        extent.area.top = int16_t(all.top);
        extent.area.bottom = int16_t(all.bottom);
        extent.width = units(m_window.layout().width()) + RecordBar;
        extent.height =
            units(m_metrics.leading) + m_window.cursor().count() * all.height + units(m_metrics.trailing);
        extent.step = all.height;
        return extent;
    }

    void draw(Canvas &canvas) override;

    DrawSettings drawing() const override {
        DrawSettings current = each();
        // Far away it is somewhere out of sight: places have 16 bits.
        constexpr int Far = 16000;
        current.at.v = std::clamp(rows().of(std::max(1, m_window.cursor().number())), -Far, Far) -
                       units(m_metrics.bodyTop);
        return current;
    }

    void showRecord() override {
        if (m_window.cursor().number() < 1) return;
        const Rows all = rows();
        const int top = all.of(m_window.cursor().number());
        if (top < all.top)
            m_window.scrollBy(0, top - all.top);
        else if (top + all.height > all.bottom)
            m_window.scrollBy(0, std::min(top - all.top, top + all.height - all.bottom));
    }

    std::pair<int, int> rowsSeen() override {
        const Rows all = rows();
        return {std::max(1, (all.top - all.first) / all.height + 1),
                std::min(m_window.cursor().count(), (all.bottom - 1 - all.first) / all.height + 1)};
    }

protected:
    Located locate(Point16 point) override;

    bool recordKey(const KeyPress &key) override {
        if (key.key != Qt::Key_Up && key.key != Qt::Key_Down) return false;
        m_window.goToRecord(m_window.cursor().number() + (key.key == Qt::Key_Down ? 1 : -1));
        return true;
    }

private:
    struct Rows {                // on the canvas
        int top = 0, bottom = 0; // of the area between header and footer
        int first = 0;           // top of record 1, scrolled
        int height = 1;
        int of(int number) const { return first + (number - 1) * height; }
    };
    Rows rows() const {
        Rows rows;
        // One row at least is seen, whatever header and footer would take.
        const int height = m_window.window().port().bounds().height();
        rows.height = std::max(1, units(m_metrics.rowHeight));
        rows.top = std::clamp(height - rows.height, 0, units(m_metrics.header));
        rows.bottom = std::max(std::min(height, rows.top + rows.height), height - units(m_metrics.footer));
        rows.first = rows.top + units(m_metrics.leading) - m_window.scrolled().v;
        return rows;
    }
    DrawSettings each() const {
        DrawSettings each = settings();
        each.at.h += RecordBar;
        return each;
    }
    void drawGround(Canvas &canvas, const Rows &all);
    void drawRows(Canvas &canvas, const Rows &all);
    Located besideRows(Point16 point, PartKind kind, int top, int number);

    ListMetrics m_metrics;
};

void List::draw(Canvas &canvas) {
    const Rect16 seen = canvas.bounds();
    settleRows();
    canvas.eraseRect(seen);
    const Rows all = rows();
    DrawSettings settings = each();
    const auto fixed = [&](PartKind kind, int v) {
        const int part = partOfKind(m_window.layout(), kind);
        if (part < 0) return;
        settings.at.v = v;
        const LayoutPart &shown = m_window.layout().parts[size_t(part)];
        const int besideRows =
            std::max<int>(seen.left, settings.at.h); // its ground begins where the rows' does
        fillGround(canvas, shown,
                   {seen.left, int16_t(v), int16_t(besideRows), int16_t(v + units(shown.height))});
        drawPart(canvas, m_window.layout(), part, m_window.cursor(), settings);
    };
    const int count = m_window.cursor().count();
    {
        Saver saver(canvas);
        canvas.addClip(toQRect({seen.left, int16_t(all.top), seen.right, int16_t(all.bottom)}));
        drawGround(canvas, all);
        if (count == 0) drawEmpty(canvas, all.first);
        if (all.first > all.top) fixed(LeadingGrandSummary, all.first - units(m_metrics.leading));
        drawRows(canvas, all);
        if (const int end = all.of(count + 1); end < all.bottom) fixed(TrailingGrandSummary, end);
    }
    canvas.eraseRect({seen.left, 0, seen.right, int16_t(all.top)});
    canvas.eraseRect({seen.left, int16_t(all.bottom), seen.right, seen.bottom});
    {
        Saver saver(canvas);
        canvas.addClip(toQRect({seen.left, 0, seen.right, int16_t(all.top)}));
        fixed(Header, 0);
        if (m_metrics.header > 0) drawEdge(canvas, all.top - 1);
    }
    Saver saver(canvas);
    canvas.addClip(toQRect({seen.left, int16_t(all.bottom), seen.right, seen.bottom}));
    fixed(Footer, all.bottom);
    if (m_metrics.footer > 0) drawEdge(canvas, all.bottom);
}

// Rows may be higher than their part, and what follows them goes on to the end.
void List::drawGround(Canvas &canvas, const Rows &all) {
    const Layout &layout = m_window.layout();
    Rect16 rest = canvas.bounds();
    const auto fill = [&](int part, int top, int bottom) {
        rest.top = int16_t(std::clamp(top, all.top, all.bottom));
        rest.bottom = int16_t(std::clamp(bottom, all.top, all.bottom));
        fillGround(canvas, layout.parts[size_t(part)], rest);
    };
    const int end = all.of(m_window.cursor().count() + 1),
              trailing = partOfKind(layout, TrailingGrandSummary);
    fill(m_metrics.body, all.first, trailing < 0 ? all.bottom : end);
    if (trailing >= 0) fill(trailing, end, all.bottom);
}

void List::drawRows(Canvas &canvas, const Rows &all) {
    RecordCursor row = m_window.cursor();
    const int current = row.number();
    const auto [first, last] = rowsSeen();
    DrawSettings settings = each();
    const auto scrolled = settings.firstRow; // the current record's portals, and no others
    for (int number = first; number <= last && row.goTo(number); ++number) {
        const int top = all.of(number);
        settings.at.v = top;
        settings.firstRow = number == current ? scrolled : nullptr;
        drawPart(canvas, m_window.layout(), m_metrics.body, row, settings);
        if (number != current) continue;
        canvas.foreColor(0xB06A2C);
        canvas.paintRect({1, int16_t(top + 1), RecordBar - 2, int16_t(top + all.height - 1)});
        canvas.foreColor(Black);
    }
}

RecordContent::Located List::locate(Point16 point) {
    const Rows all = rows();
    RecordCursor at = m_window.cursor();
    const int count = at.count(), end = all.of(count + 1);
    if (point.v < all.top) return besideRows(point, Header, 0, at.number());
    if (point.v >= all.bottom) return besideRows(point, Footer, all.bottom, at.number());
    if (point.v < all.first)
        return besideRows(point, LeadingGrandSummary, all.first - units(m_metrics.leading),
                          std::min(1, count));
    if (point.v >= end) return besideRows(point, TrailingGrandSummary, end, count);
    const int number = (point.v - all.first) / all.height + 1;
    if (!at.goTo(number)) return {{}, m_window.cursor().number()};
    DrawSettings settings = each();
    settings.at.v = all.of(number);
    if (number != m_window.cursor().number()) settings.firstRow = nullptr;
    return {hit(m_window.layout(), at, point, settings, m_metrics.body), number, true};
}

// Only buttons can be used there, and they work on the current record. `number`: the record that is nearest
// otherwise.
RecordContent::Located List::besideRows(Point16 point, PartKind kind, int top, int number) {
    const int part = partOfKind(m_window.layout(), kind);
    if (part < 0) return {{}, number};
    DrawSettings settings = each();
    settings.at.v = top;
    const Hit found = hit(m_window.layout(), m_window.cursor(), point, settings, part);
    if (found.kind != Hit::Button) return {{}, number};
    return {found, m_window.cursor().number()};
}

} // namespace

std::unique_ptr<ContentHandler> makeList(DocumentWindow &window) {
    return std::make_unique<List>(window);
}

} // namespace windows
