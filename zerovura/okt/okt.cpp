// A module is a row of chunks. What a damaged one lacks is silence or an empty row: only a
// file without channels is refused.

#include "zerovura/okt/okt.h"

#include <algorithm>

#include "base/bytes.h"
#include "zerovura/internal/paula/ticks.h"
#include "zerovura/music/text.h"
#include "zerovura/okt/player.h"

namespace zerovura::okt {
namespace {

using Bytes = std::span<const uint8_t>;

constexpr auto kTick = std::chrono::milliseconds(20);
constexpr int64_t kMostTicks = 180000;  // an hour of them
constexpr size_t kMostSamples = 36, kMostPatterns = 256;
constexpr size_t kMostRows = 1024;

std::vector<Module::Channel> channels(Bytes setup) {
  std::vector<Module::Channel> all;
  // Each word tells whether its voice is split, and `first` is the index where the voice's
  // channels begin. Words 1, 0, 0, 0 give five channels with pairs 0, 0, 2, 3, 4 and pans 0, 0, 1,
  // 1, 0.
  for (int voice = 0; voice < 4; voice++) {
    const bool mixed = base::be<uint16_t>(&setup[2 * voice]) != 0;
    const int first = int(all.size());
    const double pan = voice == 1 || voice == 2;
    all.insert(all.end(), mixed ? 2 : 1, {mixed, pan, first});
  }
  return all;
}

struct Stored {  // a sample's entry in the directory
  Sample sample;
  uint32_t length;
};

std::vector<Stored> samples(Bytes body) {
  std::vector<Stored> all;
  for (; body.size() >= 32 && all.size() < kMostSamples; body = body.subspan(32)) {
    auto word = [&](size_t at) { return int(base::be<uint16_t>(&body[at])); };
    Stored s{.sample = {.Name = music::Latin(body.first(20)),
                        .Volume = std::min(word(28), 64),
                        .Type = word(30)},
             .length = base::be<uint32_t>(&body[20]) & ~1u};
    // Both are counted in words. The loop is held against the stated length here, and against the
    // real one in Parse, once the sound is there.
    const int start = 2 * word(24), length = 2 * word(26);
    if (length >= 4 && s.length >= uint32_t(start + length)) {
      s.sample.LoopStart = start;
      s.sample.LoopLen = length;
    }
    all.push_back(std::move(s));
  }
  return all;
}

std::vector<Row> pattern(Bytes body, size_t channels) {
  base::ByteReader r(body);
  size_t rows = std::clamp<size_t>(r.be<uint16_t>(), 1, kMostRows);
  if (r.truncated()) rows = 64;
  std::vector<Row> pattern(rows, Row(channels));
  // A braced list is evaluated from left to right, so the four reads fill note, sample, effect and
  // parameter in that order.
  for (Row& row : pattern)
    for (Cell& cell : row) cell = {r.u8(), r.u8(), r.u8(), r.u8()};
  return pattern;
}

}  // namespace

// Collects the chunks first and builds afterwards, since a row's size depends on the channels and
// a sound needs its directory entry, whatever order the chunks stand in. Of CMOD and SAMP the
// first accepted one counts, of SPEE, PLEN and PATT the last.
music::Opened Module::Parse(const music::Data& data) {
  base::ByteReader r(*data);
  if (base::textof(r.take(8)) != "OKTASONG") return music::Err("okt: not an Oktalyzer module");

  auto module = std::make_shared<Module>();
  Module& m = *module;
  std::vector<Stored> directory;
  std::vector<Bytes> patterns, bodies;
  size_t length = 0;
  bool sampled = false;
  while (r.left() >= 8) {
    const std::string_view type = base::textof(r.take(4));
    const uint32_t size = r.be<uint32_t>();
    // A size beyond the end of the file is cut to what is left, and the loop then ends.
    const Bytes body = r.take(std::min<size_t>(size, r.left()));
    if (type == "CMOD" && m.Channels.empty() && body.size() >= 8) {
      m.Channels = channels(body);
    } else if (type == "SAMP" && !sampled) {
      directory = samples(body);
      sampled = true;
    } else if (type == "SPEE" && body.size() >= 2) {
      m.Speed = std::clamp<int>(base::be<uint16_t>(body.data()), 1, 255);
    } else if (type == "PLEN" && body.size() >= 2) {
      length = base::be<uint16_t>(body.data());
    } else if (type == "PATT") {
      m.Order.clear();
      for (uint8_t pattern : body) {
        // 255 ends the list. 254 is kept as -1, so that it still takes up a position for jumps to
        // count.
        if (pattern == 255) break;
        m.Order.push_back(pattern == 254 ? -1 : pattern);
      }
    } else if (type == "PBOD" && patterns.size() < kMostPatterns) {
      patterns.push_back(body);
    } else if (type == "SBOD" && !body.empty()) {
      bodies.push_back(body);
    }
  }
  if (m.Channels.empty()) return music::Err("okt: no channel setup (CMOD chunk)");

  // Without a PLEN chunk `length` is 0, and the song is empty.
  m.Order.resize(std::min(length, m.Order.size()));
  for (Bytes body : patterns) m.Patterns.push_back(pattern(body, m.Channels.size()));
  auto body = bodies.begin();
  for (Stored& s : directory) {
    // An entry of length 0 takes no sound: with lengths 100, 0 and 50, the second sound goes to
    // the third entry.
    if (s.length > 0 && body != bodies.end()) {
      const Bytes sound = body->first(std::min<size_t>(s.length, body->size()));
      s.sample.Data.assign(sound.begin(), sound.end());
      body++;
    }
    if (std::ssize(s.sample.Data) < s.sample.LoopStart + s.sample.LoopLen)
      s.sample.LoopStart = s.sample.LoopLen = 0;
    m.Samples.push_back(std::move(s.sample));
  }

  m.info_ = {.Format = "okt", .Songs = {{}}, .Channels = std::ssize(m.Channels)};
  for (const Sample& sample : m.Samples) m.info_.Instruments.push_back(sample.Name);
  // Comes last, because the player reads the finished channels, patterns, order and speed.
  m.measure();
  return music::Opened(module);
}

// Plays the song without sound, up to the first row that comes again.
void Module::measure() {
  Player player(*this, nullptr);
  std::vector<std::vector<int64_t>> first(Order.size());  // when each row came
  music::Measuring work;
  music::Song& song = info_.Songs[0];
  int64_t ticks = 0;
  for (; player.position() >= 0 && ticks < kMostTicks; ticks++) {
    if (!work.Tick(std::ssize(Channels))) break;
    if (player.atRow()) {
      auto& rows = first[player.position()];
      rows.resize(Patterns[Order[player.position()]].size(), -1);
      int64_t& came = rows[player.row()];
      // The song ends where it would repeat: 64 rows at speed 6 are back at row 0 after 384 ticks,
      // which gives a length of 7.68 s and a return to 0 s.
      if (came >= 0) {
        song.Loops = true;
        start_ = came * kTick;
        break;
      }
      came = ticks;
    }
    player.step();
  }
  song.Length = ticks * kTick;
}

music::Result<std::unique_ptr<music::Stream>> Module::Render(
    int64_t song, const music::RenderOptions& options) const {
  if (music::Err err = music::CheckSong(info_, song)) return err;
  const int64_t rate = options.Rate();
  const music::Duration length = info_.Songs[0].Length;
  const music::Duration again = info_.Songs[0].Loops ? length - start_ : music::Duration(0);
  // Makes a new chip and player at each call. `keep` holds on to the module, to which the player
  // has just a reference.
  auto start = [this, keep = shared_from_this(), rate] {
    const auto channels = std::ssize(Channels);
    auto chip = std::make_shared<paula::Paula>(channels, rate, paula::Model::A1200);
    auto player = std::make_shared<Player>(*this, chip.get());
    // Four channels get 0.5 each and eight get 0.25, so that the gains add up to 2.
    const float gain = 2 / float(std::max<int64_t>(4, channels));
    return std::make_unique<paula::Ticks>(chip, gain, [rate, player] {
      if (player->position() < 0) return 0.;
      player->step();
      // One tick in frames, the same 20 ms as `kTick`: 882 at 44100 Hz.
      return double(rate) * 0.02;
    });
  };
  return music::NewStream(rate, options.Frames(length, again), "okt", start);
}

void init() {
  music::Register({.Name = "okt",
                   .Description = "Amiga Oktalyzer module",
                   .Extensions = {".okt", ".okta"},
                   .Prefixes = {"okt.", "okta."},
                   .Magic = {"OKTASONG"},
                   .Open = Module::Parse});
}

}  // namespace zerovura::okt
