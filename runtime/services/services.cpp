#include "runtime/services/services.h"

#include "runtime/services/ownservices.h"

namespace services {

Answer<Text> textOfStep(StepCall &call, const StepText &text) {
    if (!text.fromField) return text.text;
    const Answer<FieldValue> value = valueOfField(call, text.field);
    if (!value) return value.failure();
    return value->text.text;
}

Answer<QString> fileOfStep(StepCall &call) {
    const Bytes &reference = call.step.file;
    const Answer<std::string> path = resolveFileReference(call.document, reference);
    if (path) return QString::fromStdString(*path);
    return path.failed() ? path.failure()
                         : Failure(Fail::NoFile, {}, fileReferenceName(call.document, reference));
}

// Elsewhere these two are a command that is off just now, which nobody is told: here something is missing
// outside.
template <Failure (*run)(StepCall &)> static Failure named(StepCall &call) {
    Failure failure = run(call);
    const bool isSilent = failure.code == Fail::NotAvailable || failure.code == Fail::NoParameter;
    if (isSilent && failure.about.empty()) failure.about = stepName(call.step.code);
    return failure;
}

void addServiceSteps() {
    static const StepRow rows[] = {
        {.code = Step::SendMessage, .run = named<sendMessageStep>},
        {.code = Step::OpenAddress, .run = named<openAddressStep>},
        {.code = Step::SendMail, .run = named<sendMailStep>},
        {.code = Step::DialPhone, .run = named<dialPhoneStep>},
        {.code = Step::ExchangeData, .run = named<exchangeDataStep>},
    };
    addSteps(rows);
    onScriptEnd(endExchange);
}

} // namespace services
