// AAC in `.aac`, MP4 and QuickTime files, which are read.
#pragma once

namespace zoruduzo::aac {

// Registers the formats. "m4a" takes the place of the ALAC reader's, and reads its files too.
void init();

}  // namespace zoruduzo::aac
