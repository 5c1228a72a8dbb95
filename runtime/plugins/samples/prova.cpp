// A plug-in for tests: it does as TB_PROVA tells, and notes in the file TB_PROVA_LOG what it is called for.
#include "runtime/plugins/plugin.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>

namespace {

bool does(const char *what) {
    const char *told = std::getenv("TB_PROVA");
    return told && std::strstr(told, what);
}

void note(const std::string &line) {
    const char *path = std::getenv("TB_PROVA_LOG");
    FILE *log = path ? std::fopen(path, "a") : nullptr;
    if (!log) return;
    std::fprintf(log, "%s\n", line.c_str());
    std::fclose(log);
}

// Reads and changes the first record, and tells how that went.
void use(TBDocument document, const TBRoutines &program) {
    char value[100] = {};
    const TBCursor cursor = program.NewRecordCursor(document);
    program.GetFieldValue(cursor, "Nome", value, sizeof value);
    const int set = program.SetFieldValue(cursor, "Nome", (std::string(value) + "!").c_str());
    note(std::string(value) + ' ' + std::to_string(set) + ' ' +
         std::to_string(program.CountCursorRecords(cursor)) + ' ' + std::to_string(program.DlogNew(1, 2)));
    program.DisposeRecordCursor(cursor);
    program.DisposeRecordCursor(cursor);
    program.SetFieldValue(cursor, "Nome", "no");
    program.MacDisposeHandle(12345);
    program.CloseDocumentWindow(999);
}

} // namespace

TB_EXPORT const char *TBExternText(int32_t number) {
    switch (number) {
    case TBName:
        return "Prova";
    case TBOptions:
        return does("nonsense") ? "?" : "Prov4YYYYYN";
    case TBFirstFunction:
        return "Prova";
    }
    return nullptr;
}

TB_EXPORT void TBExternCallProc(TBCallBlock *call) {
    if (does("end")) std::abort();
    switch (call->code) {
    case TBInitialise:
        call->result = does("refuse") ? 3 : 4;
        break;
    case TBEvent:
        note("event " + std::to_string(call->event));
        break;
    case TBFunction:
        if (does("huge")) call->routines->MacSetHandleSize(call->result, 70'000);
        if (does("huge")) std::memset(call->routines->MacHLock(call->result), 'a', 69'999);
        if (does("gone")) call->routines->MacDisposeHandle(call->result);
        use(call->routines->NextOpenDocument(0), *call->routines);
        break;
    case TBConfigure:
        use(TBDocument(call->parameter1), *call->routines);
        break;
    case TBMenuCommand:
        note("script " +
             std::to_string(call->routines->PerformScriptNow(TBDocument(call->parameter1), "Controlla")));
        break;
    default:
        break;
    }
}
