// How deep the samples of a subband are is told by a few bits, whose meaning the standard's tables
// give by rate and bit rate. Three samples of few levels share one code. All samples carry a factor
// of 1/2 against the standard.

#include "zoruduzo/mp3/layer12.h"

#include <algorithm>
#include <cmath>

#include "zoruduzo/mp3/tables.h"

namespace zoruduzo::mp3 {
namespace {

constexpr int kGrouped = 17;  // and above: three samples in a code
constexpr int kLevels[] = {3, 5, 9}, kGroupBits[] = {5, 7, 10};

struct Table {
  std::span<const L12SubbandAlloc> runs;
  int bands = 0;
};

Table l12SubbandAllocTable(const uint8_t* h) {
  if (hdrLayer(h) == 1) return {allocLayer1, 32};
  if (!hdrMpeg1(h)) return {allocB1, 30};
  const int hz = hdrSampleRateHz(h), all = hdrBitrateKbps(h);
  const int kbps = !all ? 192 : all / hdrChannels(h);
  if (kbps < 56) return {allocB2cd, hz == 32000 ? 12 : 8};
  return {allocB2ab, kbps >= 96 && hz != 48000 ? 30 : 27};
}

// The factor for scalefactor `index` with this quantizer.
float multiplier(int index, int quantizer) {
  struct Factors {
    float at[64];
    Factors() {
      for (int i = 0; i < 64; i++) at[i] = float(std::exp2(1 - i / 3.0));
    }
  };
  static const Factors factors;
  const int levels = quantizer >= kGrouped ? kLevels[quantizer - kGrouped] : (1 << quantizer) - 1;
  return factors.at[index] / float(levels);
}

}  // namespace

Layer12::Layer12(Bytes frame)
    : bs_(frameBits(frame)),
      layer1_(hdrLayer(frame.data()) == 1),
      channels_(hdrChannels(frame.data())) {
  l12ReadScaleInfo(frame.data());
}

void Layer12::l12ReadScaleInfo(const uint8_t* h) {
  const Table table = l12SubbandAllocTable(h);
  totalBands_ = table.bands;
  if (channels_ == 2)
    stereoBands_ = std::min(hdrJoint(h) ? 4 * (h[3] >> 4 & 3) + 4 : 32, totalBands_);

  int band = 0;
  for (const L12SubbandAlloc& run : table.runs)
    for (int i = 0; i < run.bandCount && band < totalBands_; i++, band++) {
      auto quantizer = [&] { return bitallocCodeTab[run.tabOffset + bs_.bits(run.codeTabWidth)]; };
      bitalloc_[band][0] = quantizer();
      if (channels_ == 2)
        bitalloc_[band][1] = band < stereoBands_ ? quantizer() : bitalloc_[band][0];
    }

  uint8_t scfcod[32][2] = {};
  for (band = 0; band < totalBands_; band++)
    for (int c = 0; c < channels_; c++)
      if (bitalloc_[band][c]) scfcod[band][c] = layer1_ ? 2 : uint8_t(bs_.bits(2));
  for (band = 0; band < totalBands_; band++)
    for (int c = 0; c < channels_; c++) {
      const int quantizer = bitalloc_[band][c];
      if (!quantizer) continue;
      // Which of the parts have a scalefactor of their own.
      static constexpr bool kNew[4][3] = {{1, 1, 1}, {1, 0, 1}, {1, 0, 0}, {1, 1, 0}};
      float* scf = scf_[band][c];
      for (int part = 0; part < 3; part++)
        scf[part] =
            kNew[scfcod[band][c]][part] ? multiplier(int(bs_.bits(6)), quantizer) : scf[part - 1];
    }
  for (band = stereoBands_; band < totalBands_; band++) bitalloc_[band][1] = 0;
}

void Layer12::l12DequantizeGranule(Subbands& out, int slot, int groupSize) {
  for (int band = 0; band < totalBands_; band++)
    for (int c = 0; c < channels_; c++) {
      const int quantizer = bitalloc_[band][c];
      if (!quantizer) continue;
      if (quantizer >= kGrouped) {
        const int levels = kLevels[quantizer - kGrouped];
        int code = int(bs_.bits(kGroupBits[quantizer - kGrouped]));
        for (int k = 0; k < groupSize; k++, code /= levels)
          out.at[band][slot + k][c] = float(code % levels - levels / 2);
      } else {
        const int middle = (1 << (quantizer - 1)) - 1;
        for (int k = 0; k < groupSize; k++)
          out.at[band][slot + k][c] = float(int(bs_.bits(quantizer)) - middle);
      }
    }
}

void Layer12::l12ApplyScf384(int part, Subbands& out) const {
  for (int band = 0; band < totalBands_; band++)
    for (int slot = 0; slot < 12; slot++) {
      float* pair = out.at[band][slot];
      if (channels_ == 2 && band >= stereoBands_) pair[1] = pair[0];
      for (int c = 0; c < 2; c++) pair[c] *= scf_[band][c][part];
    }
}

bool Layer12::Decode(int part, Subbands& out) {
  out = {};
  const int groupSize = layer1_ ? 1 : 3;
  for (int slot = 0; slot < 12; slot += groupSize) l12DequantizeGranule(out, slot, groupSize);
  l12ApplyScf384(part, out);
  return !bs_.truncated();
}

}  // namespace zoruduzo::mp3
