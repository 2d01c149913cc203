// Creative Voice files, for reading: integers, A-law and mu-law.
#pragma once

namespace zoruduzo::voc {

void init();  // registers the format

}  // namespace zoruduzo::voc
