// Windows Media Audio, read from ASF files.
#pragma once

namespace zoruduzo::wma {

void init();  // registers the format

}  // namespace zoruduzo::wma
