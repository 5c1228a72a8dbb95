#include "platform/toolbox/fonts.h"
#include "runtime/documents/documents.h"
#include "runtime/documents/rights.h"
#include "runtime/documents/test_document.h"

#include <gtest/gtest.h>

#include <csignal>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <thread>

#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

namespace documents {
namespace {

FieldValue text(const Text &text, Document &home) {
    return {TextType, {text, {}, {}}, 0xFF0F, &home};
}

void closeAll() {
    while (!openDocuments().empty())
        closeDocument(*openDocuments().back());
}

// As whoever makes one: the file's list names it, and it is counted.
void noteRecord(Action &action, Document &document, const Bytes &record) {
    FileSlot slot = document.write();
    ASSERT_TRUE(DBPutKey(slot, at::AllRecords + record));
    action.note({Change::Added, document.id(), record, {}});
}

TEST(Document, WhatIsWrittenInAnActionIsThereWhenTheFileOpensAgain) {
    TestDocument file;
    ASSERT_TRUE(file.document);
    const int id = file->id();
    EXPECT_EQ(file->title(), "Prova");
    EXPECT_EQ(openDocument(file.path()).valueOr(nullptr), file.document); // not opened twice
    const Bytes key = Key({RecordData, 1, 1});
    {
        Action action;
        FileSlot slot = file->write();
        ASSERT_FALSE(writeValue(slot, key, text("Rossi", *file)));
        noteRecord(action, *file, Key({1}));
        ASSERT_FALSE(action.commit());
    }
    {
        Action action; // given up
        FileSlot slot = file->write(), temporary = file->temporary();
        writeValue(slot, key, text("Bianchi", *file));
        DBPut(temporary, Key({1}), "x");
    }
    FileSlot temporary = file->temporary();
    EXPECT_FALSE(DBKeyExists(temporary, Key({1})));
    temporary = FileSlot();

    file.reopen();
    ASSERT_TRUE(file.document);
    EXPECT_EQ(documentById(id), nullptr);
    FileSlot slot = file->read();
    EXPECT_EQ(readValue(*file, slot, key, TextType)->text.text, "Rossi");
    EXPECT_FALSE(readValue(*file, slot, Key({RecordData, 1, 2}), TextType));
    EXPECT_TRUE(file->formats().sameAs(SystemFormats()));
}

TEST(Document, NamesThatDifferByCaseAreOneFileWhereTheFolderListsOne) {
    TestDocument file;
    const std::string other = file.path("PROVA.tb3");
    const bool isOne = std::filesystem::exists(other); // in a folder of Windows
    EXPECT_EQ(documentAt(other), isOne ? file.document : nullptr);
    if (isOne) return;
    std::filesystem::create_hard_link(file->path(), other);
    EXPECT_EQ(documentAt(other), nullptr) << "another day's backup";
}

TEST(Document, StatesGoBeforeTheirFileInReverseOrder) {
    static std::string gone;
    struct Lower {
        explicit Lower(Document &document) : document(document) {}
        ~Lower() { gone += "lower " + document.title(); }
        Document &document;
    };
    struct Upper {
        explicit Upper(Document &document) : lower(document.state<Lower>()) {}
        ~Upper() { gone += "upper of " + lower.document.title() + ", "; }
        Lower &lower;
    };
    TestDocument file;
    EXPECT_EQ(&file->state<Upper>(), &file->state<Upper>());
    closeDocument(*file);
    EXPECT_EQ(gone, "upper of Prova, lower Prova");
}

TEST(Document, CountsItsOwnUse) {
    TestDocument file;
    file.reopen();
    file.reopen({.readOnly = true}); // counts nothing
    FileSlot slot = file.reopen().read();
    FileInfoRecord info;
    ASSERT_TRUE(DBGetRecord(slot, at::Use, info));
    const struct {
        size_t place;
        int32_t value;
    } cases[] = {{8, 3}, {30, 3}, {1, 2}, {7, 0}, {13, INT32_MAX}};
    for (const auto &[place, value] : cases)
        EXPECT_EQ(info.values[place], value) << place;
    EXPECT_NE(info.values[11], 0) << "when it was made";
}

TEST(Document, AFileThatCannotBeWrittenOpensReadOnly) {
    TestDocument file;
    Document &document = file.reopen({.readOnly = true});
    EXPECT_TRUE(document.readOnly());
    {
        Action action;
        FileSlot lists = document.lists(); // found sets work all the same
        EXPECT_TRUE(DBPut(lists, Key({FoundSet, 1}), "x"));
        EXPECT_FALSE(action.commit());
    }
    EXPECT_EQ(openDocument(file.path("Manca.TB3")).failure().code, 100);
}

TEST(Document, OnlyAFileThatCanBeReadIsCalledLocked) {
    TestDocument file;
    const std::string path = file->path();
    closeDocument(*file);
    chmod(file.path("").c_str(), 0755);
    engine::Cursor other;
    ASSERT_EQ(engine::open(path, false, other), engine::kOk);
    const uid_t user = geteuid(), nobody = 65534;
    const bool isRoot = user == 0; // who reads everything
    for (const auto &[mode, expected] : {std::pair(0, Fail::CannotOpenFile), {0444, Fail::FileLocked}}) {
        chmod(path.c_str(), mode_t(mode));
        ASSERT_TRUE(!isRoot || seteuid(nobody) == 0);
        const Failure failure = openDocument(path).failure(),
                      asked = openDocument(path, {.readOnly = true}).failure();
        ASSERT_TRUE(!isRoot || seteuid(user) == 0);
        EXPECT_EQ(failure.code, expected);
        EXPECT_EQ(asked.code, expected);
    }
}

TEST(Document, AFileThatAnotherProgramReadsCanBeReadHereToo) {
    TestDocument file;
    const std::string path = file->path();
    closeDocument(*file);
    engine::Cursor other;
    ASSERT_EQ(engine::open(path, true, other), engine::kOk);
    const Answer<Document *> here = openDocument(path);
    ASSERT_TRUE(here);
    EXPECT_TRUE((*here)->readOnly() && (*here)->isReadElsewhere());
    closeDocument(**here);
    other = {};
    ASSERT_EQ(engine::open(path, false, other), engine::kOk);
    EXPECT_EQ(openDocument(path).failure().code, Fail::FileLocked) << "it is being written";
}

TEST(Value, KeepsStylesParagraphsAndAnyLength) {
    TestDocument file;
    const Bytes key = Key({RecordData, 1, 1});
    FieldValue styled = text("Grassetto", *file);
    styled.text.styles = {{0, {}}, {4, {}}};
    styled.text.styles[1].style.text.face = Face::Bold;
    styled.text.paras = {{}};
    styled.text.paras[0].style.alignment = JustCentre;
    styled.ownStyles = 0xFF00 | StyleFace;
    const FieldValue values[] = {styled, text(Text(255, 'a'), *file), text(Text(256, 'b'), *file),
                                 text(Text(100000, 'c'), *file), text("x", *file)};
    for (const FieldValue &value : values) {
        Action action;
        FileSlot slot = file->write();
        ASSERT_FALSE(writeValue(slot, key, value));
        const Answer<FieldValue> read = readValue(*file, slot, key, TextType);
        ASSERT_TRUE(read);
        EXPECT_EQ(read->text, value.text);
        EXPECT_EQ(read->ownStyles, value.text.styles.empty() ? 0xFF0F : value.ownStyles);
        ASSERT_FALSE(action.commit());
    }
    Action action;
    FileSlot slot = file->write();
    ASSERT_FALSE(writeValue(slot, key, text("", *file)));
    EXPECT_FALSE(DBKeyExists(slot, key));
}

TEST(Value, FollowsTheFormatsAndFontsOfAnotherFile) {
    TestDocument source, target("Altra.TB3");
    {
        Action action;
        IntlFormats american = SystemFormats();
        american.dateOrder = MonthDayYear;
        american.decimalSeparator = '.';
        american.thousandsSeparator = ',';
        FileSlot slot = target->write();
        ASSERT_TRUE(DBPutRecord(slot, at::Formats, american));
        ASSERT_FALSE(action.commit());
    }
    target.reopen();
    EXPECT_TRUE(target->hasForeignFormats());
    EXPECT_EQ(target->formatsInUse().decimalSeparator, '.');
    target->useSystemFormats(true);
    EXPECT_EQ(target->formatsInUse().decimalSeparator, ',');
    Action action;
    const struct {
        DataType type;
        const char *here, *there;
    } cases[] = {
        {DateType, "31/12/1998", "12/31/1998"}, {NumberType, "1,5", "1.5"}, {TextType, "1,5", "1,5"}};
    for (const auto &[type, here, there] : cases)
        EXPECT_EQ(inFile({type, {here, {}, {}}, 0, &*source}, *target).text.text, there);

    FieldValue styled = text("Titolo", *source);
    styled.text.styles = {{0, {}}};
    target->storedFontByName("Courier"); // so that the numbers differ
    styled.text.styles[0].style.text.font = source->storedFont(fontNumber("Liberation Serif"));
    const FieldValue moved = inFile(styled, *target);
    EXPECT_EQ(moved.text.styles[0].style.text.font, 2);
    EXPECT_EQ(fontName(target->localFont(2)), "Liberation Serif");
}

TEST(Fonts, ANumberGivenUpIsFreeAgain) {
    TestDocument file;
    {
        Action action;
        EXPECT_EQ(file->storedFontByName("Courier"), 1);
        EXPECT_EQ(file->storedFontByName("courier"), 1);
    }
    EXPECT_EQ(file->fontNameOf(1), "");
    EXPECT_EQ(file->storedFontByName("Courier"), 0); // nothing is written outside an action
}

void relate(Document &document, Document &other, const char *name) {
    Action action;
    Relationship relationship;
    relationship.name = name;
    relationship.masterField = relationship.relatedField = Key({1});
    relationship.options = Relationship::CreatesRelated;
    relationship.file = *addFileReference(document, other.path());
    ASSERT_TRUE(addRelationship(document, relationship));
    ASSERT_FALSE(action.commit());
}

std::string relatedPath(Document &document, const char *name, bool open = true) {
    const Answer<Document *> file = relatedDocument(document, relationshipByName(document, name)->key, open);
    return file ? (*file)->path() : "";
}

TEST(Relationships, RelatedFilesAreFoundWhereverBothWereMoved) {
    namespace fs = std::filesystem;
    QTemporaryDir folder;
    const fs::path root = folder.path().toStdString();
    fs::create_directories(root / "a/Archivio");
    Document *invoices = *createDocument(root / "a/Fatture.TB3");
    Document *clients = *createDocument(root / "a/Clienti.TB3");
    Document *articles = *createDocument(root / "a/Archivio/Articoli.TB3");
    Document *places = *createDocument(root / "Località.TB3");
    relate(*invoices, *clients, "Cliente");
    relate(*invoices, *articles, "Articolo");
    relate(*invoices, *places, "Luogo");
    EXPECT_EQ(relatedPath(*invoices, "cliente"), clients->path());
    closeAll();
    fs::create_directories(root / "altrove/lontano");
    fs::rename(root / "a", root / "altrove/lontano/b");

    const fs::path moved = root / "altrove/lontano/b";
    invoices = *openDocument(moved / "Fatture.TB3");
    EXPECT_EQ(relatedPath(*invoices, "Cliente", false), ""); // not open
    EXPECT_EQ(relatedPath(*invoices, "Cliente"), moved / "Clienti.TB3");
    EXPECT_EQ(relatedPath(*invoices, "Cliente", false), moved / "Clienti.TB3");
    EXPECT_EQ(relatedPath(*invoices, "Articolo"), moved / "Archivio/Articoli.TB3");
    EXPECT_EQ(relatedPath(*invoices, "Luogo"), root / "Località.TB3"); // stayed in its place
    closeAll();

    // One that is gone is asked for, once; what the user shows is remembered.
    fs::rename(moved / "Clienti.TB3", root / "Clienti 99.TB3");
    fs::remove(moved / "Archivio/Articoli.TB3");
    Answers answers;
    answers.files = {root / "Clienti 99.TB3", ""};
    answers.choices = {2}; // its name is another one
    invoices = *openDocument(moved / "Fatture.TB3");
    {
        Action action; // asks nothing
        EXPECT_EQ(relatedDocument(*invoices, relationshipByName(*invoices, "Cliente")->key).failure().code,
                  100);
    }
    EXPECT_EQ(relatedPath(*invoices, "Cliente"), root / "Clienti 99.TB3");
    EXPECT_EQ(relatedPath(*invoices, "Articolo"), "");
    answers.files = {root / "Clienti 99.TB3"};
    EXPECT_NE(relatedPath(*invoices, "Luogo"), "") << "another one opens";
    {
        Action givenUp;
        givenUp.note({Change::Items, invoices->id(), {}, {}});
    }
    EXPECT_EQ(relatedPath(*invoices, "Articolo"), "");
    EXPECT_EQ(answers.files.size(), 1u);
    closeAll();
    invoices = *openDocument(moved / "Fatture.TB3");
    EXPECT_EQ(relatedPath(*invoices, "Cliente"), root / "Clienti 99.TB3");
    closeAll();
}

// A solution that was copied still knows where its files were before.
TEST(Relationships, AFileThatIsGoneIsNotReplacedByTheOneOfAnotherCopy) {
    namespace fs = std::filesystem;
    QTemporaryDir folder;
    const fs::path root = folder.path().toStdString(), own = root / "copia/Righe.TB3";
    fs::create_directory(root / "prima");
    relate(**createDocument(root / "prima/Fatture.TB3"), **createDocument(root / "prima/Righe.TB3"), "Righe");
    closeAll();
    fs::copy(root / "prima", root / "copia");
    Document *invoices = *openDocument(root / "copia/Fatture.TB3");
    EXPECT_EQ(relatedPath(*invoices, "Righe"), own);
    closeDocument(*documentAt(own));
    fs::rename(own, root / "Righe.TB3");
    EXPECT_EQ(relatedPath(*invoices, "Righe"), "");
    openDocument(root / "prima/Righe.TB3");
    EXPECT_EQ(relatedPath(*invoices, "Righe", false), "");
    closeAll();
    invoices = *openDocument(root / "copia/Fatture.TB3");
    Answers answers;
    answers.files = {root / "Righe.TB3"};
    EXPECT_EQ(relatedPath(*invoices, "Righe"), root / "Righe.TB3") << "where the person has shown it";
    closeAll();
    EXPECT_EQ(relatedPath(**openDocument(root / "copia/Fatture.TB3"), "Righe"), root / "Righe.TB3");
    closeAll();
    fs::copy_file(root / "prima/Righe.TB3", own);
    EXPECT_EQ(relatedPath(**openDocument(root / "copia/Fatture.TB3"), "Righe"), own)
        << "it has its own again";
    closeAll();
    engine::Cursor elsewhere;
    ASSERT_EQ(engine::open(own, false, elsewhere), engine::kOk);
    invoices = *openDocument(root / "copia/Fatture.TB3");
    for (int times = 0; times < 2; ++times)
        EXPECT_EQ(relatedPath(*invoices, "Righe"), "") << "no other one takes its place";
    ASSERT_EQ(answers.reports.size(), 1u);
    EXPECT_EQ(answers.reports[0].code, Fail::FileLocked);
    elsewhere = {};
    EXPECT_EQ(relatedPath(*invoices, "Righe"), "");
    openDocument(own);
    EXPECT_EQ(relatedPath(*invoices, "Righe"), own) << "it was opened";
    closeAll();
}

// A total over last year's invoices would show this year's.
TEST(Relationships, AFileOfAnotherFolderIsNotItsNamesakeHere) {
    namespace fs = std::filesystem;
    for (const bool isBelow : {true, false}) {
        QTemporaryDir folder;
        const fs::path root = fs::canonical(folder.path().toStdString()), own = root / "Ufficio",
                       last = (isBelow ? own : root) / "2026";
        fs::create_directories(own);
        fs::create_directories(last);
        Document *sums = *createDocument(own / "Totali.TB3");
        relate(*sums, **createDocument(last / "Fatture.TB3"), "L'anno scorso");
        relate(*sums, **createDocument(own / "Fatture.TB3"), "Quest'anno");
        relate(*sums, **createDocument(last / "Totali.TB3"), "Totali di allora");
        relate(*sums, **createDocument(last / "Clienti.TB3"), "Clienti");
        relate(*sums, **openDocument(last / "Clienti.TB3"), "Clienti di allora");
        closeAll();
        fs::rename(last, root / "Archivio");
        fs::copy(root / "Archivio/Clienti.TB3", own);
        sums = *openDocument(own / "Totali.TB3");
        EXPECT_EQ(relatedPath(*sums, "Quest'anno"), own / "Fatture.TB3");
        EXPECT_EQ(relatedPath(*sums, "L'anno scorso"), "");
        EXPECT_EQ(relatedPath(*sums, "Totali di allora"), "");
        EXPECT_EQ(relatedPath(*sums, "Clienti"), own / "Clienti.TB3") << "it was moved here";
        relate(*sums, **openDocument(own / "Clienti.TB3"), "Indirizzi");
        closeAll();
        {
            Answers answers;
            answers.files = {own / "Clienti.TB3"};
            for (const char *each : {"Clienti", "Clienti di allora"})
                EXPECT_EQ(relatedPath(**openDocument(own / "Totali.TB3"), each), own / "Clienti.TB3")
                    << "now it has a namesake";
            closeAll();
        }
        const fs::path home = root / "Casa", office = root / "Studio";
        fs::rename(own, home);
        Answers answers;
        answers.files = {home / "Fatture.TB3"}; // the person wants this year's in their place
        EXPECT_EQ(relatedPath(**openDocument(home / "Totali.TB3"), "L'anno scorso"), home / "Fatture.TB3");
        closeAll();
        fs::rename(home, office);
        EXPECT_EQ(relatedPath(**openDocument(office / "Totali.TB3"), "L'anno scorso"),
                  office / "Fatture.TB3");
        closeAll();
    }
}

TEST(References, WhatIsToBeWrittenLiesWhereItIsNamed) {
    namespace fs = std::filesystem;
    const struct {
        const char *name, *beside; // a file that is there already
        bool isMoved, hasFolder;
        const char *place;
    } cases[] = {{"Uscita/lista.csv", "lista.csv", false, true, "2027/Uscita/lista.csv"},
                 {"Uscita/lista.csv", "lista.csv", false, false, ""},
                 {"Uscita/lista.csv", "lista.csv", true, false, "2026/Uscita/lista.csv"},
                 {"Righe", "Righe.TB3", false, false, "2027/Righe"},
                 {"Lista.csv", "lista.csv", false, false, "2027/lista.csv"},
                 {"uscita", "lista.csv", false, true, "2027/uscita"}, // beside a folder
                 {"../Uscita/lista.csv", "lista.csv", false, false, "Uscita/lista.csv"}};
    for (const auto &each : cases) {
        QTemporaryDir folder;
        const fs::path root = fs::canonical(folder.path().toStdString());
        for (const char *one : {"2026/Uscita", "2027", "Uscita"})
            fs::create_directories(root / one);
        if (each.hasFolder) fs::create_directory(root / "2027/Uscita");
        Document *document = *createDocument(root / "2026/Ordini.TB3");
        Action action;
        const Bytes key = *addFileReference(*document, root / "2026" / each.name);
        ASSERT_FALSE(action.commit());
        closeAll();
        fs::copy(root / "2026/Ordini.TB3", root / "2027/Ordini.TB3");
        if (each.isMoved) fs::remove(root / "2026/Ordini.TB3");
        std::ofstream(root / "2027" / each.beside) << "altro";
        const std::string place =
            placeOfFileReference(**openDocument(root / "2027/Ordini.TB3"), key).valueOr({});
        EXPECT_EQ(place.empty() ? fs::path() : fs::path(place).lexically_relative(root), each.place)
            << each.name;
        closeAll();
    }
}

TEST(References, TheSolutionsOwnPdfFollowsItsName) {
    namespace fs = std::filesystem;
    const struct {
        const char *named, *solution;
        bool isPrinted;
        const char *found;
    } cases[] = {{"Fatture.pdf", "Fatture 2027", true, "Fatture 2027.pdf"},
                 {"Fatture.pdf", "Fatture copia", true, "Fatture copia.pdf"},
                 {"Fatture 2026.pdf", "Fatture 2027", true, "Fatture 2027.pdf"},
                 {"Fatture.pdf", "Fatture 2027", false, "Fatture.pdf"},
                 {"Fatture 2026.pdf", "Fatture", true, "Fatture 2026.pdf"}, // kept
                 {"Fatture copia.pdf", "Fatture", true, "Fatture copia.pdf"},
                 {"Listino.pdf", "Fatture 2027", true, "Listino.pdf"},
                 {"Archivio/Fatture.pdf", "Fatture 2027", true, "Archivio/Fatture.pdf"}};
    for (const auto &each : cases) {
        QTemporaryDir folder;
        const fs::path root = fs::canonical(folder.path().toStdString());
        fs::create_directory(root / "Archivio");
        std::ofstream(root / each.named) << "prima";
        const std::string solution = root / each.solution;
        if (each.isPrinted) std::ofstream(solution + ".pdf") << "adesso";
        Document *document = *createDocument(solution + ".TB3");
        Action action;
        const Bytes key = *addFileReference(*document, root / each.named);
        ASSERT_FALSE(action.commit());
        EXPECT_EQ(fs::path(resolveFileReference(*document, key).valueOr({})).lexically_relative(root),
                  each.found)
            << each.solution;
        closeAll();
    }
}

// Deleting in the copy would delete what belongs to the original.
TEST(Relationships, ACopyAsksForFilesThatWereNotCopiedWithIt) {
    namespace fs = std::filesystem;
    const struct {
        bool isMoved, isShown, readOnly;
        const char *name = "Ordini.TB3";
    } cases[] = {{true, false, false},
                 {false, false, false},
                 {false, true, false},
                 {false, true, true},
                 {true, false, false, "Ordini 2027.TB3"},
                 {false, false, false, "Ordini 2027.TB3"},
                 {false, false, false, "Ordini copia.TB3"},
                 {false, true, false, "Ordini copia 2.TB3"},
                 {false, false, false, "Ordini vuoto.TB3"}};
    for (const auto &[isMoved, isShown, readOnly, name] : cases) {
        QTemporaryDir folder;
        const fs::path root = folder.path().toStdString(), lines = root / "2026/Righe.TB3",
                       clients = root / "2026/Archivio/Clienti.TB3", former = root / "2026/Ordini.TB3",
                       now = root / "2027" / name;
        fs::create_directories(clients.parent_path());
        fs::create_directory(now.parent_path());
        Document *orders = *createDocument(former);
        relate(*orders, **createDocument(lines), "Righe");
        relate(*orders, **createDocument(clients), "Clienti");
        relate(*orders, **createDocument(root / "Comuni.TB3"), "Comuni");
        closeAll();
        fs::copy(former, now);
        if (isMoved) fs::remove(former);
        Answers answers;
        if (!isMoved) answers.files = {isShown ? lines : "", ""};
        answers.files.push_back("not asked for");
        const fs::path used = isMoved || isShown ? lines : "";
        if (!isMoved && !isShown) openDocument(former); // or closed, as in the others
        orders = *openDocument(now, {.readOnly = readOnly});
        EXPECT_EQ(relatedPath(*orders, "Righe"), used);
        EXPECT_EQ(relatedPath(*orders, "Clienti"), isMoved ? clients : "");
        EXPECT_EQ(relatedPath(*orders, "Comuni"), root / "Comuni.TB3") << "which both years use";
        closeDocument(**openDocument(lines));
        EXPECT_EQ(relatedPath(*orders, "Righe"), used) << "after a look at the other year";
        closeAll();
        orders = *openDocument(now);
        if (!readOnly && !used.empty()) {
            EXPECT_EQ(relatedPath(*orders, "Righe"), used);
        }
        EXPECT_EQ(answers.files.size(), 1u) << isMoved << isShown << readOnly << name;
        closeAll();
    }
}

// What opens is another machine's then.
TEST(Relationships, AFileThatWasShownIsKnownAlsoWhenAColleagueSharesIt) {
    struct Host : SharedFiles {
        std::string file;
        Failure begin() override { return {}; }
        Failure commit(const std::vector<Change> &) override { return {}; }
        void end(bool) override {}
        Answer<File> open(const std::string &, const OpenOptions &) override {
            File shared;
            DBOpenFile(shared.slot, file, true);
            return shared;
        }
        Answer<File> openAgain(Document &, const Text &) override { return {}; }
        std::string hostedAs(const std::string &) override { return "tb3://a:1/Righe.TB3"; }
        std::string findBeside(const Document &, const std::vector<Text> &) override { return {}; }
        Failure waitForOthers(Document &) override { return {}; }
        Use use(const Document &) override { return {}; }
    } host;
    namespace fs = std::filesystem;
    QTemporaryDir folder;
    const fs::path root = folder.path().toStdString(), lines = root / "2026/Righe.TB3",
                   now = root / "2027/Ordini.TB3";
    fs::create_directory(lines.parent_path());
    fs::create_directory(now.parent_path());
    relate(**createDocument(root / "2026/Ordini.TB3"), **createDocument(lines), "Righe");
    closeAll();
    fs::copy(root / "2026/Ordini.TB3", now);
    fs::copy(lines, host.file = root / "guest");
    engine::Cursor elsewhere;
    ASSERT_EQ(engine::open(lines, false, elsewhere), engine::kOk);
    setSharedFiles(&host);
    Answers answers;
    answers.files = {lines};
    for (int time : {1, 2}) {
        EXPECT_EQ(relatedPath(**openDocument(now), "Righe"), host.hostedAs(lines)) << time;
        closeAll();
    }
    setSharedFiles(nullptr);
}

TEST(Relationships, AFileThatWasShownServesItsDocumentUntilThatHasItsOwn) {
    namespace fs = std::filesystem;
    for (const fs::path lines : {"Righe.TB3", "Archivio/Righe.TB3"}) {
        QTemporaryDir folder;
        const fs::path root = folder.path().toStdString(), orders = root / "2026/Ordini.TB3",
                       former = root / "2026" / lines, put = root / "2026/Altre/Righe.TB3",
                       own = root / "Anni/Nuovi/2027" / lines;
        for (const fs::path &path : {former, put, own, root / "2027/Ordini.TB3", root / "2028/Ordini.TB3"})
            fs::create_directories(path.parent_path());
        relate(**createDocument(orders), **createDocument(former), "Righe");
        closeAll();
        const auto used = [](const fs::path &path, const std::vector<std::string> &shown) {
            Answers answers;
            answers.files = shown;
            const std::string file = relatedPath(**openDocument(path), "Righe");
            EXPECT_TRUE(answers.files.empty()) << path;
            closeAll();
            return file;
        };
        fs::copy(orders, root / "2027/Ordini.TB3");
        EXPECT_EQ(used(root / "2027/Ordini.TB3", {former}), former);
        fs::rename(root / "2027/Ordini.TB3", root / "Anni/Nuovi/2027/Ordini.TB3");
        EXPECT_EQ(used(root / "Anni/Nuovi/2027/Ordini.TB3", {}), former);
        fs::copy(former, own);
        EXPECT_EQ(used(root / "Anni/Nuovi/2027/Ordini.TB3", {}), own);

        fs::rename(former, put);
        EXPECT_EQ(used(orders, {put}), put);
        fs::copy(put, former);
        EXPECT_EQ(used(orders, {}), put) << "a safety copy gets no rows";
        fs::copy(orders, root / "2028/Ordini.TB3");
        EXPECT_EQ(used(root / "2028/Ordini.TB3", {""}), "") << "those of 2026";
    }
}

// The files of a solution are easily taken for each other.
TEST(Relationships, AFileWithAnotherNameIsUsedOnlyWhenThePersonMeansIt) {
    namespace fs = std::filesystem;
    const struct {
        std::vector<std::string> shown;
        std::vector<int> answers; // 1: another one
        std::string used;
    } cases[] = {{{"Clienti.TB3", "Nuove.TB3"}, {1, 2}, "Nuove.TB3"},
                 {{"Clienti.TB3", ""}, {1}, ""},
                 {{"altrove/RIGHE.TB"}, {}, "altrove/RIGHE.TB"}};
    for (const bool readOnly : {true, false}) {
        for (const auto &each : cases) {
            QTemporaryDir folder;
            const fs::path root = folder.path().toStdString();
            fs::create_directory(root / "altrove");
            const std::string path = root / "Fatture.TB3";
            relate(**createDocument(path), **createDocument(root / "Righe.TB3"), "Righe");
            for (const char *other : {"Clienti.TB3", "Nuove.TB3", "altrove/RIGHE.TB"})
                createDocument(root / other);
            closeAll();
            fs::remove(root / "Righe.TB3");
            Answers answers;
            answers.choices = each.answers;
            for (const std::string &shown : each.shown)
                answers.files.push_back(shown.empty() ? "" : root / shown);
            Document *invoices = *openDocument(path, {.readOnly = readOnly});
            for (int times = 0; times < 2; ++times)
                EXPECT_EQ(relatedPath(*invoices, "Righe"), each.used.empty() ? "" : root / each.used);
            EXPECT_EQ(answers.asked, std::vector<int>(each.answers.size(), 19)) << each.used;
            closeAll();
        }
    }
}

struct Rights : testing::Test {
    Rights() { documentSettings().passwordRounds = 1000; }
    static int open(TestDocument &file, const OpenOptions &options = {}) {
        const std::string path = file->path();
        closeDocument(*file);
        const Answer<Document *> opened = openDocument(path, options);
        if (opened) file.document = *opened, file.id = file->id();
        return opened.failure().code;
    }
};

TEST_F(Rights, AFileAsksForItsPasswordAndGivesItsPrivileges) {
    TestDocument file;
    Bytes guest;
    {
        Action action;
        EXPECT_EQ(addPassword(*file, "ospite", PrivilegeOpen).failure().code, 3450);
        ASSERT_TRUE(addPassword(*file, "Capo", AllPrivileges));
        guest = *addPassword(*file, "ospite", PrivilegeOpen | PrivilegeExport);
        EXPECT_EQ(addPassword(*file, "CAPO", PrivilegeOpen).failure().code, 3851);
        ASSERT_FALSE(action.commit());
    }
    const std::string path = file->path();
    EXPECT_EQ(open(file), 1); // nobody there to ask

    Answers answers;
    answers.texts = {"sbagliata", "capo"};
    Document *document = *openDocument(path);
    EXPECT_EQ(answers.asked, (std::vector<int>{523, 3306, 523}));
    EXPECT_EQ(document->privileges(), AllPrivileges);

    EXPECT_EQ(ApplyPassword(*document, "nessuno").code, 3306);
    EXPECT_FALSE(ApplyPassword(*document, "ospite"));
    EXPECT_TRUE(document->may(PrivilegeExport));
    EXPECT_FALSE(document->may(PrivilegePrint));
    EXPECT_EQ(changePassword(*document, "capo", "nuova").code, 3851); // not this user's
    EXPECT_EQ(changePassword(*document, "ospite", "Capo").code, 3851);
    EXPECT_FALSE(changePassword(*document, "ospite", "nuova"));
    {
        Action action;
        EXPECT_FALSE(setDefaultPassword(*document, guest));
        ASSERT_FALSE(action.commit());
    }
    closeDocument(*document);

    document = *openDocument(path); // by itself
    EXPECT_EQ(document->privileges(), PrivilegeOpen | PrivilegeExport);
    EXPECT_FALSE(changePassword(*document, "nuova", "NUOVA"));
    closeDocument(*document);
    EXPECT_EQ(openDocument(path, {.password = "nuova", .needs = PrivilegePrint}).failure().code, 1);
    EXPECT_EQ(answers.asked.back(), 523);
    document = *openDocument(path);
    EXPECT_FALSE(changePassword(*document, "nuova", "altra"));
    closeDocument(*document);
    EXPECT_EQ(openDocument(path).failure().code, 1) << "it no longer opens by itself";

    // In the file there is no password to be found.
    std::ifstream stored(path);
    const std::string bytes(std::istreambuf_iterator<char>(stored), {});
    for (const char *password : {"Capo", "CAPO", "capo", "nuova", "NUOVA"})
        EXPECT_EQ(bytes.find(password), std::string::npos) << password;
}

TEST_F(Rights, APasswordThatHasItsLinesEndIsTypedWithoutIt) {
    TestDocument file;
    {
        Action action;
        ASSERT_TRUE(addPassword(*file, "capo\r", AllPrivileges));
        ASSERT_FALSE(action.commit());
    }
    Answers answers;
    answers.texts = {"capo"};
    ASSERT_EQ(open(file), 0);
    EXPECT_FALSE(changePassword(*file, "capo", "nuova"));
}

TEST_F(Rights, RelatedFilesWorkTheirPasswordOutOnce) {
    documentSettings().passwordRounds = 50'000;
    TestDocument file, related("Altra.TB3");
    for (TestDocument *each : {&file, &related}) {
        Action action;
        ASSERT_TRUE(addPassword(**each, "capo", AllPrivileges));
        ASSERT_FALSE(action.commit());
    }
    const auto timeToOpen = [](TestDocument &each, const OpenOptions &options) {
        const std::clock_t before = std::clock();
        EXPECT_EQ(open(each, options), 0);
        return std::clock() - before;
    };
    const std::clock_t first = timeToOpen(file, {.password = "Capo"});
    EXPECT_LT(timeToOpen(related, {.origin = file.document}) * 2, first);

    ASSERT_FALSE(changePassword(*file, "capo", "nuova"));
    EXPECT_EQ(open(related, {.origin = file.document}), 1) << "it has the old one";
}

// The boss's password is one related file's own; the clerks' opens the solution without a question.
TEST_F(Rights, RelatedFilesTakeThePasswordThatASolutionOpensWithByItself) {
    TestDocument file, related("Altra.TB3");
    for (TestDocument *each : {&file, &related}) {
        Action action;
        const Answer<Bytes> boss = addPassword(**each, "capo", AllPrivileges);
        const Answer<Bytes> clerk = addPassword(**each, "banco", PrivilegeOpen | PrivilegeExport);
        ASSERT_FALSE(setDefaultPassword(**each, each == &file ? *clerk : *boss));
        ASSERT_FALSE(action.commit());
    }
    ASSERT_EQ(open(file), 0);
    ASSERT_EQ(open(related, {.origin = file.document}), 0);
    EXPECT_EQ(related->privileges(), PrivilegeOpen | PrivilegeExport);
    ASSERT_EQ(open(related), 0);
    EXPECT_EQ(related->privileges(), AllPrivileges) << "opened for itself";
}

TEST_F(Rights, WhoCameInWithoutAPasswordGivesNobodyOne) {
    TestDocument file;
    EXPECT_FALSE(hasPassword(*file));
    {
        Action action;
        ASSERT_TRUE(addPassword(*file, "capo", AllPrivileges));
        ASSERT_TRUE(addPassword(*file, "", PrivilegeOpen));
        ASSERT_FALSE(action.commit());
    }
    for (const char *password : {"", "capo"}) {
        ASSERT_FALSE(ApplyPassword(*file, password));
        const bool isOne = *password != 0;
        EXPECT_EQ(hasPassword(*file), isOne);
        EXPECT_EQ(changePassword(*file, password, "nuova").code, isOne ? 0 : 3851) << password;
    }
}

TEST_F(Rights, ARecordOfRightsThatWasChangedElsewhereKeepsTheFileClosed) {
    TestDocument file;
    const std::string path = file->path();
    Bytes guest;
    {
        Action action;
        ASSERT_TRUE(addPassword(*file, "Capo", AllPrivileges));
        guest = *addPassword(*file, "ospite", PrivilegeOpen);
        ASSERT_FALSE(action.commit());
    }
    closeDocument(*file);
    {
        FileSlot slot;
        ASSERT_TRUE(DBOpenFile(slot, path, false));
        Datum entry;
        const Bytes place = at::Passwords + guest + Key({1});
        ASSERT_TRUE(DBGetAt(slot, place, entry));
        entry.bytes[2] = char(0xFF); // all privileges
        ASSERT_TRUE(DBPut(slot, place, entry.bytes));
    }
    EXPECT_EQ(openDocument(path, {.password = "ospite"}).failure().code, 808);
}

TEST_F(Rights, GroupsSeeTheirFieldsAndLayouts) {
    TestDocument file;
    FieldEntry entry;
    Bytes name, salary, notes, sales, staff;
    const Bytes layout = Key({1}), hidden = Key({2});
    {
        Action action;
        entry.name = "Nome";
        name = *addField(*file, entry);
        entry.name = "Stipendio";
        salary = *addField(*file, entry);
        entry.name = "Note";
        notes = *addField(*file, entry);
        sales = *addGroup(*file, "Vendite");
        staff = *addGroup(*file, "Personale");
        ASSERT_TRUE(addPassword(*file, "Capo", AllPrivileges));
        ASSERT_TRUE(addPassword(*file, "v", PrivilegeOpen, {sales}));
        ASSERT_TRUE(addPassword(*file, "vp", PrivilegeOpen, {sales, staff}));
        ASSERT_TRUE(addPassword(*file, "nessuno", PrivilegeOpen));
        setFieldRule(*file, salary, staff, FullAccess);
        setFieldRule(*file, notes, sales, ReadOnlyAccess);
        setFieldRule(*file, notes, staff, NoAccess);
        FileSlot slot = file->write();
        for (const Bytes &key : {layout, hidden})
            DBPutKey(slot, at::Layouts + key + Key({1}));
        setLayoutRule(*file, hidden, staff, FullAccess);
        ASSERT_FALSE(action.commit());
    }
    const struct {
        const char *password;
        int name, salary, notes, layout, hidden;
        const char *groups;
    } cases[] = {{"Capo", 1, 1, 1, 1, 1, "Vendite\rPersonale"},
                 {"v", 1, 0, 2, 1, 0, "Vendite"},
                 {"vp", 1, 1, 0, 1, 1, "Vendite\rPersonale"},
                 {"nessuno", 1, 0, 0, 1, 0, ""}};
    for (const auto &each : cases) {
        SCOPED_TRACE(each.password);
        ASSERT_EQ(open(file, {.password = each.password}), 0);
        const auto access = [&](const Bytes &field) {
            FieldDefinition definition;
            GetFieldDefinition(*file, field, definition);
            return int(definition.state);
        };
        EXPECT_EQ(access(name), each.name);
        EXPECT_EQ(access(salary), each.salary);
        EXPECT_EQ(access(notes), each.notes);
        EXPECT_EQ(layoutAccess(*file, layout), each.layout);
        EXPECT_EQ(layoutAccess(*file, hidden), each.hidden);
        EXPECT_EQ(groupNames(*file), each.groups);
    }
}

// The program is killed again and again while it changes a password: the old or the new one opens the file.
TEST_F(Rights, AKillWhileAPasswordChangesLeavesTheOldOrTheNewOne) {
    TestDocument file;
    const std::string path = file->path();
    {
        Action action;
        ASSERT_TRUE(addPassword(*file, "uno", AllPrivileges));
        ASSERT_FALSE(action.commit());
    }
    closeDocument(*file);
    const auto openWithEither = [&]() -> std::pair<Document *, Text> {
        for (const char *password : {"uno", "due"})
            if (const Answer<Document *> document = openDocument(path, {.password = password}))
                return {*document, password};
        return {};
    };
    for (int round = 0; round < 12; ++round) {
        const pid_t child = fork();
        if (child == 0) {
            auto [document, password] = openWithEither();
            while (document) {
                const Text other = password == "uno" ? "due" : "uno";
                if (changePassword(*document, password, other)) _exit(1);
                password = other;
            }
            _exit(2);
        }
        std::this_thread::sleep_for(std::chrono::milliseconds(40 + 37 * round % 150));
        kill(child, SIGKILL);
        int status = 0;
        waitpid(child, &status, 0);
        ASSERT_TRUE(WIFSIGNALED(status)) << "the child ended by itself: " << WEXITSTATUS(status);
        const auto [document, password] = openWithEither();
        ASSERT_TRUE(document) << "round " << round;
        ASSERT_FALSE(closeDocument(*document));
    }
}

TEST(Document, AFileThatWasNotClosedProperlyIsVerifiedAndCounted) {
    TestDocument file;
    const std::string path = file->path(), copy = file.path("Copia.TB3");
    {
        Action action;
        FileSlot slot = file->write();
        for (int n = 1; n <= 3; ++n) {
            DBPut(slot, Key({RecordData, n, 1}), "Rossi");
            Action::current()->note({Change::Added, file->id(), Key({n}), {}});
        }
        EXPECT_EQ(file->recordCount(), 0);
        ASSERT_FALSE(action.commit());
    }
    EXPECT_EQ(file->recordCount(), 3);
    DBFlushBuffers();
    std::filesystem::copy(path, copy); // as a crash leaves it
    const Answer<Document *> opened = openDocument(copy);
    ASSERT_TRUE(opened);
    EXPECT_EQ((*opened)->recordCount(), 3);
    closeDocument(**opened);

    const std::string broken = file.path("Rotta.TB3");
    std::filesystem::copy(path, broken);
    const std::streamoff half = std::streamoff(std::filesystem::file_size(broken) / 2);
    std::fstream(broken, std::ios::in | std::ios::out | std::ios::binary).seekp(half)
        << std::string(size_t(half), 'x');
    EXPECT_EQ(openDocument(broken).failure().code, 807);
}

TEST(Document, StaysOpenWhenTheDiskDoesNotTakeItsLastWrites) {
    TestDocument file;
    DBFlushBuffers();
    const Bytes key = Key({RecordData, 1, 1}), large(3'000'000, 'r');
    {
        Action action;
        FileSlot slot = file->write();
        ASSERT_TRUE(DBBigPut(slot, key, large));
        noteRecord(action, *file, Key({1}));
        ASSERT_FALSE(action.commit());
    }
    rlimit former;
    getrlimit(RLIMIT_FSIZE, &former);
    const auto ignored = signal(SIGXFSZ, SIG_IGN);
    const rlimit full{1'000'000, former.rlim_max};
    setrlimit(RLIMIT_FSIZE, &full);
    const Failure failure = closeDocument(*file);
    setrlimit(RLIMIT_FSIZE, &former);
    signal(SIGXFSZ, ignored);
    EXPECT_EQ(failure.code, 800);
    ASSERT_TRUE(documentById(file.id));
    file.reopen();
    FileSlot slot = file->read();
    Bytes read;
    EXPECT_TRUE(DBBigGet(slot, key, read) && read == large);
}

} // namespace
} // namespace documents
