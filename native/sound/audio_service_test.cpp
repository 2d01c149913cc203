#include "native/sound/audio_service.h"

#include <gtest/gtest.h>

#include <cmath>
#include <filesystem>
#include <fstream>

namespace game_runtime {
namespace {

namespace fs = std::filesystem;

// The device is paused, so that the test alone asks for sound.
class AudioServiceTest : public testing::Test {
 protected:
  void SetUp() override {
    SDL_SetHint(SDL_HINT_AUDIO_DRIVER, "dummy");
    ASSERT_TRUE(SDL_Init(SDL_INIT_AUDIO));
    folder = fs::temp_directory_path() / ("audio_service_test." + std::to_string(getpid()));
    fs::create_directory(folder);
    stream = SDL_CreateAudioStream(&kFormat, &kFormat);
    service.Suspend(true);
    // Left goes up from the first value by 1/64 a frame, right is the opposite.
    wave("low.wav", 0.25f, 4);
    wave("high.wav", 0.5f, 3);
  }
  void TearDown() override {
    service.Shutdown();
    SDL_DestroyAudioStream(stream);
    SDL_Quit();
    fs::remove_all(folder);
  }

  void wave(const char* name, float first, uint32_t frames) {
    struct {
      char riff[4] = {'R', 'I', 'F', 'F'};
      uint32_t size;
      char kind[8] = {'W', 'A', 'V', 'E', 'f', 'm', 't', ' '};
      uint32_t format_bytes = 16;
      uint16_t format = 3, channels = 2;  // floats
      uint32_t rate = 48000, bytes_a_second = 48000 * 8;
      uint16_t frame_bytes = 8, bits = 32;
      char data[4] = {'d', 'a', 't', 'a'};
      uint32_t data_bytes;
    } header;
    header.data_bytes = frames * 8;
    header.size = 36 + header.data_bytes;
    std::ofstream file(folder / name, std::ios::binary);
    file.write(reinterpret_cast<char*>(&header), sizeof header);
    for (uint32_t i = 0; i < frames; ++i) {
      float left = first + float(i) / 64, frame[] = {left, -left};
      file.write(reinterpret_cast<char*>(frame), sizeof frame);
    }
  }
  std::string load(const std::string& manifest) {
    std::ofstream(folder / "sounds.tsv") << manifest;
    return service.Initialize(folder / "sounds.tsv").text();
  }
  bool apply(uint32_t kind, uint32_t sound, uint32_t loop = 0, float volume = 1) {
    return service.Apply({sizeof(GameAudioEventV1), kind, sound, loop, volume, 0});
  }
  // The left samples of the next frames, in 64ths.
  std::vector<float> hear(int frames) {
    AudioService::Fill(&service, stream, frames * 8, frames * 8);
    std::vector<float> both(size_t(frames) * 2), left;
    EXPECT_EQ(SDL_GetAudioStreamData(stream, both.data(), frames * 8), frames * 8);
    for (size_t i = 0; i < both.size(); i += 2) {
      EXPECT_EQ(both[i], -both[i + 1]);
      left.push_back(both[i] * 64);
    }
    return left;
  }
  using Samples = std::vector<float>;

