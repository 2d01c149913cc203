// For the tests of players: files written byte by byte, what their songs sound like, and
// what holds for every song.
#pragma once

#include <gtest/gtest.h>

#include <cmath>
#include <concepts>
#include <map>
#include <numbers>
#include <random>
#include <string>

#include "base/bytes.h"
#include "zerovura/music/song.h"

namespace zerovura::music {

// ---- Files ----

// Writes at a position, and fills gaps with zeros:
//   FileWriter().text("SMOD").at(100).u8(1, 2).be<uint16_t>(7)
class FileWriter {
 public:
  FileWriter& at(size_t position) {
    at_ = position;
    return *this;
  }
  FileWriter& bytes(std::span<const uint8_t> data) {
    if (at_ + data.size() > bytes_.size()) bytes_.resize(at_ + data.size());
    std::ranges::copy(data, bytes_.begin() + at_);
    at_ += data.size();
    return *this;
  }
  template <std::integral... T>
  FileWriter& u8(T... values) {
    const uint8_t data[] = {uint8_t(values)...};
    return bytes(data);
  }
  template <std::unsigned_integral T>
  FileWriter& be(std::type_identity_t<T> value) {
    uint8_t data[sizeof(T)];
    base::putbe<T>(data, value);
    return bytes(data);
  }
  template <std::unsigned_integral T>
  FileWriter& le(std::type_identity_t<T> value) {
    uint8_t data[sizeof(T)];
    base::putle<T>(data, value);
    return bytes(data);
  }
  // In a field of `width` bytes, where it has one.
  FileWriter& text(std::string_view text, size_t width = 0) {
    std::vector<uint8_t> data(text.begin(), text.end());
    if (width) data.resize(width);
    return bytes(data);
  }
  FileWriter& fill(size_t count, uint8_t byte = 0) {
    return bytes(std::vector<uint8_t>(count, byte));
  }

  size_t position() const { return at_; }
  Data file() const { return std::make_shared<const std::vector<uint8_t>>(bytes_); }
  std::vector<uint8_t>& raw() { return bytes_; }

 private:
  std::vector<uint8_t> bytes_;
  size_t at_ = 0;
};

// One period of a sine in 32 signed bytes, as loud as they allow.
inline std::vector<uint8_t> SineWave() {
  std::vector<uint8_t> wave(32);
  for (int i = 0; i < 32; i++)
    wave[i] = uint8_t(int8_t(std::lround(127 * std::sin(2 * std::numbers::pi * (i + 0.5) / 32))));
  return wave;
}

// Files beside a song, in memory.
struct MemoryFolder : Folder {
  std::map<std::string, std::vector<uint8_t>> files;

  MemoryFolder(decltype(files) files = {}) : files(std::move(files)) {}
  Result<std::vector<std::string>> Names() override {
    std::vector<std::string> names;
    for (auto& [name, bytes] : files) names.push_back(name);
    return names;
  }
  Result<std::vector<uint8_t>> ReadFile(const std::string& name) override {
    auto file = files.find(name);
    if (file == files.end()) return ErrNotExist;
    return file->second;
  }
};

// ---- Sound ----

// Both sides of a stretch of sound.
struct Sound {
  int64_t rate = 0;
  std::vector<float> sides[2];

  double seconds() const { return double(sides[0].size()) / double(rate); }

  Sound cut(double from, double to) const {
    Sound part{rate};
    for (int side = 0; side < 2; side++) {
      const int64_t size = std::ssize(sides[side]);
      const int64_t begin = std::clamp<int64_t>(std::llround(from * double(rate)), 0, size);
      const int64_t end = std::clamp<int64_t>(std::llround(to * double(rate)), begin, size);
      part.sides[side].assign(sides[side].begin() + begin, sides[side].begin() + end);
    }
    return part;
  }

  // Of a plain tone, in Hz; 0 for silence. A wave made of steps may ring around zero, so it
  // has to go well below before it counts as rising again.
  double pitch(int side) const {
    const std::vector<float>& samples = sides[side];
    const double low = -peak(side) / 5;
    double first = 0, last = 0;
    int64_t periods = -1;
    bool below = false;
    for (size_t i = 1; i < samples.size(); i++) {
      below |= samples[i] < low;
      if (!below || samples[i] < 0) continue;
      below = false;
      last = double(i) - samples[i] / (samples[i] - samples[i - 1]);
      if (periods++ < 0) first = last;
    }
    return periods > 0 ? double(periods) * double(rate) / (last - first) : 0;
  }

  // The RMS level in dB of full scale; -200 for silence.
  double level(int side) const {
    double sum = 0;
    for (float sample : sides[side]) sum += double(sample) * sample;
    return sum > 0 ? std::max(-200., 10 * std::log10(sum / double(sides[side].size()))) : -200;
  }
  double peak(int side) const {
    double peak = 0;
    for (float sample : sides[side]) peak = std::max(peak, std::abs(double(sample)));
    return peak;
  }

