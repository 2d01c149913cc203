// The file is a header and lists of places, in units of 16 bytes. What lies behind its end
// reads as zeros.
//
// Which card a song was written for stands nowhere. But the tracker left the samples' places
// in the Ultrasound's memory in the file, and with a Sound Blaster it had none to write.

#include "zerovura/s3m/s3m.h"

#include <algorithm>

#include "base/bytes.h"
#include "zerovura/music/text.h"
#include "zerovura/s3m/player.h"

namespace zerovura::s3m {
namespace {

using music::Err;
using Bytes = std::span<const uint8_t>;

constexpr size_t kHead = 96;
constexpr uint32_t kLongest = 64000, kBehind = 512;  // bytes of a sample, and what follows it

bool probe(Bytes data) {
  return data.size() >= kHead && base::textof(data.subspan(44, 4)) == "SCRM";
}

// `size` bytes from a place; those that the file lacks are 0.
std::vector<uint8_t> slice(Bytes file, size_t at, size_t size) {
  std::vector<uint8_t> bytes(size);
  if (at < file.size())
    std::copy_n(file.begin() + at, std::min(size, file.size() - at), bytes.begin());
  return bytes;
}

// Brings the numbers into their ranges, and writes what stands behind the sample.
void check(Sample& s, uint32_t expanded) {
  if (!s.length) s.looped = false;
  s.vol = std::min<uint8_t>(s.vol, 64);
  s.c2spd = std::min<uint32_t>(s.c2spd, 65535);
  s.length = std::min(s.length, kLongest);
  if (s.lend == s.lbeg) s.looped = false;
  if (s.lend < s.lbeg) s.lend = s.lbeg + 1;
  s.lbeg = std::min(s.lbeg, s.length);
  s.lend = std::min(s.lend, s.length);
  if (s.data.empty()) return;
  s.data.resize(s.length + kBehind + 1);

  if (s.looped) {
    // Some files have the copy of the loop already. It makes room for a new one.
    if (expanded)
      for (uint32_t i = expanded; i < s.length; i++) s.data[i] = s.data[i + kBehind];
    for (uint32_t i = s.length; i-- > s.lend;) s.data[i + kBehind] = s.data[i];
    for (uint32_t i = 0; i < kBehind; i++) s.data[s.lend + i] = s.data[s.lbeg + i];
    return;
  }
  int fade = s.length ? s.data[s.length - 1] : 0;
  for (uint32_t i = 0; i < kBehind; i++) {
    s.data[s.length + i] = int8_t(fade);
    fade = fade > 0 ? std::max(fade - 4, 0) : std::min(fade + 4, 0);
  }
}

}  // namespace

music::Opened Module::Parse(const music::Data& data) {
  const Bytes file = *data;
  if (!probe(file)) return Err("s3m: not a Scream Tracker 3 module");
  auto module = std::make_shared<Module>();
  Module& m = *module;
  Header& h = m.h;
  auto word = [&](size_t at) { return int(base::leat<uint16_t>(file, at)); };
  h.name = music::TextToZero(file.first(28));
  h.ordnum = word(32);
  h.insnum = word(34);
  h.patnum = word(36);
  h.flags = word(38);
  h.cwtv = word(40);
  h.ffv = word(42);
  for (auto [at, field] : {std::pair(48, &h.globalvol),
                           {49, &h.initspeed},
                           {50, &h.inittempo},
                           {51, &h.mastermul},
                           {52, &h.ultraclick},
                           {53, &h.defaultpan252}})
    *field = file[at];
  std::copy_n(&file[64], 32, h.channel.begin());
  if (h.ordnum > 256 || h.insnum > 99 || h.patnum > 100)
    return Err("s3m: more orders, instruments or patterns than Scream Tracker has");

  // What earlier versions meant by these.
  if (h.cwtv == 0x1300) h.flags |= 0x40;
  if (h.cwtv >> 12 != 1 || h.cwtv < 0x1310) h.ultraclick = 16;
  constexpr uint8_t kMaster[] = {16, 32, 48, 64, 80, 96, 112, 127};
  if (h.ffv == 1 && h.mastermul < 8) h.mastermul = kMaster[h.mastermul];
  if (h.mastermul == 2) h.mastermul = 32;
  if (h.mastermul == 18) h.mastermul = 160;

  size_t at = kHead;
  m.order.fill(255);
  m.order[256] = 0;
  std::ranges::copy(slice(file, at, h.ordnum), m.order.begin());
  at += h.ordnum;
  for (int i = 0; i < h.insnum; i++, at += 2) {
    const size_t place = size_t(word(at)) * 16;
    if (!place) continue;  // an empty one
    if (Err err = m.readInstrument(file, place, m.ins[i])) return err;
  }
  for (int i = 0; i < h.patnum; i++, at += 2) {
    const size_t place = size_t(word(at)) * 16;
    if (place) m.patterns[i] = slice(file, place + 2, std::max(word(place) - 2, 0));
  }
  if (h.defaultpan252 == 252) std::ranges::copy(slice(file, at, 32), m.defaultpan.begin());
  m.chooseCard();
  m.describe();
  return music::Opened(module);
}

Err Module::readInstrument(Bytes file, size_t at, Sample& s) const {
  const std::vector<uint8_t> head = slice(file, at, 80);
  auto word = [&](size_t offset) { return base::le<uint16_t>(&head[offset]); };
  auto number = [&](size_t offset) { return base::le<uint32_t>(&head[offset]); };
  s = {.typ = head[0],
       .length = number(16),
       .lbeg = number(20),
       .lend = number(24),
       .vol = head[28],
       .looped = bool(head[31] & 1),
       .c2spd = number(32),
       .guspos = word(40),
       .name = music::TextToZero(Bytes(head).subspan(48, 28))};
  if (s.typ != 1) return {};
  if (word(14)) {
    const size_t place = size_t(head[13] << 16 | word(14)) * 16;
    if (place > file.size()) return Err("s3m: a sample starts after the end of the file");
    s.length = uint32_t(std::min<size_t>(s.length, file.size() - place));
    // Nothing looks farther than that.
    const size_t size = std::min<size_t>(s.length, kLongest + kBehind);
    s.data.resize(size + kBehind + 1);
    const int flip = h.ffv == 1 ? 0 : 0x80;
    for (size_t k = 0; k < size; k++) s.data[k] = int8_t(file[place + k] ^ flip);
  }
  check(s, word(42));
  return {};
}

void Module::chooseCard() {
  int samples = 0, places = 0;
  for (int i = 0; i < h.insnum; i++) {
    if (ins[i].typ != 1) continue;
    samples++;
    places |= ins[i].guspos;
  }
  // Other programs write this version too, and no places.
  const bool tracker = h.cwtv == 0x1320 ? places != 0 : h.cwtv >> 12 == 1;
  if (tracker && samples >= 2 && places <= 1) card = Card::SoundBlaster;
}

void Module::describe() {
  info_ = {.Format = "s3m",
           .Title = h.name,
           .Songs = {{}},
           .Channels = std::ranges::count_if(h.channel, [](uint8_t c) { return c < 32; })};
  for (int i = 0; i < h.insnum; i++) {
    if (ins[i].typ >= 2) info_.Comment = "Its AdLib instruments are not played.";
    if (ins[i].name.empty()) continue;
    info_.Instruments.resize(i + 1);
    info_.Instruments[i] = ins[i].name;
  }

  // Plays the song without sound, up to the first row that comes again.
  Player player(*this, 0);
  music::Measuring work;
  constexpr uint64_t kHour = uint64_t(3600) << 32;
  for (uint64_t time = 0; time < kHour && work.Tick(16 + player.bytes());
       time += player.tickLength()) {
    player.tick();
    if (player.repeats()) {
      info_.Songs[0] = {.Length = music::Seconds(double(time) / 4294967296.), .Loops = true};
      return;
    }
    if (!player.tickLength()) return;
  }
}

music::Result<std::unique_ptr<music::Stream>> Module::Render(
    int64_t song, const music::RenderOptions& options) const {
  if (Err err = music::CheckSong(info_, song)) return err;
  const int64_t rate = options.Rate();
  const music::Duration length = info_.Songs[0].Length;
  auto start = [this, keep = shared_from_this(), rate] {
    auto player = std::make_shared<Player>(*this, rate);
    return std::make_unique<music::Blocks>(
        [player, left = uint64_t(0), tick = std::vector<float>()]() mutable {
          constexpr uint64_t kFrame = uint64_t(1) << 32;
          while (left < kFrame) {
            player->tick();
            // Without a tempo, a tick lasts one frame.
            left += player->tickLength() ? player->tickLength() : kFrame;
          }
          tick.resize(2 * (left / kFrame));
          left %= kFrame;
          player->render(tick);
          return std::span<const float>(tick);
        });
  };
  return music::NewStream(rate, options.Frames(length, length), "s3m", start);
}

void init() {
  music::Register({.Name = "s3m",
                   .Description = "Scream Tracker 3 module",
                   .Extensions = {".s3m"},
                   .Prefixes = {"s3m."},
                   .MIME = "audio/x-s3m",
                   .Probe = probe,
                   .Open = Module::Parse});
}

}  // namespace zerovura::s3m
