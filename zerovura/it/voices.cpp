// A new note needs a voice. In sample mode each channel has one of its own, and 64 places
// further on the last note fades. In instrument mode any voice will do, and the instrument of
// the last note decides whether that one ends or sounds on in the background. There a new
// note may end others like it; and when no voice is free, it takes one that will be missed
// least: a quiet one in the background, of a sample or a channel that has several.

#include <algorithm>

#include "zerovura/it/player.h"

namespace zerovura::it {

SlaveChn* Player::allocateChannel(HostChn& c, uint8_t& hcFlags) {
  lastSlave_ = nullptr;
  if (silent_) return nullptr;
  if (!instrumentMode() || c.ins == 255) return allocateChannelSample(c, hcFlags);
  if (!c.ins || c.ins > kInstruments) return nullptr;
  const Instrument& ins = m.ins[c.ins - 1];
  if (hcFlags & HostChn::ChanOn) newNoteAction(c, ins);
  SlaveChn* v = freeVoice();
  if (!v) v = stealVoice(c);
  if (v) return allocateChannelInstrument(c, *v, ins, hcFlags);
  hcFlags &= ~HostChn::ChanOn;
  return nullptr;
}

// Ends the channel's last note as its instrument says, or lets it sound on. Then notes like
// the new one get the new instrument's action, one after the other.
void Player::newNoteAction(HostChn& c, const Instrument& ins) {
  SlaveChn* v = c.slave;
  if (v->insNum == c.ins) lastSlave_ = v;
  int action = v->nna;
  while (v) {
    v->hostChnNum |= SlaveChn::Background;
    if (!action || !v->volSet || !v->chnVol || !v->smpVol) {
      v->flags |= SlaveChn::NoteStop;
      return;
    }
    if (action == 2) {
      v->flags |= SlaveChn::NoteOff;
      getLoopInformation(*v);
    } else if (action > 2) {
      v->flags |= SlaveChn::Fading;
    }
    v = duplicateCheck(c, ins);
    if (v && ins.dca) v->dct = v->dca = 0;  // so it is not found again
    action = ins.dca ? ins.dca + 1 : 0;
  }
}

SlaveChn* Player::duplicateCheck(const HostChn& c, const Instrument& ins) {
  if (!ins.dct || c.smp == HostChn::MidiNote) return nullptr;
  for (SlaveChn& v : sc) {
    if (!v.is(SlaveChn::On) || v.hostChnNum != (c.hostChnNum | SlaveChn::Background)) continue;
    if (v.insNum != c.ins || v.dca != ins.dca) continue;
    if (ins.dct == 1 ? v.note == c.rawNote : ins.dct == 3 || v.smp == c.smp - 1) return &v;
  }
  return nullptr;
}

SlaveChn* Player::freeVoice() {
  const auto free = std::ranges::find_if(sc, [](const SlaveChn& v) { return !v.is(SlaveChn::On); });
  return free == sc.end() ? nullptr : &*free;
}

SlaveChn* Player::stealVoice(const HostChn& c) {
  std::array<int, 256> ofSample = {};
  std::array<int, kChannels> ofChannel = {};
  for (const SlaveChn& v : sc) {
    ofSample[v.smp]++;
    ofChannel[v.hostChnNum & 63]++;
  }
  // The first of the quietest in the background that `use` allows.
  auto quietest = [&](auto use) {
    SlaveChn* found = nullptr;
    for (SlaveChn& v : sc)
      if (v.background() && use(v) && (!found || v.finalVol128 < found->finalVol128)) found = &v;
    return found;
  };
  auto playing = [](int smp) { return [smp](const SlaveChn& v) { return v.smp == smp; }; };

  const auto most = std::max_element(ofSample.begin(), ofSample.begin() + kSamples);
  if (*most > 2)
    if (SlaveChn* v = quietest(playing(int(most - ofSample.begin())))) return v;

  const uint8_t smp = c.smp - 1;
  for (;;) {
    const auto channel = std::ranges::max_element(ofChannel);
    if (*channel < 2) break;
    const int host = int(channel - ofChannel.begin()) | SlaveChn::Background;
    const SlaveChn* one = quietest([&](const SlaveChn& v) {
      return v.hostChnNum == host && (ofSample[v.smp] > 1 || ofSample[smp] > 0);
    });
    if (one) return quietest(playing(one->smp));
    *channel = 0;
  }

  // Of the quietest of all, the last.
  SlaveChn* last = nullptr;
  for (SlaveChn& v : sc)
    if (v.background() && (!last || v.finalVol128 <= last->finalVol128)) last = &v;
  return last;
}

SlaveChn* Player::allocateChannelInstrument(HostChn& c, SlaveChn& v, const Instrument& ins,
                                            uint8_t& hcFlags) {
  c.slave = &v;
  v.hostChnNum = c.hostChnNum;
  v.host = &c;
  v.autoVibratoDepth = v.autoVibratoPos = 0;
  v.loopDirection = false;
  initPlayInstrument(c, v, ins);
  v.smpVol = ins.globVol;
  v.fadeOut = 1024;
  v.note = c.smp == HostChn::MidiNote ? c.translatedNote : c.rawNote;
  v.insNum = c.ins;
  if (c.smp >= 1 && c.smp <= kSamples) {
    v.smp = c.smp - 1;
    v.smpPtr = &m.smp[v.smp];
    if (v.smpPtr->length && v.smpPtr->flags & Sample::HasData) {
      v.smpVol = uint8_t(v.smpPtr->globVol * v.smpVol / 64);
      return &v;
    }
  }
  v.flags = SlaveChn::NoteStop;  // notes for MIDI devices are silent
  hcFlags &= ~HostChn::ChanOn;
  return nullptr;
}

SlaveChn* Player::allocateChannelSample(HostChn& c, uint8_t& hcFlags) {
  SlaveChn& v = sc[c.hostChnNum];
  if (v.is(SlaveChn::On)) {
    v.flags |= SlaveChn::NoteStop;
    v.hostChnNum |= SlaveChn::Background;
    sc[c.hostChnNum + kChannels] = v;
  }
  c.slave = &v;
  v.host = &c;
  v.hostChnNum = c.hostChnNum;
  v.chnVol = c.chnVol;
  v.pan = v.panSet = c.chnPan;
  v.fadeOut = 1024;
  v.midiBank = 255;
  v.note = c.rawNote;
  v.insNum = c.ins;
  v.flags = SlaveChn::Started;
  if (c.smp >= 1 && c.smp <= kSamples) {
    v.smp = c.smp - 1;
    v.smpPtr = &m.smp[v.smp];
    v.autoVibratoDepth = v.autoVibratoPos = 0;
    v.loopDirection = false;
    if (v.smpPtr->length && v.smpPtr->flags & Sample::HasData) {
      v.smpVol = uint8_t(2 * v.smpPtr->globVol);
      return &v;
    }
  }
  v.flags = SlaveChn::NoteStop;
  hcFlags &= ~HostChn::ChanOn;
  return nullptr;
}

void Player::initPlayInstrument(HostChn& c, SlaveChn& v, const Instrument& ins) {
  const bool midi = c.smp == HostChn::MidiNote;
  v.ins = &ins;
  v.nna = ins.nna;
  v.dct = ins.dct;
  v.dca = ins.dca;
  if (midi) {
    v.midiChn = c.midiChn;
    v.midiProg = c.midiProg;
    v.midiBank = ins.midiBank;
  }
  v.chnVol = c.chnVol;

  int pan = ins.defPan & 0x80 ? c.chnPan : ins.defPan;
  if (c.smp >= 1 && c.smp <= kSamples && m.smp[c.smp - 1].defPan & 0x80)
    pan = m.smp[c.smp - 1].defPan & 0x7F;
  if (pan != SlaveChn::Surround) {
    const auto above = int8_t(c.rawNote - ins.pitchPanCenter);
    pan = std::clamp(pan + (above * ins.pitchPanSep >> 3), 0, 64);
  }
  v.pan = v.panSet = uint8_t(pan);

  v.flags = SlaveChn::Started;
  v.volEnv = {.value = 64 << 16};
  v.panEnv = v.pitchEnv = {};
  const struct {
    const Envelope& env;
    uint16_t flag;
    EnvState SlaveChn::*state;
  } envelopes[] = {{ins.volEnv, SlaveChn::VolEnvOn, &SlaveChn::volEnv},
                   {ins.panEnv, SlaveChn::PanEnvOn, &SlaveChn::panEnv},
                   {ins.pitchEnv, SlaveChn::PitchEnvOn, &SlaveChn::pitchEnv}};
  for (auto& e : envelopes) {
    if (!(e.env.flags & Envelope::On)) continue;
    v.flags |= e.flag;
    if (lastSlave_ && e.env.flags & Envelope::Carry) v.*e.state = lastSlave_->*e.state;
  }
  c.flags |= HostChn::ApplyRandom;
  if (midi) return;

  v.midiBank = 255;
  if (ins.filterCutoff & 0x80) setFilterCutoff(c, v, ins.filterCutoff & 0x7F);
  if (ins.filterResonance & 0x80) {
    v.midiBank = uint16_t((ins.filterResonance & 0x7F) << 8 | 255);
    setFilterResonance(c, v, ins.filterResonance & 0x7F);
  }
}

void Player::applyRandomValues(HostChn& c) {
  c.flags &= ~HostChn::ApplyRandom;
  SlaveChn* v = c.slave;
  if (!v->ins) return;
  const auto volume = int8_t(random()), pan = int8_t(random());
  if (v->ins->randVol) {
    const int by = (volume * v->ins->randVol >> 6) + 1;
    v->smpVol = uint8_t(std::clamp(v->smpVol + v->smpVol * by / 199, 0, 128));
  }
  if (v->ins->randPan && v->pan != SlaveChn::Surround)
    v->pan = v->panSet = uint8_t(std::clamp((pan * v->ins->randPan >> 7) + v->pan, 0, 64));
}

// Which part of the sample repeats: a sustained loop until the note is released.
void Player::getLoopInformation(SlaveChn& v) {
  if (!v.smpPtr) return;
  const Sample& s = *v.smpPtr;
  // A loop may lie beyond the sample, and then plays silence.
  auto place = [](uint32_t frame) { return int32_t(std::min<uint32_t>(frame, 1 << 30)); };
  int32_t begin = 0, end = place(s.length);
  uint8_t mode = SlaveChn::NoLoop;
  auto loop = [&](uint32_t from, uint32_t to, uint8_t pingpong) {
    begin = place(from);
    end = place(to);
    mode = s.flags & pingpong ? SlaveChn::PingPong : SlaveChn::Forward;
  };
  if (s.flags & Sample::Sustain && !v.is(SlaveChn::NoteOff)) {
    loop(s.susBegin, s.susEnd, Sample::PingPongSustain);
  } else if (s.flags & Sample::Loop) {
    loop(s.loopBegin, s.loopEnd, Sample::PingPong);
  }
  if (mode == v.loopMode && begin == v.loopBegin && end == v.loopEnd) return;
  v.loopMode = mode;
  v.loopBegin = begin;
  v.loopEnd = end;
  v.flags |= SlaveChn::LoopChanged;
  if (v.samplingPosition < begin) v.hq.hasLooped = false;
}

}  // namespace zerovura::it
