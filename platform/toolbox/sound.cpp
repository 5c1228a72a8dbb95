#include "platform/toolbox/sound.h"

#include <QAudioDevice>
#include <QAudioSink>
#include <QAudioSource>
#include <QBuffer>
#include <QComboBox>
#include <QCoreApplication>
#include <QDialog>
#include <QDialogButtonBox>
#include <QLabel>
#include <QMediaDevices>
#include <QPointer>
#include <QPushButton>
#include <QTimer>
#include <QVBoxLayout>
#include <QtEndian>
#include <memory>
#include <optional>

namespace toolbox {

namespace {

constexpr int16_t UserCancelled = -128;

struct Samples {
    QAudioFormat format;
    QByteArray data;
};

template <class Number> Number number(const char *at) {
    return qFromLittleEndian<Number>(at);
}

// A WAVE file is a row of chunks: four characters, a length, the contents.
std::optional<Samples> readWave(const Bytes &wave) {
    if (wave.size() < 12 || wave.compare(0, 4, "RIFF") != 0 || wave.compare(8, 4, "WAVE") != 0) return {};
    Samples samples;
    for (size_t at = 12; at + 8 <= wave.size();) {
        const char *chunk = wave.data() + at;
        const size_t length = std::min<size_t>(number<quint32>(chunk + 4), wave.size() - at - 8);
        const std::string_view name(chunk, 4);
        if (name == "fmt " && length >= 16) {
            if (number<quint16>(chunk + 8) != 1) return {}; // only plain samples
            const int bits = number<quint16>(chunk + 22);
            samples.format.setChannelCount(number<quint16>(chunk + 10));
            samples.format.setSampleRate(int(number<quint32>(chunk + 12)));
            samples.format.setSampleFormat(bits == 8    ? QAudioFormat::UInt8
                                           : bits == 16 ? QAudioFormat::Int16
                                           : bits == 32 ? QAudioFormat::Int32
                                                        : QAudioFormat::Unknown);
        }
        if (name == "data") samples.data = QByteArray(chunk + 8, qsizetype(length));
        at += 8 + length + length % 2;
    }
    if (!samples.format.isValid() || samples.data.isEmpty()) return {};
    return samples;
}

Bytes writeWave(const Samples &samples) {
    Bytes wave;
    const auto add = [&wave](quint32 value, int size) {
        for (int i = 0; i < size; ++i)
            wave += char(value >> 8 * i);
    };
    const QAudioFormat &format = samples.format;
    const auto length = quint32(samples.data.size());
    wave += "RIFF";
    add(36 + length, 4);
    wave += "WAVEfmt ";
    add(16, 4);
    add(1, 2);
    add(quint32(format.channelCount()), 2);
    add(quint32(format.sampleRate()), 4);
    add(quint32(format.sampleRate() * format.bytesPerFrame()), 4);
    add(quint32(format.bytesPerFrame()), 2);
    add(quint32(format.bytesPerSample() * 8), 2);
    wave += "data";
    add(length, 4);
    return wave + samples.data.toStdString();
}

// Ends with the application, which the sound system must not outlive.
struct Player : QObject {
    Player() : QObject(QCoreApplication::instance()) {}
    QBuffer buffer;
    std::unique_ptr<QAudioSink> sink;
};
QPointer<Player> player;

// Records from the button's first press to its second, at most an hour.
class Recorder : public QDialog {
public:
    explicit Recorder(QWidget *owner) : QDialog(owner) {
        setObjectName("SndRecord");
        setWindowTitle("Registra suono");
        samples.format.setChannelCount(1);
        samples.format.setSampleRate(22050);
        samples.format.setSampleFormat(QAudioFormat::Int16);

        auto *box = new QVBoxLayout(this);
        addMicrophones(*box);
        time = new QLabel("0:00");
        time->setAlignment(Qt::AlignCenter);
        record = new QPushButton("&Registra");
        buttons = new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel);
        buttons->button(QDialogButtonBox::Cancel)->setText("Annulla");
        buttons->button(QDialogButtonBox::Ok)->setEnabled(false);
        box->addWidget(time);
        box->addWidget(record);
        box->addWidget(buttons);
        record->setFocus();
        connect(record, &QPushButton::clicked, this, &Recorder::toggle);
        connect(buttons, &QDialogButtonBox::accepted, this, &QDialog::accept);
        connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);
        connect(&clock, &QTimer::timeout, this, &Recorder::showTime);
    }

