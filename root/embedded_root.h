// The archive with the root file tree that is built into the program.
#pragma once

#include <cstdint>
#include <span>

// A zip file; empty in a build without the ARM cross compiler.
std::span<const uint8_t> embeddedroot();
