#include "runtime/records/finding.h"

#include "runtime/records/column.h"
#include "runtime/records/indexes.h"
#include "runtime/records/postings.h"
#include "runtime/records/summaries.h"

#include <algorithm>
#include <unordered_set>

namespace records {
namespace {

using Found = std::vector<Bytes>; // by key

constexpr size_t ManyRelated = 200; // records that are not looked for one by one

void inOrder(Found &found) {
    sortByKey(found);
    found.erase(std::ranges::unique(found).begin(), found.end());
}

template <class Operation> Found combined(const Found &first, const Found &second, Operation operation) {
    Found result;
    operation(first, second, std::back_inserter(result), KeyOrder());
    return result;
}

Found both(const Found &first, const Found &second) {
    return combined(first, second, std::ranges::set_intersection);
}

class Search {
public:
    explicit Search(Document &document) : m_document(document) {}

    // Records of this file that the request wants; absent when it asks for nothing.
    Answer<Found> run(const Request &request);

private:
    // `line`: see lineCriterion(). Where stored values have it, they are meant.
    Answer<Found> own(Document &document, const Bytes &field, const Criterion &criterion,
                      const Criterion &line = {});
    Answer<Found> related(const CatalogKey &field, const Criterion &criterion, const Criterion &line);
    Answer<Found> joined(const Relationship &relationship, Document &other, const Found &there);
    Answer<Found> joinedAtOnce(const Relationship &relationship, Document &other, const Found &there);
    Answer<Found> joinedBackwards(const Relationship &relationship, Document &other, const Found &there);
    Answer<Found> joinedForwards(const Relationship &relationship, const Found &there);
    Answer<Found> sift(Document &document, const Bytes &field, DataType type, const Criterion &criterion,
                       const Found &among);
    Answer<Found> scan(Document &document, const Bytes &field, DataType type, const Criterion &criterion,
                       const Found &among);
    bool goesOn() { return !m_progress || m_progress->step(++m_done); }

