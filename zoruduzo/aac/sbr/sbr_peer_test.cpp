// The same payloads decoded by ours and by ffmpeg. ffmpeg also gives the core, as the sound of the
// file without payloads.

#include "zoruduzo/aac/sbr/payload_test.h"
#include "zoruduzo/aac/sbr/sbr.h"
#include "zoruduzo/testdata/ffmpeg_test.h"

namespace zoruduzo::aac::sbr {
namespace {

using testdata::FFmpegReads;
using testdata::HasFFmpeg;

// Tones and noise, as AAC of ffmpeg's; with no sound below `lowest` Hz.
Bytes core(int rate, int channels, size_t units, int lowest) {
  // The process id keeps tests that run at the same time from writing to one file.
  const std::string path = testing::TempDir() + fmt::format("morvane{}core.aac", getpid());
  const std::string left = "0.2*sin(700*t*(1+t))+0.1*sin(9000*t)+0.1*(random(0)-0.5)";
  const std::string right = "0.15*sin(3000*t)+0.2*(random(1)-0.5)";
  // The sound is one unit shorter than asked for, because the encoder puts a unit of silence in
  // front. One high-pass is too gentle to clear the range below `lowest`, so four follow each
  // other.
  testdata::RunFFmpeg(
      {"-f", "lavfi", "-i",
       fmt::format("aevalsrc={}|{}:s={}:d={}", left, right, rate, double(units - 1) * 1024 / rate),
       "-af", fmt::format("highpass={0},highpass={0},highpass={0},highpass={0}", lowest), "-ac",
       fmt::format("{}", channels), "-c:a", "aac", "-b:a", "64k", path});
  return testdata::Take(path);
}

// Goes through the plans, a few units each.
void compare(const std::vector<Plan>& plans, int rate) {
  constexpr size_t kUnits = 5;  // for each plan
  // These come from the first plan and hold for the whole call, so all plans of one call must
  // agree in their channels, in having phases and in having Parametric Stereo.
  const int channels = plans[0].channels;
  const bool phases = plans[0].phases, ps = plans[0].ps();
  // ffmpeg turns the phases of negative frequencies half the way back; they are in the lowest
  // bands.
  const Bytes plain = core(rate, channels, kUnits * plans.size(), phases ? 2000 : 20);
  const auto sound = FFmpegReads(".aac", plain);

  // Both take the rate of the output, which is twice that of the core.
  PayloadWriter writer(plans[0], 2 * rate, 1);
  Sbr sbr(2 * rate);
  Bytes file;
  std::vector<float> ours;
  size_t count = 0;
  for (auto unit : units(plain)) {
    // A new plan begins every fifth unit. The file may have a few more units than the plans need,
    // and these stay with the last plan.
    if (count % kUnits == 0 && count / kUnits < plans.size()) writer.change(plans[count / kUnits]);
    const Bytes payload = writer.next(count % kUnits == kUnits - 1);
    // ffmpeg gets the payload inside the access unit, ours gets the same bytes directly below.
    const Bytes with = withPayload(unit, payload);
    file.insert(file.end(), with.begin(), with.end());

    const Element element{0, channels, 0};
    base::HighBitReader r(payload);
    r.skip(4);
    const base::Err err = sbr.read(r, false, element, 8 * payload.size());
    ASSERT_FALSE(err) << err.text();
    const size_t n = 1024 * size_t(channels);
    std::vector<float> in(n), out;
    // From interleaved samples at full scale 1 to one channel after the other at 32768. With two
    // channels, i = 5 is the third sample of the second channel and goes to 1 * 1024 + 2 = 1026.
    for (size_t i = 0; i < n; i++)
      in[i % channels * 1024 + i / channels] = 32768 * sound.at(count * n + i);
    // Two channels come out even for a mono core, so what follows can count on 2 * 2048 values for
    // each unit.
    ASSERT_EQ(sbr.finish(in, {&element, 1}, out), 2);
    for (size_t i = 0; i < 2048; i++)
      for (size_t c = 0; c < 2; c++) ours.push_back(out[2048 * c + i] / 32768);
    count++;
  }

  // A unit is 4096 values here, 2048 for each of two channels, so the first two units are left out
  // with Parametric Stereo. A failure names its plan by the unit divided by five: value 50000 lies
  // in unit 12, which is of the third plan.
  const auto theirs = FFmpegReads(".aac", file);
  ASSERT_EQ(ours.size(), theirs.size());
  // Where Parametric Stereo begins, ffmpeg fades the sound in.
  for (size_t i = ps ? 2 * 4096 : 0; i < ours.size(); i++)
    ASSERT_NEAR(ours[i], theirs[i], phases ? 1e-4 : 5e-6)
        << rate << " Hz, unit " << i / 4096 << ", "
        << plans[std::min(i / 4096 / kUnits, plans.size() - 1)].name;
}

TEST(SBRPeer, SoundsTheSame) {
  if (!HasFFmpeg()) GTEST_SKIP() << "no ffmpeg";
  const SbrHeader h{.startFreq = 5, .stopFreq = 9};
  const SbrHeader coarse{
      .ampRes = 1, .startFreq = 7, .stopFreq = 7, .noiseBands = 3, .limiterGains = 1};
  const SbrHeader smooth{.startFreq = 9,
                         .stopFreq = 8,
                         .xover = 2,
                         .freqScale = 1,
                         .noiseBands = 1,
                         .limiterBands = 3,
                         .limiterGains = 0,
                         .interpol = 0,
                         .smoothing = 0};
  const SbrHeader linear{.startFreq = 9,
                         .stopFreq = 4,
                         .freqScale = 0,
                         .alterScale = 0,
                         .noiseBands = 0,
                         .limiterBands = 0,
                         .limiterGains = 3,
                         .smoothing = 0};
  // By the number of noise bands: ffmpeg remembers something of a band that comes back.
  compare({{"linear", 2, linear, false, 0.1},
           {"smooth", 2, smooth, false, 0.1},
           {"one envelope", 2, h, false, 0, {kFixFix}},
           {"all grids", 2, h},
           {"coupled", 2, h, true, 0.1},
           {"coarse", 2, coarse, false, 0.1},
           {"coupled, coarse", 2, coarse, true, 0.1}},
          22050);
  // Output rates of 16000 and 96000 Hz, the two ends of the table of start frequencies. The other
  // calls all give 44100 Hz.
  for (int rate : {8000, 48000}) compare({{"linear", 2, linear, false, 0.1}}, rate);
  // No channel count is given, so these are mono cores that Parametric Stereo spreads to two
  // channels. The changes from plan to plan also test going between 10, 20 and 34 bands, and
  // levels or coherence that stop coming.
  compare({{.name = "10 bands", .hdr = smooth, .iidMode = 0, .iccMode = 0},
           {.name = "20 bands", .hdr = h, .iidMode = 1, .iccMode = 1},
           {.name = "34 bands", .hdr = h, .iidMode = 2, .iccMode = 2},
           {.name = "10 fine", .hdr = h, .iidMode = 3, .iccMode = 3},
           {.name = "20 fine", .hdr = h, .iidMode = 4, .iccMode = 4},
           {.name = "34 fine", .hdr = h, .iidMode = 5, .iccMode = 5},
           {.name = "34 and 10 bands", .hdr = h, .iidMode = 0, .iccMode = 5},
           {.name = "only levels", .hdr = h, .iidMode = 1},
           {.name = "only coherence", .hdr = h, .iccMode = 2}},
          22050);
  // Apart from the plans above, since phases need a core without its lowest sound and a wider
  // tolerance, and `compare` decides both by the first plan.
  compare({{.name = "10 bands", .hdr = h, .iidMode = 0, .iccMode = 0, .phases = true},
           {.name = "20 fine", .hdr = h, .iidMode = 4, .iccMode = 1, .phases = true},
           {.name = "34 bands", .hdr = h, .iidMode = 2, .iccMode = 5, .phases = true},
           {.name = "34 and 10 bands", .hdr = h, .iidMode = 0, .iccMode = 5, .phases = true}},
          22050);
}

}  // namespace
}  // namespace zoruduzo::aac::sbr
