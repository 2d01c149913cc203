// The memory of a program that has just been loaded.
//
//   0x00001000  text   read-only: the file's header and the program
//   next page   data   grows by brk
//   0x3F800000  stack  8 MiB; at its top the arguments and the Tos block
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "pkg/arm/mem.h"

namespace guest {

enum Segment { Text, Data, Stack };  // places in a Mem's Segs()

inline constexpr uint32_t Textbase = 0x1000;
inline constexpr uint32_t Headersize = 32;
inline constexpr uint32_t Pagesize = 0x1000;
inline constexpr uint32_t Stackbase = 0x3F800000;
inline constexpr uint32_t Stacksize = 0x800000;
inline constexpr uint32_t Stacktop = Stackbase + Stacksize;
inline constexpr uint32_t Tos = Stacktop - 56;  // what the system tells the program
inline constexpr uint32_t Tospid = Tos + 48;

struct Image {
  std::shared_ptr<arm::Mem> mem;
  uint32_t entry;
  uint32_t sp;
};
// Builds the memory of a program from its file. argv is not empty.
base::Result<Image> loadimage(std::span<const uint8_t> file, const std::vector<std::string>& argv,
                              uint32_t pid);

}  // namespace guest
