// What the payload of an access unit says of one element: when and how loud its high band is.
#pragma once

#include <array>
#include <bitset>
#include <optional>

#include "base/bits.h"
#include "base/error.h"
#include "zoruduzo/aac/sbr/ps_parse.h"
#include "zoruduzo/aac/sbr/sbr_freq.h"

namespace zoruduzo::aac::sbr {

enum FrameClass { kFixFix, kFixVar, kVarFix, kVarVar };

// Up to five envelopes divide the time of a unit, 16 slots, and may reach up to 3 slots into the
// next one.
struct SbrGrid {
  int numEnv = 0;
  int numNoise = 0;               // 1, or 2 of several envelopes
  std::array<bool, 5> freqRes{};  // high resolution
  std::array<int, 6> tE{};        // where the envelopes begin, and the end
  std::array<int, 3> tQ{};        // the same of the noise
  int lA = -1;                    // the envelope that begins with an attack; -1: none
  bool ampRes = false;            // steps of 3 dB, not 1.5
};

struct SbrChData {
  SbrGrid grid;
  // Values as they are coded: differences along time or along frequency.
  std::array<bool, 5> dfEnv{};
  std::array<bool, 2> dfNoise{};
  std::array<std::array<int, 64>, 5> env{};
  std::array<std::array<int, 5>, 2> noise{};
  std::array<uint8_t, 5> invf{};  // how much the copied bands are flattened, 0 to 3
  std::bitset<64> harmonic;       // groups of high resolution that get a sine
};

// Keeps what holds for the next payloads: the header, and what the stereo's values build on.
struct SbrElem {
  SbrHeader hdr;
  std::optional<SbrFreq> freq;  // none before the first header
  bool reset = false;           // `freq` is new since the data was last used
  bool coupling = false;        // the second channel of the pair has its balance
  std::array<SbrChData, 2> data;
  int have = 0;  // channels that `data` has for this unit; who uses it sets it to 0
  std::optional<PSData> ps;

  // Reads a payload for `nch` channels that ends at the position `end`. `fs` is the sample rate of
  // the output.
  base::Err read(base::HighBitReader& r, bool crc, int nch, int fs, size_t end);

 private:
  base::Err readSingle(base::HighBitReader& r);
  base::Err readPair(base::HighBitReader& r);
  base::Err readExtensions(base::HighBitReader& r, int nch);
};

base::Result<SbrGrid> readSBRGrid(base::HighBitReader& r, bool ampRes);

}  // namespace zoruduzo::aac::sbr
