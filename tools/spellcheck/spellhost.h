// A small host of the spelling library: it loads the library as the database runtime does, and runs the
// spelling dialog over a text of its own.
#pragma once

#include <QLibrary>
#include <QString>

class SpellHost {
public:
    // The library that lies beside the program, or another one.
    explicit SpellHost(const QString &library = {});

    bool loaded() const { return library_.isLoaded(); }
    QString error() const { return library_.errorString(); }

    // One of the library's functions: function<decltype(SP_LoadSpell)>("SP_LoadSpell").
    template <class Function> Function *function(const char *name) {
        return reinterpret_cast<Function *>(library_.resolve(name));
    }

    // Lets the user correct the text; false when the library or its dictionaries are not available.
    // Characters that the library's texts lack are kept.
    bool check(QString &text, const QString &mainDictionary, const QString &userDictionary);

private:
    QLibrary library_;
};