    Document &m_document;
    const OverAll m_overAll;
    const ReadingMany m_reading;
    std::unique_ptr<Progress> m_progress = questions().progress(284, 0, true);
    int64_t m_done = 0;
};

// ---- In an index

// The entries that a piece asks for, and what they must be of their records. Marks are of kind 0.
struct Range {
    Bytes from, until; // open when empty
    uint8_t kinds = IndexEntry::Mark;
};

Range rangeOf(const Piece &piece) {
    const Bytes behindMarks = OtherValue + '\0';
    if (piece.kind == Piece::Empty) return {NoValue, OtherValue};
    if (piece.kind == Piece::Invalid) return {OtherValue, behindMarks};
    const bool words = piece.kind == Piece::Word || piece.kind == Piece::Pattern;
    return {piece.from.empty() ? behindMarks : piece.from, piece.until,
            words ? IndexEntry::Word : IndexEntry::Value};
}

// Those that have a whole line which another one has too.
void addDuplicates(Document &document, const Bytes &field, const Found &among, Found &found) {
    const FieldInfo *info = stateOf(document).definitions().field(field);
    const DataType type = DataType(info->definition.dataType);
    std::unordered_map<Bytes, Bytes> first; // record with each line
    FileSlot slot = document.read();
    for (const Bytes &record : among)
        for (const FieldValue &value : storedValues(document, slot, record, field, *info))
            eachLineEntry(value, type, [&](const Bytes &line) {
                const Bytes &other = first.try_emplace(line, record).first->second;
                if (other != record) found.insert(found.end(), {other, record});
            });
}

Answer<Found> findInIndex(Document &document, const Bytes &field, const Piece &piece) {
    Found found, alike;
    if (piece.kind == Piece::Nothing) return found;
    const Range range = rangeOf(piece);
    size_t entry = 0; // where the records of the present one begin
    bool shared = false;
    const auto endEntry = [&] {
        const bool isDuplicate = piece.kind == Piece::Duplicate && found.size() - entry > 1;
        if (isDuplicate && shared) alike.insert(alike.end(), found.begin() + ptrdiff_t(entry), found.end());
        if (piece.kind == Piece::Duplicate && (shared || !isDuplicate)) found.resize(entry);
        entry = found.size();
    };
    const auto add = [&](std::string_view key, std::string_view datum) {
        const std::string_view text = engine::firstElement(key);
        if (text.size() == key.size()) {
            endEntry();
            shared = isShared(text.substr(1));
            if (!range.until.empty() && text.substr(1) >= range.until) return false;
        }
        for (PostingReader postings(datum); postings.next();)
            if (range.kinds ? postings.kind() & range.kinds : postings.kind() == IndexEntry::Mark)
                found.push_back(postings.record());
        return true;
    };
    if (!DBWalk(indexOf(document, field), engine::element(range.from), add)) return engineFailure();
    endEntry();
    addDuplicates(document, field, alike, found);
    inOrder(found);
    return found;
}

// Whether the index answers it alone, else the values that it proposes have to be read.
bool isExact(const Piece &piece) {
    return piece.kind != Piece::Pattern;
}

bool narrows(const Piece &piece) {
    return isExact(piece) ? piece.kind != Piece::NotEmpty : !piece.from.empty();
}

bool hasDuplicate(const Criterion &criterion) {
    return std::ranges::count(criterion, Piece::Duplicate, &Piece::kind) > 0;
}

Found without(const Found &all, const Found &some) {
    return combined(all, some, std::ranges::set_difference);
}

// ---- One field

Answer<Found> Search::own(Document &document, const Bytes &field, const Criterion &criterion,
                          const Criterion &line) {
    const FieldInfo *info = stateOf(document).definitions().field(field);
    if (!info || info->definition.storageKind == 0) return Failure(Fail::NoField, {{}, field});
    if (!mayRead(document, *info)) return fieldFailure(Fail::FieldHidden, document, {{}, field});
    const DataType type = DataType(info->definition.dataType);
    const bool mayBuild = !(info->definition.indexFlags & 2);
    if (!isIndexable(*info)) return scan(document, field, type, criterion, recordsByKey(document));
    if (!line.empty()) {
        Answer<Found> some = own(document, field, line);
        if (!some || !some->empty()) return some;
    }
    const bool isColumn = Column::suits(*info);
    if (!isIndexed(document, field)) {
        const bool canSift = isColumn && !hasDuplicate(criterion);
        if (!mayBuild)
            return canSift ? sift(document, field, type, criterion, recordsByKey(document))
                           : scan(document, field, type, criterion, recordsByKey(document));
        if (canSift && document.recordCount() >= manyRecords) {
            wishIndex(document, field);
            return sift(document, field, type, criterion, recordsByKey(document));
        }
        if (Failure failure = makeIndex(document, field)) return failure;
    }

    std::optional<Found> found;
    for (const Piece &piece : criterion) {
        if (!goesOn()) return Fail::Stopped;
        if (!narrows(piece)) continue;
        Answer<Found> some = findInIndex(document, field, piece);
        if (!some) return some;
        found = found ? both(*found, *some) : std::move(*some);
    }
    if (!found) found = recordsByKey(document);
    FileSlot slot = document.read();
    for (const Piece &piece : criterion) {
        if (piece.kind == Piece::NotEmpty) {
            const Answer<Found> empty = findInIndex(document, field, {Piece::Empty});
            if (!empty) return empty;
            found = without(*found, *empty);
        } else if (!isExact(piece) && isColumn) {
            Answer<Found> some = sift(document, field, type, {piece}, *found);
            if (!some) return some;
            found = std::move(*some);
        } else if (!isExact(piece)) {
            bool stopped = false;
            std::erase_if(*found, [&](const Bytes &record) {
                stopped = stopped || !goesOn();
                return stopped || !holds(piece, storedValues(document, slot, record, field, *info), type);
            });
            if (stopped) return Fail::Stopped;
        }
    }
    return std::move(*found);
}

// By the stored values of these records.
Answer<Found> Search::sift(Document &document, const Bytes &field, DataType type, const Criterion &criterion,
                           const Found &among) {
    Sieve sieve(document, type, criterion);
    std::vector<bool> holds(among.size(), sieve.holds({})); // those without a value are not told
    const auto use = [&](size_t place, size_t, std::string_view text) { holds[place] = sieve.holds(text); };
    if (Failure failure = readColumns(document, {field}, among, use, {m_progress.get(), true, false}))
        return failure;
    Found found;
    for (size_t place = 0; place < among.size(); ++place)
        if (holds[place]) found.push_back(among[place]);
    return found;
}

// By the values that these records have, calculated if need be.
Answer<Found> Search::scan(Document &document, const Bytes &field, DataType type, const Criterion &criterion,
                           const Found &among) {
    if (hasDuplicate(criterion)) return Failure(Fail::NoCriteria, {{}, field});
    const int repetitions = stateOf(document).definitions().field(field)->repetitions();
    RecordCursor cursor(document, AllRecords);
    Found found;
    for (const Bytes &record : among) {
        if (!goesOn()) return Fail::Stopped;
        cursor.place(record);
        std::vector<FieldValue> values;
        for (int repetition = 1; repetition <= repetitions; ++repetition) {
            Answer<FieldValue> value = getValue(cursor, {{}, field, repetition});
            if (value.failed()) return value.failure();
            if (value) values.push_back(std::move(*value));
        }
        if (holds(criterion, values, type)) found.push_back(record);
    }
    return found;
}

// ---- Through a relationship

Answer<Found> Search::related(const CatalogKey &field, const Criterion &criterion, const Criterion &line) {
    const Answer<Relationship> relationship = documents::relationship(m_document, field.relationship);
    if (!relationship)
        return relationship.failed() ? relationship.failure() : Failure(Fail::WrongRelationship, field);
    const Answer<Document *> other = relatedDocument(m_document, field.relationship);
    if (!other) return other.failed() ? other.failure() : Failure(Fail::NoFile, field, relationship->name);
    const Answer<Found> there = own(**other, field.field, criterion, line);
    return there ? joined(*relationship, **other, *there) : there;
}

// The records here that belong to some there: those whose portals show one of them.
Answer<Found> Search::joined(const Relationship &relationship, Document &other, const Found &there) {
    const FieldInfo *match = stateOf(m_document).definitions().field(relationship.masterField),
                    *related = stateOf(other).definitions().field(relationship.relatedField);
    if (!match) return Failure(Fail::WrongRelationship, {{}, relationship.masterField});
    if (!mayRead(m_document, *match))
        return fieldFailure(Fail::FieldHidden, m_document, {{}, relationship.masterField});
    if (there.empty() || !related || !isIndexable(*related)) return Found(); // only stored values are matched
    // Values are matched in the related field's type: the text 007 leads to the number 7, but 7 not back to
    // it.
    const bool leadsBack = isIndexable(*match) && match->definition.dataType == related->definition.dataType;
    const bool areColumns = Column::suits(*match) && Column::suits(*related) && mayRead(other, *related);
    if (areColumns && (!leadsBack || there.size() > ManyRelated))
        return joinedAtOnce(relationship, other, there);
    return leadsBack ? joinedBackwards(relationship, other, there) : joinedForwards(relationship, there);
}

// Their values first, then the records here that have one.
Answer<Found> Search::joinedAtOnce(const Relationship &relationship, Document &other, const Found &there) {
    const auto typeOf = [](Document &document, const Bytes &field) {
        return DataType(stateOf(document).definitions().field(field)->definition.dataType);
    };
    const DataType ownType = typeOf(m_document, relationship.masterField),
                   type = typeOf(other, relationship.relatedField);
    std::unordered_set<Bytes> wanted;
    Failure failure =
        readColumns(other, {relationship.relatedField}, there, [&](size_t, size_t, std::string_view text) {
            eachLineEntry({type, {Text(text), {}, {}}, 0, &other}, type,
                          [&](const Bytes &entry) { wanted.insert(entry); });
        });
    const Found all = recordsByKey(m_document);
    Found found;
    const auto take = [&](size_t place, size_t, std::string_view text) {
        bool isWanted = false;
        eachLineEntry(inFile({ownType, {Text(text), {}, {}}, 0, &m_document}, other), type,
                      [&](const Bytes &entry) { isWanted |= wanted.contains(entry); });
        if (isWanted) found.push_back(all[place]);
    };
    if (!failure)
        failure = readColumns(m_document, {relationship.masterField}, all, take, {m_progress.get()});
    if (failure) return failure;
    inOrder(found);
    return found;
}

// Each of their values is looked up in the index here.
Answer<Found> Search::joinedBackwards(const Relationship &relationship, Document &other, const Found &there) {
    const int repetitions = stateOf(other).definitions().field(relationship.relatedField)->repetitions();
    RecordCursor cursor(other, AllRecords);
    Found found;
    for (const Bytes &record : there) {
        if (!goesOn()) return Fail::Stopped;
        cursor.place(record);
        for (int repetition = 1; repetition <= repetitions; ++repetition) {
            const Answer<FieldValue> value = getValue(cursor, {{}, relationship.relatedField, repetition});
            if (value.failed()) return value.failure();
            if (!value) continue;
            const Answer<Found> some =
                matchesOfLines(m_document, relationship.masterField, inFile(*value, m_document));
            if (!some) return some;
            found.insert(found.end(), some->begin(), some->end());
        }
    }
    inOrder(found);
    return found;
}

// Every record here is asked for its related ones.
Answer<Found> Search::joinedForwards(const Relationship &relationship, const Found &there) {
    const auto isThere = [&](const Bytes &row) { return std::ranges::binary_search(there, row, KeyOrder()); };
    RecordCursor cursor(m_document, AllRecords);
    Found found;
    for (const Bytes &record : recordsByKey(m_document)) {
        if (!goesOn()) return Fail::Stopped;
        cursor.place(record);
        const Answer<Records> rows = relatedRecords(cursor, relationship.key);
        if (rows.failed()) return rows.failure();
        if (rows && std::ranges::any_of((*rows)->records, isThere)) found.push_back(record);
    }
    return found;
}

// Whether a criterion is worked out for each record: it waits until the others have left few of them. What
// fails at once is not put off.
bool canWait(Document &document, const CatalogKey &field, const Criterion &criterion) {
    const FieldInfo *info =
        field.relationship.empty() ? stateOf(document).definitions().field(field.field) : nullptr;
    return info && info->definition.storageKind && !isIndexable(*info) && mayRead(document, *info) &&
           !hasDuplicate(criterion);
}

Answer<Found> Search::run(const Request &request) {
    struct Waiting {
        Bytes field;
        DataType type;
        Criterion criterion;
    };
    std::vector<Waiting> waiting;
    std::optional<Found> found;
    for (const auto &[field, text] : request.wishes) {
        const Answer<FieldRef> known = resolveField(m_document, field);
        if (!known) return known.failed() ? known.failure() : Failure(Fail::NoField, field);
        const DataType type = DataType(known->definition.dataType);
        const Answer<Criterion> criterion = parseCriterion(text, type, m_document.formats());
        if (!criterion) return fieldFailure(criterion.failure().code, m_document, field);
        if (criterion->empty() || (found && found->empty())) continue;
        if (canWait(m_document, field, *criterion)) {
            waiting.push_back({field.field, type, *criterion});
            continue;
        }
        const Criterion line = lineCriterion(text, type);
        const Answer<Found> some = field.relationship.empty() ? own(m_document, field.field, *criterion, line)
                                                              : related(field, *criterion, line);
        if (!some) return some;
        found = found ? both(*found, *some) : *some;
    }
    if (!found && !waiting.empty()) found = recordsByKey(m_document);
    for (const auto &[field, type, criterion] : waiting) {
        Answer<Found> some = scan(m_document, field, type, criterion, *found);
        if (!some) return some;
        found = std::move(*some);
    }
    return found ? Answer<Found>(std::move(*found)) : Answer<Found>();
}

} // namespace

Answer<std::vector<Bytes>> findRecords(Document &document, const std::vector<Request> &requests) {
    Search search(document);
    std::optional<Found> result;
    bool asked = false;
    for (const Request &request : requests) {
        if (!result && request.omits) result = recordsByKey(document);
        const Answer<Found> found = search.run(request);
        if (found.failed()) return found.failure();
        if (!found) continue;
        asked = true;
        if (!result)
            result = *found;
        else
            result =
                request.omits ? without(*result, *found) : combined(*result, *found, std::ranges::set_union);
    }
    return asked ? Answer<Found>(std::move(*result)) : Answer<Found>(Failure(Fail::NoCriteria));
}

// ---- Requests, as they are stored: [6][5][request][field]

std::vector<Request> requestsOf(Document &document) {
    return requestsIn(document, document.lists(), RequestList);
}

std::vector<Request> requestsIn(Document &document, const FileSlot &home, const Bytes &list) {
    std::vector<Request> requests;
    FileSlot slot = home, keys;
    if (!DBFindPtr(slot, list, keys)) return requests;
    DBSeekFirst(keys);
    for (Bytes key; DBNextKey(keys, key);) {
        Request request;
        FileSlot values, at;
        Bytes name;
        if (DBFindPtr(slot, list + key, values)) at = values;
        while (DBNextKey(values, name)) {
            const Answer<FieldValue> value =
                name == at::record::Omits ? Answer<FieldValue>() : readValue(document, at, name, TextType);
            if (name == at::record::Omits) request.omits = true;
            if (value && !value->isEmpty())
                request.wishes.push_back({SplitCatalogKey(name), value->text.text});
        }
        requests.push_back(std::move(request));
    }
    return requests;
}

Failure writeRequests(Document &document, const std::vector<Request> &requests) {
    if (Failure failure = resetRequests(document)) return failure;
    RecordCursor cursor(document, RequestList);
    cursor.goTo(1);
    FileSlot slot = document.lists();
    for (size_t at = 0; at < requests.size(); ++at) {
        if (at > 0) {
            if (Failure failure = addRecord(cursor)) return failure;
            if (Failure failure = endEdit(cursor)) return failure;
        }
        for (const auto &[field, text] : requests[at].wishes) {
            const FieldValue value{TextType, {text, {}, {}}, 0, &document};
            if (Failure failure = writeValue(slot, placeOf(cursor) + MakeCatalogKey(field), value))
                return failure;
        }
        if (Failure failure = setOmits(cursor, requests[at].omits)) return failure;
    }
    return {};
}

bool omits(const RecordCursor &request) {
    if (!request.document() || !request.isRequest()) return false;
    FileSlot slot = request.document()->lists();
    return DBKeyExists(slot, placeOf(request) + at::record::Omits);
}

Failure setOmits(const RecordCursor &request, bool on) {
    if (!request.document() || !request.isRequest() || request.record().empty()) return Fail::NoRecord;
    if (omits(request) == on) return {};
    FileSlot slot = request.document()->lists();
    const Bytes key = placeOf(request) + at::record::Omits;
    note(*request.document(), Change::Record, request.record());
    return (on ? DBPutKey(slot, key) : DBDelete(slot, key)) ? Failure() : engineFailure();
}

} // namespace records
