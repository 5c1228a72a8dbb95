// A record that a test or a benchmark makes up, to be drawn without a file's records.
#pragma once

#include "platform/toolbox/canvas.h"
#include "runtime/layouts/layouts.h"

namespace layouts {

struct SampleRecord : Source {
    struct Column {
        FieldDefinition definition;
        std::vector<Text> values; // for each repetition
    };
    Document *home = nullptr;
    int position = 1;
    std::map<std::pair<Bytes, Bytes>, Column> fields; // by relationship and field
    std::map<Bytes, std::vector<SampleRecord>> related;
    std::map<Bytes, std::vector<Text>> lists;

    void set(const CatalogKey &field, DataType type, std::vector<Text> values,
             int storageKind = FieldDefinition::Data) {
        Column &column = fields[{field.relationship, field.field}];
        column.definition.dataType = uint8_t(type);
        column.definition.storageKind = uint8_t(storageKind);
        column.definition.repetitions = uint16_t(std::max<size_t>(1, values.size()));
        column.values = std::move(values);
    }

    Document *document() override { return home; }
    Answer<FieldDefinition> definition(const CatalogKey &field) override {
        const auto found = fields.find({field.relationship, field.field});
        if (found == fields.end()) return {};
        return found->second.definition;
    }
    Answer<FieldValue> value(const CatalogKey &field) override {
        const auto found = fields.find({field.relationship, field.field});
        if (found == fields.end() || size_t(field.repetition) > found->second.values.size()) return {};
        return FieldValue{DataType(found->second.definition.dataType),
                          {found->second.values[size_t(field.repetition) - 1], {}, {}},
                          0,
                          home};
    }
    Answer<FieldValue> summary(const CatalogKey &field, const CatalogKey &) override { return value(field); }
    Answer<std::vector<Choice>> choices(const Bytes &valueList, const LayoutObject &) override {
        const auto found = lists.find(valueList);
        if (found == lists.end()) return {};
        std::vector<Choice> choices;
        for (const Text &text : found->second)
            choices.push_back({text, text});
        return choices;
    }
    int number() override { return position; }
    int rows(const Bytes &relationship) override { return int(related[relationship].size()); }
    std::unique_ptr<Source> row(const Bytes &relationship, int row) override {
        const std::vector<SampleRecord> &all = related[relationship];
        if (row < 1 || size_t(row) > all.size()) return nullptr;
        return std::make_unique<SampleRecord>(all[size_t(row) - 1]);
    }
};

} // namespace layouts
