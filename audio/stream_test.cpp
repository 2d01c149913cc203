#include "audio/stream.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "zoruduzo/player/fake_test.h"

namespace audio {
namespace {

using namespace std::chrono_literals;
using zoruduzo::player::FakeOutput;

Err sleeping(nanoseconds time) {
  std::this_thread::sleep_for(time);
  return {};
}

struct Pushed : testing::Test {
  void SetUp() override {
    auto made = NewStream(output, {.Rate = 48000, .Channels = 2});
    ASSERT_EQ(made.err().text(), "");
    stream = *made;
  }
  std::vector<float> played() { return output->devices.back()->played(); }
  Err write(const std::vector<float>& frames, int64_t rate = 48000) {
    return stream->Write(frames, rate, 1ms, sleeping);
  }

  std::shared_ptr<FakeOutput> output = std::make_shared<FakeOutput>();
  std::shared_ptr<Stream> stream;
};

std::vector<float> counting(int64_t frames) {
  std::vector<float> samples;
  for (int64_t i = 0; i < frames * 2; i++) samples.push_back(float(i));
  return samples;
}

TEST_F(Pushed, PlaysAllOfIt) {
  const auto sound = counting(30000);
  EXPECT_EQ(write(sound).text(), "");
  EXPECT_EQ(stream->Drain(20s, 0s).text(), "");
  EXPECT_EQ(played(), sound);
  EXPECT_EQ(stream->Drain(20s, 20s).text(), "");
  for (const Err& err :
       {stream->err(), stream->Put({}, 48000), stream->Resume(), stream->Reopen(), write(sound)})
    EXPECT_TRUE(is(err, ErrStreamClosed));
}

TEST_F(Pushed, GoesOnWhereTheRateChanges) {
  int64_t at = 0;
  double time = 0;
  for (int64_t rate : {48000, 44100, 24000, 48000}) {
    std::vector<float> frames;
    for (int64_t i = 0; i < rate / 10; i++, time += 1.0 / double(rate))
      frames.insert(frames.end(), 2, float(sin(2 * std::numbers::pi * 500 * time)));
    ASSERT_EQ(stream->Put(frames, rate).text(), "");
  }
  stream->Drain(20s, 0s);
  const auto all = played();
  ASSERT_EQ(all.size(), 4 * 4800u * 2);
  for (float sample : all) {
    ASSERT_NEAR(sample, sin(2 * std::numbers::pi * 500 * double(at / 2) / 48000), 1e-4) << at;
    at++;
  }
}

TEST_F(Pushed, HoldsTheWriterBackWhileSuspended) {
  stream->Suspend();
  std::atomic<int> waits = 0;
  std::jthread resumes([&] {
    while (waits < 10) std::this_thread::yield();
    EXPECT_GE(stream->Buffered(), 99ms);
    EXPECT_LE(stream->Buffered(), 121ms);  // one piece may be on its way to the device
    EXPECT_EQ(stream->err().text(), "");
    EXPECT_EQ(stream->Resume().text(), "");
  });
  const auto sound = counting(20000);
  EXPECT_EQ(stream
                ->Write(sound, 48000, 1ms,
                        [&](nanoseconds time) {
                          waits++;
                          return sleeping(time);
                        })
                .text(),
            "");
  EXPECT_GE(waits, 10);
  stream->Drain(20s, 0s);
  EXPECT_EQ(played(), sound);

  SetUp();
  stream->Suspend();
  EXPECT_EQ(stream->Write(sound, 48000, 1ms, [](auto) { return Err("a note"); }).text(), "a note");
}

TEST_F(Pushed, MovesToAnotherDevice) {
  stream->Suspend();
  const auto sound = counting(24000);  // more than a device takes
  ASSERT_EQ(stream->Put(sound, 48000).text(), "");
  EXPECT_EQ(stream->Reopen().text(), "");
  ASSERT_EQ(output->devices.size(), 2u);
  EXPECT_TRUE(output->devices[0]->closed());
  stream->Drain(20s, 0s);
  const auto rest = played();
  ASSERT_GT(rest.size(), sound.size() / 2);
  EXPECT_TRUE(std::equal(rest.rbegin(), rest.rend(), sound.rbegin()));
}

TEST_F(Pushed, ReportsALostDevice) {
  output->devices.back()->broken = true;
  Err err;
  while (!err) err = write(counting(1000));
  EXPECT_EQ(err.text(), "broken");

  output->broken = true;
  EXPECT_EQ(stream->Reopen().text(), "no device");
  EXPECT_EQ(write({1, 2}).text(), "audio: output is unavailable");
  output->broken = false;
  EXPECT_EQ(stream->Reopen().text(), "");
  EXPECT_EQ(write({1, 2}).text(), "");
}

// The program ends while a guest's last sound is still being played.
TEST_F(Pushed, ClosingEndsADrain) {
  stream->Suspend();
  stream->Put(counting(1000), 48000);
  std::jthread drains([&] { stream->Drain(60s, 0s); });
  while (!stream->err()) std::this_thread::yield();
  EXPECT_EQ(stream->Close().text(), "");
  EXPECT_TRUE(output->devices.back()->closed());
}

TEST_F(Pushed, RefusesWhatIsNoSound) {
  EXPECT_EQ(stream->Put(std::vector<float>(3), 48000).text(), "audio: invalid frames or rate");
  EXPECT_EQ(write(std::vector<float>(3)).text(), "audio: partial frame");
  for (int64_t rate : {0, -1, 999, 768001}) {
    EXPECT_EQ(stream->Put({}, rate).text(), "audio: invalid frames or rate") << rate;
    EXPECT_EQ(write({1, 2}, rate).text(), "audio: invalid frames or rate") << rate;
  }
  EXPECT_EQ(NewStream(nullptr, {48000, 2}).err().text(), "audio: nil output");
  const StreamConfig bad[] = {{999, 2}, {768001, 2}, {48000, 0}, {48000, 9}, {48000, 2, -1ns}};
  for (auto& cfg : bad)
    EXPECT_EQ(NewStream(output, cfg).err().text(), "audio: invalid stream format")
        << cfg.Channels << " channels at " << cfg.Rate << " Hz";
}

}  // namespace
}  // namespace audio
