// Pictures, sounds and films in containers: from files, recorded, played in their field.
//
// Pictures and sounds are kept in the solution, pictures also as a reference to their file; films always so,
// with their first picture. What a dropped or pasted file becomes is decided here too, before it becomes an
// object.
#pragma once

#include "runtime/objects/objects.h"

namespace media {
using namespace objects;

void install();   // before objects::install()
void addForms();  // of Paste special; after it
void uninstall(); // what plays ends

Answer<Contents> askPicture(); // that a person chooses; absent: given up
// What a file gives to a container. Absent: it is none of the three. Failed: it is, but cannot be read.
Answer<Contents> contentsOfFile(const std::string &path, bool asReference = false);

} // namespace media
