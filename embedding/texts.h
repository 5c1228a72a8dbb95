// The library's texts, and the one place that shows messages and questions.
#pragma once

#include <QMessageBox>
#include <QString>

namespace embedding {

enum class Texts {
    // The host may have its own for these three.
    PasteSpecialTitle = 16001,
    UnknownKind = 16002,
    GeneralError = 16003,
    // Kinds of objects, and what is done with them
    Note = 1,
    Package,
    PackageShort,
    Link,
    LinkShort,
    UntitledFile,
    Open,
    Edit,
    OpenOwn,
    // The menu of notes
    NoteMenu,
    Bold,
    Italic,
    Underline,
    Larger,
    Smaller,
    List,
    Black,
    Red,
    Blue,
    Green,
    // Messages
    SourceMissing,
    NoProgram,
    NoServer,
    MayRun,
    NoSuchFile,
    BreakAsk,
    CannotConvert,
    // Buttons
    Cancel,
    Links,
    Convert,
    Browse,
    Close,
    // Insert object, Paste special
    InsertTitle,
    InsertNew,
    InsertFile,
    InsertLink,
    AsIcon,
    Paste,
    PasteLink,
    // Links
    LinksTitle,
    LinkSource,
    LinkWay,
    LinkState,
    Automatic,
    Manual,
    Unavailable,
    UpToDate,
    OutOfDate,
    UpdateNow,
    OpenSource,
    ChangeSource,
    BreakLink,
    // Convert
    ConvertTitle,
    ConvertKind,
    ConvertTo
};
QString textOf(Texts text);

// A message with a way out beside OK: whether that button was pressed.
bool offer(QWidget *owner, const QString &text, const QString &button = {});
// A question: the named button, or Cancel, which the return key takes.
bool confirm(QWidget *owner, const QString &text, const QString &button);

} // namespace embedding
