#include "tools/tbmake/maker.h"
#include "tools/tbmake/reasons.h"

#include "platform/rights/rights.h"
#include "tools/tbmake/statements.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>

namespace maker {
namespace fs = std::filesystem;

void demand(const Failure &failure, const Line &line) {
    if (!failure) return;
    const std::string about =
        failure.about.empty() ? "this" : '"' + toQString(failure.about).toStdString() + '"';
    switch (failure.code) {
    case 3053:
        throw Mistake(line, about + " is no name for a field: it takes 1 to 60 characters, without \"::\".");
    case 3054:
        throw Mistake(line, "there is another field " + about + ".");
    default:
        throw Mistake(line, "the file did not take " + about + ": " + reason(failure) + '.');
    }
}

CatalogKey fieldNamed(Place &place, const Line &line, const std::string &name) {
    return demand(findFieldByName(place.document, toText(name)), line, "there is no field \"" + name + "\".");
}

// While they are made, the source's files lie in a folder of their own, inside that of the others.
std::string besideFile(const Place &place, const std::string &name) {
    const fs::path own = fs::path(place.document.path()).parent_path();
    return fs::exists(own / name) ? own / name : own.parent_path() / name;
}

Bytes valueListNamed(Place &place, Words &words) {
    const std::string name = words.name("the value list's name");
    return demand(valueListByName(place.document, toText(name)), words.line(),
                  "there is no value list \"" + name + "\".")
        .key;
}

Bytes relationshipNamed(Place &place, Words &words) {
    const std::string name = words.name("the relationship's name");
    return demand(relationshipByName(place.document, toText(name)), words.line(),
                  "there is no relationship \"" + name + "\".")
        .key;
}

// "Somma giro" + Resta would take the name for a text, and a text for no number at all.
static void checkQuotes(Place &place, const Words &words, const Text &typed) {
    constexpr std::string_view Arithmetic = "+-*/^";
    for (size_t begin = 0; (begin = typed.find('"', begin)) != typed.npos;) {
        const size_t end = typed.find('"', begin + 1);
        if (end == typed.npos) return;
        const size_t before = typed.find_last_not_of(' ', begin - (begin > 0)),
                     behind = typed.find_first_not_of(' ', end + 1);
        const auto calculates = [&](size_t at) {
            return at != typed.npos && at != begin && Arithmetic.find(typed[at]) != Arithmetic.npos;
        };
        const Text name = typed.substr(begin + 1, end - begin - 1);
        if ((calculates(before) || calculates(behind)) && findFieldByName(place.document, name))
            words.mistake("in formulas the names of fields stand without quotes: " +
                          toQString(name).toStdString() + '.');
        begin = end + 1;
    }
}

formulas::Formula compiled(Place &place, Words &words) {
    const Text typed = withQuotedReturns(toText(words.rest()), TypedReturn);
    checkQuotes(place, words, typed);
    formulas::Formula formula;
    if (const auto error = formulas::compile(place.document, typed, formula)) {
        const std::string wrong = toQString(typed).mid(error.start).toStdString();
        words.mistake("this formula is not understood from \"" + wrong +
                      "\" on: " + reason({error.code, {}, {}}) + '.');
    }
    return formula;
}

namespace {

using Make = void (*)(Place &, const Line &);

// A source is gone through once for each step, all its files in turn.
struct Statement {
    const char *word;
    int step;
    Make make;
};
const Statement Statements[] = {
    {"value list", 1, makeValueList},
    {"field", 2, makeField},
    {"relationship", 3, makeRelationship},
    {"value list", 3, completeValueList},
    {"field", 4, completeField},
    {"script", 5, makeScript},
    {"layout", 5, makeLayout},
    {"paper", 5, makePaper}, // scripts print on it
    {"layout", 6, completeLayout},
    {"script", 6, completeScript},
    {"open with", 6, makeStart},
    {"close with script", 6, makeEnd},
    {"global values", 7, makeGlobals},
    {"record", 7, makeRecord},
    {"records", 7, makeRecords},
    {"table", 7, makeTable},
    {"group", 8, makeGroup},
    {"group", 9, completeGroup},
    {"password", 9, makePassword},
};
constexpr int DefinitionsKnown = 4, Records = 7, LastStep = 9;

struct File {
    explicit File(const std::string &path) : target(path), replacing(path) {}

    std::string target;
    ReplacingFile replacing;
    Document *document = nullptr;
    std::string path; // while it is made
    FileSlot replaced;
};

// References lead to where the files will lie, seen from there.
void moveReferences(Document &document, const std::string &folder) {
    constexpr auto Store = ItemStore::FileReferences;
    for (const Bytes &key : itemKeys(document, Store)) {
        const fs::path path = placeNamedBy(readItem(document, Store, key).valueOr({}));
        const bool moves = path.parent_path() == folderOf(document);
        const std::string place = moves ? fs::path(folder) / path.filename() : path;
        demand(replaceItem(document, Store, key, fileReference(place, folder)), Line());
    }
}

void checkStatement(const Line &line) {
    std::string known = "file, words, look";
    for (const Statement &statement : Statements) {
        if (Words(line).take(statement.word)) return;
        if (known.find(statement.word) == known.npos) known += std::string(", ") + statement.word;
    }
    throw Mistake(line, "\"" + line.text + "\" is not known here. A statement begins with " + known + '.');
}

class Solution {
public:
    Solution(const std::string &path, const std::string &pictures) : m_pictures(pictures) {
        m_files.push_back(std::make_unique<File>(fs::absolute(path)));
    }
    ~Solution() { discard(); }

