// What Parametric Stereo says of an access unit: how its one channel becomes two.
#pragma once

#include <array>

#include "base/bits.h"
#include "base/error.h"

namespace zoruduzo::aac::sbr {

// Parameters by band. Those of fewer bands than 34 are followed by zeros or old values.
using PSBands = std::array<int, 34>;

struct PSData {
  // From the last header. Modes 0 to 2 and 3 to 5 have 10, 20 and 34 bands; IID modes from 3 on
  // have fine steps, ICC modes from 3 on the other mixing procedure.
  bool enableIID = false, enableICC = false, enableExt = false;
  int iidMode = 0, iccMode = 0;

  // From the last payload.
  bool have = false;   // one has come; who uses it clears this
  bool start = false;  // with a header and an envelope
  int numEnv = 0;      // 0 to 4
  bool fixed = true;   // envelopes of the same length, else they end at `border`
  std::array<int, 4> border{};
  bool enableIPD = false;
  // Differences of level (-7 to 7, fine steps -15 to 15), coherence (0 to 7), and phases in steps
  // of 45 degrees.
  std::array<PSBands, 4> iid{}, icc{}, ipd{}, opd{};
  PSBands lastIID{}, lastICC{}, lastIPD{}, lastOPD{};  // of the last envelope that came

  bool fine() const { return iidMode >= 3; }
  // False after a header with reserved modes, until another one names better ones.
  bool usable() const { return iidMode <= 5 && iccMode <= 5; }

  base::Err read(base::HighBitReader& r);

 private:
  base::Err readPhases(base::HighBitReader& r);
};

extern const int psNrPar[6];  // bands by IID or ICC mode
extern const int psNrIPD[6];  // bands of the phases by IID mode

}  // namespace zoruduzo::aac::sbr
