// Formats that only programs of the host can read: ffmpeg, or sox.
#pragma once

#include <string_view>

#include "base/error.h"

namespace zoruduzo::external {

// Registers those whose names are still free. So it comes after all others.
void init();

// What kind of file begins so, for people; empty when it is not known.
std::string_view Name(std::string_view head);

// Without any program for a kind of file.
base::Err ErrNoTool(std::string_view format);

}  // namespace zoruduzo::external
