// What a double click on sounds, films and empty containers does. Private to this folder.
#pragma once

#include "runtime/media/media.h"

namespace media {

bool open(const Contents &contents);
Text nameOfOpening(const Contents &contents); // for menus
void follow();                                // the film's field may have moved
void stop();

} // namespace media
