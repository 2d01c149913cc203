#include "zoruduzo/player/player.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <cmath>
#include <filesystem>
#include <functional>

#include "zoruduzo/player/fake_test.h"
#include "zoruduzo/spatial/filters.h"

namespace zoruduzo::player {
namespace {

using format::Info;

// Sample c of frame i is i + c / 8; the parts may differ in format.
struct Counting : format::Stream, format::Closer {
  explicit Counting(std::vector<Info> parts) : parts(std::move(parts)) {}
  Info info() override { return parts[part]; }
  format::ReadResult Read(std::span<float> samples) override {
    onread();
    const Info& now = parts[part];
    const int64_t n = std::min(std::ssize(samples) / now.Channels, now.Frames - at);
    for (int64_t i = 0; i < n * now.Channels; i++)
      samples[i] = float(at + i / now.Channels) + float(i % now.Channels) / 8;
    at += n;
    if (n) return {n};
    if (part + 1 == parts.size()) return {0, format::EndOfFile};
    part++;
    at = 0;
    return {0, format::ErrChanged};
  }
  Err SeekFrame(int64_t) override {
    part = at = 0;
    return {};
  }
  Err Close() override {
    closed = true;
    return {};
  }

  std::vector<Info> parts;
  size_t part = 0;
  int64_t at = 0;
  std::function<void()> onread = [] {};
  bool closed = false;
};

// All samples are 1.
struct Constant : Counting {
  using Counting::Counting;
  format::ReadResult Read(std::span<float> samples) override {
    auto read = Counting::Read(samples);
    std::ranges::fill(samples, 1.f);
    return read;
  }
};

std::shared_ptr<Counting> sound(int64_t frames, int64_t channels = 2) {
  return std::make_shared<Counting>(std::vector<Info>{{48000, channels, frames}});
}

struct Playback : testing::Test {
  // What a whole playing brings to the last device.
  std::vector<float> play(std::shared_ptr<format::Stream> stream, Mode mode = AsIs) {
    player.SetMode(mode);
    EXPECT_EQ(player.Load(std::move(stream)).text(), "");
    return play();
  }
  std::vector<float> play() {
    const size_t before = output->devices.back()->played().size();
    EXPECT_EQ(player.Play().text(), "");
    EXPECT_TRUE(player.Wait(20s));
    auto all = output->devices.back()->played();
    return {all.begin() + before, all.end()};
  }

