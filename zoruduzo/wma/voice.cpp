// Units, superframes, and the filters of their frames. Where a unit ends within a superframe
// only shows when its bits run out: then everything that it did is undone, and it waits for
// the next unit.

#include "zoruduzo/wma/voice.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <numbers>

#include "base/bytes.h"
#include "zoruduzo/wma/voice_tables.h"

namespace zoruduzo::wma {

using namespace voice;

Result<std::unique_ptr<UnitDecoder>> newVoiceDecoder(const WaveFormat& wf) {
  if (wf.extra.size() != 46)
    return base::errorf(
        "the WMA Voice stream has {} bytes of codec data, not 46 (the file is damaged)",
        wf.extra.size());
  if (wf.channels != 1) return Err("a WMA Voice stream has one channel");
  if (wf.blockAlign < 2)
    return Err("the WMA Voice stream has no block align (the file is damaged)");

  Setup s;
  const auto flags = base::le<uint32_t>(&wf.extra[18]);
  s.apf = flags & 1;
  s.denoise = flags >> 2 & 15;
  s.tilt = flags >> 6 & 1;
  s.dcLevel = flags >> 7 & 15;
  s.order = flags >> 12 & 1 ? 16 : 10;
  s.qmode = flags >> 13 & 1;
  s.mean = s.order == 10 ? meanLsf10[flags >> 14 & 1] : meanLsf16[flags >> 14 & 1];
  if (s.denoise >= 12)
    return Err(
        "the WMA Voice stream has a denoise strength that is not valid (the file is "
        "damaged)");

  Reader br(std::span(wf.extra).subspan(22));
  int entries[8] = {};
  s.tree.fill(-1);
  for (int type = 0; type < 17; type++) {
    const uint32_t v = br.bits(3);
    if (entries[v] == (v == 7 ? 4 : 3))
      return Err(
          "the WMA Voice stream has a frame-type table that is not valid (the file is "
          "damaged)");
    s.tree[3 * v + entries[v]++] = int8_t(type);
  }

  auto ceilLog2 = [](int64_t x) { return x <= 1 ? 0 : std::bit_width(uint64_t(x - 1)); };
  s.spillBits = ceilLog2(wf.blockAlign) + 3;
  s.rate = wf.sampleRate;
  const int64_t least = (s.rate * 256 / 400 + 50) >> 8, most = (s.rate * 9472 / 2000 + 50) >> 8;
  const int64_t range = most - least;
  if (least <= 0 || range <= 0 || most > kMostPitch)
    return base::errorf("a WMA Voice stream at {} Hz is not read", s.rate);
  s.minPitch = int(least);
  s.maxPitch = int(most);
  s.pitchBits = ceilLog2(range);
  s.histLen = s.maxPitch + 8;
  s.conv[0] = s.minPitch;
  s.conv[1] = int(range * 25 >> 6);
  s.conv[2] = int(range * 44 >> 6);
  s.conv[3] = s.maxPitch - 1;
  s.deltaHalf = int(range >> 3) & ~15;
  s.deltaBits = ceilLog2(s.deltaHalf) + 1;
  s.blockCodes = s.maxPitch + s.conv[2] + 2 * s.conv[1] - 4 * s.minPitch;
  s.blockBits = ceilLog2(s.blockCodes);
  return std::unique_ptr<UnitDecoder>(
      std::make_unique<voice::Decoder>(std::make_shared<const Setup>(s)));
}

namespace voice {
namespace {

constexpr int kMostSamples = 3 * kFrame;

// What a set's stages add to a frequency for each step, and at step 0.
struct Stage {
  double mul, base;
};
constexpr Stage i10[] = {{0.00521871448, -0.6770823318869794},
                         {0.0014626986422, -0.1936666207231964},
                         {0.00096179549166, -0.10519937159810781},
                         {0.0011325736225, -0.18035255105728284}};
constexpr Stage i16[] = {{0.003343958628, -0.40079182437437144},
                         {0.00069908173703, -0.07631556874100326},
                         {0.0033216608306, -0.40241916936893096},
                         {0.0010334960326, -0.10093308877453287},
                         {0.0031899104283, -0.4078289919184126}};
constexpr Stage r10[] = {{0.0025807601174, -0.3375578474429161},
                         {0.0012354460219, -0.16558078240010365},
                         {0.0011763821673, -0.1622129950754554}};
constexpr Stage r16[] = {{0.0012232979501, -0.17539511784991815},
                         {0.0014062241527, -0.16621538411612877},
                         {0.0016114744851, -0.17208387919303453}};

// Adds a stage to every `stride`th of the numbers in a row of its codebook.
void add(const Stage& stage, const uint8_t* row, std::span<double> to, int stride = 1) {
  for (size_t i = 0; i < to.size(); i++) to[i] += stage.base + row[i * stride] * stage.mul;
}

// Keeps frequencies apart, so that the filter cannot swing up.
void stabilize(std::span<double> lsf) {
  constexpr double pi = std::numbers::pi;
  lsf[0] = std::max(lsf[0], 0.0015 * pi);
  for (size_t i = 1; i < lsf.size(); i++) lsf[i] = std::max(lsf[i], lsf[i - 1] + 0.0125 * pi);
  lsf.back() = std::min(lsf.back(), 0.9985 * pi);
  std::ranges::sort(lsf);
}

}  // namespace

Filter lpcFromLSF(const Filter& lsf, int order) {
  const int half = order / 2;
  double polynomials[2][kMostOrder / 2 + 1];
  for (int first = 0; first < 2; first++) {
    double* f = polynomials[first];
    f[0] = 1;
    f[1] = -2 * std::cos(lsf[first]);
    for (int i = 2; i <= half; i++) {
      const double d = -2 * std::cos(lsf[first + 2 * (i - 1)]);
      f[i] = 2 * f[i - 2] + d * f[i - 1];
      for (int j = i - 1; j > 1; j--) f[j] += d * f[j - 1] + f[j - 2];
      f[1] += d;
    }
  }
  auto& [p, q] = polynomials;
  Filter a{};
  for (int k = 0; k < half; k++) {
    const double sum = p[k + 1] + p[k], difference = q[k + 1] - q[k];
    a[k] = (sum + difference) / 2;
    a[order - 1 - k] = (sum - difference) / 2;
  }
  return a;
}

void Decoder::dropState() {
  st_ = {};
  for (int i = 0; i < s_->order; i++) st_.prevLSF[i] = (i + 1) * std::numbers::pi / (s_->order + 1);
  cache_.reset();
}

// ---- Units ----

Err Decoder::decodeUnit(Unit u, std::vector<float>& pcm) {
  Reader br(u);
  br.skip(4);  // a sequence number
  const bool resid = br.bit();
  int count = int(br.bits(6));
  if (count == 63) count = int(br.bits(6));
  const size_t spill = br.bits(s_->spillBits);
  if (br.truncated() || br.left() < int64_t(spill)) return errDamaged;

  // Gives whether the superframe was all there; else nothing has changed.
  Err err;
  auto whole = [&](Reader& br) {
    const State before = st_;
    const size_t had = pcm.size();
    err = superframe(br, resid, pcm);
    if (!br.truncated() && !err) return true;
    if (br.truncated()) err = {};
    st_ = before;
    pcm.resize(had);
    return false;
  };
  if (cache_) {
    SavedBits all = *std::exchange(cache_, {});
    all.append(u, br.position(), spill);
    Reader rest(all.bytes);
    whole(rest);
    if (err) return err;
  }
  br.skip(spill);
  for (; count; count--) {
    const size_t start = br.position();
    if (whole(br)) continue;
    if (err) return err;
    cache_ = shiftBits(u, start);
    break;
  }
  return {};
}

Err Decoder::superframe(Reader& br, bool resid, std::vector<float>& pcm) {
  if (!br.bit()) return errProInVoice;
  const int samples = br.bit() ? int(br.bits(12)) : kMostSamples;
  if (samples > kMostSamples) return errDamaged;

  std::array<Filter, 3> lsf;
  if (resid) {
    lsf[2] = independent(br);
    residual(br, lsf[2], lsf[0], lsf[1]);
    addMean(lsf[2]);
  }
  std::array<double, kMostSamples> sound;
  for (int k = 0; k < 3; k++) {
    if (!resid) {
      lsf[k] = independent(br);
      addMean(lsf[k]);
    }
    if (!frame(br, lsf[k], std::span(sound).subspan(k * kFrame).first<kFrame>())) return errDamaged;
    if (br.truncated()) return {};
  }
  if (br.bit()) br.skip(10 * (br.bits(4) + 1));  // what the encoder counted
  if (br.truncated()) return {};
  for (int i = 0; i < samples; i++) pcm.push_back(float(std::clamp(sound[i], -1., 1.)));
  return {};
}

// ---- Filters ----

void Decoder::addMean(Filter& lsf) const {
  for (int i = 0; i < s_->order; i++) lsf[i] += s_->mean[i];
  stabilize(std::span(lsf).first(s_->order));
}

// A set that stands for itself, but for what all sets have in common.
Filter Decoder::independent(Reader& br) const {
  Filter lsf{};
  const std::span all(lsf);
  if (s_->order == 10) {
    int row = 0;
    for (int stage = 0; int bits : {8, 6, 5, 5}) {
      add(i10[stage++], dqLsp10i[row + br.bits(bits)], all.first(10));
      row += 1 << bits;
    }
    return lsf;
  }
  const uint32_t e0 = br.bits(8), e1 = br.bits(6), e2 = br.bits(7), e3 = br.bits(6);
  add(i16[0], dqLsp16i1[e0], all.first(5));
  add(i16[1], dqLsp16i1[256 + e1], all.first(5));
  add(i16[2], dqLsp16i2[e2], all.subspan(5, 5));
  add(i16[3], dqLsp16i2[128 + e3], all.subspan(5, 5));
  add(i16[4], dqLsp16i3[br.bits(7)], all.subspan(10, 6));
  return lsf;
}

// Two sets, between the last one and `ind`.
void Decoder::residual(Reader& br, const Filter& ind, Filter& f0, Filter& f1) const {
  const uint32_t place = br.bits(5);
  Filter r[2] = {};
  if (s_->order == 10) {
    int row = 0;
    for (int stage = 0; int bits : {7, 6, 6}) {
      const uint8_t* entry = dqLsp10r[row + br.bits(bits)];
      for (int j : {0, 1}) add(r10[stage], entry + j, std::span(r[j]).first(10), 2);
      stage++;
      row += 1 << bits;
    }
  } else {
    const uint8_t* e0 = dqLsp16r1[br.bits(7)];
    const uint8_t* e1 = dqLsp16r2[br.bits(7)];
    const uint8_t* e2 = dqLsp16r3[br.bits(7)];
    for (int j : {0, 1}) {
      const std::span all(r[j]);
      add(r16[0], e0 + j, all.first(5), 2);
      add(r16[1], e1 + j, all.subspan(5, 5), 2);
      add(r16[2], e2 + j, all.subspan(10, 6), 2);
    }
  }
  for (int j : {0, 1}) {
    const double* weights = s_->order == 10
                                ? (s_->qmode ? lsp10IntercoeffB : lsp10IntercoeffA)[place][j]
                                : (s_->qmode ? lsp16IntercoeffB : lsp16IntercoeffA)[place][j];
    Filter& f = j ? f1 : f0;
    for (int i = 0; i < s_->order; i++)
      f[i] = (st_.prevLSF[i] - s_->mean[i] - ind[i]) * weights[i] + ind[i] - r[j][i];
    addMean(f);
  }
}

}  // namespace voice
}  // namespace zoruduzo::wma
