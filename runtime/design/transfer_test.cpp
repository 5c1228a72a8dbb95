// Objects on their way from one file to another.
#include "runtime/design/editor.h"
#include "runtime/design/transfer.h"
#include "tools/tbmake/maker.h"

#include <QTemporaryDir>
#include <gtest/gtest.h>

namespace design {
namespace {

// The other file has its fields, scripts and lists in another order, so under other keys; some it has not.
constexpr char From[] = R"(
field Nome text
field Prezzo number
field Fase text
field Solo text
value list Fasi
  Bozza
  Pagata
value list Sole
  Una
relationship Righe
  file Righe.TB3
  match Nome = Chi
script Incassa
  beep
script Propria
  beep
layout Scheda
  body 400
    field Nome 10 10 200 18 size 17 bold
    field Fase 10 40 200 18 popup Fasi
    field Solo 10 70 200 18 popup Sole
    text "Caro <<Nome>>" 10 100 200 18
    button "Incassa" 10 130 90 22
      perform Incassa
    button "Propria" 110 130 90 22
      perform Propria
    button "Alza" 210 130 90 22
      insert result = Prezzo * 2 + 1,5
    portal Righe 10 160 300 100 rows 4
      field Righe::Chi 10 2 100 17
file Righe.TB3
field Chi text
file Prova.TB3
)";
constexpr char To[] = R"(
field Altro text
field Fase text
field Prezzo number
field Nome text
value list Altre
  Due
value list Fasi
  Bozza
script Prima
  beep
script Incassa
  beep
layout Vuota
  body 40
)";

struct Solution {
    Solution(const char *source, const char *name) {
        EXPECT_EQ(maker::make(source, folder.filePath(name).toStdString()), "");
        document = *openDocument(folder.filePath(name).toStdString());
        layout = *loadLayout(*document, layoutNames(*document)[0].key);
    }
    ~Solution() { // and those that it has opened: the next test's program would miss their files
        while (!openDocuments().empty())
            closeDocument(*openDocuments().back());
    }
    Bytes field(const char *name) { return findFieldByName(*document, name)->field; }

    QTemporaryDir folder;
    Document *document;
    Layout layout;
};

Selection allOf(const Layout &layout) {
    Selection all;
    for (const Block &block : blocksOf(layout))
        all.insert(idOf(layout, block));
    return all;
}

std::optional<std::vector<LaidObject>> taken(Solution &to, const Parts &parts) {
    Action action;
    std::optional<std::vector<LaidObject>> objects = objectsIn(*to.document, parts);
    EXPECT_FALSE(action.commit());
    return objects;
}

TEST(Transfer, AnotherFilesNamesAreLookedUpAndWhatIsNotThereIsLeftOut) {
    Solution from(From, "Prova.TB3"), to(To, "Altra.TB3");
    const auto objects = taken(to, partsOf(*from.document, from.layout, allOf(from.layout)));
    ASSERT_TRUE(objects);
    const std::vector<LaidObject> &all = *objects;
    ASSERT_EQ(all.size(), from.layout.objects.size());
    EXPECT_EQ(all[0].field, to.field("Nome"));
    EXPECT_EQ(all[0].data.field.text.size, 17);
    EXPECT_EQ(to.document->fontNameOf(all[0].data.field.text.font),
              from.document->fontNameOf(from.layout.objects[0].data.field.text.font));
    EXPECT_EQ(all[1].field, to.field("Fase"));
    EXPECT_EQ(itemName(*to.document, ItemStore::ValueLists, all[1].data.field.valueList), "Fasi");
    EXPECT_EQ(all[2].field, Bytes()) << "it stays, and can be given a field";
    EXPECT_EQ(all[2].data.field.valueList, Bytes());
    EXPECT_EQ(withMergedNames(*to.document, all[3].data.text).text, "Caro <<Nome>>");
    EXPECT_NE(all[3].data.text.text, from.layout.objects[3].data.text.text);

    EXPECT_EQ(all[6].stepCode, Step::PerformScript);
    EXPECT_EQ(all[6].dataKey, scriptByName(*to.document, "Incassa"));
    EXPECT_EQ(all[4].dataKey, all[6].dataKey) << "both ends of the group";
    EXPECT_EQ(all[9].stepCode, 0) << "a group is left";
    EXPECT_EQ(all[12].stepCode, Step::InsertResult);
    StepFormula formula;
    ASSERT_TRUE(fromParameters(all[12].data.stepParameters, formula));
    EXPECT_NE(formula.text.find(to.field("Prezzo")), Text::npos);
    EXPECT_EQ(all[13].kind, LayoutObject::Portal);
    EXPECT_EQ(all[13].relationship, Bytes());
}

TEST(Transfer, AtHomeAllKeepsItsKeys) {
    Solution file(From, "Prova.TB3");
    const auto objects = taken(file, partsOf(*file.document, file.layout, allOf(file.layout)));
    ASSERT_TRUE(objects);
    Layout copy;
    copy.parts = file.layout.parts;
    copy.objects = *objects;
    Action action;
    ASSERT_FALSE(saveLayout(*file.document, copy));
    ASSERT_FALSE(action.commit());
    const Layout stored = *loadLayout(*file.document, copy.key);
    for (size_t i = 0; i < stored.objects.size(); ++i) {
        const LaidObject &one = stored.objects[i], &other = file.layout.objects[i];
        EXPECT_EQ(one.field, other.field);
        EXPECT_EQ(one.relationship, other.relationship);
        EXPECT_EQ(one.data.text, other.data.text);
        EXPECT_EQ(one.data.stepParameters, other.data.stepParameters);
        EXPECT_EQ(toStored(one.data.field), toStored(other.data.field));
    }
}

// Whatever other programs put there: all or nothing, and never more than was sent.
TEST(Transfer, DamagedPartsGiveNothing) {
    Solution from(From, "Prova.TB3");
    const Parts whole = partsOf(*from.document, from.layout, allOf(from.layout));
    uint32_t random = 1;
    const auto next = [&](size_t most) { return (random = random * 1664525 + 1013904223) / 7 % most; };
    int refused = 0;
    for (int round = 0; round < 400; ++round) {
        Parts damaged;
        for (const char *type : {"TBP3", "TTR3", "TBNM"}) {
            Bytes bytes = *whole.get(type);
            if (next(3) == 0) bytes.resize(next(bytes.size()));
            if (next(3) == 0 && !bytes.empty()) bytes[next(bytes.size())] = char(next(256));
            damaged.put(type, bytes);
        }
        const auto objects = objectsIn(*from.document, damaged);
        if (objects)
            EXPECT_EQ(objects->size(), damaged.get("TBP3")->size() / 50);
        else
            ++refused;
    }
    EXPECT_GT(refused, 100);
    Parts half; // the end of a group without its beginning
    half.put("TBP3", whole.get("TBP3")->substr(6 * 50, 50));
    half.put("TTR3", Bytes(8 + 4, '\0'));
    EXPECT_FALSE(objectsIn(*from.document, half));
}

} // namespace
} // namespace design