  std::shared_ptr<FakeOutput> output = std::make_shared<FakeOutput>();
  Player player{output};
};

TEST_F(Playback, PlaysEachSampleAgainAndAgain) {
  auto stream = sound(10001);
  const auto once = play(stream);
  ASSERT_EQ(once.size(), 20002u);
  for (size_t i = 0; i < once.size(); i++) ASSERT_EQ(once[i], float(i / 2) + float(i % 2) / 8);
  EXPECT_EQ(player.state(), Stopped);
  EXPECT_EQ(play(), once);

  EXPECT_EQ(player.Close().text(), "");
  EXPECT_TRUE(stream->closed && output->devices.back()->closed());
  EXPECT_EQ(player.Play().text(), "no audio is loaded");
}

TEST_F(Playback, PutsChannelsWhereTheModeSays) {
  using Frame = std::vector<float>;
  auto second = [&](int64_t channels, int64_t most, Mode mode) {
    output->most = most;
    const auto all = play(sound(2, channels), mode);
    return Frame{all.begin() + std::ssize(all) / 2, all.end()};
  };
  EXPECT_EQ(second(6, 2, AsIs), (Frame{1, 1.125f}));
  EXPECT_EQ(second(2, 1, AsIs), (Frame{1}));
  EXPECT_EQ(second(1, 2, Speakers), (Frame{1}));  // a device of one channel
  const Frame down = second(2, 6, Headphones);
  ASSERT_EQ(down.size(), 2u);
  EXPECT_NEAR(down[1], 1.125, 1e-6);
  EXPECT_EQ(second(6, 1, Headphones).size(), 1u);
}

TEST_F(Playback, FollowsTheStreamToMoreChannels) {
  output->most = 6;
  auto stream = std::make_shared<Counting>(
      std::vector<Info>{{48000, 2, 5000}, {48000, 6, 300}, {24000, 6, 100}, {48000, 2, 10}});
  const auto all = play(stream);
  ASSERT_EQ(output->devices.size(), 2u);
  EXPECT_EQ(output->devices[0]->played().size(), 10000u);
  EXPECT_TRUE(output->devices[0]->closed());
  ASSERT_EQ(all.size(), (300u + 200 + 10) * 6);
  EXPECT_EQ(all[299 * 6 + 5], 299 + 5 / 8.f);
  EXPECT_EQ(all[500 * 6 + 9 * 6 + 1], 9.125f);
  EXPECT_EQ(all[500 * 6 + 9 * 6 + 2], 0);

  // Nothing stays behind that is still on its way to the old device's rate.
  play(std::make_shared<Counting>(std::vector<Info>{{44100, 2, 4410}, {44100, 6, 4410}}));
  for (size_t device : {2, 3})
    EXPECT_EQ(output->devices[device]->played().size(),
              4800u * output->devices[device]->Channels());
}

TEST_F(Playback, ChangesTheModeSmoothly) {
  auto stream = std::make_shared<Constant>(std::vector<Info>{{48000, 1, 48000}});
  output->most = 2;
  stream->onread = [&, reads = 0]() mutable {
    if (++reads % 10 == 5) player.SetMode(reads % 20 == 5 ? AsIs : Speakers);
  };
  stream->parts[0].Channels = 2;
  stream->parts[0].ChannelMask = 0x30;  // at the back: quieter on the speakers in front
  const auto all = play(stream, Speakers);
  ASSERT_EQ(all.size(), 96000u);
  float least = 1;
  for (size_t i = 2; i < all.size(); i++) {
    ASSERT_NEAR(all[i], all[i - 2], 1.01 / 960);
    least = std::min(least, all[i]);
  }
  EXPECT_LT(least, 0.8);
}

TEST_F(Playback, FollowsItsSettings) {
  // What a frame of 1 in the only channel that plays becomes, and of all.
  struct Case {
    const char* what;
    Settings settings;
    int64_t channels, device;
    std::vector<float> want;
  };
  const spatial::Position left{30}, right{-30};
  const ChannelSetting off{.Mute = true};
  const Case cases[] = {
      {"half the volume", {.Mode = AsIs, .Volume = 0.5}, 2, 2, {0.5, 0.5}},
      {"a negative volume", {.Mode = AsIs, .Volume = -1}, 2, 2, {0, 0}},
      {"a volume that is no number", {.Mode = AsIs, .Volume = NAN}, 2, 2, {0, 0}},
      {"a level", {.Mode = AsIs, .Channels = {{.Level = 0.25}, {.Place = left}}}, 2, 2, {0.25, 1}},
      {"a muted channel", {.Mode = AsIs, .Channels = {{.Mute = true}}}, 6, 2, {0, 1}},
      {"a channel alone", {.Mode = AsIs, .Channels = {{}, {.Solo = true}}}, 3, 3, {0, 1, 0}},
      {"solos", {.Channels = {{}, {.Solo = true}, {.Mute = true, .Solo = true}}}, 3, 3, {0, 1, 0}},
      {"places", {.Channels = {{.Place = right}, {.Level = 0.5, .Place = left}}}, 2, 2, {0.5, 1}},
      {"places for all", {.Places = {right, left}}, 2, 2, {1, 1}},
      {"place, level", {.Places = {right, left}, .Channels = {{.Level = 0.5}}}, 2, 2, {1, 0.5}},
      {"low sounds", {.Channels = {off, off, off, {}, off, off}}, 6, 2, {0.2071f, 0.2071f}},
      {"no low sounds", {.LFE = false, .Channels = {off, off, off, {}, off, off}}, 6, 2, {0, 0}},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.what);
    output->most = c.device;
    auto stream = std::make_shared<Constant>(std::vector<Info>{{48000, c.channels, 3000}});
    ASSERT_EQ(player.Load(stream).text(), "");
    EXPECT_TRUE(player.settings().Channels.empty());
    player.Set(c.settings);
    const auto all = play();
    ASSERT_EQ(all.size(), 3000u * c.device);
    for (size_t i = 0; i < all.size(); i++) ASSERT_NEAR(all[i], c.want[i % c.device], 1e-4) << i;
  }
}

// However the settings change, each sample is near the one before.
TEST_F(Playback, ChangesItsSettingsSmoothly) {
  auto stream = std::make_shared<Constant>(std::vector<Info>{{48000, 2, 96000}});
  output->most = 2;
  const Settings all[] = {
      {.Volume = 0.5},
      {.Volume = 0.5, .Channels = {{.Mute = true}}},
      {.Mode = AsIs, .Channels = {{.Level = 0.3f}}},
      {.Mode = AsIs},
      {.Mode = Headphones, .Dry = true},
      {.Places = {{80}, {-80}}},
      {.Channels = {{.Place = spatial::Position{-30}}}},
  };
  stream->onread = [&, reads = 0]() mutable {
    if (++reads % 3 == 0) player.Set(all[reads / 3 % std::size(all)]);
  };
  const auto heard = play(stream, Speakers);
  ASSERT_EQ(heard.size(), 192000u);
  const auto [least, most] = std::ranges::minmax(heard);
  EXPECT_LT(least, 0.01);
  EXPECT_GT(most, 0.99);
  for (size_t i = 2; i < heard.size(); i++) ASSERT_NEAR(heard[i], heard[i - 2], 0.005) << i;
}

// Each channel of a surround sound is louder and earlier in the ear on its side.
TEST_F(Playback, PlacesSpeakersAroundHeadphones) {
  struct Impulse : Counting {
    Impulse(int64_t channel) : Counting({{48000, 6, 4800}}), channel(channel) {}
    format::ReadResult Read(std::span<float> samples) override {
      const bool first = at == 0;
      auto read = Counting::Read(samples);
      std::ranges::fill(samples, 0.f);
      if (first) samples[channel] = 1;
      return read;
    }
    int64_t channel;
  };
  ASSERT_EQ(spatial::PrepareBinaural(48000).text(), "");
  for (int64_t channel = 0; channel < 6; channel++) {
    SCOPED_TRACE(channel);
    const auto heard = play(std::make_shared<Impulse>(channel), Headphones);
    ASSERT_EQ(heard.size(), (4800u + 256) * 2);  // the sound of the last frames too
    double loud[2] = {};
    size_t when[2] = {};
    for (size_t ear = 0; ear < 2; ear++) {
      for (size_t i = ear; i < heard.size(); i += 2) loud[ear] += heard[i] * heard[i];
      while (std::abs(heard[2 * when[ear] + ear]) < std::sqrt(loud[ear]) / 5) when[ear]++;
    }
    if (channel == 2 || channel == 3) {
      EXPECT_EQ(when[0], when[1]);
      EXPECT_NEAR(loud[0] / loud[1], 1, 0.1);
    } else {
      const size_t near = channel % 4 == 0 ? 0 : 1;
      EXPECT_GT(loud[near], 3 * loud[1 - near]);
      EXPECT_LT(when[near] + 5, when[1 - near]);
    }
  }
}

// Filters hold the last frames back, which must not get lost when the stream has other channels.
TEST_F(Playback, KeepsAllSoundForHeadphonesThroughAChange) {
  ASSERT_EQ(spatial::PrepareBinaural(48000).text(), "");
  player.Set({.Dry = true});
  auto level = [&](std::vector<Info> parts) {
    const auto heard = play(std::make_shared<Constant>(std::move(parts)), Headphones);
    return std::ranges::min(std::span(heard).subspan(6000, 8000));
  };
  const float steady = level({{48000, 2, 9600}});
  EXPECT_GT(steady, 0.1);
  EXPECT_GT(level({{48000, 2, 4800},
                   {.SampleRate = 48000, .Channels = 2, .Frames = 4800, .ChannelMask = 3}}),
            steady * 0.99);
  ASSERT_EQ(spatial::PrepareBinaural(24000).text(), "");
  EXPECT_GT(level({{24000, 2, 2400}, {48000, 2, 4800}}), steady * 0.95);
}

// A rate may last shorter than its filters take to make.
TEST_F(Playback, MakesFiltersForFewRatesAtATime) {
  std::vector<Info> parts;
  for (int i = 0; i < 200; i++) parts.push_back({30000 + 1000 * (i % 8), 2, 64});
  auto stream = std::make_shared<Counting>(std::move(parts));
  int64_t most = 0;
  stream->onread = [&] {
    const std::filesystem::directory_iterator tasks("/proc/self/task");
    most = std::max(most, std::distance(begin(tasks), end(tasks)));
  };
  play(stream, Headphones);
  EXPECT_LT(most, 20);
}

// A pure tone has no high frequencies, and a click would.
TEST_F(Playback, ChangesToHeadphonesWithoutAClick) {
  struct Tone : Counting {
    using Counting::Counting;
    format::ReadResult Read(std::span<float> samples) override {
      const int64_t from = at;
      auto read = Counting::Read(samples);
      for (int64_t i = 0; i < std::ssize(samples); i++)
        samples[i] = float(std::sin(double(from + i / 6) * 0.02)) / 2;
      return read;
    }
  };
  auto stream = std::make_shared<Tone>(std::vector<Info>{{44100, 6, 150'000}});
  output->rate = 44100;  // whose filters are made while it plays
  stream->onread = [&, reads = 0]() mutable {
    constexpr Mode modes[] = {Headphones, Speakers, Headphones, AsIs};
    if (++reads % 7 == 0) player.SetMode(modes[reads / 7 % 4]);
    if (reads == 50) spatial::PrepareBinaural(44100);
  };
  const auto heard = play(stream, Speakers);
  ASSERT_GE(heard.size(), 300'000u);
  for (size_t i = 4; i < 300'000; i++)
    ASSERT_NEAR(heard[i] - 2 * heard[i - 2] + heard[i - 4], 0, 0.001) << i;
}

TEST_F(Playback, PausesAndStops) {
  player.Pause();
  player.Stop();
  EXPECT_EQ(player.Play().text(), "no audio is loaded");

  ASSERT_EQ(player.Load(sound(1 << 20)).text(), "");
  FakeDevice& device = *output->devices.back();
  player.Pause();
  EXPECT_EQ(player.state(), Stopped);
  device.frozen = true;
  player.Play();
  player.Play();
  while (player.Buffered() < 100ms) std::this_thread::yield();
  player.Pause();
  EXPECT_EQ(player.state(), Paused);
  EXPECT_FALSE(player.Wait(20ms));
  player.Stop();
  EXPECT_EQ(player.state(), Stopped);
  EXPECT_EQ(player.Buffered(), 0ms);

  device.frozen = false;
  player.Play();
  while (device.played().empty()) std::this_thread::yield();
  EXPECT_EQ(device.played()[0], 0);  // from the beginning
}

TEST_F(Playback, StopsSilentlyFromAPause) {
  for (int i = 0; i < 20; i++) {
    ASSERT_EQ(player.Load(sound(48000)).text(), "");
    FakeDevice& device = *output->devices.back();
    device.frozen = true;  // else it may be done before there is so much
    player.Play();
    while (player.Buffered() < 50ms) std::this_thread::yield();
    player.Pause();
    device.frozen = false;
    const size_t heard = device.played().size();
    player.Stop();
    EXPECT_EQ(device.played().size(), heard) << i;
  }
}

// A pause while the device plays the last of the sound keeps it for later.
TEST_F(Playback, PausesInTheLastMoment) {
  ASSERT_EQ(player.Load(sound(960)).text(), "");
  FakeDevice& device = *output->devices.back();
  for (int i = 0; i < 20; i++) {
    device.frozen = true;
    player.Play();
    while (player.Buffered() < 20ms) std::this_thread::yield();
    std::this_thread::sleep_for(i * 50us);
    player.Pause();
    device.frozen = false;
    EXPECT_FALSE(player.Wait(2ms));
    player.Play();
    ASSERT_TRUE(player.Wait(20s));
    ASSERT_EQ(device.played().size(), (i + 1) * 960u * 2);
  }
}

TEST_F(Playback, ReportsWhatStopsIt) {
  struct {
    std::function<void()> onread;
    std::string_view text;
  } cases[] = {
      {[] { throw std::runtime_error("bad table"); },
       "the decoder failed on this file (a bug; please report it): bad table"},
      {[&] { output->devices.back()->broken = true; }, "broken"},
  };
  for (auto& c : cases) {
    SCOPED_TRACE(c.text);
    auto stream = sound(9600);
    stream->onread = [&, s = stream.get()] {
      if (s->at == 4800) c.onread();
    };
    play(stream);
    EXPECT_EQ(player.state(), Stopped);
    EXPECT_EQ(player.err().text(), c.text);
    EXPECT_GE(stream->at, 4800);  // not at the beginning

    // Once the cause is gone, it goes on.
    stream->onread = [] {};
    output->devices.back()->broken = false;
    play();
    EXPECT_EQ(player.err().text(), "");
  }
}

TEST_F(Playback, RefusesWhatNobodyCanPlay) {
  const Info bad[] = {
      {0, 2, 9}, {48000, 0, 9}, {4'000'000'000, 2, 9}, {48000, 257, 9}, {-1, -1, 9}};
  for (const Info& info : bad) {
    SCOPED_TRACE(fmt::format("{} channels at {} Hz", info.Channels, info.SampleRate));
    auto alone = std::make_shared<Counting>(std::vector<Info>{info});
    EXPECT_EQ(player.Load(alone).text(), "the audio has no sample rate or channels");
    play(std::make_shared<Counting>(std::vector<Info>{{48000, 2, 100}, info}));
    EXPECT_EQ(player.err().text(), "the audio changes to no sample rate or channels");
  }
  output->broken = true;
  EXPECT_EQ(player.Load(sound(1)).text(), "no device");
  EXPECT_EQ(player.Play().text(), "");  // the stream before is still there
}

// Such a format comes from a few bytes of a broken file.
TEST_F(Playback, NeedsLittleMemoryForAbsurdFormats) {
  auto peak = [] {
    rusage usage;
    getrusage(RUSAGE_SELF, &usage);
    return usage.ru_maxrss / 1024;
  };
  const long before = peak();
  play(std::make_shared<Constant>(std::vector<Info>{{20'000'000, 256, 18000}}), Speakers);
  EXPECT_EQ(player.err().text(), "");
  EXPECT_LT(peak() - before, 500);
}

TEST_F(Playback, IsControlledByManyTasks) {
  ASSERT_EQ(player.Load(sound(100000)).text(), "");
  {
    std::vector<std::jthread> tasks;
    for (int task = 0; task < 3; task++)
      tasks.emplace_back([&, task] {
        for (int i = 0; i < 60; i++) {
          if (task == 0) player.Play();
          if (task == 1) i % 2 ? player.Pause() : player.Stop();
          if (task == 2 && i % 4 == 0) player.Load(sound(100000));
          std::this_thread::sleep_for(std::chrono::microseconds(i * 7 % 11 * 50));
        }
      });
  }
  player.Stop();
  const auto all = play();
  ASSERT_EQ(all.size(), 200000u);
  EXPECT_EQ(all[0], 0);
}

}  // namespace
}  // namespace zoruduzo::player
