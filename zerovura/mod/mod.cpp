// A module is one block of tables: the samples' heads, the order of the patterns, the
// patterns and the sound. The oldest programs wrote no mark into it, so their modules are
// known by plausible numbers only, and their effects had other numbers, which changed from
// one version to the next. A look at the effects that a song uses tells its age.

#include "zerovura/mod/mod.h"

#include <algorithm>

#include "base/bytes.h"
#include "zerovura/internal/paula/ticks.h"
#include "zerovura/mod/player.h"
#include "zerovura/music/text.h"

namespace zerovura::mod {
namespace {

using Bytes = std::span<const uint8_t>;

constexpr size_t kHead = 1084, kOldHead = 600;  // up to the patterns
constexpr int kMostChannels = 32;

bool digit(char c, char from = '0') { return c >= from && c <= '9'; }

// What the mark at the head's end says; 0 when it is none.
int channelsOf(std::string_view tag) {
  for (auto four : {"M.K.", "M!K!", "M&K!", "N.T.", "NSMS", "FLT4", "FEST", "LARD", "4CHN"})
    if (tag == four) return 4;
  for (auto eight : {"FLT8", "CD81", "OKTA", "OCTA"})
    if (tag == eight) return 8;
  if (digit(tag[0], '1') && tag.ends_with("CHN")) return tag[0] - '0';
  if (digit(tag[0]) && digit(tag[1]) && tag.ends_with("CH"))
    return (tag[0] - '0') * 10 + tag[1] - '0';
  if (tag.starts_with("TDZ") && digit(tag[3], '1')) return tag[3] - '0';
  return 0;
}

std::string_view tagOf(Bytes data) {
  return data.size() < kHead ? "" : base::textof(data.subspan(1080, 4));
}

// Whether a file without a mark looks like a module with 15 samples.
bool probe15(Bytes data) {
  auto printable = [](Bytes text) {
    return std::ranges::all_of(text, [](uint8_t c) { return c == 0 || (c >= 32 && c < 127); });
  };
  if (data.size() < kOldHead + 1024 || !printable(data.first(20))) return false;
  int64_t size = kOldHead;
  for (size_t i = 0; i < 15; i++) {
    const Bytes head = data.subspan(20 + 30 * i, 30);
    if (!printable(head.first(22)) || head[24] != 0 || head[25] > 64) return false;
    size += 2 * base::be<uint16_t>(&head[22]);
  }
  if (data[470] < 1 || data[470] > 128) return false;
  const int highest = std::ranges::max(data.subspan(472, 128));
  size += (highest + 1) * 1024;
  const int64_t have = std::ssize(data);
  return highest <= 63 && have >= size - 2048 && have <= size + 65536;
}

// It keeps the control characters from 127 on.
std::string name(Bytes bytes) { return music::Latin(bytes, 126); }

}  // namespace

bool probe(Bytes data) {
  const std::string_view tag = tagOf(data);
  return (!tag.empty() && channelsOf(tag) > 0) || probe15(data);
}

music::Opened Module::Parse(const music::Data& data) {
  const std::vector<uint8_t>& file = *data;
  auto module = std::make_shared<Module>();
  Module& m = *module;

  size_t count = 31, patterns = kHead;
  m.Tag = tagOf(file);
  m.Channels = m.Tag.empty() ? 0 : channelsOf(m.Tag);
  if (m.Channels == 0) {
    if (!probe15(file))
      return music::Err("not a MOD module: no format tag, and not a 15-sample one");
    m.Tag.clear();
    m.Channels = 4;
    m.Soundtracker = true;
    count = 15;
    patterns = kOldHead;
  }
  if (m.Channels > kMostChannels)
    return base::errorf("the module has {} channels: at most {} can play", m.Channels,
                        kMostChannels);

  m.Title = name(Bytes(file).first(20));
  m.Samples.resize(count);
  std::vector<int> lengths;
  for (size_t i = 0; i < count; i++) {
    const uint8_t* head = &file[20 + 30 * i];
    auto word = [&](size_t at) { return int(base::be<uint16_t>(head + at)); };
    Sample& s = m.Samples[i];
    s.Name = name({head, 22});
    lengths.push_back(2 * word(22));
    s.Volume = std::min<int>(head[25], 64);
    s.LoopLen = 2 * word(28);
    s.Finetune = m.Soundtracker ? 0 : head[24] & 15;
    s.LoopStart = m.Soundtracker ? word(26) : 2 * word(26);
  }

  const size_t song = 20 + 30 * count;
  const int positions = file[song];
  if (positions < 1 || positions > 128)
    return base::errorf("the module's song is {} positions long: it must be 1 to 128", positions);
  const int tempo = file[song + 1];
  if (m.Soundtracker && tempo != 0 && tempo != 120 && tempo <= 220)
    m.Tempo = int(709379. / (29281 - 122 * tempo) * 125 / 50 + 0.5);
  m.Order.assign(&file[song + 2], &file[song + 2] + positions);

  m.Patterns.resize(std::ranges::max(Bytes(file).subspan(song + 2, 128)) + 1);
  size_t at = patterns;
  if (music::Err err = m.readPatterns(file, at)) return err;
  if (m.Soundtracker) m.convertSoundtracker();

  for (size_t i = 0; i < count; i++) {
    if (at < file.size()) {
      m.Samples[i].Data.resize(lengths[i]);
      std::copy_n(&file[at], std::min<size_t>(lengths[i], file.size() - at),
                  m.Samples[i].Data.begin());
    }
    at += lengths[i];
    m.fixSample(m.Samples[i]);
  }
  m.measure();
  return music::Opened(module);
}

// Leaves `at` behind the patterns. In modules marked FLT8 the second four channels of a pattern
// are a pattern of their own.
music::Err Module::readPatterns(const std::vector<uint8_t>& file, size_t& at) {
  const bool halves = Tag == "FLT8";
  if (halves) Patterns.resize((Patterns.size() + 1) & ~size_t(1));
  const size_t cells = halves ? 4 : Channels;
  if (file.size() - at < Patterns.size() * 64 * cells * 4)
    return music::Err("the module is cut short in its patterns");

  for (Pattern& pattern : Patterns) {
    pattern.resize(64 * cells);
    for (Note& note : pattern) {
      const uint8_t* b = &file[at];
      at += 4;
      const int sample = (b[0] & 0xF0) | b[2] >> 4;
      note = {.Period = uint16_t((b[0] & 15) << 8 | b[1]),
              .Sample = uint8_t(sample <= std::ssize(Samples) ? sample : 0),
              .Effect = uint8_t(b[2] & 15),
              .Param = b[3]};
      Extended |= note.Period != 0 && !inOctaves(note.Period);
    }
  }
  if (!halves) return {};
  for (size_t i = 0; i < Patterns.size(); i += 2) {
    Pattern both;
    for (int row = 0; row < 64; row++)
      for (int half = 0; half < 2; half++) {
        const auto from = Patterns[i + half].begin() + row * 4;
        both.insert(both.end(), from, from + 4);
      }
    Patterns[i] = Patterns[i + 1] = std::move(both);
  }
  for (uint8_t& pattern : Order) pattern &= ~1;
  return {};
}

// Gives the effects of a module with 15 samples the numbers that they have later.
void Module::convertSoundtracker() {
  bool late = false, verylate = false;
  for (const Pattern& pattern : Patterns)
    for (const Note& note : pattern) {
      late |= note.Effect >= 0xC;
      verylate |= note.Effect == 0xF;
    }
  for (Pattern& pattern : Patterns)
    for (Note& note : pattern) {
      uint8_t &effect = note.Effect, &param = note.Param;
      if (!late && effect == 1) {
        effect = 0;
      } else if (!late && effect == 2) {
        if (param >> 4) {
          param >>= 4;
        } else if (param) {
          effect = 1;
        }
      } else if (late && effect == 0xD) {
        if (verylate) {
          param = 0;
        } else {
          effect = 0xA;
        }
      }
      if (effect == 0xF && param == 0) effect = 0;
      if (effect == 0xE && (param >> 4 == 8 || param >> 4 == 15)) effect = param = 0;
    }
}

void Module::fixSample(Sample& s) const {
  const int length = int(s.Data.size());
  if (Soundtracker && s.LoopStart > 0 && s.LoopLen < length && s.LoopStart < length) {
    s.Data.erase(s.Data.begin(), s.Data.begin() + s.LoopStart);
    s.LoopStart = 0;
  }
  s.LoopLen = std::max(s.LoopLen, 2);
  if (s.LoopStart + s.LoopLen > 131070) {
    s.LoopStart = 0;
    s.LoopLen = 2;
  }
  const size_t end = s.LoopStart + s.LoopLen;
  if (!s.Data.empty() && s.LoopLen > 2 && end > s.Data.size()) s.Data.resize(end);
  // A sample without a loop goes on with its first word, so that one is silent.
  if (s.Data.size() >= 2 && end <= 2) s.Data[0] = s.Data[1] = 0;
}

// Plays the song without sound, up to its end or the first row that comes again.
void Module::measure() {
  music::Measuring work;
  Player player(*this, nullptr);
  double time = 0;
  while (time < 3600 && work.Tick(Channels)) {
    player.step(time);
    if (player.stopped()) break;
    if (player.looped()) {
      song_.Loops = true;
      start_ = music::Seconds(player.loopAt());
      break;
    }
    time += player.tickSeconds();
  }
  song_.Length = music::Seconds(time);
}

music::Info Module::info() const {
  music::Info info{.Format = "mod", .Title = Title, .Songs = {song_}, .Channels = Channels};
  for (const Sample& sample : Samples) info.Instruments.push_back(sample.Name);
  return info;
}

music::Result<std::unique_ptr<music::Stream>> Module::Render(
    int64_t song, const music::RenderOptions& options) const {
  if (music::Err err = music::CheckSong(info(), song)) return err;
  const int64_t rate = options.Rate();
  const music::Duration again = song_.Loops ? song_.Length - start_ : music::Duration(0);
  auto start = [this, keep = shared_from_this(), rate] {
    auto chip = std::make_shared<paula::Paula>(Channels, rate, paula::Model::A1200);
    if (Extended) chip->MinPeriod = kExtendedPeriod;
    auto player = std::make_shared<Player>(*this, chip.get());
    const float gain = 2 / float(std::max(4, Channels));
    return std::make_unique<paula::Ticks>(chip, gain, [rate, player] {
      if (!player->stopped()) player->step();
      return player->stopped() ? 0 : double(rate) * player->tickSeconds();
    });
  };
  return music::NewStream(rate, options.Frames(song_.Length, again), "mod", start);
}

void init() {
  std::vector<std::string> magic;
  for (auto tag : {"M.K.", "M!K!", "FLT4", "4CHN", "6CHN", "8CHN"})
    magic.push_back(std::string(1080, '?') + tag);
  music::Register({.Name = "mod",
                   .Description = "Amiga module (ProTracker, NoiseTracker, Soundtracker)",
                   .Extensions = {".mod", ".m15", ".stk", ".nst"},
                   .Prefixes = {"mod."},
                   .MIME = "audio/x-mod",
                   .Magic = magic,
                   .Probe = probe,
                   .Open = Module::Parse});
}

}  // namespace zerovura::mod
