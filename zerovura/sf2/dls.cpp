// Downloadable Sounds as a bank. What a file calls an articulation is a list of connections,
// from a source of control to a property of the sound; each known one is a generator or a
// modulator of the bank. Files may ask by conditions what the synthesizer can do, and leave
// parts of themselves out.

#include <algorithm>
#include <tuple>

#include "base/words.h"
#include "zerovura/music/riff.h"
#include "zerovura/music/text.h"
#include "zerovura/sf2/bank.h"

namespace zerovura::sf2 {
namespace {

using base::le;
using riff::Bytes;
using riff::Chunk;
using riff::chunks;

constexpr size_t MaxDLSFileSize = 256 << 20;
constexpr size_t kGap = 46;  // frames of silence behind each wave
constexpr uint32_t dlsDrumBank = 1u << 31;
constexpr int kShortest = -12000;  // timecents; DLS writes less for none

int32_t sle32(const uint8_t* p) { return int32_t(le<uint32_t>(p)); }

// It keeps the control characters from 127 on.
std::string zstr(Bytes bytes) { return std::string(base::trim(music::Latin(bytes, 126))); }

// ---- Conditions ----

using DLSID = std::array<uint8_t, 16>;

constexpr DLSID dlsid(uint8_t first) {
  return {first, 0x2F, 0x8F, 0x17, 0x64, 0xC3, 0xD1, 0x11,
          0xA7,  0x60, 0,    0,    0xF8, 0x75, 0xAC, 0x12};
}
constexpr std::pair<DLSID, uint32_t> dlsQueries[] = {
    {dlsid(0x24), ~0u},         // General MIDI
    {dlsid(0x25), 0},           // GS
    {dlsid(0x26), 0},           // XG
    {dlsid(0x27), ~0u},         // files of level 1
    {dlsid(0x28), 0x40000000},  // memory for samples
    // Files of level 2, and the rate that samples are played at
    {{0xE5, 0x99, 0x45, 0xF1, 0x89, 0x46, 0xD2, 0x11, 0xAF, 0xA6, 0, 0xAA, 0, 0x24, 0xD8, 0xB6}, 0},
    {{0x13, 0xF7, 0x91, 0x2A, 0xBF, 0xA4, 0xD2, 0x11, 0xBB, 0xDF, 0, 0x60, 0x08, 0x33, 0xDB, 0xD8},
     44100},
};

// What a list of pairs has for a key.
template <class List, class Key>
auto find(const List& list, const Key& key) {
  const auto entry = std::ranges::find(list, key, [](auto& entry) { return entry.first; });
  return entry == std::end(list) ? std::nullopt : std::optional(entry->second);
}

// What an operation on two numbers gives; nothing where it can't be.
std::optional<uint32_t> calculated(int operation, uint32_t x, uint32_t y) {
  switch (operation) {
    case 1:
      return x & y;
    case 2:
      return x | y;
    case 3:
      return x ^ y;
    case 4:
      return x + y;
    case 5:
      return x - y;
    case 6:
      return x * y;
    case 7:
      return y ? std::optional(x / y) : std::nullopt;
    case 8:
      return x && y;
    case 9:
      return x || y;
    case 10:
      return x < y;
    case 11:
      return x <= y;
    case 12:
      return x > y;
    case 13:
      return x >= y;
    case 14:
      return x == y;
    default:
      return {};
  }
}

// Runs a condition's program for a stack of numbers; what it cannot run is false.
bool cdl(Bytes program) {
  std::vector<uint32_t> stack;
  base::ByteReader r(program);
  auto pop = [&] {
    const uint32_t v = stack.back();
    stack.pop_back();
    return v;
  };
  while (r.left() >= 2) {
    const int op = r.le<uint16_t>();
    std::optional<uint32_t> v;
    if (op == 15 && !stack.empty()) {
      v = !pop();
    } else if (op == 16) {
      v = r.le<uint32_t>();
    } else if (op == 17 || op == 18) {
      DLSID id{};
      std::ranges::copy(r.take(id.size()), id.begin());
      const auto answer = find(dlsQueries, id);
      v = op == 18 ? answer.has_value() : answer.value_or(0);
    } else if (stack.size() >= 2) {
      const uint32_t x = pop(), y = pop();
      v = calculated(op, x, y);
    }
    if (!v || r.truncated() || stack.size() == 64) return false;
    stack.push_back(*v);
  }
  return !stack.empty() && stack.back();
}

// ---- Articulations ----

enum Source : uint16_t {
  connSrcNone = 0,
  connSrcLFO = 1,
  connSrcVelocity = 2,
  connSrcKey = 3,
  connSrcEG2 = 5,
  connSrcChanPress = 8,
  connSrcVibrato = 9,
  connSrcCC1 = 0x81,
};
enum Destination : uint16_t {
  connDstGain = 1,
  connDstPitch = 3,
  connDstPan = 4,
  connDstChorus = 0x80,
  connDstReverb = 0x81,
  connDstLFOFreq = 0x104,
  connDstLFODelay = 0x105,
  connDstVibFreq = 0x114,
  connDstVibDelay = 0x115,
  connDstEG1Attack = 0x206,
  connDstEG1Decay = 0x207,
  connDstEG1Release = 0x209,
  connDstEG1Sustain = 0x20A,
  connDstEG1Delay = 0x20B,
  connDstEG1Hold = 0x20C,
  connDstEG2Attack = 0x30A,
  connDstEG2Decay = 0x30B,
  connDstEG2Release = 0x30D,
  connDstEG2Sustain = 0x30E,
  connDstEG2Delay = 0x30F,
  connDstEG2Hold = 0x310,
  connDstFilterFc = 0x500,
  connDstFilterQ = 0x501,
};
using Connection = std::tuple<uint16_t, uint16_t, uint16_t>;  // source, control, destination

constexpr int dlsZeroTime = -32768, dlsFilterDisabled = 32767;
constexpr std::pair<Connection, int> dlsDefaults[] = {
    {{0, 0, connDstLFOFreq}, -851},
    {{0, 0, connDstLFODelay}, -7973},
    {{0, 0, connDstVibFreq}, -851},
    {{0, 0, connDstVibDelay}, -7973},
    {{0, 0, connDstEG1Delay}, dlsZeroTime},
    {{0, 0, connDstEG1Attack}, dlsZeroTime},
    {{0, 0, connDstEG1Hold}, dlsZeroTime},
    {{0, 0, connDstEG1Decay}, dlsZeroTime},
    {{0, 0, connDstEG1Release}, dlsZeroTime},
    {{0, 0, connDstEG1Sustain}, 1000},
    {{0, 0, connDstEG2Delay}, dlsZeroTime},
    {{0, 0, connDstEG2Attack}, dlsZeroTime},
    {{0, 0, connDstEG2Hold}, dlsZeroTime},
    {{0, 0, connDstEG2Decay}, dlsZeroTime},
    {{0, 0, connDstEG2Release}, dlsZeroTime},
    {{0, 0, connDstEG2Sustain}, 1000},
    {{0, 0, connDstFilterFc}, dlsFilterDisabled},
    {{connSrcKey, 0, connDstPitch}, 12800},
};

struct Articulation {
  std::map<Connection, int> values;
  bool given = false;

