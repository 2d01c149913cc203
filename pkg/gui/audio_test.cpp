// Guests' sound, through the kernel's device: on a device that only remembers it, and on
// SDL's silent one.

#include <SDL3/SDL.h>
#include <sys/mman.h>
#include <unistd.h>

#include <csignal>

#include "pkg/gui/gui.h"
#include "pkg/kern/files_test.h"
#include "zoruduzo/player/fake_test.h"
#include "zoruduzo/player/sdl3/sdl3.h"

namespace kern {
namespace {

using namespace std::chrono_literals;
using zoruduzo::player::FakeOutput;

// Frames of a left and a right sample.
std::string pcm(const std::vector<int16_t>& samples) {
  return {reinterpret_cast<const char*>(samples.data()), samples.size() * 2};
}

class Sound : public KernTest {
 protected:
  Sound() {
    SDL_SetHintWithPriority(SDL_HINT_AUDIO_DRIVER, "dummy", SDL_HINT_OVERRIDE);
    EXPECT_TRUE(SDL_InitSubSystem(SDL_INIT_AUDIO)) << SDL_GetError();
    output->rate = 44100;
    gui::Installaudioout(output);
    put("#A/volume", "audio 100 speed 44100");
  }
  ~Sound() override {
    gui::Setrecording(false, nullptr);
    gui::Installaudioout(nullptr);
    SDL_QuitSubSystem(SDL_INIT_AUDIO);
  }
  std::vector<float> played() { return output->devices.back()->played(); }

