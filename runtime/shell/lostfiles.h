// Open files that another program deletes, or puts another one in the place of: what is written to them is
// nowhere once they close. The person is told as soon as it is noticed, and may save them as they are now.
#pragma once

#include <functional>
#include <string>

namespace shell {

// For the idle round. `open` shows the file that was saved in place of the lost one.
void watchFiles(const std::function<void(const std::string &path)> &open);

} // namespace shell
