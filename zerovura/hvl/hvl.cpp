// The player works in frames of 1/50 s. A song's length is a whole number of them, found by
// playing it silently.

#include <algorithm>

#include "zerovura/hvl/replay.h"
#include "zerovura/music/song.h"

namespace zerovura::hvl {
namespace {

constexpr music::Duration kFrame = std::chrono::milliseconds(20);
constexpr int64_t kMostFrames = 180000;  // of a song: an hour
constexpr int64_t kAllFrames = 360000;   // of all songs of a file

// The sound of a song, one such frame after the other.
class Frames {
 public:
  // A call gets rate / 50 / calls_ samples, rounded down: at 44100 with four calls that is 220, so
  // a frame has 880 samples and not 882. Render counts with the same rounding.
  Frames(const Tune& tune, int64_t song, int64_t rate)
      : player_(tune, song, rate),
        calls_(tune.multiplier),
        gain_(tune.mixgain),
        left_(rate / 50 / calls_),
        right_(left_.size()) {}

  // In stereo; nothing when the song has ended.
  std::span<const float> next() {
    frame_.clear();
    // Both conditions are needed: a song that merely comes back sets songend too, and must play
    // on.
    if (player_.stopped() && player_.songend) return frame_;
    for (int call = 0; call < calls_; call++) {
      std::ranges::fill(left_, 0);
      std::ranges::fill(right_, 0);
      player_.Call();
      player_.Mix(left_, right_);
      for (size_t i = 0; i < left_.size(); i++) {
        frame_.push_back(level(left_[i]));
        frame_.push_back(level(right_[i]));
      }
    }
    return frame_;
  }

 private:
  float level(int32_t sum) const {
    // A sum of 16384 at gain 128 is 8192 after the shift and 0.25 as a float. The clamp keeps the
    // result between -1 and just under 1.
    return float(std::clamp(sum * gain_ >> 8, -32768, 32767)) / 32768;
  }

  Player player_;
  // Must stay declared above left_, whose size is worked out from calls_.
  const int calls_, gain_;
  std::vector<int32_t> left_, right_;  // of a call
  std::vector<float> frame_;
};

music::Opened open(const music::Data& data) {
  auto tune = Tune::Parse(*data);
  if (!tune) return tune.err();
  (*tune)->describe();
  return music::Opened(*tune);
}

}  // namespace

// `repeats` is how often the song may come back before it ends.
music::Song Tune::measure(int64_t song, int64_t repeats, int64_t most) const {
  Player player(*this, song, 8000, true);
  int64_t frames = 0;
  for (; frames < most; frames++) {
    if (player.songend) {
      // With repeats at 2, songend is cleared twice and the third end leaves the loop. A song cut
      // off by `most` has not stopped, so it counts as looping.
      if (player.stopped() || repeats-- <= 0) break;
      player.songend = false;
    }
    for (int call = 0; call < multiplier; call++) player.Call();
  }
  return {.Length = frames * kFrame, .Loops = !player.stopped()};
}

void Tune::describe() {
  info_ = {.Format = ahx ? "ahx" : "hvl", .Title = title, .Channels = channels};
  for (size_t i = 1; i < instruments.size(); i++) info_.Instruments.push_back(instruments[i].name);
  int64_t left = kAllFrames;
  for (size_t i = 0; i <= subsongs.size(); i++) {
    music::Song song;
    // When earlier songs have used up `left`, a song is not played and keeps its default length;
    // Render takes a negative one as unknown.
    if (left > 0) song = measure(int64_t(i), 0, std::min(left, kMostFrames));
    if (i > 0) song.Name = fmt::format("subsong {}", i);
    left -= song.Length / kFrame;
    info_.Songs.push_back(std::move(song));
  }
}

music::Result<std::unique_ptr<music::Stream>> Tune::Render(
    int64_t song, const music::RenderOptions& options) const {
  if (music::Err err = music::CheckSong(info_, song)) return err;
  music::Song played = info_.Songs[song];
  if (played.Loops && options.Repeats > 0) played = measure(song, options.Repeats, kMostFrames);

  music::RenderOptions raised = options;
  // At 200 Hz even four calls a frame get one sample each: 200 / 50 / 4.
  raised.SampleRate = std::max<int64_t>(options.Rate(), 200);
  raised.Repeats = 0;
  const int64_t rate = raised.SampleRate;
  const bool exact = played.Length >= music::Duration() && options.Length <= music::Duration();
  // Has to match what Frames hands out: at 22050 Hz with four calls, 441 / 4 * 4 = 440 samples a
  // frame.
  const int64_t length = exact ? played.Length / kFrame * (rate / 50 / multiplier * multiplier)
                               : raised.Frames(music::Duration(-1));
  // `keep` holds the tune as long as the closure lives, since the body uses `this`. Each call of
  // start makes a new Player, so the song begins anew.
  auto start = [this, keep = shared_from_this(), song, rate] {
    auto frames = std::make_shared<Frames>(*this, song, rate);
    return std::make_unique<music::Blocks>([frames] { return frames->next(); });
  };
  return music::NewStream(rate, length, info_.Format, start);
}

void init() {
  using namespace std::string_literals;
  // The suffix s keeps the zero byte, at which a plain literal would end when turned into a
  // string.
  music::Register({.Name = "ahx",
                   .Description = "Amiga AHX module (Abyss' Highest eXperience)",
                   .Extensions = {".ahx", ".thx"},
                   .Prefixes = {"ahx.", "thx."},
                   .Magic = {"THX\0"s, "THX\1", "THX\2"},
                   .Open = open});
  music::Register({.Name = "hvl",
                   .Description = "HivelyTracker module",
                   .Extensions = {".hvl"},
                   .Prefixes = {"hvl."},
                   .Magic = {"HVL\0"s, "HVL\1"},
                   .Open = open});
}

}  // namespace zerovura::hvl
