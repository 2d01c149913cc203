// Upwards, the rate is first doubled by two chains of all-pass filters, one for the even and one
// for the odd samples, and then a short filter finds the values between them at any of twelve
// places. Downwards, a filter with feedback takes away what would fold back, and a longer one
// picks the samples. Each filter's past is kept, so pieces join without a seam.
//
// The first millisecond of each piece goes through a buffer where the end of the piece before
// waits: that is how the delay is made equal for all rates.

#include "zoruduzo/opus/silk/resampler.h"

#include <algorithm>

#include "zoruduzo/opus/silk/fixed.h"

namespace zoruduzo::opus {
namespace {

constexpr int32_t kUp2HQ[2][3] = {{1746, 14986, 39083}, {6854, 25769, 55542}};

// The first halves of twelve filters; the rest of each mirrors the one at the other end.
constexpr int16_t kFracFIR12[12][4] = {
    {189, -600, 617, 30567},  {117, -159, -1070, 29704}, {52, 221, -2392, 28276},
    {-4, 529, -3350, 26341},  {-48, 758, -3956, 23973},  {-80, 905, -4235, 21254},
    {-99, 972, -4222, 18278}, {-107, 967, -3957, 15143}, {-103, 896, -3487, 11950},
    {-91, 773, -2865, 8798},  {-71, 611, -2143, 5784},   {-46, 425, -1375, 2996}};

constexpr int16_t k34[] = {-20694, -13867, -49, 64,  17,   -157, 353,  -496, 163,  11047,
                           22205,  -39,    6,   91,  -170, 186,  23,   -896, 6336, 19928,
                           -19,    -36,    102, -89, -24,  328,  -951, 2568, 15909};
constexpr int16_t k23[] = {-14457, -14019, 64,  128, -122, 36,  310,  -768, 584,  9267,
                           17733,  12,     128, 18,  -142, 288, -117, -865, 4123, 14459};
constexpr int16_t k12[] = {616, -14323, -10,  39,   58,   -46,  -84,
                           120, 184,    -315, -541, 1284, 5380, 9024};
constexpr int16_t k13[] = {16102, -15162, -13, 0,    20,   26,  5,   -31,  -43,  -4,
                           65,    90,     7,   -157, -248, -44, 593, 1583, 2612, 3271};
constexpr int16_t k14[] = {22500, -15099, 3,    -14, -20, -15, 2,   25,  37,   25,
                           -16,   -71,    -107, -79, 50,  292, 623, 982, 1288, 1464};
constexpr int16_t k16[] = {27540, -15257, 17, 12,  8,   1,   -10, -22, -30, -32,
                           -22,   3,      44, 100, 168, 243, 317, 381, 429, 455};

// Input samples that wait, from 8, 12 and 16 kHz (rows) to 8, 12, 16, 24 and 48 kHz.
constexpr int kDelayDec[3][5] = {{4, 0, 2, 0, 0}, {0, 9, 4, 7, 4}, {0, 3, 12, 7, 7}};

// The step from one output sample to the next, rounded up: a little too long, never too short.
int32_t step(int fsIn, int fsOut, int doubled) {
  int32_t ratio = ((fsIn << (14 + doubled)) / fsOut) << 2;
  while (smulww(ratio, fsOut) < fsIn << doubled) ratio++;
  return ratio;
}

typedef int32_t Ints __attribute__((vector_size(32), aligned(4)));

// For the places 0, 1 ... count - 1, the sum of the taps' products with the signals there, a signal
// for each tap and one for its mirror image. Eight places are computed at a time, some beyond the
// end.
[[gnu::always_inline]] inline void weigh(int32_t* sums, int count,
                                         const int32_t* const (*signals)[2], const int16_t* taps,
                                         int n) {
  for (int i = 0; i < count; i += 8) {
    Ints sum{};
    for (int j = 0; j < n; j++) {
      const Ints both = *reinterpret_cast<const Ints*>(signals[j][0] + i) +
                        *reinterpret_cast<const Ints*>(signals[j][1] + i);
      sum += (both >> 16) * taps[j] + (((both & 0xFFFF) * taps[j]) >> 16);  // smulwb
    }
    *reinterpret_cast<Ints*>(sums + i) = sum;
  }
}

// For processors with and without wide registers.
[[gnu::target("avx2")]] void weighWide(int32_t* sums, int count, const int32_t* const (*signals)[2],
                                       const int16_t* taps, int n) {
  weigh(sums, count, signals, taps, n);
}
void weighPlain(int32_t* sums, int count, const int32_t* const (*signals)[2], const int16_t* taps,
                int n) {
  weigh(sums, count, signals, taps, n);
}

}  // namespace

base::Err silkResampler::init(int fsIn, int fsOut) {
  *this = {};
  const int ins[] = {8000, 12000, 16000}, outs[] = {8000, 12000, 16000, 24000, 48000};
  const auto i = std::find(std::begin(ins), std::end(ins), fsIn) - ins;
  const auto o = std::find(std::begin(outs), std::end(outs), fsOut) - outs;
  if (i == 3 || o == 5)
    return base::errorf(
        "opus: SILK cannot resample {} Hz to {} Hz: "
        "use 8, 12 or 16 kHz to 8, 12, 16, 24 or 48 kHz",
        fsIn, fsOut);
  inputDelay = kDelayDec[i][o];
  fsInKHz = fsIn / 1000;
  fsOutKHz = fsOut / 1000;
  batchSize = 10 * fsInKHz;
  if (fsOut == fsIn)
    mode = copy;
  else if (fsOut == 2 * fsIn)
    mode = twice;
  else if (fsOut > fsIn)
    mode = up;
  else if (mode = down; 4 * fsOut == 3 * fsIn)
    firFracs = 3, firOrder = 18, coefs = k34;
  else if (3 * fsOut == 2 * fsIn)
    firFracs = 2, firOrder = 18, coefs = k23;
  else
    firFracs = 1, firOrder = 24, coefs = k12;
  invRatioQ16 = step(fsIn, fsOut, mode == up);
  return {};
}

base::Err silkResampler::initEnc(int fsOut) {
  *this = {};
  if (fsOut == 8000)
    coefs = k16, inputDelay = 18;
  else if (fsOut == 12000)
    coefs = k14, inputDelay = 10;
  else if (fsOut == 16000)
    coefs = k13, inputDelay = 12;
  else
    return base::errorf("opus: SILK cannot code at {} Hz: use 8, 12 or 16 kHz", fsOut);
  fsInKHz = 48;
  fsOutKHz = fsOut / 1000;
  batchSize = 480;
  mode = down;
  firFracs = 1;
  firOrder = 36;
  invRatioQ16 = step(48000, fsOut, 0);
  return {};
}

void silkResampler::process(std::span<int16_t> out, std::span<const int16_t> in) {
  const size_t delay = size_t(inputDelay), n = size_t(fsInKHz) - delay;
  std::copy_n(in.begin(), n, delayBuf + delay);
  auto convert = [&](int16_t* to, std::span<const int16_t> from) {
    switch (mode) {
      case copy:
        std::copy(from.begin(), from.end(), to);
        break;
      case twice:
        up2HQ(to, from);
        break;
      case up:
        iirFIR(to, from);
        break;
      case down:
        downFIR(to, from);
        break;
    }
  };
  convert(out.data(), std::span(delayBuf).first(size_t(fsInKHz)));
  convert(out.data() + fsOutKHz, in.subspan(n, in.size() - size_t(fsInKHz)));
  std::copy_n(in.end() - ptrdiff_t(delay), delay, delayBuf);
}

void silkResampler::up2HQ(int16_t* out, std::span<const int16_t> in) {
  for (int16_t sample : in) {
    for (int half = 0; half < 2; half++) {
      int32_t* s = sIIR + 3 * half;
      const int32_t* c = kUp2HQ[half];
      int32_t x = allPass(s[0], sample * 1024, c[0]);
      x = allPass(s[1], x, c[1]);
      x = allPass(s[2], x, c[2]);
      *out++ = int16_t(sat16(rshiftRound(x, 10)));
    }
  }
}

void silkResampler::iirFIR(int16_t* out, std::span<const int16_t> in) {
  int16_t buf[2 * 160 + 8];
  std::copy_n(sFIR, 8, buf);
  while (!in.empty()) {
    const size_t n = std::min(in.size(), size_t(batchSize));
    up2HQ(buf + 8, in.first(n));
    for (int32_t idx = 0; idx < int32_t(n) << 17; idx += invRatioQ16) {
      const int t = ((idx & 65535) * 12) >> 16;
      const int16_t* p = buf + (idx >> 16);
      const int16_t* rise = kFracFIR12[t];
      const int16_t* fall = kFracFIR12[11 - t];
      int32_t sum = 0;
      for (int j = 0; j < 4; j++) sum += p[j] * rise[j] + p[7 - j] * fall[j];
      *out++ = int16_t(sat16(rshiftRound(sum, 15)));
    }
    std::copy_n(buf + 2 * n, 8, buf);
    in = in.subspan(n);
  }
  std::copy_n(buf, 8, sFIR);
}

// Every `step`th sample of the filtered buffer.
int16_t* silkResampler::pick(int16_t* out, const int32_t* buf, int n, int step) const {
  // Neighbours in the output are neighbours in one of `step` signals, too.
  int32_t signals[6][(480 + 36) / 2 + 8], sums[240 + 8];
  for (int s = 0; s < step; s++) {
    int32_t* to = signals[s];
    for (int i = s; i < n + firOrder; i += step) *to++ = buf[i];
    std::fill_n(to, 8, 0);  // what is computed beyond the end
  }
  const int32_t* places[18][2];
  for (int j = 0; j < firOrder / 2; j++) {
    const int mirror = firOrder - 1 - j;
    places[j][0] = signals[j % step] + j / step;
    places[j][1] = signals[mirror % step] + mirror / step;
  }
  const auto weigh = __builtin_cpu_supports("avx2") ? weighWide : weighPlain;
  weigh(sums, n / step, places, coefs.data() + 2, firOrder / 2);
  return std::transform(sums, sums + n / step, out,
                        [](int32_t v) { return int16_t(sat16(rshiftRound(v, 6))); });
}

void silkResampler::downFIR(int16_t* out, std::span<const int16_t> in) {
  int32_t buf[480 + 36];
  std::copy_n(sDownFIR, firOrder, buf);
  while (!in.empty()) {
    const size_t n = std::min(in.size(), size_t(batchSize));
    for (size_t i = 0; i < n; i++) {
      int32_t o = add32(sIIR[0], in[i] * 256);
      buf[size_t(firOrder) + i] = o;
      o = shl32(o, 2);
      sIIR[0] = smlawb(sIIR[1], o, coefs[0]);
      sIIR[1] = smulwb(o, coefs[1]);
    }
    if (firFracs == 1) {
      out = pick(out, buf, int(n), invRatioQ16 >> 16);
    } else {
      const int16_t* taps = coefs.data() + 2;
      for (int32_t idx = 0; idx < int32_t(n) << 16; idx += invRatioQ16) {
        const int32_t* p = buf + (idx >> 16);
        const int t = ((idx & 65535) * firFracs) >> 16;
        const int16_t* rise = taps + 9 * t;
        const int16_t* fall = taps + 9 * (firFracs - 1 - t);
        int32_t sum = 0;
        for (int j = 0; j < 9; j++) sum = smlawb(smlawb(sum, p[j], rise[j]), p[17 - j], fall[j]);
        *out++ = int16_t(sat16(rshiftRound(sum, 6)));
      }
    }
    std::copy_n(buf + n, firOrder, buf);
    in = in.subspan(n);
  }
  std::copy_n(buf, firOrder, sDownFIR);
}

}  // namespace zoruduzo::opus
