#include "zerovura/audioformat/audioformat.h"

#include <gtest/gtest.h>

#include "zerovura/music/players_test.h"
#include "zoruduzo/format/source.h"

namespace zerovura::audioformat {
namespace {

// A file of this format holds the levels of its songs; the second one is the default.
struct Levels : music::Music {
  explicit Levels(music::Data data) : data(std::move(data)) {}
  music::Info info() const override {
    return {.Songs = {{}, {.Length = {}}, {}}, .DefaultSong = 1};
  }
  music::Result<std::unique_ptr<music::Stream>> Render(
      int64_t song, const music::RenderOptions& options) const override {
    struct Level : music::Renderer {
      float level;
      int64_t Render(std::span<float> samples) override {
        std::ranges::fill(samples, level);
        return std::ssize(samples) / 2;
      }
    };
    return music::NewStream(options.Rate(), 100, "levels", [this, song, keep = shared_from_this()] {
      auto level = std::make_unique<Level>();
      level->level = float((*data)[song]) / 128;
      return level;
    });
  }
  music::Data data;
};

TEST(Bridge, OpensMusicAsSound) {
  music::Register({.Name = "levels",
                   .Description = "a file of levels",
                   .Extensions = {".lev"},
                   .MIME = "audio/x-levels",
                   .Magic = {"L?V"},
                   .OpenIn = [](const music::Data& data, const std::string& name,
                                music::Folder* folder) -> music::Opened {
                     EXPECT_TRUE(name.empty() && !folder);
                     if (data->size() < 3) return music::Err("too short");
                     return music::Opened(std::make_shared<const Levels>(data));
                   }});
  init();
  auto format = zoruduzo::format::Lookup(".lev");
  ASSERT_TRUE(format);
  EXPECT_TRUE(format->Matches("LEV") && format->CanRead() && !format->CanWrite());
  EXPECT_EQ(format->MIME, "audio/x-levels");

  auto decode = [&](std::vector<uint8_t> bytes) {
    return format->Decode(std::make_shared<zoruduzo::format::MemorySource>(std::move(bytes)));
  };
  EXPECT_EQ(decode({1, 2}).err().text(), "a file of levels: too short");
  auto stream = decode({32, 64, 96});
  ASSERT_TRUE(stream);
  EXPECT_EQ((*stream)->info().Codec, "levels");
  EXPECT_EQ((*stream)->info().SampleRate, 44100);
  music::Sound sound = music::Play(**stream);
  EXPECT_EQ(sound.sides[0], std::vector<float>(100, 0.5f));
}

}  // namespace
}  // namespace zerovura::audioformat
