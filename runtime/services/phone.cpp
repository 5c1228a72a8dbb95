#include "runtime/services/phone.h"

#include "runtime/services/ownservices.h"
#include "runtime/services/programs.h"
#include "runtime/services/services.h"

#include <QRegularExpression>
#include <QUrl>
#include <algorithm>

namespace services {

QString dialled(const QString &number, bool takesPlus) {
    static const QString letters = "abcdefghijklmnoprstuvwxy",
                         keys = "222333444555666777888999"; // no Q, no Z
    constexpr int Whole = 9; // digits: "0332/123456" is one number, "02 1234567 / 347 1234567" are two
    static const QRegularExpression beginning(R"([*#+( ]*\d)"); // behind "Tel." or a name
    const QString text = number.trimmed();
    QString result;
    for (qsizetype i = std::max<qsizetype>(0, text.indexOf(beginning)); i < text.size(); ++i) {
        const QChar character = text[i];
        if (character == '\n' || character == ';') break;
        const bool isWhole = result.size() >= Whole;
        if (isWhole && (character == '/' || (character.isLetter() && !text[i - 1].isLetter()))) break;
        const qsizetype letter = letters.indexOf(character, 0, Qt::CaseInsensitive);
        if (letter >= 0)
            result += keys[letter];
        else if (QStringView(u"0123456789*#,").contains(character) || (takesPlus && character == '+'))
            result += character;
    }
    return result;
}

QString withPrefixes(const QString &number, const std::vector<DialPrefix> &prefixes, bool takesPlus) {
    const DialPrefix *best = nullptr;
    qsizetype length = 0;
    for (const DialPrefix &prefix : prefixes) {
        const QString beginning = dialled(prefix.beginning, takesPlus);
        const bool matches =
            beginning.isEmpty() ? !prefix.replacement.isEmpty() : number.startsWith(beginning);
        if (!matches || beginning.size() < length) continue;
        best = &prefix;
        length = beginning.size();
    }
    return best ? dialled(best->replacement, takesPlus) + number.mid(length) : number;
}

bool dialsWithDesktop() {
    return dialSetting(DialSetting::UsesModem).toInt() == 0;
}

Failure dialPhoneStep(StepCall &call) {
    constexpr size_t Longest = 255;
    DialParameters step;
    if (!fromParameters(call.step.parameters, step)) return Fail::NoParameter;
    if (!call.has(Step::WithoutDialog) && !askNumber(call, step))
        return dialogs::isScriptRunning() ? Fail::Stopped : Fail::None;
    const Answer<Text> text = textOfStep(call, step.number);
    if (!text) return text.failure();
    const bool byDesktop = dialsWithDesktop();
    QString number = dialled(toQString(*text), byDesktop);
    if (step.usesPrefixes) number = withPrefixes(number, dialPrefixes(), byDesktop);
    if (number.isEmpty() || text->size() > Longest) return Fail::NoParameter;
    return byDesktop ? openWithDesktop("tel:" + QUrl::toPercentEncoding(number, "+*,"))
                     : dialWithModem(number);
}

} // namespace services
