// Keeping the value indexes. Private to this folder.
#pragma once

#include "runtime/records/matches.h"
#include "runtime/records/state.h"

namespace records {

bool isIndexed(Document &document, const Bytes &field);
// The entries of a value: for texts one for each line.
void addEntries(std::vector<Bytes> &entries, const FieldValue &value, DataType type);
// All indexed fields of a record, as the file has it now.
Failure indexRecord(Document &document, const Bytes &record);
Failure unindexRecord(Document &document, const Bytes &record);
// Brings the indexes after a record's values are written: made before, finished afterwards.
class IndexUpdate {
public:
    IndexUpdate(Document &document, const Bytes &record, const std::map<Bytes, FieldValue> &changed);
    Failure finish();

private:
    std::vector<Bytes> entriesOf(const Bytes &field);

    Document &m_document;
    Bytes m_record;
    std::map<Bytes, std::vector<Bytes>> m_before; // by field
};

} // namespace records
