// Each step in each of its forms: what README.md says of it, and what a script then stores.
#include "tools/tbmake/maker.h"

#include "runtime/documents/fields.h"
#include "runtime/documents/relationships.h"
#include "runtime/documents/scripts.h"
#include "runtime/documents/stepparameters.h"
#include "runtime/layouts/layouts.h"

#include <QFile>
#include <QRegularExpression>
#include <QTemporaryDir>
#include <gtest/gtest.h>

using namespace documents;

namespace {

struct Form {
    const char *words;
    Step::Code code;
    uint32_t options = 0;
    Text name = {};        // with Step::InField a field's name, else as it is stored
    Bytes parameters = {}; // empty: not compared
};

constexpr uint32_t InField = Step::InField, Named = Step::HasName, File = Step::HasFile,
                   Kept = Step::RestoresSettings, Quiet = Step::WithoutDialog, All = Step::SelectsAll,
                   Refresh = Step::Refreshes, Exits = Step::ExitsLoop, Others = Step::PerformsOthers,
                   Both = Step::FirstChoice | Step::SecondChoice;

Text number(char kind, char value) {
    return {kind, 0, 0, 0, value};
}
Bytes replaced(Replacement::Kind kind, const Text &first = "1", int step = 1, bool keepsNext = false) {
    Replacement made;
    made.kind = kind;
    made.first = first;
    made.step = step;
    made.asField = first == "1";
    made.keepsNext = keepsNext || (kind == Replacement::Serials && made.asField);
    return toStored(made);
}

const std::vector<Form> &forms() {
    static const std::vector<Form> all = {
        {"perform Incassa", Step::PerformScript, Named | Others},
        {"perform Incassa in Righe.TB3", Step::PerformScript, Named | Others | File},
        {"perform Incassa alone", Step::PerformScript, Named},
        {"perform Incassa replacing paused", Step::PerformScript, Named | Others | Step::ReplacesPaused},
        {"perform Incassa resuming paused", Step::PerformScript, Named | Others | Step::ResumesPaused},
        {"perform Incassa halting paused", Step::PerformScript, Named | Others | Step::HaltsPaused},
        {"pause", Step::Pause},
        {"pause 5", Step::Pause},
        {"pause by Prezzo", Step::Pause},
        {"exit script", Step::ExitScript},
        {"halt", Step::HaltScript},
        {"allow stop off", Step::AllowStop},
        {"capture errors on", Step::CaptureErrors, Step::SwitchedOn},
        {"remark Nota", Step::Remark, 0, {}, "Nota"},
        {"go to layout Scheda", Step::GoToLayout, Named},
        {"go to layout by Prezzo and refresh", Step::GoToLayout, InField | Refresh, "Prezzo"},
        {"go to layout original", Step::GoToLayout},
        {"go to record first", Step::GoToRecord, Named, "\1"},
        {"go to record last", Step::GoToRecord, Named, "\2"},
        {"go to record previous", Step::GoToRecord, Named, "\3"},
        {"go to record next or exit loop", Step::GoToRecord, Named | Exits, "\4"},
        {"go to record 5", Step::GoToRecord, Named | Quiet, number(5, 5)},
        {"go to record 5 with dialog", Step::GoToRecord, Named, number(5, 5)},
        {"go to record ask", Step::GoToRecord, Named, number(5, 1)},
        {"go to record by Prezzo or exit loop", Step::GoToRecord, InField | Exits, "Prezzo"},
        {"go to record 5 or exit loop", Step::GoToRecord, Named | Quiet | Exits, number(5, 5)},
        {"go to row next or exit loop", Step::GoToRow, Named | Exits, "\4"},
        {"go to row last all", Step::GoToRow, Named | All, "\2"},
        {"go to field Nome", Step::GoToField, InField, "Nome"},
        {"go to field Nome all and refresh", Step::GoToField, InField | All | Refresh, "Nome"},
        {"go to field", Step::GoToField},
        {"go to related Righe", Step::GoToRelated, Named},
        {"go to related Righe only", Step::GoToRelated, Named | Step::OnlyRelated},
        {"new record", Step::NewRecord},
        {"duplicate record", Step::DuplicateRecord},
        {"delete record", Step::DeleteRecord},
        {"delete all records", Step::DeleteAllRecords},
        {"revert record", Step::RevertRecord},
        {"browse", Step::BrowseMode},
        {"find mode", Step::FindMode},
        {"preview", Step::PreviewMode},
        {"find mode Stato Nuovo without dialog", Step::FindMode, Kept | Quiet},
        {"perform find", Step::PerformFind},
        {"perform find Stato Nuovo Prezzo >100 or Stato Pagato omit Prezzo 0", Step::PerformFind, Kept},
        {"modify last find", Step::ModifyLastFind},
        {"find all", Step::FindAll},
        {"find omitted", Step::FindOmitted},
        {"omit", Step::Omit},
        {"omit several", Step::OmitSeveral},
        {"omit several 5", Step::OmitSeveral, Named | Quiet, number(0, 5)},
        {"omit several 5 with dialog", Step::OmitSeveral, Named, number(0, 5)},
        {"sort", Step::Sort},
        {"sort by Nome Prezzo down", Step::Sort, Kept | Quiet},
        {"sort by Stato in Stati", Step::Sort, Kept | Quiet},
        {"sort by Nome Somma with dialog", Step::Sort, Kept},
        {"unsort", Step::Unsort},
        {"set Prezzo = Prezzo + 1", Step::SetField, InField, "Prezzo"},
        {"set = 3", Step::SetField},
        {"insert result Nota = DataOdierna", Step::InsertResult, InField, "Nota"},
        {"insert result Nota all = DataOdierna", Step::InsertResult, InField | All, "Nota"},
        {"insert text \"Ciao\" in Nota", Step::InsertText, InField, "Nota", "Ciao"},
        {"insert text \"Ciao\" in Nota all", Step::InsertText, InField | All, "Nota", "Ciao"},
        {"insert date in Nota", Step::InsertDate, InField, "Nota"},
        {"insert time", Step::InsertTime},
        {"insert user name", Step::InsertUser},
        {"insert from index", Step::InsertFromIndex},
        {"insert from last record", Step::InsertFromLast},
        {"insert picture foto.png as reference in Foto", Step::InsertPicture,
         InField | File | Step::AsReference, "Foto"},
        {"insert film in Foto", Step::InsertFilm, InField, "Foto"},
        {"insert object note in Foto", Step::InsertObject, InField | Quiet, "Foto"},
        {"insert object listino.pdf as reference as icon",
         Step::InsertObject,
         File | Quiet,
         {},
         Bytes{0, 0, 0, 24} + Bytes(16, 0)},
        {"update link", Step::UpdateLink},
        {"undo", Step::Undo},
        {"cut in Nota", Step::Cut, InField | All, "Nota"},
        {"copy in Nota", Step::Copy, InField | All, "Nota"},
        {"clear in Nota", Step::Clear, InField | All, "Nota"},
        {"copy", Step::Copy},
        {"select all in Nota", Step::SelectAll, InField, "Nota"},
        {"copy record", Step::CopyRecord},
        {"copy all records", Step::CopyAllRecords},
        {"paste in Nota all", Step::Paste, InField | All, "Nota"},
        {"paste plain", Step::Paste, Step::PastesPlain},
        {"paste in Foto as link", Step::Paste, InField | Step::PastesLink, "Foto"},
        {"paste special in Foto", Step::PasteSpecial, InField, "Foto"},
        {"look up again in Nome", Step::LookUpAgain, InField, "Nome"},
        {"replace Prezzo", Step::Replace, InField, "Prezzo"},
        {"replace Prezzo = Prezzo * 2", Step::Replace, InField | Quiet, "Prezzo"},
        {"replace Prezzo with dialog = Prezzo * 2", Step::Replace, InField, "Prezzo"},
        {"replace Prezzo with contents", Step::Replace, InField | Quiet, "Prezzo",
         replaced(Replacement::Contents)},
        {"replace Prezzo with serials", Step::Replace, InField | Quiet, "Prezzo",
         replaced(Replacement::Serials)},
        {"replace Prezzo with serials 100 by 10 keep next", Step::Replace, InField | Quiet, "Prezzo",
         replaced(Replacement::Serials, "100", 10, true)},
        {"check selection", Step::CheckSelection},
        {"check record", Step::CheckRecord},
        {"check all records", Step::CheckAllRecords},
        {"correct word", Step::CorrectWord},
        {"choose dictionaries", Step::ChooseDictionaries},
        {"edit dictionary", Step::EditUserDictionary},
        {"view as list", Step::ViewAsList, Step::FirstChoice},
        {"view as form", Step::ViewAsList, Step::SecondChoice},
        {"view as", Step::ViewAsList},
        {"status area off", Step::ShowStatusArea, Step::FirstChoice},
        {"status area locked on", Step::ShowStatusArea, Both | Step::LocksControls},
        {"text ruler on", Step::ShowTextRuler, Both},
        {"system formats off", Step::UseSystemFormats, Step::SaysWhichFormats},
        {"zoom 150", Step::SetZoom, Named, "\5"},
        {"zoom locked in", Step::SetZoom, Named | Step::LocksControls, "\11"},
        {"window fit", Step::AdjustWindow, Both},
        {"window restore", Step::AdjustWindow, Step::FirstChoice},
        {"window enlarge", Step::AdjustWindow, Step::SecondChoice},
        {"window minimise", Step::AdjustWindow},
        {"freeze", Step::FreezeWindow},
        {"refresh", Step::RefreshWindow},
        {"refresh in front", Step::RefreshWindow, Step::BringsToFront},
        {"scroll to top", Step::ScrollWindow, Named, "\1"},
        {"message \"Fatto.\" \"Avanti\" \"Basta\"", Step::ShowMessage},
        {"beep", Step::Beep},
        {"help", Step::Help},
        {"open Righe.TB3", Step::OpenFile, File},
        {"open Righe.TB3 hidden", Step::OpenFile, File | Step::OpensHidden},
        {"close Righe.TB3", Step::CloseFile, File},
        {"open from host", Step::OpenFromHost},
        {"save copy Copia.TB3", Step::SaveCopy, File},
        {"save copy Copia.TB3 compacted", Step::SaveCopy, File | Named, "\1"},
        {"save copy Copia.TB3 without records", Step::SaveCopy, File | Named, "\2"},
        {"recover", Step::Recover},
        {"write to disk", Step::WriteToDisk},
        {"change password", Step::ChangePassword},
        {"quit", Step::Quit},
        {"import", Step::ImportRecords},
        {"import dati.csv without dialog", Step::ImportRecords, File | Kept | Quiet},
        {"import dati.txt type csv replace fields Nome - Prezzo automatic values characters windows",
         Step::ImportRecords, File | Kept | Named, "COMS"},
        {"import Altri.TB3 split repetitions", Step::ImportRecords, File | Kept},
        {"export", Step::ExportRecords},
        {"export dati.csv without dialog", Step::ExportRecords, File | Kept | Quiet | Named, "COMS"},
        {"export dati.txt type mer fields Nome Righe::Articolo formatted characters dos", Step::ExportRecords,
         File | Kept | Named, "MRGE"},
        {"export gruppi.csv fields Nome Somma Somma per Nome groups Nome", Step::ExportRecords,
         File | Kept | Named, "COMS"},
        {"printer A4 landscape", Step::PageSetup, Kept},
        {"print found records copies 2 without dialog", Step::Print, Kept | Quiet},
        {"print on Ufficio to file not collated update links", Step::Print, Kept},
        {"open address \"www.esempio.it\"",
         Step::OpenAddress,
         0,
         {},
         toParameters(AddressParameters{{false, {}, "www.esempio.it"}})},
        {"open address by Nome", Step::OpenAddress},
        {"dial by Nome with prefixes", Step::DialPhone},
        {"send message \"PROGRAM ARGUMENTS\"",
         Step::SendMessage,
         0,
         {},
         toParameters(MessageParameters{.source = MessageParameters::Own, .command = "PROGRAM ARGUMENTS"})},
        {"send message by Nome", Step::SendMessage},
        {"send message file listino.pdf print in background",
         Step::SendMessage,
         File,
         {},
         toParameters(MessageParameters{.prints = true, .toFront = false})},
        {"send mail to by Nome cc \"capo@esempio.it\" subject \"Fattura\" text by Nota file listino.pdf",
         Step::SendMail, File},
        {"send command \"apri\" to \"Servizio\" about \"Tema\"", Step::ExchangeData},
    };
    return all;
}

constexpr char Solution[] = R"(
field Codice number
field Nome text
field Stato text
field Nota text
field Prezzo number
field Foto container
field Somma summary total Prezzo
value list Stati
  Nuovo
relationship Righe
  file Righe.TB3
  match Codice = Codice
layout Scheda
  body 100
script Incassa
file Righe.TB3
field Codice number
field Articolo text
script Incassa
file Prova.TB3
)";

