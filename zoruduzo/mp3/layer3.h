// Layer III: from the bytes of a frame to the samples of its subbands.
#pragma once

#include <array>
#include <cstdint>

#include "base/bits.h"
#include "zoruduzo/mp3/header.h"
#include "zoruduzo/mp3/imdct.h"

namespace zoruduzo::mp3 {

// The side information of one channel's granule.
struct GrInfo {
  const uint8_t* sfbtab = nullptr;  // widths of its scalefactor bands, then 0
  uint16_t part23Length = 0, bigValues = 0, scalefacCompress = 0;
  uint8_t globalGain = 0, blockType = 0, mixedBlockFlag = 0;
  uint8_t nLongSfb = 22, nShortSfb = 0;  // bands; a short one counts for each window
  uint8_t tableSelect[3] = {}, regionCount[3] = {}, subblockGain[3] = {};
  uint8_t preflag = 0, scalefacScale = 0, count1Table = 0, scfsi = 0;
};

class Layer3 {
 public:
  // damaged: the frame can't be right. missing: it needs bytes of earlier frames that are not
  // there, as behind a cut.
  enum class State { good, missing, damaged };

  // Begins a frame, whose header must outlive its granules. After a good one take those, one after
  // the other.
  State Open(Bytes frame);
  int granules() const { return hdrMpeg1(header_) ? 2 : 1; }
  void Decode(int granule, Subbands& out);
  // Keeps what the frame has for later ones. Call it also after a frame with missing bytes.
  void Close();

 private:
  static constexpr int kReservoir = 511, kMostMainData = 2831;

  const uint8_t* header_ = nullptr;
  GrInfo grInfo_[4];
  uint8_t maindata_[kMostMainData];
  base::HighBitReader bs_;  // over the main data
  int have_ = 0;            // bytes of it
  uint8_t istPos_[2][39];  // scalefactors of the granule before, and positions between the speakers

  std::array<uint8_t, kReservoir> reservBuf_;
  int reserv_ = 0;
  Imdct imdct_;
};

}  // namespace zoruduzo::mp3
