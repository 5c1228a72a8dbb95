// The step that sends mail: whom to, and what.
#include "runtime/fields/rows.h"
#include "runtime/services/mail.h"
#include "runtime/services/ownservices.h"

#include <QRegularExpression>

namespace services {
namespace {

constexpr int GatherProgress = 8114;

// A field that cannot be read gives no text here.
Text textOf(StepCall &call, const StepText &text) {
    if (!text.fromField || text.field.empty()) return text.text;
    return textOfStep(call, text).valueOr({});
}

// Every repetition of the field in every record shown.
Answer<Text> gather(StepCall &call, const Bytes &key) {
    CatalogKey field = SplitCatalogKey(key);
    const Answer<FieldRef> known = resolveField(call.document, field);
    if (!known) return Text();
    Text all;
    RecordCursor record(call.document, shownList(call.document));
    const auto progress = questions().progress(GatherProgress, record.count(), true);
    for (bool more = record.goTo(1); more; more = record.step(1)) {
        if (!progress->step(record.number())) return Fail::Stopped;
        const int repetitions = std::max<int>(1, known->definition.repetitions);
        for (field.repetition = 1; field.repetition <= repetitions; ++field.repetition) {
            const Answer<FieldValue> value = getValue(record, field);
            if (value && !value->isEmpty()) all += (all.empty() ? "" : ";") + value->text.text;
        }
    }
    return all;
}

// Every address that stands in the text, whatever parts it from the next one, with the name before it:
// anna@esempio.it / Verdi, Dino <dino@esempio.it>. What holds none is a name that the mail system knows.
Answer<QStringList> recipientsOf(StepCall &call, const MailParameters::Recipients &source) {
    Answer<Text> text = textOf(call, source);
    if (source.fromField && source.ofAllRecords) text = gather(call, source.field);
    if (text.failed()) return text.failure();
    static const QString address = R"(\w[^\s"<>(),:/|@]*@[\w.-]*\w\b(?!@))";
    static const QRegularExpression recipient(R"((?:"[^"]*"|\w[^"<>@]*)\s*<)" + address + ">|" + address,
                                              QRegularExpression::UseUnicodePropertiesOption);
    QStringList all;
    for (const QString &part : toQString(*text).replace('\n', ';').split(';')) {
        auto found = recipient.globalMatch(part);
        if (!found.hasNext() && !part.trimmed().isEmpty()) all += part.trimmed();
        while (found.hasNext())
            all += found.next().captured();
    }
    all.removeDuplicates(); // anna@esempio.it <anna@esempio.it>
    return all;
}

} // namespace

Failure sendMailStep(StepCall &call) {
    MailParameters step;
    if (!fromParameters(call.step.parameters, step)) return Fail::NoParameter;
    const Answer<QStringList> to = recipientsOf(call, step.to), cc = recipientsOf(call, step.cc);
    if (to.failed() || cc.failed()) return Fail::Stopped;
    if (to->isEmpty()) return Fail::NoParameter;
    Mail mail{*to, *cc, toQString(textOf(call, step.subject)), toQString(textOf(call, step.message)), {}};
    if (step.attachesFile) {
        const Answer<QString> file = fileOfStep(call);
        if (!file) return file.failure();
        if (const Document *open = documentAt(file->toStdString())) {
            // It goes with what was typed last; a script that writes to each row stays in its one.
            const std::function<void()> toRow = keepRow();
            if (!ActiveEdit::leave()) return Fail::Stopped;
            toRow();
            if (!DBFlushBuffers()) return engineFailure(open->title());
        }
        mail.attachment = *file;
    }
    if (const Failure failure = sendMail(mail, !call.has(Step::WithoutDialog))) return failure;
    SysBeep();
    return {};
}

} // namespace services
