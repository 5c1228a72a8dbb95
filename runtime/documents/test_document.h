// A new solution file, open, in a folder of its own, for one test.
#pragma once

#include "runtime/documents/document.h"

#include <QTemporaryDir>
#include <stdexcept>

namespace documents {

struct TestDocument {
    explicit TestDocument(const char *name = "Prova.TB3")
        : document(createDocument(path(name)).valueOr(nullptr)) {}
    ~TestDocument() {
        if (documentById(id)) closeDocument(*document);
    }
    std::string path(const char *name = "Prova.TB3") const { return folder.filePath(name).toStdString(); }
    // The same file, read anew. `document` changes; slots on the old one must be gone.
    Document &reopen(const OpenOptions &options = {}) {
        const std::string file = document->path();
        closeDocument(*document);
        document = openDocument(file, options).valueOr(nullptr);
        if (!document) throw std::runtime_error("the test's file does not open");
        id = document->id();
        return *document;
    }
    Document &operator*() const { return *document; }
    Document *operator->() const { return document; }

    QTemporaryDir folder;
    Document *document;
    int id = document ? document->id() : 0;
};

} // namespace documents
