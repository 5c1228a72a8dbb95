// tbquery FILE [--print FORMULA] [--code FORMULA] [--set FIELD=VALUE]...
//
// Works on the records that the file shows, or on all when it shows no found set. Options are done in turn:
// --print gives a formula's value for each record, a line each; --code the code it compiles to; --set changes
// a field.

#include "runtime/records/records.h"

#include <QString>
#include <cstdio>
#include <string>

using namespace records;

namespace {

std::string shown(std::string_view text) {
    std::string line = toQString(text).toStdString();
    for (size_t at = 0; (at = line.find('\n', at)) != std::string::npos; at += 3)
        line.replace(at, 1, " / ");
    return line;
}

Text typed(const std::string &argument) {
    return toText(QString::fromStdString(argument));
}

int fail(const Failure &failure) {
    std::fprintf(stderr, "tbquery: error %d %s\n", failure.code, shown(failure.about).c_str());
    return 1;
}

bool compiled(Document &document, const std::string &text, formulas::Formula &formula) {
    const formulas::SyntaxError error = formulas::compile(document, typed(text), formula);
    if (!error) return true;
    std::fprintf(stderr, "tbquery: error %d in the formula\n  %s\n  %*s%s\n", error.code, text.c_str(),
                 error.start, "", std::string(size_t(std::max(1, error.end - error.start)), '^').c_str());
    return false;
}

int print(Document &document, const std::string &text) {
    formulas::Formula formula;
    if (!compiled(document, text, formula)) return 1;
    RecordCursor cursor(document, shownList(document));
    for (bool more = cursor.goTo(1); more; more = cursor.step(1)) {
        const Answer<FieldValue> value = workOut(cursor, formula.code);
        if (value.failed()) return fail(value.failure());
        std::printf("%s\n", value ? shown(value->text.text).c_str() : "");
    }
    return 0;
}

int code(Document &document, const std::string &text) {
    formulas::Formula formula;
    if (!compiled(document, text, formula)) return 1;
    for (const char byte : formula.code)
        std::printf("%02X ", uint8_t(byte));
    std::printf("\n");
    return 0;
}

int set(Document &document, const std::string &assignment) {
    const size_t sign = assignment.find('=');
    if (sign == std::string::npos) return fail({1, {}, "--set FIELD=VALUE"});
    const Answer<CatalogKey> field = findFieldByName(document, typed(assignment.substr(0, sign)));
    if (!field) return fail({202, {}, typed(assignment.substr(0, sign))});
    FieldValue value{TextType, {}, 0, &document};
    value.text.text = typed(assignment.substr(sign + 1));
    struct : Progress {
        bool step(int64_t) override { return true; }
    } progress;
    const Answer<int> done =
        forEachRecord(document, shownList(document), progress,
                      [&](RecordCursor &cursor) { return setValue(cursor, *field, value); });
    if (!done) return fail(done.failure());
    std::fprintf(stderr, "%d records changed\n", *done);
    return 0;
}

} // namespace

int main(int count, char **arguments) {
    struct {
        const char *name;
        int (*run)(Document &, const std::string &);
        bool writes;
    } const options[] = {{"--print", print, false}, {"--code", code, false}, {"--set", set, true}};
    bool understood = count > 2 && count % 2 == 0, writes = false;
    for (int at = 2; at < count; at += 2) {
        bool known = false;
        for (const auto &option : options) {
            if (option.name != std::string(arguments[at])) continue;
            known = true;
            writes |= option.writes;
        }
        understood &= known;
    }
    if (!understood) {
        std::fprintf(stderr,
                     "usage: tbquery FILE [--print FORMULA] [--code FORMULA] [--set FIELD=VALUE]...\n");
        return 2;
    }
    OpenOptions how;
    how.readOnly = !writes;
    const Answer<Document *> document = openDocument(arguments[1], how);
    if (!document)
        return fail(document.failed() ? document.failure() : Failure{-43, {}, typed(arguments[1])});
    int result = 0;
    for (int at = 2; at < count && result == 0; at += 2) {
        for (const auto &option : options) {
            if (option.name == std::string(arguments[at])) result = option.run(**document, arguments[at + 1]);
        }
    }
    const Failure failure = closeDocument(**document);
    return failure ? fail(failure) : result;
}
