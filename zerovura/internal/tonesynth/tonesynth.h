// A synthesizer that needs no sounds from anywhere: tones of four harmonics, and drums of
// noise. So every MIDI file can be heard.
#pragma once

#include "zerovura/music/music.h"

namespace zerovura::tonesynth {

std::unique_ptr<music::Synth> New(int64_t rate);

}  // namespace zerovura::tonesynth
