#include "runtime/printing/printdialogs.h"

#include "platform/printers/printers.h"

#include <QFileInfo>
#include <QPrinterInfo>
#include <cmath>

namespace printing {
namespace {

constexpr double PointsInMillimetre = 72 / 25.4;

struct Paper {
    Text name;
    QSize size; // in points
};
const std::vector<Paper> Papers{{"A4 (210 x 297 mm)", {595, 842}},
                                {"A5 (148 x 210 mm)", {420, 595}},
                                {"A3 (297 x 420 mm)", {842, 1191}},
                                {"Letter (216 x 279 mm)", {612, 792}},
                                {"Legal (216 x 356 mm)", {612, 1008}}};

constexpr int KindTexts = 620, StyleTexts = 621; // 4: a PDF file

std::vector<dialogs::Dialog::Choice> textsOf(int list, int count) {
    std::vector<dialogs::Dialog::Choice> texts;
    for (int i = 1; i <= count; ++i)
        texts.push_back(GetIndString(list, i));
    return texts;
}

// A menu of printers. Its last choice is a PDF file.
class PrinterChoice {
public:
    PrinterChoice(dialogs::Dialog &dialog, int item, const Setup &setup) : m_dialog(dialog), m_item(item) {
        std::vector<dialogs::Dialog::Choice> choices;
        for (const QString &name : QPrinterInfo::availablePrinterNames())
            choices.push_back(m_printers.emplace_back(toText(name)));
        choices.push_back(GetIndString(KindTexts, 4));
        m_offered = setup.printer.empty() ? toText(QPrinterInfo::defaultPrinterName()) : setup.printer;
        const auto found = std::ranges::find(m_printers, m_offered);
        const bool toFile = setup.print.toFile || found == m_printers.end();
        dialog.setChoices(item, choices, toFile ? int(choices.size()) : int(found - m_printers.begin()) + 1);
    }
    bool hasAny() const { return !m_printers.empty(); }
    Text name() const { // empty: a PDF file
        const size_t chosen = size_t(m_dialog.choice(m_item));
        return chosen > m_printers.size() ? Text() : m_printers[chosen - 1];
    }
    void read(Setup &setup) const {
        const Text chosen = name();
        setup.print.toFile = chosen.empty();
        // What was offered stays as it was said: the computer's own choice may be another one tomorrow.
        if (!setup.print.toFile && chosen != m_offered) setup.printer = chosen;
    }

private:
    dialogs::Dialog &m_dialog;
    const int m_item;
    std::vector<Text> m_printers;
    Text m_offered;
};

// ---- Page setup

enum PaperItem {
    OK = 1,
    Cancel,
    SizeMenu,
    Upright,
    Across,
    Scale,
    FirstMargin, // left, top, right, bottom
    PaperPrinter = 11
};

int16_t &marginOf(Rect16 &margins, int index) {
    int16_t *const all[] = {&margins.left, &margins.top, &margins.right, &margins.bottom};
    return *all[index];
}

// Papers that everybody knows, those that the printer has besides, and the one that is chosen.
std::vector<Paper> offerPapers(dialogs::Dialog &dialog, const Text &printer, QSize chosen) {
    std::vector<Paper> papers = Papers;
    const auto add = [&](QSize size) {
        if (std::ranges::find(papers, size, &Paper::size) != papers.end()) return;
        const auto millimetres = [](int points) {
            return std::to_string(int(std::lround(points / PointsInMillimetre)));
        };
        papers.push_back({millimetres(size.width()) + " x " + millimetres(size.height()) + " mm", size});
    };
    for (const printers::Papers::Paper &each : printers::papersOf(toQString(printer)).known)
        add(each.size.toSize());
    add(chosen);
    std::vector<dialogs::Dialog::Choice> names;
    for (const Paper &paper : papers)
        names.push_back(paper.name);
    dialog.setChoices(SizeMenu, names,
                      int(std::ranges::find(papers, chosen, &Paper::size) - papers.begin()) + 1);
    return papers;
}

void showPaper(dialogs::Dialog &dialog, const Setup &setup) {
    dialog.setChecked(setup.print.portrait ? Upright : Across);
    dialog.setRange(Scale, 10, 400);
    dialog.setNumber(Scale, setup.print.scale);
    for (int i = 0; i < 4; ++i) {
        Rect16 margins = setup.margins;
        dialog.setRealRange(FirstMargin + i, 0, 100, 1);
        dialog.setReal(FirstMargin + i, std::round(marginOf(margins, i) / PointsInMillimetre * 10) / 10);
    }
}

void readPaper(const dialogs::Dialog &dialog, QSize size, Setup &setup) {
    setup.width = size.width();
    setup.height = size.height();
    setup.print.portrait = dialog.checked(Upright);
    setup.print.scale = int16_t(dialog.number(Scale));
    for (int i = 0; i < 4; ++i)
        marginOf(setup.margins, i) = int16_t(std::lround(dialog.real(FirstMargin + i) * PointsInMillimetre));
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
constexpr int MostPages = 32767;

QString lastFolder; // of a PDF, until the program ends

// Not the name that scripts take: they replace that file unasked.
Bytes proposedPdf(DocumentWindow &window) {
    const Document &document = window.document();
    const QString beside = QString::fromStdString(folderForFiles(document)),
                  name = toQString(document.title() + " - " + window.layout().name).replace('/', '-');
    return ((QFileInfo(lastFolder).isDir() ? lastFolder : beside) + '/' + name + ".pdf").toStdString();
}

class PrintDialog {
public:
    PrintDialog(DocumentWindow &window, Setup &setup, Bytes &pdf)
        : m_setup(setup), m_pdf(pdf), m_proposed(proposedPdf(window)),
          m_isWritable(!window.document().readOnly()) {
        std::vector<dialogs::Dialog::Choice> kinds = textsOf(KindTexts, 3);
        kinds[pages::FoundRecords - 1].enabled =
            RecordCursor(window.document(), shownList(window.document())).count() > 0;
        kinds[pages::CurrentRecord - 1].enabled = window.mode() != Find && window.cursor().number() > 0;
        // Nobody gets an empty form who has not chosen it.
        const int wanted = std::clamp<int>(setup.print.printKind, pages::FoundRecords, pages::EmptyForm);
        m_dialog.setChoices(Kinds, kinds, kinds[size_t(wanted) - 1].enabled ? wanted : pages::FoundRecords);
        m_hasRecords = kinds[pages::FoundRecords - 1].enabled;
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
            if (item == SomePages) m_dialog.selectText(FromPage); // its first number is typed next
            if (item != OK) continue;
            if (m_dialog.choice(Kinds) == pages::FoundRecords && !m_hasRecords) {
                questions().report(Fail::MayNotPrint);
                continue;
            }
            read();
            if (!m_setup.print.toFile || askFile()) return true;
        }
        return false;
    }

private:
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
        m_printer.read(m_setup);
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
        const std::string path = questions().saveFile(GetIndString(KindTexts, 5), m_proposed, "PDF (*.pdf)");
        if (path.empty()) return false;
        m_pdf = path;
        lastFolder = QFileInfo(QString::fromStdString(path)).path();
        return true;
    }

