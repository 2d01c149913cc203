#include "audio/voice.h"

#include <gtest/gtest.h>

#include <thread>

#include "base/sync.h"

namespace audio {
namespace {

using namespace std::chrono_literals;

struct Service final : runtime::VoiceHost {
  size_t Capture(std::span<float>, std::chrono::nanoseconds) override {
    capturing.set();
    go.wait();
    calls += "capture ";
    return 1;
  }
  Err Close() override {
    calls += "close ";
    return Err("closed badly");
  }
  Err Open(const runtime::VoiceHostConfig& config) override {
    if (!config.Rate) return Err("no rate");
    calls += "open ";
    return {};
  }
  size_t Play(std::span<const float> samples) override { return samples.size(); }
  Err SetEffects(runtime::VoiceEffects) override { return {}; }
  Err SetRoute(runtime::VoiceRoute) override { return {}; }
  Result<runtime::VoiceStatus> Status() override { return Err("none"); }

  base::Event capturing, go;
  std::string calls;
};

struct VoiceTest : testing::Test {
  VoiceTest() { runtime::SetVoiceHost(service); }
  ~VoiceTest() override { runtime::RemoveVoiceHost(runtime::CurrentVoiceHost()); }
  std::shared_ptr<Service> service = std::make_shared<Service>();
  float samples[3] = {};
};

TEST_F(VoiceTest, IsOneAtATime) {
  auto voice = OpenVoice({.Rate = 48000});
  ASSERT_EQ(voice.err().text(), "");
  EXPECT_EQ((*voice)->Play(samples), 3u);
  EXPECT_EQ(OpenVoice({.Rate = 48000}).err().text(), "audio: there is a voice connection already");
  EXPECT_EQ((*voice)->Close().text(), "closed badly");
  EXPECT_EQ((*voice)->Close().text(), "");
  EXPECT_EQ((*voice)->Play(samples), 0u);
  EXPECT_EQ(service->calls, "open close ");

  EXPECT_EQ(OpenVoice({}).err().text(), "no rate");
  EXPECT_TRUE(OpenVoice({.Rate = 48000}));
}

// The host's functions are gone when it has taken them back, so nobody may be in them.
TEST_F(VoiceTest, EndsWhenTheHostTakesItsServiceBack) {
  auto voice = OpenVoice({.Rate = 48000});
  ASSERT_TRUE(voice);
  runtime::RemoveVoiceHost(std::make_shared<Service>());  // another one
  EXPECT_EQ((*voice)->Play(samples), 3u);
  {
    std::jthread listener([&] { EXPECT_EQ((*voice)->Capture(samples, 1s), 1u); });
    service->capturing.wait();
    std::jthread host([&] { runtime::RemoveVoiceHost(service); });
    while ((*voice)->Play(samples)) std::this_thread::yield();
    service->go.set();
  }
  EXPECT_EQ(service->calls, "open capture close ");
  EXPECT_TRUE(is(OpenVoice({.Rate = 48000}).err(), runtime::ErrUnsupported));
}

}  // namespace
}  // namespace audio
