// AIFF and AIFF-C files: integers, floats, A-law and mu-law are read, integers and floats
// written.
#pragma once

namespace zoruduzo::aiff {

void init();  // registers the format

}  // namespace zoruduzo::aiff
