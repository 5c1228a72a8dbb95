// What goes through many records at once, between other changes, leaves values and indexes that are the same
// as if all were worked out from nothing.
#include "runtime/documents/sharedfiles.h"
#include "runtime/records/finding.h"
#include "runtime/records/indexmaker.h"
#include "runtime/records/sorting.h"
#include "runtime/records/test_solution.h"

#include <gtest/gtest.h>

#include <csignal>
#include <random>

using namespace records;

namespace {

using Index = std::map<Bytes, std::map<Bytes, uint8_t>>; // kinds, by entry and record

Index storedIndex(Document &document, const Bytes &field) {
    Index index;
    DBWalk(indexOf(document, field), {}, [&](std::string_view key, std::string_view datum) {
        for (PostingReader reader(datum); reader.next();)
            index[Bytes(engine::firstElement(key).substr(1))][reader.record()] = reader.kind();
        return true;
    });
    return index;
}

Index wantedIndex(Document &document, const Bytes &field) {
    Index index;
    const FieldInfo &info = *stateOf(document).definitions().field(field);
    FileSlot slot = document.read();
    for (const Bytes &record : recordsByKey(document))
        for (const IndexEntry &entry :
             entriesOf(storedValues(document, slot, record, field, info), DataType(info.definition.dataType)))
            index[entry.text][record] = entry.kind;
    return index;
}

struct People : Solution {
    Answers answers;
    std::mt19937 random{11};
    CatalogKey name = data("Nome"), amount = data("Importo", NumberType), many = data("Voci", TextType, 0, 3);

