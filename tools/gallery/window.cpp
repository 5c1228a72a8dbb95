#include "tools/gallery/window.h"
#include "platform/resources/resources.h"
#include "platform/toolbox/colours.h"
#include "platform/toolbox/fonts.h"
#include "tools/gallery/gallery.h"

#include <QMdiArea>
#include <QMdiSubWindow>
#include <QMenuBar>
#include <QTimer>
#include <map>

namespace gallery {
using namespace resources;

namespace {

constexpr int BarWidth = 16, Margin = 8;

enum MenuNumber {
    File = 2,
    EditMenu = 3,
    Font = 11,
    Size = 13,
    Style = 14,
    Align = 15,
    TextColour = 18,
    Spacing = 19
};

struct EditKey {
    uint8_t character;
    int modifiers;
};

// What the text expects for a key. Home and End are arrows with the command key, Ctrl goes by words.
EditKey editKey(const KeyPress &key) {
    static const std::map<int, EditKey> codes{
        {Qt::Key_Left, {0x1C, 0}},          {Qt::Key_Right, {0x1D, 0}},       {Qt::Key_Up, {0x1E, 0}},
        {Qt::Key_Down, {0x1F, 0}},          {Qt::Key_Delete, {0x7F, 0}},      {Qt::Key_Backspace, {8, 0}},
        {Qt::Key_Home, {0x1C, CommandKey}}, {Qt::Key_End, {0x1D, CommandKey}}};
    const int shift = key.modifiers & ShiftKey, control = key.modifiers & CommandKey;
    const auto code = codes.find(key.key);
    if (code == codes.end()) return {uint8_t(key.character), key.modifiers};
    auto [character, modifiers] = code->second;
    if (modifiers && control) character += 2; // to the ends of the text
    return {character, shift | (modifiers ? modifiers : control ? int(OptionKey) : 0)};
}

} // namespace

GalleryFrame::GalleryFrame() : area(new QMdiArea) {
    setWindowTitle("Varelo");
    setCentralWidget(area);
    resize(1180, 760);
    buildMenus();
    showPage();
    showText();
}

GalleryFrame::~GalleryFrame() {
    Menus::setKeys(this, {});
    Menus::chosen = nullptr;
}

void GalleryFrame::buildMenus() {
    Menus::attach(menuBar());
    for (int id = 2; id <= 36; ++id) {
        std::unique_ptr<Menu> menu = GetMenu(id);
        if (!menu) continue;
        if (id == Font)
            for (const QString &font : installedFonts())
                menu->append(doubleAmpersands(font));
        if (id == TextColour) menu->setPalette(PaletteSwatches(13), PaletteColumns);
        Menus::InsertMenu(std::move(menu), id <= 8 || id == 36 ? 0 : -1);
    }
    const std::string table = "BRWSACCELS";
    std::vector<Menus::Key> keys;
    for (const Accelerator &key : GetAccelerators(table))
        keys.push_back({QString::fromStdString(key.key), {key.menu, key.item}});
    Menus::setKeys(this, keys);
    Menus::chosen = [this](Command chosen, bool) { command(chosen); };
}

void GalleryFrame::showPage() {
    page = std::make_unique<Window>(WindowKind::Document, area, "Galleria");
    bar = std::make_unique<ScrollBar>(*page, true);
    page->resized = [this] {
        const Rect16 inside = toRect16(page->widget()->rect());
        bar->setRect({int16_t(inside.right - BarWidth), 0, inside.right, inside.bottom});
        bar->setMaximum(std::max(0, GalleryHeight + 2 * Margin - inside.height()), inside.height());
    };
    page->update = [this](const QRegion &) {
        Canvas &port = page->port();
        port.eraseRect(port.bounds());
        Saver saver(port);
        const int down = bar->value() - Margin;
        const QRegion clip = port.clip();
        port.setOrigin(-Margin, down);
        port.setClip(clip.translated(-Margin, down));
        drawGallery(port);
    };
    page->wheel = [this](int distance, int) {
        scrollPage(distance > 0 ? ScrollBar::LineUp : ScrollBar::LineDown);
    };
    bar->scroll = [this](ScrollBar::Part part) { scrollPage(part); };
    page->frame()->setGeometry(0, 0, GalleryWidth + 60, 700);
    page->show();
}

void GalleryFrame::scrollPage(ScrollBar::Part part) {
    const int height = page->port().bounds().height();
    const std::map<ScrollBar::Part, int> steps{{ScrollBar::LineUp, -30},
                                               {ScrollBar::LineDown, 30},
                                               {ScrollBar::PageUp, -height},
                                               {ScrollBar::PageDown, height}};
    if (const auto step = steps.find(part); step != steps.end()) bar->setValue(bar->value() + step->second);
    page->port().invalRect(page->port().bounds());
}

void GalleryFrame::showText() {
    document = std::make_unique<Window>(WindowKind::Document, area, "Testo");
    document->frame()->setGeometry(GalleryWidth + 70, 0, 520, 400);
    document->show();
    edit.setPort(&document->port());
    edit.callbacks.stillDown = [this](Point16 &at) {
        const bool down = StillDown();
        at = document->mouse();
        return down;
    };
    edit.callbacks.click = [this] {
        const Point16 at = document->mouse();
        const Rect16 view = edit.QTEGetViewRect();
        if (at.v < view.top) edit.QTEPinScroll(view.top - at.v < 16 ? 2 : 10);
        if (at.v >= view.bottom) edit.QTEPinScroll(at.v - view.bottom < 16 ? -2 : -10);
        return true;
    };
    document->wheel = [this](int distance, int) { edit.QTEPinScroll(distance > 0 ? 30 : -30); };
    EditSetup setup;
    setup.view = insetRect(document->port().bounds(), Margin, Margin);
    setup.text = galleryText();
    setup.active = true;
    edit.QTESetRecord(setup);
    keepForUndo();

    document->resized = [this] {
        EditSetup setup;
        setup.view = insetRect(document->port().bounds(), Margin, Margin);
        setup.text = edit.QTECopyData();
        setup.verticalJustification = edit.QTEGetVertJust();
        setup.active = true;
        const auto [start, end] = edit.QTEGetSelRange();
        edit.QTESetRecord(setup);
        edit.QTESetSelect(start, end);
    };
    document->update = [this](const QRegion &) {
        document->port().eraseRect(document->port().bounds());
        edit.QTEUpdate();
    };
    document->mouseDown = [this](const MousePress &press) {
        edit.QTEClick(press.at, press.modifiers & ShiftKey);
    };
    document->keyDown = [this](const KeyPress &key) {
        const auto [character, modifiers] = editKey(key);
        if (character == 0) return false;
        if (character < 0x1C || character > 0x1F) keepForUndo();
        edit.QTEKey(character, modifiers);
        return true;
    };
    auto *blink = new QTimer(this);
    connect(blink, &QTimer::timeout, this, [this] {
        if (!isPolling()) edit.QTEIdle();
    });
    blink->start(100);
    document->select();
}

void GalleryFrame::keepForUndo() {
    before = edit.QTECopyData();
    selectedBefore = edit.QTEGetSelRange();
}

void GalleryFrame::undo() {
    const auto [text, selected] = std::pair(before, selectedBefore);
    keepForUndo();
    edit.QTESetSelect(0, EndOfText);
    edit.QTEInsert(text);
    edit.QTESetSelect(selected.first, selected.second);
}

void GalleryFrame::command(Command chosen) {
    const auto [menu, item] = chosen;
    if (menu == EditMenu && item == 1) return undo();
    if (menu >= Font) keepForUndo();
    if (menu == File && item == 9) close();
    if (menu == EditMenu && item == 9) edit.QTESetSelect(0, EndOfText);
    CharStyle style;
    if (menu == Font) {
        style.text.font = fontNumber(Menus::GetMHandle(Font)->itemText(item).replace("&&", "&"));
        edit.QTESetStyle(StyleFont, style);
    }
    if (menu == Size && item <= 11) {
        style.text.size = Menus::GetMHandle(Size)->itemText(item).toShort();
        edit.QTESetStyle(StyleSize, style);
    }
    if (menu == TextColour) {
        style.colour = toRgb(PaletteColourAt(item));
        edit.QTESetStyle(StyleColour, style);
    }
    if (menu == Style) setFace(item);
    static constexpr Justification sides[] = {JustLeft, JustCentre, JustRight, JustFull};
    if (menu == Align && item <= 4) {
        ParaStyle para;
        para.alignment = sides[item - 1];
        edit.QTESetParaStyle(ParaAlignment, para);
    }
    if (menu == Align && item >= 6 && item <= 8) edit.QTESetVertJust(item - 6);
    if (menu == Spacing && item <= 2) {
        ParaStyle para;
        QTESetSpacingInfo(toFixed(item), LineSpacing, UnitLines, para);
        edit.QTESetParaStyle(ParaSpacing, para);
    }
}

void GalleryFrame::setFace(int item) {
    static const std::map<int, uint16_t> faces{
        {1, Face::Plain},          {2, Face::Bold},          {3, Face::Italic},
        {4, Face::Underline},      {5, Face::WordUnderline}, {6, Face::DoubleUnderline},
        {7, Face::Condensed},      {8, Face::Extended},      {9, Face::StrikeThrough},
        {10, Face::SmallCapitals}, {12, Face::UpperCase},    {13, Face::LowerCase},
        {14, Face::TitleCase},     {16, Face::Superscript},  {17, Face::Subscript}};
    CharStyle style;
    style.text.face = faces.at(item);
    edit.QTESetStyle(StyleFace | StyleToggle, style);
}

} // namespace gallery
