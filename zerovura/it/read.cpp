// A module is a head, the order of its patterns, and tables of where each instrument, sample
// and pattern lies. What is cut off at the end of a sample or of a text is silence or nothing;
// everything else has to be there.
//
// Instruments come in two layouts. The older one has a volume envelope only.

#include <algorithm>
#include <optional>

#include "base/bytes.h"
#include "zerovura/it/compressed.h"
#include "zerovura/it/it.h"
#include "zerovura/music/text.h"

namespace zerovura::it {
namespace {

using Bytes = std::span<const uint8_t>;
using base::ByteReader;

constexpr base::ErrorValue kShort{"it: the file ends early"};
constexpr size_t kOrders = 192, kMostMessage = 8000;

Bytes from(Bytes file, size_t offset) { return file.subspan(std::min(offset, file.size())); }

void setDefaultMIDIData(MidiData& d) {
  d.fill(0);
  auto put = [&](size_t at, std::string_view text) { std::ranges::copy(text, &d[at]); };
  put(0, "FF");
  put(32, "FC");
  put(96, "9c n v");
  put(128, "9c n 0");
  put(224, "Bc 0 a 20 b");
  put(256, "Cc p");
  put(kParameterMacros, "F0F000z");
  for (int i = 0; i < 16; i++) put(kFixedMacros + 32 * i, fmt::format("F0F001{:02X}", 8 * i));
}

Envelope readEnvelope(ByteReader& r) {
  Envelope e;
  for (uint8_t* field : {&e.flags, &e.num, &e.loopBegin, &e.loopEnd, &e.susBegin, &e.susEnd})
    *field = r.u8();
  for (EnvNode& node : e.nodes) node = {int8_t(r.u8()), r.le<uint16_t>()};
  r.skip(1);
  return e;
}

void readOldEnvelope(ByteReader& r, Envelope& e) {
  r.skip(200);
  while (e.num < e.nodes.size()) {
    const uint8_t tick = r.u8(), magnitude = r.u8();
    if (tick == 0xFF && magnitude == 0xFF) break;
    e.nodes[e.num++] = {int8_t(magnitude), tick};
  }
}

bool loadInstrument(ByteReader r, Instrument& ins, bool old) {
  r.skip(17);
  if (old) {
    Envelope& e = ins.volEnv;
    for (uint8_t* field : {&e.flags, &e.loopBegin, &e.loopEnd, &e.susBegin, &e.susEnd})
      *field = r.u8();
    r.skip(2);
    ins.fadeOut = uint16_t(2 * r.le<uint16_t>());
    ins.nna = r.u8();
    ins.dct = r.u8();
    r.skip(4);
  } else {
    ins.nna = r.u8();
    ins.dct = r.u8();
    ins.dca = r.u8();
    ins.fadeOut = r.le<uint16_t>();
    ins.pitchPanSep = int8_t(r.u8());
    ins.pitchPanCenter = r.u8();
    ins.globVol = r.u8();
    ins.defPan = r.u8();
    ins.randVol = int8_t(r.u8());
    ins.randPan = r.u8();
    r.skip(4);
  }
  const Bytes name = r.take(26);
  if (!name.empty()) ins.name = music::TextToZero(name.first(25));
  if (old) {
    r.skip(6);
  } else {
    for (uint8_t* field : {&ins.filterCutoff, &ins.filterResonance, &ins.midiChn, &ins.midiProg})
      *field = r.u8();
    ins.midiBank = r.le<uint16_t>();
  }
  for (uint16_t& note : ins.smpNoteTable) note = r.le<uint16_t>();
  if (old) {
    readOldEnvelope(r, ins.volEnv);
  } else {
    for (Envelope* e : {&ins.volEnv, &ins.panEnv, &ins.pitchEnv}) *e = readEnvelope(r);
  }
  return !r.truncated();
}

// Gives where its data lies.
uint32_t readSampleHead(ByteReader& r, Sample& s) {
  r.skip(17);
  s.globVol = r.u8();
  s.flags = r.u8();
  s.vol = r.u8();
  const Bytes name = r.take(26);
  if (!name.empty()) s.name = music::TextToZero(name.first(25));
  s.cvt = r.u8();
  s.defPan = r.u8();
  for (uint32_t* field : {&s.length, &s.loopBegin, &s.loopEnd, &s.c5Speed, &s.susBegin, &s.susEnd})
    *field = r.le<uint32_t>();
  const uint32_t data = r.le<uint32_t>();
  for (uint8_t* field : {&s.avSpeed, &s.avDepth, &s.avRate, &s.avWave}) *field = r.u8();
  return data;
}

// Whether its data is stored in a way that Impulse Tracker writes.
bool readable(const Sample& s) {
  const bool compressed = s.flags & Sample::Compressed;
  return s.length && !(s.cvt & ~(Sample::Signed | Sample::Delta)) &&
         (compressed || !(s.cvt & Sample::Delta));
}

std::vector<int16_t> plain(ByteReader& r, const Sample& s) {
  const size_t width = s.flags & Sample::Is16Bit ? 2 : 1;
  const Bytes bytes = r.take(std::min<size_t>(s.length * width, r.left()));
  std::vector<int16_t> data(bytes.size() / width);
  for (size_t i = 0; i < data.size(); i++)
    data[i] = width == 2 ? int16_t(base::le<uint16_t>(&bytes[2 * i])) : int8_t(bytes[i]);
  return data;
}

void readData(ByteReader r, Sample& s) {
  const bool wide = s.flags & Sample::Is16Bit;
  for (int side = 0; side < (s.flags & Sample::Stereo ? 2 : 1); side++) {
    s.data[side] = s.flags & Sample::Compressed ? decompress(r, s) : plain(r, s);
    const uint16_t flip = s.cvt & Sample::Signed ? 0 : 0x8000;
    for (int16_t& value : s.data[side]) value = int16_t((wide ? value : value * 256) ^ flip);
  }
}

// Calls `use` for the channel of each entry.
template <typename Use>
void eachEntry(Bytes packed, Use use) {
  std::array<uint8_t, kChannels> masks = {};
  ByteReader r(packed);
  while (r.left()) {
    const uint8_t byte = r.u8();
    if (!byte) continue;
    const int channel = (byte - 1) & 63;
    use(channel);
    uint8_t& mask = masks[channel];
    if (byte & 0x80 && r.left()) mask = r.u8();
    r.skip((mask & 1) + (mask >> 1 & 1) + (mask >> 2 & 1) + 2 * (mask >> 3 & 1));
  }
}

}  // namespace

music::Opened Module::Parse(const music::Data& data) {
  const Bytes file = *data;
  if (!base::textof(file).starts_with("IMPM"))
    return music::Err("it: not an Impulse Tracker module");
  auto module = std::make_shared<Module>();
  Module& m = *module;
  Header& h = m.h;

  // The head.
  ByteReader r(file);
  r.skip(4);
  if (const Bytes name = r.take(25); !name.empty()) h.songName = music::TextToZero(name);
  r.skip(3);
  for (uint16_t* field :
       {&h.ordNum, &h.insNum, &h.smpNum, &h.patNum, &h.cwtv, &h.cmwt, &h.flags, &h.special})
    *field = r.le<uint16_t>();
  for (uint8_t* field : {&h.globalVol, &h.mixVolume, &h.initialSpeed, &h.initialTempo, &h.panSep})
    *field = r.u8();
  r.skip(1);
  const size_t messageSize = std::min<size_t>(r.le<uint16_t>(), kMostMessage);
  const size_t messageAt = r.le<uint32_t>();
  r.skip(4);
  for (uint8_t& pan : h.chnlPan) pan = r.u8();
  for (uint8_t& volume : h.chnlVol) volume = r.u8();
  if (r.truncated()) return kShort;
  if (h.ordNum > 257 || h.insNum > kInstruments || h.smpNum > kSamples || h.patNum > kPatterns)
    return music::Err("it: more orders, instruments, samples or patterns than Impulse Tracker has");
  h.initialTempo = std::max<uint8_t>(h.initialTempo, 31);

  // The last order is never read.
  m.orders.fill(255);
  for (int i = 0; i < h.ordNum - 1; i++) m.orders[i] = r.u8();
  if (r.truncated()) return kShort;
  const auto first = std::ranges::find_if(m.orders, [](uint8_t order) { return order != 254; });
  if (first == m.orders.end() || *first >= kPatterns)
    return music::Err("it: the order list has no pattern to play");

  // What follows the tables.
  const size_t tables = kOrders + h.ordNum;
  ByteReader rest(from(file, tables + 4 * (h.insNum + h.smpNum + h.patNum)));
  if (h.special & Header::History) rest.skip(8 * rest.le<uint16_t>());
  setDefaultMIDIData(m.midiData);
  if (h.special & Header::Midi)
    std::ranges::copy(rest.take(std::min(rest.left(), m.midiData.size())), m.midiData.begin());
  if (h.special & Header::Message && messageAt) {
    const Bytes text = from(file, messageAt);
    m.message = music::Text(text.first(std::min(messageSize, text.size())));
  }

  // What the next entry of the tables points at: nothing, where it is 0, and no value where it
  // lies beyond the end.
  ByteReader table(from(file, tables));
  auto next = [&]() -> std::optional<Bytes> {
    const uint32_t offset = table.le<uint32_t>();
    if (table.truncated() || offset >= file.size()) return {};
    return offset ? from(file, offset) : Bytes();
  };
  for (int i = 0; i < h.insNum; i++) {
    const auto at = next();
    if (!at || (!at->empty() && !loadInstrument(ByteReader(*at), m.ins[i], h.cmwt < 0x200)))
      return kShort;
  }
  std::array<uint32_t, kSamples> sound = {};
  for (int i = 0; i < h.smpNum; i++) {
    const auto at = next();
    if (!at) return kShort;
    if (at->empty()) continue;
    ByteReader head(*at);
    sound[i] = readSampleHead(head, m.smp[i]);
    if (head.truncated()) return kShort;
  }
  uint64_t frames = 0;
  for (int i = 0; i < h.smpNum; i++) {
    Sample& s = m.smp[i];
    if (!sound[i] || !(s.flags & Sample::HasData)) continue;
    if (sound[i] >= file.size()) return kShort;
    if (!readable(s)) continue;
    frames += s.length;
    if (frames > 16 * file.size()) return music::Err("it: a sample longer than the file can hold");
    readData(ByteReader(from(file, sound[i])), s);
  }
  for (int i = 0; i < h.patNum; i++) {
    const auto at = next();
    if (!at) return kShort;
    if (at->empty()) continue;
    ByteReader pattern(*at);
    const size_t size = pattern.le<uint16_t>();
    m.patt[i].rows = pattern.le<uint16_t>();
    if (size && m.patt[i].rows) {
      pattern.skip(4);
      const Bytes packed = pattern.take(size);
      m.patt[i].data.assign(packed.begin(), packed.end());
    }
    if (pattern.truncated()) return kShort;
  }
  for (const Pattern& pattern : m.patt)
    eachEntry(pattern.data, [&](int channel) { m.usedChannels.set(channel); });

  m.describe();
  return music::Opened(module);
}

}  // namespace zerovura::it
