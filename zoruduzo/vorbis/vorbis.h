// Ogg Vorbis files, read and written. Other Ogg files come here too, and go on to the format
// of their codec.
#pragma once

namespace zoruduzo::vorbis {

void init();  // registers the format

}  // namespace zoruduzo::vorbis
