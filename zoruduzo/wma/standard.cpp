// The header of a stream has little more than its bit rate. Which codes a stream uses, how its
// bands lie and where noise takes over: all that follows from the bits that a sample has, by
// rules that the encoder has too. So each threshold here is exact, to the last bit.

#include "zoruduzo/wma/standard.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>

#include "base/bytes.h"
#include "zoruduzo/wma/standard_tables.h"

namespace zoruduzo::wma {
namespace {

using base::errorf;

constexpr base::ErrorValue errNoBitRate{
    "the WMA stream header has no bit rate (the file is damaged)"};

// Streams of version 2 with exactly these flags have blocks of one size all the same.
constexpr int kOneSize = 0x000D;

// The encoder has its thresholds and factors in these steps.
constexpr double steps(double x) { return double(int(x * 65536 + 0.5)) / 65536; }
static_assert(steps(0.72) == 0.720001220703125 && steps(0.4) == 0.399993896484375);

struct NoiseRule {
  double high;  // where noise begins, as a part of the spectrum
  bool noise;
};
// `bits` are those of a sample; `bits1` count a pair of channels as 1.6.
NoiseRule noiseRule(const Setup& s, double bits, double bits1) {
  int64_t known = s.rate;
  if (s.version == 2) {
    known = 8000;
    for (int64_t rate : {11025, 16000, 22050, 44100})
      if (rate <= s.rate) known = rate;
  }
  switch (known) {
    case 44100:
      if (bits1 >= steps(0.61)) return {1, false};
      return {steps(0.4), true};
    case 22050:
      if (bits1 >= steps(1.16)) return {1, false};
      return {bits1 >= steps(0.72) ? steps(0.7) : steps(0.6), true};
    case 16000:
      return {bits > 0.5 ? 0.5 : steps(0.3), true};
    case 11025:
      return {steps(0.7), true};
    case 8000:
      if (bits <= 0.625) return {0.5, true};
      if (bits > 0.75) return {1, false};
      return {steps(0.65), true};
  }
  return {bits >= steps(0.8) ? 0.75 : bits >= steps(0.6) ? steps(0.6) : 0.5, true};
}

// The widths of an envelope's bands in a block of M lines.
std::vector<int> bandWidths(const Setup& s, int M) {
  std::vector<int> widths;
  int64_t prev = 0;
  if (s.version == 1) {
    // Those of the whole frame, whatever the block has. Some are empty.
    for (int64_t freq : criticalFreqs) {
      const int64_t pos = std::min<int64_t>((s.rate / 2 + freq * s.N * 2) / s.rate, s.N);
      widths.push_back(int(pos - prev));
      if (pos == s.N) break;
      prev = pos;
    }
    return widths;
  }
  if (M <= 512 && s.rate >= 22050) {
    const ExpBands& fixed = s.rate >= 44100   ? expBand44100
                            : s.rate >= 32000 ? expBand32000
                                              : expBand22050;
    const auto& row = fixed[M == 128 ? 0 : M == 256 ? 1 : 2];
    return {row.begin(), row.end()};
  }
  for (int64_t freq : criticalFreqs) {
    const int64_t pos = std::min<int64_t>((M * freq + s.rate) * 2 / (4 * s.rate) * 4, M);
    if (pos > prev) widths.push_back(int(pos - prev));
    if (pos == M) break;
    prev = pos;
  }
  return widths;
}

Err buildBands(Setup& s, double high) {
  for (int j = 0; j <= s.k; j++) {
    Setup::Bands& b = s.bands[j];
    const int M = s.N >> j;
    b.bandW = bandWidths(s, M);
    const int sum = std::accumulate(b.bandW.begin(), b.bandW.end(), 0);
    if (sum != M && (s.version == 2 || j == 0))
      return errorf("the WMA bands of a {}-bin block cover {} bins: the stream is not read", M,
                    sum);

    b.coefsEnd = (s.N - s.N * 9 / 100) >> j;
    b.highStart = int(2 * high * M / double(s.rate) + 0.5);
    int pos = 0;
    for (int width : b.bandW) {
      const int from = std::max(pos, b.highStart), to = std::min(pos + width, b.coefsEnd);
      if (to > from) b.highW.push_back(to - from);
      pos += width;
    }
  }
  return {};
}

void buildQuick(Setup& s, int t, const CodeTable& table) {
  for (size_t symbol = 2; symbol < table.codes.size(); symbol++) {
    const auto [run, level] = s.runs[t][symbol];
    const int length = table.bits[symbol] + 1, left = s.kQuick - length;
    if (left < 0 || run > 255) continue;
    for (int sign = 0; sign < 2; sign++) {
      auto* const slots = &s.quick[t][(table.codes[symbol] * 2 + sign) << left];
      const auto value = int16_t(sign ? level : -level);
      std::fill_n(slots, 1 << left,
                  Setup::Quick{uint8_t(length), uint8_t(run), uint16_t(run + 1), value, value});
    }
  }
  // Where the bits behind the first one have another.
  const auto single = s.quick[t];
  for (size_t bits = 0; bits < single.size(); bits++) {
    Setup::Quick& both = s.quick[t][bits];
    const Setup::Quick& next = single[bits << both.length & (single.size() - 1)];
    if (!both.length || !next.length || both.length + next.length > s.kQuick) continue;
    both.length += next.length;
    both.lines += next.lines;
    both.second = next.level;
  }
}

void buildTables(Setup& s) {
  for (int t = 0; t < 2; t++) {
    const CoefTable& table = coefTables[2 * s.pairT + t];
    s.coefTree[t] = {table.bits, table.codes};
    s.runs[t] = {{0, 0}, {0, 0}};
    for (size_t level = 0; level < table.levels.size(); level++)
      for (uint16_t run = 0; run < table.levels[level]; run++)
        s.runs[t].push_back({run, uint16_t(level + 1)});
    buildQuick(s, t, table);
  }
  s.scaleTree = {scaleTable.bits, scaleTable.codes};
  s.hgainTree = {hgainTable.bits, hgainTable.codes};

  for (int j = 0; j <= s.k; j++) {
    const int M = s.N >> j;
    // Samples are those of 16 bits, upside down.
    s.mdct[j] = &fft::Mdct<float>::of(M, -1.0 / 32768);
    s.window[j].resize(M);
    for (int i = 0; i < M; i++)
      s.window[j][i] = float(std::sin((i + 0.5) * std::numbers::pi / (2 * M)));
  }
  for (int e = -60; e <= 68; e++) s.scales[e + 60] = float(std::pow(10, e / 16.0));
  s.cosines.resize(s.N);
  for (int i = 0; i < s.N; i++) s.cosines[i] = 2 * std::cos(i * std::numbers::pi / s.N);
}

}  // namespace

Result<std::shared_ptr<const Setup>> newSetup(const WaveFormat& wf) {
  auto setup = std::make_shared<Setup>(Setup{.nc = wf.channels, .rate = wf.sampleRate});
  Setup& s = *setup;
  if (wf.tag != 0x0160 && wf.tag != 0x0161)
    return errorf("WMA codec 0x{:04x} is not read by this decoder", wf.tag);
  s.version = wf.tag == 0x0160 ? 1 : 2;
  if (s.nc != 1 && s.nc != 2)
    return errorf("a WMA Standard stream with {} channels is not valid: it has 1 or 2", s.nc);
  if (s.rate < 4000 || s.rate > 96000)
    return errorf("a WMA stream with a sample rate of {} Hz is not read", s.rate);

  base::ByteReader extra(wf.extra);
  extra.skip(s.version == 1 ? 2 : 4);
  const int flags = extra.le<uint16_t>();
  if (extra.truncated())
    return Err("the WMA stream header has no codec data (the file is damaged)");
  s.expVLC = flags & 1;
  s.reservoir = flags & 2;
  s.variable = flags & 4 && !(s.version == 2 && flags == kOneSize);
  s.lspBlock = flags & 0x20;

  const double bps = double(wf.avgBytes) * 8, channelbps = bps / s.nc;
  if (bps <= 0 || wf.blockAlign <= 0) return errNoBitRate;
  s.L = s.rate <= 16000 ? 9 : s.rate <= 22050 || (s.rate <= 32000 && s.version == 1) ? 10 : 11;
  s.N = 1 << s.L;
  if (s.variable) {
    s.k = std::min((flags >> 3 & 3) + 1 + (channelbps >= 32000 ? 2 : 0), s.L - 7);
    s.sizeBits = std::bit_width(unsigned(s.k));
  }

  const double bits = channelbps / double(s.rate), bits1 = s.nc == 2 ? 1.6 * bits : bits;
  const auto frame = uint64_t(s.N * bits / 8 + 0.5);  // bytes
  if (frame == 0) return errNoBitRate;
  s.byteOffBit = std::bit_width(frame) + 1;
  s.pairT = s.rate < 32000 ? 2 : bits1 < steps(0.72) ? 0 : bits1 < steps(1.16) ? 1 : 2;
  s.coefsStart = s.version == 1 ? 3 : 0;

  const NoiseRule rule = noiseRule(s, bits, bits1);
  s.noise = rule.noise;
  if (Err err = buildBands(s, rule.high * double(s.rate) / 2)) return err;
  buildTables(s);
  return std::shared_ptr<const Setup>(std::move(setup));
}

Result<std::unique_ptr<UnitDecoder>> newDecoder(const WaveFormat& wf) {
  auto setup = newSetup(wf);
  if (!setup) return setup.err();
  return std::unique_ptr<UnitDecoder>(std::make_unique<Decoder>(std::move(*setup)));
}

}  // namespace zoruduzo::wma
