#include "runtime/dialogs/dialogs.h"

namespace dialogs {

ScriptErrors &scriptErrors() {
    static ScriptErrors errors;
    return errors;
}

} // namespace dialogs
