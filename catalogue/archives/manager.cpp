#include "catalogue/archives/manager.h"

#include "platform/forms/forms.h"

namespace catalogue {

QString ScegliArchivio() {
    return forms::questions().openFile(nullptr, "Gestione archivi", {}, "Archivi (*.mdb)");
}

} // namespace catalogue