  // When sound begins after at least `silence` seconds below `db`, and at the start.
  std::vector<double> begins(int side, double db = -40, double silence = 0.05) const {
    const double threshold = std::pow(10, db / 20);
    std::vector<double> times;
    double last = -silence;
    for (size_t i = 0; i < sides[side].size(); i++) {
      if (std::abs(sides[side][i]) < threshold) continue;
      const double now = double(i) / double(rate);
      if (now - last >= silence) times.push_back(now);
      last = now;
    }
    return times;
  }
};

// What is left of a stream, or `seconds` of it.
inline Sound Play(Stream& stream, double seconds = 1e9) {
  Sound sound{stream.info().SampleRate};
  std::vector<float> block(4096 * 2);
  auto left = int64_t(seconds * double(sound.rate));
  while (left > 0) {
    auto [frames, err] = stream.Read(std::span(block).first(std::min<int64_t>(left, 4096) * 2));
    for (int64_t i = 0; i < frames * 2; i++) sound.sides[i % 2].push_back(block[i]);
    left -= frames;
    if (err) break;
  }
  return sound;
}

// Plays a song of an opened file. What does not open fails the test and gives silence.
inline Sound Play(const Opened& music, double seconds = 1e9, int64_t song = 0,
                  const RenderOptions& options = {}) {
  EXPECT_TRUE(music) << music.err().text();
  if (!music) return {DefaultSampleRate};
  auto stream = (*music)->Render(song, options);
  EXPECT_TRUE(stream) << stream.err().text();
  if (!stream) return {DefaultSampleRate};
  return Play(**stream, seconds);
}

// What is heard on one side, with silence on the other.
struct Tone {
  int side;
  double pitch, level;
};
inline void CheckTone(const char* what, const Sound& sound, const Tone& tone, double hertz = 0.1,
                      double decibels = 0.15) {
  EXPECT_NEAR(sound.pitch(tone.side), tone.pitch, hertz) << what;
  EXPECT_NEAR(sound.level(tone.side), tone.level, decibels) << what;
  EXPECT_EQ(sound.peak(1 - tone.side), 0) << what;
}

// What was found out of a song: its length in seconds, and whether it comes back.
inline void CheckLength(const char* what, const Song& song, double seconds, bool loops,
                        double apart) {
  EXPECT_NEAR(double(song.Length.count()) / 1e9, seconds, apart) << what;
  EXPECT_EQ(song.Loops, loops) << what;
}

// ---- What holds for every song ----

// The same samples come out of any size of blocks, after any seek, and from two streams that
// are read in turns; none is beyond 1. Looks at `seconds` of the song.
inline void CheckStream(const Music& music, int64_t song = 0, double seconds = 3) {
  RenderOptions options{.Length = Duration(int64_t(seconds * 1e9))};
  auto open = [&] {
    auto stream = music.Render(song, options);
    return stream ? std::move(*stream) : nullptr;
  };
  auto straight = open(), other = open(), again = open();
  ASSERT_TRUE(straight && other && again);
  const int64_t frames = straight->info().Frames;
  std::vector<float> want(frames * 2);
  for (int64_t at = 0; at < frames;) {
    auto [n, err] = straight->Read(std::span(want).subspan(at * 2));
    ASSERT_TRUE(n > 0 && !err) << at << " of " << frames;
    at += n;
  }
  for (float sample : want) ASSERT_LE(std::abs(sample), 1);

  std::mt19937 random(1);
  std::vector<float> block(3000 * 2);
  auto same = [&](Stream& stream, int64_t& at, int64_t wanted) {
    auto [n, err] = stream.Read(std::span(block).first(wanted * 2));
    const bool equal = std::equal(block.begin(), block.begin() + n * 2, want.begin() + at * 2);
    at += n;
    return equal && (n > 0 || at == frames);
  };
  for (int64_t a = 0, b = 0; a < frames || b < frames;) {
    ASSERT_TRUE(same(*other, a, 1 + random() % 3000)) << "block that ends at frame " << a;
    ASSERT_TRUE(same(*again, b, 1 + random() % (random() % 4 ? 3000 : 10))) << b;
  }
  for (int tries = 0; tries < 10; tries++) {
    const int64_t target = tries == 0 ? 0 : tries == 1 ? frames : random() % frames;
    ASSERT_FALSE(other->SeekFrame(target));
    for (int64_t i = 0, at = target; i < 3; i++)
      ASSERT_TRUE(same(*other, at, 1000)) << "after a seek to frame " << target;
  }
}

// A file that is cut at each byte (or at `cuts` of them) or has some bytes changed opens and
// plays, or is refused; its reader has no fault.
inline void CheckDamage(const Format& format, const Data& file, Folder* folder = nullptr,
                        int cuts = 1 << 30, int changes = 300, double seconds = 0.1) {
  auto check = [&](std::vector<uint8_t> bytes, const std::string& what) {
    auto data = std::make_shared<const std::vector<uint8_t>>(std::move(bytes));
    Opened music = OpenAsIn(format, data, "song.tfx", folder);  // TFMX songs look for song.sam
    if (!music) {
      EXPECT_FALSE(music.err().text().starts_with("zerovura failed")) << what << music.err().text();
      return;
    }
    for (size_t song = 0; song < std::min<size_t>((*music)->info().Songs.size(), 3); song++) {
      Sound sound = Play(music, seconds, int64_t(song));
      for (int side = 0; side < 2; side++) EXPECT_LE(sound.peak(side), 1) << what;
    }
  };
  std::mt19937 random(1);
  const size_t size = file->size();
  for (size_t n = 0; n < std::min(size, size_t(cuts)); n++) {
    const size_t at = size <= size_t(cuts) ? n : random() % size;
    check({file->begin(), file->begin() + at}, fmt::format("cut at {}: ", at));
  }
  for (int i = 0; i < changes; i++) {
    std::vector<uint8_t> bytes = *file;
    for (int n = 1 + random() % 8; n; n--) {
      // Headers stand in front, and have most of what can go wrong.
      const size_t at = random() % (random() % 2 ? size : std::min<size_t>(size, 512));
      bytes[at] = random() % 4 ? uint8_t(random()) : random() % 2 ? 0xFF : 0;
    }
    check(std::move(bytes), fmt::format("damage {}: ", i));
  }
}

}  // namespace zerovura::music
