// Puts granules into frames, and frames into a file.
#pragma once

#include <deque>

#include "zoruduzo/format/format.h"
#include "zoruduzo/mp3/quant.h"

namespace zoruduzo::mp3 {

// What all frames of a file have in common.
struct Settings {
  int rate = 44100, rateIdx = 0;  // Hz, and its index in a header
  int ch = 2;
  int kbps = 128;    // of a constant rate
  bool vbr = false;  // each frame has its own

  int sideLen() const { return ch == 1 ? 17 : 32; }
  int frameBytes(int kbps) const { return kbps * 144000 / rate; }
  // The bytes of a frame for its granules.
  int capacity(int kbps, int padding) const { return frameBytes(kbps) + padding - sideLen() - 4; }
};

// A frame's data may begin in the space that earlier frames have left. So frames wait until later
// ones have filled them.
class FrameWriter {
 public:
  explicit FrameWriter(const Settings& settings) : s_(settings) {}

  // The bytes that earlier frames have left, at most 511.
  int reserve() const { return pCap_ - int(mainStream_.size()); }
  format::Err add(const Granules<GranuleResult>& granules, const Bounds& bounds, int kbps,
                  int padding, bool ms);
  // Writes the whole file, which holds so many samples a channel.
  format::Err write(format::ByteSink& w, int64_t samples);

 private:
  struct Slot {
    std::vector<uint8_t> head;
    int cap = 0;  // bytes of data behind it
  };
  std::array<uint8_t, 4> header(int kbps, int padding, bool ms) const;
  void emit();
  std::vector<uint8_t> infoFrame(int64_t samples) const;

  Settings s_;
  std::vector<uint8_t> mainStream_;  // data that is in no finished frame yet
  int pCap_ = 0;                     // what the frames that wait have room for
  std::deque<Slot> slots_;
  std::vector<uint8_t> music_;  // the finished frames
  std::vector<size_t> starts_;  // where each begins there
};

}  // namespace zoruduzo::mp3
