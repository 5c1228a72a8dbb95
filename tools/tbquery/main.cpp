// tbquery FILE [--find FIELD=CRITERION] [--omit FIELD=CRITERION] [--request] [--sort FIELD,-FIELD]
//              [--print FORMULA] [--code FORMULA] [--set FIELD=VALUE]...
//
// Works on the records that the file shows, or on all when it shows no found set. Options are done in turn:
// --find and --omit choose other records (criteria are explained in runtime/records/criteria.h): what follows
// each other must all hold, --request begins anew and adds what it finds; --sort sorts them, with -
// downwards. --print gives a formula's value for each record, a line each; --code the code it compiles to;
// --set changes a field.
//
//     tbquery F.TB3 --find 'Importo=>100' --omit Città=Roma --sort Cognome,-Importo --print Nome

#include "runtime/records/finding.h"
#include "runtime/records/sorting.h"
#include "tools/unread.h"

#include <QStringList>
#include <algorithm>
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
    const std::string about = shown(failure.about);
    if (failure.code == Fail::Stopped) // nobody was there to give one
        std::fprintf(stderr, "tbquery: %s asks for a password\n", about.c_str());
    else
        std::fprintf(stderr, "tbquery: error %d %s\n", failure.code, about.c_str());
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
    const ReadingMany reading;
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

// "FIELD=REST"
Answer<std::pair<CatalogKey, Text>> assigned(Document &document, const std::string &assignment) {
    const size_t sign = assignment.find('=');
    const Text name = typed(assignment.substr(0, sign));
    if (sign == std::string::npos) return Failure{1, {}, name + ": FIELD=..."};
    const Answer<CatalogKey> field = findFieldByName(document, name);
    if (!field) return Failure{102, {}, name};
    return std::pair(*field, typed(assignment.substr(sign + 1)));
}

int set(Document &document, const std::string &assignment) {
    const auto parts = assigned(document, assignment);
    if (!parts) return fail(parts.failure());
    FieldValue value{TextType, {}, 0, &document};
    value.text.text = parts->second;
    const std::unique_ptr<Progress> progress = questions().progress(0, 0, false);
    const Answer<int> done =
        forEachRecord(document, shownList(document), *progress,
                      [&](RecordCursor &cursor) { return setValue(cursor, parts->first, value); });
    if (!done) return fail(done.failure());
    std::fprintf(stderr, "%d records changed\n", *done);
    return 0;
}

// Requests are gathered until something is done with what they find.
std::vector<Request> requests;

template <bool omits> int find(Document &document, const std::string &wish) {
    const auto parts = assigned(document, wish);
    if (!parts) return fail(parts.failure());
    if (requests.empty() || requests.back().omits != omits) requests.push_back({{}, omits});
    requests.back().wishes.push_back({parts->first, parts->second});
    return 0;
}

int beginRequest(Document &, const std::string &) {
    requests.emplace_back();
    return 0;
}

int showFound(Document &document) {
    if (requests.empty()) return 0;
    // One that was begun and is another one after all
    std::erase_if(requests, [](const Request &request) { return request.wishes.empty(); });
    const Answer<std::vector<Bytes>> found = findRecords(document, requests);
    requests.clear();
    if (!found) return fail(found.failure());
    Action action;
    if (const Failure failure = showFoundSet(document, *found)) return fail(failure);
    if (const Failure failure = action.commit()) return fail(failure);
    std::fprintf(stderr, "%zu records found\n", found->size());
    return 0;
}

int sort(Document &document, const std::string &fields) {
    SortOrder order;
    for (const QString &part : QString::fromStdString(fields).split(',')) {
        const bool down = part.startsWith('-');
        const Text name = toText(part.mid(down ? 1 : 0).trimmed());
        const Answer<CatalogKey> field = findFieldByName(document, name);
        if (!field) return fail({102, {}, name});
        order.push_back({*field, down ? SortField::Down : SortField::Up, {}, false, {}});
    }
    const Failure failure = sortRecords(document, order);
    return failure ? fail(failure) : 0;
}

struct Option {
    const char *name;
    int (*run)(Document &, const std::string &);
    bool writes = false, gathers = false, alone = false;
};
const Option options[] = {{"--print", print},
                          {"--code", code},
                          {"--set", set, true},
                          {"--find", find<false>, false, true},
                          {"--omit", find<true>, false, true},
                          {"--request", beginRequest, false, true, true},
                          {"--sort", sort}};

} // namespace

int main(int count, char **arguments) {
    std::vector<std::pair<const Option *, std::string>> wanted;
    bool understood = count > 2, writes = false;
    for (int at = 2; at < count && understood; ++at) {
        const auto option = std::ranges::find(options, std::string_view(arguments[at]), &Option::name);
        understood = option != std::end(options) && (option->alone || ++at < count);
        if (!understood) break;
        wanted.emplace_back(option, option->alone ? "" : arguments[at]);
        writes |= option->writes;
    }
    if (!understood) {
        std::fprintf(stderr,
                     "usage: tbquery FILE [--find FIELD=CRITERION] [--omit FIELD=CRITERION] [--request]\n"
                     "               [--sort FIELD,-FIELD] [--print FORMULA] [--code FORMULA] "
                     "[--set FIELD=VALUE]...\n");
        return 2;
    }
    const Unread unread("tbquery");
    OpenOptions how;
    how.readOnly = !writes;
    const Answer<Document *> document = openDocument(arguments[1], how);
    if (!document)
        return fail(document.failed() ? document.failure() : Failure{-43, {}, typed(arguments[1])});
    int result = 0;
    for (const auto &[option, argument] : wanted) {
        if (result == 0 && !option->gathers) result = showFound(**document);
        if (result == 0) result = option->run(**document, argument);
    }
    if (result == 0) result = showFound(**document);
    while (!openDocuments().empty()) // those that it needed too
        if (const Failure failure = closeDocument(*openDocuments().back(), true)) result = fail(failure);
    return unread.result(result);
}
