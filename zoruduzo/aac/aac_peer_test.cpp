// Files of ffmpeg's give the samples that it reads from them. No encoder at hand writes HE-AAC, so
// the tests put what it adds into plain AAC.

#include <gtest/gtest.h>

#include "base/words.h"
#include "zoruduzo/aac/aac.h"
#include "zoruduzo/aac/sbr/payload_test.h"
#include "zoruduzo/testdata/ffmpeg_test.h"

namespace zoruduzo::aac {
namespace {

using namespace testdata;

using Words = std::vector<std::string>;

// AAC of ffmpeg's, and the samples that it reads from it.
struct Recorded {
  std::string name, options;
  Bytes file;
  std::vector<float> samples;
};

// Sweeps, noise and clicks, a little different in each of eight channels. One ffmpeg writes all
// files, and one reads them.
void record(std::vector<Recorded>& files, double seconds) {
  std::string sound;
  for (int c = 0; c < 8; c++)
    sound +=
        fmt::format("{}0.2*sin({}*t*(1+t))+0.1*(random({})-0.5)*(1+4*lt(mod(t\\,0.1)\\,0.002))",
                    c ? "|" : "", 700 + 300 * c, c);
  const std::string path = testing::TempDir() + fmt::format("morvane{}", getpid());
  Words write = {"-f", "lavfi", "-i", fmt::format("aevalsrc={}:s=48000:d={}", sound, seconds)},
        read;
  for (const Recorded& f : files) {
    write.insert(write.end(), {"-c:a", "aac", "-aac_pns", "0"});
    for (auto word : base::words(f.options)) write.emplace_back(word);
    write.push_back(path + f.name);
    read.insert(read.end(), {"-i", path + f.name});
  }
  for (size_t i = 0; i < files.size(); i++)
    read.insert(read.end(),
                {"-map", fmt::format("{}", i), "-f", "f32le", path + files[i].name + ".f32"});
  RunFFmpeg(write);
  RunFFmpeg(read);
  for (Recorded& f : files) {
    f.file = Take(path + f.name);
    f.samples = Floats(Take(path + f.name + ".f32"));
  }
}

class AACPeer : public testing::Test {
 protected:
  void SetUp() override {
    if (!HasFFmpeg()) GTEST_SKIP() << "no ffmpeg";
    init();
  }
};

void compare(const std::string& name, const Bytes& file, const std::vector<float>& theirs,
             double tolerance, size_t from = 0) {
  SCOPED_TRACE(name);
  const std::string extension = name.substr(name.rfind('.'));
  auto stream = Open(extension, file);
  ASSERT_TRUE(stream) << stream.err().text();
  const Samples ours = ReadAll(**stream, 1 << 24);
  ASSERT_FALSE(ours.err) << ours.err.text();
  // ffmpeg plays the last unit of an MP4 file whole.
  const size_t more = extension == ".aac" ? 0 : 1024 * ours.info.Channels;
  ASSERT_LE(ours.samples.size(), theirs.size());
  ASSERT_GE(ours.samples.size() + more, theirs.size());
  for (size_t i = from; i < ours.samples.size(); i++)
    ASSERT_NEAR(ours.samples[i], theirs[i], tolerance) << "sample " << i;
}

TEST_F(AACPeer, ReadsLowComplexity) {
  std::vector<Recorded> files = {
      {"is.mov", "-ac 2 -aac_is 1 -b:a 40k"},
      {"tns.m4a", "-ac 2 -aac_tns 1 -movflags +faststart"},
      {"fast.aac", "-ac 2 -aac_coder fast -b:a 300k"},
      {"noise.aac", "-ac 1 -aac_pns 1 -b:a 24k"},  // from the same generator
  };
  for (int rate :
       {96000, 88200, 64000, 48000, 44100, 32000, 24000, 22050, 16000, 12000, 11025, 8000})
    files.push_back({fmt::format("{}.aac", rate), fmt::format("-ac 2 -ar {}", rate)});
  for (int channels : {1, 3, 4, 5, 6, 8})
    files.push_back({fmt::format("{}.m4a", channels), fmt::format("-ac {}", channels)});
  record(files, 0.4);
  for (const Recorded& f : files) compare(f.name, f.file, f.samples, 1e-5);
}

// Plain AAC of half the rate, with payloads. Only the first one has headers.
Bytes highEfficiency(const sbr::Plan& plan, double seconds) {
  std::vector<Recorded> core = {{"core.aac", fmt::format("-ar 22050 -ac {}", plan.channels)}};
  record(core, seconds);
  sbr::PayloadWriter writer(plan, 44100, 1);
  Bytes file;
  for (auto unit : sbr::units(core[0].file)) {
    const Bytes with = sbr::withPayload(unit, writer.next());
    file.insert(file.end(), with.begin(), with.end());
  }
  return file;
}

const sbr::SbrHeader kHeader{.startFreq = 5, .stopFreq = 9};
const sbr::Plan kTreble{.name = "he-aac", .channels = 2, .hdr = kHeader};
const sbr::Plan kStereo{.name = "he-aac v2", .hdr = kHeader, .iidMode = 1, .iccMode = 1};

// How loud the treble is in a few units, and what differs between the channels.
std::array<double, 2> levels(std::span<const float> stereo) {
  std::array<double, 2> sums{};
  for (size_t i = 4; i < stereo.size(); i += 2) {
    sums[0] += std::pow(stereo[i] - 2 * stereo[i - 2] + stereo[i - 4], 2);
    sums[1] += std::pow(stereo[i] - stereo[i + 1], 2);
  }
  return sums;
}

TEST_F(AACPeer, ReadsHighEfficiency) {
  for (const sbr::Plan& plan : {kTreble, kStereo}) {
    const Bytes file = highEfficiency(plan, 1.5);
    compare(fmt::format("{}.aac", plan.name), file, FFmpegReads(".aac", file), 1e-4,
            plan.ps() ? 2 * 4096 : 0);  // ffmpeg fades Parametric Stereo in
    auto stream = Open("aac", file);
    const Info info = (*stream)->info();
    EXPECT_EQ(info.Codec, plan.name);
    EXPECT_EQ(info.SampleRate, 44100);
    EXPECT_EQ(info.Channels, 2);

    // What was told once, at the start, holds after a seek too. Only the noise is another one.
    const Samples all = ReadAll(**stream, 1 << 20);
    for (int64_t frame : {55000, 20000, 40000}) {
      stream = Open("aac", file);
      std::vector<float> block(2 * 8192);
      ASSERT_FALSE((*stream)->SeekFrame(frame));
      ASSERT_EQ((*stream)->Read(block).frames, 8192);
      const auto got = levels(block);
      const auto want = levels(std::span(all.samples).subspan(2 * frame, block.size()));
      for (int i = 0; i < 2; i++)
        EXPECT_NEAR(got[i] / want[i], 1, 0.2) << plan.name << ", frame " << frame;
    }
  }
}

}  // namespace
}  // namespace zoruduzo::aac
