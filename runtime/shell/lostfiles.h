// Open files that another program deletes, or puts another one in the place of: what is written to them is
// nowhere once they close. The person is told as soon as it is noticed, and may save them as they are now.
#pragma once

#include <functional>
#include <string>

namespace shell {

// `open` shows the file that was saved in place of the lost one.
using OpenSaved = std::function<void(const std::string &path)>;
void watchFiles(const OpenSaved &open);    // for the idle round: waits until nobody types
void tellLostFiles(const OpenSaved &open); // before files close: at once, and all of them

} // namespace shell
