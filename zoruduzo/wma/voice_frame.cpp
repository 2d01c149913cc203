// A frame's excitation and its sound. The excitation of each block is what a codebook gives,
// noise or pulses, and on top of it, for voiced sounds, the excitation of one pitch before.

#include <algorithm>
#include <cmath>

#include "zoruduzo/wma/voice.h"
#include "zoruduzo/wma/voice_tables.h"

namespace zoruduzo::wma::voice {
namespace {

enum Adaptive { kNone, kGliding, kByBlock };            // how the pitch is coded
enum Fixed { kSilence, kHardCoded, kTrains, kPulses };  // and the rest

struct Type {
  int blocks, acb, fcb, pairs;  // how many of five pulses are two
};
constexpr Type types[17] = {
    {1, kNone, kSilence, 0},   {2, kNone, kHardCoded, 0}, {2, kGliding, kTrains, 0},
    {2, kGliding, kPulses, 2}, {2, kGliding, kPulses, 5}, {4, kGliding, kPulses, 0},
    {4, kGliding, kPulses, 2}, {4, kGliding, kPulses, 5}, {2, kByBlock, kPulses, 0},
    {2, kByBlock, kPulses, 2}, {2, kByBlock, kPulses, 5}, {4, kByBlock, kPulses, 0},
    {4, kByBlock, kPulses, 2}, {4, kByBlock, kPulses, 5}, {8, kByBlock, kPulses, 0},
    {8, kByBlock, kPulses, 2}, {8, kByBlock, kPulses, 5},
};

// ---- Trains of pulses ----

struct Pulse {
  int pos;
  double amp;
  bool repeat;  // once more each pitch
};

// The trains of a frame of two blocks. They begin where the frame says, and in windows of W
// positions around there, each pulse is placed more exactly.
class Trains {
 public:
  Trains(Reader& br, int pitch0, int pitch1);
  std::vector<Pulse> block(Reader& br, int b);

