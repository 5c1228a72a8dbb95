#include "runtime/documents/contents.h"

#include "platform/toolbox/pictures.h"
#include "platform/toolbox/postscript.h"
#include "runtime/documents/references.h"
#include "runtime/documents/storedrecords.h"

#include <QBuffer>

#include <algorithm>

namespace documents {
namespace {

// Big-endian numbers: top, left, bottom, right.
Size16 frameFirst(const Bytes &data) {
    ByteReader reader(data);
    const int top = reader.i16(), left = reader.i16(), bottom = reader.i16(), right = reader.i16();
    return reader.ok() && bottom > top && right > left ? Size16{right - left, bottom - top} : Size16();
}

Size16 fileSize(const Bytes &data) {
    const QSize size = PictureSize(data);
    return size.isEmpty() ? Size16() : Size16{size.width(), size.height()};
}

// A drawing stands in its file behind a head of zeros.
constexpr size_t DrawingHead = 512;
bool isDrawingFile(const Bytes &file) {
    return file.size() > DrawingHead && PictSize(std::string_view(file).substr(0, DrawingHead)).isEmpty() &&
           !PictSize(std::string_view(file).substr(DrawingHead)).isEmpty();
}

// It shows by a picture of its own, which is drawn here once.
Item programParts(const Bytes &file) {
    const QRect bounds = PostScriptBounds(file);
    QBuffer preview;
    if (const QImage drawn = DrawPostScript(file, bounds.size()); !drawn.isNull())
        drawn.save(&preview, "PNG");
    Item parts;
    if (!preview.data().isEmpty()) parts.push_back({"PICT", preview.data().toStdString()});
    parts.push_back({"EPS ", file});
    return parts;
}

// Former films name their file in a part of their own, with the separators of another system.
Item referenceIn(const Item &parts) {
    constexpr size_t PathAt = 156;
    const auto film = std::ranges::find(parts, "PATH", &ItemPart::type);
    if (film == parts.end() || film->data.size() <= PathAt || std::ranges::any_of(parts, isReferencePart))
        return parts;
    const Bytes path = ByteReader(std::string_view(film->data).substr(PathAt)).pstr();
    const Bytes name = path.substr(path.find_last_of("\\:/") + 1); // behind the last folder, if any
    return {{"NAME", ByteWriter().pstr(name).bytes()},
            {"WSPC", path.substr(0, path.size() - name.size()) + '\0'}};
}

bool isLink(const Contents &contents) {
    OleRefRecord record;
    const Bytes *object = contents.part("OLER");
    return object && fromStored(*object, record) && record.link;
}

// The way to its file is among the object's own bytes.
Contents withLinkMoved(Item parts, const Document *from, const Document *to) {
    const auto pathOf = [](const Document *document) { return document ? document->path() : std::string(); };
    for (ItemPart &part : parts)
        if (part.type == "EMBO" && moveLink) part.data = moveLink(part.data, pathOf(from), pathOf(to));
    return Contents(std::move(parts));
}

} // namespace

Bytes (*moveLink)(const Bytes &object, const std::string &from, const std::string &to) = nullptr;

const std::vector<ContentKind> &contentKinds() {
    using enum ContentForm;
    static const std::vector<ContentKind> kinds = {
        {.part = "META",
         .form = Picture,
         .media = {"image/x-emf", "image/emf",
                   "application/x-openoffice-emf;windows_formatname=\"Image EMF\"", "image/x-wmf",
                   "image/wmf", "application/x-openoffice-wmf;windows_formatname=\"Image WMF\""},
         .naturalSize = frameFirst},
        {.part = "PICT",
         .form = Picture,
         .media = {"image/png", "image/svg+xml", "image/tiff", "image/webp"},
         .naturalSize = fileSize},
        {.part = "GIFf",
         .form = Picture,
         .media = {"image/gif"},
         .begins = {"GIF8"},
         .naturalSize = fileSize},
        {.part = "JPEG",
         .form = Picture,
         .media = {"image/jpeg"},
         .begins = {"\xFF\xD8"},
         .naturalSize = fileSize},
        {.part = "PTFR", .form = File, .isReference = true, .naturalSize = frameFirst},
        {.part = "snd ", .form = Sound, .media = {"audio/x-wav", "audio/wav"}},
        {.part = "PATH", .form = Film, .isReference = true},
        {.part = "moov", .form = Film},
        {.part = "EPS ",
         .form = Program,
         .media = {"application/postscript", "image/x-eps"},
         .begins = {"%!PS", "\xC5\xD0\xD3\xC6"}},
        {.part = "EMBO", .form = Object, .isShared = false},
    };
    return kinds;
}

// Four numbers, least significant bytes first; the last two are width and height in hundredths of a
// millimetre.
Size16 objectSize(const Bytes &data) {
    if (data.size() < 16) return {};
    const auto points = [&](size_t place) {
        int64_t value = 0;
        for (size_t i = 4; i-- > 0;)
            value = value << 8 | uint8_t(data[place + i]);
        return value > 0 && value < 1'000'000 ? int(value * 96 / 2540) : 0;
    };
    return {points(8), points(12)};
}

const ContentKind *contentKind(std::string_view part) {
    const auto found =
        std::ranges::find_if(contentKinds(), [&](const ContentKind &kind) { return kind.part == part; });
    return found == contentKinds().end() ? nullptr : &*found;
}

Contents Contents::picture(const Bytes &file) {
    const auto beginsSo = [&](const char *start) { return file.starts_with(start); };
    const auto found = std::ranges::find_if(
        contentKinds(), [&](const ContentKind &kind) { return std::ranges::any_of(kind.begins, beginsSo); });
    return ofKind(found == contentKinds().end() ? *contentKind("PICT") : *found, file);
}

Contents Contents::ofKind(const ContentKind &kind, const Bytes &file) {
    if (file.empty()) return {};
    if (kind.form == ContentForm::Program) return Contents(programParts(file));
    if (std::string_view(kind.part) == "META")
        return Contents({{"PICT", file}}); // the part has a head of its own
    return Contents({{kind.part, isDrawingFile(file) ? file.substr(DrawingHead) : file}});
}

Contents Contents::reference(ItemPart part, const std::string &path) {
    Item parts = fileReference(path);
    parts.insert(parts.begin(), std::move(part));
    return Contents(std::move(parts));
}

const Bytes *Contents::part(std::string_view type) const {
    const auto found = std::ranges::find(m_parts, type, &ItemPart::type);
    return found == m_parts.end() ? nullptr : &found->data;
}

const ContentKind *Contents::kind() const {
    const auto found =
        std::ranges::find_if(contentKinds(), [&](const ContentKind &kind) { return part(kind.part); });
    return found == contentKinds().end() ? nullptr : &*found;
}

ContentForm Contents::form() const {
    if (part("EMBO")) return ContentForm::Object;               // with a picture of it
    if (part("PATH") || part("moov")) return ContentForm::Film; // with its first picture
    const ContentKind *shown = kind();
    return shown ? shown->form : ContentForm::Picture;
}

Size16 Contents::naturalSize() const {
    if (const Bytes *object = part("OLEP")) return objectSize(*object);
    const ContentKind *shown = kind();
    return shown && shown->naturalSize ? shown->naturalSize(*part(shown->part)) : Size16();
}

bool Contents::isReference() const {
    return std::ranges::any_of(m_parts, [](const ItemPart &part) {
        const ContentKind *kind = contentKind(part.type);
        return kind && kind->isReference;
    });
}

std::string Contents::file(const Document *home) const {
    return isReference() ? findFile(referenceIn(m_parts), home, FirstPlace::Old) : std::string();
}

Text Contents::fileName() const {
    return referenceName(referenceIn(m_parts));
}

Contents Contents::in(const Document *target, const Document *home) const {
    if (home == target) return *this;
    if (isLink(*this)) return withLinkMoved(m_parts, home, target);
    if (!isReference()) return *this;
    const std::string path = file(home);
    Item parts;
    std::ranges::copy_if(m_parts, std::back_inserter(parts), [&](const ItemPart &part) {
        // One that is not found now may be later, in its old place; not where it lay as seen from the old
        // file.
        return !isReferencePart(part) || (path.empty() && part.type != "RPTH" && part.type != "SRPT");
    });
    if (!path.empty())
        std::ranges::move(fileReference(path, target ? folderOf(*target) : ""), std::back_inserter(parts));
    return Contents(std::move(parts));
}

Answer<Contents> contentsOf(const FieldValue &value) {
    if (value.contents) return *value.contents;
    if (value.isEmpty() || !value.home) return {};
    Answer<Item> item = readItem(*value.home, ItemStore::ContainerValues, value.text.text);
    if (!item) return item.failure();
    return Contents(std::move(*item));
}

FieldValue contentsValue(Contents contents, Document *home) {
    FieldValue value{ContainerType, {}, 0, home};
    if (!contents.isEmpty()) value.contents = std::make_shared<const Contents>(std::move(contents));
    return value;
}

Answer<Bytes> enterContents(Document &document, ItemStore store, const Contents &contents,
                            const Document *home) {
    return addItem(document, store, contents.in(&document, home).parts());
}

} // namespace documents
