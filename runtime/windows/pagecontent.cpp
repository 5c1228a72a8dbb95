#include "runtime/pages/setup.h"
#include "runtime/windows/contents.h"

#include <QElapsedTimer>
#include <QPointer>
#include <QTimer>
#include <cmath>

namespace windows {
namespace {

using pages::Pages;

constexpr int Around = 12; // of the paper, in points
constexpr Colour Desk = 0xCFCBC8, Shadow = 0xA8A29E, MarginLine = 0xDCDCDC;
constexpr double MostDots = 24e6; // of a page's picture: beyond, it is enlarged
constexpr int IdleTime = 150;     // milliseconds
constexpr int LastPage = 1 << 30, PagesProgress = 294;

// The pages that a printer would get, one at a time.
class PageContent : public ContentHandler {
public:
    explicit PageContent(DocumentWindow &window)
        : ContentHandler(window), m_setup(pages::setupOf(window.document())) {}

    Extent extent() override {
        const QSize paper = size();
        return {paper.width() + 2 * units(Around), paper.height() + 2 * units(Around),
                m_window.window().port().bounds()};
    }

    void draw(Canvas &canvas) override;
    void press(const MousePress &) override {}
    bool key(const KeyPress &key) override;
    bool wheel(int distance) override;

    Book book() override {
        const int count = m_pages ? m_pages->count() : 0;
        return {count ? m_page : 0, count, !m_pages || m_pages->isWhole()};
    }
    bool turnTo(int page) override;
    QImage picture() override;
    Bytes recordOnPage() override;

    // Values, records and their order may be others: all is laid out anew, when there is time. It may happen
    // while pages are laid out or drawn, when that opens a file or makes an index: whoever does so holds
    // them.
    void changed() override {
        m_setup = pages::setupOf(m_window.document());
        m_pages.reset();
        m_picture = {};
        prepareSoon();
    }
    void idle() override;

private:
    pages::Options options() const { return m_setup.options(m_window.layout()); }
    QSize size() const {
        const pages::Sheet sheet = options().sheet;
        return {units(sheet.width), units(sheet.height)};
    }
    void prepareSoon();
    void prepare();
    std::shared_ptr<Pages> layOutTo(int page);
    QImage drawn(const Pages &pages, QSizeF dots, bool withMargins) const;
    bool turnBy(int pages);

