#include "runtime/documents/stepparameters.h"

#include "platform/toolbox/bytes.h"

namespace documents {
namespace {

using toolbox::ByteReader;
using toolbox::ByteWriter;

constexpr size_t FieldWidth = 16, TextWidth = 256, NameWidth = 130, ButtonWidth = 34;

template <class T> bool take(const ByteReader &in, T &target, T &&read) {
    if (!in.ok()) return false;
    target = std::move(read);
    return true;
}

// A key and a text, one behind the other; which of them counts is told elsewhere.
void write(ByteWriter &out, const StepText &text) {
    out.pstr(text.field, FieldWidth).pstr(text.text, TextWidth);
}

void read(ByteReader &in, StepText &text) {
    text.field = in.pstr(FieldWidth);
    text.text = in.pstr(TextWidth);
}

} // namespace

Bytes toParameters(const AddressParameters &step) {
    ByteWriter out;
    write(out, step.address);
    return out.u8(step.address.fromField).bytes();
}

bool fromParameters(std::string_view parameters, AddressParameters &step) {
    ByteReader in(parameters);
    AddressParameters made;
    read(in, made.address);
    made.address.fromField = in.u8();
    return take(in, step, std::move(made));
}

Bytes toParameters(const DialParameters &step) {
    ByteWriter out;
    write(out, step.number);
    return out.u8(step.number.fromField).u8(step.usesPrefixes).bytes();
}

bool fromParameters(std::string_view parameters, DialParameters &step) {
    ByteReader in(parameters);
    DialParameters made;
    read(in, made.number);
    made.number.fromField = in.u8();
    made.usesPrefixes = in.u8();
    return take(in, step, std::move(made));
}

Bytes toParameters(const MailParameters &step) {
    ByteWriter out;
    for (const MailParameters::Recipients *each : {&step.to, &step.cc}) {
        out.u8(each->fromField).u8(each->ofAllRecords);
        write(out, *each);
    }
    out.u8(step.subject.fromField).u8(0);
    write(out, step.subject);
    out.u8(step.attachesFile).zeros(5).pstr(step.message.field, FieldWidth);
    if (step.message.fromField) return out.u16(0xFFFF).bytes();
    const std::string_view message = std::string_view(step.message.text).substr(0, 0x7FFF);
    return out.u16(unsigned(message.size())).raw(message).bytes();
}

bool fromParameters(std::string_view parameters, MailParameters &step) {
    ByteReader in(parameters);
    MailParameters made;
    for (MailParameters::Recipients *each : {&made.to, &made.cc}) {
        each->fromField = in.u8() == 1;
        each->ofAllRecords = in.u8() == 1;
        read(in, *each);
    }
    made.subject.fromField = in.u8();
    in.skip(1);
    read(in, made.subject);
    made.attachesFile = in.u8();
    in.skip(5);
    made.message.field = in.pstr(FieldWidth);
    const int size = in.i16();
    made.message.fromField = size < 0;
    if (size > 0) made.message.text = in.raw(size_t(size));
    return take(in, step, std::move(made));
}

Bytes toParameters(const MessageParameters &step) {
    ByteWriter out;
    out.raw("aevt").raw(step.prints ? "pdoc" : "odoc").u8(0).u8(step.source == MessageParameters::Field);
    out.u8(0).u8(step.toFront).u8(step.source == MessageParameters::Own).zeros(5);
    const std::string_view command = std::string_view(step.command).substr(0, 0xFFFF);
    out.u16(step.source == MessageParameters::Own ? unsigned(command.size()) : 0);
    if (step.source == MessageParameters::Field) out.pstr(step.field, FieldWidth);
    if (step.source == MessageParameters::Own) out.raw(command);
    return out.bytes();
}

bool fromParameters(std::string_view parameters, MessageParameters &step) {
    ByteReader in(parameters);
    MessageParameters made;
    const std::string_view kind = in.raw(4), event = in.raw(4);
    made.prints = event == "pdoc";
    made.isKnown = kind == "aevt" && (made.prints || event == "odoc");
    in.skip(1);
    const bool fromField = in.u8();
    in.skip(1);
    made.toFront = in.u8();
    const bool own = in.u8();
    made.source = fromField ? MessageParameters::Field
                  : own     ? MessageParameters::Own
                            : MessageParameters::File;
    if (made.source != MessageParameters::File) {
        in.skip(5);
        const size_t size = in.u16();
        if (fromField)
            made.field = in.pstr();
        else
            made.command = in.raw(size);
    }
    return take(in, step, std::move(made));
}

Bytes toParameters(const AlertParameters &step) {
    ByteWriter out;
    for (const Text &button : step.buttons)
        out.pstr(button, ButtonWidth);
    return out.raw(step.text).bytes();
}

bool fromParameters(std::string_view parameters, AlertParameters &step) {
    ByteReader in(parameters);
    AlertParameters made;
    for (Text &button : made.buttons)
        button = in.pstr(ButtonWidth);
    if (in.ok()) made.text = in.raw(parameters.size() - made.buttons.size() * ButtonWidth);
    return take(in, step, std::move(made));
}

// Here 0 stands for a field, 1 for a file.
Bytes toParameters(const ExchangeParameters &step) {
    ByteWriter out;
    const auto name = [&](const StepText &text, bool isFile) {
        out.u16(text.fromField ? 0 : isFile ? 1 : 2);
        out.pstr(text.fromField ? text.field : std::string_view(text.text).substr(0, NameWidth - 3),
                 NameWidth);
    };
    name(step.service, false);
    name(step.topic, step.topicIsFile);
    if (step.command.fromField) return out.u16(0).pstr(step.command.field, FieldWidth).bytes();
    const std::string_view command = std::string_view(step.command.text).substr(0, 0xFFFF);
    return out.u16(2).u16(unsigned(command.size())).raw(command).bytes();
}

bool fromParameters(std::string_view parameters, ExchangeParameters &step) {
    ByteReader in(parameters);
    ExchangeParameters made;
    int source = 0;
    for (StepText *each : {&made.service, &made.topic}) {
        source = in.u16();
        each->fromField = source == 0;
        (each->fromField ? each->field : each->text) = in.pstr(NameWidth);
    }
    made.topicIsFile = source == 1;
    made.command.fromField = in.u16() == 0;
    if (made.command.fromField)
        made.command.field = in.pstr();
    else
        made.command.text = in.raw(in.u16());
    return take(in, step, std::move(made));
}

Bytes toParameters(const PauseParameters &step) {
    ByteWriter out;
    out.u8(step.fromField ? 1 : 2).u8(0).pstr(step.field, FieldWidth);
    out.u16(unsigned(step.seconds / 3600)).u16(unsigned(step.seconds / 60 % 60));
    return out.u16(unsigned(step.seconds % 60)).bytes();
}

bool fromParameters(std::string_view parameters, PauseParameters &step) {
    ByteReader in(parameters);
    PauseParameters made;
    made.fromField = in.u8() == 1;
    in.skip(1);
    made.field = in.pstr(FieldWidth);
    const int hours = in.i16(), minutes = in.i16();
    made.seconds = (hours * 60 + minutes) * 60 + in.i16();
    return take(in, step, std::move(made));
}

} // namespace documents
