/*
 * Formats are registered and looked up by name or extension, then matched against the bytes of a
 * file, and streams are read whole within a limit. Counting gives samples that equal their own
 * index, so a frame that ReadAll loses or doubles shows at once. The registry outlasts a single
 * call, so the lookups rest on the registrations made before them.
 */
#include "zoruduzo/format/format.h"

#include <gtest/gtest.h>

namespace zoruduzo::format {
namespace {

std::string found(std::string_view key) {
  auto format = Lookup(key);
  return format ? format->Description : "none";
}

TEST(Registry, FindsByNameAndExtension) {
  Register({.Name = "wav", .Description = "old"});
  // The later registration under a name wins: "wav" is found as "waves", not "old".
  Register({.Name = "wav", .Description = "waves", .Extensions = {".wav", ".wave"}});
  Register({.Name = "aiff", .Description = "aiff", .Extensions = {".aif"}});
  Register({.Name = "Ogg", .Description = "ogg", .Extensions = {".ogg"}});
  const std::pair<std::string_view, std::string_view> cases[] = {
      {" wav\t", "waves"}, {"WAV", "waves"}, {"WAVE", "waves"}, {".AiF", "aiff"}, {"aif", "aiff"},
      {"ogg", "ogg"},      {"", "none"},     {"  ", "none"},    {".", "none"},    {"wa", "none"},
  };
  for (auto [key, want] : cases) EXPECT_EQ(found(key), want) << key;
  EXPECT_DEATH(Register({}), "format: a format with no name");
}

TEST(Format, KnowsItsFiles) {
  // A question mark in Magic matches any byte, and Search lets the magic lie behind the start.
  const Format wav{.Magic = {"RIFF????WAVE", "RF64"}}, flac{.Magic = {"fLaC"}, .Search = true};
  EXPECT_TRUE(wav.Matches("RIFF1234WAVEfmt "));
  EXPECT_TRUE(wav.Matches("RF64"));
  EXPECT_FALSE(wav.Matches("RIFF1234WAV"));
  EXPECT_FALSE(wav.Matches("xRF64"));
  EXPECT_TRUE(flac.Matches("ID3...fLaC"));
  EXPECT_FALSE(flac.Matches("ID3..."));
  EXPECT_FALSE(wav.Matches("") || flac.Matches(""));
}

// Frames that count up, 1000 at a time, and then an end.
struct Counting : Stream {
  Counting(int64_t frames, int64_t told, Err end) : frames(frames), told(told), end(end) {}
  Info info() override { return {.SampleRate = 8000, .Channels = 2, .Frames = told}; }
  ReadResult Read(std::span<float> samples) override {
    int64_t n = std::min<int64_t>({1000, std::ssize(samples) / 2, frames - at});
    for (int64_t i = 0; i < n * 2; i++) samples[i] = float(at * 2 + i);
    at += n;
    // The end comes along with the last frames. With an empty `end`, later reads give neither
    // frames nor an error, which ReadAll has to answer with ErrStuck.
    return {n, at == frames ? end : Err()};
  }
  Err SeekFrame(int64_t) override { return ErrNotSeekable; }

  int64_t frames, told, at = 0;
  Err end;
};

TEST(ReadAll, TakesStreamsThatFit) {
  const std::string toolong = "the audio is too long to read at once";
  // A told length of 5001 is refused though only 5000 frames would come; with -1 the excess shows
  // only in reading. Both leave no samples, while a failure keeps the 2500 frames before it.
  const struct {
    int64_t frames, told, max;
    Err end;
    int64_t got;
    std::string text;
  } cases[] = {
      {5000, -1, 5000, EndOfFile, 5000, ""},
      {5000, 5000, 5000, EndOfFile, 5000, ""},
      {5000, 5001, 5000, EndOfFile, 0, toolong},
      {5001, -1, 5000, EndOfFile, 0, toolong},
      {2500, -1, 5000, {}, 2500, std::string(ErrStuck.text)},
      {2500, -1, 5000, ErrChanged, 2500, std::string(ErrChanged.text)},
  };
  for (auto& c : cases) {
    Counting stream(c.frames, c.told, c.end);
    Samples all = ReadAll(stream, c.max);
    EXPECT_EQ(all.err.text(), c.text);
    ASSERT_EQ(std::ssize(all.samples), c.got * 2);
    for (int64_t i = 0; i < c.got * 2; i++) ASSERT_EQ(all.samples[i], float(i));
  }
}

}  // namespace
}  // namespace zoruduzo::format
