/*
 * Encodes noise to FLAC in memory, cuts, patches or joins the bytes, and compares what the decoder
 * plays, warns and refuses. Samples must come back exactly, so the sound is made only of values
 * that 16 bits hold. Cases that need warnings or parts use the decoder itself, and others go
 * through the general opening call. The byte places that are patched rest on STREAMINFO being the
 * first block.
 */
#include "zoruduzo/flac/decoder.h"

#include <gtest/gtest.h>

#include "zoruduzo/flac/flac.h"
#include "zoruduzo/testdata/readers_test.h"

namespace zoruduzo::flac {
namespace {

using namespace testdata;

struct FLAC : testing::Test {
  void SetUp() override { init(); }
};

TEST_F(FLAC, ReadsWhatOthersWrite) {
  for (auto name : {"s16.flac", "s24.flac", "surround.flac"}) CheckFile("flac", name);
}

// Samples of 16 bits that no predictor knows.
std::vector<float> noise(size_t n) {
  // The fixed seed gives the same samples at each call, so a test can call this again for what it
  // expects.
  std::vector<float> samples(n);
  std::mt19937 random(1);
  for (float& s : samples) s = float(int16_t(random())) / 32768;
  return samples;
}

Bytes encoded(int64_t rate, int64_t channels, const std::vector<float>& samples,
              const Options& options = {}, bool tells = true) {
  SampleStream source(rate, channels, samples);
  source.tells = tells;
  return *Encoded("flac", source, options);
}

Bytes cut(const Bytes& bytes, size_t from, size_t to = SIZE_MAX) {
  return Bytes(bytes.begin() + from, bytes.begin() + std::min(to, bytes.size()));
}

// Where the frames of a file begin: the place of the n-th one.
size_t frameAt(const Bytes& file, int64_t n) {
  // 42 is the marker (4), a block header (4) and STREAMINFO (34). Without a match the result is
  // the file's size, and a cut there is empty.
  for (size_t at = 42; at < file.size(); at++)
    if (auto h = parseHeader(std::span(file).subspan(at), {}); h && h->number == n) return at;
  return file.size();
}

TEST_F(FLAC, PlaysWithoutWhatStandsBeforeTheFrames) {
  const std::vector<float> samples = noise(2 * 10000);
  const Bytes good = encoded(44100, 2, samples, {}, false);
  const size_t first = frameAt(good, 0);
  const Bytes frames = cut(good, first);
  // The tag's length has 7 bits a byte: 1 * 128 + 2 = 130. The flag 0x10 announces a footer, hence
  // 10 more bytes behind the 10 of the header.
  Bytes id3 = {'I', 'D', '3', 4, 0, 0x10, 0, 0, 1, 2};
  id3.resize(10 + 130 + 10);

  // Overwrites without moving anything. STREAMINFO's body begins at 8: the largest block is at 10,
  // the rate at 18, the low bytes of the length at 24. The next block's type is at 42, its length
  // at 43. For example, 0B B8 0 is 48000 in 20 bits, and the 2 after it keeps two channels.
  auto patched = [&](size_t at, Bytes bytes) {
    Bytes file = good;
    std::ranges::copy(bytes, file.begin() + at);
    return file;
  };
  const std::string lost =
      "The file has no FLAC metadata: it starts at a frame, as a stream picked up part way does.";
  const struct {
    const char* what;
    Bytes file;
    std::vector<std::string> warnings;
    size_t without = 0;  // frames of sound that are not there
  } cases[] = {
      {"whole", good, {}},
      {"behind a tag", id3 + good, {}},
      {"only frames", frames, {lost}},
      {"frames behind other bytes",
       Bytes(1000) + frames,
       {lost, "1000 bytes before the first frame are not FLAC: they are passed over."}},
      {"from the second frame", cut(good, frameAt(good, 1)), {lost}, 4096},
      {"a long block",
       patched(43, {0xFF, 0, 0}),
       {"The metadata cannot all be read (a metadata block goes past the end of the file): the "
        "audio plays from the first frame after it."}},
      {"a forbidden block",
       patched(42, {0x7F}),
       {"The metadata cannot all be read (the FLAC file has a metadata block of a forbidden "
        "type): the audio plays from the first frame after it."}},
      {"another rate",
       patched(18, {0x0B, 0xB8, 0x02}),
       {"STREAMINFO says 48000 Hz, 2 channels, 16 bits; the first frame has 44100 Hz, 2 channels, "
        "16 bits, which play."}},
      {"another length",
       patched(24, {0, 1}),
       {"STREAMINFO says 1 samples; the frames hold 10000, which play."}},
      {"smaller frames",
       patched(10, {0, 16}),
       {"A frame has 4096 samples; STREAMINFO says at most 16."}},
  };
  for (auto& c : cases) {
    SCOPED_TRACE(c.what);
    Decoder decoder(std::make_shared<MemorySource>(c.file));
    ASSERT_FALSE(decoder.Open());
    const Samples all = ReadAll(decoder, 1 << 20);
    EXPECT_FALSE(all.err) << all.err.text();
    EXPECT_EQ(all.info.Frames, 10000 - c.without);
    EXPECT_TRUE(std::ranges::equal(all.samples, std::span(samples).subspan(2 * c.without)));
    // Compared after reading, as the warning about block sizes comes from frame(), not Open(). It
    // comes once, however many frames are too large.
    EXPECT_EQ(decoder.warnings(), c.warnings);
  }
}

TEST_F(FLAC, RefusesWhatHasNoFrames) {
  const Bytes good = encoded(44100, 2, noise(100));
  const Bytes head = cut(good, 0, frameAt(good, 0));
  Bytes longblock = head, badinfo = head;
  longblock[43] = 0xFF;
  badinfo[7] = 33;
  const std::pair<Bytes, std::string> cases[] = {
      {{}, "not a FLAC file"},
      {Bytes(100), "not a FLAC file"},
      {cut(good, 0, 4), "reading the FLAC metadata: EOF"},
      {cut(good, 0, 6), "reading the FLAC metadata: unexpected EOF"},
      {head, "no frame follows it"},
      {longblock, "a metadata block goes past the end of the file"},
      {badinfo, "the FLAC STREAMINFO block is not 34 bytes"},
  };
  for (auto& [file, text] : cases)
    EXPECT_EQ(Open("flac", file).err().text(), text) << file.size() << " bytes";

  // Nothing was recorded.
  const auto none = Open("flac", encoded(8000, 1, {}));
  // Metadata with no frame behind it opens only because its MD5 is that of no samples; the bare
  // head above has another.
  ASSERT_TRUE(none) << none.err().text();
  EXPECT_EQ((*none)->info().Frames, 0);
  EXPECT_EQ((*none)->info().SampleRate, 8000);
  EXPECT_EQ(ReadAll(**none, 0).err.text(), "");
  EXPECT_FALSE((*none)->SeekFrame(0));
  // A length of 0 passes the range check in SeekFrame, so it is the missing frame that refuses
  // this.
  EXPECT_TRUE((*none)->SeekFrame(1));
}

TEST_F(FLAC, KnowsTheSpeakers) {
  // The name matches in either case and the first value wins, or 0x1 would show. The last number
  // needs 33 bits.
  for (auto [text, mask] : {std::pair("0x3F", 0x3Fu),
                            {" 0X60f ", 0x60Fu},
                            {"3F", 0u},
                            {"0x3G", 0u},
                            {"0x", 0u},
                            {"0x100000000", 0u}}) {
    const Bytes file = encoded(
        8000, 6, noise(60),
        {.Tags = {{"ALBUM", {"0x1"}}, {"WaveFormatExtensible_Channel_Mask", {text, "0x1"}}}});
    EXPECT_EQ((*Open("flac", file))->info().ChannelMask, mask) << text;
  }
}

TEST_F(FLAC, ChecksTheSamples) {
  Bytes file = encoded(44100, 2, noise(20000));
  auto end = [&] { return ReadAll(**Open("flac", file), 1 << 20); };
  EXPECT_FALSE(end().err);
  // The MD5 lies at 26 to 41, so the sound stays whole and only the check at its end fails.
  file[30] ^= 1;
  EXPECT_TRUE(is(end().err, ErrChecksum));
  EXPECT_EQ(end().samples, noise(20000));

  // A seek drops the check, even one to the start, so the wrong MD5 goes unnoticed.
  auto stream = std::move(*Open("flac", file));
  EXPECT_FALSE(stream->SeekFrame(0));
  EXPECT_FALSE(ReadAll(*stream, 1 << 20).err);

  // Six bytes or more that are no header count as damage, not as the end, so the MD5 is not
  // compared.
  file.resize(file.size() + 128);  // such as a tag
  EXPECT_EQ(end().err.text(), "the FLAC data is corrupt");
  EXPECT_EQ(end().samples, noise(20000));
  file.resize(file.size() - 200);
  EXPECT_TRUE(is(end().err, ErrUnexpectedEOF));
}

TEST_F(FLAC, ReadsStreamsJoinedToOne) {
  const std::vector<float> samples = noise(60000);
  const Bytes first = encoded(44100, 2, samples), second = encoded(48000, 1, samples);
  Decoder stream(std::make_shared<MemorySource>(first + cut(second, frameAt(second, 0))));
  ASSERT_FALSE(stream.Open());

  // The second stream begins again at number 0. Parts() accepts that only because the following
  // number is found soon after.
  const auto parts = stream.Parts();
  ASSERT_EQ(parts.size(), 2);
  for (auto [part, rate, channels] : {std::tuple(0, 44100, 2), {1, 48000, 1}}) {
    EXPECT_EQ(parts[part].SampleRate, rate);
    EXPECT_EQ(parts[part].Channels, channels);
    EXPECT_EQ(parts[part].Frames, 60000 / channels);
    const Samples all = ReadAll(stream, 1 << 20);
    // ErrChanged does not stick, so the next round reads on. The MD5 is the first stream's but
    // runs over both, so the end fails.
    EXPECT_TRUE(is(all.err, part == 0 ? ErrChanged : ErrChecksum)) << all.err.text();
    EXPECT_EQ(all.info.SampleRate, rate);
    EXPECT_EQ(all.samples, samples);
  }
}

// Sound whose samples look like the header of a frame here and there.
std::vector<float> misleading(size_t n) {
  std::vector<float> samples = noise(n);
  // Three samples hold the six bytes of a header with a right CRC-8, whose number stays below 128
  // to fit one byte. Noise is stored as it is, so these bytes reach the file, and only decoding
  // the whole frame tells them from a real one.
  for (uint32_t i = 100; i + 4 < n; i += 1000) {
    Bytes header = {0xFF, 0xF8, 0xC4, 0x08, uint8_t(i / 7 % 128)};
    header.push_back(crc8(header));
    for (int j = 0; j < 3; j++)
      samples[i + j] = float(int16_t(base::be<uint16_t>(&header[2 * j]))) / 32768;
  }
  return samples;
}

TEST_F(FLAC, SeeksExactly) {
  const std::vector<float> samples = misleading(400'000);
  for (bool table : {true, false}) {
    SCOPED_TRACE(table ? "with a seek table" : "without one");
    auto stream = std::move(*Open("flac", encoded(8000, 1, samples, {}, table)));
    std::mt19937 random(1);
    std::vector<float> block(100);
    for (int i = 0; i < 100; i++) {
      const auto at = int64_t(random() % (samples.size() - block.size()));
      const Err err = stream->SeekFrame(at);
      ASSERT_FALSE(err) << at << ": " << err.text();
      // A read stops at the end of a frame, so fewer than 100 may come.
      const auto n = ReadSome(*stream, block).frames;
      ASSERT_GT(n, 0);
      ASSERT_TRUE(std::equal(block.begin(), block.begin() + n, samples.begin() + at)) << at;
    }
    EXPECT_FALSE(stream->SeekFrame(400'000));
    EXPECT_TRUE(is(stream->Read(block).err, EndOfFile));
    for (int64_t beyond : {-1, 400'001})
      EXPECT_EQ(stream->SeekFrame(beyond).text(), "seeking past the end of the audio");
  }
}

// Each of these headers costs half a million samples, and no checksum is right.
TEST_F(FLAC, GivesUpOnFalseFrames) {
  // Eight channels of 65536 samples make 524288, so the budget of 1 << 26 pays for about 128 such
  // frames.
  Bytes header = {0xFF, 0xF8, 0x74, 0x78, 0, 0xFF, 0xFF};
  header.push_back(crc8(header));
  header.resize(header.size() + 8 * 3 + 2);  // eight constants
  header.back() = 1;
  Bytes file;
  for (int i = 0; i < 10'000; i++) file.insert(file.end(), header.begin(), header.end());
  const Bytes good = encoded(44100, 2, noise(100));
  // All the false frames take 340,000 bytes, well within kSearch, so it is the budget that ends
  // this search.
  EXPECT_EQ(Open("flac", file + cut(good, frameAt(good, 0))).err().text(), "not a FLAC file");
  // 3400 bytes are 100 false frames, which leave enough budget to reach the good one.
  EXPECT_TRUE(Open("flac", cut(file, 0, 3400) + cut(good, frameAt(good, 0))));
  // Here the search for the last frame runs out of budget, and opening succeeds without it.
  EXPECT_TRUE(Open("flac", good + file));
}

}  // namespace
}  // namespace zoruduzo::flac
