#include "runtime/media/play.h"

#include "platform/toolbox/film.h"
#include "platform/toolbox/sound.h"
#include "runtime/windows/menucommands.h"

#include <QFile>
#include <QPointer>
#include <QTemporaryFile>
#include <QThread>
#include <QTimer>
#include <memory>

namespace media {
namespace {

constexpr int16_t NoMicrophone = 4212, NoSpeaker = 4213, DamagedSound = 4214, Cancelled = -128;
constexpr int ToolTexts = 71, RecordItem = 1, SoundItem = 2, FilmItem = 3;

QPointer<FilmPlayer> player;
std::unique_ptr<QTemporaryFile> kept; // a film that lies in the solution itself, while it plays
Bytes played;                         // the value that it is

void record() {
    if (!ActiveEdit::isWritable()) return;
    if (dialogs::isScriptRunning() && !CanRecordSound()) return; // the script only went there
    if (!CanRecordSound()) return questions().report(NoMicrophone);
    Bytes sound;
    const int16_t code = SndRecord(ActiveEdit::host()->window().widget(), sound);
    if (code == Cancelled) return;
    const int16_t failed = code ? NoMicrophone : ActiveEdit::setContents(Contents({{"snd ", sound}}));
    if (failed) questions().report({failed, {}, {}});
}

void playSound(const Bytes &sound) {
    if (!dialogs::isScriptRunning() && SndPlays(sound)) return SndStop(); // it may last an hour
    switch (SndPlay(sound)) {
    case 0:
        return;
    case NoSoundHardware:
        return questions().report(NoSpeaker);
    default:
        questions().report(DamagedSound);
    }
}

const Document *homeInEdit() {
    const Answer<FieldRef> field = resolveField(*ActiveEdit::record()->document(), ActiveEdit::field());
    return field ? field->document : nullptr;
}

Bytes valueInEdit() {
    return getValue(*ActiveEdit::record(), ActiveEdit::field()).valueOr({}).text.text;
}

// The user may choose another one, once.
void tellMissing(const Contents &contents, Command insert) {
    questions().report({Fail::NoFile, {}, contents.fileName()});
    if (ActiveEdit::isWritable() && !dialogs::doesScriptHearErrors()) choose(insert);
}

std::string fileOfFilm(const Contents &contents) {
    const Bytes *inside = contents.part("moov");
    if (!inside) return contents.file(homeInEdit());
    kept = std::make_unique<QTemporaryFile>();
    if (!kept->open() || kept->write(inside->data(), qint64(inside->size())) != qint64(inside->size()))
        return {};
    kept->flush();
    return kept->fileName().toStdString();
}

void playFilm(const Contents &contents) {
    const std::string path = player ? std::string() : fileOfFilm(contents);
    if (!player && path.empty()) return tellMissing(contents, Do::InsertFilm);
    const dialogs::Up up; // a script shows what it has come to, and leaves the Escape to the film
    if (!player) {
        played = valueInEdit();
        player = new FilmPlayer(ActiveEdit::host()->window().widget(), path);
        follow();
        player->show();
        ActiveEdit::host()->window().updateNow();
    }
    player->toggle();
    // It goes on when the film has ended, or somebody wants no more of it.
    while (dialogs::isScriptRunning() && player && player->plays()) {
        if (UserAbortRequested() && dialogs::mayStopScript()) return;
        QThread::msleep(10);
    }
}

} // namespace

bool open(const Contents &contents) {
    if (contents.isEmpty()) {
        record();
        return true;
    }
    switch (contents.form()) {
    case ContentForm::Film:
        playFilm(contents);
        return true;
    case ContentForm::Sound:
        playSound(*contents.part("snd "));
        return true;
    case ContentForm::File:
        if (contents.file(homeInEdit()).empty()) tellMissing(contents, Do::InsertPicture);
        return true;
    default:
        return false;
    }
}

Text nameOfOpening(const Contents &contents) {
    if (contents.isEmpty()) return ActiveEdit::isWritable() ? GetIndString(ToolTexts, RecordItem) : Text();
    const ContentForm form = contents.form();
    return form == ContentForm::Film    ? GetIndString(ToolTexts, FilmItem)
           : form == ContentForm::Sound ? GetIndString(ToolTexts, SoundItem)
                                        : Text();
}

// A widget cannot be moved while what is below it is drawn.
void follow() {
    if (!player) return;
    QTimer::singleShot(0, player, [] {
        if (!player || !ActiveEdit::isContainer()) return;
        if (valueInEdit() != played) return stop(); // something else has taken its place
        player->showControls(!dialogs::isScriptRunning());
        FieldHost &host = *ActiveEdit::host();
        player->place(toQRect(host.placeOf(ActiveEdit::place())), toQRect(host.area()));
    });
}

void stop() {
    if (player) {
        player->end(); // it is deleted when the script has ended
        player->deleteLater();
    }
    player = nullptr;
    kept = nullptr;
}

} // namespace media
