// With SDL's own device, which plays into the void at the usual pace.

#include "zoruduzo/player/sdl3/sdl3.h"

#include <SDL3/SDL.h>
#include <fcntl.h>
#include <fmt/format.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <thread>

#include "zoruduzo/player/player.h"

namespace zoruduzo::player::sdl3 {
namespace {

using namespace std::chrono_literals;

class Sdl : public testing::Test {
 protected:
  Sdl() {
    SDL_SetHintWithPriority(SDL_HINT_AUDIO_DRIVER, "dummy", SDL_HINT_OVERRIDE);
    EXPECT_TRUE(SDL_InitSubSystem(SDL_INIT_AUDIO)) << SDL_GetError();
  }
  ~Sdl() override { SDL_QuitSubSystem(SDL_INIT_AUDIO); }

  static std::shared_ptr<Device> open(int64_t rate = 44100) {
    auto device = Output().Open(rate, 2);
    EXPECT_EQ(device.err().text(), "");
    return *device;
  }
};

constexpr std::string_view kClosed = "SDL3 audio: device is closed";

TEST_F(Sdl, QueuesATenthOfASecond) {
  auto device = open();
  ASSERT_EQ(device->Channels(), 2);
  const int64_t limit = device->Rate() / 10;
  EXPECT_EQ(device->Write(std::vector<float>(3)).err.text(),
            "SDL3 audio: write is not a whole number of frames");
  EXPECT_EQ(device->Write({}).frames, 0);

  device->Pause();
  const std::vector<float> samples(limit * 2 * 2);
  std::jthread other([&] {
    while (device->Buffered() < limit) std::this_thread::sleep_for(1ms);
    std::this_thread::sleep_for(5ms);
    EXPECT_EQ(device->Buffered(), limit);
    EXPECT_EQ(device->Drain().text(), "SDL3 audio: cannot drain a paused device");
    device->Resume();
  });
  const auto written = device->Write(samples);
  EXPECT_EQ(written.frames, limit * 2);
  EXPECT_EQ(written.err.text(), "");
  EXPECT_EQ(device->Drain().text(), "");
  EXPECT_EQ(device->Buffered(), 0);
}

// SDL's other device writes what it plays to a file. Here that is a pipe with room for half a
// period, so the device goes on only as fast as it is read.
TEST_F(Sdl, PlaysSoundThatArrivesInPiecesWithoutAGap) {
  SDL_QuitSubSystem(SDL_INIT_AUDIO);
  int ends[2];
  ASSERT_EQ(pipe(ends), 0);
  ASSERT_EQ(fcntl(ends[0], F_SETPIPE_SZ, 4096), 4096);
  SDL_SetHint(SDL_HINT_AUDIO_DISK_OUTPUT_FILE, fmt::format("/proc/self/fd/{}", ends[1]).c_str());
  SDL_SetHintWithPriority(SDL_HINT_AUDIO_DRIVER, "disk", SDL_HINT_OVERRIDE);
  ASSERT_TRUE(SDL_InitSubSystem(SDL_INIT_AUDIO)) << SDL_GetError();

  std::vector<float> heard;
  auto listen = [&](size_t samples) {
    std::vector<float> next(samples);
    for (size_t got = 0; got < samples * sizeof(float);) {
      const ssize_t n =
          read(ends[0], reinterpret_cast<char*>(next.data()) + got, samples * sizeof(float) - got);
      ASSERT_GT(n, 0);
      got += size_t(n);
    }
    heard.insert(heard.end(), next.begin(), next.end());
  };
  constexpr size_t kPeriod = 1024 * 2;
  // Opening may have to wait for the device, which waits for us.
  std::jthread listener([&](const std::stop_token& stop) {
    while (!stop.stop_requested()) listen(1);
  });
  auto device = open();
  listener.request_stop();
  listener.join();
  listen(kPeriod - heard.size() % kPeriod + 1);  // now the device is busy with a new period
  device->Write(std::vector<float>(440, 0.5f));
  listen(kPeriod);  // and now with the next one, into which the first piece may have gone
  device->Write(std::vector<float>(4000, 0.5f));
  listen(4 * kPeriod);

  const auto begin = std::ranges::find(heard, 0.5f);
  EXPECT_EQ(std::find(begin, heard.end(), 0.0f) - begin, 4440);
  fcntl(ends[0], F_SETPIPE_SZ, 1 << 20);  // the device must get through to its end
  device->Close();
  SDL_QuitSubSystem(SDL_INIT_AUDIO);
  close(ends[0]);
  close(ends[1]);
  SDL_InitSubSystem(SDL_INIT_AUDIO);
}

TEST_F(Sdl, PlaysIntoTheVoidWhenTheDeviceIsGone) {
  SDL_QuitSubSystem(SDL_INIT_AUDIO);
  int ends[2];
  ASSERT_EQ(pipe(ends), 0);
  std::signal(SIGPIPE, SIG_IGN);
  SDL_SetHint(SDL_HINT_AUDIO_DISK_OUTPUT_FILE, fmt::format("/proc/self/fd/{}", ends[1]).c_str());
  SDL_SetHintWithPriority(SDL_HINT_AUDIO_DRIVER, "disk", SDL_HINT_OVERRIDE);
  ASSERT_TRUE(SDL_InitSubSystem(SDL_INIT_AUDIO)) << SDL_GetError();

  auto device = open();
  close(ends[0]);  // now the device cannot go on
  SDL_Event event{};
  while (event.type != SDL_EVENT_AUDIO_DEVICE_REMOVED)
    ASSERT_TRUE(SDL_WaitEventTimeout(&event, 10000));
  device->Close();
  device = open();
  const auto begin = std::chrono::steady_clock::now();
  EXPECT_EQ(device->Write(std::vector<float>(device->Rate())).frames, device->Rate() / 2);
  EXPECT_EQ(device->Buffered(), 0);
  EXPECT_EQ(device->Drain().text(), "");
  EXPECT_GE(std::chrono::steady_clock::now() - begin, 450ms);
  close(ends[1]);
}

TEST_F(Sdl, ClosingEndsEveryWait) {
  auto device = open();
  device->Pause();
  std::jthread other([&] {
    while (!device->Buffered()) std::this_thread::sleep_for(1ms);
    std::this_thread::sleep_for(5ms);
    EXPECT_EQ(device->Close().text(), "");
  });
  const auto written = device->Write(std::vector<float>(device->Rate()));
  EXPECT_EQ(written.frames, device->Rate() / 10);
  EXPECT_EQ(written.err.text(), kClosed);
  for (const Err& err : {device->Drain(), device->Pause(), device->Resume(), device->Flush()})
    EXPECT_EQ(err.text(), kClosed);
  EXPECT_EQ(device->Buffered(), 0);
  EXPECT_EQ(device->Close().text(), "");
}

// A sound server that hangs takes nothing. Here that is a pipe that nobody reads.
TEST_F(Sdl, NobodyWaitsForADeviceThatHangs) {
  SDL_QuitSubSystem(SDL_INIT_AUDIO);
  int ends[2];
  ASSERT_EQ(pipe2(ends, O_NONBLOCK), 0);
  fcntl(ends[0], F_SETPIPE_SZ, 1 << 20);  // time to open the first device
  std::signal(SIGPIPE, SIG_IGN);
  SDL_SetHint(SDL_HINT_AUDIO_DISK_OUTPUT_FILE, fmt::format("/proc/self/fd/{}", ends[1]).c_str());
  SDL_SetHintWithPriority(SDL_HINT_AUDIO_DRIVER, "disk", SDL_HINT_OVERRIDE);
  ASSERT_TRUE(SDL_InitSubSystem(SDL_INIT_AUDIO)) << SDL_GetError();

  auto device = open();
  const std::vector<char> full(1 << 20);
  while (write(ends[1], full.data(), full.size()) > 0)
    ;
  {
    std::jthread other([] {
      std::vector<std::shared_ptr<Device>> devices;
      auto opened = Output().Open(44100, 2);
      for (; opened; opened = Output().Open(44100, 2)) {  // until the device hangs
        devices.push_back(*opened);
        std::this_thread::sleep_for(30ms);
      }
      EXPECT_EQ(opened.err().text(), "SDL3 audio: the sound server hangs or is suspended");
    });
    EXPECT_EQ(device->Write(std::vector<float>(device->Rate())).frames, device->Rate() / 2);
  }
  EXPECT_TRUE(PlaybackDevices().empty());
  EXPECT_EQ(device->Close().text(), "");
  close(ends[0]);
  open();
  close(ends[1]);
}

TEST_F(Sdl, SaysWhatItCannotOpen) {
  EXPECT_EQ(Output().Open(0, 2).err().text(),
            "SDL3 audio: invalid requested format 0 Hz, 2 channels");
  EXPECT_EQ(Record(0, 44100, 9).err().text(),
            "SDL3 audio: invalid recording format 44100 Hz, 9 channels");
  EXPECT_TRUE(
      Output(12345).Open(44100, 2).err().text().starts_with("SDL3 audio: open playback device: "));
  ASSERT_EQ(PlaybackDevices().size(), 1u);
  EXPECT_NE(PlaybackDevices()[0].Name, "");
  EXPECT_TRUE(Output(PlaybackDevices()[0].ID).Open(44100, 2));
}

TEST_F(Sdl, RecordsWholeFrames) {
  auto recorder = Record(0, 44100, 2);
  ASSERT_EQ(recorder.err().text(), "");
  auto wait = [](std::chrono::milliseconds time) {
    std::this_thread::sleep_for(time);
    return Err();
  };
  std::vector<uint8_t> buf(4003);
  EXPECT_EQ((*recorder)->Read(std::span(buf).first(3), wait).err.text(),
            "SDL3 audio: read of 3 bytes, less than a frame");
  const auto read = (*recorder)->Read(buf, wait);
  EXPECT_EQ(read.err.text(), "");
  EXPECT_GT(read.bytes, 0);
  EXPECT_EQ(read.bytes % 4, 0);

  Err err;
  while (!err) err = (*recorder)->Read(buf, [](auto) { return Err("a note"); }).err;
  EXPECT_EQ(err.text(), "a note");
  (*recorder)->Close();
  EXPECT_TRUE(is((*recorder)->Read(buf, wait).err, ErrRecorderClosed));
}

TEST_F(Sdl, KeepsTenSecondsOfWhatNobodyReads) {
  SDL_SetHint(SDL_HINT_AUDIO_DUMMY_TIMESCALE, "0");  // records as fast as it can
  auto recorder = Record(0, 44100, 2);
  SDL_ResetHint(SDL_HINT_AUDIO_DUMMY_TIMESCALE);
  ASSERT_EQ(recorder.err().text(), "");
  std::this_thread::sleep_for(200ms);
  constexpr size_t kTenseconds = 10 * 44100 * 4;
  std::vector<uint8_t> buf(2 * kTenseconds);
  const auto read = (*recorder)->Read(buf, [](auto) { return Err("nothing yet"); });
  EXPECT_LE(read.bytes, kTenseconds);
}

TEST_F(Sdl, ListsNothingWithoutSound) {
  SDL_QuitSubSystem(SDL_INIT_AUDIO);
  EXPECT_TRUE(PlaybackDevices().empty());
  SDL_InitSubSystem(SDL_INIT_AUDIO);
}

}  // namespace
}  // namespace zoruduzo::player::sdl3
