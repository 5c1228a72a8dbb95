#include "runtime/shell/damagedfiles.h"

#include "runtime/scripts/scripts.h"
#include "runtime/transfer/transfer.h"

#include <algorithm>

namespace shell {
using namespace scripts;

static Document *damagedDocument(int id) {
    if (id != 0) return documentById(id);
    for (Document *document : openDocuments())
        if (!document->readOnly() && engine::flush(document->read().cursor) == engine::kDamaged)
            return document;
    return nullptr;
}

DamagedFiles::DamagedFiles() : m_others(databaseServices().reportFileFailure) {
    databaseServices().reportFileFailure = [this](const std::string &path, int16_t error) {
        if (error != engine::kDamaged) {
            if (m_others) m_others(path, error);
            return;
        }
        const Document *document = path.empty() ? nullptr : documentAt(path);
        if (!path.empty() && !document) return; // whoever opens it tells
        const int id = document ? document->id() : 0;
        if (!std::ranges::count(m_found, id)) m_found.push_back(id);
    };
}

DamagedFiles::~DamagedFiles() {
    databaseServices().reportFileFailure = m_others;
}

void DamagedFiles::tell(const std::function<void(const std::string &path)> &open) {
    constexpr int Offer = 6933, Recover = 1;
    while (!m_found.empty() && state() == State::Idle) {
        Document *document = damagedDocument(m_found.back());
        m_found.pop_back();
        if (!document || !m_told.insert(document->id()).second) continue;
        const int id = document->id();
        const std::string path = document->path();
        if (questions().choose(Offer, {document->title()}) != Recover || !documentById(id)) continue;
        ActiveEdit::end();
        closeDocument(*document, true);
        if (const Failure failure = transfer::recoverAndTell(path)) questions().report(failure);
        return open(path);
    }
}

} // namespace shell
