#pragma once

#include "runtime/scripts/scripts.h"
#include "tools/tbmake/maker.h"

#include <QStandardPaths>
#include <QTemporaryDir>

namespace scripts {

// A solution in the program's frame, without the rest of the program.
class Solution {
public:
    explicit Solution(const std::string &source) {
        QStandardPaths::setTestModeEnabled(true);
        const std::string path = m_folder.filePath("Prova.TB3").toStdString();
        if (const std::string mistake = maker::make(source, path); !mistake.empty())
            qFatal("%s", mistake.c_str());
        installMenus(m_frame);
        install(m_frame);
        m_frame.resize(900, 600);
        m_frame.show();
        const Answer<Document *> document = openDocument(path);
        if (!document) qFatal("the file does not open");
        m_document = *document;
        present(*m_document);
    }
    ~Solution() {
        halt();
        while (!openDocuments().empty())
            closeDocument(*openDocuments().back(), true);
    }

    Document &document() { return *m_document; }
    DocumentWindow &window() { return *windowOf(*m_document); }
    Failure start(const char *script) {
        return startScript(*m_document, scriptByName(*m_document, toText(QString::fromUtf8(script))));
    }
    void run(const char *script) { // as far as it goes by itself
        if (start(script)) qFatal("the script does not start");
        runToEnd();
    }
    std::string value(const char *field) {
        const Answer<CatalogKey> key = findFieldByName(*m_document, toText(QString::fromUtf8(field)));
        const Answer<FieldValue> value = getValue(window().cursor(), key.valueOr({}));
        return value ? toQString(value->text.text).toStdString() : "absent";
    }

    Answers answers; // nobody is there to answer

private:
    QTemporaryDir m_folder;
    Frame m_frame;
    Document *m_document = nullptr;
};

} // namespace scripts