    Bytes sound() {
        source->stop();
        return writeWave({samples.format, buffer.data()});
    }

private:
    Samples samples;
    QBuffer buffer; // outlives the source, which may still be recording
    std::unique_ptr<QAudioSource> source;
    QTimer clock;
    QLabel *time;
    QPushButton *record;
    QDialogButtonBox *buttons;
    QComboBox *microphones;

    // Qt does not know which one the person uses: where there are several, they choose.
    void addMicrophones(QLayout &box) {
        static QByteArray last;
        microphones = new QComboBox;
        microphones->setObjectName("microphone");
        for (const QAudioDevice &device : QMediaDevices::audioInputs()) {
            microphones->addItem(device.description(), QVariant::fromValue(device));
            if (device.id() == last) microphones->setCurrentIndex(microphones->count() - 1);
        }
        box.addWidget(microphones);
        microphones->setVisible(microphones->count() > 1);
        const auto use = [this] {
            const auto device = microphones->currentData().value<QAudioDevice>();
            last = device.id();
            source = std::make_unique<QAudioSource>(device, samples.format);
        };
        use();
        connect(microphones, &QComboBox::currentIndexChanged, this, use);
    }

    void toggle() {
        const bool start = !clock.isActive();
        record->setText(start ? "&Ferma" : "&Registra");
        microphones->setEnabled(!start);
        if (!start) source->stop();
        buttons->button(QDialogButtonBox::Ok)->setEnabled(!start && buffer.size() > 0);
        if (!start) {
            buttons->button(QDialogButtonBox::Ok)->setFocus(); // Return would record over it
            return clock.stop();
        }
        buffer.close();
        buffer.setData({});
        buffer.open(QIODevice::WriteOnly);
        source->start(&buffer);
        clock.start(200);
    }

    void showTime() {
        const auto seconds = int(samples.format.durationForBytes(int(buffer.size())) / 1000000);
        time->setText(QString("%1:%2").arg(seconds / 60).arg(seconds % 60, 2, 10, QChar('0')));
        if (seconds >= 3600) toggle();
    }
};

} // namespace

bool CanPlaySound() {
    return !QMediaDevices::defaultAudioOutput().isNull();
}
bool CanRecordSound() {
    return !QMediaDevices::defaultAudioInput().isNull();
}

int16_t SndPlay(const Bytes &sound) {
    const std::optional<Samples> samples = readWave(sound);
    if (!samples) return NoSound;
    if (!CanPlaySound()) return NoSoundHardware;
    SndStop();
    player = new Player;
    player->buffer.setData(samples->data);
    player->buffer.open(QIODevice::ReadOnly);
    player->sink = std::make_unique<QAudioSink>(samples->format);
    player->sink->start(&player->buffer);
    return player->sink->error() == QAudio::NoError ? 0 : NoSoundHardware;
}

bool SndPlays(const Bytes &sound) {
    const std::optional<Samples> samples = player ? readWave(sound) : std::nullopt;
    return samples && player->sink->state() == QAudio::ActiveState && player->buffer.data() == samples->data;
}

void SndStop() {
    delete player;
}

int16_t SndRecord(QWidget *owner, Bytes &sound) {
    if (!CanRecordSound()) return NoSoundHardware;
    Recorder recorder(owner);
    if (recorder.exec() != QDialog::Accepted) return UserCancelled;
    sound = recorder.sound();
    return 0;
}

int16_t WaveToSnd(const Bytes &wave, Bytes &sound) {
    if (!readWave(wave)) return NoSound;
    sound = wave;
    return 0;
}

int16_t SndToWave(const Bytes &sound, Bytes &wave) {
    return WaveToSnd(sound, wave);
}

} // namespace toolbox
