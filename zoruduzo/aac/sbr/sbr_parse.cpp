// The payload begins with a header when something has changed, or now and then for those who
// tune in. Without one all fields need the last header, so nothing is read before the first.
//
// A value that is read wrongly has no bounds here: the next stage gives it some.

#include "zoruduzo/aac/sbr/sbr_parse.h"

#include <bit>

#include "base/once.h"
#include "zoruduzo/aac/sbr/sbr.h"
#include "zoruduzo/aac/sbr/values.h"

namespace zoruduzo::aac::sbr {
namespace {

using base::Err;
using base::HighBitReader;
using base::Result;

struct Trees {
  // By balance and steps of 3 dB.
  Values tEnv[2][2] = {{tEnv15, tEnv30}, {tEnvBal15, tEnvBal30}};
  Values fEnv[2][2] = {{fEnv15, fEnv30}, {fEnvBal15, fEnvBal30}};
  // Noise has trees of its own only along time; along frequency readNoise takes the 3 dB ones of
  // the envelopes.
  Values tNoise[2] = {tNoise30, tNoiseBal30};
};
const Trees& sbrTrees() { return base::once<Trees>(); }

// The grid must be read first, as it sets how many flags there are.
void readDtdf(HighBitReader& r, SbrChData& d) {
  for (int i = 0; i < d.grid.numEnv; i++) d.dfEnv[i] = r.bit();
  for (int i = 0; i < d.grid.numNoise; i++) d.dfNoise[i] = r.bit();
}

// Two bits give 0 to 3, which SbrChannel::generate uses as an index into its table of filter
// strengths.
void readInvf(HighBitReader& r, SbrChData& d, int nq) {
  for (int i = 0; i < nq; i++) d.invf[i] = uint8_t(r.bits(2));
}

// One row of values; its first one is a number of `width` bits unless all are differences along
// time.
bool readRow(HighBitReader& r, std::span<int> row, bool time, unsigned width, const Values& t,
             const Values& f) {
  // Along time even the first value is a difference. The row is stored as read; nothing is added
  // up here.
  size_t i = 0;
  if (!time) row[i++] = int(r.bits(width));
  for (; i < row.size(); i++)
    if (!(time ? t : f).read(r, row[i])) return false;
  return true;
}

Err readEnvelope(HighBitReader& r, SbrChData& d, const SbrFreq& f, bool bal) {
  const bool res = d.grid.ampRes;
  const Trees& trees = sbrTrees();
  for (int e = 0; e < d.grid.numEnv; e++) {
    const std::span row(d.env[e].data(), f.n[d.grid.freqRes[e]]);
    // The first value has 7 bits at 1.5 dB and 6 at 3 dB, and one less for a balance. The steps
    // come from the grid, since readSBRGrid may override the header's.
    if (!readRow(r, row, d.dfEnv[e], 7 - bal - res, trees.tEnv[bal][res], trees.fEnv[bal][res]))
      return errBits;
  }
  return {};
}

Err readNoise(HighBitReader& r, SbrChData& d, const SbrFreq& f, bool bal) {
  const Trees& trees = sbrTrees();
  for (int q = 0; q < d.grid.numNoise; q++) {
    const std::span row(d.noise[q].data(), f.nq);
    if (!readRow(r, row, d.dfNoise[q], 5, trees.tNoise[bal], trees.fEnv[bal][1])) return errBits;
  }
  return {};
}

void readHarmonic(HighBitReader& r, SbrChData& d, const SbrFreq& f) {
  // Without this, a unit that sends no sines would keep those of the last one.
  d.harmonic.reset();
  if (!r.bit()) return;
  for (int i = 0; i < f.n[1]; i++) d.harmonic[i] = r.bit();
}

}  // namespace

// Reads how a unit is cut into envelopes and noise spans. Borders count pairs of slots: 0 to 16 is
// the plain unit, and a free start or end lies up to 3 later.
Result<SbrGrid> readSBRGrid(HighBitReader& r, bool ampRes) {
  SbrGrid g;
  g.ampRes = ampRes;
  const int type = int(r.bits(2));
  const bool freeStart = type == kVarFix || type == kVarVar;
  const bool freeEnd = type == kFixVar || type == kVarVar;

  // Envelopes are counted from the fixed side, or from both.
  int rel0[3], rel1[3], n0 = 0, n1 = 0, pointer = 0;
  g.tE[0] = 0;
  int end = 16;
  if (type == kFixFix) {
    const int e = int(r.bits(2));
    // 3 would mean 8 envelopes, but the arrays hold 5.
    if (e == 3) return errSBRData;
    g.numEnv = 1 << e;
    // A single envelope uses 1.5 dB steps whatever the header says.
    if (g.numEnv == 1) g.ampRes = false;
    g.freqRes.fill(r.bit());
  } else {
    if (freeStart) g.tE[0] = int(r.bits(2));
    if (freeEnd) end += int(r.bits(2));
    if (freeStart) n0 = int(r.bits(2));
    if (freeEnd) n1 = int(r.bits(2));
    g.numEnv = n0 + n1 + 1;
    if (g.numEnv > 5) return errSBRData;
    for (int i = 0; i < n0; i++) rel0[i] = int(2 * r.bits(2) + 2);
    for (int i = 0; i < n1; i++) rel1[i] = int(2 * r.bits(2) + 2);
    // The width grows with the count: 1 bit for one envelope, 2 for two or three, 3 for four or
    // five.
    pointer = int(r.bits(unsigned(std::bit_width(unsigned(g.numEnv)))));
    // With only the end free, the flags come last envelope first.
    for (int i = 0; i < g.numEnv; i++) g.freqRes[type == kFixVar ? g.numEnv - 1 - i : i] = r.bit();
  }

  g.tE[g.numEnv] = end;
  if (type == kFixFix) {
    for (int l = 1; l < g.numEnv; l++) g.tE[l] = l * 16 / g.numEnv;
  } else {
    for (int l = 1; l <= n0; l++) g.tE[l] = g.tE[l - 1] + rel0[l - 1];
    // Goes back from the end: with end 18 and widths 4 and 2, the borders before it are 14 and 12.
    for (int i = 0; i < n1; i++) g.tE[g.numEnv - 1 - i] = g.tE[g.numEnv - i] - rel1[i];
  }
  // Borders counted from both sides may cross. An empty envelope must not pass, as
  // SbrChannel::adjust divides by the length.
  for (int l = 0; l < g.numEnv; l++)
    if (g.tE[l] < 0 || g.tE[l] >= g.tE[l + 1]) return errSBRData;

  // The pointer names the envelope with the attack, and where the noise changes.
  int mid = g.numEnv / 2;
  if (type == kVarFix) {
    g.lA = pointer > 1 ? pointer - 1 : -1;
    mid = pointer > 1 ? pointer - 1 : pointer ? g.numEnv - 1 : 1;
  } else if (type != kFixFix) {
    // Counts from the end. Pointer 1 gives numEnv, which is no envelope of this unit:
    // SbrChannel::frame then treats the first one of the next unit as the attack.
    g.lA = pointer ? g.numEnv + 1 - pointer : -1;
    mid = pointer > 1 ? g.numEnv + 1 - pointer : g.numEnv - 1;
  }
  g.numNoise = g.numEnv > 1 ? 2 : 1;
  g.tQ = {g.tE[0], end, 0};
  if (g.numNoise == 2) {
    // The pointer's bits can hold more than there are envelopes, so `mid` may miss the inner
    // borders.
    if (mid < 1 || mid >= g.numEnv) return errSBRData;
    g.tQ = {g.tE[0], g.tE[mid], end};
  }
  return g;
}

Err SbrElem::read(HighBitReader& r, bool crc, int nch, int fs, size_t end) {
  have = 0;  // a payload that fails leaves a part of its values
  if (crc) r.skip(10);
  if (r.bit()) {
    const SbrHeader h = readSBRHeader(r);
    // Headers are repeated, so tables are made anew, and `reset` set, only if a field they depend
    // on has changed.
    if (!freq || !h.sameTables(hdr)) {
      auto tables = newSBRFreq(h, fs);
      if (!tables) return tables.err();
      freq = std::move(*tables);
      reset = true;
    } else if (h.limiterBands != hdr.limiterBands) {
      freq->limiter(h.limiterBands);
    }
    // Stored only once the tables exist, so after a failure `hdr` still fits the old `freq`.
    hdr = h;
  }
  // Before the first header this is no error; `have` stays 0.
  if (!freq) return {};

  if (Err err = nch == 1 ? readSingle(r) : readPair(r)) return err;
  // Many of the reads above don't check for the end themselves, so it is done here, before the
  // extensions.
  if (r.truncated() || r.position() > end) return errBits;
  if (Err err = readExtensions(r, nch)) return err;
  if (r.truncated() || r.position() > end) return errBits;
  have = nch;
  return {};
}

Err SbrElem::readSingle(HighBitReader& r) {
  SbrChData& d = data[0];
  coupling = false;
  if (r.bit()) r.skip(4);
  auto grid = readSBRGrid(r, hdr.ampRes);
  if (!grid) return grid.err();
  d.grid = *grid;
  readDtdf(r, d);
  readInvf(r, d, freq->nq);
  if (Err err = readEnvelope(r, d, *freq, false)) return err;
  if (Err err = readNoise(r, d, *freq, false)) return err;
  readHarmonic(r, d, *freq);
  return {};
}

// With coupling the second channel shares grid and filter modes with the first, and its values are
// read with the balance trees. Its time flags and sines are still its own.
Err SbrElem::readPair(HighBitReader& r) {
  if (r.bit()) r.skip(8);
  coupling = r.bit();
  for (int i = 0; i < 2; i++) {
    if (i && coupling) {
      data[1].grid = data[0].grid;
      break;
    }
    auto grid = readSBRGrid(r, hdr.ampRes);
    if (!grid) return grid.err();
    data[i].grid = *grid;
  }
  for (SbrChData& d : data) readDtdf(r, d);
  readInvf(r, data[0], freq->nq);
  if (coupling) {
    data[1].invf = data[0].invf;
    // The order depends on coupling: here each channel's envelopes are followed by its noise,
    // while below both channels' envelopes come before all noise.
    for (int i = 0; i < 2; i++) {
      if (Err err = readEnvelope(r, data[i], *freq, i)) return err;
      if (Err err = readNoise(r, data[i], *freq, i)) return err;
    }
  } else {
    readInvf(r, data[1], freq->nq);
    for (SbrChData& d : data)
      if (Err err = readEnvelope(r, d, *freq, false)) return err;
    for (SbrChData& d : data)
      if (Err err = readNoise(r, d, *freq, false)) return err;
  }
  for (SbrChData& d : data) readHarmonic(r, d, *freq);
  return {};
}

// Of all extensions only Parametric Stereo is read.
Err SbrElem::readExtensions(HighBitReader& r, int nch) {
  if (!r.bit()) return {};
  int64_t left = r.bits(4);
  // 15 means that another byte adds to the length: 15 and then 10 is 25 bytes, so 200 bits.
  if (left == 15) left += r.bits(8);
  left *= 8;
  constexpr uint32_t kParametricStereo = 2;
  while (left > 7) {
    const size_t start = r.position();
    if (r.bits(2) != kParametricStereo || nch != 1) {
      // The two bits of the id are already read.
      r.skip(size_t(left - 2));
      return {};
    }
    if (!ps) ps.emplace();
    if (Err err = ps->read(r)) return err;
    // Signed, as `ps` may read more than was announced. The loop then ends, nothing is skipped,
    // and `read` compares the position with `end`.
    left -= int64_t(r.position() - start);
  }
  if (left > 0) r.skip(size_t(left));
  return {};
}

}  // namespace zoruduzo::aac::sbr
