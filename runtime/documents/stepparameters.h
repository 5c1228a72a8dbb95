// What steps keep as their parameters, as scripts and buttons store it.
//
//     MailParameters mail;
//     if (!fromParameters(step.parameters, mail)) return Fail::NoParameter;
#pragma once

#include "platform/toolbox/texts.h"
#include "runtime/documents/keys.h"

#include <array>

namespace documents {
using toolbox::Text;

struct StepText { // the step's own, or the value of a field
    bool fromField = false;
    Bytes field = {}; // its key, as MakeCatalogKey() makes them
    Text text = {};   // at most 255 characters unless said otherwise
};

struct AddressParameters { // Step::OpenAddress
    StepText address;
};
Bytes toParameters(const AddressParameters &step);
bool fromParameters(std::string_view parameters, AddressParameters &step); // false: they are none, unchanged

struct DialParameters { // Step::DialPhone
    StepText number;
    bool usesPrefixes = false; // of the place that the person calls from
};
Bytes toParameters(const DialParameters &step);
bool fromParameters(std::string_view parameters, DialParameters &step);

struct MailParameters { // Step::SendMail
    struct Recipients : StepText {
        bool ofAllRecords = false; // the field's values in every record that is shown
    };
    Recipients to, cc;
    StepText subject, message; // the message may have up to 32767 characters
    bool attachesFile = false; // that the step names
};
Bytes toParameters(const MailParameters &step);
bool fromParameters(std::string_view parameters, MailParameters &step);

struct MessageParameters { // Step::SendMessage: a document, or a program with what it is given
    enum Source : uint8_t { File, Field, Own };
    bool prints = false, toFront = true;
    Source source = File; // of the command; File: the one that the step names
    Bytes field = {};
    Text command = {};   // up to 65535 characters
    bool isKnown = true; // else it asks for something that only other systems know
};
Bytes toParameters(const MessageParameters &step);
bool fromParameters(std::string_view parameters, MessageParameters &step);

struct AlertParameters {         // Step::ShowMessage
    std::array<Text, 3> buttons; // empty ones are not there
    Text text;
};
Bytes toParameters(const AlertParameters &step);
bool fromParameters(std::string_view parameters, AlertParameters &step);

struct ExchangeParameters {   // Step::ExchangeData
    StepText service, topic;  // at most 127 characters
    bool topicIsFile = false; // the path of the one that the step names
    StepText command;         // up to 65535 characters
};
Bytes toParameters(const ExchangeParameters &step);
bool fromParameters(std::string_view parameters, ExchangeParameters &step);

struct PauseParameters { // Step::Pause; without any the person goes on
    bool fromField = false;
    Bytes field = {}; // with a time, or a number of seconds
    int32_t seconds = 0;
};
Bytes toParameters(const PauseParameters &step);
bool fromParameters(std::string_view parameters, PauseParameters &step);

} // namespace documents
