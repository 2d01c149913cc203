#include "native/calls/voice_service.h"

#include <gtest/gtest.h>

#include <chrono>
#include <numeric>
#include <thread>

#include "native/calls/loopback_voice.h"

namespace game_runtime {
namespace {

using namespace std::chrono_literals;

// A device whose thread is the test.
struct Device : VoiceBackend {
  void Describe(GameVoiceStatusV1& status) override { status.state = 0xF; }
  Outcome Open(const GameVoiceConfigV1&, VoiceIO& service) override {
    io = works ? &service : nullptr;
    return works ? Outcome() : Outcome{GAME_STATUS_UNSUPPORTED};
  }
  void Close() override { io = nullptr; }
  Outcome SetRoute(uint32_t) override { return {}; }
  Outcome SetEffects(uint32_t) override { return {}; }

  VoiceIO* io = nullptr;
  bool works = true;
};

// The core's side of a service.
struct Core {
  explicit Core(std::unique_ptr<VoiceBackend> backend) : service(std::move(backend)) {}

  GameStatus open(GameVoiceConfigV1 config = {
                      .sample_rate = 48000, .playback_ms = 20, .capture_ms = 100}) {
    config.struct_size = sizeof config;
    return table.open(table.context, &config);
  }
  void close() { table.close(table.context); }
  uint32_t play(const std::vector<float>& samples) {
    return table.play(table.context, samples.data(), uint32_t(samples.size()));
  }
  std::vector<float> hear(uint32_t max, uint32_t wait_ms = 0) {
    std::vector<float> samples(max);
    samples.resize(table.capture(table.context, samples.data(), max, wait_ms));
    return samples;
  }
  GameVoiceStatusV1 status() {
    GameVoiceStatusV1 status{.struct_size = sizeof status};
    EXPECT_EQ(table.status(table.context, &status), GAME_STATUS_OK);
    return status;
  }
  std::string error() {
    std::string text(table.last_error(table.context, nullptr, 0), '\0');
    table.last_error(table.context, text.data(), uint32_t(text.size()));
    text.pop_back();
    return text;
  }

