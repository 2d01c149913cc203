// WavPack files: integers without loss are read, those of 8, 16 and 24 bits written.
#pragma once

namespace zoruduzo::wavpack {

void init();  // registers the format

}  // namespace zoruduzo::wavpack
