#include "runtime/pages/setup.h"

#include "runtime/pages/labels.h"

#include <QDir>
#include <QLocale>

namespace pages {
namespace {

constexpr std::string_view OurMark = "VPG1"; // other device settings are a driver's, of another computer

void writeSheet(ByteWriter &out, const Setup &setup) {
    out.u16(uint16_t(setup.width)).u16(uint16_t(setup.height));
    for (const int16_t margin :
         {setup.margins.left, setup.margins.top, setup.margins.right, setup.margins.bottom})
        out.u16(uint16_t(margin));
}

bool readSheet(ByteReader &in, Setup &setup) {
    Rect16 &margins = setup.margins;
    setup.width = in.u16();
    setup.height = in.u16();
    for (int16_t *margin : {&margins.left, &margins.top, &margins.right, &margins.bottom})
        *margin = in.i16();
    return in.ok() && setup.width >= 72 && setup.height >= 72 && margins.left >= 0 && margins.top >= 0 &&
           margins.right >= 0 && margins.bottom >= 0 && margins.left + margins.right < setup.width &&
           margins.top + margins.bottom < setup.height;
}

Bytes paperOf(const Setup &setup) {
    ByteWriter out;
    writeSheet(out, setup);
    return out.u8(setup.print.portrait).u16(uint16_t(setup.print.scale)).bytes();
}

// Former programs read no further than the printer's name.
Bytes toDevice(const Setup &setup) {
    ByteWriter out;
    out.raw(OurMark);
    writeSheet(out, setup);
    return out.pstr(setup.printer).u8(setup.unsaid).pstr(setup.own).bytes();
}

void fromDevice(std::string_view device, Setup &setup) {
    if (!device.starts_with(OurMark)) return;
    ByteReader in(device);
    Setup read;
    in.skip(OurMark.size());
    const bool isSound = readSheet(in, read);
    read.printer = in.pstr();
    if (!isSound || !in.ok()) return;
    read.unsaid = in.u8();
    read.own = in.pstr();
    read.print = setup.print;
    setup = read;
}

int16_t soundScale(int scale) {
    return int16_t(std::clamp(scale, 10, 400));
}

Setup withOwnPaper(const Setup &file) {
    Setup own = file;
    ByteReader in(file.own);
    if (!readSheet(in, own)) return file;
    own.print.portrait = in.u8();
    own.print.scale = soundScale(in.i16());
    return own;
}

void complete(Setup &step, const Setup &file) {
    const Setup paper = withOwnPaper(file);
    if (step.unsaid & Setup::Size) std::tie(step.width, step.height) = std::tie(paper.width, paper.height);
    if (step.unsaid & Setup::Direction) step.print.portrait = paper.print.portrait;
    if (step.unsaid & Setup::Margins) step.margins = paper.margins;
    if (step.unsaid & Setup::Scale) step.print.scale = paper.print.scale;
    if (step.unsaid & Setup::Printer) step.printer = file.printer;
    step.unsaid = 0;
}

Setup defaults() {
    Setup setup;
    if (QLocale::system().measurementSystem() == QLocale::ImperialUSSystem)
        setup.width = 612, setup.height = 792;
    return setup;
}

// Below the solution's folder a PDF's place is told as seen from there: a copied folder has its own.
Bytes storedPlace(const Document &document, const Bytes &pdf) {
    const QString seen =
        QDir(QString::fromStdString(folderForFiles(document))).relativeFilePath(QString::fromStdString(pdf));
    return seen.startsWith("../") ? pdf : seen.toStdString();
}

Bytes placeStored(const Document &document, const Bytes &pdf) {
    if (pdf.empty() || pdf[0] == '/') return pdf;
    return folderForFiles(document) + '/' + pdf;
}

Bytes lastPdf(Document &document) {
    FileSlot own = document.lists(), file = document.read();
    Bytes pdf;
    if (!DBBigGet(own, at::LastPdf, pdf)) DBBigGet(file, at::LastPdf, pdf);
    return pdf;
}

} // namespace

void Setup::takePaper(const Setup &from) {
    width = from.width;
    height = from.height;
    margins = from.margins;
    print.portrait = from.print.portrait;
    print.scale = from.print.scale;
}

Sheet Setup::sheet() const {
    if (print.portrait) return {width, height, margins};
    return {height, width, margins};
}

Options Setup::options(const Layout &layout) const {
    const int ofLabels = scaleOfLabels(layout, print.scale);
    return {.emptyFields = EmptyFields(std::clamp<int>(print.blankStyle, AsShown, WithBaselines)),
            .sheet = ofLabels ? Sheet() : sheet(),
            .scale = ofLabels ? ofLabels : print.scale,
            .firstNumber = print.firstPageNumber + 1};
}

bool Setup::operator==(const Setup &other) const {
    const auto stored = [](const Setup &setup) {
        const PrintSettings &p = setup.print;
        return std::tuple(toDevice(setup), p.firstPageNumber, p.printKind, p.blankStyle, p.firstPage,
                          p.lastPage, p.copies, p.scale, p.portrait, p.allPages, p.toFile, p.collate,
                          setup.updatesLinks);
    };
    return stored(*this) == stored(other);
}

Answer<Setup> readSetup(FileSlot slot, const Bytes &key) {
    PageSetup stored;
    if (!DBGetPageSetup(slot, key, stored)) return {};
    Setup setup = defaults();
    setup.print = stored.settings;
    fromDevice(stored.device, setup);
    setup.updatesLinks = stored.recordBox;
    setup.print.scale = soundScale(setup.print.scale);
    setup.print.copies = std::max<int16_t>(1, setup.print.copies);
    return setup;
}

Failure writeSetup(FileSlot slot, const Bytes &key, const Setup &setup) {
    PageSetup stored;
    DBGetPageSetup(slot, key, stored);
    stored.settings = setup.print;
    const Sheet sheet = setup.sheet();
    stored.printable = {0, 0, int16_t(sheet.width - sheet.margins.left - sheet.margins.right),
                        int16_t(sheet.height - sheet.margins.top - sheet.margins.bottom)};
    stored.recordBox = setup.updatesLinks;
    stored.device = toDevice(setup);
    return failureUnless(bool(DBPutPageSetup(slot, key, stored)));
}

Setup setupOf(Document &document) {
    // A read-only file's own holds until another one is chosen, which lies beside it then.
    FileSlot own = document.lists(), file = document.read();
    const Answer<Setup> chosen = readSetup(own, at::PageSetup);
    Setup setup = chosen ? *chosen : readSetup(file, at::PageSetup).valueOr(defaults());
    setup.pdf = placeStored(document, lastPdf(document));
    setup.unsaid = 0; // former programs put a step's setup here as it is
    return setup;
}

Failure setSetup(Document &document, const Setup &setup) {
    const Bytes pdf = setup.pdf.empty() ? Bytes() : storedPlace(document, setup.pdf);
    if (setup == setupOf(document) && pdf == lastPdf(document)) return {};
    Action action;
    FileSlot slot = document.lists();
    if (const Failure failed = writeSetup(slot, at::PageSetup, setup)) return failed;
    if (!pdf.empty() && !DBBigPut(slot, at::LastPdf, pdf)) return engineFailure();
    return action.commit();
}

Failure beginJob(Document &document, Setup &step) {
    Setup file = setupOf(document);
    complete(step, file);
    if (file.own.empty()) file.own = paperOf(file);
    file.takePaper(step);
    if (file.own == paperOf(file)) file.own.clear();
    return setSetup(document, file);
}

Kind possibleKind(Document &document, int kind) {
    if (kind == EmptyForm) return EmptyForm;
    if (RecordCursor(document, AllRecords).count() == 0) return Nothing;
    return kind == CurrentRecord ? CurrentRecord : FoundRecords;
}

} // namespace pages
