// The header tells where the program goes and which chips it plays. What the machine here
// cannot do, such as programs in BASIC, is refused with its reason.

#include "zerovura/sid/tune.h"

#include <algorithm>

#include "base/bytes.h"
#include "base/text.h"
#include "base/words.h"
#include "zerovura/sid/player.h"

namespace zerovura::sid {
namespace {

using base::errorf;
using Bytes = std::span<const uint8_t>;

constexpr size_t kHead = 118, kHead2 = 124;
constexpr int kMostSongs = 256;

enum Flag : uint16_t { kMUS = 1, kBasic = 2, kLengths = 1 << 10, kFM = 1 << 11 };

// The characters 0x80 to 0x9F of the code page 1252; 0: none.
constexpr uint16_t kWindows[32] = {0x20AC, 0,      0x201A, 0x0192, 0x201E, 0x2026, 0x2020, 0x2021,
                                   0x02C6, 0x2030, 0x0160, 0x2039, 0x0152, 0,      0x017D, 0,
                                   0,      0x2018, 0x2019, 0x201C, 0x201D, 0x2022, 0x2013, 0x2014,
                                   0x02DC, 0x2122, 0x0161, 0x203A, 0x0153, 0,      0x017E, 0x0178};

std::string text(Bytes bytes) {
  std::string text;
  for (uint8_t c : bytes) {
    const int rune = c >= 0x80 && c < 0xA0 ? kWindows[c - 0x80] : c;
    if (rune >= 0x20 && rune != 0x7F) base::appendrune(text, rune);
  }
  return std::string(base::trim(text));
}

Bytes upToZero(Bytes bytes) { return bytes.first(std::ranges::find(bytes, 0) - bytes.begin()); }

// Version 5 packs its texts, one behind the other.
std::vector<std::string> metadata5(Bytes block) {
  std::vector<std::string> texts;
  while (texts.size() < 3) {
    const auto begin = std::ranges::find_if(block, [](uint8_t c) { return c != 0; });
    if (begin == block.end()) break;
    block = block.subspan(begin - block.begin());
    const Bytes part = upToZero(block);
    texts.push_back(text(part));
    block = block.subspan(part.size());
  }
  return texts;
}

// An address of another chip, from its byte in the header; 0 for a bad one.
uint16_t address(int b) {
  const bool valid = b % 2 == 0 && ((b >= 0x42 && b <= 0x7E) || (b >= 0xE0 && b <= 0xFE));
  return valid ? uint16_t(0xD000 + 16 * b) : 0;
}

music::Duration length(Bytes e) {  // in decimal digits of four bits
  auto two = [](uint8_t v) { return (v >> 4) * 10 + (v & 15); };
  const int milliseconds = (e[2] & 15) * 100 + two(e[3]);
  return std::chrono::seconds(two(e[0]) * 60 + two(e[1])) + std::chrono::milliseconds(milliseconds);
}

}  // namespace

music::Opened Tune::Parse(const music::Data& data) {
  const Bytes file = *data;
  if (file.size() < kHead) return music::Err("sid: too short for a SID header");
  const std::string_view magic = base::textof(file.first(4));
  if (magic != "PSID" && magic != "RSID") return music::Err("sid: not a SID file");

  auto tune = std::make_shared<Tune>();
  Tune& t = *tune;
  auto word = [&](size_t at) { return base::be<uint16_t>(&file[at]); };
  t.RSID = magic == "RSID";
  t.Version = word(4);
  if (t.Version < (t.RSID ? 2 : 1) || t.Version > 5)
    return errorf("sid: {} version {}", magic, t.Version);
  const size_t offset = word(6);
  if (offset != (t.Version == 1 ? kHead : kHead2) || offset > file.size())
    return errorf("sid: data offset {:#x} for version {}", offset, t.Version);
  t.Load = word(8);
  t.Init = word(10);
  t.Play = word(12);
  t.Songs = word(14);
  t.StartSong = word(16);
  t.speed_ = base::be<uint32_t>(&file[18]);
  if (t.Songs < 1 || t.Songs > kMostSongs) return errorf("sid: {} songs", t.Songs);
  if (t.StartSong < 1 || t.StartSong > t.Songs) t.StartSong = 1;
  t.Title = text(upToZero(file.subspan(22, 32)));
  t.Author = text(upToZero(file.subspan(54, 32)));
  t.Released = text(upToZero(file.subspan(86, 32)));

  size_t end = file.size();
  if (t.Version > 1) {
    if (music::Err err = t.readFlags(file, end)) return err;
  }
  if (t.RSID && (t.Load || t.Play || t.speed_))
    return music::Err(
        "sid: an RSID tune with a load or play address or speed bits, which RSID forbids");
  Bytes program = file.subspan(offset, end - offset);
  if (!t.Load) {
    if (program.size() < 2) return music::Err("sid: no load address in the data");
    t.Load = base::le<uint16_t>(program.data());
    program = program.subspan(2);
  }
  if (t.RSID && t.Load < 0x7E8)
    return errorf("sid: an RSID tune loading at ${:04X}, below $07E8", t.Load);
  if (program.empty()) return music::Err("sid: no C64 data");
  program = program.first(std::min<size_t>(program.size(), 0x10000 - t.Load));
  t.Data.assign(program.begin(), program.end());
  if (!t.Init) t.Init = t.Load;
  return music::Opened(tune);
}

// What later versions say besides. `end` is the program's end in the file.
music::Err Tune::readFlags(Bytes file, size_t& end) {
  if (file.size() < kHead2) return music::Err("sid: too short for a version 2 header");
  flags_ = base::be<uint16_t>(&file[118]);
  if (Version == 5) {
    if (auto texts = metadata5(file.subspan(22, 96)); texts.size() == 3) {
      Title = texts[0];
      Author = texts[1];
      Released = texts[2];
    }
  }
  if (flags_ & kMUS)
    return music::Err(
        "sid: Compute!'s Sidplayer MUS data needs an external player, which zerovura does not "
        "have");
  if (RSID && flags_ & kBasic)
    return music::Err(
        "sid: an RSID tune in C64 BASIC needs the BASIC ROM, which zerovura does not have");
  if (Version == 5 && flags_ & kFM)
    return music::Err(
        "sid: the tune needs an FM OPL chip (SFX Sound Expander), which zerovura does not emulate");
  PAL = (flags_ >> 2 & 3) != 2;
  if ((flags_ >> 4 & 3) == 2) Model = sid::Model::MOS8580;
  if (Version > 2) {
    if (music::Err err = multiSID(file[122], file[123])) return err;
  }

  if (Version == 5 && flags_ & kLengths) {
    const size_t size = 4 * Songs;
    if (end - kHead2 < size) return music::Err("sid: shorter than its song length table");
    end -= size;
    for (int i = 0; i < Songs; i++) lengths_.push_back(length(file.subspan(end + 4 * i, 4)));
  }
  return {};
}

// More chips, from the last two bytes of the header.
music::Err Tune::multiSID(int b, int c) {
  constexpr std::array<std::array<int, 2>, 7> steps = {{{0x20, 0x20},
                                                        {0x40, 0x40},
                                                        {0x80, 0x80},
                                                        {0x100, 0x100},
                                                        {0x20, 0x60},
                                                        {0x20, 0xE0},
                                                        {0x100, 0x300}}};
  if (Version < 5) {
    if (address(b)) SIDs.push_back(address(b));
    if (Version == 4 && address(c) && SIDs.back() != address(c)) SIDs.push_back(address(c));
  } else if (b) {
    const size_t total = b & 15, layout = b >> 4;
    if (total < 2 || layout >= steps.size())
      return errorf("sid: multi-SID configuration {:#04x}", b);
    size_t step = address(c) ? 0 : 1;
    for (int at = address(c) ? address(c) : 0xD400 + steps[layout][0]; SIDs.size() < total;) {
      if (at > 0xDFE0) return errorf("sid: {} SIDs do not fit configuration {:#04x}", total, b);
      SIDs.push_back(uint16_t(at));
      at += steps[layout][step++ % 2];
      if (at > 0xD7E0 && at < 0xDE00) at += 0x600;  // past what else lies there
    }
  }

  const int n = int(SIDs.size()), mode = Version == 5 ? flags_ >> 6 & 3 : 0;
  Pans.assign(n, Pan::centre);
  if (n == 1) return {};
  constexpr Pan three[] = {Pan::left, Pan::centre, Pan::right};
  const int middle = mode == 2 ? n - 2 * (n / 3) : mode == 3 ? n : 0;  // how many stay there
  for (int i = middle; i < n; i++)
    Pans[i] = mode == 1 ? three[i % 3] : (i - middle) % 2 ? Pan::right : Pan::left;
  return {};
}

bool Tune::timed(int64_t song) const {
  const bool again = Version == 1 || flags_ & kBasic;  // the bits begin anew after 32 songs
  return speed_ >> (again ? song % 32 : std::min<int64_t>(song, 31)) & 1;
}

music::Info Tune::info() const {
  music::Info info{.Format = "sid",
                   .Title = Title,
                   .Author = Author,
                   .Released = Released,
                   .Songs = std::vector<music::Song>(Songs),
                   .DefaultSong = StartSong - 1,
                   .Channels = 3 * std::ssize(SIDs)};
  for (size_t i = 0; i < lengths_.size(); i++) info.Songs[i].Length = lengths_[i];
  return info;
}

music::Result<std::unique_ptr<music::Stream>> Tune::Render(
    int64_t song, const music::RenderOptions& options) const {
  const music::Info info = this->info();
  if (music::Err err = music::CheckSong(info, song)) return err;
  const int64_t rate = options.Rate();
  auto start = [this, keep = shared_from_this(), song, rate] {
    return std::make_unique<Player>(*this, song, rate);
  };
  return music::NewStream(rate, options.Frames(info.Songs[song].Length), "sid", start);
}

void init() {
  music::Register({.Name = "sid",
                   .Description = "Commodore 64 SID tune (PSID, RSID)",
                   .Extensions = {".sid", ".psid", ".rsid"},
                   .MIME = "audio/prs.sid",
                   .Magic = {"PSID", "RSID"},
                   .Open = Tune::Parse});
}

}  // namespace zerovura::sid