  std::shared_ptr<FakeOutput> output = std::make_shared<FakeOutput>();
};

TEST_F(Sound, IsPlayedInWholeFrames) {
  const std::string sound = pcm({-32768, 16384, 8192, -8192});
  int64_t fd = ok(Sysopen("#A/audio", OWRITE));
  EXPECT_EQ(ok(Syswrite(fd, bytes(sound.substr(0, 6)))), 6);
  EXPECT_EQ(ok(Syswrite(fd, bytes(sound.substr(6)))), 2);
  ok(Sysclose(fd));
  EXPECT_EQ(played(), (std::vector<float>{-1, 0.5, 0.25, -0.25}));
}

TEST_F(Sound, HasAVolumeOnEachSide) {
  EXPECT_EQ(get("#A/volume"), "audio out 100\nspeed 44100\n");
  put("#A/volume", "left 50");
  EXPECT_EQ(get("#A/volume"), "audio out left 50 right 100\nspeed 44100\n");
  put("#A/audio", pcm({16384, 16384}));
  EXPECT_EQ(played(), (std::vector<float>{0.25, 0.5}));
  put("#A/volume", "right 500");
  EXPECT_EQ(get("#A/volume"), "audio out left 50 right 100\nspeed 44100\n");
}

TEST_F(Sound, HasASpeedThatChangesAsItPlays) {
  int64_t fd = ok(Sysopen("#A/volume", OWRITE));
  EXPECT_EQ(failed(Syswrite(fd, bytes("speed 500"))), "speed 500 out of range 1000-192000");
  ok(Sysclose(fd));

  const std::string second = pcm(std::vector<int16_t>(22050 * 2, 8192));
  fd = ok(Sysopen("#A/audio", OWRITE));
  EXPECT_EQ(ok(Syswrite(fd, bytes(second))), std::ssize(second));
  put("#A/volume", "speed 22050");
  EXPECT_EQ(ok(Syswrite(fd, bytes(second))), std::ssize(second));
  ok(Sysclose(fd));
  const auto all = played();
  ASSERT_EQ(all.size(), (22050u + 44100) * 2);
  for (size_t i = 0; i + 400 < all.size(); i++) ASSERT_NEAR(all[i], 0.25, 1e-3) << i;
}

TEST_F(Sound, WaitsWhileTheHostIsSuspended) {
  gui::Audiosuspend(true);
  int64_t fd = ok(Sysopen("#A/audio", OWRITE));
  const std::string second = pcm(std::vector<int16_t>(44100 * 2));
  {
    Process writer([&] { EXPECT_EQ(failed(Syswrite(fd, bytes(second))), Eintr); });
    writer.reachwait();
    for (int i = 0; i < 100; i++) {
      EXPECT_EQ(gui::Audioreopen().text(), "");  // stays suspended
      EXPECT_TRUE(output->devices.front()->played().empty());
      output->devices.erase(output->devices.begin());
    }
    std::this_thread::sleep_for(30ms);
    EXPECT_TRUE(played().empty());
    Procinterrupt(*writer.proc);
  }
  EXPECT_EQ(gui::Audiosuspend(false).text(), "");
  EXPECT_EQ(ok(Syswrite(fd, bytes(second))), std::ssize(second));
  ok(Sysclose(fd));
}

// The host's device changes while a guest's last sound is still being played.
TEST_F(Sound, GoesOnAfterAChangeInItsLastMoment) {
  output->frozen = true;
  const int64_t fd = ok(Sysopen("#A/audio", OWRITE));
  ok(Syswrite(fd, bytes(pcm({16384, 16384}))));
  {
    Process closer([&] { ok(Sysclose(fd)); });
    size_t before;
    do {  // until the closing has begun
      before = output->devices.size();
      ASSERT_EQ(gui::Audioreopen().text(), "");
    } while (output->devices.size() > before);
    output->devices.back()->frozen = false;
  }
  output->frozen = false;
  put("#A/audio", pcm({8192, 8192}));
  EXPECT_EQ(played(), (std::vector<float>{0.25, 0.25}));
}

// The host ends its sound while a guest plays.
TEST_F(Sound, EndsAtOnce) {
  gui::Installaudioout(std::make_shared<zoruduzo::player::sdl3::Output>());
  int64_t fd = ok(Sysopen("#A/audio", OWRITE));
  {
    const std::string minute = pcm(std::vector<int16_t>(44100 * 2 * 60));
    Process writer(
        [&] { EXPECT_EQ(failed(Syswrite(fd, bytes(minute))), "audio: stream is closed"); });
    std::this_thread::sleep_for(150ms);
    gui::Installaudioout(nullptr);
    SDL_QuitSubSystem(SDL_INIT_AUDIO);
  }
  ok(Sysclose(fd));
  EXPECT_EQ(refused("#A/audio", OWRITE), "no audio support");
}

// SDL's device that writes to a file stands for a sound server, and a pipe for one that ends.
TEST_F(Sound, ComesBackWithTheSoundServer) {
  std::signal(SIGPIPE, SIG_IGN);
  int ends[2];
  ASSERT_EQ(pipe(ends), 0);
  auto server = [](int fd) {
    SDL_SetHint(SDL_HINT_AUDIO_DISK_OUTPUT_FILE, fmt::format("/proc/self/fd/{}", fd).c_str());
  };
  server(ends[1]);
  SDL_QuitSubSystem(SDL_INIT_AUDIO);
  SDL_SetHintWithPriority(SDL_HINT_AUDIO_DRIVER, "disk", SDL_HINT_OVERRIDE);
  ASSERT_TRUE(SDL_InitSubSystem(SDL_INIT_AUDIO)) << SDL_GetError();
  gui::Installaudioout(std::make_shared<zoruduzo::player::sdl3::Output>());

  const std::string sound = pcm(std::vector<int16_t>(4410 * 2, 8192));
  close(ends[0]);
  put("#A/audio", sound);
  const int file = memfd_create("heard", 0);
  server(file);
  {
    base::Event over;
    Process player([&] {
      put("#A/audio", sound);
      over.set();
    });
    while (!over.waitfor(1ms)) gui::Findaudio();
  }
  std::string heard(1 << 20, 0);
  heard.resize(pread(file, heard.data(), heard.size(), 0));
  EXPECT_NE(heard.find_first_not_of('\0'), std::string::npos);
  close(file);
  close(ends[1]);
}

TEST_F(Sound, IsRecordedWhenAllowed) {
  int64_t fd = ok(Sysopen("#A/audio", OREAD));
  std::vector<uint8_t> buf(4003);
  EXPECT_EQ(failed(Sysread(fd, buf)), "the microphone is off for this connection");

  std::string uses;
  gui::Setrecording(true, [&](bool on) { uses += on ? "on " : "off "; });
  EXPECT_EQ(failed(Sysread(fd, std::span(buf).first(2))), "read of less than a frame");
  const int64_t n = ok(Sysread(fd, buf));
  EXPECT_TRUE(n > 0 && n % 4 == 0) << n;

  {
    Process reader([&] {
      Sysint read;
      while (!read.Error) read = Sysread(fd, buf);
      EXPECT_EQ(read.Error.text(), Eintr);
    });
    reader.interrupt();
  }
  ok(Sysclose(fd));
  EXPECT_EQ(uses, "on off ");
}

TEST_F(Sound, HasDevicesToChooseFrom) {
  const auto devices = zoruduzo::player::sdl3::PlaybackDevices();
  ASSERT_EQ(devices.size(), 1u);
  const uint32_t id = devices[0].ID;
  auto listed = [&](char common, char device) {
    return fmt::format("out 0 {} default\nout {} {} {}\n", common, id, device, devices[0].Name);
  };
  EXPECT_EQ(get("#A/audiodevs"), listed('*', '-'));
  EXPECT_EQ(get("#A/audioctl"), "out 0\n");

  put("#A/audioctl", fmt::format("out {}", id));
  EXPECT_EQ(get("#A/audiodevs"), listed('-', '*'));
  put("#A/audio", pcm({1, 1}));  // on SDL's device
  EXPECT_TRUE(output->devices.empty());

  int64_t fd = ok(Sysopen("#A/audioctl", OWRITE));
  EXPECT_EQ(failed(Syswrite(fd, bytes("out 7777"))), "no audio device 7777");
  EXPECT_EQ(failed(Syswrite(fd, bytes("in 0"))), "the microphone is off for this connection");
  gui::Setrecording(true, nullptr);
  ok(Syswrite(fd, bytes("in default")));
  ok(Syswrite(fd, bytes("out default")));
  ok(Sysclose(fd));
  EXPECT_EQ(get("#A/audioctl"), "out 0\nin 0\n");
  EXPECT_NE(get("#A/audiodevs").find("\nin 0 * default\nin "), std::string::npos);
}

}  // namespace
}  // namespace kern
