// FLAC files, read and written: integers of 4 to 32 bits, 1 to 8 channels, without loss.
#pragma once

namespace zoruduzo::flac {

void init();  // registers the format

}  // namespace zoruduzo::flac
