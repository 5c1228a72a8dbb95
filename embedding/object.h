// Documents and objects behind their handles.
#pragma once

#include "embedding/application.h"

#include <QPointer>
#include <QWidget>

struct TbOleDoc {
    QPointer<QWidget> window;
    QString file;                                   // the host's
    std::map<QString, embedding::Storage> storages; // of its objects, as they were saved last: "TB0", "TB1"
    int32_t nextStorage = 0;
    int objects = 0;
    bool contextHelp = false;

    QString newStorageName();
};

struct TbOleObject final : embedding::Site {
    TbOleObject(TbOleDoc &document, void *refCon, void *userData, bool silent);
    ~TbOleObject() override;

    TbOleDoc &document;
    void *refCon, *userData;
    const bool silent;
    int32_t references = 1;

    QString storageName;
    std::unique_ptr<embedding::Server> server; // null until created or loaded
    int32_t aspect = TbOleContent;
    bool needsStore = false; // has been saved since the host stored it last
    bool unavailable = false;
    QSize extent; // hundredths of a millimetre
    bool extentPending = false, extentStale = false;

    // While it is edited in place, or in a window of the library's own.
    std::unique_ptr<class EditorPlace> place;
    bool quiet = false; // the host need not hear that it ends

    embedding::Link *link() const { return server ? server->link() : nullptr; }
    embedding::Storage &storage() { return document.storages[storageName]; }
    TbOleClass type() const;
    QString kind() const;                                // as people read it
    bool begin(std::unique_ptr<embedding::Server> made); // takes the server, with its first contents
    void saveIfDirty();                                  // into its storage
    bool store();                                        // and has the host store it, when that is needed
    void refreshExtent(bool force = false);
    void setAvailable(bool reached);
    int32_t tell(TbOleMsg message, int32_t value = 0);
    void tellChanged(int32_t reason);
    QImage picture(); // in its aspect
    void endEditing();

    void changed() override;
    void save() override { store(); }
    void shown(bool open, const QString &folder) override;
    void failed(embedding::Error error) override;
    embedding::Error edit(const embedding::Editor &editor, bool ownWindow) override;
    QWidget *window() override { return document.window; }
    QString hostFile() override { return document.file; }
};

// Where an editor is shown: within the host's window, with its menus and tools in the frame, or in a window.
class EditorPlace {
public:
    virtual ~EditorPlace() = default; // the editor is free again, and hidden
    virtual bool isInPlace() const = 0;
    virtual void follow() {}   // the host has moved it
    virtual void show(bool) {} // the document's window comes to the front, or leaves it
    virtual void focus() = 0;
    virtual void raise() {}
};
