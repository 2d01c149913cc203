// Samples as Impulse Tracker 2.14 and later store them.
#pragma once

#include "base/bytes.h"
#include "zerovura/it/it.h"

namespace zerovura::it {

// One side of a sample, from its first block on. It is shorter than the sample where the
// file ends early. Values of 8 bits are not yet widened.
std::vector<int16_t> decompress(base::ByteReader& file, const Sample& sample);

}  // namespace zerovura::it
