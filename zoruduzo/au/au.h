// Sun AU files: integers, floats, A-law and mu-law are read, integers and floats written.
#pragma once

namespace zoruduzo::au {

void init();  // registers the format

}  // namespace zoruduzo::au
