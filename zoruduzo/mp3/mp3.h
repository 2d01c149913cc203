// MPEG audio files: Layers I, II and III are read, Layer III is written.
#pragma once

namespace zoruduzo::mp3 {

void init();  // registers the format

}  // namespace zoruduzo::mp3
