#include "runtime/design/nameddialog.h"

#include "runtime/documents/dependencies.h"
#include "runtime/documents/references.h"
#include "runtime/documents/sharedfiles.h"
#include "runtime/documents/valuelists.h"
#include "runtime/upkeep/uses.h"

#include <filesystem>

namespace design {
namespace {

enum Item { New = 1, Done = 2, Delete = 3, Change = 4, Duplicate = 6, All = 7 };
constexpr int ConfirmDelete = 3160, Texts = 8005, OtherFile = 4;

template <class Do> bool inAction(Do run) {
    Action action;
    Failure failure = run();
    if (!failure) failure = action.commit();
    if (failure) questions().report(failure);
    return !failure;
}

Failure remove(Document &document, ItemStore store, const Bytes &key) {
    const bool relates = store == ItemStore::Relationships;
    const Bytes file =
        relates ? relationship(document, key).valueOr({}).file : valueList(document, key).valueOr({}).file;
    if (Failure failure = deleteNamedItem(document, store, key)) return failure;
    if (!file.empty())
        if (Failure failure = releaseItem(document, ItemStore::FileReferences, file)) return failure;
    return settle(document);
}

// What only layouts use may go, once that is agreed to.
bool isAgreed(Document &document, ItemStore store, const Bytes &key) {
    const upkeep::Named kind =
        store == ItemStore::Relationships ? upkeep::Named::Relationship : upkeep::Named::ValueList;
    if (const Failure failure = upkeep::mayDelete(document, kind, key)) {
        questions().report(failure);
        return false;
    }
    return questions().confirm(ConfirmDelete, {itemName(document, store, key)});
}

} // namespace

Answer<Bytes> sameFile(Document &document, const Bytes &reference) {
    if (reference.empty()) return reference;
    return shareItem(document, ItemStore::FileReferences, reference);
}

Failure settle(Document &document) {
    if (Failure failure = rebuildDependencies(document)) return failure;
    Action::current()->note({Change::Items, document.id(), {}, {}});
    return {};
}

void defineNamed(Document &document, const NamedThings &things) {
    const Answer<KeyLock> lock = lockKey(document, at::ValueLists, Fail::DefinitionsInUse);
    if (!lock) return questions().report(lock.failure());
    dialogs::Dialog dialog(things.dialog);
    dialogs::List &list = *dialog.list(All);
    list.setColumns(things.columns);
    list.setDoubleClickItem(Change);
    list.setDeleteItem(Delete);
    dialog.setCancelItem(Done);
    const auto show = [&](int row) {
        list.setRows(things.rows());
        list.select(std::min(row, list.count() - 1));
    };
    show(0);
    for (;;) {
        const Bytes chosen = list.selectedKey();
        for (const int item : {int(Change), int(Duplicate), int(Delete)})
            dialog.enable(item, !chosen.empty());
        const int row = list.selected(), item = dialog.next();
        const Bytes key = list.selectedKey();
        if (item == Done) return;
        const auto keep = [&](int shown) { // what the list shows is on the disk
            DBFlushBuffers();
            show(shown);
        };
        if (item == New && things.edit({})) keep(list.count());
        if (key.empty()) continue;
        if (item == Change && things.edit(key)) keep(row);
        if (item == Duplicate && inAction([&] { return things.duplicate(key); })) keep(list.count());
        if (item == Delete) dialog.focus(All); // else another Enter is for the next one
        if (item == Delete && isAgreed(document, things.store, key) &&
            inAction([&] { return remove(document, things.store, key); }))
            keep(row);
    }
}

// ---- Files

HomeFiles::HomeFiles(Document &document, const Bytes &reference)
    : m_document(document), m_paths{document.path()}, m_references{Bytes()} {
    const auto add = [&](const Bytes &file) {
        const Answer<std::string> path =
            file.empty() ? Answer<std::string>() : resolveFileReference(document, file);
        if (path && std::ranges::count(m_paths, *path) == 0) {
            m_paths.push_back(*path);
            m_references.push_back(file);
        }
        return path ? int(std::ranges::find(m_paths, *path) - m_paths.begin()) + 1 : 0;
    };
    for (const Relationship &one : relationships(document))
        add(one.file);
    if (!reference.empty()) m_first = add(reference);
    m_choice = std::max(1, m_first);
}

Document *HomeFiles::first() const {
    return m_first ? documentAt(m_paths[size_t(m_first - 1)]) : nullptr;
}

std::vector<dialogs::Dialog::Choice> HomeFiles::names() const {
    std::vector<dialogs::Dialog::Choice> names;
    for (const std::string &path : m_paths)
        names.emplace_back(toText(QString::fromStdString(std::filesystem::path(path).stem())));
    names.emplace_back(GetIndString(Texts, OtherFile));
    return names;
}

bool HomeFiles::choose(int choice) {
    if (choice <= int(m_paths.size())) {
        m_choice = choice;
        return true;
    }
    const std::string path = questions().openFile(GetIndString(3001, 12), "Soluzioni (*.TB3 *.tb3)");
    if (path.empty()) return false;
    const auto known = std::ranges::find(m_paths, path);
    m_choice = int(known - m_paths.begin()) + 1;
    if (known == m_paths.end()) m_paths.push_back(path);
    return true;
}

Document *HomeFiles::document() const {
    if (m_choice == 1) return &m_document;
    const Answer<Document *> file = openDocument(m_paths[size_t(m_choice - 1)], {.origin = &m_document});
    if (!file) questions().report(file.failed() ? file.failure() : Failure(Fail::NoFile));
    return file.valueOr(nullptr);
}

Answer<Bytes> HomeFiles::reference() const {
    const size_t chosen = size_t(m_choice - 1);
    return chosen < m_references.size() ? sameFile(m_document, m_references[chosen])
                                        : addFileReference(m_document, m_paths[chosen]);
}

} // namespace design
