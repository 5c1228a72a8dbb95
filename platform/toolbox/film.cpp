#include "platform/toolbox/film.h"

#include <QAudioOutput>
#include <QEventLoop>
#include <QHBoxLayout>
#include <QMediaPlayer>
#include <QPainter>
#include <QSlider>
#include <QStyle>
#include <QTimer>
#include <QToolButton>
#include <QUrl>
#include <QVideoFrame>
#include <QVideoSink>

namespace toolbox {
namespace {

constexpr int LongestWait = 5000; // milliseconds
constexpr int BarHeight = 24, LeastWidth = 160;
float volume = 0.7f;

} // namespace

std::optional<QImage> FilmPoster(const std::string &path) {
    QMediaPlayer player;
    QVideoSink sink;
    player.setVideoSink(&sink);
    QEventLoop loop;
    QImage first;
    bool failed = false, isSound = false; // which nobody hears: that is no failure
    const auto end = [&] { loop.quit(); };
    QObject::connect(&sink, &QVideoSink::videoFrameChanged, &loop, [&](const QVideoFrame &frame) {
        if (first.isNull()) first = frame.toImage();
        if (!first.isNull()) loop.quit();
    });
    QObject::connect(&player, &QMediaPlayer::errorOccurred, &loop, [&] {
        failed = !isSound;
        loop.quit();
    });
    QObject::connect(
        &player, &QMediaPlayer::mediaStatusChanged, &loop, [&](QMediaPlayer::MediaStatus status) {
            if (status == QMediaPlayer::LoadedMedia) isSound = player.hasAudio() && !player.hasVideo();
            if (status == QMediaPlayer::InvalidMedia) failed = !isSound;
            if (isSound || status == QMediaPlayer::InvalidMedia || status == QMediaPlayer::EndOfMedia)
                loop.quit();
        });
    QTimer::singleShot(LongestWait, &loop, end);
    player.setSource(QUrl::fromLocalFile(QString::fromStdString(path)));
    player.play();
    if (!failed && !isSound && first.isNull()) loop.exec(QEventLoop::ExcludeUserInputEvents);
    player.stop();
    return failed && first.isNull() ? std::nullopt : std::optional(first);
}

struct FilmPlayer::State {
    QMediaPlayer player;
    QAudioOutput sound;
    QVideoSink sink;
    QImage frame;
    QWidget *bar = nullptr;
    QToolButton *button = nullptr;
    QSlider *position = nullptr, *volume = nullptr;
};

FilmPlayer::FilmPlayer(QWidget *parent, const std::string &path)
    : QWidget(parent), d(std::make_unique<State>()) {
    setObjectName("film");
    d->bar = new QWidget(this);
    d->bar->setAutoFillBackground(true);
    auto *row = new QHBoxLayout(d->bar);
    row->setContentsMargins(2, 0, 2, 0);
    d->button = new QToolButton;
    d->position = new QSlider(Qt::Horizontal);
    d->volume = new QSlider(Qt::Horizontal);
    d->volume->setRange(0, 100);
    d->volume->setFixedWidth(50);
    d->volume->setToolTip("Volume");
    d->volume->setValue(int(volume * 100));
    row->addWidget(d->button);
    row->addWidget(d->position, 1);
    row->addWidget(d->volume);
    for (QWidget *control : std::initializer_list<QWidget *>{d->button, d->position, d->volume})
        control->setFocusPolicy(Qt::NoFocus);

    d->sound.setVolume(volume);
    d->player.setAudioOutput(&d->sound);
    d->player.setVideoSink(&d->sink);
    const auto showState = [this] {
        const bool plays = d->player.playbackState() == QMediaPlayer::PlayingState;
        d->button->setIcon(style()->standardIcon(plays ? QStyle::SP_MediaPause : QStyle::SP_MediaPlay));
        d->button->setToolTip(plays ? "Ferma" : "Riproduci");
    };
    showState();
    connect(&d->sink, &QVideoSink::videoFrameChanged, this, [this](const QVideoFrame &frame) {
        if (QImage image = frame.toImage(); !image.isNull()) d->frame = std::move(image);
        update();
    });
    connect(&d->player, &QMediaPlayer::playbackStateChanged, this, showState);
    connect(&d->player, &QMediaPlayer::durationChanged, this,
            [this](qint64 length) { d->position->setMaximum(int(length)); });
    connect(&d->player, &QMediaPlayer::positionChanged, this, [this](qint64 at) {
        if (!d->position->isSliderDown()) d->position->setValue(int(at));
    });
    connect(d->position, &QSlider::sliderMoved, this, [this](int at) { d->player.setPosition(at); });
    connect(d->volume, &QSlider::valueChanged, this, [this](int percent) {
        volume = float(percent) / 100;
        d->sound.setVolume(volume);
    });
    connect(d->button, &QToolButton::clicked, this,
            [this] { plays() ? d->player.pause() : d->player.play(); });
    d->player.setSource(QUrl::fromLocalFile(QString::fromStdString(path)));
}

FilmPlayer::~FilmPlayer() {
    d->player.disconnect(this); // what it tells while it ends comes too late
    d->sink.disconnect(this);
    d->player.stop();
}

void FilmPlayer::place(const QRect &field, const QRect &area) {
    const int below = barHeight();
    setGeometry(QRect(field.topLeft(), QSize(below ? std::max(field.width(), LeastWidth) : field.width(),
                                             field.height() + below)));
    d->bar->setGeometry(0, height() - below, width(), below);
    const bool hasEnd = field.bottom() <= area.bottom(); // then the controls can be reached
    const QRect seen = area.adjusted(0, 0, 0, hasEnd ? below : 0) & geometry();
    setMask(seen.translated(-pos()));
    setVisible(!seen.isEmpty());
}

void FilmPlayer::showControls(bool shown) {
    d->bar->setVisible(shown);
}

int FilmPlayer::barHeight() const {
    return d->bar->isVisibleTo(this) ? BarHeight : 0;
}

bool FilmPlayer::plays() const {
    // Newer Qt reads the film first, and then begins by itself.
    return d->player.error() == QMediaPlayer::NoError && // which play() forgets
           d->player.mediaStatus() != QMediaPlayer::InvalidMedia &&
           (d->player.playbackState() == QMediaPlayer::PlayingState ||
            d->player.mediaStatus() == QMediaPlayer::LoadingMedia);
}

void FilmPlayer::toggle() {
    if (d->player.playbackState() == QMediaPlayer::PlayingState) return d->player.pause();
    d->player.setPosition(0);
    d->player.play();
}

void FilmPlayer::end() {
    hide();
    d->player.stop();
}

void FilmPlayer::paintEvent(QPaintEvent *) {
    QPainter painter(this);
    const QRect all(0, 0, width(), height() - barHeight());
    painter.fillRect(all, Qt::black);
    if (d->frame.isNull()) return;
    QRect to(QPoint(), d->frame.size().scaled(all.size(), Qt::KeepAspectRatio));
    to.moveCenter(all.center());
    painter.setRenderHint(QPainter::SmoothPixmapTransform);
    painter.drawImage(to, d->frame);
}

} // namespace toolbox
