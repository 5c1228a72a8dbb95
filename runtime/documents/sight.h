// What the user may see of values that are made of others, in this file or behind it.
#pragma once

#include "runtime/documents/document.h"

namespace documents {

// Whether the user may see all that a field's value is made of: else 202, with what is hidden. A file reads
// its own fields for its calculations, summaries and lookups; of another file only what the user may see
// there, and nothing through a relationship whose matching field is hidden there. Any other failure: nobody
// can tell, as a file on the way is gone.
enum class ReadBy : uint8_t { User = 1, File };
Failure checkSight(Document &document, const CatalogKey &field, ReadBy reader);

// While it lives, results of formulas are to be stored. What tells of hidden values then fails, where
// otherwise it would be empty.
class ToBeStored {
public:
    explicit ToBeStored(bool are = true);
    ~ToBeStored();
    ToBeStored(const ToBeStored &) = delete;
    ToBeStored &operator=(const ToBeStored &) = delete;
    static bool isOn();

private:
    const bool m_are;
};

} // namespace documents
