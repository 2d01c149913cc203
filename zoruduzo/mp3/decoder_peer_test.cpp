// No encoder at hand writes Layer I, intensity stereo, mixed blocks, or most of the scalefactor
// groups of the lower sample rates. So the frames here are made up: everything in them is random,
// within what the standard allows.

#include <gtest/gtest.h>

#include <numeric>

#include "zoruduzo/mp3/header.h"
#include "zoruduzo/mp3/mp3.h"
#include "zoruduzo/mp3/tables.h"
#include "zoruduzo/testdata/ffmpeg_test.h"

namespace zoruduzo::mp3 {
namespace {

using base::HighBitWriter;

struct Random {
  std::mt19937 engine;
  int operator()(int from, int to) { return from + int(engine() % unsigned(to - from + 1)); }
};

// The fields of a header. Version: 3 MPEG-1, 2 MPEG-2, 0 MPEG-2.5.
struct Kind {
  int version, layer, rate, bitrate, mode, extension;

  bool mpeg1() const { return version == 3; }
  bool joint() const { return mode == 1; }
  bool crc() const { return layer == 1; }  // a wrong one does no harm
  int channels() const { return mode == 3 ? 1 : 2; }
  std::array<uint8_t, 4> header() const {
    return {0xFF, uint8_t(0xE0 | version << 3 | (4 - layer) << 1 | !crc()),
            uint8_t(bitrate << 4 | rate << 2), uint8_t(mode << 6 | extension << 4)};
  }
};

// ---- Layer III ----

struct Windows {
  int type = 0, mixed = 0;
  Windows next(Random& random, bool mixes) const {
    if (type == 1) return {2, mixed};
    if (type == 2) return {random(2, 3), mixed};
    return {random(0, 1), mixes ? random(0, 1) : 0};
  }
};

// Writes one channel's granule: what it holds to `data`, how to read that to `side`.
void granule(const Kind& k, Random& random, Windows windows, bool positions, int bits,
             HighBitWriter& side, HighBitWriter& data) {
  const size_t start = data.position();
  const int kind = windows.type != 2 ? 0 : windows.mixed ? 2 : 1;
  const int compress = random(0, k.mpeg1() ? 15 : 511);
  if (k.mpeg1()) {
    static constexpr int kCounts[3][2] = {{11, 10}, {18, 18}, {17, 18}};
    for (int half = 0; half < 2; half++)
      for (int i = 0; i < kCounts[kind][half]; i++)
        data.put(random.engine(), slenTable[compress][half]);
  } else {
    const int value = positions ? compress / 2 : compress;
    int group = positions ? 5 : 2, sizes[4];
    while (value < lsfStart[group]) group--;
    for (int i = 3, rest = value - lsfStart[group]; i >= 0; rest /= lsfRadix[group][i--])
      sizes[i] = rest % lsfRadix[group][i];
    for (int i = 0; i < 4; i++) {
      // The highest position means none, and ffmpeg doesn't know that.
      const int most = (1 << sizes[i]) - 1 - (positions && sizes[i]);
      for (int n = 0; n < lsfCount[kind][group][i]; n++)
        data.put(random(0, positions ? std::min(most, 15) : most), sizes[i]);
    }
  }

  // With other windows than the normal ones, the second table begins at a fixed line.
  int tables[2] = {}, values = 0;
  for (int& table : tables)
    while (!encTables[table].dim) table = random(1, 31);
  if (!windows.type) tables[1] = tables[0];
  const int row = std::max(k.rate + 3 * std::popcount(unsigned(k.version)) - 1, 0);
  const int border =
      windows.type == 2 ? (row == 1 ? 72 : 36) : std::accumulate(scfLong[row], scfLong[row] + 8, 0);
  const int most =
      std::min({encTables[tables[0]].dim - 1, encTables[tables[1]].dim - 1, random(1, 15)});
  // ffmpeg has a band border elsewhere at 24,000 Hz, and in mixed blocks it ends intensity stereo
  // for each window apart.
  const int lines = positions ? 30 : random(60, k.version == 2 && k.rate == 1 ? 320 : 500);
  auto room = [&](int part) { return int(data.position() - start) < bits * part / 2; };
  for (; 2 * values < lines / 2 && room(1); values++) {
    const EncTable& t = encTables[tables[2 * values >= border]];
    const int pair[] = {random(0, most), random(0, most)};
    data.put(t.code[pair[0] * t.dim + pair[1]], t.len[pair[0] * t.dim + pair[1]]);
    for (int v : pair) {
      if (v == 15) data.put(random(0, 1), t.link);
      if (v) data.put(random(0, 1), 1);
    }
  }
  const int count1 = random(0, 1);
  for (int line = 2 * values; line < lines && room(2); line += 4) {
    const int four = random(0, 15);
    data.put(encCount1[count1].code[four], encCount1[count1].len[four]);
    data.put(random.engine(), std::popcount(unsigned(four)));
  }

  side.put(data.position() - start, 12);
  side.put(values, 9);
  side.put(random(160, 170), 8);
  side.put(compress, k.mpeg1() ? 4 : 9);
  side.put(windows.type != 0, 1);
  if (windows.type) {
    side.put(windows.type << 1 | windows.mixed, 3);
    for (int table : tables) side.put(table, 5);
    for (int i = 0; i < 3; i++) side.put(random(0, 2), 3);
  } else {
    for (int i = 0; i < 3; i++) side.put(tables[0], 5);
    side.put(random(0, 127), 7);
  }
  if (k.mpeg1()) side.put(random(0, 1), 1);
  side.put(random(0, 1), 1);
  side.put(count1, 1);
}

struct Layer3Writer {
  Windows windows[2];

