// The file's parts have sizes of their own, and versions before 1.04 order them differently.
// What is missing at the end reads as zeros; samples that were cut are silent from there on,
// and keep the length that they should have.

#include "zerovura/xm/xm.h"

#include <algorithm>

#include "base/bytes.h"
#include "zerovura/music/text.h"
#include "zerovura/xm/player.h"

namespace zerovura::xm {
namespace {

using music::Err;
using Bytes = std::span<const uint8_t>;

constexpr std::string_view kMagic = "Extended Module: ";
constexpr size_t kHead = 336, kInstrumentHead = 263, kSampleHead = 40;

// Writes the sample behind the loop, or behind the end, that the mixer goes on to.
void fix(Sample& s) {
  const int shift = s.shift();
  const size_t start = s.repS >> shift, end = (s.repS + s.repL) >> shift, length = s.len >> shift;
  auto at = [&](size_t i) { return i < s.data.size() ? s.data[i] : int16_t(0); };
  auto set = [&](size_t i, int16_t v) {
    if (i < s.data.size()) s.data[i] = v;
  };
  if (!length) return;
  if (s.typ & Sample::kForward) {
    set(end, at(start));
  } else if (s.typ & Sample::kPingPong) {
    set(end, end ? at(end - 1) : 0);
  } else {
    set(length, 0);
  }
}

}  // namespace

class Module::Reader {
 public:
  Reader(Module& module, Bytes file) : m_(module), file_(file), r_(file) {}
  Err read();

 private:
  // Bytes that are missing are 0.
  template <class T = uint8_t>
  T number() {
    return r_.lecut<T>();
  }
  Bytes upto(size_t n) { return r_.take(std::min(n, r_.left())); }
  Err instrument(int i);
  Err patterns(int count, int version);
  std::vector<Cell> cells(Bytes packed, size_t count);
  void samples(int i);
  void sample(Sample& s);

