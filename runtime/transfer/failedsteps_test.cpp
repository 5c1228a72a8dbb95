// A step fails or finds nothing, and the next one would change other records. Here, since imports, exports
// and copies are among them.
#include "runtime/scripts/test_solution.h"
#include "runtime/transfer/transfer.h"

#include <QFile>
#include <QFileInfo>
#include <gtest/gtest.h>

namespace transfer {
namespace {

// The first invoice has no rows.
constexpr char Invoices[] = R"(
field Numero number
field Cliente text
field P number
field Pagato text
field Scadenza date
field Doppio number = P * 2
  unstored
field Errore global text
relationship Righe
  file Righe.TB3
  match Numero = Fattura
layout Scheda
  body 500
    field Cliente 10 10 200 18
    field P 10 30 200 18
    portal Righe 10 60 300 100 rows 4 may delete
      field Righe::Articolo 1 1 100 18
table Numero | Cliente | P | Pagato
  1 | Anna | 1 | Sì
  2 | Bruno | 2 | No
  3 | Carla | 3 | No
script Anteprima
  preview
script Trova
  find mode
file Righe.TB3
field Fattura number
field Articolo text
table Fattura | Articolo
  2 | Pane
  3 | Vino
script Svuota
  delete all records without dialog
file Prova.TB3
)";
constexpr char AsBefore[] = "Anna 1 Bruno 2 Carla 3 / Pane Vino ", NoInvoices[] = "/ Pane Vino ";
constexpr char DeleteAll[] = "delete all records without dialog",
               DeleteRows[] = "perform Svuota in Righe.TB3";
constexpr char HidesPaid[] = "group Banco\n  field Pagato hidden\npassword capo full access\n"
                             "password banco edit create delete default group Banco\n";
constexpr char EmptyRow[] = R"(relationship Nuove
  file Righe.TB3
  match Numero = Fattura
  create related
layout Entrata
  body 200
    portal Nuove 10 10 300 100 rows 4
      field Nuove::Articolo 1 1 100 18
script Sotto
  go to layout Entrata
  go to record 2
  go to row last
)";
constexpr char Raise[] = "loop\n  set P = P + 1\n  go to record next or exit loop";

struct Case {
    const char *steps, *next = "beep";
    int error = 0;                 // that the steps leave
    int asks = 0;                  // how often the person may stop
    const char *goneOn = AsBefore; // the records of whoever does not
    const char *before = nullptr;  // a script that has left the window somewhere
    const char *more = "";         // of the solution
};
const Case Cases[] = {
    // Who chose records in vain has none.
    {"go to related Righe only", DeleteRows, 101},
    {"go to related Righe", DeleteRows, 101},
    {"go to related Righe only", DeleteRows, 3, 1, AsBefore, "Anteprima"},
    {"go to related Nuove", DeleteRows, 101, 0, AsBefore, "Sotto", EmptyRow},
    {"go to related Nuove only", DeleteRows, 101, 0, "Anna 1 Bruno 2 Carla 3 / Vino ", "Sotto", EmptyRow},
    {"perform find Pagato Sì", DeleteAll, 202, 1, AsBefore, nullptr, HidesPaid},
    {"perform find Scadenza Sì", DeleteAll, 500, 1},
    {"find mode Scadenza Sì\nperform find", "browse\ndelete all records without dialog", 500, 1},
    {"capture errors on\nperform find Scadenza Sì", DeleteAll, 500},
    {"capture errors on\nperform find Doppio !", DeleteAll, 400}, // duplicates need an index
    {"import vuoto.tab without dialog", "replace P = 9"},
    {"import nomi.mer without dialog", "replace P = 9"},
    {"capture errors on\nimport manca.tab without dialog", "replace P = 9", 100},
    // Later steps count on these.
    {"new record", "set Cliente = \"Dino\"", 3, 1, "Dino 1 Bruno 2 Carla 3 / Pane Vino ", "Anteprima"},
    {"omit", "browse\ndelete all records without dialog", 3, 1, NoInvoices, "Anteprima"},
    {"go to related Righe\nsave copy Righe.TB3", DeleteAll, 800, 1, NoInvoices}, // it is open
    {"allow stop off\nnew record", "beep", 3, 0, AsBefore, "Anteprima"},
    {"export tutte.wk1 fields P without dialog", "beep", 3907, 1, AsBefore, nullptr, "records 65536\n"},
    {"sort by P without dialog", "beep", 3, 1, AsBefore, "Trova"},
    // No row is not the invoice.
    {"go to row last\nremark Via\ndelete record without dialog", "beep", 101},
    {"loop\n  go to row last or exit loop\ndelete record without dialog", "beep", 0, 0,
     "Bruno 2 Carla 3 / Pane Vino "},
    // Pages are not records.
    {Raise, "beep", 101, 2, "Anna 2 Bruno 2 Carla 3 / Pane Vino ", "Anteprima"},
    {"go to record last\ninsert result P = 7", "beep", 3, 1, AsBefore, "Anteprima"},
    {"go to record last\nbrowse\nset P = 7", "beep", 0, 0, "Anna 7 Bruno 2 Carla 3 / Pane Vino ",
     "Anteprima"},
    {"preview\ngo to record last\nset P = 7", "beep", 0, 0, "Anna 7 Bruno 2 Carla 3 / Pane Vino ",
     "Anteprima"},
    // Nothing to ask about.
    {"undo", "beep", 3},
    {"find omitted\nomit", DeleteAll, 3},
};

