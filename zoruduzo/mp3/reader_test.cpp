#include "zoruduzo/mp3/reader.h"

#include <gtest/gtest.h>

#include "zoruduzo/mp3/header.h"
#include "zoruduzo/mp3/mp3.h"
#include "zoruduzo/testdata/readers_test.h"

namespace zoruduzo::mp3 {
namespace {

using testdata::CheckFile;
using testdata::Encoded;
using testdata::File;
using testdata::Open;
using testdata::operator+;
using testdata::SampleStream;
using Data = testdata::Bytes;
using Samples = std::vector<float>;

struct MP3 : testing::Test {
  void SetUp() override { init(); }
};

TEST_F(MP3, ReadsWhatOthersWrite) {
  for (auto name : {"joint.mp3", "mono.mp3", "stereo.mp2"}) CheckFile("mp3", name, 2.0 / 32768);
}

// Silence, then noise that changes its loudness.
Samples sound(int64_t frames, int64_t channels, int64_t silence = 0) {
  std::mt19937 random(1);
  Samples samples(frames * channels);
  for (int64_t i = silence * channels; i < std::ssize(samples); i++)
    samples[i] = float(random() % 20001) / 30000 * float(i / 5000 % 3) / 2 - 0.2f;
  return samples;
}

Data encoded(const Samples& samples, int64_t channels, const format::Options& options,
             int64_t rate = 44100) {
  SampleStream source(rate, channels, samples);
  return *Encoded("mp3", source, options);
}

// All samples, those of one channel doubled for `channels` 2.
Samples heard(const Data& file, int64_t channels = 0) {
  auto stream = Open("mp3", file);
  if (!stream) return {};
  auto all = format::ReadAll(**stream, 1 << 24);
  EXPECT_EQ(std::ssize(all.samples), all.info.Frames * all.info.Channels);
  if (channels <= all.info.Channels) return all.samples;
  Samples twice;
  for (float v : all.samples) twice.insert(twice.end(), 2, v);
  return twice;
}

// Where the frames of a good file begin.
std::vector<size_t> frames(const Data& file) {
  std::vector<size_t> starts;
  for (size_t at = 0; at + 4 < file.size();) {
    starts.push_back(at);
    at += hdrFrameBytes(&file[at], 0) + hdrPadding(&file[at]);
  }
  return starts;
}

TEST_F(MP3, JoinedFilesPlayOneAfterTheOther) {
  Data low = File("joint.mp3");  // 8000 Hz, stereo
  low.erase(low.begin(), low.begin() + ptrdiff_t(frames(low)[1]));
  low = low + low;                     // a part has at least ten frames
  const Data high = File("mono.mp3");  // 32000 Hz
  const Samples first = heard(low), want = first + heard(high, 2);
  const int64_t border = std::ssize(first) / 2, total = std::ssize(want) / 2;

  auto stream = std::move(*Open("mp3", low + high));
  EXPECT_EQ(stream->info().Frames, total);
  const auto parts = dynamic_cast<format::Parted&>(*stream).Parts();
  ASSERT_EQ(parts.size(), 2);
  EXPECT_EQ(parts[0].Frames, border);
  EXPECT_EQ(parts[0].SampleRate, 8000);
  EXPECT_EQ(parts[1].Frames, total - border);
  EXPECT_EQ(parts[1].SampleRate, 32000);

  Samples block(2 * total);
  for (int64_t from = 0; from <= total; from += from > border - 5 && from < border + 5 ? 1 : 97) {
    ASSERT_FALSE(stream->SeekFrame(from));
    for (int64_t at = from; at < total;) {
      auto [n, err] = stream->Read(block);
      if (is(err, format::ErrChanged)) {
        EXPECT_EQ(n, 0);
        std::tie(n, err) = std::tuple(stream->Read(block).frames, format::Err());
      }
      ASSERT_GT(n, 0) << err.text();
      EXPECT_EQ(stream->info().SampleRate, at < border ? 8000 : 32000);
      ASSERT_TRUE(std::equal(&block[0], &block[2 * n], &want[2 * at])) << "from " << from;
      at += n;
    }
  }
}

// Frames of silence are so small that a loud one behind them reaches back over many.
TEST_F(MP3, SeeksBehindSilence) {
  const int64_t silence = 44100;
  const Data file = encoded(sound(silence + 6000, 2, silence), 2, {.Quality = 8});
  const Samples want = heard(file);
  auto stream = std::move(*Open("mp3", file));
  Samples block(2 * 1152);
  for (int64_t from = silence - 3000; from < silence + 4000; from += 288) {
    ASSERT_FALSE(stream->SeekFrame(from));
    const int64_t n = stream->Read(block).frames;
    ASSERT_EQ(n, 1152);
    ASSERT_TRUE(std::equal(block.begin(), block.end(), &want[2 * from])) << from;
  }
}

TEST_F(MP3, FreeFormatHasNoBitrate) {
  Data file = encoded(sound(20'000, 2), 2, {.Bitrate = 160'000}, 48000);
  file.erase(file.begin(), file.begin() + 480);  // the frame with facts
  const Samples want = heard(file);
  EXPECT_EQ(want.size() % 1152, 0);
  for (size_t at = 0; at < file.size(); at += 480) file[at + 2] &= 0x0F;
  EXPECT_EQ(heard(file), want);
}

TEST_F(MP3, DamagedFrameIsSilence) {
  const Data good = encoded(sound(30'000, 2), 2, {.Bitrate = 128'000});
  const Samples want = heard(good);
  const size_t frame = 12;  // of those with sound
  Data file = good;
  std::fill_n(&file[frames(good)[frame + 1] + 4], 32, uint8_t(0xFF));
  const Samples got = heard(file);
  ASSERT_EQ(got.size(), want.size());
  const size_t begin = 2 * (1152 * frame - 1057), end = begin + 2 * 1152;
  EXPECT_TRUE(std::equal(&got[0], &got[begin], &want[0]));
  EXPECT_EQ(Samples(&got[begin], &got[end]), Samples(2 * 1152));
  EXPECT_TRUE(std::equal(&got[end + 8 * 1152], got.data() + got.size(), &want[end + 8 * 1152]));
}

// In intensity stereo a scalefactor can have 5 bits, and make the least gain much smaller.
TEST_F(MP3, LeastGainIsSilence) {
  base::HighBitWriter w;
  w.put(0xFFF38050, 32);  // 22,050 Hz, 64 kbit/s
  w.put(0, 8 + 2 + 63);   // no earlier data, and nothing in the left channel
  w.put(14 * 5 + 144 * 8, 12);
  w.put(0, 9 + 8);  // no pairs; the gain
  w.put(70, 9);     // 14 scalefactors of 5 bits
  w.put(0, 1 + 22);
  w.put(3, 2);  // coarse steps, and the table where zeros are four lines of 1
  for (int i = 0; i < 14; i++) w.put(31, 5);
  Data frame(w.bytes().begin(), w.bytes().end());
  frame.resize(208);
  EXPECT_EQ(heard(frame + frame + frame), Samples(3 * 2 * 576));
}

TEST_F(MP3, TagsAreNoSound) {
  const Data file = encoded(sound(10'000, 1), 1, {});
  auto tag = [](std::string_view begin, size_t size) {
    Data bytes(begin.begin(), begin.end());
    bytes.resize(size);
    return bytes;
  };
  const Data id3 = tag({"ID3\4\0\0\0\0\1\0", 10}, 138), id31 = tag("TAG", 128),
             ape = tag({"APETAGEX\0\0\0\0\x20\0\0\0\0\0\0\0\0\0\0\0", 24}, 32);
  const Samples want = heard(file);
  EXPECT_EQ(want.size(), 10'000);
  EXPECT_EQ(heard(id3 + file + ape + id31), want);
  const Samples twice = want + want;
  EXPECT_EQ(heard(file + id31 + id3 + file + id31 + ape), twice);
  EXPECT_EQ(heard(file + tag("LYRICSBEGIN", 99) + file + tag("", 3)), twice);
  const Data brief = encoded(sound(3000, 1), 1, {});
  EXPECT_EQ(heard(brief + tag("LYRICSBEGIN", 99)), heard(brief));
  EXPECT_EQ(Open("mp3", id3).err().text(), "no MP3 frames found in the file: is it an MP3?");
}

// What the frame in front says of the samples that the encoder has added.
TEST_F(MP3, LeavesOutWhatEncodersAdd) {
  const Data good = encoded(sound(10 * 1152 - 1057, 1), 1, {});
  const size_t tag = 4 + 17;
  const struct {
    int flags, delay, padding;
    int64_t frames;
  } cases[] = {{15, 576, 1000, 9944},  {15, 576, 300, 11520 - 1105}, {15, 0, 529, 11520 - 529},
               {15, 4095, 4095, 3330}, {14, 576, 1000, 11520},       {0, 0, 0, 11520}};
  for (const auto& c : cases) {
    Data file = good;
    file[tag + 7] = uint8_t(c.flags);
    file[tag + 141] = uint8_t(c.delay >> 4);
    file[tag + 142] = uint8_t(c.delay << 4 | c.padding >> 8);
    file[tag + 143] = uint8_t(c.padding);
    EXPECT_EQ((*Open("mp3", file))->info().Frames, c.frames) << c.delay << ", " << c.padding;
  }
  // With checksums, which the place of these facts may count or not.
  for (size_t moved : {0, 2}) {
    Data file = good;
    file[1] &= 0xFE;
    std::copy_n(&good[tag], 156, &file[tag + moved]);
    EXPECT_EQ((*Open("mp3", file))->info().Frames, 10 * 1152 - 1057) << moved;
  }
}

TEST_F(MP3, OpensWhatIsCut) {
  const Data file = encoded(sound(4000, 2), 2, {.Bitrate = 64'000});
  const std::vector<size_t> starts = frames(file);
  for (size_t size = 0; size < starts[4]; size++) {
    auto stream = Open("mp3", Data(file.begin(), file.begin() + size));
    // The frame behind the one with facts is the first with sound.
    const bool whole = size >= starts[2];
    ASSERT_EQ(bool(stream), whole) << size;
    EXPECT_TRUE(!whole || !format::ReadAll(**stream, 1 << 20).samples.empty());
  }
  auto stream = std::move(*Open("mp3", file));
  EXPECT_EQ(stream->SeekFrame(4001).text(),
            "seeking to frame 4001 in an MP3 of 4000 frames: choose a frame inside the file");
}

}  // namespace
}  // namespace zoruduzo::mp3
