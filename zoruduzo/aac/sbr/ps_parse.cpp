// Each envelope codes its parameters as differences, either from band to band or from the
// envelope before, which may be the last one of an earlier payload. Values out of range are
// limited, so later differences build on limited ones.

#include "zoruduzo/aac/sbr/ps_parse.h"

#include <algorithm>

#include "base/once.h"
#include "zoruduzo/aac/sbr/sbr.h"
#include "zoruduzo/aac/sbr/sbr_freq.h"
#include "zoruduzo/aac/sbr/values.h"

namespace zoruduzo::aac::sbr {
namespace {

using base::Err;
using base::HighBitReader;

// By direction: along frequency, along time.
struct Trees {
  Values iid[2][2] = {{iidDf0, iidDt0}, {iidDf1, iidDt1}};
  Values icc[2] = {iccDf, iccDt}, ipd[2] = {ipdDf, ipdDt}, opd[2] = {opdDf, opdDt};
};
const Trees& psTrees() { return base::once<Trees>(); }

// The first index is 1 for envelopes with borders of their own, of which there is at least one.
// With fixed borders the two bits can also say 0, and then the last values hold on.
constexpr int psNumEnv[2][4] = {{0, 1, 2, 4}, {1, 2, 3, 4}};

// The n parameters of an envelope. `limit` brings a sum into the range of values.
template <typename Limit>
bool readPSParams(HighBitReader& r, const Values* trees, int n, const PSBands& prev, PSBands& out,
                  Limit limit) {
  // One direction holds for the whole envelope.
  const bool time = r.bit();
  for (int b = 0; b < n; b++) {
    int v;
    // A failure leaves `out` half written, but read() then returns before it touches the last
    // values.
    if (!trees[time].read(r, v)) return false;
    if (time) {
      v += prev[b];
    } else if (b) {
      v += out[b - 1];
    }
    // The limited value is stored, and the next band builds on it: with a limit of 7, -5 and then
    // -4 give -7, and a following 1 gives -6. Bands from n on keep their old content.
    out[b] = limit(v);
  }
  return true;
}

}  // namespace

const int psNrPar[6] = {10, 20, 34, 10, 20, 34};
const int psNrIPD[6] = {5, 11, 17, 5, 11, 17};

Err PSData::read(HighBitReader& r) {
  const bool header = r.bit();
  if (header) {
    if ((enableIID = r.bit())) iidMode = int(r.bits(3));
    if ((enableICC = r.bit())) iccMode = int(r.bits(3));
    enableExt = r.bit();
  }
  // Also checked without a header, as the modes stay from earlier ones. It must come before the
  // tables of six entries are indexed by mode.
  if (!usable()) return errSBRData;

  fixed = !r.bit();
  numEnv = psNumEnv[!fixed][r.bits(2)];
  if (!fixed)
    for (int e = 0; e < numEnv; e++) border[e] = int(r.bits(5));

  const Trees& trees = psTrees();
  const int iidMax = fine() ? 15 : 7;
  for (int e = 0; e < numEnv; e++) {
    if (!enableIID) {
      // These zeros also become the last values, so later differences along time start from 0.
      iid[e] = {};
    } else if (!readPSParams(r, trees.iid[fine()], psNrPar[iidMode], e ? iid[e - 1] : lastIID,
                             iid[e], [=](int v) { return std::clamp(v, -iidMax, iidMax); })) {
      return errBits;
    }
  }
  for (int e = 0; e < numEnv; e++) {
    if (!enableICC) {
      icc[e] = {};
    } else if (!readPSParams(r, trees.icc, psNrPar[iccMode], e ? icc[e - 1] : lastICC, icc[e],
                             [](int v) { return std::clamp(v, 0, 7); })) {
      return errBits;
    }
  }

  enableIPD = false;
  if (enableExt) {
    int64_t left = r.bits(4);
    // The size is in bytes, and 15 means that more follows: 15 and then 10 make 25 bytes, or 200
    // bits.
    if (left == 15) left += r.bits(8);
    left *= 8;
    while (left > 7) {
      const size_t start = r.position();
      if (r.bits(2) != 0) {
        // The length of an unknown extension is not given, so the rest of the bytes is skipped as
        // a whole.
        left -= 2;
        break;
      }
      if (Err err = readPhases(r)) return err;
      left -= int64_t(r.position() - start);
    }
    // Phases may take more bits than the size named. A negative rest must not get here, since it
    // would turn into a huge size_t.
    if (left > 0) r.skip(size_t(left));
  }
  if (!enableIPD)
    for (int e = 0; e < numEnv; e++) ipd[e] = opd[e] = {};

  if (numEnv) {
    lastIID = iid[numEnv - 1];
    lastICC = icc[numEnv - 1];
    lastIPD = ipd[numEnv - 1];
    lastOPD = opd[numEnv - 1];
  }
  // Set only at the end, so a payload that fails does not count as a new one.
  have = true;
  start = header && numEnv;
  return {};
}

Err PSData::readPhases(HighBitReader& r) {
  enableIPD = r.bit();
  const Trees& trees = psTrees();
  const int n = psNrIPD[iidMode];
  // Phases go round instead of being limited: 6 + 3 gives 1, and 0 - 1 gives 7.
  auto turn = [](int v) { return v & 7; };
  for (int e = 0; enableIPD && e < numEnv; e++) {
    if (!readPSParams(r, trees.ipd, n, e ? ipd[e - 1] : lastIPD, ipd[e], turn) ||
        !readPSParams(r, trees.opd, n, e ? opd[e - 1] : lastOPD, opd[e], turn))
      return errBits;
  }
  r.skip(1);
  return {};
}

}  // namespace zoruduzo::aac::sbr
