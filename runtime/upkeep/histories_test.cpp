// What a file holds follows from the data alone, whatever happened to it before.
#include "runtime/records/records.h"
#include "tools/tbmake/maker.h"

#include <QTemporaryDir>
#include <csignal>
#include <gtest/gtest.h>
#include <sstream>
#include <sys/wait.h>

namespace upkeep {
namespace {
using namespace records;

void must(const Failure &failure) {
    if (failure) throw std::runtime_error("failure " + std::to_string(failure.code) + " " + failure.about);
}

struct File {
    explicit File(const std::string &source) {
        EXPECT_EQ(maker::make(source, path()), "") << source;
        open();
    }
    ~File() { close(); }
    void open() { document = openDocument(path()).valueOr(nullptr); }
    void close() {
        if (document) closeDocument(*std::exchange(document, nullptr));
    }
    std::string path() const { return folder.filePath("Prova.TB3").toStdString(); }
    CatalogKey field(const std::string &name) const { return *findFieldByName(*document, name); }

    // "new", "copy 1", "delete 1", "reopen", "tomorrow", or "1 Campo-2=valore"; pictures are texts here too.
    void step(const std::string &what) {
        std::istringstream in(what);
        std::string word, name, value;
        in >> word;
        if (word == "reopen") return close(), open();
        if (word == "tomorrow") return tomorrow();
        RecordCursor cursor(*document, AllRecords);
        Action action;
        if (word == "new") {
            must(addRecord(cursor));
            must(endEdit(cursor));
        } else if (word == "copy" || word == "delete") {
            int number = 0;
            in >> number;
            cursor.goTo(number);
            must(word == "copy" ? duplicateRecord(cursor) : deleteRecord(cursor));
            if (word == "copy") must(endEdit(cursor));
        } else {
            cursor.goTo(std::stoi(word));
            std::getline(in >> std::ws, name, '=');
            std::getline(in, value);
            const CatalogKey key = field(name);
            const bool picture = resolveField(*document, key)->definition.dataType == ContainerType;
            must(setValue(cursor, key,
                          picture && !value.empty()
                              ? contentsValue(Contents({{"PICT", value}}))
                              : FieldValue{picture ? ContainerType : TextType, {value, {}, {}}}));
        }
        must(action.commit());
    }
    void tomorrow() {
        Action action;
        FileSlot slot = document->write();
        must(failureUnless(DBPut(slot, at::Today, "1/1/90")));
        must(action.commit());
        must(updateForToday(*document));
    }

    // All records, with a bar between them.
    std::string values(const std::string &names) const {
        std::string all;
        RecordCursor cursor(*document, AllRecords);
        for (bool more = cursor.goTo(1); more; more = cursor.step(1)) {
            std::istringstream in(names);
            for (std::string name; in >> name; all += ' ') {
                const FieldValue value = getValue(cursor, field(name)).valueOr({});
                const Answer<Contents> contents =
                    value.type == ContainerType ? contentsOf(value) : Answer<Contents>();
                all += value.type == ContainerType && !value.isEmpty()
                           ? (contents ? *contents->part("PICT") : "lost")
                           : value.text.text;
            }
            all.back() = '|';
        }
        return all;
    }
    size_t pictures() const { return itemKeys(*document, ItemStore::ContainerValues).size(); }

