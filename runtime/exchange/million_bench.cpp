// What takes long with many records, each beside SQLite doing the same to ordinary columns in the same run:
// the ratios count, as machines differ.
//
//     million_bench [RECORDS [PART OF A NAME]]      100000 records, all lines
#include "runtime/exchange/export.h"
#include "runtime/exchange/readers.h"
#include "runtime/records/finding.h"
#include "runtime/records/indexlist.h"
#include "runtime/records/matches.h"
#include "runtime/records/sorting.h"
#include "runtime/records/state.h"
#include "runtime/records/test_solution.h"
#include "runtime/records/walk.h"

#include <QApplication>
#include <sqlite3.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <fstream>

using namespace exchange;

namespace {

constexpr const char *names[] = {"Rossi", "Bianchi", "Esposito", "Ferrari", "Ricci", "Marino",
                                 "Greco", "Bruno",   "Gallo",    "Conti",   "Costa", "Fontana",
                                 "Riva",  "Villa",   "Serra",    "Ferri"};
constexpr const char *towns[] = {"Roma", "Milano", "Torino", "Napoli", "Bari", "Lucca", "Asti", "Trento"};

// Invoices with twelve filled fields, and their customers, a twentieth as many.
struct Invoices : Solution {
    const int many;
    Solution customers{"Clienti.TB3"};
    CatalogKey code = customers.data("Codice", NumberType), who = customers.data("Ragione sociale");
    std::vector<CatalogKey> fields;
    CatalogKey name, price, pieces, customer, amount, total, running, several;
    Bytes relationship;
    sqlite3 *plain = nullptr;
    std::ofstream rows; // where it writes what it finds, when open
    std::string plainPath = folder.filePath("plain.db").toStdString();

    explicit Invoices(int many) : many(many) {
        const std::pair<const char *, DataType> columns[] = {
            {"Numero", NumberType}, {"Cliente", NumberType}, {"Nome", TextType},  {"Prezzo", NumberType},
            {"Pezzi", NumberType},  {"Data", DateType},      {"Città", TextType}, {"Note", TextType},
            {"Sconto", NumberType}, {"Stato", TextType},     {"Agente", TextType}};
        for (const auto &[title, type] : columns)
            fields.push_back(data(title, type));
        customer = fields[1], name = fields[2], price = fields[3], pieces = fields[4];
        amount = calculation("Importo", "Prezzo * Pezzi");
        fields.push_back(amount);
        total = summary("Totale", 1, amount);
        running = summary("Progressivo", 1, amount, 1);
        relationship = relate("Anagrafica", customer, code, 0, customers.document);
        several = data("Voci", TextType, 0, 3);
        FieldEntry copied = entry("Ragione copiata", FieldDefinition::Data, TextType, LooksUp);
        copied.lookup.relationship = relationship;
        copied.lookup.field = who.field;
        add(copied);
        sqlite3_open(plainPath.c_str(), &plain);
        run("CREATE TABLE c(id INTEGER PRIMARY KEY, code REAL, who TEXT); CREATE TABLE p(id INTEGER PRIMARY "
            "KEY, number "
            "REAL, customer REAL, name TEXT, price REAL, pieces REAL, day TEXT, town TEXT, notes TEXT, "
            "discount REAL, "
            "state TEXT, agent TEXT, amount REAL, copied TEXT); CREATE INDEX bycode ON c(code)");
        fill(*customers, {code, who}, "INSERT INTO c(code, who) VALUES (?, ?)", many / 20, [](int at) {
            return std::vector<Text>{std::to_string(at), std::string(names[at * 7 % 16]) + " " +
                                                             std::to_string(at * 7919 % 9973)};
        });
        fill(*document, fields,
             "INSERT INTO p(number, customer, name, price, pieces, day, town, notes, discount, state, "
             "agent, amount) VALUES (?,?,?,?,?,?,?,?,?,?,?,?)",
             many, [many](int at) {
                 const int mixed = int(int64_t(at) * 7919 % 100003), price = mixed % 900 + 1,
                           pieces = mixed % 13 + 1;
                 return std::vector<Text>{std::to_string(at),
                                          std::to_string(mixed % (many / 20) + 1),
                                          std::string(names[mixed % 16]) + " " + std::to_string(mixed % 9973),
                                          std::to_string(price),
                                          std::to_string(pieces),
                                          std::to_string(mixed % 28 + 1) + "/" +
                                              std::to_string(mixed % 12 + 1) + "/1998",
                                          towns[mixed % 8],
                                          std::string("consegna a ") + towns[mixed / 8 % 8] + " entro sera",
                                          std::to_string(mixed % 30),
                                          mixed % 3 ? "pagata" : "aperta",
                                          names[mixed / 16 % 16],
                                          std::to_string(price * pieces)};
             });
    }
    ~Invoices() { sqlite3_close(plain); }

