// Files that other computers share, and what their hosts want of the person here. Nothing of it is seen while
// sharing is closed.
#pragma once

#include "platform/toolbox/filedialogs.h"

#include <string>

namespace shell {

void offerHosts(toolbox::FileRequest &request); // a button in the dialog that opens files
std::string askHostedFile();                    // empty: cancelled
void installHosts();
void answerHosts(); // for the idle round

} // namespace shell
