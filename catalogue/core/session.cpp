#include "catalogue/core/session.h"

#include "catalogue/core/tables.h"

namespace catalogue {

forms::Field *FormContext::field(int index) const {
    return dynamic_cast<forms::Field *>(window->findChild<QWidget *>(aCampi[collection].at(index).control));
}

QString FormContext::shownText(int index) const {
    if (auto *combo = dynamic_cast<forms::DataCombo *>(field(index))) return combo->text();
    return field(index)->value().toString();
}

QString Session::listSource(int collection) const {
    const Clauses &clause = clauses.at(size_t(collection));
    return "SELECT * FROM " + aRaccolte[collection].query + " " + clause.filter + " " + clause.order;
}

Session &session() {
    static Session only;
    return only;
}

static MainWindowServices *current = nullptr;

MainWindowServices *mainWindow() {
    return current;
}

void setMainWindow(MainWindowServices *window) {
    current = window;
}

} // namespace catalogue