    pages::Setup m_setup;
    std::shared_ptr<Pages> m_pages;
    int m_page = 1;
    bool m_isTurned = false; // before, the preview tells nothing of which record is meant
    QImage m_picture;        // of the page, at the zoom
    int m_pictured = 0, m_picturedZoom = 0;
    bool m_soon = false;
    bool m_putOff = false; // its time came during an action or a dialog
};

void PageContent::draw(Canvas &canvas) {
    const Rect16 seen = canvas.bounds();
    if (m_pages && m_pages->failure()) {
        canvas.eraseRect(seen);
        const DialogTemplate *why = GetError(m_pages->failure().code);
        const bool noRecords = m_pages->failure().code == Fail::MayNotPrint || !why;
        return drawMessage(canvas, noRecords ? toQString(GetIndString(3001, 11)) : why->items.at(0).text);
    }
    canvas.foreColor(Desk);
    canvas.penNormal();
    canvas.paintRect(seen);
    const QSize paper = size();
    const auto beside = [](int room, int length, int scrolled, int around) {
        return length + 2 * around < room ? (room - length) / 2 : around - scrolled;
    };
    const int left = beside(seen.width(), paper.width(), m_window.scrolled().h, units(Around));
    const int top = beside(seen.height(), paper.height(), m_window.scrolled().v, units(Around));
    const Rect16 sheet = toRect16({left, top, paper.width(), paper.height()});
    canvas.foreColor(Shadow);
    canvas.paintRect(offsetRect(sheet, 2, 2));
    canvas.foreColor(Black);
    canvas.eraseRect(sheet);
    if (m_pictured == m_page && m_picturedZoom == m_window.zoom())
        canvas.drawImage(m_picture, sheet);
    else
        prepareSoon(); // painting itself may open no file
}

void PageContent::prepareSoon() {
    if (std::exchange(m_soon, true)) return;
    QTimer::singleShot(0, m_window.widget(), [this, weak = weak_from_this()] {
        const std::shared_ptr<ContentHandler> held = weak.lock();
        if (!held) return;
        m_soon = false;
        m_putOff = Action::current() || dialogs::isDialogUp();
        if (!m_putOff) prepare();
    });
}

void PageContent::prepare() {
    const std::shared_ptr<Pages> pages = layOutTo(m_page);
    if (pages != m_pages) return; // outdated already: it comes again
    if (!pages->failure()) {
        // Dot by dot as it comes on the screen.
        const QImage picture = drawn(*pages, QSizeF(size()) * m_window.widget()->devicePixelRatioF(), true);
        if (pages != m_pages) return;
        m_picture = picture;
        m_pictured = m_page;
        m_picturedZoom = m_window.zoom();
    }
    m_window.contentChanged();
}

// As far as there are pages, and the person does not stop it.
std::shared_ptr<Pages> PageContent::layOutTo(int page) {
    if (!m_pages) m_pages = std::make_shared<Pages>(m_window.document(), m_window.layout(), options());
    const std::shared_ptr<Pages> pages = m_pages;
    std::unique_ptr<Progress> progress;
    while (pages->count() < page && pages->next()) {
        const int count = pages->count();
        if (!progress && count < page && count == 20) progress = questions().progress(PagesProgress, 0, true);
        if (progress && !progress->step(count)) break;
    }
    m_page = std::clamp(m_page, 1, std::max(1, pages->count()));
    return pages;
}

// Nothing is printed on margins; a copy of the page does not show them.
void drawMargins(Canvas &canvas, const Rect16 &printable) {
    canvas.penNormal();
    canvas.foreColor(MarginLine);
    canvas.frameRect(insetRect(printable, -1, -1));
    canvas.foreColor(Black);
}

QImage PageContent::drawn(const Pages &pages, QSizeF dots, bool withMargins) const {
    dots *= std::min(1.0, std::sqrt(MostDots / std::max(1.0, dots.width() * dots.height())));
    QImage picture(dots.toSize().expandedTo({1, 1}), QImage::Format_RGB32);
    picture.fill(Qt::white);
    Canvas canvas(picture, double(picture.width()) / pages.size().width());
    if (withMargins) drawMargins(canvas, pages.printable(m_page));
    pages.draw(canvas, m_page);
    return picture;
}

QImage PageContent::picture() {
    const std::shared_ptr<Pages> pages = layOutTo(m_page);
    if (pages->failure()) return {};
    constexpr double Dots = 200 / 72.0; // for each point: other programs may enlarge it a little
    const pages::Sheet sheet = options().sheet;
    return drawn(*pages, QSizeF(sheet.width, sheet.height) * Dots, false);
}

Bytes PageContent::recordOnPage() {
    if (!m_isTurned) return {};
    const std::shared_ptr<Pages> pages = layOutTo(m_page);
    return pages->failure() ? Bytes() : pages->recordOn(m_page);
}

bool PageContent::turnTo(int page) {
    if (page < 1) return false;
    const int before = m_page;
    m_page = std::clamp(page, 1, std::max(1, layOutTo(page)->count()));
    if (m_page != before) {
        m_isTurned = true;
        m_window.scrollBy(0, -m_window.scrolled().v);
    }
    m_window.contentChanged();
    return m_page == page;
}

// Through the page first, then on to the next one.
bool PageContent::turnBy(int by) {
    const Extent all = extent();
    const int scrolled = m_window.scrolled().v, end = all.height - all.area.height();
    if (by > 0 ? scrolled < end : scrolled > 0) return false;
    if (m_page + by < 1 || !turnTo(m_page + by)) return true;
    if (by < 0) m_window.scrollBy(0, end);
    return true;
}

bool PageContent::key(const KeyPress &key) {
    switch (key.key) {
    case Qt::Key_PageUp:
    case Qt::Key_Up:
        return turnBy(-1);
    case Qt::Key_PageDown:
    case Qt::Key_Down:
        return turnBy(1);
    case Qt::Key_Home:
        return turnTo(1), true;
    case Qt::Key_End:
        return turnTo(LastPage), true;
    default:
        return false;
    }
}

bool PageContent::wheel(int distance) {
    return turnBy(distance < 0 ? 1 : -1);
}

// First the page that is seen, then until all are counted.
void PageContent::idle() {
    if (m_putOff) return prepareSoon();
    const std::shared_ptr<Pages> pages = m_pages;
    if (!pages || pages->isWhole()) return;
    QElapsedTimer time;
    time.start();
    while (time.elapsed() < IdleTime && pages->next()) {
    }
    m_window.contentChanged();
}

} // namespace

std::unique_ptr<ContentHandler> makePages(DocumentWindow &window) {
    return std::make_unique<PageContent>(window);
}

} // namespace windows