QString readme() {
    QFile file(SOURCE_DIR "/README.md");
    return file.open(QFile::ReadOnly) ? QString::fromUtf8(file.readAll()) : QString();
}

// The forms in the first column of its tables of steps
std::vector<std::string> formsOfReadme() {
    std::vector<std::string> all;
    const QString steps = readme().section("### Steps", 1).section("## Formulas", 0, 0);
    for (const QString &row : steps.split('\n')) {
        if (!row.startsWith('|')) continue;
        static const QRegularExpression code("`([^`]+)`");
        for (const auto &match : code.globalMatch(row.section('|', 1, 1)))
            all.push_back(match.captured(1).toStdString());
    }
    return all;
}

struct Opened {
    Opened(const std::string &source, const char *name) {
        const std::string path = folder.filePath(name).toStdString();
        mistake = maker::make(source, path);
        if (mistake.empty()) document = openDocument(path).valueOr(nullptr);
    }
    ~Opened() {
        while (!openDocuments().empty())
            closeDocument(*openDocuments().back());
    }
    QTemporaryDir folder;
    std::string mistake;
    Document *document = nullptr;
};

TEST(StepWords, StoreWhatTheReadmeSays) {
    std::string source = Solution;
    std::vector<std::string> words;
    for (const Form &form : forms()) {
        source += "script S" + std::to_string(words.size()) + "\n  " + form.words + '\n';
        words.push_back(form.words);
    }
    EXPECT_EQ(formsOfReadme(), words);
    Opened file(source, "Prova.TB3");
    ASSERT_EQ(file.mistake, "");
    Document &document = *file.document;
    const Bytes script = scriptByName(document, "Incassa"), layout = layouts::layoutNames(document)[0].key,
                righe = relationshipByName(document, "Righe")->key;
    for (size_t i = 0; i < words.size(); ++i) {
        const Form &form = forms()[i];
        const Step step = loadScript(document, scriptByName(document, "S" + std::to_string(i)))->steps.at(0);
        EXPECT_EQ(step.code, form.code) << form.words;
        EXPECT_EQ(step.options & ~uint32_t(Step::HasParameters), form.options) << form.words;
        EXPECT_EQ(step.file.empty(), !(form.options & File)) << form.words;
        const Bytes name = form.options & InField ? MakeCatalogKey(*findFieldByName(document, form.name))
                           : form.code == Step::PerformScript                      ? script
                           : form.code == Step::GoToRelated                        ? righe
                           : form.code == Step::GoToLayout && form.options & Named ? layout
                                                                                   : form.name;
        EXPECT_EQ(step.name, name) << form.words;
        EXPECT_TRUE(form.parameters.empty() || step.parameters == form.parameters) << form.words;
    }
}

