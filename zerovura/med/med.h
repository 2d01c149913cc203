// MED and OctaMED modules, from the first version on.
#pragma once

namespace zerovura::med {

void init();  // registers the format

}  // namespace zerovura::med
