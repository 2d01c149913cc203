// The memory of a guest process: a few segments in a 32-bit address space.
//
// A Mem only refers to its segments, so address spaces can share them. Every
// look-up may move its caches: tasks that use one Mem, or share a segment, take
// turns, which is the owner's business. All numbers are little-endian.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "base/bytes.h"
#include "base/error.h"
#include "pkg/arm/buffer.h"

namespace arm {

// A guest access that no segment allows. Thrown out of the instruction.
struct Fault {
  uint32_t Addr;
  bool Write;
  std::string text() const;  // "fault read addr=0x1234"
};

// One contiguous piece of guest memory. Its data may be resized, and may move,
// while no CPU runs on it or from a supervisor call.
struct Seg {
  std::string Name;
  uint32_t Base = 0;  // the guest address of the first byte
  Buffer Data;
  bool ReadOnly = false;  // for good: stores fault, and code is decoded once and kept

  uint32_t End() const { return Base + uint32_t(Data.size()); }
  // Whether the n bytes at addr lie inside.
  bool holds(uint32_t addr, uint32_t n) const {
    return uint64_t(uint32_t(addr - Base)) + n <= Data.size();
  }
  uint8_t* at(uint32_t addr) { return Data.data() + uint32_t(addr - Base); }
};

class Mem {
 public:
  // Appends a segment, which then stays. Where segments overlap the earlier wins.
  void Add(std::shared_ptr<arm::Seg> s) { segs_.push_back(std::move(s)); }
  const std::vector<std::shared_ptr<arm::Seg>>& Segs() const { return segs_; }

  // The segment that holds addr, or null.
  arm::Seg* Seg(uint32_t addr);

  // These throw Fault. An access lies within one segment, at any alignment.
  uint32_t Fetch(uint32_t addr);
  uint32_t Read8(uint32_t addr) { return read<uint8_t>(addr); }
  uint32_t Read16(uint32_t addr) { return read<uint16_t>(addr); }
  uint32_t Read32(uint32_t addr) { return read<uint32_t>(addr); }
  void Write8(uint32_t addr, uint32_t v) { write<uint8_t>(addr, v); }
  void Write16(uint32_t addr, uint32_t v) { write<uint16_t>(addr, v); }
  void Write32(uint32_t addr, uint32_t v) { write<uint32_t>(addr, v); }

  // These never throw. The view is the segment's own bytes: it ends when the
  // segment is resized. No bytes at all are fine at any address.
  base::Result<std::span<uint8_t>> Bytes(uint32_t addr, uint32_t n, bool write);
  // The text at addr, which ends with a NUL in the segment it starts in.
  base::Result<std::string> String(uint32_t addr);

  // The segments of the last data access and of the last fetch, or null.
  arm::Seg* last() const { return last_; }
  arm::Seg* text() const { return text_; }

 private:
  template <class T>
  uint32_t read(uint32_t addr) {
    if (last_ && last_->holds(addr, sizeof(T))) return base::le<T>(last_->at(addr));
    return base::le<T>(slice(addr, sizeof(T), false));
  }
  template <class T>
  void write(uint32_t addr, uint32_t v) {
    bool hit = last_ && !last_->ReadOnly && last_->holds(addr, sizeof(T));
    base::putle<T>(hit ? last_->at(addr) : slice(addr, sizeof(T), true), T(v));
  }
  uint8_t* slice(uint32_t addr, uint32_t n, bool write);
  arm::Seg* find(uint32_t addr) const;

  std::vector<std::shared_ptr<arm::Seg>> segs_;
  arm::Seg* last_ = nullptr;
  arm::Seg* prev_ = nullptr;
  arm::Seg* text_ = nullptr;
};

}  // namespace arm
