// Utili: a sample plug-in. Its functions tell whether numbers that people copy by hand can be right:
//
//     FunzioneEsterna ("IbanValido"; Conto)            1 or 0
//     FunzioneEsterna ("PartitaIvaValida"; Cliente::Partita IVA)
#include "runtime/plugins/plugin.h"

#include <cctype>
#include <cstring>
#include <string>

namespace {

// Its letters and digits, in capitals: people part them with blanks and signs.
std::string plain(const char *text) {
    std::string result;
    for (; text && *text; ++text)
        if (std::isalnum(static_cast<unsigned char>(*text)))
            result += char(std::toupper(static_cast<unsigned char>(*text)));
    return result;
}

// Country and check digits go to the end, letters count from 10, and the number leaves 1 when divided by 97.
bool isIban(const std::string &account) {
    if (account.size() < 15 || account.size() > 34 || !std::isalpha(account[0]) || !std::isalpha(account[1]))
        return false;
    if (account.compare(0, 2, "IT") == 0 && account.size() != 27) return false;
    int rest = 0;
    for (const char c : account.substr(4) + account.substr(0, 4))
        rest = std::isdigit(c) ? (rest * 10 + c - '0') % 97 : (rest * 100 + c - 'A' + 10) % 97;
    return rest == 1;
}

// Eleven digits; every second one counts twice, as the sum of its digits.
bool isVatNumber(std::string number) {
    if (number.compare(0, 2, "IT") == 0) number.erase(0, 2);
    if (number.size() != 11) return false;
    int sum = 0;
    for (size_t i = 0; i < number.size(); ++i) {
        if (!std::isdigit(number[i])) return false;
        const int digit = (number[i] - '0') * (i % 2 ? 2 : 1);
        sum += digit > 9 ? digit - 9 : digit;
    }
    return sum % 10 == 0 && number != "00000000000";
}

} // namespace

TB_EXPORT const char *TBExternText(int32_t number) {
    switch (number) {
    case TBName:
        return "Utili";
    case TBDescription:
        return "Controlla IBAN e partite IVA: FunzioneEsterna (\"IbanValido\"; campo), FunzioneEsterna "
               "(\"PartitaIvaValida\"; campo).";
    case TBOptions:
        return "Util1NYNNNN";
    case TBFirstFunction:
        return "IbanValido";
    case TBFirstFunction + 1:
        return "PartitaIvaValida";
    }
    return nullptr;
}

TB_EXPORT void TBExternCallProc(TBCallBlock *call) {
    if (call->code != TBFunction) return;
    const TBRoutines &program = *call->routines;
    const std::string text = plain(program.MacHLock(call->parameter2));
    program.MacHUnlock(call->parameter2);
    const bool isRight = call->parameter1 == 0 ? isIban(text) : isVatNumber(text);
    program.MacSetHandleSize(call->result, 2);
    std::strcpy(program.MacHLock(call->result), isRight ? "1" : "0");
    program.MacHUnlock(call->result);
}
