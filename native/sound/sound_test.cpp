// SDL's driver that writes to a file stands for a real output.

#include "native/sound/sound.h"

#include <gtest/gtest.h>

#include "native/render/core_test.h"

namespace game_runtime {
namespace {

class SoundTest : public testing::Test {
 protected:
  SoundTest() {
    core = {};
    SDL_SetHintWithPriority(SDL_HINT_AUDIO_DRIVER, "disk", SDL_HINT_OVERRIDE);
    SDL_SetHint(SDL_HINT_AUDIO_DISK_OUTPUT_FILE, "/dev/null");
    sound.Open();
  }
  ~SoundTest() override {
    sound.Close();
    SDL_Quit();
  }
  void start() { sound.Start(1, GAME_CAPABILITY_AUDIO_SERVICE, "/none"); }
  // What the core is asked for when a device comes or goes.
  std::string change(uint64_t ms, bool recording = false) {
    core.sound.clear();
    sound.DeviceChanged({.timestamp = ms * 1'000'000, .recording = recording});
    return core.sound;
  }
  static std::string driver() { return SDL_GetCurrentAudioDriver(); }

  Sound sound;
};

TEST_F(SoundTest, IsSilentWhereTheCoreFindsNoOutput) {
  EXPECT_EQ(driver(), "disk");
  core.fails = {GAME_STATUS_GAME_ERROR};
  start();
  EXPECT_EQ(core.sound, "start start ");
  EXPECT_EQ(driver(), "dummy");
  EXPECT_EQ(change(1), "reopen ");  // the core plays

  core.fails = {GAME_STATUS_GAME_ERROR};
  core.sound.clear();
  start();
  EXPECT_EQ(core.sound, "start ");  // it is silent already
  EXPECT_EQ(change(5000), "");
}

TEST_F(SoundTest, MovesOnceForManyChanges) {
  start();
  EXPECT_EQ(change(0, true), "");
  EXPECT_EQ(change(0), "reopen ");
  EXPECT_EQ(change(500), "");
  EXPECT_EQ(change(999), "");
  EXPECT_EQ(change(1000), "reopen ");
}

TEST_F(SoundTest, ComesBackAfterItHasLostItsOutput) {
  start();
  EXPECT_EQ(change(0), "reopen ");
  core.fails = {GAME_STATUS_GAME_ERROR, GAME_STATUS_GAME_ERROR};
  EXPECT_EQ(change(1000), "reopen ");
  EXPECT_EQ(change(1001), "reopen ");  // nothing was opened, so it need not wait
  core.sound.clear();
  sound.Suspend(true);  // also for when it is back
  EXPECT_EQ(core.sound, "suspend ");
  EXPECT_EQ(change(1002), "reopen ");
  EXPECT_EQ(change(1003), "");
}

}  // namespace
}  // namespace game_runtime
