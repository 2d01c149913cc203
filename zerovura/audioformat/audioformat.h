// Offers the music library's formats to everybody who opens sound files.
#pragma once

namespace zerovura::audioformat {

// Registers every music format known by now with the audio library. A file then opens as the
// sound of its default song, as long as the song is. Only its own bytes are there: of songs
// with files beside them, the instruments in those are silent.
void init();

}  // namespace zerovura::audioformat