  VoiceService service;
  const GameVoiceHostV1& table = *service.Table();
};

std::vector<float> ramp(size_t count, float first = 0) {
  std::vector<float> samples(count);
  std::iota(samples.begin(), samples.end(), first);
  return samples;
}

class VoiceServiceTest : public testing::Test {
 protected:
  Device* device = new Device;
  Core core{std::unique_ptr<VoiceBackend>(device)};
};

TEST_F(VoiceServiceTest, ChecksTheConfiguration) {
  const GameVoiceConfigV1 good{.sample_rate = 8000, .playback_ms = 1000, .capture_ms = 2000};
  auto refused = [&](auto member, uint32_t value) {
    GameVoiceConfigV1 bad = good;
    bad.*member = value;
    return core.open(bad) == GAME_STATUS_INVALID_ARGUMENT &&
           core.error() == "invalid voice configuration";
  };
  using Config = GameVoiceConfigV1;
  for (auto [member, value] : {std::pair(&Config::sample_rate, 7999u),
                               {&Config::sample_rate, 48001u},
                               {&Config::effects, 8u},
                               {&Config::route, 5u},
                               {&Config::playback_ms, 9u},
                               {&Config::playback_ms, 1001u},
                               {&Config::capture_ms, 9u},
                               {&Config::capture_ms, 2001u},
                               {&Config::flags, 2u},
                               {&Config::reserved, 1u}})
    EXPECT_TRUE(refused(member, value)) << value;
  EXPECT_EQ(core.open(good), GAME_STATUS_OK);
  EXPECT_EQ(core.open(good), GAME_STATUS_UNSUPPORTED);
  EXPECT_EQ(core.error(), "a voice is already open");
  core.close();
  device->works = false;
  EXPECT_EQ(core.open(good), GAME_STATUS_INTERNAL_ERROR);
  EXPECT_EQ(core.error(), "the voice device did not open");
  EXPECT_EQ(core.status().state, GAME_VOICE_STATE_NO_MICROPHONE) << "all that a closed one has";
  EXPECT_EQ(core.table.set_effects(core.table.context, 8), GAME_STATUS_INVALID_ARGUMENT);
  EXPECT_EQ(core.table.set_effects(core.table.context, 3), GAME_STATUS_UNSUPPORTED);
  EXPECT_EQ(core.error(), "no voice is open");
}

TEST_F(VoiceServiceTest, WhatDoesNotFitIsLost) {
  core.open();
  EXPECT_EQ(core.play(ramp(2000)), 960);
  EXPECT_EQ(core.status().queued, 960);
  std::vector<float> played(1000, -1);
  device->io->Render(played.data(), 1000);
  EXPECT_EQ(played[959], 959);
  EXPECT_EQ(played[960] + played[999], 0);

  device->io->Captured(ramp(20000).data(), 20000);
  EXPECT_EQ(core.hear(10000), ramp(4800, 14400 - 4800)) << "nothing older than 100 ms";
  GameVoiceStatusV1 status = core.status();
  EXPECT_EQ(status.played, 1000);
  EXPECT_EQ(status.silent, 40);
  EXPECT_EQ(status.captured, 20000);
  EXPECT_EQ(status.dropped, 15200);

  core.close();
  EXPECT_EQ(core.play(ramp(1)) + core.hear(1, 10000).size(), 0);
  core.open();
  status = core.status();
  EXPECT_EQ(status.played + status.captured + status.dropped + status.queued, 0);
}

TEST(VoiceRing, KeepsTheOrderBetweenTwoThreads) {
  VoiceRing ring;
  ring.Reset(97);
  constexpr size_t kAll = 200000;
  std::thread producer([&] {
    const std::vector<float> samples = ramp(kAll);
    for (size_t at = 0; at < kAll;) at += ring.Push(&samples[at], std::min<size_t>(61, kAll - at));
  });
  std::vector<float> heard(kAll);
  for (size_t at = 0; at < kAll;) at += ring.Pop(&heard[at], std::min<size_t>(73, kAll - at));
  producer.join();
  EXPECT_EQ(heard, ramp(kAll));
  EXPECT_EQ(ring.Size(), 0);
}

TEST(LoopbackVoice, GivesBackHalfUnlessEchoesAreCancelled) {
  CallAudioGate gate;
  Core core(std::make_unique<LoopbackVoiceBackend>(gate));
  gate.SetSystemCalls(true);  // nobody has answered: the voice stands still
  ASSERT_EQ(core.open({.sample_rate = 8000, .playback_ms = 1000, .capture_ms = 2000}),
            GAME_STATUS_OK);
  EXPECT_EQ(core.play(std::vector<float>(400, 0.5f)), 400);
  EXPECT_EQ(core.status().state, GAME_VOICE_STATE_OPEN);
  EXPECT_TRUE(core.hear(80, 30).empty());
  EXPECT_EQ(core.status().played, 0);

  gate.SetActive(true);
  EXPECT_EQ(core.status().state, GAME_VOICE_STATE_OPEN | GAME_VOICE_STATE_RUNNING);
  EXPECT_EQ(core.hear(80, 10000), std::vector<float>(80, 0.25f));
  EXPECT_EQ(core.table.set_effects(core.table.context, 1), GAME_STATUS_OK);
  core.close();
  ASSERT_EQ(core.open({.sample_rate = 8000, .effects = 1, .playback_ms = 1000, .capture_ms = 2000}),
            GAME_STATUS_OK);
  core.play(std::vector<float>(400, 0.5f));
  EXPECT_EQ(core.hear(80, 10000), std::vector<float>(80, 0.f));

  EXPECT_EQ(core.table.set_route(core.table.context, 2), GAME_STATUS_OK);
  EXPECT_EQ(core.table.set_route(core.table.context, 1), GAME_STATUS_UNSUPPORTED);
  EXPECT_EQ(core.error(), "the loopback has no such route");
  EXPECT_EQ(core.status().route, 2);
  EXPECT_EQ(core.status().routes, 5);
}

// The rings change their size while other tasks play and listen.
TEST(LoopbackVoice, OpensAndClosesUnderWay) {
  CallAudioGate gate;
  Core core(std::make_unique<LoopbackVoiceBackend>(gate));
  std::atomic<bool> stop = false;
  std::thread player([&] {
    while (!stop) core.play(ramp(100));
  });
  std::thread listener([&] {
    while (!stop) core.hear(1000, 1);
  });
  for (uint32_t i = 0; i < 100; ++i) {
    EXPECT_EQ(core.open({.sample_rate = 8000 + 400 * i, .playback_ms = 10, .capture_ms = 10}),
              GAME_STATUS_OK);
    std::this_thread::sleep_for(200us);
    core.close();
  }
  stop = true;
  player.join();
  listener.join();
}

TEST(MakeVoiceService, OnlyAutomationHasALoopback) {
  EXPECT_TRUE(MakeVoiceService("loopback", "dummy", true));
  EXPECT_FALSE(MakeVoiceService("loopback", "", false));
  EXPECT_FALSE(MakeVoiceService("", "", true));
}

}  // namespace
}  // namespace game_runtime