  int get(uint16_t src, uint16_t ctl, uint16_t dst) const {
    const Connection key(src, ctl, dst);
    if (auto v = values.find(key); v != values.end()) return v->second;
    return find(dlsDefaults, key).value_or(0);
  }
  void read(Bytes list);
  void toZone(Zone& zone) const;
};

void Articulation::read(Bytes list) {
  for (const Chunk& c : chunks(list)) {
    if (c.id == "cdl " && !cdl(c.body)) return;
    if ((c.id != "art1" && c.id != "art2") || c.body.size() < 8) continue;
    given = true;
    uint32_t head = le<uint32_t>(&c.body[0]);
    if (head < 8 || head > c.body.size()) head = 8;
    Bytes rest = c.body.subspan(head);
    for (uint32_t n = le<uint32_t>(&c.body[4]); n && rest.size() >= 12; n--) {
      const uint8_t* p = rest.data();
      values[{le<uint16_t>(p), le<uint16_t>(p + 2), le<uint16_t>(p + 4)}] = sle32(p + 8) >> 16;
      rest = rest.subspan(12);
    }
  }
}

void Articulation::toZone(Zone& zone) const {
  struct Plain {
    Gen gen;
    uint16_t src, dst;
  };
  for (auto [gen, src, dst] : std::initializer_list<Plain>{
           {genModLfoFreq, 0, connDstLFOFreq},
           {genVibLfoFreq, 0, connDstVibFreq},
           {genModLfoToFilterFc, connSrcLFO, connDstFilterFc},
           {genModEnvToFilterFc, connSrcEG2, connDstFilterFc},
           {genModLfoToPitch, connSrcLFO, connDstPitch},
           {genVibLfoToPitch, connSrcVibrato, connDstPitch},
           {genModEnvToPitch, connSrcEG2, connDstPitch},
           {genFineTune, 0, connDstPitch},
           {genModLfoToVolume, connSrcLFO, connDstGain},
           {genPan, 0, connDstPan},
           {genReverbSend, 0, connDstReverb},
           {genChorusSend, 0, connDstChorus},
       })
    zone.put(gen, get(src, 0, dst));
  zone.put(genScaleTuning, get(connSrcKey, 0, connDstPitch) / 128.);
  zone.put(genFilterQ, std::max(0, get(0, 0, connDstFilterQ)));
  if (const int fc = get(0, 0, connDstFilterFc); fc != dlsFilterDisabled) zone.put(genFilterFc, fc);

  auto time = [&](uint16_t dst) { return double(std::max(get(0, 0, dst), kShortest)); };
  for (auto [gen, dst] : {std::pair{genModLfoDelay, connDstLFODelay},
                          {genVibLfoDelay, connDstVibDelay},
                          {genVolEnvDelay, connDstEG1Delay},
                          {genVolEnvAttack, connDstEG1Attack},
                          {genVolEnvRelease, connDstEG1Release},
                          {genModEnvDelay, connDstEG2Delay},
                          {genModEnvAttack, connDstEG2Attack},
                          {genModEnvRelease, connDstEG2Release}})
    zone.put(gen, time(dst));
  for (auto [gen, dst] :
       {std::pair{genVolEnvSustain, connDstEG1Sustain}, {genModEnvSustain, connDstEG2Sustain}})
    zone.put(gen, std::clamp(1000 - get(0, 0, dst), 0, 1000));

  // High keys have shorter times, counted from key 60 instead of key 0.
  struct Scaled {
    Gen gen, byKey;
    uint16_t dst;
  };
  for (auto [gen, byKey, dst] :
       std::initializer_list<Scaled>{{genVolEnvHold, genKeyToVolEnvHold, connDstEG1Hold},
                                     {genVolEnvDecay, genKeyToVolEnvDecay, connDstEG1Decay},
                                     {genModEnvHold, genKeyToModEnvHold, connDstEG2Hold},
                                     {genModEnvDecay, genKeyToModEnvDecay, connDstEG2Decay}}) {
    const double scale = get(connSrcKey, 0, dst) / 128.;
    zone.put(gen, 60 * scale + time(dst));
    zone.put(byKey, -scale);
  }

  struct Modulated {
    uint16_t src, ctl, dst;
    uint16_t from;
    Gen gen;
  };
  constexpr uint16_t wheel = 0x0081, pressure = 0x000D, velocity = 0x0002, key = 0x0003;
  for (auto [src, ctl, dst, from, gen] : std::initializer_list<Modulated>{
           {connSrcVibrato, connSrcCC1, connDstPitch, wheel, genVibLfoToPitch},
           {connSrcVibrato, connSrcChanPress, connDstPitch, pressure, genVibLfoToPitch},
           {connSrcLFO, connSrcCC1, connDstPitch, wheel, genModLfoToPitch},
           {connSrcLFO, connSrcChanPress, connDstPitch, pressure, genModLfoToPitch},
           {connSrcLFO, connSrcCC1, connDstFilterFc, wheel, genModLfoToFilterFc},
           {connSrcLFO, connSrcChanPress, connDstFilterFc, pressure, genModLfoToFilterFc},
           {connSrcLFO, connSrcCC1, connDstGain, wheel, genModLfoToVolume},
           {connSrcLFO, connSrcChanPress, connDstGain, pressure, genModLfoToVolume},
           {connSrcVelocity, 0, connDstFilterFc, velocity, genFilterFc},
           {connSrcKey, 0, connDstFilterFc, key, genFilterFc},
           {connSrcVelocity, 0, connDstEG1Attack, velocity, genVolEnvAttack},
           {connSrcVelocity, 0, connDstEG2Attack, velocity, genModEnvAttack}})
    if (const int amount = get(src, ctl, dst))
      zone.Mods.push_back({.Src = from, .Dest = gen, .Amount = double(amount)});
}

// ---- Waves ----

struct Wave {
  int64_t start = 0, n = 0;  // frames of the bank
  uint32_t rate = 0;
  int unity = 60, fine = 0;  // the key that it is, and cents
  int gain = 0;              // centibels, at most 0
  uint32_t loopStart = 0, loopLength = 0, loopType = 0;