TEST(StepWords, SettingsAreKeptOnceForEachScript) {
    const struct {
        const char *steps, *mistake;
    } cases[] = {
        {"perform find Nome A\n  perform find Nome A", ""},
        {"find mode Nome A\n  perform find", ""},
        {"perform find Nome A\n  if 1\n    perform find Nome B",
         "line 25: a script keeps one set of requests"},
        {"sort by Nome\n  sort by Nome down", "line 24: a script keeps one order"},
        {"export a.csv\n  export b.slk", ""},
        {"export a.csv\n  export b.csv fields Nome", "line 24: a script keeps one way to export"},
        {"import a.csv\n  import b.csv replace", "line 24: a script keeps one way to import"},
        {"printer A4 landscape\n  print A4 landscape", ""},
        {"printer A4 landscape\n  print copies 2", "line 24: a script keeps one page setup"},
        {"print copies 1\n  print copies 2", "line 24: a script keeps one page setup"},
        {"insert object a.pdf in Foto", "line 23: a step cannot keep all that"},
        {"message \"Fatto.\" \"Un titolo di trentatré caratteri.\"", ""},
        {"message \"Fatto.\" \"OK\" \"Un titolo di trentaquattro caratteri\"",
         "line 23: a button's title has at most 33"},
    };
    for (const auto &[steps, mistake] : cases) {
        const Opened file(std::string(Solution) + "script Prova\n  " + steps + '\n', "Prova.TB3");
        EXPECT_TRUE(*mistake ? file.mistake.starts_with(mistake) : file.mistake.empty())
            << steps << ": " << file.mistake;
    }
}

TEST(Readme, ItsExamplesAreOneSource) {
    std::string source;
    for (const QString &line : readme().split('\n'))
        if (line.startsWith("    ") || line.isEmpty()) source += line.mid(4).toStdString() + '\n';
    Opened file(source, "Fatture.TB3");
    ASSERT_EQ(file.mistake, "");
    EXPECT_EQ(file.document->recordCount(), 3);
}

} // namespace
