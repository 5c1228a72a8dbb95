// A message as mail programs exchange it, and its way out.
#pragma once

#include "runtime/scripts/steps.h"

#include <QStringList>

namespace services {
using namespace scripts;

struct Mail {
    QStringList to, cc; // "anna@esempio.it", or "Anna Rossi <anna@esempio.it>"
    QString subject, text;
    QString attachment; // a path; empty: none
};

// The whole message. Failed: the attachment cannot be read.
Answer<QByteArray> composed(const Mail &mail);
// The same for the desktop's mail program, as an address.
QString asAddress(const Mail &mail);

// At once, or shown in the person's mail program first. What does not get out waits as a file in outbox(),
// and that is a failure.
Failure sendMail(const Mail &mail, bool showFirst);
QString outbox(); // a folder

} // namespace services
