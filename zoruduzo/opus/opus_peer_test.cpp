// Packets of all kinds, decoded by ours and by ffmpeg's libopus. Most of them are made up: a range
// decoder finds a frame in any bytes, also the rare ones that no encoder writes.

#include "base/bytes.h"
#include "zoruduzo/ogg/ogg_test.h"
#include "zoruduzo/opus/head.h"
#include "zoruduzo/opus/opus.h"
#include "zoruduzo/opus/packet.h"
#include "zoruduzo/testdata/ffmpeg_test.h"

namespace zoruduzo::opus {
namespace {

using namespace testdata;

// Ours gives what theirs does, in relation to the level of each 20 ms. Of a few samples,
// libopus 1.5 makes up to two steps of 16 bits more or less than 1.3, which ours equals.
void compare(const Bytes& file, double tolerance, const std::string& what) {
  auto stream = testdata::Open("opus", file);
  ASSERT_TRUE(stream) << what;
  const Samples ours = ReadAll(**stream, 1 << 24);
  EXPECT_FALSE(ours.err) << what << ": " << ours.err.text();
  // For one channel it would mix stereo packets in another way than all other decoders.
  const auto theirs = FFmpegReads(".opus", file,
                                  {"-request_sample_fmt", "flt", "-c:a", "libopus",
                                   "-apply_phase_inv", ours.info.Channels == 2 ? "1" : "0"});
  ASSERT_EQ(ours.samples.size(), theirs.size()) << what;
  for (size_t from = 0; from < theirs.size(); from += 960) {
    const size_t to = std::min(theirs.size(), from + 960);
    float level = 1;
    for (size_t i = from; i < to; i++) level = std::max(level, std::abs(theirs[i]));
    for (size_t i = from; i < to; i++)
      ASSERT_NEAR(ours.samples[i], theirs[i], tolerance * level) << what << ", sample " << i;
  }
}

// A file of random packets of the configurations `first` to `last`, each a few times in a row.
Bytes madeUp(int channels, int first, int last, size_t least, size_t most) {
  std::mt19937 random(uint32_t(first + 1));
  ogg::PageWriter pages(1);
  base::ByteWriter head, tags;
  head.text("OpusHead").le<uint8_t>(1).le<uint8_t>(uint8_t(channels)).le<uint16_t>(0);
  head.le<uint32_t>(48000).le<uint16_t>(0).le<uint8_t>(0);
  tags.text("OpusTags").le<uint32_t>(0).le<uint32_t>(0);
  pages.Add(head.bytes, 0, true, false);
  pages.Add(tags.bytes, 0, true, false);
  int64_t granule = 0;
  for (int config = first; config <= last; config++) {
    for (int i = 0; i < 12; i++) {
      Bytes packet(least + random() % (most - least));
      for (uint8_t& byte : packet) byte = uint8_t(random());
      packet[0] = uint8_t(config << 3 | (i >= 4 && i < 8) << 2);
      granule += ParsePacket(packet)->Samples();
      pages.Add(packet, granule, false, config == last && i == 11);
    }
  }
  return pages.Bytes();
}

// What ffmpeg makes of a sound of its own; nothing when it can't speak.
Bytes made(const std::string& source, const std::string& extension,
           const std::vector<std::string>& arguments) {
  const std::string path = testing::TempDir() + fmt::format("morvane{}", getpid()) + extension;
  std::vector<std::string> command{"ffmpeg", "-nostdin", "-v", "error", "-y",
                                   "-f",     "lavfi",    "-i", source};
  command.insert(command.end(), arguments.begin(), arguments.end());
  command.push_back(path);
  auto program = base::Process::start(command, ".", 2);
  return program && *(*program)->wait() == 0 ? Take(path) : Bytes();
}

TEST(OpusPeer, MadeUpPacketsSoundTheSame) {
  if (!HasFFmpeg()) GTEST_SKIP() << "no ffmpeg";
  init();
  for (int channels : {1, 2}) {
    // So short that no redundant frame can follow: libopus treats some of these in another way
    // since its version 1.4.
    compare(madeUp(channels, 0, 11, 8, 20), 1e-4, "SILK");
    compare(madeUp(channels, 12, 15, 100, 400), 1e-4, "hybrid");
    compare(madeUp(channels, 16, 31, 100, 400), 2e-4, "CELT");
  }
}

TEST(OpusPeer, SpeechAndMusicSoundTheSame) {
  if (!HasFFmpeg()) GTEST_SKIP() << "no ffmpeg";
  init();
  // Speech, a tone in noise, and speech again: the encoder changes its mode at both borders.
  const Bytes file = made(
      "flite=text='The quick brown fox.',aresample=48000,asplit[a][b];"
      "sine=500:duration=1.5:sample_rate=48000[s];anoisesrc=r=48000:a=0.1:c=pink:d=1.5[n];"
      "[s][n]amix[m];[a][m][b]concat=3:0:1",
      ".opus", {"-c:a", "libopus", "-b:a", "24k"});
  if (file.empty()) GTEST_SKIP() << "this ffmpeg doesn't speak";

  int seen[3] = {};
  const auto links = opus::Open(file);
  for (const Bytes& packet : ogg::PacketsOf((*links)[0].Packets))
    seen[int(ParsePacket(packet)->Mode)]++;
  EXPECT_TRUE(seen[0] && seen[1] && seen[2])
      << "SILK " << seen[0] << ", hybrid " << seen[1] << ", CELT " << seen[2];
  compare(file, 1e-4, "speech and music");
}

// ---- What ours writes ----

struct Sound {
  const char* name;
  const char* source;  // for ffmpeg
  int64_t channels;
  bool speech;
  std::vector<int> rates;  // kbit/s
};

// In dB.
double signalToNoise(const std::vector<float>& want, const std::vector<float>& got) {
  double level = 0, noise = 0;
  for (size_t i = 0; i < std::min(want.size(), got.size()); i++) {
    level += std::pow(want[i], 2);
    noise += std::pow(want[i] - got[i], 2);
  }
  return 10 * std::log10(level / noise);
}

// What libopus makes of the sound at a constant rate.
std::vector<float> theirs(const Sound& sound, int rate) {
  const Bytes file = made(sound.source, ".opus",
                          {"-sample_fmt", "flt", "-c:a", "libopus", "-application", "audio", "-vbr",
                           "off", "-b:a", fmt::format("{}k", rate)});
  return FFmpegReads(".opus", file, {"-request_sample_fmt", "flt", "-c:a", "libopus"});
}

TEST(OpusPeer, ReadsWhatOursWritesWithNoMoreNoiseThanItsOwn) {
  if (!HasFFmpeg()) GTEST_SKIP() << "no ffmpeg";
  init();
  const Sound sounds[] = {
      {"music",
       "aevalsrc='0.2*sin(300*t*(6+t))+0.1*(random(0)-0.5)|0.2*sin(300*t*(6+t))+0.1*(random(1)-0.5)"
       "':s=48000:d=3,lowpass=9000",
       2,
       false,
       {64, 128}},
      {"speech",
       "flite=text='The quick brown fox jumps over the lazy dog.',aresample=48000",
       1,
       true,
       {16}},
  };
  for (const Sound& sound : sounds) {
    const std::vector<float> samples = Floats(made(sound.source, ".f32", {"-f", "f32le"}));
    for (int rate : sound.rates) {
      if (samples.empty()) continue;  // this ffmpeg doesn't speak
      SampleStream source(48000, sound.channels, samples);
      const auto file = Encoded("opus", source, {.Bitrate = rate * 1000, .Speech = sound.speech});
      ASSERT_TRUE(file) << file.err().text();
      const double peer = signalToNoise(samples, theirs(sound, rate));
      for (const char* decoder : {"opus", "libopus"}) {
        const auto out = FFmpegReads(".opus", *file, {"-xerror", "-c:a", decoder});
        const std::string where = fmt::format("{} at {} kbit/s, by {}", sound.name, rate, decoder);
        ASSERT_EQ(out.size(), samples.size()) << where;
        EXPECT_GT(signalToNoise(samples, out), peer - 3) << where;
      }
    }
  }
}

// Both as a file of its own and as a track in another container.
TEST(OpusPeer, FFmpegPlaysMoreThanTwoChannels) {
  if (!HasFFmpeg()) GTEST_SKIP() << "no ffmpeg";
  init();
  const Bytes file = made("aevalsrc='sin(900*t)|sin(800*t)|0|sin(90*t)|0.1|sin(700*t)':d=0.5",
                          ".opus", {"-ac", "6", "-c:a", "libopus"});
  const std::vector<float> want = FFmpegReads(".opus", file);
  ASSERT_GT(want.size(), 6 * 20'000u);

  auto links = opus::Open(file);
  ASSERT_TRUE(links && links->size() == 1);
  base::ByteWriter head;
  head.text("OpusHead").le<uint8_t>(1).le<uint8_t>(6).le<uint16_t>(links->front().Head.PreSkip);
  head.le<uint32_t>(48000).le<uint16_t>(0).le<uint8_t>(1).le<uint8_t>(4).le<uint8_t>(2);
  head.add(links->front().Head.ChannelMap);
  const ogg::Stream& packets = links->front().Packets;
  format::Result<std::unique_ptr<Stream>> streams[] = {
      testdata::Open("opus", file),
      FromPackets(
          head.bytes, packets.size(), [&](size_t i) { return ogg::BytesOf(packets[i]); }, 0)};
  for (auto& stream : streams) {
    ASSERT_TRUE(stream) << stream.err().text();
    const Samples all = ReadAll(**stream, 1 << 24);
    EXPECT_EQ(all.err.text(), "");
    EXPECT_EQ(all.info.Channels, 6);
    ASSERT_GE(all.samples.size(), want.size());
    EXPECT_TRUE(std::equal(want.begin(), want.end(), all.samples.begin()));
  }

  // Without it one learns what is missing.
  const std::string path = getenv("PATH");
  setenv("PATH", "", 1);
  EXPECT_EQ(testdata::Open("opus", file).err().text(),
            "the Opus file uses channel mapping family 1 (more than two channels): zoruduzo plays "
            "mono and stereo Opus, so install ffmpeg to play this file");
  setenv("PATH", path.c_str(), 1);
}

}  // namespace
}  // namespace zoruduzo::opus
