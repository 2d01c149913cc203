// What High Efficiency AAC adds to a decoder: Spectral Band Replication, which doubles the
// sample rate and rebuilds the treble, and Parametric Stereo, which makes two channels of one.
//
// For each access unit the decoder calls read() for the payloads that it finds, and then
// finish() once with the sound of all channels.
#pragma once

#include <cstddef>
#include <memory>
#include <span>
#include <vector>

#include "base/bits.h"
#include "base/error.h"

namespace zoruduzo::aac {

inline constexpr base::ErrorValue errBits{
    "the AAC data ends before the frame does (the file is damaged)"};

// A part of an access unit that holds one channel or a pair.
struct Element {
  int first = 0;    // its first channel, of all in the unit
  int n = 1;        // channels
  int sbrIdx = -1;  // of those elements that can have SBR; -1: a low-frequency one, which never has
};

// Used by one task at a time.
class Sbr {
 public:
  explicit Sbr(int rate);  // the sample rate of the output, twice that of the core
  Sbr(Sbr&&) noexcept;
  Sbr& operator=(Sbr&&) noexcept;
  ~Sbr();

  // For another place of the same stream: the headers stay, with all that follows from them; the
  // history of the sound is that of a start.
  Sbr restarted() const;

  // Reads the payload of a fill element for the element before it, which has an sbrIdx of 0 or
  // more. `r` is behind the extension type; the payload ends at the position `end`, and the
  // caller goes there whatever was read. An error costs the whole access unit.
  base::Err read(base::HighBitReader& r, bool crc, const Element& element, size_t end);

  // `core` has 1024 samples of each channel, one channel after the other, in the unit's order
  // and finite; `out` becomes the same with 2048. Full scale is 32768. The result is the number
  // of channels, one more than before where Parametric Stereo widens a single one.
  int finish(std::span<const float> core, std::span<const Element> elements,
             std::vector<float>& out);

  bool hasPS() const;  // data of Parametric Stereo has come for the first element

 private:
  struct State;
  std::unique_ptr<State> s_;
};

}  // namespace zoruduzo::aac
