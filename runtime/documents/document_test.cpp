#include "platform/toolbox/fonts.h"
#include "runtime/documents/documents.h"
#include "runtime/documents/test_document.h"

#include <gtest/gtest.h>

#include <filesystem>

namespace documents {
namespace {

FieldValue text(const Text &text, Document &home) {
    return {TextType, {text, {}, {}}, 0xFF0F, &home};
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
        ASSERT_TRUE(DBPutRecord(slot, Key({FileInformation, 13}), american));
        ASSERT_FALSE(action.commit());
    }
    target.reopen();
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
    while (!openDocuments().empty())
        closeDocument(*openDocuments().back());
    fs::create_directories(root / "altrove/lontano");
    fs::rename(root / "a", root / "altrove/lontano/b");

    const fs::path moved = root / "altrove/lontano/b";
    invoices = *openDocument(moved / "Fatture.TB3");
    EXPECT_EQ(relatedPath(*invoices, "Cliente", false), ""); // not open
    EXPECT_EQ(relatedPath(*invoices, "Cliente"), moved / "Clienti.TB3");
    EXPECT_EQ(relatedPath(*invoices, "Cliente", false), moved / "Clienti.TB3");
    EXPECT_EQ(relatedPath(*invoices, "Articolo"), moved / "Archivio/Articoli.TB3");
    EXPECT_EQ(relatedPath(*invoices, "Luogo"), root / "Località.TB3"); // stayed in its place
    while (!openDocuments().empty())
        closeDocument(*openDocuments().back());

    // One that is gone is asked for, once; what the user shows is remembered.
    fs::rename(moved / "Clienti.TB3", root / "Clienti 99.TB3");
    fs::remove(moved / "Archivio/Articoli.TB3");
    Answers answers;
    answers.files = {root / "Clienti 99.TB3", ""};
    invoices = *openDocument(moved / "Fatture.TB3");
    {
        Action action; // asks nothing
        EXPECT_EQ(relatedDocument(*invoices, relationshipByName(*invoices, "Cliente")->key).failure().code,
                  100);
    }
    EXPECT_EQ(relatedPath(*invoices, "Cliente"), root / "Clienti 99.TB3");
    EXPECT_EQ(relatedPath(*invoices, "Articolo"), "");
    answers.files = {root / "Clienti 99.TB3"};
    EXPECT_EQ(relatedPath(*invoices, "Articolo"), "");
    EXPECT_EQ(answers.files.size(), 1u);
    while (!openDocuments().empty())
        closeDocument(*openDocuments().back());
    invoices = *openDocument(moved / "Fatture.TB3");
    EXPECT_EQ(relatedPath(*invoices, "Cliente"), root / "Clienti 99.TB3");
    while (!openDocuments().empty())
        closeDocument(*openDocuments().back());
}

} // namespace
} // namespace documents
