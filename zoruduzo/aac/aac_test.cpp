#include "zoruduzo/aac/aac.h"

#include <gtest/gtest.h>

#include <numbers>

#include "zoruduzo/aac/adts.h"
#include "zoruduzo/aac/decoder.h"
#include "zoruduzo/aac/sbr/payload_test.h"
#include "zoruduzo/aac/tables.h"
#include "zoruduzo/aac/tools.h"
#include "zoruduzo/testdata/bits_test.h"

namespace zoruduzo::aac {
namespace {

using testdata::Bits;
using testdata::File;
using testdata::operator+;
using testdata::write;
using testdata::written;
using Data = testdata::Bytes;
using Writer = base::HighBitWriter;

TEST(AAC, ReadsWhatOthersWrite) {
  init();
  for (auto [format, name] : {std::pair{"m4a", "stereo.m4a"}, {"aac", "surround.aac"}})
    testdata::CheckFile(format, name, 1e-5);
  testdata::CheckSamples("aac", "he.aac", 1e-5);
  // The record of MP4 files serves both codecs.
  testdata::CheckSamples("m4a", "s16.m4a");
}

TEST(AAC, TellsWhatItReads) {
  init();
  const struct {
    const char *format, *name;
    int64_t rate, channels, frames;
    uint32_t mask;
  } cases[] = {{"m4a", "stereo.m4a", 8000, 2, 2048, 0},
               {"aac", "surround.aac", 8000, 6, 2048, 0x3F}};
  for (auto& c : cases) {
    const format::Info info = (*testdata::Open(c.format, File(c.name)))->info();
    EXPECT_EQ(info.SampleRate, c.rate) << c.name;
    EXPECT_EQ(info.Channels, c.channels) << c.name;
    EXPECT_EQ(info.Frames, c.frames) << c.name;
    EXPECT_EQ(info.ChannelMask, c.mask) << c.name;
    EXPECT_EQ(info.Codec, "aac");
  }
}

// The file says what of it plays. It may say nonsense.
TEST(AAC, PlaysWhatTheEditSays) {
  init();
  const Data file = File("stereo.m4a");
  const auto whole = format::ReadAll(**testdata::Open("m4a", file), 1 << 20);
  const auto edit = std::ranges::search(file, std::string_view("elst")).begin() - file.begin();
  for (auto [length, from, frames] : {std::tuple{256, 1024, 2048},
                                      {100, 1024, 800},
                                      {0, 1024, 2048},
                                      {0, 3000, 72},
                                      {0, INT32_MAX, 0},
                                      {INT32_MAX, 1024, 2048}}) {
    Data edited = file;
    base::putbe(&edited[edit + 12], uint32_t(length));
    base::putbe(&edited[edit + 16], uint32_t(from));
    const auto got = format::ReadAll(**testdata::Open("m4a", edited), 1 << 20);
    EXPECT_EQ(got.info.Frames, frames);
    ASSERT_EQ(std::ssize(got.samples), 2 * frames);
    EXPECT_TRUE(std::ranges::equal(
        got.samples, std::span(whole.samples).subspan(frames ? 2 * (from - 1024) : 0, 2 * frames)));
  }
}

// ---- Configurations ----

TEST(AAC, ReadsConfigurations) {
  const struct {
    const char* what;
    Data bytes;
    AscInfo want;
    std::string error;
  } cases[] = {
      {"plain", {0x12, 0x10}, {2, 4, 2}},
      {"SBR", {0x2B, 0x92, 0x08, 0x00}, {2, 7, 2, true}},
      {"SBR and PS", {0xEB, 0x92, 0x08, 0x00}, {2, 7, 2, true, true}},
      {"SBR at the end", {0x12, 0x10, 0x56, 0xE5, 0x80}, {2, 4, 2, true}},
      {"SBR at the end, cut", {0x12, 0x10, 0x56, 0xE5}, {2, 4, 2}},
      {"both at the end", {0x13, 0x88, 0x56, 0xE5, 0xA5, 0x48, 0x80}, {2, 7, 1, true, true}},
      {"44100 Hz as a number", {0x17, 0x80, 0x56, 0x22, 0x10}, {2, 4, 2}},
      {"1 Hz", {0x17, 0x80, 0x00, 0x00, 0x90}, {2, -1, 2}},
      {"a type of two parts", {0xF8, 0x48, 0x20}, {34, 4, 1}},
      {"short frames",
       {0x12, 0x14},
       {},
       "this AAC file has 960-sample frames, which this reader does not read"},
      {"one byte", {0x12}, {}, "the AAC configuration is cut (the file is damaged)"},
  };
  for (auto& c : cases) {
    const auto got = audioSpecificConfig(c.bytes);
    EXPECT_EQ(got.err().text(), c.error) << c.what;
    if (!got) continue;
    EXPECT_EQ(std::tuple(got->objectType, got->srIndex, got->channels, got->sbr, got->ps),
              std::tuple(c.want.objectType, c.want.srIndex, c.want.channels, c.want.sbr, c.want.ps))
        << c.what;
  }
}

// An ADTS frame with a silent unit of `size` bytes, at least 4.
Data frame(int size, int srIndex = 4, int channels = 2, bool crc = false, int blocks = 1) {
  const int length = size + (crc ? 9 : 7);
  Writer w;
  write(w, {{0xFFF, 12}, {!crc, 4}, {1, 2}, {srIndex, 4}, {channels, 4}, {0, 4}});
  write(w, {{length, 13}, {0x7FF, 11}, {blocks - 1, 2}});
  Data bytes = w.take();
  bytes.resize(length);
  bytes[length - size + 3] = 7;  // the end behind a channel of zeros
  return bytes;
}

TEST(AAC, FindsADTSFrames) {
  Data tag(1000);
  std::memcpy(tag.data(), "ID3", 3);
  tag[8] = 990 >> 7;
  tag[9] = 990 & 127;
  Data longtag = tag;
  longtag[7] = 1;  // longer than the file
  const Data junk = {0xFF, 0xF1, 0x50, 0x80, 0x01, 0x20, 0x00, 0x00}, cut = frame(30);
  const struct {
    const char* what;
    Data bytes;
    std::vector<std::pair<int, int>> units;  // offset, size
    std::string error;
  } cases[] = {
      {"one frame", frame(20), {{7, 20}}},
      {"a checksum", frame(20, 4, 2, true) + frame(5), {{9, 20}, {36, 5}}},
      {"a tag", tag + frame(20) + frame(30), {{1007, 20}, {1034, 30}}},
      {"a tag with a wrong length", longtag + frame(20), {{1007, 20}}},
      {"junk", junk + frame(20) + frame(30), {{15, 20}, {42, 30}}},
      {"a first frame that doesn't fit", frame(9, 5) + frame(20) + frame(30), {{23, 20}, {50, 30}}},
      {"another rate", frame(20) + frame(30) + frame(9, 5) + frame(9, 5), {{7, 20}, {34, 30}}},
      {"the last one cut", frame(20) + frame(30) + Data(junk), {{7, 20}, {34, 30}}},
      {"a tag between",
       frame(20) + frame(30) + tag + frame(9) + frame(8),
       {{7, 20}, {34, 30}, {1071, 9}, {1087, 8}}},
      {"a cut frame before the next",
       frame(20) + Data(cut.begin(), cut.begin() + 9) + frame(9) + frame(30),
       {{7, 20}, {43, 9}, {59, 30}}},
      {"a frame cut behind its sound",
       frame(20) + Data(cut.begin(), cut.begin() + 12) + frame(9) + frame(30),
       {{7, 20}, {46, 9}, {62, 30}}},
      {"a cut header that tells of several blocks",
       frame(20) + Data(cut.begin(), cut.begin() + 5) + frame(9) + frame(30),
       {{7, 20}, {39, 9}, {55, 30}}},
      {"a cut frame before the end of another",
       frame(20) + Data(cut.begin(), cut.begin() + 9) + Data(40) + frame(9) + frame(8),
       {{7, 20}, {83, 9}, {99, 8}}},
      {"several blocks",
       frame(20) + frame(30, 4, 2, false, 2),
       {},
       "this ADTS file has several raw data blocks in a frame, which this reader does not read: "
       "convert it with another program"},
      {"none", tag, {}, "no ADTS frames found in the file: is it an AAC file?"},
  };
  for (auto& c : cases) {
    const auto file = openADTS(c.bytes);
    EXPECT_EQ(file.err().text(), c.error) << c.what;
    if (!file) continue;
    std::vector<std::pair<int, int>> units;
    for (auto& f : file->frames) units.emplace_back(f.offset, f.size);
    EXPECT_EQ(units, c.units) << c.what;
  }
}

// ---- Access units ----

// The fields before the bands of a channel; the unit of a single one begins with them.
Bits windows(int sequence, int bands) {
  const bool isshort = sequence == kEightShort;
  return {{0, 1}, {sequence, 2}, {0, 1}, {bands << (isshort ? 7 : 1), isshort ? 11 : 7}};
}
Bits single(int sequence = 0, int bands = 0, int gain = 100) {
  return Bits{{0, 3 + 4}, {gain, 8}} + windows(sequence, bands);
}
Bits silence() { return single() + Bits{{0, 3}}; }

TEST(AAC, RefusesUnits) {
  const std::string damaged = " (the file is damaged)",
                    convert = ": convert it with another program";
  Bits crowd;
  for (int i = 0; i < 65; i++) crowd = crowd + silence();
  const struct {
    std::string error;
    Bits unit;
    int objectType = 2;
  } cases[] = {
      {"", silence() + Bits{{7, 3}}},
      {"the AAC data ends before the frame does" + damaged, {}},
      {"the AAC data ends before the frame does" + damaged, silence()},
      {"the AAC data ends before the frame does" + damaged, silence() + Bits{{6, 3}, {14, 4}}},
      {"the AAC frame has no channels" + damaged, {{7, 3}}},
      {"the AAC frame has more than 64 channels" + damaged, crowd},
      {"this AAC stream has a coupling channel element, which this reader does not read" + convert,
       {{2, 3}}},
      {"the AAC frame has the reserved ms_mask_present value 3" + damaged,
       Bits{{1, 3}, {0, 4}, {1, 1}} + windows(0, 0) + Bits{{3, 2}}},
      {"the AAC frame has the reserved bit of ics_info set" + damaged, {{0, 15}, {1, 1}, {0, 20}}},
      {"this AAC file uses long-term prediction, which this reader does not read" + convert,
       {{0, 25}, {1, 1}}},
      {"this AAC file uses the Main profile prediction tool, which this reader does not read" +
           convert,
       {{0, 25}, {1, 1}},
       1},
      {"the AAC frame has more scalefactor bands than its sampling rate has" + damaged,
       single(0, 50)},
      {"the AAC frame uses the reserved codebook 12" + damaged, single(0, 49) + Bits{{12, 4}}},
      {"the AAC frame has a section past its last scalefactor band" + damaged,
       single(0, 30) + Bits{{1, 4}, {31, 5}, {0, 5}}},
      {"the AAC frame has a section past its last scalefactor band" + damaged,
       single(0, 30) + Bits{{1, 4}, {0, 5}}},
      {"the AAC frame has a scalefactor out of range" + damaged,
       single(0, 1, 255) + Bits{{1, 4}, {1, 5}, {0b1010, 4}}},
      {"the AAC frame has a scalefactor code that is not in the table" + damaged,
       single(0, 1) + Bits{{1, 4}, {1, 5}, {7, 3}}},
      {"the AAC frame has pulse data in short windows, which the standard does not allow" + damaged,
       single(kEightShort) + Bits{{1, 1}}},
      {"the AAC frame has pulse data past its last scalefactor band" + damaged,
       single() + Bits{{1, 1}, {49, 8}, {0, 9}}},
      {"this AAC file uses gain control (the SSR profile), which this reader does not read",
       single() + Bits{{1, 3}}},
      {"the AAC frame has a spectral code that is not in the table" + damaged,
       single(0, 1) + Bits{{1, 4}, {1, 5}, {0, 4}, {255, 8}}},
      {"the AAC frame has a bad escape sequence" + damaged,
       single(0, 1) + Bits{{11, 4},
                           {1, 5},
                           {0, 4},        // the scalefactor; no pulses and filters
                           {0b00100, 5},  // 16 and 16
                           {0, 2},        // signs
                           {~uint64_t(0), 64}}},
  };
  for (auto& c : cases) {
    std::vector<float> samples;
    const auto channels = Decoder::New(c.objectType, 3, 1)->Decode(written(c.unit), samples);
    EXPECT_EQ(channels.err().text(), c.error);
  }
  for (auto [type, rate, channels, error] :
       {std::tuple{5, 12, 9,
                   "the AAC object type is 5: this reader reads Low Complexity (2) and Main (1) "
                   "without prediction"},
        {2, 12, 9, "the AAC sampling frequency index is 12, which this reader does not know"},
        {2, -1, 9, "the AAC sampling frequency index is -1, which this reader does not know"},
        {2, 3, 8, "the AAC channel configuration is 8, which this reader does not know"}})
    EXPECT_EQ(Decoder::New(type, rate, channels).err().text(), error);
}

// A channel with one line: 1, 0, 0, 0 in codebook 1.
Bits tone() {
  const auto& code = specCodes[1];
  return single(0, 1, 160) + Bits{{1, 4}, {1, 5}, {0, 4}, {code.codes[67], code.lengths[67]}};
}

std::vector<int> audible(const std::vector<float>& samples, int channels) {
  std::vector<int> found;
  for (int c = 0; c < channels; c++) {
    float sum = 0;
    for (size_t i = c; i < samples.size(); i += channels) sum += std::abs(samples[i]);
    if (sum > 0) found.push_back(c);
  }
  return found;
}

// What is no sound between the elements, and the order that a stream tells itself.
TEST(AAC, WalksOverElements) {
  Writer w;
  write(w, {{4, 3}, {0, 4}, {1, 1}, {2, 8}});  // data: two bytes, aligned
  w.align();
  w.put(0xFFFF, 16);
  // A front pair, a side one, a low channel, and a comment.
  write(w, {{5, 3}, {0, 10}, {1, 4}, {1, 4}, {0, 4}, {1, 2}, {0, 3}, {0, 4}, {0, 3}});
  write(w, {{0b10000, 5}, {0b10000, 5}, {0, 4}});
  w.align();
  write(w, {{3, 8}, {0xFFFFFF, 24}});
  write(w, {{6, 3}, {15, 4}, {6, 8}, {0, 64}, {0, 64}, {0, 32}});  // 20 bytes of filling
  const Bits sound = silence() + silence() + silence() + silence() + tone() + Bits{{7, 3}};
  write(w, sound);

  auto decoder = Decoder::New(2, 3, 0);
  auto check = [&](const Data& unit) {
    std::vector<float> samples;
    const auto channels = decoder->Decode(unit, samples);
    ASSERT_TRUE(channels) << channels.err().text();
    EXPECT_EQ(*channels, 5);
    EXPECT_EQ(audible(samples, *channels), std::vector{2});  // the low one comes before the sides
  };
  check(w.take());

  // Later units needn't tell the order, nor does a seek forget it.
  check(written(sound));
  *decoder = decoder->restarted();
  check(written(sound));
}

TEST(AAC, SingleSideSpeakerIsTheLowChannel) {
  Writer w;
  // A front pair and a centre, one at the side, and a back pair.
  write(w, {{5, 3}, {0, 10}, {2, 4}, {1, 4}, {1, 4}, {0, 2 + 3 + 4 + 3}});
  for (int pair : {1, 0, 0, 1}) w.put(pair << 4, 5);
  w.align();
  w.put(0, 8);
  for (int i = 0; i < 6; i++) write(w, i == 3 ? tone() : silence());
  w.put(7, 3);

  std::vector<float> samples;
  const auto channels = Decoder::New(2, 3, 0)->Decode(w.bytes(), samples);
  ASSERT_TRUE(channels) << channels.err().text();
  EXPECT_EQ(*channels, 6);
  EXPECT_EQ(audible(samples, *channels), std::vector{3});
}

// HE-AAC v2: a unit like those above, with payloads.
TEST(AAC, SurvivesDamagedHighEfficiency) {
  init();
  sbr::PayloadWriter payloads({.hdr = {.startFreq = 5, .stopFreq = 9},
                               .sines = 0.1,
                               .iidMode = 4,
                               .iccMode = 2,
                               .phases = true},
                              44100, 1);
  Data file;
  for (int i = 0; i < 6; i++) {
    const Data unit = written(tone() + Bits{{7, 3}});
    Data whole = frame(int(unit.size()), 7, 1);
    std::ranges::copy(unit, whole.begin() + 7);
    file = file + sbr::withPayload(whole, payloads.next());
  }
  auto stream = testdata::Open("aac", file);
  ASSERT_TRUE(stream) << stream.err().text();
  EXPECT_EQ((*stream)->info().Codec, "he-aac v2");
  EXPECT_EQ((*stream)->info().SampleRate, 44100);
  const auto all = format::ReadAll(**stream, 1 << 20);
  EXPECT_FALSE(all.err);
  EXPECT_EQ(all.samples.size(), 6 * 4096);
  for (int round = 0; round < 300 && !HasFailure(); round++) {
    SCOPED_TRACE(round);
    std::mt19937_64 random(round);
    testdata::ReadDamaged("aac", testdata::Damaged(file, random), random);
  }
}

// ---- Spectrum ----

TEST(AAC, ReadsAChannel) {
  Writer w;
  w.put(110, 8);
  write(w, windows(0, 3));
  write(w, {{11, 4}, {1, 5}, {13, 4}, {1, 5}, {13, 4}, {1, 5}});
  write(w, {{0, 1}, {300, 9}, {0b1010, 4}});  // a scalefactor of 110, noise, and 1 more
  write(w, {{1, 1}, {1, 2}, {0, 6}, {0, 5}, {3, 4}, {3, 5}, {2, 4}});  // two pulses
  // A filter of two coefficients: -6 and 3.
  write(w, {{1, 1}, {1, 2}, {1, 1}, {49, 6}, {2, 5}, {0b10, 2}, {0b1010, 4}, {0b0011, 4}});
  w.put(0, 1);
  // 16 and 16, which stand for 31 and -32; then 0 and 0.
  write(w, {{0b00100, 5}, {0b01, 2}, {0b01111, 5}, {0b1000000, 7}, {0, 4}});

  const Data bytes = w.take();
  base::HighBitReader r(bytes);
  Channel c;
  ASSERT_FALSE(readChannel(r, c, {2, 3}, nullptr));
  EXPECT_EQ(c.sf[0][0], 110);
  EXPECT_EQ(c.sf[0][1], 110 - 46);
  EXPECT_EQ(c.sf[0][2], 110 - 45);
  EXPECT_EQ(c.tns[0][0].coef[0], -6);
  EXPECT_EQ(c.tns[0][0].coef[1], 3);
  EXPECT_TRUE(c.tns[0][0].direction);
  EXPECT_EQ(c.quant[0], 31);
  EXPECT_EQ(c.quant[1], -32);

  uint32_t rnd = 1;
  dequant(c, rnd);
  const double scale = std::exp2(10 / 4.0);
  EXPECT_NEAR(c.spec[0], std::pow(34, 4 / 3.0) * scale, 1e-3);
  EXPECT_NEAR(c.spec[1], -std::pow(32, 4 / 3.0) * scale, 1e-3);
  EXPECT_NEAR(c.spec[3], -std::pow(2, 4 / 3.0) * scale, 1e-5);
  for (int band = 1; band < 3; band++) {
    double energy = 0;
    for (int i = 4 * band; i < 4 * band + 4; i++) energy += std::pow(c.spec[i], 2);
    EXPECT_NEAR(energy / std::exp2(c.sf[0][band] / 2.0), 1, 1e-5);
  }

  // The first value of a filter that runs downwards has nothing before it.
  const auto before = c.spec;
  tns(c, {2, 3});
  EXPECT_EQ(c.spec[11], before[11]);
  const double k1 = std::sin(-6 / (8.5 * 2 / std::numbers::pi)),
               k2 = std::sin(3 / (7.5 * 2 / std::numbers::pi));
  EXPECT_NEAR(c.spec[10], before[10] - k1 * (1 + k2) * c.spec[11], 0.1);
}

TEST(AAC, UnmixesPairs) {
  for (auto [mask, used, book, l, r] : {std::tuple{0, true, 1, 3.f, 2.f},
                                        {1, false, 1, 3.f, 2.f},
                                        {1, true, 1, 5.f, 1.f},
                                        {2, false, 1, 5.f, 1.f},
                                        {2, false, 13, 3.f, 2.f},
                                        {0, true, 15, 3.f, 1.5f},
                                        {1, true, 15, 3.f, -1.5f},
                                        {1, true, 14, 3.f, 1.5f},
                                        {2, true, 14, 3.f, -1.5f}}) {
    Channel left, right;
    left.info = {.maxSfb = 1, .swb = swbLongOffsets[3], .numSwb = 49};
    left.sfbCb[0][0] = 1;
    right.sfbCb[0][0] = uint8_t(book);
    right.sf[0][0] = 4;
    left.spec.fill(3);
    right.spec.fill(2);
    Bands<bool> ms{};
    ms[0][0] = used;
    stereo(left, right, mask, ms);
    EXPECT_EQ(left.spec[3], l) << mask << " " << book;
    EXPECT_EQ(right.spec[3], r) << mask << " " << book;
    EXPECT_EQ(right.spec[4], 2);
  }
}

// ---- The filterbank, beside its plain form ----

double bessel(double x) {
  double sum = 0, term = 1;
  for (int k = 1; k < 60; k++) {
    sum += term * term;
    term *= x / 2 / k;
  }
  return sum;
}
// The rising half of a window.
std::vector<double> window(int half, int shape) {
  std::vector<double> w(half + 1);
  for (int p = 0; p <= half; p++)
    w[p] = bessel(std::numbers::pi * (half == 128 ? 6 : 4) *
                  std::sqrt(1 - std::pow(2.0 * p / half - 1, 2)));
  double all = 0, sum = 0;
  for (double v : w) all += v;
  for (int p = 0; p < half; p++) {
    sum += w[p];
    w[p] = shape ? std::sqrt(sum / all) : std::sin((p + 0.5) * std::numbers::pi / 2 / half);
  }
  w.pop_back();
  return w;
}
std::vector<double> imdct(const float* spec, int m) {
  std::vector<double> out(2 * m);
  for (int j = 0; j < 2 * m; j++)
    for (int k = 0; k < m; k++)
      if (spec[k])
        out[j] += spec[k] / m * std::cos(std::numbers::pi / m * (j + (m + 1) / 2.0) * (k + 0.5));
  return out;
}

TEST(AAC, WindowsEveryKindOfBlock) {
  std::vector<double> overlap(1024);
  ChState state;
  std::mt19937 random(1);
  int prev = 0;
  // Files may have the kinds in any order.
  for (int block = 0; block < 24; block++) {
    Channel c;
    c.spec.fill(0);
    for (int i = 0; i < 30; i++) c.spec[random() % 1024] = float(int(random() % 20000) - 10000);
    const int sequence = random() % 4, shape = random() % 2;
    c.info = {.windowSequence = WindowSequence(sequence), .windowShape = uint8_t(shape)};

    std::vector<double> z(2048);
    if (sequence == kEightShort) {
      for (int w = 0; w < 8; w++) {
        const auto x = imdct(&c.spec[128 * w], 128);
        const auto rising = window(128, w ? shape : prev), falling = window(128, shape);
        for (int j = 0; j < 128; j++) {
          z[448 + 128 * w + j] += x[j] * rising[j];
          z[576 + 128 * w + j] += x[128 + j] * falling[127 - j];
        }
      }
    } else {
      const auto x = imdct(c.spec.data(), 1024);
      const auto longleft = window(1024, prev), longright = window(1024, shape);
      const auto shortleft = window(128, prev), shortright = window(128, shape);
      auto steep = [](const std::vector<double>& w, int j) {
        return j < 448 ? 0 : j < 576 ? w[j - 448] : 1;
      };
      for (int j = 0; j < 1024; j++) {
        z[j] = x[j] * (sequence == kLongStop ? steep(shortleft, j) : longleft[j]);
        z[1024 + j] = x[1024 + j] *
                      (sequence == kLongStart ? steep(shortright, 1023 - j) : longright[1023 - j]);
      }
    }
    float out[1024];
    filterbank(c, state, out);
    for (int j = 0; j < 1024; j++)
      ASSERT_NEAR(out[j], z[j] + overlap[j], 0.01) << "block " << block << ", sample " << j;
    overlap.assign(z.begin() + 1024, z.end());
    prev = shape;
  }
}

// Damaged energies of noise reach infinity, which no later block may hear.
TEST(AAC, InfinityIsSilence) {
  Channel c;
  c.spec.fill(0);
  c.spec[5] = INFINITY;
  ChState state;
  float out[1024];
  filterbank(c, state, out);
  EXPECT_TRUE(std::ranges::all_of(out, [](float x) { return x == 0; }));
  c.spec[5] = 0;
  filterbank(c, state, out);
  EXPECT_TRUE(std::ranges::all_of(out, [](float x) { return x == 0; }));
}

}  // namespace
}  // namespace zoruduzo::aac
