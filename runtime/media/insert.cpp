// What files become, and the commands that ask for one.
#include "runtime/media/media.h"

#include "platform/toolbox/film.h"
#include "platform/toolbox/pictures.h"
#include "platform/toolbox/postscript.h"
#include "platform/toolbox/sound.h"
#include "runtime/media/play.h"
#include "runtime/windows/menucommands.h"

#include <QBuffer>
#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QMimeDatabase>

namespace media {
namespace {

constexpr int16_t NoPreview = 706, UnknownPicture = 707, DamagedPicture = 708, DamagedFilm = 709;
constexpr int PicturePrompt = 4210, PictureTypes = 4211, FilmPrompt = 4212, FilmTypes = 4213,
              ReferenceText = 4214;
constexpr int ReferenceBox = 1053;
constexpr auto PicturePatterns =
    "*.png *.jpg *.jpeg *.gif *.bmp *.tif *.tiff *.webp *.svg *.eps *.wmf *.emf *.pct *.pict";
constexpr auto FilmPatterns =
    "*.mp4 *.mov *.m4v *.avi *.mkv *.webm *.mpg *.mpeg *.ogv *.wav *.mp3 *.m4a *.ogg *.flac";

Text nameOf(const std::string &path) {
    return toText(QFileInfo(QString::fromStdString(path)).fileName());
}

// Whoever cannot read a file knows its kind by the ending only.
Failure unreadable(const std::string &path) {
    const Text name = nameOf(path);
    return QDir::match(PicturePatterns, toQString(name)) ? Failure(DamagedPicture, {}, name) : UnknownPicture;
}

Answer<Contents> picture(const std::string &path, bool asReference) {
    QFile file(QString::fromStdString(path));
    if (!file.open(QIODevice::ReadOnly)) return Failure(Fail::CannotOpenFile, {}, nameOf(path));
    const Bytes bytes = file.readAll().toStdString();
    if (file.error() != QFile::NoError) return Failure(DamagedPicture, {}, nameOf(path));
    if (!asReference) {
        const Contents contents = Contents::picture(bytes);
        if (contents.naturalSize().width > 0) return contents;
        return contents.part("EPS ") ? Failure(NoPreview, {}, nameOf(path)) : unreadable(path);
    }
    QSize size = PictureSize(bytes);
    if (size.isEmpty()) size = PostScriptBounds(bytes).size();
    if (size.isEmpty()) return unreadable(path);
    ByteWriter record; // its frame and kind
    record.u16(0)
        .u16(0)
        .u16(unsigned(std::min(size.height(), 32767)))
        .u16(unsigned(std::min(size.width(), 32767)));
    return Contents::reference({"PTFR", record.u8(1).zeros(7).bytes()}, path);
}

// Sounds of other kinds than WAVE stay in their files, as films do.
Answer<Contents> soundOrFilm(const std::string &path, bool isSound, bool asReference = false) {
    QFile file(QString::fromStdString(path));
    if (!file.open(QIODevice::ReadOnly)) return Failure(Fail::CannotOpenFile, {}, nameOf(path));
    Bytes sound;
    if (isSound && !asReference && file.peek(4) == "RIFF" &&
        WaveToSnd(file.readAll().toStdString(), sound) == 0)
        return Contents({{"snd ", sound}});
    Item parts = Contents::reference({"PATH", Bytes(4, '\0')}, path).parts();
    if (isSound) return Contents(std::move(parts));
    std::optional<QImage> first = FilmPoster(path);
    if (!first) return Failure(DamagedFilm);
    constexpr int Most = 1280; // dots: the solution keeps this picture, the film stays in its file
    if (first->width() > Most || first->height() > Most)
        first = first->scaled(Most, Most, Qt::KeepAspectRatio, Qt::SmoothTransformation);
    QBuffer poster;
    if (!first->isNull() && first->save(&poster, "PNG"))
        parts.push_back({"PICT", poster.data().toStdString()});
    return Contents(std::move(parts));
}

enum Kind { Other, Picture, Sound, Film };
Kind kindOf(const std::string &path) {
    const QFileInfo info(QString::fromStdString(path));
    if (!info.isFile()) return Other;
    const QString type = QMimeDatabase().mimeTypeForFile(info).name(), suffix = info.suffix().toLower();
    const QStringList drawings{"eps", "wmf", "emf", "pct", "pict"};
    return type.startsWith("image/") || drawings.contains(suffix) ? Picture
           : type.startsWith("audio/")                            ? Sound
           : type.startsWith("video/")                            ? Film
                                                                  : Other;
}

// ---- Commands

bool canInsert(const CommandCall &call) {
    if (!ActiveEdit::isContainer() || !ActiveEdit::isWritable()) return false;
    const QWidget *note = ActiveEdit::host()->window().widget()->focusProxy(); // that is being written
    return call.step != 0 || !note;
}

std::optional<FileRequest> askFile(int prompt, int types, const QString &patterns, bool mayRefer) {
    FileRequest request;
    request.prompt = toQString(GetString(prompt));
    request.followsLast = true;
    request.types = {{toQString(GetString(types)), patterns}, {"*", "*"}};
    if (mayRefer) request.extras = {{ReferenceBox, toQString(GetString(ReferenceText)), {}, 0}};
    return questions().file(request) ? std::optional(request) : std::nullopt;
}

Failure store(const Answer<Contents> &contents) {
    if (contents.failed()) return contents.failure();
    if (!contents) return UnknownPicture;
    return {ActiveEdit::setContents(*contents), {}, {}};
}

Failure insertPicture(CommandCall &call) {
    const Answer<Contents> contents =
        call.file.empty() ? askPicture() : picture(call.file, call.options & Step::AsReference);
    if (!contents && !contents.failed()) return Fail::Stopped;
    if (!canInsert(call)) return Fail::FieldNotWritable; // a script may have run meanwhile
    return store(contents);
}

Failure insertFilm(CommandCall &call) {
    std::string path = call.file;
    if (path.empty()) {
        const std::optional<FileRequest> chosen = askFile(FilmPrompt, FilmTypes, FilmPatterns, false);
        if (!chosen) return Fail::Stopped;
        path = chosen->path.toStdString();
    }
    const Answer<Contents> contents = soundOrFilm(path, kindOf(path) == Sound);
    return canInsert(call) ? store(contents) : Failure(Fail::FieldNotWritable);
}

std::optional<int16_t> takeFile(const std::string &path, bool asLink) {
    const Answer<Contents> contents = contentsOfFile(path, asLink);
    if (contents.failed()) return contents.failure().code;
    if (!contents) return {};
    return ActiveEdit::setContents(*contents);
}

int16_t pasteReference(bool) {
    const std::string path = GetScrap().get("OFN ").value_or("");
    const Answer<Contents> contents =
        kindOf(path) == Picture ? contentsOfFile(path, true) : Answer<Contents>();
    return contents            ? ActiveEdit::setContents(*contents)
           : contents.failed() ? contents.failure().code
                               : UnknownPicture;
}

} // namespace

Answer<Contents> askPicture() {
    // A telephone's are shown too: who chooses one hears what to do.
    const QString patterns = QString(PicturePatterns) + " *.heic *.heif";
    const std::optional<FileRequest> chosen = askFile(PicturePrompt, PictureTypes, patterns, true);
    return chosen ? picture(chosen->path.toStdString(), chosen->extras[0].value) : Answer<Contents>();
}

Answer<Contents> contentsOfFile(const std::string &path, bool asReference) {
    switch (kindOf(path)) {
    case Picture: {
        const Answer<Contents> contents = picture(path, asReference);
        // Of a form that nobody here knows: an object, then.
        const int code = contents.failure().code;
        return code == DamagedPicture || code == UnknownPicture ? Answer<Contents>() : contents;
    }
    case Sound:
        return soundOrFilm(path, true, asReference);
    case Film:
        return soundOrFilm(path, false);
    default:
        return {};
    }
}

void install() {
    constexpr uint32_t Needed = Needs::Window | Needs::Browse | Needs::Field | Needs::Writable;
    static const CommandRow rows[] = {
        {Do::InsertPicture, Needed, Leave::Stay, canInsert, insertPicture, nullptr},
        {Do::InsertFilm, Needed, Leave::Stay, canInsert, insertFilm, nullptr},
    };
    addCommands(rows);
    static const bool once = [] {
        addContainerTools({.open = open,
                           .store = {},
                           .closed = stop,
                           .drawn = follow,
                           .name = nameOfOpening,
                           .file = takeFile});
        onAdjust(follow); // a script's film gets its controls when the script has ended
        return true;
    }();
    (void)once;
}

void addForms() {
    static const PasteForm forms[] = {
        {"snd ", 21},
        {"application/x-varelo-50415448", 23, false, false, false, // "PATH", with its picture and its file
         [](bool) { return ActiveEdit::paste(true); }},
        {"text/uri-list", 15, false, false, false, pasteReference},
    };
    addPasteForms(forms);
}

void uninstall() {
    stop();
}

} // namespace media
