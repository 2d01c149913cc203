// The music library: each format and each synthesizer has a folder.
#pragma once

namespace zerovura {

// Registers every music format, here and with the audio library, whose own formats come
// first. Call it once, after zoruduzo::init().
void init();

}  // namespace zerovura
