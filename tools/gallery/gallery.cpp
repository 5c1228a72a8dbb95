#include "tools/gallery/gallery.h"
#include "platform/resources/resources.h"
#include "platform/toolbox/colours.h"
#include "platform/toolbox/controls.h"
#include "platform/toolbox/fonts.h"

namespace gallery {
using namespace resources;

namespace {

Rect16 box(int left, int top, int width, int height) {
    return {int16_t(left), int16_t(top), int16_t(left + width), int16_t(top + height)};
}

// One of the equal images of `width` units that a picture holds side by side.
QImage GetPictureInStrip(int id, int width, int index, int scale) {
    QImage image = GetPicture(id, scale);
    image = image.copy(scale * index * width, 0, scale * width, image.height());
    image.setDevicePixelRatio(scale);
    return image;
}

void write(Canvas &canvas, int h, int v, const char *text, TextStyle style = {1, 9, Face::Plain}) {
    canvas.textStyle(style);
    canvas.moveTo(h, v);
    canvas.drawString(QString::fromUtf8(text));
}

void heading(Canvas &canvas, int v, const char *text) {
    write(canvas, 0, v, text, {1, 10, Face::Bold});
    canvas.penNormal();
    canvas.moveTo(0, v + 4);
    canvas.lineTo(GalleryWidth - 1, v + 4);
}

void drawPens(Canvas &canvas, int top) {
    heading(canvas, top, "Pens");
    const struct {
        int width, height;
        bool hairline;
        Pattern pattern;
    } pens[] = {{1, 1, true, Patterns::Black},     {1, 1, false, Patterns::Black},
                {2, 2, false, Patterns::Black},    {4, 4, false, Patterns::Black},
                {8, 2, false, Patterns::Black},    {8, 8, false, Patterns::Gray},
                {8, 8, false, Patterns::LightGray}};
    int h = 0;
    for (const auto &pen : pens) {
        canvas.setPen({.at = {},
                       .size = {int16_t(pen.width), int16_t(pen.height)},
                       .mode = Mode::Or,
                       .pattern = pen.pattern,
                       .hairline = pen.hairline});
        canvas.moveTo(h, top + 12);
        canvas.lineTo(h + 32, top + 12);
        canvas.moveTo(h, top + 24);
        canvas.lineTo(h + 32, top + 48);
        h += 46;
    }
    // Each mode on a ground of its own.
    const std::pair<Mode, const char *> modes[] = {
        {Mode::Copy, "Copy"}, {Mode::Or, "Or"}, {Mode::Invert, "Invert"}, {Mode::Clear, "Clear"}};
    for (const auto &[mode, name] : modes) {
        Saver saver(canvas);
        canvas.foreColor(0xE0C080);
        canvas.fillRect(box(h, top + 10, 40, 18), Patterns::Black);
        canvas.foreColor(0x2020C0);
        canvas.backColor(0x80FFFF);
        canvas.penNormal();
        canvas.penMode(mode);
        canvas.penPat(Patterns::Gray);
        canvas.paintRect(box(h + 6, top + 14, 28, 24));
        canvas.foreColor(Black);
        write(canvas, h, top + 50, name);
        h += 49;
    }
}

void drawPatterns(Canvas &canvas, int top) {
    heading(canvas, top, "Patterns");
    canvas.penNormal();
    for (int n = 1; n <= 64; ++n) {
        const Rect16 cell = box((n - 1) % 16 * 32 + 4, top + 10 + (n - 1) / 16 * 20, 28, 16);
        canvas.fillRect(cell, GetIndPattern(128, n));
        canvas.frameRect(cell);
    }
}

void drawShapes(Canvas &canvas, int top) {
    heading(canvas, top, "Shapes");
    const Pattern fill = GetIndPattern(128, 18);
    canvas.penSize(2, 2);
    const auto at = [top](int n) { return box(n * 52, top + 12, 44, 34); };
    canvas.frameRect(at(0));
    canvas.fillRect(at(1), fill);
    canvas.frameRoundRect(at(2), 16, 16);
    canvas.fillRoundRect(at(3), 16, 16, fill);
    canvas.frameOval(at(4));
    canvas.fillOval(at(5), fill);
    canvas.paintOval(at(6));
    const QRegion ring = QRegion(toQRect(at(7)), QRegion::Ellipse) - toQRect(insetRect(at(7), 14, 10));
    canvas.frameRgn(ring);
    canvas.fillRgn(ring.translated(52, 0), fill);

    // A button's shape: filled, its edge light towards the top-left corner and dark towards the other.
    const Rect16 r = at(9);
    const Colour face = 0xC08040;
    canvas.foreColor(face);
    canvas.fillRect(r, Patterns::Black);
    canvas.penSize(3, 3);
    for (const bool light : {true, false}) {
        Saver saver(canvas);
        const Point16 a{r.left, r.top}, b{r.right, r.bottom};
        canvas.addClip(light ? LineBand(a, b) : LineBand(b, a));
        canvas.foreColor(light ? LightenColour(face, 0x33) : DarkenColour(face, 0x33));
        canvas.frameRect(r);
    }
    canvas.foreColor(Black);
}

void drawTexts(Canvas &canvas, int top) {
    heading(canvas, top, "Texts");
    const std::pair<uint16_t, const char *> faces[] = {{Face::Plain, "Normale"},
                                                       {Face::Bold, "Grassetto"},
                                                       {Face::Italic, "Corsivo"},
                                                       {Face::Bold | Face::Italic, "Entrambi"},
                                                       {Face::Underline, "Sottolineato"},
                                                       {Face::WordUnderline, "Solo le parole"},
                                                       {Face::DoubleUnderline, "Doppio segno"},
                                                       {Face::StrikeThrough, "Barrato"},
                                                       {Face::Condensed, "Condensato"},
                                                       {Face::Extended, "Esteso"},
                                                       {Face::SmallCapitals, "Maiuscoletto"},
                                                       {Face::UpperCase, "tutte maiuscole"},
                                                       {Face::LowerCase, "MINUSCOLE"},
                                                       {Face::TitleCase, "ogni iniziale"},
                                                       {Face::Superscript, "Apice"},
                                                       {Face::Subscript, "Pedice"}};
    int n = 0;
    for (const auto &[face, text] : faces) {
        write(canvas, n % 4 * 112, top + 20 + n / 4 * 18, text, {1, 12, face});
        ++n;
    }
    n = 0;
    for (const char *font : {"Liberation Serif", "Liberation Mono", "DejaVu Sans"})
        write(canvas, n++ * 148, top + 94, font, {fontNumber(font), 14, Face::Plain});

    const std::pair<Mode, const char *> modes[] = {{Mode::Copy, "Copy"},
                                                   {Mode::Or, "Or"},
                                                   {Mode::Invert, "Invert"},
                                                   {Mode::Clear, "Clear"},
                                                   {Mode::Dimmed, "Dimmed"}};
    n = 0;
    canvas.foreColor(0xF0D0A0);
    canvas.fillRect(box(0, top + 104, 230, 9), Patterns::Black);
    canvas.foreColor(0x804000);
    for (const auto &[mode, name] : modes) {
        canvas.textMode(mode);
        write(canvas, n++ * 46, top + 115, name, {1, 12, Face::Bold});
    }
    canvas.textMode(Mode::Or);
    canvas.foreColor(Black);
}

void drawTurns(Canvas &canvas, int left, int top) {
    int h = left;
    for (const int angle : {0, 900, 1800, 2700}) {
        const bool upright = angle % 1800 == 0;
        const Rect16 area = upright ? box(h, top, 52, 18) : box(h, top, 18, 52);
        Saver saver(canvas);
        canvas.turn(angle, area);
        canvas.penNormal();
        canvas.frameRect(box(area.left, area.top, 52, 18));
        write(canvas, area.left + 4, area.top + 13, "Svolta");
        h += upright ? 58 : 24;
    }
}

void drawColours(Canvas &canvas, int top) {
    heading(canvas, top, "Colours, controls and pictures");
    for (int n = 1; n <= PaletteColours; ++n) {
        canvas.foreColor(PaletteColourAt(n));
        canvas.fillRect(box((n - 1) % PaletteColumns * 14, top + 10 + (n - 1) / PaletteColumns * 10, 13, 9),
                        Patterns::Black);
    }
    canvas.foreColor(Black);
    canvas.textStyle({1, 11, Face::Plain});
    DrawFrame3D(canvas, box(162, top + 8, 186, 86));
    DrawSeparator3D(canvas, 254, top + 12, 74, true);
    const QImage arrow = GetPictureInStrip(380, 7, 1, 2), bold = GetPictureInStrip(400, 20, 8, 2);
    const struct {
        Control control;
        Rect16 rect;
    } controls[] = {
        {{.title = "Annulla"}, box(170, top + 12, 80, 22)},
        {{.title = "OK", .pressed = true}, box(170, top + 38, 80, 22)},
        {{.title = "Elimina", .inactive = true}, box(170, top + 64, 80, 22)},
        {{.kind = Control::PopupButton, .secondPicture = arrow, .title = "Menu"}, box(260, top + 12, 80, 22)},
        {{.kind = Control::PopupList, .title = "Elenco"}, box(260, top + 38, 80, 22)},
        {{.picture = bold, .checked = true}, box(260, top + 64, 26, 22)},
        {{.picture = bold}, box(288, top + 64, 26, 22)},
        {{.kind = Control::CheckBox, .checked = true}, box(318, top + 64, 22, 22)},
    };
    for (const auto &[control, rect] : controls)
        DrawControl(canvas, control, rect);
    const double scale = 4; // sharp on paper too
    canvas.drawImage(GetPicture(400, scale), box(350, top + 12, 165, 13));
    for (int i = 0; i < 6; ++i)
        canvas.drawImage(GetPicture(520 + i, scale), box(350 + i * 16, top + 34, 12, 12));
}

void drawStyledText(Canvas &canvas, int top) {
    heading(canvas, top, "Styled text");
    const auto draw = [&](const Rect16 &area, int rotation) {
        EditRecord edit(area);
        EditSetup setup;
        setup.view = area;
        setup.rotation = rotation;
        setup.text = galleryText();
        edit.QTESetRecord(setup);
        edit.QTEDraw(area, true, canvas);
        canvas.penNormal();
        canvas.frameRect(insetRect(area, -2, -2));
    };
    draw(box(4, top + 14, 330, 205), 0);
    draw(box(344, top + 14, 170, 205), 2700);
}

} // namespace

StyledText galleryText() {
    StyledText text;
    const auto add = [&text](const char *words, CharStyle style, ParaStyle para = {}) {
        text.paras.push_back({int(text.text.size()), para});
        text.styles.push_back({int(text.text.size()), style});
        text.text += toText(QString::fromUtf8(words));
    };
    const auto more = [&text](const char *words, CharStyle style) {
        text.styles.push_back({int(text.text.size()), style});
        text.text += toText(QString::fromUtf8(words));
    };
    const CharStyle plain{.text = {1, 12, Face::Plain}, .colour = {}};
    ParaStyle centre;
    centre.alignment = JustCentre;
    add("Le città invisibili\n", {.text = {fontNumber("Liberation Serif"), 18, Face::Bold}, .colour = {}},
        centre);
    ParaStyle full;
    full.alignment = JustFull;
    full.firstLine = toFixed(18);
    add("Un testo ", plain, full);
    more("giustificato", {.text = {1, 12, Face::Italic}, .colour = toRgb(0x2020C0)});
    more(" con la prima riga rientrata, che va a capo da solo e mostra ", plain);
    more("stili", {.text = {1, 12, Face::Underline}, .colour = {}});
    more(", ", plain);
    more("colori", {.text = {1, 12, Face::Bold}, .colour = toRgb(0x208020)});
    more(" e ", plain);
    more("misure", {.text = {1, 16, Face::Plain}, .colour = {}});
    more(" diverse nella stessa riga.\n", plain);
    ParaStyle tabs;
    QTEAddTab({Tab::Left, 0, 0, 0, toFixed(20)}, tabs);
    QTEAddTab({Tab::Centre, 0, 0, 0, toFixed(110)}, tabs);
    QTEAddTab({Tab::Right, '.', 0, 0, toFixed(200)}, tabs);
    QTEAddTab({Tab::Character, 0, ',', 0, toFixed(250)}, tabs);
    add("\tPane\tal forno\tpagina 7\t1,50\n\tVino\trosso\tpagina 112\t12,345\n", plain, tabs);
    ParaStyle right;
    right.alignment = JustRight;
    right.leftIndent = toFixed(60);
    QTESetSpacingInfo(toFixed(2), LineSpacing, UnitLines, right);
    add("A destra, con\n", plain, right);
    add("righe doppie.", plain, right);
    return text;
}

void drawGallery(Canvas &canvas) {
    canvas.eraseRect(canvas.bounds());
    drawPens(canvas, 12);
    drawPatterns(canvas, 82);
    drawShapes(canvas, 190);
    drawTexts(canvas, 256);
    drawTurns(canvas, 330, 356);
    drawColours(canvas, 430);
    drawStyledText(canvas, 544);
}

} // namespace gallery
