// What a container holds, as a value: a picture, sound, film, reference, embedded object.
//
//     Answer<Contents> contents = contentsOf(value); // of a field
//     // Into a record that is being edited; and whatever happens to it, in an editor's good time:
//     setValue(cursor, field, contentsValue(Contents::picture(bytes)));
//     storeContents(place, *contents);
//
// A value needs no file and no Action. The items of files, with their counted references, are the business of
// who stores values (records, layouts): nobody else pairs addItem() and releaseItem().
#pragma once

#include "runtime/documents/items.h"
#include "runtime/documents/value.h"

namespace documents {

struct Size16 {
    int width = 0, height = 0; // points; 0: not known
};

// How contents are shown, and what a double click does with them.
enum class ContentForm : uint8_t {
    Picture, // its own
    File,    // the picture in the file that it refers to
    Program, // in PostScript: drawn by its own program, or as the picture beside it
    Sound,   // a symbol, and it is played
    Film,    // so too
    Object   // of another program, which opens it; shown as the picture beside it
};

// One row for each kind of part that contents may have, in the order of preference for showing them.
struct ContentKind {
    const char *part; // as stored, in drags and on the clipboard
    ContentForm form;
    std::vector<const char *> media =
        {}; // the same bytes on the clipboard of other programs; they get the first one
    std::vector<const char *> begins = {}; // a file with these bytes becomes this part
    bool isReference = false;              // the bytes lie in another file: see Contents::file()
    bool isShared = true; // values with the same bytes share one item; else each has its own, also copies
    Size16 (*naturalSize)(const Bytes &data) = nullptr; // from its header, without decoding
};
const std::vector<ContentKind> &contentKinds();
const ContentKind *contentKind(std::string_view part); // null for other parts
// Of an embedded object, by its part "OLEP": its picture may have more dots than that.
Size16 objectSize(const Bytes &data);

class Contents {
public:
    Contents() = default; // empty
    explicit Contents(Item parts) : m_parts(std::move(parts)) {}
    static Contents picture(const Bytes &file); // of a picture file's bytes; empty without any
    static Contents ofKind(const ContentKind &kind, const Bytes &file);
    // A picture or film that stays in its own file: a part "PTFR" or "PATH", and the file's path in UTF-8.
    static Contents reference(ItemPart part, const std::string &path);

    bool isEmpty() const { return m_parts.empty(); }
    const Item &parts() const { return m_parts; }
    const Bytes *part(std::string_view type) const; // null when there is none
    const ContentKind *kind() const;                // of the part by which it is shown
    ContentForm form() const;                       // not of empty ones
    Size16 naturalSize() const;

    bool isReference() const; // film, picture
    // The file that it refers to; empty when that is not found. `home`: the file that the contents were read
    // from.
    std::string file(const Document *home) const;
    Text fileName() const; // for messages

    // As another file keeps them: references and links lead to the same file from there. Without a target:
    // from anywhere, as on the clipboard.
    Contents in(const Document *target, const Document *home) const;

private:
    Item m_parts;
};

Answer<Contents> contentsOf(const FieldValue &value); // absent: an empty container
// `home`: the file that they belong to already, and come back to; else they come from elsewhere.
FieldValue contentsValue(Contents contents, Document *home = nullptr);

// Set by whoever knows embedded objects: the bytes of a link in one file as another one keeps them. By their
// paths; empty: none.
extern Bytes (*moveLink)(const Bytes &object, const std::string &from, const std::string &to);

// Enters contents into a file, and what its references are for. For records and layouts, in an Action.
Answer<Bytes> enterContents(Document &document, ItemStore store, const Contents &contents,
                            const Document *home);

// Where contents lie, for those that come back later: an editor's save, a link's update.
struct ContentPlace {
    int document = 0; // id
    Bytes record;     // empty: a global field
    Bytes field;
    int repetition = 1;
    Bytes layout = {}; // it stands on this one instead: `field` is its item there
};

} // namespace documents
