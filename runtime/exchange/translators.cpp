#include "runtime/exchange/translators.h"

#include "platform/profile/profile.h"
#include "runtime/exchange/infile.h"
#include "runtime/exchange/translator.h"

#include <QDir>
#include <QFileInfo>
#include <dlfcn.h>
#include <filesystem>

namespace exchange {
namespace {

std::string trimmed(std::string_view text) {
    const size_t first = text.find_first_not_of(" \t,");
    if (first == text.npos) return {};
    return std::string(text.substr(first, text.find_last_not_of(" \t") + 1 - first));
}

struct Library {
    explicit Library(const std::string &path)
        : handle(dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL),
                 [](void *opened) { return opened ? dlclose(opened) : 0; }) {}
    template <class T> T *find(const char *name) const {
        return handle ? reinterpret_cast<T *>(dlsym(handle.get(), name)) : nullptr;
    }
    std::unique_ptr<void, int (*)(void *)> handle;
};

std::vector<Translator> findTranslators() {
    std::vector<Translator> found;
    std::error_code error;
    const auto program = std::filesystem::read_symlink("/proc/self/exe", error);
    if (error) return found;
    const QDir folder(QString::fromStdString(program.parent_path() / "SYSTEM"));
    for (const QString &name : folder.entryList({"*.IMP", "*.imp"}, QDir::Files, QDir::Name)) {
        const std::string path = folder.absoluteFilePath(name).toStdString();
        if (!isSafeToLoad(folder.absoluteFilePath(name))) continue;
        const Library library(path);
        const char *description = library.find<const char>("TranslatorDescription");
        if (!description || !library.find<TranslatorEntryPoint>("TranslatorEntry")) continue;
        if (std::optional<Translator> translator = describedTranslator(description)) {
            translator->path = path;
            found.push_back(std::move(*translator));
        }
    }
    return found;
}

Text ownText(const char *text, int64_t length) {
    return text && length > 0 ? toText(QString::fromUtf8(text, qsizetype(length))) : Text();
}

class TranslatedReader : public RowReader {
public:
    explicit TranslatedReader(const std::string &path)
        : m_library(path), m_entry(m_library.find<TranslatorEntryPoint>("TranslatorEntry")) {}
    ~TranslatedReader() override {
        if (m_open) send(TranslatorClose);
        talking = talking && !m_open;
    }

    Failure open(const std::string &path) {
        if (!m_entry || talking) return Fail::NoTranslator;
        m_block.path = path.c_str();
        const int16_t status = send(TranslatorOpen);
        const Failure failed = status != 0 ? failure() : Failure();
        m_block.path = nullptr;
        if (failed) return failed;
        m_open = talking = true;
        if (send(TranslatorMeasure) != 0) return failure();
        m_count = m_block.source.records;
        readColumns(m_block.source.fields);
        return rewind();
    }

    const std::vector<Column> &columns() const override { return m_columns; }
    int64_t count() const override { return m_count; }
    double done() const override { return m_count > 0 ? double(m_read) / double(m_count) : 0; }

    Failure rewind() override {
        send(TranslatorRewind);
        m_block.value = {};
        m_read = 0;
        m_ahead = step();
        return {};
    }

    Answer<Row> next() override {
        if (!m_ahead) return m_block.message ? Answer<Row>(Failure{m_block.message, {}, {}}) : Answer<Row>();
        Row row;
        const int32_t record = m_block.value.record;
        while (m_ahead && m_block.value.record == record) {
            const TranslatorValue &value = m_block.value;
            if (value.field >= 1 && value.field <= MostFields && value.repetition >= 1 &&
                value.repetition <= MostRepetitions) {
                if (row.size() < size_t(value.field)) row.resize(size_t(value.field));
                std::vector<Cell> &repetitions = row[size_t(value.field) - 1];
                if (repetitions.size() < size_t(value.repetition))
                    repetitions.resize(size_t(value.repetition));
                repetitions[size_t(value.repetition) - 1] = cell(value);
            }
            m_ahead = step();
        }
        ++m_read;
        return row;
    }

private:
    static constexpr int MostFields = 16384, MostRepetitions = 1000;

    int16_t send(TranslatorRequest request) {
        m_block.code = request;
        m_block.message = m_block.fileError = 0;
        m_entry(&m_block);
        return m_block.code;
    }

    bool step() { return send(TranslatorNextValue) == 0; }

    Failure failure() const {
        if (m_block.message) return {m_block.message, {}, {}};
        constexpr int NotFound = -43;
        if (m_block.fileError == NotFound && m_block.path)
            return {Fail::NoFile, {}, toText(QFileInfo(QString::fromUtf8(m_block.path)).fileName())};
        return m_block.fileError ? Fail::FileInUse : Fail::WrongImportData;
    }

    void readColumns(int32_t announced) {
        while (m_columns.size() < MostFields) {
            m_block.field.storageKind = 1;
            const int16_t status = send(TranslatorNextField);
            if (status != TranslatorHasField) break;
            const char *name = m_block.field.name;
            const int type = m_block.field.dataType;
            m_columns.push_back({ownText(name, name ? int64_t(std::char_traits<char>::length(name)) : 0),
                                 type >= TextType && type <= TimeType ? DataType(type) : TextType});
            m_columns.back().readable = m_block.field.storageKind != 0;
        }
        if (m_columns.empty() && announced > 0) m_columns.resize(size_t(std::min(announced, MostFields)));
    }

    static Cell cell(const TranslatorValue &value) {
        const Text shown = ownText(value.text, value.length);
        const auto &[first, second, third] = value.parts;
        if (value.length <= 0) return {};
        if (value.dataType == NumberType) return numberCell(shown).value_or(textCell(shown));
        if (value.dataType == DateType)
            return {{DateType,
                     {Intl_DRecToDateStr({first, second, third, DateRec::Good}, SystemFormats()), {}, {}}},
                    shown};
        if (value.dataType == TimeType) return typedCell(TimeType, first * 3600 + second * 60 + third, shown);
        return textCell(shown);
    }

    static inline bool talking = false; // a library may know one file at a time

    Library m_library;
    TranslatorEntryPoint *m_entry;
    TranslatorBlock m_block = {};
    std::vector<Column> m_columns;
    int64_t m_count = 0, m_read = 0;
    bool m_open = false, m_ahead = false;
};

} // namespace

const std::vector<Translator> &translators() {
    static const std::vector<Translator> all = findTranslators();
    return all;
}

std::optional<Translator> describedTranslator(std::string_view description) {
    const size_t semicolon = description.find(';');
    if (semicolon == description.npos) return {};
    std::string_view rest = description.substr(semicolon + 1);
    rest.remove_prefix(std::min(rest.find_first_not_of(" \t"), rest.size()));
    if (rest.size() < 4) return {};
    Translator translator{
        fromSet(description.substr(0, semicolon), Utf8Set), std::string(rest.substr(0, 4)), {}, {}};
    for (size_t comma = rest.find(','); comma != rest.npos; comma = rest.find(',', comma + 1)) {
        const std::string_view ending = rest.substr(comma + 1, rest.find(',', comma + 1) - comma - 1);
        if (const std::string name = trimmed(ending); !name.empty())
            translator.endings.push_back(QString::fromStdString(name).toLower().toStdString());
    }
    return translator;
}

Answer<std::unique_ptr<RowReader>> openTranslated(const Translator &translator,
                                                  const ReaderOptions &options) {
    auto reader = std::make_unique<TranslatedReader>(translator.path);
    if (Failure failure = reader->open(options.path)) return failure;
    return std::unique_ptr<RowReader>(std::move(reader));
}

} // namespace exchange
