// How deep functions may call each other.
#pragma once

namespace toolbox {

// Whether functions that call each other again and again may go on: some of the thread's stack stays for
// those that do not ask. The main thread has 64 MB where the system allows it.
bool hasStackLeft();

} // namespace toolbox
