// The sound of Matroska and WebM files, which are read.
#pragma once

namespace zoruduzo::matroska {

void init();  // registers the format

}  // namespace zoruduzo::matroska
