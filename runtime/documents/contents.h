// What a container holds, as a value: a picture, sound, film, reference, embedded object.
//
//     Answer<Contents> contents = contentsOf(value);            // of a field
//     Contents picture = Contents::picture(bytes);              // from a file's bytes
//     if (Failure failure = storeContents(place, picture)) ...  // into a record that nobody may be editing
//
// The file's item, with its counted references, is the value's own business: nobody pairs addItem() and
// releaseItem() by hand. Layouts keep their pictures the same way.
#pragma once

#include "runtime/documents/items.h"
#include "runtime/documents/value.h"

namespace documents {

struct Size16 {
    int width = 0, height = 0; // points; 0: not known
};

// One row for each kind of part that an item may hold, in the order of preference for showing it. Folders above
// add rows: films, sounds, objects. Drawing and clipboard types join by the part's type in tables of their own.
struct ContentKind {
    Text part;        // as stored: "PICT", "PNGf", "EMBO"
    Text name;        // for people
    bool isReference = false; // the bytes lie elsewhere
    bool isShared = true;     // records with the same bytes may share one item
    Size16 (*naturalSize)(const Bytes &data) = nullptr; // from its header, without decoding
};
void addContentKinds(std::vector<ContentKind> kinds);
const ContentKind *contentKind(std::string_view part);

class Contents {
public:
    Contents() = default; // empty
    explicit Contents(Item parts) : m_parts(std::move(parts)) {}
    static Contents picture(const Bytes &file); // its kind told by its bytes; empty for what is no picture

    bool isEmpty() const { return m_parts.empty(); }
    const Item &parts() const { return m_parts; }
    const Bytes *part(std::string_view type) const; // null when there is none
    const ContentKind *kind() const;                // of the part by which it is shown
    Size16 naturalSize() const;

private:
    Item m_parts;
};

Answer<Contents> contentsOf(const FieldValue &value);                          // absent: an empty container
Answer<FieldValue> contentsValue(Document &document, const Contents &contents); // to be stored; in an Action

// Where contents lie, for those that come back later: an editor's save, a link's update.
struct ContentPlace {
    int document = 0; // id
    Bytes record;     // empty: a global field
    Bytes field;
    int repetition = 1;
};

} // namespace documents
