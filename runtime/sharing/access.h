// What a guest may see and change of a file, by the password that he gave. Whatever he sends is measured
// here: his program may be any.
#pragma once

#include "runtime/sharing/sharing.h"

#include <map>
#include <set>

namespace sharing {

class GuestAccess {
public:
    GuestAccess() = default;
    GuestAccess(Document &document, GuestRights rights);

    const GuestRights &rights() const { return m_rights; }
    // Without what he may not see. Fields that others follow from are there: his program works those out.
    Bytes visible(const Bytes &changes) const;
    const std::set<Bytes> &hiddenFields() const { return m_hidden; }
    // Whether he may make these changes. `passwords`: they change his own one.
    Failure check(Document &document, std::string_view changes, bool &passwords);

private:
    bool mayAll() const { return m_rights.privileges & PrivilegeFullAccess; }
    bool may(uint16_t privileges) const { return m_rights.privileges & privileges; }
    bool mayChange(Document &document, const engine::OneChange &change, bool &passwords);
    bool mayChangeRecord(Document &document, const engine::OneChange &change);
    bool mayChangePassword(Document &document, const engine::OneChange &change) const;
    bool mayChangeField(Document &document, const engine::OneChange &change) const;

    GuestRights m_rights;
    std::set<Bytes> m_hidden, m_fixed; // fields: unseen, and those that he may only read
    Bytes m_created;                   // his first new record: he may go on with those
};

} // namespace sharing
