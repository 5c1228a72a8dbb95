#include "runtime/records/indexlist.h"

#include "runtime/documents/missing.h"
#include "runtime/records/indexes.h"
#include "runtime/records/postings.h"

namespace records {

Answer<std::vector<IndexedText>> indexedTexts(Document &document, const Bytes &field, bool words,
                                              size_t most) {
    const FieldInfo *info = stateOf(document).definitions().field(field);
    if (info && !mayRead(document, *info)) return fieldFailure(Fail::FieldHidden, document, {{}, field});
    if (Quiet::isOn() && !isIndexed(document, field)) {
        Quiet::miss();
        return {};
    }
    if (Failure failure = makeIndex(document, field)) return failure;
    const std::unique_ptr<Progress> progress = Quiet::isOn() ? nullptr : questions().progress(284, 0, true);
    const uint8_t wanted = words ? IndexEntry::Word : IndexEntry::Value;
    std::vector<IndexedText> texts;
    FileSlot entries = indexOf(document, field);
    int64_t done = 0;
    bool stopped = false;
    const Found read = DBWalk(entries, {}, [&](std::string_view key, std::string_view datum) {
        if (progress && !progress->step(++done)) return !(stopped = true);
        const std::string_view entry = engine::firstElement(key);
        if (!texts.empty() && texts.back().entry == entry) return true; // more records of it
        for (PostingReader postings(datum); postings.next();) {
            if (!(postings.kind() & wanted)) continue;
            texts.push_back({Bytes(entry), postings.record()});
            break;
        }
        return texts.size() < most;
    });
    if (stopped) return Fail::Stopped;
    if (read.failed()) return engineFailure(document.title());
    return texts;
}

// The value, line or word that the entry stands for; empty: it is of another one.
static Text textIn(const FieldValue &value, DataType type, const Bytes &entry) {
    if (type != TextType) return indexEntry(value, type) == entry ? value.text.text : Text();
    size_t at = 0;
    for (FieldValue line = value; GetTextLine(value.text.text, 1, at, line.text.text);) {
        const Text whole = line.text.text;
        if (indexEntry(line, type) == entry) return Text(visible(whole));
        for (std::pair<size_t, size_t> word{0, 0};
             (word = VIUFindWordEx(whole, word.second)).first < word.second;) {
            line.text.text = whole.substr(word.first, word.second - word.first);
            if (indexEntry(line, type) == entry) return line.text.text;
        }
    }
    return {};
}

Text textOf(Document &document, const Bytes &field, const IndexedText &indexed, int *repetition) {
    const FieldInfo *info = stateOf(document).definitions().field(field);
    if (!info) return {};
    FileSlot slot = document.read();
    const DataType type = DataType(info->definition.dataType);
    for (int number = 1; number <= info->repetitions(); ++number) {
        const Bytes place = at::Records + indexed.record + MakeCatalogKey({{}, field, number});
        const Answer<FieldValue> value = readValue(document, slot, place, type);
        Text found = value ? textIn(*value, type, indexed.entry) : Text();
        if (found.empty()) continue;
        if (repetition) *repetition = number;
        return found;
    }
    return {};
}

Answer<Document *> sourceOf(Document &document, const ValueList &list) {
    if (list.file.empty()) return &document;
    const Answer<Document *> file = referencedDocument(document, list.file, !Quiet::isOn());
    if (!file && Quiet::isOn() && !isMissing(document, list.file)) Quiet::miss();
    return file;
}

} // namespace records