  void readWsmp(Bytes b);
};

void Wave::readWsmp(Bytes b) {
  if (b.size() < 20) return;
  const uint32_t head = le<uint32_t>(&b[0]);
  if (const int key = le<uint16_t>(&b[4]); key <= 127) unity = key;
  fine = int16_t(le<uint16_t>(&b[6]));
  gain = std::min(sle32(&b[8]) >> 16, 0);
  loopLength = 0;
  if (le<uint32_t>(&b[16]) == 0 || head < 20 || b.size() < 16 || head > b.size() - 16) return;
  loopType = le<uint32_t>(&b[head + 4]);
  loopStart = le<uint32_t>(&b[head + 8]);
  loopLength = le<uint32_t>(&b[head + 12]);
}

class Loader {
 public:
  base::Result<std::shared_ptr<const Bank>> load(Bytes data);

 private:
  base::Err dlsWaves(Bytes pool, Bytes table);
  base::Result<std::optional<Wave>> dlsWave(Bytes list);
  void dlsInstrument(Bytes list);
  std::optional<Zone> dlsRegion(Bytes list, const Articulation& instrument);

  std::shared_ptr<Bank> bank_ = std::make_shared<Bank>();
  size_t spare_ = 0;                               // frames that it may still get
  size_t unread_ = 0;                              // bytes of waves that are still looked at
  std::map<uint32_t, std::optional<Wave>> waves_;  // by their place in the pool
  std::vector<const std::optional<Wave>*> pool_;   // as regions count them
};

// None, if there is no room for it.
base::Result<std::optional<Wave>> Loader::dlsWave(Bytes list) {
  Wave wave;
  Bytes frames;
  int bits = 0, channels = 0;
  for (const Chunk& c : chunks(list)) {
    if (c.id == "fmt " && c.body.size() >= 16) {
      bits = le<uint16_t>(&c.body[0]) == 1 ? le<uint16_t>(&c.body[14]) : 0;
      channels = le<uint16_t>(&c.body[2]);
      wave.rate = le<uint32_t>(&c.body[4]);
    }
    if (c.id == "data") frames = c.body;
    if (c.id == "wsmp") wave.readWsmp(c.body);
  }
  if ((bits != 8 && bits != 16) || channels != 1)
    return base::Err("only mono 8 and 16-bit PCM waves can play");
  const size_t size = frames.size() / (bits / 8);
  if (size > spare_) return std::optional<Wave>();
  spare_ -= size;

  std::vector<int16_t>& data = bank_->data;
  wave.start = std::ssize(data);
  wave.n = int64_t(size);
  for (size_t i = 0; i < size; i++)
    data.push_back(int16_t(bits == 8 ? (frames[i] - 128) * 256 : le<uint16_t>(&frames[2 * i])));
  data.resize(data.size() + kGap);
  return std::optional(wave);
}

base::Err Loader::dlsWaves(Bytes pool, Bytes table) {
  std::vector<uint32_t> offsets;
  if (table.size() >= 8) {
    uint32_t head = le<uint32_t>(&table[0]);
    if (head < 8 || head > table.size()) head = 8;
    const size_t fit = (table.size() - head) / 4;
    for (size_t i = 0; i < std::min<size_t>(le<uint32_t>(&table[4]), fit); i++)
      offsets.push_back(le<uint32_t>(&table[head + 4 * i]));
  } else {
    for (const Chunk& c : chunks(pool))
      offsets.push_back(uint32_t(c.body.data() - 8 - pool.data()));
  }
  // Any number of cues may name one wave, or waves that overlap.
  for (size_t i = 0; i < offsets.size(); i++) {
    auto [slot, isnew] = waves_.try_emplace(offsets[i]);
    pool_.push_back(&slot->second);
    if (!isnew || offsets[i] >= pool.size() || pool.size() - offsets[i] < 12) continue;
    const Bytes rest = pool.subspan(offsets[i]);
    const size_t size = std::min<size_t>(le<uint32_t>(&rest[4]), rest.size() - 8);
    const Chunk chunk{base::textof(rest.first(4)), rest.subspan(8, size)};
    if (!chunk.list("wave") || size > unread_) continue;
    unread_ -= size;
    auto wave = dlsWave(chunk.items());
    if (!wave) return base::wrap(fmt::format("wave {} of the DLS bank", i), wave.err());
    slot->second = *wave;
  }
  return {};
}

// ---- Instruments ----

std::optional<Zone> Loader::dlsRegion(Bytes list, const Articulation& instrument) {
  Bytes head, link, wsmp;
  Articulation own;
  for (const Chunk& c : chunks(list)) {
    if (c.id == "cdl " && !cdl(c.body)) return {};
    if (c.id == "rgnh") head = c.body;
    if (c.id == "wlnk") link = c.body;
    if (c.id == "wsmp") wsmp = c.body;
    if (c.list("lart") || c.list("lar2")) own.read(c.items());
  }
  if (head.size() < 12 || link.size() < 12) return {};
  const uint32_t index = le<uint32_t>(&link[8]);
  if (index >= pool_.size() || !*pool_[index]) return {};
  Wave wave = **pool_[index];
  wave.readWsmp(wsmp);

  Zone zone;
  auto word = [&](size_t at) { return int(le<uint16_t>(&head[at])); };
  zone.KeyLo = word(0);
  zone.KeyHi = std::min(word(2), 127);
  zone.VelLo = word(4);
  zone.VelHi = word(6);
  if (zone.VelHi == 0 || zone.VelHi > 127) {
    zone.VelLo = 0;
    zone.VelHi = 127;
  }
  Sample sample{.Name = fmt::format("wave {}", index),
                .Start = wave.start,
                .End = wave.start + wave.n,
                .Rate = wave.rate,
                .OriginalKey = wave.unity,
                .Correction = wave.fine};
  if (wave.loopLength) {
    sample.LoopStart = wave.start + wave.loopStart;
    sample.LoopEnd = sample.LoopStart + wave.loopLength;
    zone.put(genSampleModes, wave.loopType == 1 ? loopTilRelease : loopAlways);
  }
  zone.Sample = &bank_->Samples.emplace_back(std::move(sample));
  if (const int group = word(10)) zone.put(genExclusiveClass, group);
  zone.put(genAttenuation, -wave.gain);
  (own.given ? own : instrument).toZone(zone);
  return zone;
}

void Loader::dlsInstrument(Bytes list) {
  Bytes head;
  std::optional<Bytes> regions;
  Articulation art;
  Instrument instrument;
  for (const Chunk& c : chunks(list)) {
    if (c.id == "cdl " && !cdl(c.body)) return;
    if (c.id == "insh") head = c.body;
    if (c.list("lrgn")) regions = c.items();
    if (c.list("lart") || c.list("lar2")) art.read(c.items());
    if (c.list("INFO"))
      for (const Chunk& text : chunks(c.items()))
        if (text.id == "INAM") instrument.Name = zstr(text.body);
  }
  if (head.size() < 12 || !regions) return;
  for (const Chunk& c : chunks(*regions))
    if (c.list("rgn ") || c.list("rgn2"))
      if (auto zone = dlsRegion(c.items(), art)) instrument.Zones.push_back(std::move(*zone));
  if (instrument.Zones.empty()) return;

  const uint32_t word = le<uint32_t>(&head[4]);
  const int msb = word >> 8 & 127;
  Preset preset{
      .bank = bank_.get(), .Name = instrument.Name, .Program = int(le<uint32_t>(&head[8]) & 127)};
  preset.Bank = word & dlsDrumBank || msb == 120 ? Bank::drumBank : msb == 121 ? 0 : msb;
  preset.Zones.resize(1);
  preset.Zones[0].Instrument = &bank_->Instruments.emplace_back(std::move(instrument));
  const Preset& made = bank_->Presets.emplace_back(std::move(preset));
  bank_->byProg.try_emplace(made.Bank * 128 + made.Program, &made);
}

base::Result<std::shared_ptr<const Bank>> Loader::load(Bytes data) {
  const Bytes file = riff::file(data, "DLS ");
  if (file.empty()) return base::Err("not a DLS bank: no RIFF DLS header");
  if (data.size() > MaxDLSFileSize) return base::Err("the DLS bank is over 256 MiB");
  spare_ = file.size();
  unread_ = 4 * file.size();
  bank_->Version = "DLS";

  std::optional<Bytes> instruments, pool;
  Bytes table;
  for (const Chunk& c : chunks(file.subspan(12))) {
    if (c.list("lins")) instruments = c.items();
    if (c.list("wvpl")) pool = c.items();
    if (c.id == "ptbl") table = c.body;
    if (!c.list("INFO")) continue;
    for (const Chunk& text : chunks(c.items())) {
      if (text.id == "INAM") bank_->Name = zstr(text.body);
      if (text.id == "ICOP") bank_->Copyright = zstr(text.body);
      if (text.id == "ICMT") bank_->Comment = zstr(text.body);
    }
  }
  if (!instruments || !pool)
    return base::Err("the DLS bank has no instruments (lins) or no waves (wvpl)");
  if (auto err = dlsWaves(*pool, table)) return err;
  for (const Chunk& c : chunks(*instruments))
    if (c.list("ins ")) dlsInstrument(c.items());
  if (bank_->Presets.empty()) return base::Err("the DLS bank has no instruments that can play");
  return std::shared_ptr<const Bank>(std::move(bank_));
}

}  // namespace

base::Result<std::shared_ptr<const Bank>> LoadDLS(std::span<const uint8_t> data) {
  return Loader().load(data);
}

constinit const Gens genDefaults = [] {
  Gens gens{};
  gens[genFilterFc] = 13500;
  for (int time : {genModLfoDelay, genVibLfoDelay, genModEnvDelay, genModEnvAttack, genModEnvHold,
                   genModEnvDecay, genModEnvRelease, genVolEnvDelay, genVolEnvAttack, genVolEnvHold,
                   genVolEnvDecay, genVolEnvRelease})
    gens[time] = kShortest;
  for (int key : {genKeynum, genVelocity, genOverrideRootKey}) gens[key] = -1;
  gens[genScaleTuning] = 100;
  return gens;
}();

}  // namespace zerovura::sf2
