// What the steps of this folder share. Private to it.
#pragma once

#include "runtime/documents/stepparameters.h"
#include "runtime/scripts/steps.h"

namespace services {
using namespace scripts;

Failure sendMessageStep(StepCall &call);
Failure openAddressStep(StepCall &call);
Failure sendMailStep(StepCall &call);
Failure dialPhoneStep(StepCall &call);
Failure exchangeDataStep(StepCall &call);

// The step's own text, or the value of its field: in the record shown, in the row of the portal that is in
// use.
Answer<Text> textOfStep(StepCall &call, const StepText &text);
Answer<QString> fileOfStep(StepCall &call); // a path; Fail::NoFile with its name
void endExchange();                         // with the program that the last such step spoke to

// What the person wants this time. False: to go on without.
bool askAddress(StepCall &call, AddressParameters &step);
bool askNumber(StepCall &call, DialParameters &step);

} // namespace services
