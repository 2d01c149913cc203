// Core Audio Format files: integers, floats, A-law and mu-law are read, integers and floats
// written.
#pragma once

namespace zoruduzo::caf {

void init();  // registers the format

}  // namespace zoruduzo::caf
