#include "runtime/pages/setup.h"

#include "runtime/pages/labels.h"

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
    return in.ok() && margins.left >= 0 && margins.top >= 0 && margins.right >= 0 && margins.bottom >= 0 &&
           margins.left + margins.right < setup.width && margins.top + margins.bottom < setup.height;
}

// In former files each bit is a part of the paper that a step does not name.
constexpr uint8_t NoPaper = 15;

int16_t soundScale(int scale) {
    return int16_t(std::clamp(scale, 10, 400));
}

// Former programs read no further than the printer's name.
Bytes toDevice(const Setup &setup) {
    ByteWriter out;
    out.raw(OurMark);
    writeSheet(out, setup);
    return out.pstr(setup.printer).u8(setup.hasPaper ? 0 : NoPaper).bytes();
}

void fromDevice(std::string_view device, Setup &setup) {
    if (!device.starts_with(OurMark)) return;
    ByteReader in(device);
    Setup read;
    in.skip(OurMark.size());
    const bool isSound = readSheet(in, read);
    read.printer = in.pstr();
    if (!isSound || !in.ok()) return;
    read.hasPaper = (in.u8() & NoPaper) != NoPaper;
    read.print = setup.print;
    setup = read;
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
    return {height, width, margins, true};
}

Options Setup::options(const Layout &layout) const {
    const bool isFixed = hasStickers(layout);
    return {.emptyFields = EmptyFields(std::clamp<int>(print.blankStyle, AsShown, WithBaselines)),
            .sheet = isFixed ? Sheet() : sheet(),
            .scale = isFixed ? 100 : print.scale,
            .firstNumber = print.firstPageNumber + 1};
}

Answer<Setup> readSetup(FileSlot slot, const Bytes &key) {
    PageSetup stored;
    if (!DBGetPageSetup(slot, key, stored)) return {};
    Setup setup;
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
    return chosen ? *chosen : readSetup(file, at::PageSetup).valueOr(Setup());
}

Failure setSetup(Document &document, const Setup &setup) {
    if (setup == setupOf(document)) return {};
    Action action;
    if (const Failure failed = writeSetup(document.lists(), at::PageSetup, setup)) return failed;
    return action.commit();
}

Setup completed(Document &document, Setup step) {
    const Setup file = setupOf(document);
    if (!std::exchange(step.hasPaper, true)) step.takePaper(file);
    if (step.printer.empty()) step.printer = file.printer;
    return step;
}

Kind possibleKind(Document &document, int kind) {
    if (kind == EmptyForm) return EmptyForm;
    if (RecordCursor(document, AllRecords).count() == 0) return Nothing;
    return kind == CurrentRecord ? CurrentRecord : FoundRecords;
}

} // namespace pages
