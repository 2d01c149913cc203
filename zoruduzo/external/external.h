// Formats that only programs of the host can read: ffmpeg, or sox.
#pragma once

#include <memory>
#include <string_view>

#include "zoruduzo/format/format.h"

namespace zoruduzo::external {

// Registers those whose names are still free. So it comes after all others.
void init();

// Whether the host has ffmpeg, which reads nearly every file.
bool Available();

// A whole file as a program of the host plays it. It reads the source again from its beginning.
format::Result<std::unique_ptr<format::Stream>> Decode(std::shared_ptr<format::ByteSource> source);

// What kind of file begins so, for people; empty when it is not known.
std::string_view Name(std::string_view head);

// Without any program for a kind of file.
base::Err ErrNoTool(std::string_view format);

}  // namespace zoruduzo::external
