// AAC in `.aac`, MP4 and QuickTime files, which are read.
#pragma once

namespace zoruduzo::aac {

// Registers the formats: ADTS files, and "m4a", which reads ALAC too.
void init();

}  // namespace zoruduzo::aac
