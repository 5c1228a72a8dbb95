// The file of an import: chosen, recognized and opened.
#include "runtime/exchange/translators.h"
#include "runtime/transfer/importing.h"

#include <algorithm>

namespace transfer {
namespace {

struct OfferedType {
    std::string code;
    FileRequest::Type shown;
};

QString patterns(const std::vector<std::string> &endings) {
    QStringList all;
    for (const std::string &ending : endings)
        all.append("*." + QString::fromStdString(ending));
    return all.join(' ');
}

std::vector<OfferedType> offeredTypes() {
    std::vector<OfferedType> types;
    for (const exchange::FileType &type : exchange::fileTypes())
        if (type.read) types.push_back({std::string(type.code), exchange::forDialog(type)});
    for (const exchange::Translator &translator : exchange::translators())
        types.push_back({translator.code, {toQString(translator.name), patterns(translator.endings)}});
    QStringList all;
    for (const OfferedType &type : types)
        all.append(type.shown.patterns);
    types.insert(types.begin(), {std::string(exchange::AnyType),
                                 {toQString(GetIndString(ImportTexts, 1)), all.join(' ') + " *"}});
    return types;
}

} // namespace

bool chooseFile(ImportSource &source) {
    const std::vector<OfferedType> types = offeredTypes();
    FileRequest request;
    request.prompt = toQString(GetIndString(ImportTexts, 2));
    request.followsLast = true;
    for (const OfferedType &type : types)
        request.types.push_back(type.shown);
    const auto usual = std::ranges::find(types, source.type, &OfferedType::code);
    request.type = usual == types.end() ? 0 : int(usual - types.begin());
    if (!questions().file(request)) return false;
    source.options.path = request.path.toStdString();
    source.type = types[size_t(request.type)].code;
    return true;
}

void recognize(ImportSource &source, exchange::CharacterSet usual) {
    exchange::ReaderOptions &options = source.options;
    if (source.type == exchange::AnyType) source.type = exchange::recognizedType(options.path);
    const exchange::FileType *type = exchange::fileType(source.type);
    const bool isTold = source.followsScript && usual != exchange::Utf8Set; // which stands for none
    if (type && type->ownSet && !isTold) usual = *type->ownSet;
    options.characters = source.type == "WKS " ? usual : exchange::recognizedCharacters(options.path, usual);
}

Failure ImportSource::open() {
    rows.reset(); // a library may know one file at a time
    Answer<std::unique_ptr<exchange::RowReader>> opened = exchange::openRows(type, options);
    if (!opened) return opened.failure();
    Answer<std::vector<exchange::Column>> named = exchange::headingsOf(**opened);
    if (!named) return named.failure();
    rows = std::move(*opened);
    headings = std::move(*named);
    isNamed = hasNames() || (options.target && exchange::areNames(*options.target, headings));
    return {};
}

bool ImportSource::hasNames() const {
    return exchange::haveNames(rows->columns());
}

} // namespace transfer