    QTemporaryDir folder;
    Document *document = nullptr;
};

const std::string
    Pictures = "field Foto container\nfield Copia container = Foto\nfield Serie container\n  repeats 3\n",
    Lines = "field N number\n  repeats 3\nfield M number = N + 1\n  repeats 3\n"
            "field Detto text = Se (N = \"\"; \"-\"; N)\n  repeats 3\nfield Media number = Media (M)\n",
    Paid = "field Pagato text\nfield Stato text = Se (Pagato = \"\"; \"aperta\"; \"chiusa\")\n"
           "field Scritta text = Stato & \"!\"\nfield Somma number = Pagato + 1\n";

TEST(Histories, LeaveNoTrace) {
    const struct {
        const char *what;
        std::string fields, steps, shown, wanted;
        size_t pictures = 0;
    } cases[] = {
        {"each copy has a stored picture of its own", Pictures,
         "new;1 Foto=mare;copy 1;copy 1;2 Foto=;3 Foto=;reopen", "Foto Copia", "mare mare| | |", 1},
        {"pictures go with their records", Pictures, "new;1 Foto=mare;copy 1;delete 1;delete 1", "Foto", "",
         0},
        {"a new record answers what is empty", Paid, "new;new;2 Pagato=si;2 Pagato=", "Stato Scritta Somma",
         "aperta aperta! |aperta aperta! |"},
        {"what was emptied beyond the last value goes", Lines,
         "new;1 N=1;1 N-2=3;1 N-3=5;1 N-3=", "M M-2 M-3 Media", "2 4  3|"},
        {"a later repetition brings those before it", Lines, "new;1 N-3=5", "Detto Detto-2 Detto-3",
         "- - 5|"},
        {"an empty repetition has no weight",
         "field N number\n  repeats 3\nfield P number\nfield S summary average N weighted by P\n",
         "new;1 N=10;1 N-2=20;1 P=3;new;2 N=30;2 P=1", "S", "17,1428571428571|17,1428571428571|"},
        {"a date that was taken out stays out",
         "field Consegna date\n  enter = DataOdierna\nfield Nota text = NumeroInTesto (Consegna)\n",
         "new;1 Consegna=;tomorrow", "Consegna Nota", " |"},
        {"no name comes into a date",
         "field Chi date\n  enter creator\nfield Ora time\n  enter creation date\n", "new", "Chi Ora", " |"},
        {"an empty picture is like no other",
         "field A container\nfield B container\nfield C text = (A = B) & Identico (A; B) & (A <> B)\n  "
         "always\n",
         "new;1 A=mare;new;new;3 A=mare;3 B=mare", "C", "001|110|110|", 1},
    };
    for (const auto &[what, fields, steps, shown, wanted, pictures] : cases) {
        SCOPED_TRACE(what);
        File file(fields);
        std::istringstream in(steps);
        for (std::string step; std::getline(in, step, ';');)
            file.step(step);
        EXPECT_EQ(file.values(shown), wanted);
        EXPECT_EQ(file.pictures(), pictures);
    }
}

// As older versions left it: one reference for each picture, and no calculation that nothing was entered for.
void makeOlder(File &file, const std::vector<std::string> &blank) {
    Action action;
    FileSlot slot = file.document->write();
    ASSERT_TRUE(DBDelete(slot, at::Level));
    for (const Bytes &key : itemKeys(*file.document, ItemStore::ContainerValues)) {
        const Bytes place = at::Graphics + at::store::Items + key + at::item::Header;
        ItemHeader header;
        ASSERT_TRUE(DBGetRecord(slot, place, header));
        header.references = 1;
        ASSERT_TRUE(DBPutRecord(slot, place, header));
    }
    for (const Bytes &record : recordsOf(*file.document, AllRecords))
        for (const std::string &name : blank)
            DBDelete(slot, at::Records + record + file.field(name).field);
    must(action.commit());
    file.close();
}

// The program goes away in the middle of its work on the records.
struct Killing : Answers {
    struct Step : Progress {
        bool step(int64_t done) override { return done < 250 || std::raise(SIGKILL) == 0; }
    };
    std::unique_ptr<Progress> progress(int, int64_t, bool) override { return std::make_unique<Step>(); }
};

TEST(Histories, OfOlderVersionsAreMadeUpFor) {
    File pictures(Pictures);
    for (const char *step : {"new", "1 Foto=mare", "1 Serie-3=monte", "copy 1"})
        pictures.step(step);
    makeOlder(pictures, {});
    pictures.open();
    for (const char *step : {"2 Foto=", "2 Serie-3=", "reopen"})
        pictures.step(step);
    EXPECT_EQ(pictures.values("Foto Copia Serie-3"), "mare mare monte|  |");
    pictures.step("delete 1");
    EXPECT_EQ(pictures.pictures(), 0u);

    File paid(Paid + "field Caso number = NumeroCasuale\nfield Nota text\nrecords 300\n  Nota: 1");
    const std::string wanted = paid.values("Stato Scritta Caso");
    makeOlder(paid, {"Stato", "Scritta"});
    if (const pid_t child = fork(); child == 0) {
        paid.open();
        Killing killing;
        paid.step("tomorrow");
        _exit(0);
    } else {
        int status = 0;
        waitpid(child, &status, 0);
        EXPECT_TRUE(WIFSIGNALED(status));
    }
    paid.open();
    must(updateForToday(*paid.document));
    EXPECT_EQ(paid.values("Stato Scritta Caso"), wanted);
}

} // namespace
} // namespace upkeep