  Module& m_;
  const Bytes file_;
  base::ByteReader r_;
};

Err Module::Reader::read() {
  if (!base::textof(file_).starts_with(kMagic)) return Err("xm: not a FastTracker 2 module");
  const Err short_("xm: the file ends in its header");
  if (file_.size() <= kHead) return short_;
  auto word = [&](size_t at) { return int(base::le<uint16_t>(&file_[at])); };
  const int version = word(58), patternCount = word(70), instruments = word(72);
  m_.antChn = word(68);
  if (version < 0x102 || version > 0x104 || m_.antChn < 2 || m_.antChn > 32 || m_.antChn % 2 ||
      patternCount > 256 || instruments > 128)
    return Err("xm: a version or count FastTracker 2 does not read");
  const int64_t start = 60 + int64_t(int32_t(base::le<uint32_t>(&file_[60])));
  if (start < 0 || start >= std::ssize(file_)) return short_;
  r_.skip(start);

  m_.name = music::TextToZero(file_.subspan(17, 20));
  m_.tracker = music::TextToZero(file_.subspan(38, 20));
  m_.len = std::min(word(64), 256);
  m_.repS = word(66);
  if (m_.repS > m_.len || m_.repS >= 256) m_.repS = 0;
  m_.linear = word(74) & 1;
  m_.tempo = word(76) ? word(76) : 1;
  m_.speed = word(78) ? word(78) : 125;
  std::copy_n(&file_[80], 256, m_.songTab.begin());

  m_.instr.resize(129);
  m_.instr[0] = std::make_unique<Instrument>();
  m_.instr[0]->samp[0].vol = 0;
  const bool first = version < 0x104;  // all instruments stand before the patterns
  if (!first) {
    if (Err err = patterns(patternCount, version)) return err;
  }
  for (int i = 1; i <= instruments; i++) {
    if (Err err = instrument(i)) return err;
    if (!first) samples(i);
  }
  if (first) {
    if (Err err = patterns(patternCount, version)) return err;
    for (int i = 1; i <= instruments; i++) samples(i);
  }
  return {};
}

Err Module::Reader::instrument(int i) {
  const auto size = int32_t(number<uint32_t>());
  if (size < 4) return Err("xm: an instrument header is too short");
  const Bytes there = upto(size - 4);
  std::array<uint8_t, kInstrumentHead> head = {};
  std::copy_n(there.begin(), std::min(there.size(), head.size() - 4), head.begin() + 4);
  base::ByteReader h(head);
  h.skip(4);
  const Bytes name = h.take(22);
  h.skip(1);
  const int count = h.le<uint16_t>();
  h.skip(4);
  if (count > 16) return Err("xm: an instrument has more than 16 samples");
  if (!count) return {};

  m_.instr[i] = std::make_unique<Instrument>();
  Instrument& in = *m_.instr[i];
  in.name = music::TextToZero(name);
  in.antSamp = count;
  std::ranges::copy(h.take(96), in.ta.begin());
  Envelope *v = &in.volume, *p = &in.panning;
  for (Envelope* e : {v, p})
    for (auto& point : e->points) point = {int16_t(h.le<uint16_t>()), int16_t(h.le<uint16_t>())};
  for (uint8_t* field :
       {&v->count, &p->count, &v->sustain, &v->loopStart, &v->loopEnd, &p->sustain, &p->loopStart,
        &p->loopEnd, &v->typ, &p->typ, &in.vibTyp, &in.vibSweep, &in.vibDepth, &in.vibRate})
    *field = h.u8();
  in.fadeOut = h.le<uint16_t>();
  in.mute = head[247] == 1;

  if (r_.left() < kSampleHead * count)
    return Err("xm: the file ends in an instrument's sample headers");
  for (int j = 0; j < count; j++) {
    Sample& s = in.samp[j];
    for (int32_t* field : {&s.len, &s.repS, &s.repL}) *field = int32_t(number<uint32_t>());
    s.vol = number();
    s.fine = int8_t(number());
    s.typ = number();
    s.pan = number();
    s.relTon = int8_t(number());
    number();
    s.name = music::TextToZero(upto(22));
  }
  return {};
}

Err Module::Reader::patterns(int count, int version) {
  const bool old = version == 0x102;
  for (int i = 0; i < count; i++) {
    const auto head = int32_t(number<uint32_t>());
    number();
    const int rows = old ? number() + 1 : number<uint16_t>();
    const size_t packed = number<uint16_t>();
    const int read = old ? 8 : 9;
    if (head > read) upto(head - read);
    if (!r_.left()) return Err("xm: the file ends in a pattern");
    const size_t size = uint16_t(rows * m_.antChn * sizeof(Cell));
    if (packed > size) return Err("xm: a pattern's data is longer than the pattern");

    std::vector<Cell> all = cells(upto(packed), size / sizeof(Cell));
    if (packed && std::ranges::any_of(all, [](const Cell& c) { return c != Cell(); }))
      m_.patt[i] = {rows, std::move(all)};
  }
  return {};
}

// A byte with its high bit set tells which of the five follow; others are there whole.
std::vector<Cell> Module::Reader::cells(Bytes packed, size_t count) {
  base::ByteReader r(packed);
  std::vector<Cell> cells(r.left() ? count : 0);
  for (Cell& c : cells) {
    const uint8_t first = r.u8();
    uint8_t* fields[] = {&c.ton, &c.instr, &c.vol, &c.effTyp, &c.eff};
    for (int i = 0; i < 5; i++) {
      if (!(first & 0x80)) {
        *fields[i] = i ? r.u8() : first;
      } else if (first >> i & 1) {
        *fields[i] = r.u8();
      }
    }
    if (c.ton > 97) c.ton = 0;
  }
  return cells;
}

void Module::Reader::samples(int i) {
  if (!m_.instr[i]) return;
  for (int j = 0; j < m_.instr[i]->antSamp; j++) sample(m_.instr[i]->samp[j]);
}

void Module::Reader::sample(Sample& s) {
  if (s.len > 0) {
    const Bytes bytes = upto(s.len);
    const int shift = s.shift();
    s.data.resize((bytes.size() >> shift) + 2);
    uint16_t sum = 0;
    for (size_t i = 0; i < bytes.size() >> shift; i++) {
      sum += shift ? base::le<uint16_t>(&bytes[2 * i]) : uint16_t(bytes[i] << 8);
      s.data[i] = int16_t(sum);
    }
  }
  s.len = std::max(s.len, 0);
  s.repS = std::clamp(s.repS, 0, s.len);
  s.repL = std::clamp(s.repL, 0, s.len - s.repS);
  fix(s);
}

music::Opened Module::Parse(const music::Data& data) {
  auto module = std::make_shared<Module>();
  if (Err err = Reader(*module, *data).read()) return err;
  module->describe();
  return music::Opened(module);
}

void Module::describe() {
  info_ = {.Format = "xm", .Title = name, .Songs = {{}}, .Channels = antChn};
  if (!tracker.empty()) info_.Comment = "Made with " + tracker;
  for (size_t i = 1; i < instr.size(); i++) {
    if (!instr[i] || instr[i]->name.empty()) continue;
    info_.Instruments.resize(i);
    info_.Instruments[i - 1] = instr[i]->name;
  }

  // Plays the song without sound, up to its end or the first row that comes again.
  constexpr int64_t kHour = 3600 * music::DefaultSampleRate;
  Player player(*this, music::DefaultSampleRate, true);
  music::Measuring work;
  for (int64_t frames = 0; frames < kHour && work.Tick(antChn); frames += player.tickFrames()) {
    player.tick();
    if (!player.repeats() && !player.stopped()) continue;
    if (player.stopped()) frames += player.tickFrames();
    info_.Songs[0].Length = music::Seconds(double(frames) / music::DefaultSampleRate);
    info_.Songs[0].Loops = player.repeats();
    return;
  }
}

music::Result<std::unique_ptr<music::Stream>> Module::Render(
    int64_t song, const music::RenderOptions& options) const {
  if (Err err = music::CheckSong(info_, song)) return err;
  music::RenderOptions possible = options;
  possible.SampleRate = std::max(options.Rate(), kLowestRate);
  const int64_t rate = possible.SampleRate;
  const music::Duration length = info_.Songs[0].Length;
  auto start = [this, keep = shared_from_this(), rate] {
    auto player = std::make_shared<Player>(*this, rate);
    return std::make_unique<music::Blocks>(
        [player, sums = std::vector<int32_t>(), tick = std::vector<float>()]() mutable {
          player->tick();
          sums.assign(2 * player->tickFrames(), 0);
          player->mix(sums);
          tick.clear();
          for (int32_t sum : sums) tick.push_back(float(sum >> 8) / 32768);
          return std::span<const float>(tick);
        });
  };
  return music::NewStream(rate, possible.Frames(length, length), "xm", start);
}

void init() {
  music::Register({.Name = "xm",
                   .Description = "FastTracker 2 module",
                   .Extensions = {".xm"},
                   .Prefixes = {"xm."},
                   .MIME = "audio/x-xm",
                   .Magic = {std::string(kMagic)},
                   .Open = Module::Parse});
}

}  // namespace zerovura::xm