    int any(int below) { return int(random() % unsigned(below)); }
    Text word() {
        static const char *const words[] = {"Rossi", "rossi", "De Luca", "Perché", "", "x\ry z"};
        return words[any(6)];
    }
    void add(int count) {
        Action action;
        for (int at = 0; at < count; ++at)
            record({{name, word()}, {amount, std::to_string(any(9))}, {many, word()}});
        must(action.commit());
    }
    void changeOne() {
        Action action;
        const std::vector<Bytes> all = recordsOf(*document, AllRecords);
        RecordCursor cursor(*document, AllRecords);
        cursor.place(all[size_t(any(int(all.size())))]);
        const int what = any(6);
        if (what == 0) {
            must(deleteRecord(cursor));
        } else if (what == 1) {
            must(duplicateRecord(cursor));
            must(endEdit(cursor));
        } else {
            must(setValue(cursor,
                          what == 2   ? amount
                          : what == 3 ? many
                                      : name,
                          value(what == 2 ? "5" : word())));
        }
        if (any(4)) must(action.commit()); // else it is taken back
    }
};

TEST(IndexMaker, BeginsAnewWhereRecordsChangeMeanwhile) {
    People file;
    file.add(300);
    for (int round = 0; round < 12; ++round) {
        const CatalogKey &field = round % 3 == 0 ? file.amount : round % 3 == 1 ? file.many : file.name;
        std::shared_ptr<IndexMaker> &making = stateOf(*file).making;
        for (int changes = 20; !isIndexed(*file, field.field);) {
            if (!making) making = std::make_shared<IndexMaker>(*file, field.field);
            must(making->goOn(size_t(1 + file.any(60))));
            if (changes > 0 && file.any(3) == 0) --changes, file.changeOne();
        }
        making.reset();
        ASSERT_TRUE(storedIndex(*file, field.field) == wantedIndex(*file, field.field)) << round;
        Action action;
        must(dropIndexesFor(*file, {size_t(manyRecords), 1}));
        must(action.commit());
    }
}

TEST(IndexMaker, EndsWithTheHostOfTheFile) {
    People file;
    file.add(100);
    const auto maker = std::make_shared<IndexMaker>(*file, file.many.field);
    stateOf(*file).making = maker;
    must(maker->goOn(100));
    must(maker->goOn(1)); // into the file
    loseHost(*file);
    while (!maker->isDone() && !maker->goOn(100)) {
    }
    EXPECT_FALSE(isIndexed(*file, file.many.field)) << "a part of it is missing";
    stateOf(*file).making.reset();
    wishIndex(*file, file.many.field); // it can be read on, and has its indexes elsewhere
    while (makeWishedIndexes(1000)) {
    }
    EXPECT_TRUE(isIndexed(*file, file.many.field));
    EXPECT_TRUE(storedIndex(*file, file.many.field) == wantedIndex(*file, file.many.field));
    FieldDefinition definition;
    GetFieldDefinition(*file, file.many.field, definition);
    EXPECT_FALSE(definition.indexFlags);
}

TEST(ManyRecords, AreFoundWithoutWaitingForAnIndex) {
    People file;
    file.add(60);
    manyRecords = 10;
    const auto find = [&] { return must(findRecords(*file, {{{{file.name, "ros"}}}})); };
    const std::vector<Bytes> read = find();
    EXPECT_FALSE(isIndexed(*file, file.name.field));
    while (makeWishedIndexes(1000)) {
    }
    EXPECT_TRUE(isIndexed(*file, file.name.field));
    EXPECT_EQ(find(), read);
    manyRecords = 20'000;
}

TEST(ManyRecords, LetTheIndexesGoThatWouldHoldThemUp) {
    People file;
    FieldEntry entry = Solution::entry("Codice", FieldDefinition::Data, NumberType);
    entry.definition.validation = ValidUnique;
    const CatalogKey code = file.Solution::add(entry), twice = file.calculation("Doppio", "Importo * 2");
    file.relate("Stesso nome", file.name, file.name);
    file.relate("Con lui", file.many, file.many, Relationship::DeletesRelated);
    const std::vector<CatalogKey> fields{file.name, file.many, file.amount, code, twice};
    const struct {
        ManyAtOnce many;
        const char *left; // of the five
    } cases[] = {
        {{1000, 20'000}, "11111"}, // a twentieth
        {{1001, 20'000}, "11000"},
        {{1000, 1000}, "11111"}, // few records
        {{1001, 20'000, true}, "11010"},
        {{1001, 20'000, false, true}, "01000"},
        {{1001, 20'000, false, false, {file.amount.field}}, "11010"},
    };
    for (const auto &[many, left] : cases) {
        for (const CatalogKey &field : fields)
            must(makeIndex(*file, field.field));
        Action action;
        must(dropIndexesFor(*file, many));
        must(action.commit());
        std::string found;
        for (const CatalogKey &field : fields)
            found += isIndexed(*file, field.field) ? '1' : '0';
        EXPECT_EQ(found, left) << &many - &cases[0].many;
    }
    Action action;
    must(dropIndexesFor(*file, cases[1].many));
    must(action.commit());
    EXPECT_EQ(stateOf(*file).wished.back(), code.field) << "the next entry asks for it";
}

// Each record after each run against what it must hold, whichever way it went.
TEST(ManyRecords, GetNewValuesWithAllThatFollows) {
    People file;
    const CatalogKey price = file.data("Prezzo", NumberType),
                     total = file.calculation("Totale", "Importo * Prezzo"),
                     label = file.calculation("Etichetta", "Nome & \"/\" & Totale", TextType),
                     sum = file.summary("Somma", 1, total);
    FieldEntry user = Solution::entry("Da", FieldDefinition::Data, TextType, EntersMoment);
    user.autoEnter.kind = 5; // who changed it
    const CatalogKey by = file.Solution::add(user);
    file.add(200);
    manyRecords = 0;
    const Text me = file->userName();
    for (int round = 0; round < 24; ++round) {
        const std::vector<Bytes> all = recordsOf(*file, AllRecords);
        for (const CatalogKey &field : {file.amount, total, label})
            if (file.any(3) == 0) must(makeIndex(*file, field.field));
        RecordCursor edited(*file, AllRecords);
        edited.place(all[size_t(file.any(int(all.size())))]);
        const bool edits = file.any(2);
        if (edits) must(beginEdit(edited));
        std::vector<Bytes> some;
        for (const Bytes &record : all)
            if (file.any(3)) some.push_back(record);
        Action action;
        must(showFoundSet(*file, some));
        must(action.commit());
        if (file.any(2)) {
            SortField by;
            by.field = file.name;
            must(sortRecords(*file, {by}));
            some = recordsOf(*file, FoundSetList);
        }

        const int kind = round % 4;
        Text next = std::to_string(file.any(40));
        const NewValue same{file.value(kind == 1 ? Text() : next)};
        const NewValue each{{}, {}, [&] {
                                next = std::to_string(std::stoi(next) + 1);
                                return Answer<FieldValue>(file.value(next));
                            }};
        const NewValue formula{{}, file.compiled("Prezzo").code};
        const int first = std::stoi(next) + 1;
        std::map<Bytes, Text> amounts;
        for (const Bytes &record : all) {
            RecordCursor cursor(*file, AllRecords);
            cursor.place(record);
            amounts[record] = file.get(cursor, file.amount);
        }
        for (size_t at = 0; at < some.size(); ++at)
            amounts[some[at]] = kind == 2 ? std::to_string(first + int(at)) : kind == 1 ? Text() : next;
        for (const Bytes &record : kind == 3 ? some : std::vector<Bytes>()) {
            RecordCursor cursor(*file, AllRecords);
            cursor.place(record);
            amounts[record] = file.get(cursor, price);
        }
        const auto progress = questions().progress(0, 0, true);
        int changed = 0;
        must(replaceValues(*file, FoundSetList, file.amount,
                           kind == 2   ? each
                           : kind == 3 ? formula
                                       : same,
                           *progress, changed));
        ASSERT_EQ(changed, int(some.size()));
        if (edits) {
            Action ending;
            must(endEdit(edited));
            must(ending.commit());
        }
        int64_t whole = 0;
        for (const Bytes &record : all) {
            RecordCursor cursor(*file, AllRecords);
            cursor.place(record);
            ASSERT_EQ(file.get(cursor, file.amount), amounts[record]);
            const Text worked = file.get(cursor, total);
            for (const CatalogKey &field : {total, label}) {
                const FieldInfo &info = *stateOf(*file).definitions().field(field.field);
                ASSERT_EQ(file.get(cursor, field), must(calculate(cursor, field, info, info.code)).text.text)
                    << round;
            }
            if (std::ranges::count(some, record)) {
                ASSERT_EQ(file.get(cursor, by), me);
                if (!worked.empty()) whole += std::stoll(worked);
            }
        }
        RecordCursor shown(*file, FoundSetList);
        shown.goTo(1);
        const Text summed = file.get(shown, sum);
        ASSERT_EQ(summed.empty() ? 0 : std::stoll(summed), whole) << round;
        for (const CatalogKey &field : {file.amount, total, label}) {
            ASSERT_TRUE(!isIndexed(*file, field.field) ||
                        storedIndex(*file, field.field) == wantedIndex(*file, field.field))
                << round;
        }
        Action changes;
        for (int at = 0; at < 30; ++at) { // prices, and names that are too long for the quick way
            RecordCursor cursor(*file, AllRecords);
            cursor.place(all[size_t(file.any(int(all.size())))]);
            must(setValue(cursor, price, file.value(std::to_string(file.any(9)))));
            if (at < 3) must(setValue(cursor, file.name, file.value(Text(size_t(file.any(2) * 300), 'x'))));
        }
        must(changes.commit());
    }
    manyRecords = 20'000;
}

// By a code that is there, by one that is not, and by none.
TEST(ManyRecords, TakeOverWhatTheirNewValuesLeadTo) {
    People file;
    Solution goods("Merci.TB3");
    const CatalogKey code = goods.data("Codice", NumberType), price = goods.data("Prezzo", NumberType);
    for (const char *each : {"1", "2", "4"})
        goods.record({{code, each}, {price, Text(each) + "00"}});
    const Bytes relationship = file.relate("Listino", file.amount, code, 0, goods.document);
    FieldEntry taken = Solution::entry("Preso", FieldDefinition::Data, NumberType, LooksUp);
    taken.lookup.relationship = relationship;
    taken.lookup.field = price.field;
    const CatalogKey copied = file.Solution::add(taken), twice = file.calculation("Doppio", "Preso * 2");
    FieldEntry user = Solution::entry("Da", FieldDefinition::Data, TextType, EntersMoment);
    user.autoEnter.kind = 5;
    const CatalogKey by = file.Solution::add(user);
    file.add(50);
    const auto check = [&](const char *amount, const char *wanted, const char *doubled) {
        for (const Bytes &record : recordsOf(*file, AllRecords)) {
            RecordCursor cursor(*file, AllRecords);
            cursor.place(record);
            ASSERT_EQ(file.get(cursor, copied), wanted) << amount;
            ASSERT_EQ(file.get(cursor, twice), doubled) << amount;
            ASSERT_EQ(file.get(cursor, by), file->userName());
        }
    };
    const auto progress = questions().progress(0, 0, true);
    int changed = 0;
    for (const auto &[amount, wanted, doubled] :
         {std::tuple{"2", "200", "400"}, {"3", "200", "400"}, {"4", "400", "800"}, {"", "400", "800"}}) {
        must(replaceValues(*file, AllRecords, file.amount, {file.value(amount)}, *progress, changed));
        check(amount, wanted, doubled);
    }
    must(replaceValues(*file, AllRecords, file.amount, {file.value("1")}, *progress, changed));
    RecordCursor first(*goods, AllRecords);
    first.goTo(1);
    Action action;
    must(setValue(first, price, goods.value("111")));
    must(action.commit());
    check("1", "100", "200");
    must(lookUpAgain(*file, AllRecords, file.amount.field, *progress, changed));
    check("1", "111", "222");
}

// Each has its own, that of the record they copy it from too.
TEST(ManyRecords, EachGetAnEmbeddedObjectOfTheirOwn) {
    Solution file;
    const CatalogKey photo = file.data("Foto", ContainerType);
    file.record();
    RecordCursor source = file.record();
    file.record();
    Action action;
    must(setValue(source, photo, contentsValue(Contents(Item{{"EMBO", "lettera"}}))));
    must(action.commit());
    const auto changes = [&] {
        FileSlot slot = file->read();
        Text count;
        DBGet(slot, at::Records + source.record() + at::record::Changes, count);
        return count;
    };
    const Text before = changes();
    const auto progress = questions().progress(0, 0, true);
    int changed = 0;
    must(replaceValues(*file, AllRecords, photo, {must(getValue(source, photo))}, *progress, changed));
    EXPECT_EQ(changed, 3);
    EXPECT_NE(changes(), before) << "all are modified, as with other values";
    EXPECT_EQ(itemKeys(*file, ItemStore::ContainerValues).size(), 3u);
    RecordCursor each(*file, AllRecords);
    for (int record = 1; record <= 3; ++record) {
        each.goTo(record);
        EXPECT_TRUE(must(contentsOf(must(getValue(each, photo)))).part("EMBO")) << record;
    }
}

struct Killing : Progress {
    explicit Killing(int64_t at) : at(at) {}
    bool step(int64_t done) override { return done < at || raise(SIGKILL); }
    int64_t at;
};

// Whatever long work a killed program leaves behind, the file is whole and goes on.
TEST(ManyRecords, OutliveAKilledProgram) {
    People file;
    const CatalogKey total = file.calculation("Doppio", "Importo * 2");
    file.add(300);
    manyRecords = 0;
    recordsAtOnce = 40;
    const std::function<void(int64_t)> works[] = {
        [&](int64_t at) {
            Killing progress(at);
            int changed = 0;
            must(replaceValues(*file, AllRecords, file.amount, {file.value("17")}, progress, changed));
        },
        [&](int64_t at) {
            wishIndex(*file, file.name.field);
            const auto maker = std::make_shared<IndexMaker>(*file, file.name.field);
            for (int64_t part = 0; part < at / 8; ++part)
                must(maker->goOn(20));
            engine::flushAll();
            raise(SIGKILL);
        },
        [&](int64_t at) {
            Killing progress(at);
            Deleted deleted;
            must(deleteRecords(*file, AllRecords, progress, deleted));
        }};
    const std::string path = file->path();
    for (const auto &work : works) {
        for (const int64_t at : {3, 100, 200}) {
            must(closeDocument(*file.document));
            EXPECT_EXIT(
                {
                    file.document = must(openDocument(path));
                    work(at);
                },
                ::testing::KilledBySignal(SIGKILL), "");
            file.document = must(openDocument(path));
            file.id = file->id();
            FileSlot slot = file->read();
            EXPECT_TRUE(DBVerify(slot));
            std::vector<Bytes> stored = DBKeysBelow(slot, at::Records);
            std::erase(stored, at::LastKey);
            const std::vector<Bytes> all = recordsOf(*file, AllRecords);
            ASSERT_TRUE(stored == all) << stored.size() << ' ' << all.size();
            for (const Bytes &record : all) {
                RecordCursor cursor(*file, AllRecords);
                cursor.place(record);
                const Text amount = file.get(cursor, file.amount);
                ASSERT_EQ(file.get(cursor, total), std::to_string(std::stoi(amount) * 2));
            }
            must(findRecords(*file, {{{{file.name, "!"}}}})); // it takes an index
            EXPECT_TRUE(storedIndex(*file, file.name.field) == wantedIndex(*file, file.name.field));
        }
    }
    manyRecords = 20'000;
    recordsAtOnce = 20'000;
}

} // namespace
