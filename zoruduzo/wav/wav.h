// WAVE files, and RF64 and BW64, which are the same beyond 4 GiB: integers, floats,
// A-law and mu-law are read, integers and floats written.
#pragma once

namespace zoruduzo::wav {

void init();  // registers the format

}  // namespace zoruduzo::wav