  static constexpr SDL_AudioSpec kFormat{SDL_AUDIO_F32, 2, 48000};
  AudioService service;
  SDL_AudioStream* stream;
  fs::path folder;
};

constexpr char kManifest[] = "# low and high\n\n1 low.wav 1\n2\thigh.wav\t16\n";

TEST_F(AudioServiceTest, ManifestsWithFaults) {
  EXPECT_EQ(load(kManifest), "");
  for (const char* row :
       {"3 low.wav 0", "3 low.wav 17", "3 low.wav 2 more", "3 low.wav", "low.wav 2", "1 high.wav 1",
        "0 low.wav 1", "-3 low.wav 1", "3x low.wav 1"})
    EXPECT_EQ(load(std::string(kManifest) + row), "invalid audio manifest row 5") << row;
  EXPECT_FALSE(apply(GAME_AUDIO_PLAY, 1)) << "there is no output";
  EXPECT_FALSE(service.Reopen()) << "the rows before the fault are loaded";
  EXPECT_TRUE(apply(GAME_AUDIO_PLAY, 1));

  std::ofstream(folder / "bad.ogg") << "OggS?";
  EXPECT_NE(load("1 bad.ogg 1").find("bad.ogg: not Ogg Vorbis (stb_vorbis error "),
            std::string::npos);
  EXPECT_NE(load("1 none.wav 1").find("cannot decode "), std::string::npos);
  EXPECT_EQ(service.Reopen().text(), "audio resources are not loaded");
  EXPECT_EQ(service.Initialize("/none").text(), "cannot open audio manifest: /none");
}

TEST_F(AudioServiceTest, SoundsEndAndLoopsGoOnWithoutAGap) {
  load(kManifest);
  apply(GAME_AUDIO_PLAY, 1);
  apply(GAME_AUDIO_PLAY, 1);  // one too many
  EXPECT_EQ(hear(3), (Samples{16, 17, 18}));
  EXPECT_EQ(hear(3), (Samples{19, 0, 0}));
  apply(GAME_AUDIO_START_LOOP, 1, 7, 0.5);
  EXPECT_EQ(hear(6), (Samples{8, 8.5, 9, 9.5, 8, 8.5}));
  apply(GAME_AUDIO_START_LOOP, 1, 7);
  EXPECT_EQ(hear(5), (Samples{16, 17, 18, 19, 16})) << "it starts again, in spite of the limit";
}

TEST_F(AudioServiceTest, EventsChangeWhatTheyName) {
  load(kManifest);
  apply(GAME_AUDIO_START_LOOP, 1, 7);
  apply(GAME_AUDIO_PLAY, 2, 0, 2);  // as loud as 1
  EXPECT_EQ(hear(1), (Samples{16 + 32}));
  apply(GAME_AUDIO_PAUSE_LOOP, 0, 0);
  apply(GAME_AUDIO_PAUSE_LOOP, 0, 7);
  apply(GAME_AUDIO_PLAY, 1);  // a paused voice counts
  EXPECT_EQ(hear(1), (Samples{33}));
  apply(GAME_AUDIO_STOP_LOOP, 0, 0);
  apply(GAME_AUDIO_RESUME_LOOP, 0, 7);
  EXPECT_EQ(hear(1), (Samples{17}));
  apply(GAME_AUDIO_SET_VOLUME, 1, 0, 0.5);
  apply(GAME_AUDIO_SET_VOLUME, 0, 0, 0.5);
  EXPECT_EQ(hear(1), (Samples{4.5}));
  apply(GAME_AUDIO_SET_VOLUME, 2, 7, 1);
  EXPECT_EQ(hear(1), (Samples{9.5}));
  apply(GAME_AUDIO_SET_VOLUME, 0, 7, NAN);
  EXPECT_EQ(hear(1), (Samples{0}));
  apply(GAME_AUDIO_STOP_ALL, 0);
  apply(GAME_AUDIO_SET_VOLUME, 0, 0, 1);
  for (int i = 0; i < 17; ++i) apply(GAME_AUDIO_PLAY, 2);
  EXPECT_EQ(hear(4), (Samples{64, 64, 64, 0})) << "the sum is cut off";
}

TEST_F(AudioServiceTest, DropsWhatIsInvalidOrTooMuch) {
  load(kManifest);
  EXPECT_FALSE(apply(0, 1));
  EXPECT_FALSE(apply(8, 1));
  EXPECT_FALSE(service.Apply({23, GAME_AUDIO_PLAY, 1, 0, 1, 0}));
  EXPECT_FALSE(service.Apply({24, GAME_AUDIO_PLAY, 1, 0, 1, 1}));
  for (int round = 0; round < 2; ++round) {
    for (int i = 0; i < 64; ++i) EXPECT_TRUE(apply(GAME_AUDIO_SET_VOLUME, 0, 0, 1));
    EXPECT_FALSE(apply(GAME_AUDIO_PLAY, 1));
    EXPECT_EQ(hear(1), (Samples{0}));
  }
}

// With the device running, its thread takes the events while this one makes them.
TEST_F(AudioServiceTest, PlaysWhileEventsCome) {
  load(kManifest);
  ASSERT_TRUE(service.Suspend(false));
  int taken = 0;
  for (int i = 0; i < 100; ++i) {
    taken += apply(GAME_AUDIO_START_LOOP, 2, 1 + i % 20, 0.1f);
    if (i == 50) {
      EXPECT_FALSE(service.Reopen());
    }
    SDL_Delay(2);
  }
  EXPECT_GT(taken, 64);
}

}  // namespace
}  // namespace game_runtime
