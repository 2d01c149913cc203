// Unpacks what the Amiga's PowerPacker has packed.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "base/error.h"

namespace zerovura::powerpacker {

bool IsPacked(std::span<const uint8_t> data);
base::Result<std::vector<uint8_t>> Unpack(std::span<const uint8_t> data);

}  // namespace zerovura::powerpacker
