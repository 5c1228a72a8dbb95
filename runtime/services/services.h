// Steps that reach other programs: documents and programs, addresses, mail, the telephone, commands for
// others.
//
//     scripts::install(frame);
//     services::addServiceSteps();
//
// Nothing goes through a shell: other programs get their arguments one by one.
#pragma once

namespace services {

void addServiceSteps();

// Whether numbers are handed to the desktop's telephone program; else the modem of the preferences dials.
bool dialsWithDesktop();

} // namespace services
