// The first tick of a row reads its entries; the ticks after it move what slides and swings.
// Then each voice gets its volume, pan and pitch for the tick, from the envelopes and all that
// counts besides.
//
// A pattern is packed: an entry has only what differs from the last one of its channel. So a
// jump into a pattern reads all the rows before.

#include "zerovura/it/player.h"

#include <algorithm>
#include <bit>

#include "base/bytes.h"
#include "base/numbers.h"

namespace zerovura::it {
namespace {

constexpr uint64_t k32Bits = uint64_t(1) << 32;
constexpr uint64_t kAmigaClock = 14317456;

// Gives whether the envelope has ended.
bool updateEnvelope(const Envelope& e, EnvState& st, bool released) {
  if (st.tick < st.nextTick) {
    st.tick++;
    st.value = base::wrapadd(st.value, st.delta);
    return false;
  }
  const int n = st.curNode;
  const EnvNode node = e.node(n), next = e.node(n + 1);
  st.value = node.magnitude * 65536;

  const bool sustain = e.flags & Envelope::Sustain && !released;
  if (sustain || e.flags & Envelope::Loop) {
    if (n >= (sustain ? e.susEnd : e.loopEnd)) {
      st.curNode = sustain ? e.susBegin : e.loopBegin;
      st.tick = st.nextTick = int16_t(e.node(st.curNode).tick);
      return false;
    }
  }
  if (n + 1 >= e.num) return true;
  st.nextTick = int16_t(next.tick);
  st.tick = int16_t(node.tick + 1);
  const int ticks = std::max<uint16_t>(uint16_t(next.tick - node.tick), 1);
  st.delta = (next.magnitude - node.magnitude) * 65536 / ticks;
  st.curNode++;
  return false;
}

}  // namespace

Player::Player(const Module& module, int64_t rate, bool silent)
    : m(module),
      h(module.h),
      rate_(rate),
      silent_(silent),
      currentSpeed_(h.initialSpeed),
      tempo_(h.initialTempo),
      globalVolume_(h.globalVol) {
  for (int i = 0; i < kChannels; i++) {
    hc[i].slave = &sc[i];
    hc[i].hostChnNum = uint8_t(i);
    hc[i].chnPan = h.chnlPan[i] & 0x7F;
    hc[i].chnVol = h.chnlVol[i];
  }
  midiTranslate(nullptr, &sc[0], 0);
  midiState_ = 0;
}

int64_t Player::tickFrames() {
  const double frames = double(rate_) * 2.5 / std::max<uint16_t>(tempo_, 31);
  constexpr uint32_t kOne = 1u << 31;
  const auto fixed = int64_t(frames * kOne + 0.5);
  currFrac_ += uint32_t(fixed % kOne);
  const bool more = currFrac_ >= kOne;
  if (more) currFrac_ -= kOne;
  return fixed / kOne + more;
}

uint8_t Player::random() {
  const uint16_t s1 = randSeed1_, s2 = randSeed2_, swapped = base::swapped(s2);
  const auto mixed = uint16_t(std::rotl(uint16_t(s1 + s2), s2 & 15) ^ s2);
  randSeed2_ = uint16_t(swapped + 2 * s2);
  randSeed1_ = uint16_t(mixed - randSeed2_ - ((swapped + s2) & 1));
  return uint8_t(randSeed1_);
}

// ---- The sequence ----

void Player::update() {
  newRow = false;
  if (silent_) return updateData();
  for (SlaveChn& v : sc) {
    if (!v.is(SlaveChn::On)) continue;
    if (v.vol != v.volSet) v.setVol(v.volSet);
    if (v.frequency != v.frequencySet) {
      v.frequency = v.frequencySet;
      v.flags |= SlaveChn::FreqChanged;
    }
  }
  updateData();
  for (SlaveChn& v : sc) {
    if (!v.is(SlaveChn::On)) continue;
    if (recalcAll_) v.flags |= SlaveChn::RecalcPan | SlaveChn::RecalcVol;
    if (instrumentMode()) {
      updateInstrument(v);
    } else {
      updateSample(v);
    }
    updateAutoVibrato(v);
  }
  recalcAll_ = false;
}

void Player::updateData() {
  if (--currentTick_) {
    for (HostChn& c : hc) {
      if (c.voice() && c.is(HostChn::VolEffectTicks)) volumeEffect(c);
      if (c.is(HostChn::TickEffectAlways) || (c.is(HostChn::TickEffectWhileOn) && c.voice()))
        command(c);
    }
    return;
  }
  currentTick_ = currentSpeed_;

  if (--rowDelay_) {  // the commands come again, but not the notes
    for (HostChn& c : hc) {
      if (!c.is(HostChn::RowUpdated) || !c.has(HostChn::Cmd)) continue;
      const uint8_t mask = c.notePackMask;
      c.notePackMask &= HostChn::Cmd;
      initCommand(c);
      c.notePackMask = mask;
    }
    return;
  }
  rowDelay_ = 1;
  rowDelayOn_ = false;
  if (++processRow_ >= numberOfRows_) nextOrder();
  currentRow = processRow_;
  updateNoteData();
}

void Player::nextOrder() {
  // The reader has made sure that there is a pattern to come to.
  uint16_t order = processOrder_ + 1;
  while (order >= m.orders.size() || m.orders[order] >= kPatterns)
    order = order < m.orders.size() && m.orders[order] == 254 ? order + 1 : 0;
  currentPattern = m.orders[order];
  currentOrder = processOrder_ = order;
  processRow_ = breakRow_;
  breakRow_ = 0;
}

void Player::updateNoteData() {
  patternLooping_ = false;
  decodeExpectedRow_++;
  if (currentPattern != decodeExpectedPattern_ || currentRow != decodeExpectedRow_)
    updateGOTONote();
  for (HostChn& c : hc)
    c.flags &= ~(HostChn::TickEffectWhileOn | HostChn::TickEffectAlways | HostChn::RowUpdated |
                 HostChn::VolEffectTicks);
  newRow = std::ranges::all_of(hc, [](const HostChn& c) { return c.pattLoopCount == 0; });

  while (HostChn* c = readEntry()) {
    if (c->is(HostChn::RowUpdated)) continue;  // a damaged row can have thousands for a channel
    c->cmd = c->has(HostChn::Cmd) ? c->oldCmd : 0;
    c->cmdVal = c->has(HostChn::Cmd) ? c->oldCmdVal : 0;
    preInitCommand(*c);
  }
}

void Player::updateGOTONote() {
  decodeExpectedPattern_ = currentPattern;
  const Pattern& pattern = m.patt[currentPattern];
  pattData_ = pattern.data;
  pattOff_ = 0;
  numberOfRows_ = pattern.data.empty() ? 64 : pattern.rows;
  if (processRow_ >= numberOfRows_) processRow_ = 0;
  decodeExpectedRow_ = currentRow = processRow_;
  for (int row = 0; row < processRow_; row++)
    while (readEntry()) {
    }
}

// None at the row's end.
HostChn* Player::readEntry() {
  entries++;
  const uint8_t byte = nextByte();
  if (!byte) return nullptr;
  HostChn& c = hc[(byte - 1) & 63];
  if (byte & 0x80) c.notePackMask = nextByte();
  if (c.has(0x01)) c.rawNote = nextByte();
  if (c.has(0x02)) c.ins = nextByte();
  if (c.has(0x04)) c.rawVolColumn = nextByte();
  if (c.has(0x08)) {
    c.oldCmd = nextByte();
    c.oldCmdVal = nextByte();
  }
  return &c;
}

void Player::preInitCommand(HostChn& c) {
  if (c.has(HostChn::Note | HostChn::Ins)) {
    c.translatedNote = c.rawNote;
    c.smp = c.ins;
    if (instrumentMode() && c.rawNote < 120 && c.ins >= 1 && c.ins <= kInstruments) {
      const Instrument& ins = m.ins[c.ins - 1];
      const uint16_t entry = ins.smpNoteTable[c.rawNote];
      c.translatedNote = uint8_t(entry);
      c.smp = uint8_t(entry >> 8);
      if (ins.midiChn && ins.midiChn <= 128) {
        c.smp = HostChn::MidiNote;
        c.midiChn = ins.midiChn == 17 ? (c.hostChnNum & 15) + 1 : ins.midiChn;
        c.midiProg = ins.midiProg;
      }
      if (!c.smp) return;
    }
  }
  initCommand(c);
  c.flags |= HostChn::RowUpdated;
  muteDisabled(c);
}

void Player::muteDisabled(HostChn& c) {
  if (h.chnlPan[c.hostChnNum] & 0x80 && c.voice()) c.slave->flags |= SlaveChn::Muted;
}

// ---- Voices ----

void Player::updateInstrument(SlaveChn& v) {
  if (v.ins && v.insNum != 255) updateEnvelopes(v, *v.ins);
  if (v.is(SlaveChn::RecalcVol)) {
    uint32_t t = uint16_t(uint32_t(v.vol) * v.chnVol * v.fadeOut / 128);
    t = uint16_t(t * v.smpVol / 128);
    t = uint16_t(t * uint16_t(v.volEnv.value / 256) / 16384);
    setFinalVol(v, t);
  }
  if (v.is(SlaveChn::RecalcPan)) {
    const int middle = v.pan - 32, envelope = int8_t(v.panEnv.value >> 16);
    setFinalPan(v, int8_t(middle + (envelope * (32 - std::abs(middle)) >> 5)));
  }
}

void Player::updateSample(SlaveChn& v) {
  if (v.is(SlaveChn::RecalcVol)) setFinalVol(v, uint32_t(v.vol) * v.chnVol * v.smpVol / 16);
  if (v.is(SlaveChn::RecalcPan)) setFinalPan(v, v.pan - 32);
}

void Player::setFinalVol(SlaveChn& v, uint32_t volume) {
  v.flags = (v.flags & ~SlaveChn::RecalcVol) | SlaveChn::RecalcFinalVol;
  v.finalVol32768 = uint16_t(volume * globalVolume_ / 128);
  v.finalVol128 = uint8_t(v.finalVol32768 / 256);
}

void Player::setFinalPan(SlaveChn& v, int fromMiddle) {
  v.flags = (v.flags & ~SlaveChn::RecalcPan) | SlaveChn::PanChanged;
  v.finalPan =
      v.pan == SlaveChn::Surround ? v.pan : uint8_t((fromMiddle * (h.panSep / 2) >> 6) + 32);
}

void Player::updateEnvelopes(SlaveChn& v, const Instrument& ins) {
  const bool released = v.is(SlaveChn::NoteOff);

  if (v.is(SlaveChn::PitchEnvOn) && updateEnvelope(ins.pitchEnv, v.pitchEnv, released))
    v.flags &= ~SlaveChn::PitchEnvOn;
  if (ins.pitchEnv.flags & Envelope::Filter) {
    int filter = (v.pitchEnv.value >> 14) + 128;
    if (filter == 256) filter = 255;
    if (filter < 0 || filter > 255) filter--;
    v.midiBank = uint16_t((v.midiBank & 0xFF00) | uint8_t(filter));
    v.flags |= SlaveChn::RecalcFinalVol;
  } else if (const auto up = int16_t(v.pitchEnv.value >> 11)) {
    pitchSlideUpLinear(v, up);
  }

  if (v.is(SlaveChn::PanEnvOn)) {
    v.flags |= SlaveChn::RecalcPan;
    if (updateEnvelope(ins.panEnv, v.panEnv, released)) v.flags &= ~SlaveChn::PanEnvOn;
  }

  bool off = false;
  if (v.is(SlaveChn::VolEnvOn)) {
    v.flags |= SlaveChn::RecalcVol;
    if (updateEnvelope(ins.volEnv, v.volEnv, released)) {
      v.flags &= ~SlaveChn::VolEnvOn;
      off = uint8_t(v.volEnv.value >> 16) == 0;
      if (!off) v.flags |= SlaveChn::Fading;
    } else if (released && ins.volEnv.flags & Envelope::Loop) {
      v.flags |= SlaveChn::Fading;
    }
  } else if (released) {
    v.flags |= SlaveChn::Fading;
  }
  if (v.is(SlaveChn::Fading) && !off) {
    v.fadeOut = uint16_t(std::max(v.fadeOut - ins.fadeOut, 0));
    v.flags |= SlaveChn::RecalcVol;
    off = v.fadeOut == 0;
  }
  if (!off) return;
  if (!v.background()) {
    v.hostChnNum |= SlaveChn::Background;
    v.host->flags &= ~HostChn::ChanOn;
  }
  v.flags |= SlaveChn::NoteStop | SlaveChn::RecalcVol;
}

void Player::updateAutoVibrato(SlaveChn& v) {
  if (!v.smpPtr || !v.smpPtr->avDepth) return;
  const Sample& s = *v.smpPtr;
  v.autoVibratoDepth += s.avRate;
  if (v.autoVibratoDepth >> 8 > s.avDepth)
    v.autoVibratoDepth = uint16_t(s.avDepth << 8 | (v.autoVibratoDepth & 0xFF));
  if (!s.avSpeed) return;
  if (s.avWave != 3) v.autoVibratoPos += s.avSpeed;
  if (const int up = wave(s.avWave, v.autoVibratoPos) * (v.autoVibratoDepth >> 8) >> 6)
    pitchSlideUpLinear(v, up);
}

// Of all waves the fourth is noise.
int8_t Player::wave(uint8_t waveform, uint8_t pos) {
  if (waveform == 3) return int8_t((random() & 0x7F) - 64);
  return t_.fineSineData[(waveform * 256 + pos) % t_.fineSineData.size()];
}

// A note that slides out of all bounds ends.
bool Player::pitchSlideUp(HostChn& c, SlaveChn& v, int slide) {
  if (mode(Header::LinearSlides)) {
    pitchSlideUpLinear(v, slide);
    return true;
  }
  v.flags |= SlaveChn::FreqChanged;
  const uint64_t frequency = uint32_t(v.frequency), change = frequency * uint32_t(std::abs(slide));
  uint64_t to = k32Bits;
  if (slide >= 0 && change < kAmigaClock) {
    to = frequency * kAmigaClock / (kAmigaClock - change);
  } else if (slide < 0 && change < k32Bits) {
    uint64_t divisor = change + kAmigaClock, dividend = frequency * kAmigaClock;
    for (; divisor >= k32Bits; divisor /= 2) dividend /= 2;
    to = dividend / divisor;
  }
  if (to >= k32Bits) {
    v.flags |= SlaveChn::NoteStop;
    c.flags &= ~HostChn::ChanOn;
    return false;
  }
  v.frequency = int32_t(uint32_t(to));
  return true;
}

void Player::pitchSlideUpLinear(SlaveChn& v, int slide) {
  v.flags |= SlaveChn::FreqChanged;
  const auto& fine = slide < 0 ? t_.fineLinearSlideDownTable : t_.fineLinearSlideUpTable;
  const auto& table = slide < 0 ? t_.linearSlideDownTable : t_.linearSlideUpTable;
  const size_t by = std::abs(slide);
  const uint64_t factor = by < fine.size() ? fine[by] : by / 4 < table.size() ? table[by / 4] : 0;
  v.frequency = int32_t(uint32_t(factor * uint32_t(v.frequency) >> 16));
}

}  // namespace zerovura::it
