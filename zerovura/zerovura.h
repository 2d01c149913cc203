// The music library: each format and each synthesizer has a folder.
//
// A song opens like any sound file: Lookup("mod")->Decode(file), see zoruduzo.h. Who wants
// another song of the file, its title, or the files beside it, goes by music/music.h.
#pragma once

namespace zerovura {

// Registers every music format, here and with the audio library, whose own formats come
// first. Call it once, after zoruduzo::init().
void init();

}  // namespace zerovura