std::string indented(const std::string &steps) {
    return "  " + QString::fromStdString(steps).replace('\n', "\n  ").toStdString() + '\n';
}

// Of all its records, shown or not.
std::string valuesIn(Document &file, const std::vector<const char *> &fields) {
    std::string all;
    RecordCursor record(file, AllRecords);
    for (bool more = record.goTo(1); more; more = record.step(1))
        for (const char *field : fields) {
            const Text value = getValue(record, {{}, fieldKeyByName(file, field)})->text.text;
            if (!value.empty()) all += value + ' ';
        }
    return all;
}

struct Trial : scripts::Solution {
    Trial(const Case &each, int answer)
        : Solution(std::string(Invoices) + each.more + "script Prova\n" + indented(each.steps) +
                   "  set Errore = Stato (UltimoErrore)\n" + indented(each.next)) {
        addImportCommands();
        addExportCommands();
        addCopyCommands();
        const QString beside = QFileInfo(QString::fromStdString(document().path())).path();
        for (const auto &[name, bytes] :
             {std::pair("/vuoto.tab", ""), std::pair("/nomi.mer", "Cliente,P\n")}) {
            QFile file(beside + name);
            EXPECT_TRUE(file.open(QFile::WriteOnly));
            file.write(bytes);
        }
        if (each.before) run(each.before);
        answers.choices.assign(9, answer);
        run("Prova");
    }
    std::string records() {
        Document &rows = **relatedDocument(document(), relationships(document())[0].key);
        return valuesIn(document(), {"Cliente", "P"}) + "/ " + valuesIn(rows, {"Articolo"});
    }
};

TEST(FailedSteps, LetThePersonStopOrLeaveNothingToChange) {
    constexpr int GoesOn = 1, Stops = 2, MayStop = 1516;
    for (const Case &each : Cases) {
        SCOPED_TRACE(each.steps);
        {
            Trial trial(each, GoesOn);
            EXPECT_EQ(trial.answers.asked, std::vector(size_t(each.asks), MayStop));
            EXPECT_EQ(trial.value("Errore"), std::to_string(each.error));
            EXPECT_EQ(trial.records(), each.goneOn);
        }
        if (each.asks == 0) continue;
        Trial trial(each, Stops);
        EXPECT_EQ(trial.value("Errore"), "") << "no step behind it";
        EXPECT_EQ(trial.answers.reports.size(), 1u) << "it has said why";
    }
}

TEST(FailedSteps, AFindKeepsTheRecordInSightThatCannotBeLeft) {
    const Case noDate{.steps = "capture errors on\ngo to layout Date\ngo to record 2\n"
                               "insert text \"x\" in Scadenza\nperform find Pagato Sì",
                      .more = "layout Date\n  body 100\n    field Scadenza 10 10 200 18\n"};
    Trial trial(noDate, 0);
    EXPECT_TRUE(ActiveEdit::isActive());
    EXPECT_EQ(windowOf(trial.document())->cursor().count(), 3);
    EXPECT_EQ(trial.value("Cliente"), "Bruno");
}

} // namespace
} // namespace transfer
