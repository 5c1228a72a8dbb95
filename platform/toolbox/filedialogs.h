// The dialog that asks for a file to open or to save. The runtime asks through documents::Questions, which
// tests answer.
#pragma once

#include <QString>
#include <functional>
#include <vector>

namespace toolbox {

struct FileRequest {
    struct Type {
        QString description, patterns; // "Testo", "*.txt *.tab"
    };
    // A control below the file list. Its object name is item1053 for number 1053.
    struct Extra {
        int number = 0;
        QString label;
        std::vector<QString> choices; // empty: a check box
        int value = 0;                // 0 or 1, or the choice from 0. Afterwards the user's
        std::vector<QString> names =
            {}; // that each choice proposes for the file, until the user types another
    };

    bool save = false; // asks before an existing file is replaced
    QString prompt;
    QString path; // a proposed name, with or without its folder. Afterwards the chosen file
    std::vector<Type> types;
    int type = 0; // from 0. Afterwards the user's
    std::vector<Extra> extras;
    // A button for files that no folder has, named item1034: the place chosen there ends the dialog.
    QString elsewhere = {};
    std::function<QString()> chooseElsewhere = {}; // without it there is no button
    // Begins in the folder that the last file for this prompt came from, until the program ends.
    bool followsLast = false;
};

// False when the user cancelled; then the request is unchanged.
bool StdFile(FileRequest &request);
bool IsStdFileUp();

} // namespace toolbox
