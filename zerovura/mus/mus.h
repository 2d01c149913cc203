// MUS scores: a short form of MIDI, at 140 ticks a second.
#pragma once

#include "zerovura/midi/smf.h"

namespace zerovura::mus {

// The same music as a MIDI file.
music::Result<midi::File> Convert(std::span<const uint8_t> data);

void init();  // registers the format

}  // namespace zerovura::mus