  void frame(const Kind& k, Random& random, int size, HighBitWriter& w) {
    const int granules = k.mpeg1() ? 2 : 1, channels = k.channels();
    const int bits = 8 * (size - 36) / granules / channels - 300;
    const bool mixes = k.version || k.rate != 2;  // ffmpeg has none at 8000 Hz
    HighBitWriter data;
    w.put(0, k.mpeg1() ? 9 : 8);
    w.put(random.engine(), !k.mpeg1() ? channels : channels == 1 ? 5 : 3);
    if (k.mpeg1()) w.put(0, 4 * channels);
    for (int g = 0; g < granules; g++)
      for (int c = 0; c < channels; c++) {
        windows[c] = c && k.joint() ? windows[0] : windows[c].next(random, mixes);
        granule(k, random, windows[c], c && k.joint() && k.extension & 1, std::min(bits, 3500), w,
                data);
      }
    for (uint8_t byte : data.bytes()) w.put(byte, 8);
  }
};

// ---- Layers I and II ----

void frame12(const Kind& k, Random& random, int size, HighBitWriter& w) {
  const std::span<const L12SubbandAlloc> runs = k.layer == 1 ? std::span(allocLayer1)
                                                : !k.mpeg1()
                                                    ? std::span(allocB1)
                                                    : std::span<const L12SubbandAlloc>(allocB2ab);
  const int bands = k.layer == 1 ? 32 : 30, channels = k.channels(), parts = k.layer == 1 ? 1 : 3;
  const int bound = k.joint() ? std::min(4 * k.extension + 4, bands) : bands;
  std::vector<int> quantizers;  // of each band and channel that has samples of its own
  std::vector<int> selections;
  int left = 8 * size - 48 - 8 * bands;
  int band = 0;
  for (const L12SubbandAlloc& run : runs)
    for (int i = 0; i < run.bandCount && band < bands; i++, band++)
      for (int c = 0; c < (band < bound ? channels : 1); c++) {
        int value = random(0, (1 << run.codeTabWidth) - 1 - (k.layer == 1));
        int quantizer = bitallocCodeTab[run.tabOffset + value];
        const int cost = parts * 12 * (quantizer < 17 ? quantizer : 4) + 2 * 20;
        if (cost > left) value = quantizer = 0;
        if (quantizer) left -= cost;
        w.put(value, run.codeTabWidth);
        quantizers.push_back(quantizer);
        for (int n = band < bound ? 1 : channels; quantizer && n; n--)
          selections.push_back(k.layer == 1 ? 2 : random(0, 3));
      }
  for (int selection : selections)
    if (k.layer == 2) w.put(selection, 2);
  for (int selection : selections)
    for (int n = selection == 0 ? 3 : selection == 2 ? 1 : 2; n; n--) w.put(random(20, 62), 6);
  for (int group = 0; group < 12; group++)
    for (int quantizer : quantizers) {
      static constexpr int kCodes[] = {27, 125, 729}, kBits[] = {5, 7, 10};
      if (quantizer >= 17)
        w.put(random(0, kCodes[quantizer - 17] - 1), kBits[quantizer - 17]);
      else
        for (int n = k.layer == 1 ? 1 : 3; quantizer && n; n--)
          w.put(random(0, (1 << quantizer) - 2), quantizer);
    }
}

// ---- Whole files ----

// Frames of one layer and sample rate, with one channel or with two.
testdata::Bytes file(Kind k, bool mono, Random& random) {
  testdata::Bytes all;
  Layer3Writer layer3;
  for (int i = 0; i < 30; i++) {
    // Only where both channels can begin to share their windows, and not at once, since ffmpeg
    // takes no file that begins so.
    const bool may = !layer3.windows[0].type && !layer3.windows[1].type && i > 4;
    k.mode = mono ? 3 : may ? random(0, 1) : k.mode;
    k.extension = k.joint() ? random(0, 3) : 0;  // else ffmpeg takes it for part of the gain
    const auto header = k.header();
    const size_t size = hdrFrameBytes(header.data(), 0);
    HighBitWriter w;
    for (uint8_t byte : header) w.put(byte, 8);
    if (k.crc()) w.put(random.engine(), 16);
    if (k.layer == 3)
      layer3.frame(k, random, int(size), w);
    else
      frame12(k, random, int(size), w);
    testdata::Bytes frame = w.take();
    EXPECT_LE(frame.size(), size);
    frame.resize(size);
    all.insert(all.end(), frame.begin(), frame.end());
  }
  return all;
}

TEST(MP3Peer, DecodesWhatTheStandardAllows) {
  if (!testdata::HasFFmpeg()) GTEST_SKIP() << "no ffmpeg";
  init();
  Random random;
  for (auto [version, layer, rate] : {std::array{3, 3, 0},
                                      {3, 3, 1},
                                      {3, 3, 2},
                                      {2, 3, 0},
                                      {2, 3, 1},
                                      {2, 3, 2},
                                      {0, 3, 0},
                                      {0, 3, 1},
                                      {0, 3, 2},
                                      {3, 2, 0},
                                      {3, 1, 0},
                                      {2, 2, 2},
                                      {2, 1, 0}}) {
    const bool mono = rate == 2 && version;
    const Kind kind{version, layer, rate, 14};
    const testdata::Bytes bytes = file(kind, mono, random);
    const std::vector<float> want = testdata::FFmpegReads(fmt::format(".mp{}", layer), bytes);
    const auto got = format::ReadAll(**testdata::Open("mp3", bytes), 1 << 20);
    ASSERT_EQ(got.samples.size(), want.size());
    float off = 0, loudest = 0;
    for (size_t i = 0; i < want.size(); i++) {
      off = std::max(off, std::abs(got.samples[i] - want[i]) * 32768);
      loudest = std::max(loudest, std::abs(want[i]));
    }
    EXPECT_TRUE(off <= 2 && loudest > 0.01 && loudest < 1)
        << "version " << version << ", layer " << layer << ", rate " << rate << ": off by " << off
        << ", loudest " << loudest;
  }
}

}  // namespace
}  // namespace zoruduzo::mp3
