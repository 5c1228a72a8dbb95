#include "runtime/documents/storedrecords.h"

#include "runtime/documents/keys.h"
#include "runtime/documents/slots_test_file.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <random>

using namespace documents;

namespace {

Bytes hex(const char *digits) {
    return QByteArray::fromHex(digits).toStdString();
}

TEST(Records, LayoutObjectsKeepTheirStoredForm) {
    LayoutObject field;
    field.kind = LayoutObject::Field;
    field.rect = {10, 20, 30, 40};
    field.flags = 2;
    field.options = 0x0102;
    field.rotation = 900;
    field.dataKey = "\1\5";
    field.repetitions = -2;
    field.fieldOptions = 4;
    field.displayStyle = 1;
    field.storageKind = 1;
    field.dataType = 2;
    field.field = "\1\7";
    EXPECT_EQ(toStored(LayoutObjects{field}), hex("0014 000A 0028 001E"
                                                  "0000 0000 0000 0000"
                                                  "00 02 0102 FFFF 0384"
                                                  "02 01 05 000000"
                                                  "FFFE 0004 00 01 01 02"
                                                  "02 01 07 000000"
                                                  "000000000000"));

    LayoutObject shape;
    shape.kind = LayoutObject::Rectangle;
    shape.attributes.penColour = 0x00BBCCDD; // blue, green, red
    EXPECT_EQ(toStored(LayoutObjects{shape}).substr(38), hex("01 01 DDCCBB00 01 00 FFFFFF00"));

    LayoutObject group;
    group.kind = LayoutObject::GroupBegin;
    group.stepOptions = 0x01020304;
    group.memberCount = 5;
    group.stepCode = 6;
    EXPECT_EQ(toStored(LayoutObjects{group}).substr(40), hex("01020304 0005 0006 0000"));
}

TEST(Records, OtherStoredForms) {
    LayoutHeader header;
    header.flags = 0x0240;
    header.margins = {1, 2, 3, 4};
    EXPECT_EQ(toStored(header), hex("00 0240 0000 0002 0002 0001 0004 0003"));

    ItemHeader item;
    item.checksum = 0x01020304;
    item.parts = {{{'P', 'I', 'C', 'T'}, 9}};
    EXPECT_EQ(toStored(item), hex("00 01020304 00000001 00000000 0000 0001 50494354 00000009"));

    item.parts.resize(ItemHeader::MaxParts + 1);
    EXPECT_EQ(toStored(item), "") << "it could not be read again";

    FieldDefinition field;
    field.options = 0x0200;
    field.repetitions = 300;
    EXPECT_EQ(toStored(field), hex("01 01 00 00 00 01 0200 0000 012C"));

    EXPECT_EQ(toStored(OleRefRecord{8, 4, true, false}), hex("0008 00000004 01 00"));
    EXPECT_EQ(toStored(RelationshipHead()).size(), 28u);
    StoredDictionarySettings spelling;
    spelling.user.name = "utente.dic";
    EXPECT_EQ(toStored(spelling).size(), 1570u);
    EXPECT_EQ(toStored(spelling).substr(1314, 11), "\12utente.dic");

    EXPECT_EQ(toStored(FieldFormat()).size(), 166u);
    EXPECT_EQ(toStored(DefaultTextFormat()).size(), 460u);
    EXPECT_EQ(toStored(PortalFormat()).size(), 18u);
    EXPECT_EQ(toStored(LayoutPart()).size(), 31u);
    EXPECT_EQ(toStored(WindowStateRecord()).size(), 33u);
    EXPECT_EQ(toStored(DocumentPrefs()).size(), 53u);
    EXPECT_EQ(toStored(FieldOptionRecord()).size(), 18u);
    EXPECT_EQ(toStored(FileInfoRecord()).size(), 236u);
    EXPECT_EQ(toStored(PrintSettings()).size(), 24u);

    // A text's format ends before the box.
    FieldFormat format;
    EXPECT_TRUE(fromStored(toStored(format).substr(0, FieldFormat::MergeTextSize), format));
    EXPECT_FALSE(fromStored(toStored(format).substr(0, 150), format));
}

TEST(Records, SurviveTheFile) {
    SlotTestFile file;
    LayoutObjects objects(100), back; // too much for one datum
    objects[99].rect = {1, 2, 3, 4};
    ASSERT_TRUE(DBPutRecord(file.slot, Key({4, 4}), objects));
    ASSERT_TRUE(DBGetRecord(file.slot, Key({4, 4}), back));
    EXPECT_EQ(toStored(back), toStored(objects));
    ASSERT_TRUE(DBPutRecord(file.slot, Key({4, 4}), LayoutObjects())); // a layout that was emptied
    ASSERT_TRUE(DBGetRecord(file.slot, Key({4, 4}), back));
    EXPECT_TRUE(back.empty());
    EXPECT_FALSE(DBGetRecord(file.slot, Key({4, 5}), back));

    PageSetup setup, read;
    setup.settings.scale = 80;
    setup.printable = {0, 0, 500, 700};
    setup.device = Bytes(2000, 'd');
    setup.olderRecord = Bytes(122, 'o');
    ASSERT_TRUE(DBPutPageSetup(file.slot, Key({2, 2}), setup, 3));
    setup.olderRecord.clear();
    ASSERT_TRUE(DBPutPageSetup(file.slot, Key({2, 2}), setup));
    ASSERT_TRUE(DBGetPageSetup(file.slot, Key({2, 2}), read));
    EXPECT_EQ(read.settings.scale, 80);
    EXPECT_EQ(read.printable, setup.printable);
    EXPECT_EQ(read.device, setup.device);
    EXPECT_EQ(read.olderRecord, Bytes(122, 'o')) << "written only when asked";

    uint32_t number = 0;
    uint16_t word = 0;
    ASSERT_TRUE(DBPutLongValue(file.slot, Key({2, 4}), 70000));
    ASSERT_TRUE(DBGetLongValue(file.slot, Key({2, 4}), number));
    EXPECT_EQ(number, 70000u);
    ASSERT_TRUE(DBPutWordValue(file.slot, Key({2, 5}), 700));
    ASSERT_TRUE(DBGetWordValue(file.slot, Key({2, 5}), word));
    EXPECT_EQ(word, 700);

    FileSlot order;
    DBPutPtr(file.slot, Key({3, 3}), order);
    for (uint16_t id : {2, 300, 1})
        DBPutKey(order, IdKey(id));
    DBSeekFirst(order);
    std::vector<int> ids;
    while (DBNextIdKey(order, word))
        ids.push_back(word);
    EXPECT_EQ(ids, (std::vector<int>{1, 2, 300}));
}

// Damages a stored record in every way and reads it. What is accepted must be whole: written and read again
// it stays the same.
template <class Record> void damage(const Record &valid, std::mt19937 &random, int rounds) {
    const Bytes stored = toStored(valid);
    Record read;
    ASSERT_TRUE(fromStored(stored, read));
    EXPECT_EQ(toStored(read), stored);
    for (int round = 0; round < rounds; ++round) {
        Bytes bytes = stored;
        for (int changes = int(random() % 4); changes >= 0 && !bytes.empty(); --changes)
            bytes[random() % bytes.size()] = char(random());
        if (random() % 3 == 0) bytes.resize(random() % (bytes.size() + 20));
        Record damaged;
        if (!fromStored(bytes, damaged)) continue;
        const Bytes again = toStored(damaged);
        Record twice;
        ASSERT_TRUE(fromStored(again, twice));
        ASSERT_EQ(toStored(twice), again);
    }
}

TEST(Records, DamageGivesAnErrorAndNeverACrash) {
    const char *wanted = std::getenv("FUZZ_ROUNDS");
    const int rounds = wanted ? std::atoi(wanted) : 20000;
    std::mt19937 random(wanted ? std::random_device()() : 1);
    LayoutObjects objects(12);
    for (size_t kind = 0; kind < objects.size(); ++kind)
        objects[kind].kind = uint8_t(kind);
    ItemHeader item;
    item.parts.resize(3);
    PasswordEntry password;
    password.upperCase = "SEGRETO";
    damage(objects, random, rounds);
    damage(item, random, rounds);
    damage(password, random, rounds);
    damage(FieldFormat(), random, rounds);
    damage(PortalFormat(), random, rounds);
    damage(DefaultTextFormat(), random, rounds);
    damage(LayoutHeader(), random, rounds);
    damage(LayoutPart(), random, rounds);
    damage(WordArray{1, 2, 3}, random, rounds);
    damage(FieldDefinition(), random, rounds);
    damage(FieldOptionRecord(), random, rounds);
    damage(WindowStateRecord(), random, rounds);
    damage(DocumentPrefs(), random, rounds);
    damage(FileInfoRecord(), random, rounds);
    damage(PrintSettings(), random, rounds);
    damage(RelationshipHead(), random, rounds);
    damage(StoredDictionarySettings(), random, rounds / 10);
    damage(SystemFormats(), random, rounds);
    damage(SystemNames(), random, rounds);
    damage(StyleRuns{{0, {}}, {5, {}}}, random, rounds);
    damage(ParaRuns{{0, {}}, {7, {}}}, random, rounds);
}

} // namespace