    Setup &m_setup;
    Bytes &m_pdf;
    const Bytes m_proposed;
    bool m_isWritable, m_hasRecords = false;
    dialogs::Dialog m_dialog{620};
    PrinterChoice m_printer{m_dialog, PrinterMenu, m_setup};
};

} // namespace

bool askPaper(Setup &setup) {
    dialogs::Dialog dialog(621);
    Setup chosen = setup;
    const PrinterChoice printer(dialog, PaperPrinter, chosen);
    std::vector<Paper> papers = offerPapers(dialog, printer.name(), {setup.width, setup.height});
    showPaper(dialog, setup);
    for (int item = 0; (item = dialog.next()) != Cancel;) {
        const QSize size = papers[size_t(dialog.choice(SizeMenu)) - 1].size;
        if (item == PaperPrinter) papers = offerPapers(dialog, printer.name(), size);
        if (item != OK) continue;
        if (printer.hasAny()) printer.read(chosen);
        readPaper(dialog, size, chosen);
        const pages::Sheet sheet = chosen.sheet();
        constexpr int Least = 20; // points that have to be left: lower pages hold no record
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

bool askPrint(DocumentWindow &window, Setup &setup, Bytes &pdf) {
    Setup chosen = setup;
    if (!PrintDialog(window, chosen, pdf).run()) return false;
    setup = chosen;
    return true;
}

} // namespace printing
