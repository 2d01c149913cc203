// Coded values of Spectral Band Replication and Parametric Stereo.
#pragma once

#include "zoruduzo/aac/sbr/tables.h"
#include "zoruduzo/internal/codes/codes.h"

namespace zoruduzo::aac::sbr {

class Values {
 public:
  Values(const CodeTable& t) : codes_(t.lengths, t.codes), lowest_(t.lowest) {}

  // False when the bits are no code, or end.
  bool read(base::HighBitReader& r, int& value) const {
    const int32_t symbol = codes_.read(r);
    value = lowest_ + symbol;
    return symbol >= 0;
  }

 private:
  codes::HighBitCodes codes_;
  int lowest_;
};

}  // namespace zoruduzo::aac::sbr