    // Straight into the files: that is not what is measured.
    void fill(Document &file, const std::vector<CatalogKey> &into, const char *sql, int count,
              const std::function<std::vector<Text>(int)> &values) {
        sqlite3_stmt *insert = nullptr;
        sqlite3_prepare_v2(plain, sql, -1, &insert, nullptr);
        run("BEGIN");
        Bytes record;
        for (int at = 1; at <= count;) {
            Action action;
            FileSlot slot = file.write();
            for (const int end = std::min(at + 20000, count + 1); at < end; ++at) {
                must(failureUnless(DBNewSerialKey(slot, record)));
                action.note({Change::Added, file.id(), record, {}});
                const std::vector<Text> row = values(at);
                for (size_t column = 0; column < row.size(); ++column) {
                    DBPut(slot, at::Records + record + into[column].field, row[column]);
                    sqlite3_bind_text(insert, int(column) + 1, row[column].data(), int(row[column].size()),
                                      SQLITE_STATIC);
                }
                sqlite3_step(insert);
                sqlite3_reset(insert);
            }
            must(action.commit());
        }
        sqlite3_finalize(insert);
        run("COMMIT");
        Action action;
        std::vector<Bytes> all;
        FileSlot slot = file.read(), records;
        DBFindPtr(slot, at::Records, records);
        DBSeekFirst(records);
        for (Bytes key; DBNextKey(records, key);)
            all.push_back(key);
        must(writeList(file, AllRecords, all));
        must(action.commit());
    }
    void run(const char *sql) {
        const auto use = [](void *to, int count, char **values, char **) {
            std::ofstream &rows = *static_cast<std::ofstream *>(to);
            for (int at = 0; rows.is_open() && at < count; ++at)
                rows << '"' << (values[at] ? values[at] : "") << (at + 1 < count ? "\"," : "\"\r\n");
            return 0;
        };
        char *message = nullptr;
        if (sqlite3_exec(plain, sql, use, &rows, &message)) throw std::runtime_error(message);
    }
    std::string path(const char *name) const { return folder.filePath(name).toStdString(); }
    // The first nine fields, here and there.
    void index() {
        for (size_t at = 0; at < 9; ++at)
            must(makeIndex(*document, fields[at].field));
        for (const char *column :
             {"number", "customer", "name", "price", "pieces", "day", "town", "notes", "discount"})
            run(("CREATE INDEX IF NOT EXISTS i" + Text(column) + " ON p(" + column + ")").c_str());
    }
    // Both as after a start of the program.
    void begin() {
        rows.close();
        reopen();
        sqlite3_close(plain);
        sqlite3_open(plainPath.c_str(), &plain);
    }
    SortOrder by(const CatalogKey &field) const { return {{field, SortField::Up, {}, false, {}}}; }
    Text sum() {
        RecordCursor cursor(*document, shownList(*document));
        cursor.goTo(1);
        return get(cursor, total);
    }
    void dropIndexes() {
        Action action;
        for (const CatalogKey &field : fields)
            must(dropIndex(*document, field.field));
        action.note({Change::Items, document->id(), {}, {}});
        must(action.commit());
    }
};

struct Nothing : Progress {
    bool step(int64_t) override { return true; }
};

double milliseconds(const std::function<void()> &work) {
    const std::clock_t start = std::clock(); // of the processor, which others may be using too
    work();
    return 1000.0 * double(std::clock() - start) / CLOCKS_PER_SEC;
}

struct Line {
    const char *name;
    std::function<void(Invoices &)> prepare, ours;
    const char *theirs; // nothing to compare with: only the time counts
    const char *wanted;
};

void change(Invoices &file, const std::function<Failure(RecordCursor &)> &what) {
    RecordCursor cursor(*file, shownList(*file));
    cursor.goTo(file.many / 2);
    Action action;
    must(what(cursor));
    must(action.commit());
    file.sum();
}

const Line lines[] = {
    {"open, first record",
     {},
     [](Invoices &file) { RecordCursor(*file, shownList(*file)).goTo(1); },
     nullptr,
     "100 ms"},
    {"total over all", {}, [](Invoices &file) { file.sum(); }, "SELECT sum(amount) FROM p", "3"},
    {"number changed below a total", [](Invoices &file) { file.sum(); },
     [](Invoices &file) {
         change(file, [&](RecordCursor &at) { return setValue(at, file.price, file.value("7")); });
     },
     nullptr, "20 ms"},
    {"record deleted below a total", [](Invoices &file) { file.sum(); },
     [](Invoices &file) { change(file, deleteRecord); }, nullptr, "20 ms"},
    {"new record below a total", [](Invoices &file) { file.sum(); },
     [](Invoices &file) {
         change(file, [](RecordCursor &at) {
             const Failure failure = addRecord(at);
             return failure ? failure : endEdit(at);
         });
     },
     nullptr, "20 ms"},
    {"sort by a text",
     {},
     [](Invoices &file) { must(sortRecords(*file, file.by(file.name))); },
     "SELECT id FROM p ORDER BY name COLLATE NOCASE, id",
     "1.5"},
    {"running totals, sorted",
     {},
     [](Invoices &file) {
         for (Walk walk(*file); walk.next();)
             must(walk.summary(file.running, {}));
     },
     "SELECT sum(amount) OVER (ORDER BY name COLLATE NOCASE, id) FROM p",
     ""},
    {"sort by a number", [](Invoices &file) { must(unsortRecords(*file)); },
     [](Invoices &file) { must(sortRecords(*file, file.by(file.price))); },
     "SELECT id FROM p ORDER BY price, id", "1.5"},
    {"sort by a related value",
     [](Invoices &file) {
         must(unsortRecords(*file));
         must(makeIndex(*file.customers, file.code.field));
     },
     [](Invoices &file) { must(sortRecords(*file, file.by({file.relationship, file.who.field, 1}))); },
     "SELECT p.id FROM p LEFT JOIN c ON c.code = p.customer ORDER BY who COLLATE NOCASE, p.id", "3"},
    {"first pop-up list of customers",
     {},
     [](Invoices &file) { must(indexedTexts(*file.customers, file.who.field, false, 1024)); },
     nullptr,
     "200 ms"},
    {"first find by a word",
     [](Invoices &file) {
         must(unsortRecords(*file));
         file.dropIndexes();
     },
     [](Invoices &file) { must(findRecords(*file, {{{{file.name, "ferr"}}}})); },
     "CREATE INDEX byname ON p(name COLLATE NOCASE); SELECT id FROM p WHERE name LIKE 'ferr%'", "3"},
    {"first find by a range",
     {},
     [](Invoices &file) { must(findRecords(*file, {{{{file.price, "100...200"}}}})); },
     "CREATE INDEX byprice ON p(price); SELECT id FROM p WHERE price BETWEEN 100 AND 200",
     "3"},
    {"indexes for both, in idle time",
     [](Invoices &file) {
         wishIndex(*file, file.name.field);
         wishIndex(*file, file.price.field);
     },
     [](Invoices &) {
         while (makeWishedIndexes(25)) {
         }
     },
     "CREATE INDEX byname2 ON p(name COLLATE NOCASE); CREATE INDEX byprice2 ON p(price); DROP INDEX byname2; "
     "DROP INDEX "
     "byprice2",
     "3"},
    {"the next find by a word",
     {},
     [](Invoices &file) { must(findRecords(*file, {{{{file.name, "gall"}}}})); },
     "SELECT id FROM p WHERE name LIKE 'gall%'",
     ""},
    {"replace all",
     [](Invoices &file) {
         file.dropIndexes();
         file.run("DROP INDEX IF EXISTS byname; DROP INDEX IF EXISTS byprice");
     },
     [](Invoices &file) {
         Nothing progress;
         int changed = 0;
         must(replaceValues(*file, AllRecords, file.pieces, {file.value("3")}, progress, changed));
     },
     "UPDATE p SET pieces = 3, amount = price * 3", "5"},
    {"replace all, indexed",
     [](Invoices &file) {
         must(makeIndex(*file, file.pieces.field));
         file.run("CREATE INDEX bypieces ON p(pieces)");
     },
     [](Invoices &file) {
         Nothing progress;
         int changed = 0;
         must(replaceValues(*file, AllRecords, file.pieces, {file.value("4")}, progress, changed));
     },
     "UPDATE p SET pieces = 4, amount = price * 4", "5"},
    {"serial numbers, sorted", [](Invoices &file) { must(sortRecords(*file, file.by(file.name))); },
     [](Invoices &file) {
         Nothing progress;
         int changed = 0, next = 0;
         const auto serial = [&] { return Answer<FieldValue>(file.value(std::to_string(++next))); };
         must(replaceValues(*file, AllRecords, file.fields[0], {{}, {}, serial}, progress, changed));
     },
     "UPDATE p SET number = n FROM (SELECT id AS other, row_number() OVER (ORDER BY name COLLATE NOCASE, id) "
     "AS n FROM p) "
     "WHERE id = other",
     "5"},
    {"replace all with look-ups",
     {},
     [](Invoices &file) {
         Nothing progress;
         int changed = 0;
         must(replaceValues(*file, AllRecords, file.customer, {file.value("7")}, progress, changed));
     },
     "UPDATE p SET customer = 7, copied = (SELECT who FROM c WHERE code = 7)",
     ""},
    {"replace all, a repetition",
     {},
     [](Invoices &file) {
         Nothing progress;
         int changed = 0;
         must(replaceValues(*file, AllRecords, {{}, file.several.field, 2}, {file.value("7")}, progress,
                            changed));
     },
     nullptr,
     ""},
    {"a calculation worked out again",
     [](Invoices &file) { // each result is another one
         Action action;
         FileSlot slot = file->write();
         std::vector<engine::KeyedDatum> amounts;
         for (const Bytes &record : recordsByKey(*file))
             amounts.push_back({at::Records + record + file.amount.field, "0"});
         must(failureUnless(DBPutMany(slot, std::move(amounts))));
         must(action.commit());
     },
     [](Invoices &file) {
         Nothing progress;
         must(workOutAgain(*file, {{file.amount.field, true}}, progress));
     },
     "UPDATE p SET amount = price * pieces", "5"},
    {"find within texts, indexed",
     [](Invoices &file) {
         must(makeIndex(*file, file.name.field));
         file.run("CREATE INDEX IF NOT EXISTS iname ON p(name)");
     },
     [](Invoices &file) { must(findRecords(*file, {{{{file.name, "*721*"}}}})); },
     "SELECT id FROM p WHERE name LIKE '%721%'", "20"},
    {"export to CSV", [](Invoices &file) { file.rows.open(file.path("theirs.csv")); },
     [](Invoices &file) {
         ExportRequest request{.path = file.path("ours.csv"), .settings = {.type = "COMS"}};
         for (const CatalogKey &field : file.fields)
             request.order.fields.push_back({field});
         request.order.fields.push_back({file.total});
         std::vector<Failure> remarks;
         must(exportRecords(*file, request, remarks));
     },
     "SELECT number, customer, name, price, pieces, day, town, notes, discount, state, agent, amount, "
     "(SELECT sum(amount) "
     "FROM p) FROM p",
     "2.2"},
    {"import a fifth, nine indexes",
     [](Invoices &file) {
         file.index();
         file.rows.open(file.path("more.csv"));
         file.run(("SELECT number, customer, name, price, pieces, day, town, notes, discount FROM p LIMIT " +
                   std::to_string(file.many / 5))
                      .c_str());
         file.rows.close();
     },
     [](Invoices &file) {
         const auto rows = must(openRows("COMS", {.path = file.path("more.csv")}));
         std::vector<Target> targets;
         for (size_t at = 0; at < 9; ++at)
             targets.push_back({file.fields[at]});
         Filled filled;
         must(addRecords(*file, *rows, targets, {.automatic = false}, filled));
     },
     "INSERT INTO p(number, customer, name, price, pieces, day, town, notes, discount) SELECT number, "
     "customer, name, price, "
     "pieces, day, town, notes, discount FROM p LIMIT (SELECT count(*) / 5 FROM p)",
     "3.3"},
    {"delete 9 in 100, nine indexes",
     [](Invoices &file) {
         file.index();
         Action action;
         const std::vector<Bytes> all = recordsOf(*file, AllRecords);
         std::vector<Bytes> some;
         for (size_t at = 0; at < all.size(); at += 11)
             some.push_back(all[at]);
         must(showFoundSet(*file, some));
         must(action.commit());
     },
     [](Invoices &file) {
         Nothing progress;
         Deleted deleted;
         must(deleteRecords(*file, FoundSetList, progress, deleted));
     },
     "DELETE FROM p WHERE id % 11 = 1", "2"},
    {"delete half",
     [](Invoices &file) {
         Action action;
         std::vector<Bytes> all = recordsOf(*file, AllRecords), half;
         for (size_t at = 0; at < all.size(); at += 2)
             half.push_back(all[at]);
         must(showFoundSet(*file, half));
         must(action.commit());
     },
     [](Invoices &file) {
         Nothing progress;
         Deleted deleted;
         must(deleteRecords(*file, FoundSetList, progress, deleted));
     },
     "DELETE FROM p WHERE id % 2", ""},
};

} // namespace

int main(int count, char **arguments) {
    const QApplication application(count, arguments); // layouts have fonts
    Answers answers;
    Invoices file(count > 1 ? std::atoi(arguments[1]) : 100000);
    std::printf("%-32s %10s %10s %8s %8s\n", "", "ms", "SQLite", "ratio", "wanted");
    for (const Line &line : lines) {
        if (count > 2 && !std::strstr(line.name, arguments[2])) continue;
        file.begin();
        if (line.prepare) line.prepare(file);
        const double ours = milliseconds([&] { line.ours(file); });
        const double theirs = line.theirs ? milliseconds([&] { file.run(line.theirs); }) : 0;
        std::printf("%-32s %10.1f ", line.name, ours);
        if (line.theirs) std::printf("%10.1f %8.1f", theirs, ours / theirs);
        std::printf("%*s\n", line.theirs ? 9 : 28, line.wanted);
        std::fflush(stdout);
    }
}
