#include "runtime/windows/recordcontent.h"

namespace windows {
namespace {

constexpr int RecordBar = 6; // left of the rows: marks the current record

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
        current.at.v = rows().of(std::max(1, m_window.cursor().number())) - units(m_metrics.bodyTop);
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
    void drawRows(Canvas &canvas, const Rows &all);
    Located inSummary(Point16 point, const Rows &all);

    ListMetrics m_metrics;
};

void List::draw(Canvas &canvas) {
    const Rect16 seen = canvas.bounds();
    canvas.eraseRect(seen);
    const Rows all = rows();
    DrawSettings settings = each();
    const auto fixed = [&](PartKind kind, int v) {
        const int part = partOfKind(m_window.layout(), kind);
        if (part < 0) return;
        settings.at.v = v;
        drawPart(canvas, m_window.layout(), part, m_window.cursor(), settings);
    };
    const int count = m_window.cursor().count();
    if (count == 0) drawEmpty(canvas);
    {
        Saver saver(canvas);
        canvas.addClip(toQRect({seen.left, int16_t(all.top), seen.right, int16_t(all.bottom)}));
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
    }
    Saver saver(canvas);
    canvas.addClip(toQRect({seen.left, int16_t(all.bottom), seen.right, seen.bottom}));
    fixed(Footer, all.bottom);
}

void List::drawRows(Canvas &canvas, const Rows &all) {
    RecordCursor row = m_window.cursor();
    const int count = row.count(), current = row.number();
    DrawSettings settings = each();
    for (int number = std::max(1, (all.top - all.first) / all.height + 1); number <= count; ++number) {
        const int top = all.of(number);
        if (top >= all.bottom || !row.goTo(number)) break;
        settings.at.v = top;
        drawPart(canvas, m_window.layout(), m_metrics.body, row, settings);
        if (number != current) continue;
        canvas.foreColor(0xB06A2C);
        canvas.paintRect({1, int16_t(top + 1), RecordBar - 2, int16_t(top + all.height - 1)});
        canvas.foreColor(Black);
    }
}

RecordContent::Located List::locate(Point16 point) {
    Located found{{}, m_window.cursor().number(), -1};
    DrawSettings settings = each();
    const Rows all = rows();
    RecordCursor at = m_window.cursor();
    if (point.v < all.top || point.v >= all.bottom) {
        const bool above = point.v < all.top;
        found.part = partOfKind(m_window.layout(), above ? Header : Footer);
        settings.at.v = above ? 0 : all.bottom;
    } else {
        const int number = (point.v - all.first) / all.height + 1;
        if (point.v < all.first || number > at.count()) return inSummary(point, all);
        if (!at.goTo(number)) return found;
        found.number = number;
        found.part = m_metrics.body;
        settings.at.v = all.of(number);
    }
    if (found.part >= 0) found.hit = hit(m_window.layout(), at, point, settings, found.part);
    return found;
}

// The grand summaries scroll with the rows. Only their buttons can be used.
RecordContent::Located List::inSummary(Point16 point, const Rows &all) {
    Located found{{}, m_window.cursor().number(), -1};
    const bool leading = point.v < all.first;
    const int part = partOfKind(m_window.layout(), leading ? LeadingGrandSummary : TrailingGrandSummary);
    if (part < 0) return found;
    DrawSettings settings = each();
    settings.at.v = leading ? all.first - units(m_metrics.leading) : all.of(m_window.cursor().count() + 1);
    const Hit at = hit(m_window.layout(), m_window.cursor(), point, settings, part);
    if (at.kind == Hit::Button) found.hit = at;
    return found;
}

} // namespace

std::unique_ptr<ContentHandler> makeList(DocumentWindow &window) {
    return std::make_unique<List>(window);
}

} // namespace windows
