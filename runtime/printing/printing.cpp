#include "runtime/printing/printing.h"

#include "runtime/printing/printdialogs.h"
#include "runtime/windows/menucommands.h"

#include <algorithm>
#include <set>

namespace printing {
namespace {

constexpr int PrintProgress = 622;

Refresh refresh;

// A file or a script may name a printer. Else, or where that one is not to be had, the user's is taken.
Setup withPrinter(Setup setup) {
    if (setup.printer.empty() || !pages::hasPrinter(setup.printer)) setup.printer = pages::usualOrOwn();
    return setup;
}

Setup setupOf(Document &document) {
    return withPrinter(pages::setupOf(document));
}

Failure setupCommand(CommandCall &call) {
    Document &document = call.window->document();
    Setup setup = setupOf(document);
    if (showsDialog(call)) {
        const Text offered = setup.printer;
        if (!askPaper(setup)) return Fail::Stopped;
        // One that is chosen here is for all files.
        const bool chooses = setup.printer != offered;
        if (chooses) pages::setUsualPrinter(setup.printer);
        setup.printer = chooses ? Text() : pages::setupOf(document).printer;
        if (const Failure failure = pages::setSetup(document, setup)) return failure;
    }
    call.window->recordsChanged(); // in preview the pages are others
    return {};
}

// What paper lacks then, nobody would notice.
void tellMissingFiles(DocumentWindow &window) {
    Document &document = window.document();
    const Layout &layout = window.layout();
    const auto isPrinted = [&](int object) { return !(layout.objects[size_t(object)].options & NotPrinted); };
    std::set<Bytes> relationships, told;
    for (const auto &[names, objects] : layout.derived.ofField)
        if (std::ranges::any_of(objects, isPrinted)) relationships.insert(names.first);
    for (const Bytes &each : relationships) {
        const Answer<Relationship> through = relationship(document, each);
        if (through && !relatedDocument(document, each) && told.insert(through->file).second)
            questions().report(missingFile(document, each));
    }
    // A person knows now, and it is printed all the same: no script has failed by that.
    if (!told.empty() && !dialogs::doesScriptHearErrors()) dialogs::noteError(0);
}

Failure printNow(DocumentWindow &window, const Setup &setup, const Bytes &pdf, bool byPerson = true) {
    Document &document = window.document();
    const PrintSettings &print = setup.print;
    if (!print.toFile && !pages::hasPrinter(setup.printer)) return Fail::PrinterMissing;

    pages::Options options = setup.options(window.layout());
    options.kind = pages::possibleKind(document, print.printKind);
    if (options.kind == pages::FoundRecords)
        if (const Failure failure = gatherGroups(window)) return failure;
    options.current = window.cursor();
    if (byPerson) options.current.goTo(window.recordOnPage()); // in preview a person means what is seen
    if (options.kind == pages::Nothing) return Fail::MayNotPrint;
    if (options.kind != pages::EmptyForm) tellMissingFiles(window);
    if (refresh && setup.updatesLinks && options.kind != pages::EmptyForm)
        refresh(window, options.kind == pages::FoundRecords ? Bytes() : options.current.record());
    pages::Range range{.copies = print.copies, .collated = print.collate};
    if (!print.allPages) {
        range.first = print.firstPage;
        range.last = print.lastPage;
    }
    const std::unique_ptr<Progress> progress = questions().progress(PrintProgress, 0, true);
    pages::Pages pages(document, window.layout(), options);
    const auto output = print.toFile ? pages::toPdf(pdf) : pages::toPrinter(setup.printer);
    return pages::print(pages, *output, document.title(), options, range, progress.get());
}

Failure printCommand(CommandCall &call) {
    Document &document = call.window->document();
    const auto saidBy = [&](const Bytes &script) {
        return script.empty() ? Answer<Setup>() : pages::readSetup(document.read(), script + at::PageSetup);
    };
    // What a step names is for its own job.
    const Answer<Setup> named = saidBy(call.options & Step::RestoresSettings ? keptByScript() : Bytes());
    Setup setup = withPrinter(named ? pages::completed(document, *named) : pages::setupOf(document));
    Bytes pdf = ownPdf(document);
    const bool asks = call.item != Do::PrintAtOnce.item && showsDialog(call);
    if (asks) {
        const bool isLost = setup.printer.empty() && !pages::hasPrinter(pages::usualPrinter());
        if (!askPrint(*call.window, setup, pdf)) return Fail::Stopped;
        if (isLost && !setup.printer.empty()) pages::setUsualPrinter(setup.printer);
        // A paused script goes on with what it had found.
        if (call.item == Do::Print.item && !named && !isAnyPaused()) {
            Setup kept = setup;
            kept.printer = pages::setupOf(document).printer; // the chosen one is for this job
            if (const Failure failure = pages::setSetup(document, kept)) return failure;
        }
    } else {
        // A person's PDF is replaced only where the person says so; a script finds its own where it was.
        const Answer<Setup> said = named ? named : saidBy(broughtFrom(document, Setting::PageSetup));
        setup.print.toFile = said && said->print.toFile;
    }
    return printNow(*call.window, setup, pdf, asks || call.step == 0);
}

bool canPrint(const CommandCall &call) {
    return call.window->mode() != Find && call.window->access() != NoAccess;
}

} // namespace

void beforePrinting(Refresh wanted) {
    refresh = std::move(wanted);
}

Failure printFile(Document &document) {
    DocumentWindow &window = showDocument(document);
    if (!document.may(PrivilegePrint) || window.access() == NoAccess) return Fail::MayNotPrint;
    Setup setup = setupOf(document);
    Bytes pdf;
    return askPrint(window, setup, pdf) ? printNow(window, setup, pdf) : Failure(Fail::Stopped);
}

void install() {
    using namespace Needs;
    constexpr uint32_t Paper = Needs::Window | Needs::Print;
    static const CommandRow rows[] = {
        {Do::PageSetup, Needs::Window, Leave::Record, nullptr, setupCommand, nullptr},
        {Do::Print, Paper, Leave::Record, canPrint, printCommand, nullptr},
        {Do::PrintAtOnce, Paper, Leave::Record, canPrint, printCommand, nullptr},
        {Do::PrintOnce, Paper, Leave::Record, canPrint, printCommand, nullptr},
    };
    addCommands(rows);
    static const StepRow steps[] = {
        {.code = Step::PageSetup, .restores = Setting::PageSetup},
    };
    addSteps(steps);
}

} // namespace printing