    void read(const Line &source) {
        size_t file = 0;
        for (const Line &line : source.below) {
            Words words(line);
            if (words.take("file")) {
                file = fileNamed(words.name("the file's name, as in Righe.TB3"));
                words.end();
            } else if (words.take("words")) {
                std::vector<Text> &list = m_words[words.name("the list's name")];
                while (!words.atEnd())
                    list.push_back(words.text("a word"));
            } else if (words.take("look")) {
                const std::string name = words.name("the look's name");
                m_looks[name] = words.rest();
            } else {
                checkStatement(line);
                m_lines.push_back({file, &line});
            }
        }
    }

    void make(const Line &source) {
        for (const auto &file : m_files)
            demand(file->replacing.begin(), Line());
        makeFolder();
        for (const auto &file : m_files) {
            file->path = m_made / fs::path(file->target).filename();
            file->document = demand(createDocument(file->path), Line(), "");
        }
        goOnCounting();
        for (int step = 1; step <= LastStep; ++step)
            makeStep(step);
        checkAllRead(source);
        for (const auto &file : m_files)
            file->replaced = {};
        for (const auto &file : m_files) {
            Document &document = *std::exchange(file->document, nullptr);
            demand(closeDocument(document), Line());
        }
        for (const auto &file : m_files) {
            const int made = open(file->path.c_str(), O_RDONLY | O_CLOEXEC);
            rights::copy(file->replacing.path(), made);
            close(made);
            fs::rename(file->path, file->replacing.path());
            demand(file->replacing.commit(), Line());
        }
    }

private:
    size_t fileNamed(const std::string &name) { // a new one, or one that the source comes back to
        const std::string path = fs::path(m_files[0]->target).replace_filename(name);
        const auto known = std::ranges::find(m_files, path, [](const auto &file) { return file->target; });
        const size_t index = size_t(known - m_files.begin());
        if (known == m_files.end()) m_files.push_back(std::make_unique<File>(path));
        return index;
    }

    void makeFolder() {
        std::string pattern = fs::path(m_files[0]->target).replace_filename(".tbmake-XXXXXX");
        if (!mkdtemp(pattern.data())) throw std::runtime_error("the folder cannot be written.");
        m_made = fs::canonical(pattern);
    }

    // Scripts and fields keep the keys that they had under their names. No other gets one of these, nor that
    // of one that is gone. A damaged file is replaced as if it had none.
    void goOnCounting() {
        Action action;
        for (const auto &file : m_files) {
            if (!fs::exists(file->target) || !DBOpenFile(file->replaced, file->target, true)) continue;
            FileSlot made = file->document->write();
            for (const Bytes &tree : {at::FieldTree, at::Scripts})
                if (DBCopyRange(file->replaced, made, tree + at::LastKey).failed()) file->replaced = {};
        }
        demand(action.commit(), Line());
    }

    void makeStep(int step) {
        std::optional<Action> action;
        if (step != Records) action.emplace(); // these are too many for one
        for (const auto &[file, line] : m_lines) {
            Place place{*m_files[file]->document, m_pictures, m_words, m_looks, m_files[file]->replaced};
            for (const Statement &statement : Statements) {
                if (statement.step == step && Words(*line).take(statement.word)) statement.make(place, *line);
            }
        }
        if (step == DefinitionsKnown) {
            for (const auto &file : m_files)
                demand(rebuildDependencies(*file->document), Line());
        }
        if (!action) return;
        if (step == LastStep) {
            for (const auto &file : m_files)
                moveReferences(*file->document, m_made.parent_path());
        }
        for (const auto &file : m_files)
            action->note({Change::Items, file->document->id(), {}, {}});
        demand(action->commit(), Line());
    }

    void discard() {
        const std::vector<Document *> open = openDocuments(); // files beside them that these needed, too
        for (Document *document : open)
            if (!std::ranges::count(m_openBefore, document)) closeDocument(*document, true);
        std::error_code ignored;
        if (!m_made.empty()) fs::remove_all(m_made, ignored);
    }

    const std::vector<Document *> m_openBefore = openDocuments();
    std::string m_pictures; // the folder that they are read from
    std::vector<std::unique_ptr<File>> m_files;
    fs::path m_made;                                      // the folder that the files are made in
    std::vector<std::pair<size_t, const Line *>> m_lines; // with the file that they belong to
    std::map<std::string, std::vector<Text>> m_words;
    std::map<std::string, std::string> m_looks;
};

} // namespace

std::string make(std::string_view source, const std::string &path, const std::string &folder) {
    try {
        const Line lines = readLines(source);
        Solution solution(path, folder);
        solution.read(lines);
        solution.make(lines);
        return {};
    } catch (const std::exception &mistake) {
        return mistake.what();
    }
}

} // namespace maker
