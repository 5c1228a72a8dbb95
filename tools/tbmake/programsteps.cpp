// Steps that reach other programs.
#include "runtime/documents/stepparameters.h"
#include "tools/tbmake/stepreader.h"

namespace maker {
namespace {

// What other programs get: "TEXT", or "by FIELD".
StepText given(Reader &it, const char *what, size_t longest = 255) {
    if (it.words.take("by")) return {true, it.fieldKey(what)};
    const Text text = it.words.text(what);
    if (text.size() > longest) it.words.mistake("this text is too long for a step.");
    return {false, {}, text};
}

} // namespace

void readAddress(Reader &it) {
    it.step.parameters = toParameters(AddressParameters{given(it, "the address, or: by FIELD")});
}

void readNumber(Reader &it) {
    DialParameters step{given(it, "the number, or: by FIELD")};
    step.usesPrefixes = it.words.take("with prefixes");
    it.step.parameters = toParameters(step);
}

// "send message "nota fattura.txt"", "send message file Listino.pdf print in background"
void readMessage(Reader &it) {
    MessageParameters step;
    if (it.words.take("file")) {
        it.takeFile();
    } else {
        const StepText command = given(it, "a program or document, or: by FIELD, file NAME", 514);
        step.source = command.fromField ? MessageParameters::Field : MessageParameters::Own;
        step.field = command.field;
        step.command = command.text;
    }
    step.prints = it.words.take("print");
    step.toFront = !it.words.take("in background");
    it.step.parameters = toParameters(step);
}

// "send mail to by Email cc "capo@esempio.it" subject "Fattura" text by Lettera file Fattura.pdf"
void readMail(Reader &it) {
    MailParameters step;
    const auto recipients = [&](const char *word, MailParameters::Recipients &who) {
        if (!it.words.take(word)) return;
        who.ofAllRecords = it.words.take("all");
        static_cast<StepText &>(who) = who.ofAllRecords
                                           ? StepText{true, it.fieldKey("the field with the addresses")}
                                           : given(it, "an address, or: by FIELD, all FIELD");
    };
    recipients("to", step.to);
    recipients("cc", step.cc);
    if (it.words.take("subject")) step.subject = given(it, "the subject, or: by FIELD");
    if (it.words.take("text")) step.message = given(it, "the message, or: by FIELD", 0x7FFF);
    step.attachesFile = it.words.take("file");
    if (step.attachesFile) it.takeFile();
    it.step.parameters = toParameters(step);
}

void readCommand(Reader &it) {
    constexpr size_t Longest = 127;
    ExchangeParameters step;
    step.command = given(it, "the command, or: by FIELD", 0xFFFF);
    if (!it.words.take("to")) it.words.mistake("write: send command TEXT to SERVICE about TOPIC");
    step.service = given(it, "the service", Longest);
    if (!it.words.take("about")) it.words.mistake("write: send command TEXT to SERVICE about TOPIC");
    step.topicIsFile = it.words.take("file");
    if (step.topicIsFile)
        it.takeFile();
    else
        step.topic = given(it, "the topic, or: by FIELD, file NAME", Longest);
    it.step.parameters = toParameters(step);
}

} // namespace maker
