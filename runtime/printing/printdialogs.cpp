#include "runtime/printing/printdialogs.h"

#include <QFileInfo>
#include <QPageSize>
#include <QPrinterInfo>
#include <cmath>

namespace printing {
namespace {

constexpr double PointsInMillimetre = 72 / 25.4;

struct Paper {
    const char *name;
    int width, height; // in points
};
constexpr Paper Papers[] = {{"A4 (210 x 297 mm)", 595, 842},
                            {"A5 (148 x 210 mm)", 420, 595},
                            {"A3 (297 x 420 mm)", 842, 1191},
                            {"Letter (216 x 279 mm)", 612, 792},
                            {"Legal (216 x 356 mm)", 612, 1008}};

// ---- Page setup

enum PaperItem { OK = 1, Cancel, SizeMenu, Upright, Across, Scale, FirstMargin }; // left, top, right, bottom

int16_t *marginsOf(Setup &setup, int index) {
    Rect16 &m = setup.margins;
    int16_t *all[] = {&m.left, &m.top, &m.right, &m.bottom};
    return all[index];
}

void showPaper(dialogs::Dialog &dialog, Setup &setup) {
    std::vector<dialogs::Dialog::Choice> sizes;
    int chosen = 0;
    for (const Paper &paper : Papers) {
        sizes.push_back(paper.name);
        if (paper.width == setup.width && paper.height == setup.height) chosen = int(sizes.size());
    }
    if (chosen == 0) { // of another computer
        const auto millimetres = [](int points) {
            return std::to_string(int(std::lround(points / PointsInMillimetre)));
        };
        sizes.push_back(millimetres(setup.width) + " x " + millimetres(setup.height) + " mm");
        chosen = int(sizes.size());
    }
    dialog.setChoices(SizeMenu, sizes, chosen);
    dialog.setChecked(setup.print.portrait ? Upright : Across);
    dialog.setRange(Scale, 10, 400);
    dialog.setNumber(Scale, setup.print.scale);
    for (int i = 0; i < 4; ++i) {
        dialog.setRealRange(FirstMargin + i, 0, 100, 1);
        dialog.setReal(FirstMargin + i, std::round(*marginsOf(setup, i) / PointsInMillimetre * 10) / 10);
    }
}

void readPaper(const dialogs::Dialog &dialog, Setup &setup) {
    const int size = dialog.choice(SizeMenu);
    if (size >= 1 && size <= int(std::size(Papers))) {
        setup.width = Papers[size - 1].width;
        setup.height = Papers[size - 1].height;
    }
    setup.print.portrait = dialog.checked(Upright);
    setup.print.scale = int16_t(dialog.number(Scale));
    for (int i = 0; i < 4; ++i)
        *marginsOf(setup, i) = int16_t(std::lround(dialog.real(FirstMargin + i) * PointsInMillimetre));
}

// ---- Print

enum PrintItem {
    PrinterMenu = 3,
    Kinds,
    Styles,
    AllPages,
    SomePages,
    FromPage,
    ToPage,
    Copies,
    Collated,
    FirstNumber,
    UpdateLinks = 1042
};
constexpr int KindTexts = 620, StyleTexts = 621; // 4: a PDF file
constexpr int MostPages = 32767;

std::vector<dialogs::Dialog::Choice> textsOf(int list, int count) {
    std::vector<dialogs::Dialog::Choice> texts;
    for (int i = 1; i <= count; ++i)
        texts.push_back(GetIndString(list, i));
    return texts;
}

class PrintDialog {
public:
    PrintDialog(DocumentWindow &window, Setup &setup)
        : m_setup(setup), m_isWritable(!window.document().readOnly()) {
        std::vector<dialogs::Dialog::Choice> printers;
        for (const QString &name : QPrinterInfo::availablePrinterNames())
            m_printers.push_back(toText(name));
        for (const Text &name : m_printers)
            printers.push_back(name);
        printers.push_back(GetIndString(KindTexts, 4));
        const Text wanted =
            setup.printer.empty() ? toText(QPrinterInfo::defaultPrinterName()) : setup.printer;
        const auto found = std::ranges::find(m_printers, wanted);
        const bool toFile = setup.print.toFile || found == m_printers.end();
        m_dialog.setChoices(PrinterMenu, printers,
                            toFile ? int(printers.size()) : int(found - m_printers.begin()) + 1);

        std::vector<dialogs::Dialog::Choice> kinds = textsOf(KindTexts, 3);
        kinds[pages::FoundRecords - 1].enabled =
            RecordCursor(window.document(), shownList(window.document())).count() > 0;
        kinds[pages::CurrentRecord - 1].enabled = window.mode() != Find && window.cursor().number() > 0;
        int kind = pages::possibleKind(window.document(), setup.print.printKind);
        if (!kinds[size_t(kind) - 1].enabled) kind = pages::EmptyForm;
        m_dialog.setChoices(Kinds, kinds, kind);
        m_dialog.setChoices(Styles, textsOf(StyleTexts, 3), std::clamp<int>(setup.print.blankStyle, 1, 3));

        m_dialog.setChecked(setup.print.allPages ? AllPages : SomePages);
        for (const int item : {FromPage, ToPage})
            m_dialog.setRange(item, 1, MostPages);
        m_dialog.setNumber(FromPage, std::max<int>(1, setup.print.firstPage));
        m_dialog.setNumber(ToPage, std::max<int>(1, setup.print.lastPage));
        m_dialog.setRange(Copies, 1, 999);
        m_dialog.setNumber(Copies, setup.print.copies);
        m_dialog.setChecked(Collated, setup.print.collate);
        m_dialog.setRange(FirstNumber, 1, 999'999);
        m_dialog.setNumber(FirstNumber, setup.print.firstPageNumber + 1);
        m_dialog.setChecked(UpdateLinks, m_isWritable && setup.updatesLinks);
        update();
    }

    bool run() {
        for (int item = 0; (item = m_dialog.next()) != Cancel;) {
            if (item == FromPage || item == ToPage) m_dialog.setChecked(SomePages);
            update();
            if (item != OK) continue;
            read();
            if (!m_setup.print.toFile || askFile()) return true;
        }
        return false;
    }

private:
    bool toFile() const { return m_dialog.choice(PrinterMenu) > int(m_printers.size()); }

    void update() {
        const bool single = m_dialog.choice(Kinds) != pages::FoundRecords;
        m_dialog.setVisible(Styles, m_dialog.choice(Kinds) == pages::EmptyForm);
        for (const int item : {FromPage, ToPage})
            m_dialog.enable(item, m_dialog.checked(SomePages));
        m_dialog.enable(Collated, m_dialog.number(Copies) > 1 && !(single && m_dialog.checked(AllPages)));
        m_dialog.enable(UpdateLinks, m_isWritable && m_dialog.choice(Kinds) != pages::EmptyForm);
    }

    void read() {
        PrintSettings &print = m_setup.print;
        print.toFile = toFile();
        if (!print.toFile) m_setup.printer = m_printers[size_t(m_dialog.choice(PrinterMenu)) - 1];
        print.printKind = uint8_t(m_dialog.choice(Kinds));
        print.blankStyle = uint8_t(m_dialog.choice(Styles));
        print.allPages = m_dialog.checked(AllPages);
        print.firstPage = int16_t(m_dialog.number(FromPage));
        print.lastPage = int16_t(m_dialog.number(ToPage));
        print.copies = int16_t(m_dialog.number(Copies));
        print.collate = m_dialog.checked(Collated);
        print.firstPageNumber = m_dialog.number(FirstNumber) - 1;
        if (m_dialog.isEnabled(UpdateLinks)) m_setup.updatesLinks = m_dialog.checked(UpdateLinks);
    }

    bool askFile() {
        for (std::string proposed = m_setup.pdf;;) {
            std::string path = questions().saveFile(GetIndString(KindTexts, 5), proposed, "PDF (*.pdf)");
            if (path.empty()) return false;
            // What follows the last point of a name may be a part of a date.
            const bool named = QString::fromStdString(path).endsWith(".pdf", Qt::CaseInsensitive);
            if (!named) path += ".pdf";
            if (named || !QFileInfo::exists(QString::fromStdString(path))) {
                m_setup.pdf = path;
                return true;
            }
            proposed = path; // the dialog asks whether it may be replaced
        }
    }

    Setup &m_setup;
    bool m_isWritable;
    std::vector<Text> m_printers;
    dialogs::Dialog m_dialog{620};
};

} // namespace

bool askPaper(Setup &setup) {
    dialogs::Dialog dialog(621);
    Setup chosen = setup;
    showPaper(dialog, chosen);
    for (int item = 0; (item = dialog.next()) != Cancel;) {
        if (item != OK) continue;
        readPaper(dialog, chosen);
        const pages::Sheet sheet = chosen.sheet();
        constexpr int Least = 72; // points that have to be left
        if (sheet.margins.left + sheet.margins.right + Least > sheet.width ||
            sheet.margins.top + sheet.margins.bottom + Least > sheet.height) {
            questions().report(Fail::NoRoomOnPage);
            continue;
        }
        setup = chosen;
        return true;
    }
    return false;
}

bool askPrint(DocumentWindow &window, Setup &setup) {
    Setup chosen = setup;
    if (chosen.pdf.empty()) {
        const Document &document = window.document();
        chosen.pdf = folderForFiles(document) + '/' + toQString(document.title()).toStdString() + ".pdf";
    }
    if (!PrintDialog(window, chosen).run()) return false;
    setup = chosen;
    return true;
}

} // namespace printing