 private:
  int P_[2];
  bool ext_ = false;
  int W_;
  int count_[2];
  int first_[2];
  int cache_ = 0;  // where the last pulse of block 0 comes again
};

// 94 places for the first pulse, dense around the first pitches.
int startOf(int u) {
  if (u < 14) return -11 + 2 * u;
  if (u < 16) return 18 - (u - 14);
  if (u < 31) return 19 + (u - 16);
  return 35 + 2 * (u - 31);
}

int raised(int pos, int pitch) {
  while (pos < 0) pos += pitch;
  return pos;
}

Trains::Trains(Reader& br, int pitch0, int pitch1) : P_{pitch0, pitch1} {
  int u = int(br.bits(6));
  if (u >= 54) {
    ext_ = true;
    u = 4 * u + int(br.bits(2)) - 162;
  }
  const int start = startOf(u), o = raised(start, P_[0]);
  count_[0] = (P_[0] - o + 79) / P_[0];
  count_[1] = (P_[1] - o - P_[0] * count_[0] + 159) / P_[1];
  W_ = std::min(P_[0], P_[1]) <= 32 ? 16 : 24;
  first_[0] = o - W_ / 2;
  first_[1] = o + P_[0] * count_[0] - (W_ + kFrame) / 2;
  if (start >= kHalf) return;
  while (first_[1] + W_ - P_[1] > 0) first_[1] -= P_[1];
  while (start < 0 && first_[0] + W_ - P_[0] > 0) first_[0] -= P_[0];
}

std::vector<Pulse> Trains::block(Reader& br, int b) {
  std::vector<Pulse> pulses;
  const int pitch = P_[b];
  const bool train = count_[b] > 0;
  uint32_t v = br.bits(ext_ && b == 0 ? 10 : 12);
  if (!train) {
    const int k = int(v >> 1 & 255);
    const auto [delta, pos] = k <= 78    ? std::pair{1, k + 1}
                              : k <= 155 ? std::pair{3, k - 76}
                              : k <= 230 ? std::pair{5, k - 151}
                                         : std::pair{7, k - 224};
    const double amp = v & 0x200 ? -1 : 1;
    pulses.push_back({pos - delta, amp, false});
    pulses.push_back({pos, v & 1 ? -amp : amp, false});
  } else {
    const int count = W_ == 16 ? 4 : 3, bits = W_ == 16 ? 3 : 4;
    for (int j = count - 1; j >= 0; j--, v >>= bits) {
      const int index = int(v & ((1u << (bits - 1)) - 1));
      const int pos = raised(j + index * count + first_[b], pitch);
      if (pos < kHalf) pulses.push_back({pos, v >> (bits - 1) & 1 ? -1. : 1., true});
    }
  }

  // One more pulse takes the nth of the positions that no window covers.
  int off = first_[b], range = 16;
  while (train && off + W_ < 1) off += pitch;
  if (count_[0] > 0) {
    range = b == 0 ? 32 : 8;
    if (b == 1 && train) off = cache_;
  }
  bool taken[kHalf] = {};
  for (int o = off; train && o < kHalf; o += pitch)
    for (int i = std::max(o, 0); i < std::min(o + W_, kHalf); i++) taken[i] = true;

  int n = int(br.bits(count_[0] < 1 ? 4 : 5 - 2 * b));
  const int start = train ? off - range / 2 : 0;
  for (int i = start; i < start + range + kHalf; i++) {
    int x = raised(i, pitch);
    if (x >= kHalf) x = int(std::ranges::find(taken, false) - taken);
    if (x == kHalf) break;
    if (std::exchange(taken[x], true) || n-- > 0) continue;
    pulses.push_back({x, br.bit() ? -1. : 1., true});
    cache_ = (pitch - (kHalf - x) % pitch) % pitch;
    break;
  }
  return pulses;
}

// ---- The excitation of one pitch before ----

// E is written from `base` on. A short pitch reads what has just been written.
void asymACB(std::span<double> E, int base, int absStart, int S, int last, int cur) {
  const int step = (cur - last) * 65536 / kFrame;
  for (int n = 0; n < S; n++) {
    const int x = last * 65536 + step * (absStart + n);
    const int p = (x + 0x6FFF) >> 16;
    const int phase = (8 * (p * 65536 - x) + 0x58001) >> 16;
    const int src = base + n - p;
    double sum = 0;
    for (int i = 0; i < 9; i++) {
      if (src + i >= 0 && src + i < int(E.size())) sum += E[src + i] * ipol1Coeffs[i][phase];
      if (src - 1 - i >= 0) sum += E[src - 1 - i] * ipol1Coeffs[i][17 - phase];
    }
    E[base + n] = sum;
  }
}

void hammingACB(std::span<double> E, int base, int S, int lag4) {
  const int f = lag4 & 3;
  for (int n = 0; n < S; n++) {
    const int src = base + n - (lag4 >> 2);
    if (f == 0) {
      if (src >= 0) E[base + n] = E[src];
      continue;
    }
    double sum = 0;
    for (int i = 0; i < 8; i++) {
      if (src + i >= 0 && src + i < int(E.size())) sum += ipol2Coeffs[i][f] * E[src + i];
      if (src - 1 - i >= 0) sum += ipol2Coeffs[i][4 - f] * E[src - 1 - i];
    }
    E[base + n] = sum;
  }
}

// An offset into the noise that looks like chance, but is the encoder's too.
int silenceOffset(int frameCount, int b, int S) {
  const int64_t x = (b * 1877 + frameCount) % 65535, y = x % 9;
  return int(x * 49995 / (5 * y + 6) % 65536 % (1000 - S));
}

// ---- What a codebook gives to a block ----

void addTrains(std::span<const Pulse> pulses, int pitch, std::span<double> block) {
  for (const Pulse& pulse : pulses)
    for (int i = pulse.pos; i < int(block.size()); i += pitch) {
      if (i >= 0) block[i] += pulse.amp;
      if (!pulse.repeat) break;
    }
}

// Five pulses, or pairs of them, each at one of every fifth place.
void addPulses(Reader& br, int width, int pairs, std::span<double> block) {
  auto add = [&](int i, double amp) {
    if (i < int(block.size())) block[i] += amp;
  };
  for (int t = 0; t < 5; t++) {
    const double sign = br.bit() ? 1 : -1;
    const int p1 = int(br.bits(width));
    add(t + 5 * p1, sign);
    if (t >= pairs) continue;
    const int p2 = int(br.bits(width));
    add(t + 5 * p2, p1 < p2 ? -sign : sign);
  }
}

void addNoise(Reader& br, std::span<double> block) {
  const double* noise = &stdCodebook[br.bits(8)];
  const double gain = gainUniversal[br.bits(6)];
  for (size_t i = 0; i < block.size(); i++) block[i] = noise[i] * gain;
}

void addSilence(Reader& br, int offset, std::span<double> block) {
  const double gain = gainSilence[br.bits(8)];
  for (size_t i = 0; i < block.size(); i++) block[i] = stdCodebook[offset + i] * gain;
}

bool finite(std::span<const double> values) {
  return std::ranges::all_of(values, [](double v) { return std::isfinite(v); });
}

}  // namespace

int Decoder::frameType(Reader& br) const {
  for (int group = 0; group < 6; group++)
    if (const int x = int(br.bits(2)); x < 3) return s_->tree[3 * group + x];
  return s_->tree[18 + br.bits(2)];
}

// The last gains predict the next one. A long block counts as several.
void Decoder::pushGain(double v, int lb) {
  const int shift = std::min(8 >> lb, 6);
  std::shift_right(st_.gainPred.begin(), st_.gainPred.end(), shift);
  std::fill_n(st_.gainPred.begin(), shift, v);
}

double Decoder::pulseGain(int code, int lb) {
  constexpr double co[6] = {0.8169, -0.06545, 0.1726, 0.0185, -0.0359, 0.0458};
  double gain = gainCodebookFcb[code] - 5.240916164;
  for (int i = 0; i < 6; i++) gain += st_.gainPred[i] * co[i];
  pushGain(std::clamp(gainCodebookFcb[code], -2.9957322736, 1.6094379124), lb);
  return std::exp(gain);
}

Decoder::Glide Decoder::readGlide(Reader& br) const {
  const int pitch = std::min(s_->maxPitch - 1, s_->minPitch + int(br.bits(s_->pitchBits)));
  const bool abrupt = 20 * std::abs(pitch - st_.lastPitch) > pitch + st_.lastPitch;
  return {st_.lastACB == kNone || abrupt ? pitch : st_.lastPitch, pitch};
}

int Decoder::Glide::in(int b, int blocks) const {
  return int(std::lround((b + 0.5) * (to - from) / blocks + from));
}

// The first block tells its code, the others by how much it differs from the one before.
int Decoder::readLag(Reader& br, int b, int before) const {
  const Setup& s = *s_;
  int code;
  if (b == 0) {
    code = int(br.bits(s.blockBits));
  } else {
    const int most = s.blockCodes + s.deltaHalf - (1 << s.deltaBits);
    code = std::min(most, std::max(s.deltaHalf, before)) + int(br.bits(s.deltaBits)) - s.deltaHalf;
  }
  return std::clamp(code, 0, s.blockCodes - 1);
}

// In quarters of a sample: the code is finer for short pitches.
int Decoder::hammingLag(int code) const {
  const int* conv = s_->conv;
  const int t1 = 4 * (conv[1] - conv[0]), t2 = 2 * (conv[2] - conv[1]);
  if (code < t1) return 4 * conv[0] + code;
  if (code < t1 + t2) return 4 * conv[1] + 2 * (code - t1);
  return 4 * (conv[2] + code - t1 - t2);
}

// Sends a block through the filter, which changes little by little. `order` samples of sound lie
// before `out`.
void Decoder::speak(std::span<const double> excitation, const Filter& lsf, double* out) const {
  const Filter a = lpcFromLSF(lsf, s_->order);
  for (size_t n = 0; n < excitation.size(); n++) {
    double sum = excitation[n];
    for (int k = 1; k <= s_->order; k++) sum -= a[k - 1] * out[int(n) - k];
    out[n] = sum;
  }
}

// False: the data is damaged.
bool Decoder::frame(Reader& br, const Filter& cur, Frame sound) {
  const Setup& s = *s_;
  const int type = frameType(br);
  if (type < 0) return false;
  const auto [blocks, acb, fcb, pairs] = types[type];
  const int S = kFrame / blocks, lb = std::countr_zero(unsigned(blocks));

  const Glide glide = acb == kGliding ? readGlide(br) : Glide{st_.lastPitch, st_.lastPitch};
  auto pitch = [&](int b) { return std::max(1, glide.in(b, 2)); };  // of trains
  std::optional<Trains> trains;
  if (fcb == kTrains) trains.emplace(br, pitch(0), pitch(1));

  std::array<double, kMostHistory + kFrame> excitation{};
  const std::span E = std::span(excitation).first(s.histLen + kFrame);
  std::copy_n(st_.exc.begin(), s.histLen, E.begin());
  std::array<double, kMostOrder + kFrame> withHistory;
  double* const out = &withHistory[s.order];
  std::copy_n(st_.syn.begin(), s.order, withHistory.begin());

  int lag = 0, firstLag = 0;  // as codes
  for (int b = 0; b < blocks; b++) {
    std::array<double, kFrame> room{};
    const auto fixed = std::span(room).first(S);
    int gain = 0;  // as a code
    if (acb == kByBlock) lag = readLag(br, b, lag);
    if (b == 0) firstLag = lag;
    if (fcb == kSilence || fcb == kHardCoded) {
      if (fcb == kSilence) addSilence(br, silenceOffset(st_.frameCount, b, S), fixed);
      if (fcb == kHardCoded) addNoise(br, fixed);
      pushGain(0, lb);
    } else {
      if (fcb == kTrains) addTrains(trains->block(br, b), pitch(b), fixed);
      if (fcb == kPulses) addPulses(br, 5 - lb, pairs, fixed);
      gain = int(br.bits(7));
      const double factor = pulseGain(gain, lb);
      for (double& v : fixed) v *= factor;
    }

    const int base = s.histLen + S * b;
    const auto block = E.subspan(base, S);
    if (acb == kGliding) asymACB(E, base, S * b, S, glide.from, glide.to);
    if (acb == kByBlock) hammingACB(E, base, S, hammingLag(lag));
    const double before = acb ? gainCodebookAcb[gain] : 0;
    for (int i = 0; i < S; i++) block[i] = block[i] * before + fixed[i];

    Filter lsf{};
    for (int i = 0; i < s.order; i++)
      lsf[i] = (b + 0.5) / blocks * (cur[i] - st_.prevLSF[i]) + st_.prevLSF[i];
    speak(block, lsf, out + S * b);
  }
  // An echo that grows without end would stay in every later frame.
  if (!finite(E) || !finite({out, size_t(kFrame)})) return false;

  const Filter oldLSF = st_.prevLSF;
  std::copy_n(&out[kFrame - s.order], s.order, st_.syn.begin());
  std::copy_n(&E[kFrame], s.histLen, st_.exc.begin());
  st_.prevLSF = cur;
  st_.lastACB = acb;
  st_.lastPitch = acb == kByBlock ? hammingLag(lag) >> 2 : glide.to;
  st_.frameCount = (st_.frameCount + 1) % 65535;

  if (!s.apf) {
    std::copy_n(out, kFrame, sound.begin());
    return true;
  }
  const int firstPitch = acb == kByBlock ? hammingLag(firstLag) >> 2 : glide.in(0, blocks);
  st_.pf.postfilter(s, std::span(withHistory).first(s.order + kFrame), oldLSF, cur, firstPitch, fcb,
                    sound);
  return finite(sound) && finite(st_.pf.excHist) && finite(st_.pf.syn) && finite(st_.pf.overlap) &&
         finite(st_.pf.dc) && std::isfinite(st_.pf.gainMem);
}

}  // namespace zoruduzo::wma::voice
