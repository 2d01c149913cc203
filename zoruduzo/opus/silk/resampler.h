// The 16-bit resampler of SILK. Its delay is known to the sample, and part of what a decoder
// gives out, so no better one can take its place.
#pragma once

#include <cstdint>
#include <span>

#include "base/error.h"

namespace zoruduzo::opus {

// A plain value: a copy goes on from the same sound.
struct silkResampler {
  int32_t sIIR[6] = {};
  int16_t sFIR[8] = {};
  int32_t sDownFIR[36] = {};
  std::span<const int16_t> coefs;  // two of the filter, then the taps
  int firOrder = 0, firFracs = 0;
  int16_t delayBuf[96] = {};
  enum Mode { copy, twice, up, down } mode = copy;
  int batchSize = 0;        // input samples at a time
  int32_t invRatioQ16 = 0;  // input samples to an output sample
  int fsInKHz = 0, fsOutKHz = 0;
  int inputDelay = 0;  // input samples held back

  // Start anew: for the decoder, from 8, 12 or 16 kHz to 8, 12, 16, 24 or 48, and for the
  // encoder, from 48 kHz to 8, 12 or 16.
  base::Err init(int fsIn, int fsOut);
  base::Err initEnc(int fsOut);

  // in.size() * fsOutKHz / fsInKHz samples. At least 1 ms, and whole milliseconds.
  void process(std::span<int16_t> out, std::span<const int16_t> in);

 private:
  void up2HQ(int16_t* out, std::span<const int16_t> in);
  void iirFIR(int16_t* out, std::span<const int16_t> in);
  void downFIR(int16_t* out, std::span<const int16_t> in);
  int16_t* pick(int16_t* out, const int32_t* buf, int n, int step) const;
};

}  // namespace zoruduzo::opus
