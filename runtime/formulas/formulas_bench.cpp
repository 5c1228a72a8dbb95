// A formula may take three times as long as reading the records that it is worked out for.
#include "runtime/formulas/test_record.h"

#include <benchmark/benchmark.h>

namespace formulas {
namespace {

constexpr int RecordCount = 100000;
constexpr const char *TenOperations =
    "Se(Prezzo * 2 > 100 AND Sconto < 5; Prezzo - Sconto; Prezzo / 2) * 1,22 + 3 - "
    "Lunghezza(Nome)";

// Reads every value from the file.
struct StoredRecord : Values {
    TestFile &file;
    FileSlot record;

    explicit StoredRecord(TestFile &file) : file(file) {}
    Answer<FieldValue> value(const CatalogKey &field) override {
        FieldDefinition &definition = definitions[field.field];
        if (definition.dataType == 0 || definition.storageKind == 0)
            GetFieldDefinition(file.document, field.field, definition);
        return readValue(file.document, record, field.field, DataType(definition.dataType));
    }
    Answer<DataType> each(const CatalogKey &, const std::function<bool(const FieldValue &)> &) override {
        return {};
    }
    Answer<FieldValue> summary(const CatalogKey &, const CatalogKey &) override { return {}; }

    std::map<Bytes, FieldDefinition> definitions;
};

struct Fixture {
    TestFile file;
    StoredRecord record{file};
    std::vector<Bytes> fields;

    Fixture() {
        for (const char *name : {"Prezzo", "Sconto", "Nome"})
            fields.push_back(fieldKeyByName(file.document, name));
        Action action;
        FileSlot root = file.document.write(), slot;
        for (int i = 1; i <= RecordCount; ++i) {
            DBPutPtr(root, at::Records + MakeLongKey(uint32_t(i)), slot);
            DBPut(slot, fields[0], std::to_string(i % 1000) + ",5");
            DBPut(slot, fields[1], std::to_string(i % 10));
            DBPut(slot, fields[2], "Maria Rossi " + std::to_string(i));
        }
        if (action.commit()) throw std::runtime_error("no records");
    }
    template <class Use> void eachRecord(Use use) {
        FileSlot root = file.document.read();
        for (int i = 1; i <= RecordCount; ++i) {
            DBFindPtr(root, at::Records + MakeLongKey(uint32_t(i)), record.record);
            use();
        }
    }
};

Fixture &fixture() {
    static Fixture all;
    return all;
}

void readRecords(benchmark::State &state) {
    Fixture &f = fixture();
    for (auto _ : state)
        f.eachRecord([&] {
            for (const Bytes &field : f.fields)
                benchmark::DoNotOptimize(f.record.value({{}, field}));
        });
}
BENCHMARK(readRecords)->Unit(benchmark::kMillisecond);

void workOutFormula(benchmark::State &state) {
    Fixture &f = fixture();
    const Bytes code = f.file.code(TenOperations);
    for (auto _ : state)
        f.eachRecord(
            [&] { benchmark::DoNotOptimize(evaluate(code, f.file.document, f.record, {NumberType})); });
}
BENCHMARK(workOutFormula)->Unit(benchmark::kMillisecond);

} // namespace
} // namespace formulas

BENCHMARK_MAIN();
