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

void addServiceSteps() {
    static const StepRow rows[] = {
        {.code = Step::SendMessage, .run = sendMessageStep},
        {.code = Step::OpenAddress, .run = openAddressStep},
        {.code = Step::SendMail, .run = sendMailStep},
        {.code = Step::DialPhone, .run = dialPhoneStep},
        {.code = Step::ExchangeData, .run = exchangeDataStep},
    };
    addSteps(rows);
    onScriptEnd(endExchange);
}

} // namespace services
