// The music data has tables of offsets, and the players read patterns and macros where they
// lie. So nothing is unpacked, and every read checks that it is inside.

#include "zerovura/tfmx/tfmx.h"

#include <algorithm>

#include "base/bytes.h"
#include "base/text.h"
#include "base/words.h"
#include "zerovura/internal/paula/ticks.h"
#include "zerovura/tfmx/player.h"

namespace zerovura::tfmx {
namespace {

constexpr double kMeasured = 3600;  // seconds of all songs together
constexpr size_t kTables = 512;     // the header's end
constexpr uint32_t kMostPointers = 128;

bool IsMusicData(std::span<const uint8_t> data) {
  const std::string_view text = base::textof(data);
  return text.starts_with("TFMX-SONG") || text.starts_with("TFMX_SONG") ||
         text.starts_with("tfmxsong");
}

std::string lower(std::string text) {
  for (char& c : text)
    if (c >= 'A' && c <= 'Z') c += 'a' - 'A';
  return text;
}
std::string upper(std::string text) {
  for (char& c : text)
    if (c >= 'a' && c <= 'z') c -= 'a' - 'A';
  return text;
}

}  // namespace

std::string Pair(const std::string& name) {
  const std::string low = lower(name);
  const struct {
    bool front;
    std::string_view part, other;
  } pairs[] = {{true, "mdat.", "smpl."},  {true, "smpl.", "mdat."}, {false, ".mdat", ".smpl"},
               {false, ".smpl", ".mdat"}, {false, ".tfx", ".sam"},  {false, ".sam", ".tfx"}};
  for (auto& p : pairs) {
    if (p.front ? !low.starts_with(p.part) : !low.ends_with(p.part)) continue;
    const size_t at = p.front ? 0 : name.size() - p.part.size();
    const std::string part = name.substr(at, p.part.size());
    std::string pair = name;
    pair.replace(at, part.size(), part == upper(part) ? upper(std::string(p.other)) : p.other);
    return pair;
  }
  return "";
}

uint16_t Module::word(uint64_t at) const {
  return at + 2 <= mdat_->size() ? base::be<uint16_t>(mdat_->data() + at) : 0;
}
uint32_t Module::command(uint64_t at, uint32_t outside) const {
  return at + 4 <= mdat_->size() ? base::be<uint32_t>(mdat_->data() + at) : outside;
}

music::Opened Module::OpenPair(const music::Data& data, const std::string& name,
                               music::Folder* folder) {
  const std::string partner = Pair(name);
  if (!IsMusicData(*data)) {
    if (partner.empty())
      return music::Err(
          "not a TFMX music data file, and not named as a TFMX samples file (smpl.*)");
    auto mdat = music::ReadNear(folder, partner);
    if (!mdat)
      return base::errorf("this is a TFMX samples file: its music data file {} is not beside it",
                          base::quote(partner));
    return Parse(std::make_shared<const std::vector<uint8_t>>(std::move(*mdat)), *data);
  }

  music::Result<std::vector<uint8_t>> smpl = music::ErrNotExist;
  if (!partner.empty()) smpl = music::ReadNear(folder, partner);
  auto module = read(data, smpl ? *smpl : std::vector<uint8_t>());
  if (!module) return module.err();
  if (!smpl)
    (*module)->info_.Missing = {!partner.empty() ? partner
                                : folder         ? "the samples file (smpl.*)"
                                                 : "the samples file"};
  return music::Opened(*module);
}

music::Opened Module::Parse(const music::Data& mdat, std::span<const uint8_t> smpl) {
  auto module = read(mdat, smpl);
  if (!module) return module.err();
  return music::Opened(*module);
}

music::Result<std::shared_ptr<Module>> Module::read(const music::Data& mdat,
                                                    std::span<const uint8_t> smpl) {
  if (!IsMusicData(*mdat))
    return music::Err("not a TFMX music data file: no \"TFMX-SONG\" at its start");
  const uint64_t size = mdat->size();
  if (size < kTables) return music::Err("the TFMX header is cut short");

  auto module = std::make_shared<Module>();
  Module& m = *module;
  m.mdat_ = mdat;
  m.samples.assign(smpl.begin(), smpl.end());

  uint64_t patterns = m.command(468, 0), macros = m.command(472, 0);
  m.trackstep = m.command(464, 0);
  if (!m.trackstep && !patterns && !macros) {
    m.trackstep = 2048;
    patterns = 1024;
    macros = 1536;
  }
  if (!m.trackstep || m.trackstep > size || !patterns || patterns + 4 > size || !macros ||
      macros + 4 > size)
    return music::Err("the TFMX header's tables are outside the file");

  uint64_t limit = size;  // of the trackstep
  auto read = [&](uint64_t table) {
    std::vector<uint32_t> pointers;
    for (uint64_t at = table; pointers.size() < kMostPointers && at + 4 <= size; at += 4) {
      const uint32_t pointer = m.command(at, 0);
      pointers.push_back(pointer < size ? pointer : 0);
      if (pointers.back() > m.trackstep) limit = std::min<uint64_t>(limit, pointer);
    }
    return pointers;
  };
  m.patterns = read(patterns);
  m.macros = read(macros);

  const auto lines = int((limit - m.trackstep) / 16);
  for (int slot = 0; slot < 32; slot++) {
    const Song song{m.word(256 + 2 * slot), m.word(320 + 2 * slot), m.word(384 + 2 * slot)};
    if (slot > 0 && !song.Start && !song.End) continue;
    if (song.End >= song.Start && song.End < lines) {
      m.Songs.push_back(song);
    } else if (slot == 0) {
      return music::Err("the first song's trackstep is outside the file");
    }
  }
  m.sevenV = m.isSevenV();
  m.describe();
  return module;
}

// The songs of such a module begin with commands, and one of them sets the mixing.
bool Module::isSevenV() const {
  for (int slot = 0; slot < 32; slot++) {
    const int start = word(256 + 2 * slot);
    if (start == 0x1FF) continue;
    for (uint64_t at = trackstep + 16 * uint64_t(start);
         at + 8 <= mdat_->size() && word(at) == kCommandLine; at += 16) {
      const int a = word(at + 4), b = word(at + 6);
      if (word(at + 2) == 3 && a && (a >> 8 || !(b & 0xFF))) return true;
    }
  }
  return false;
}

void Module::describe() {
  info_ = {.Format = "tfmx", .Channels = sevenV ? 7 : 4};
  for (int line = 0; line < 6; line++) {
    const auto at = mdat_->begin() + 16 + 40 * line;
    std::string text(at, at + 40);
    for (char& c : text)
      if (c < 32 || c > 126) c = ' ';
    const std::string_view trimmed = base::trim(text);
    if (trimmed.empty()) continue;
    if (!info_.Comment.empty()) info_.Comment += '\n';
    info_.Comment += trimmed;
  }

  double budget = kMeasured;
  music::Measuring work;
  for (size_t i = 0; i < Songs.size(); i++) {
    Player player(*this, int(i), nullptr);
    double seconds = 0;
    music::Song song;
    while (seconds < budget && work.Tick(player.commands())) {
      player.step();
      seconds += 1 / player.rate();
      if (!player.ended() && !player.over()) continue;
      song.Length = music::Seconds(seconds);
      song.Loops = player.ended();
      break;
    }
    budget -= seconds;
    info_.Songs.push_back(song);
  }
}

music::Result<std::unique_ptr<music::Stream>> Module::Render(
    int64_t song, const music::RenderOptions& options) const {
  if (music::Err err = music::CheckSong(info_, song)) return err;
  const int64_t rate = options.Rate();
  const music::Duration length = info_.Songs[song].Length;
  auto start = [this, keep = shared_from_this(), song, rate] {
    auto chip = std::make_shared<paula::Paula>(4, rate, paula::Model::A1200);
    auto player = std::make_shared<Player>(*this, int(song), chip.get());
    return std::make_unique<paula::Ticks>(chip, 0.5f, [rate, player] {
      player->step();
      return double(rate) / player->rate();
    });
  };
  return music::NewStream(rate, options.Frames(length, length), "tfmx", start);
}

void init() {
  music::Register({.Name = "tfmx",
                   .Description = "TFMX module",
                   .Extensions = {".mdat", ".tfx", ".smpl", ".sam"},
                   .Prefixes = {"mdat.", "smpl."},
                   .Magic = {"TFMX-SONG", "TFMX_SONG", "tfmxsong"},
                   .OpenIn = Module::OpenPair});
}

}  // namespace zerovura::tfmx
