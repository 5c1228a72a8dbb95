// For calls that must be over before the person's next key or click is looked at.
#pragma once

class QEvent;
class QObject;

namespace toolbox {

// While it lives, input waits as it does during a long operation, and is given back afterwards: keys for a
// menu that is gone by then to whoever has the keys. Should what comes first open a dialog, the rest was not
// meant for what lies behind it, and is dropped.
class HeldInput {
public:
    HeldInput();
    ~HeldInput();
    HeldInput(const HeldInput &) = delete;
    HeldInput &operator=(const HeldInput &) = delete;
};

// For event filters: gives one event again, behind what the program has put off by then, and drops it in the
// same way.
void giveLater(QObject *receiver, QEvent *event);

} // namespace toolbox
