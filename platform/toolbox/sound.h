// Sounds as they are stored: the part "snd " of a container holds the bytes of a WAVE file.
#pragma once

#include "platform/toolbox/bytes.h"

class QWidget;

namespace toolbox {

// Results of the calls below
constexpr int16_t NoSoundHardware = -201, NoSound = -204; // NoSound: these bytes hold none that can be played

bool CanPlaySound();
bool CanRecordSound();

int16_t SndPlay(const Bytes &sound); // returns at once; a second call ends the first sound
bool SndPlays(const Bytes &sound);   // this one, now
void SndStop();

// Asks the user to record a sound. 0 and the sound, -201 without a microphone, -128 when the user cancelled.
int16_t SndRecord(QWidget *owner, Bytes &sound);

int16_t WaveToSnd(const Bytes &wave, Bytes &sound);
int16_t SndToWave(const Bytes &sound, Bytes &wave);

} // namespace toolbox
