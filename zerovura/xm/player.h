// Plays an XM module with FastTracker 2's own arithmetic, and mixes its voices as it does.
#pragma once

#include <unordered_set>

#include "zerovura/xm/xm.h"

namespace zerovura::xm {

// Below it, numbers would overflow. Streams of lower rates get this one.
constexpr int64_t kLowestRate = 250;

// A sample that plays. Each channel has two, so that the last one fades out while the next
// one begins.
struct Voice {
  static constexpr uint8_t kBackwards = 4, kStopped = 8, kFading = 32;

  const Sample* smp = nullptr;
  uint8_t sType = kStopped;  // the sample's loop bits, and those above
  uint8_t sVol = 0, sPan = 128;
  int32_t lVol1 = 0, rVol1 = 0;    // where the volumes go,
  int32_t lVol2 = 0, rVol2 = 0;    // where they are,
  int32_t lVolIP = 0, rVolIP = 0;  // and their steps,
  int32_t volIPLen = 0;            // for so many frames
  // The position counts up; in a ping-pong loop's second half it is mirrored.
  int64_t sPos = 0, sLen = 0, sRepS = 0, sRepL = 0;
  uint32_t sPosDec = 0;  // its fraction, in the upper half
  uint32_t sFrq = 0;     // a frame's step, in 65536ths

  void settle();  // at the start of a tick: ramps have ended
  void mix(std::span<int32_t> stereo);

 private:
  void skip(int64_t frames);
  void wrap();
  int64_t chunk(int64_t frames) const;
  uint32_t render(int32_t* out, int64_t frames, uint32_t fraction, bool ramp);
};

class Player {
 public:
  // Measuring, it finds out when the song repeats.
  Player(const Module& module, int64_t rate, bool measuring = false);

  void tick();
  int tickFrames() const { return speedVal_; }
  void mix(std::span<int32_t> stereo);  // what the last tick has set, for its frames
  // What a channel plays now.
  Voice& voice(int channel) { return voices_[2 * channel + second_[channel]]; }

  bool repeats() const { return repeats_; }       // measuring, it came to a row again
  bool stopped() const { return s_.tempo == 0; }  // it stays where it is

 private:
  // What has changed since the voices heard of it.
  enum Status : uint8_t { kVolume = 1, kPeriod = 2, kStarted = 4, kPanning = 8, kQuick = 16 };

  struct EnvelopeState {
    uint16_t cnt = 0, amp = 0;
    uint8_t pos = 0;
    int16_t ipv = 0;

    void restart() { cnt = 65535, pos = 0; }
    void release(const Envelope& e);
    void seek(const Envelope& e, int p);
    int16_t tick(const Envelope& e, bool held);
  };

  // The fields have FastTracker's names, and its widths, since some of them wrap around.
  struct Channel {
    uint8_t status = kVolume;
    uint8_t tonNr = 0, instrNr = 0;
    uint16_t tonTyp = 0;  // the row's note, and its instrument in the upper half
    const Instrument* ins = nullptr;
    int8_t relTonNr = 0, fineTune = 0;
    bool mute = false;
    uint8_t smpOffset = 0;

    uint8_t effTyp = 0, eff = 0, volKolVol = 0;
    uint8_t realVol = 0, outVol = 0, oldVol = 0, oldPan = 128, outPan = 128, finalPan = 128;
    uint16_t finalVol = 0;
    uint16_t realPeriod = 0, outPeriod = 0, finalPeriod = 0, wantPeriod = 0, portaSpeed = 0;
    uint8_t portaDir = 0;  // 1: the period rises; 2: it falls

    uint8_t portaUpSpeed = 0, portaDownSpeed = 0, fPortaUpSpeed = 0, fPortaDownSpeed = 0;
    uint8_t ePortaUpSpeed = 0, ePortaDownSpeed = 0, volSlideSpeed = 0, fVolSlideUpSpeed = 0;
    uint8_t fVolSlideDownSpeed = 0, globVolSlideSpeed = 0, panningSlideSpeed = 0;
    uint8_t retrigSpeed = 0, retrigVol = 0, tremorSave = 0;
    uint8_t vibForm = 0, tremForm = 0, glissFunk = 0;
    uint8_t vibPos = 0, vibSpeed = 0, vibDepth = 0, tremPos = 0, tremSpeed = 0, tremDepth = 0;
    uint8_t retrigCnt = 0, tremorPos = 0, loopCnt = 0, pattPos = 0;

    EnvelopeState volume, panning;
    bool envSustainActive = false;  // the key is held
    uint16_t fadeOutAmp = 0, fadeOutSpeed = 0;
    uint8_t eVibPos = 0;
    uint16_t eVibAmp = 0, eVibSweep = 0;

    void setVol(int v) {
      realVol = outVol = uint8_t(v < 0 ? 0 : v > 64 ? 64 : v);
      status |= kVolume;
    }
    void setPeriod(int period) {
      realPeriod = outPeriod = uint16_t(period);
      status |= kPeriod;
    }
    void setPan(int pan) {
      outPan = uint8_t(pan < 0 ? 0 : pan > 255 ? 255 : pan);
      status |= kPanning;
    }
    void defaults() {  // of the sample that the row's instrument has started
      realVol = outVol = oldVol;
      outPan = oldPan;
      status |= kVolume | kPanning | kQuick;
    }
    void column() {  // what the volume column says of a note that begins late, or again
      if (volKolVol >= 0x10 && volKolVol <= 0x50) realVol = outVol = uint8_t(volKolVol - 16);
      if (volKolVol >> 4 == 0xC) outPan = uint8_t(16 * (volKolVol & 15));
    }
    // An effect's parameter, or the last one of its kind that was not 0.
    static uint8_t memory(uint8_t& last, int param) {
      if (param) last = uint8_t(param);
      return last;
    }
  };

  // The row.
  void markRow();
  void getNextPos();
  void getNewNote(Channel& c, const Cell& cell);
  void startTone(Channel& c, int ton, int effTyp, int eff);
  void fixTonePorta(Channel& c, const Cell& cell, bool instrument);
  void setSpeed(int bpm);

  // Effects: in a row's first tick, and in the others.
  void checkEffects(Channel& c);
  void checkVolume(Channel& c, uint8_t& v);
  void checkExtended(Channel& c, int x, int y);
  void patternLoop(Channel& c, int count);
  void doEffects(Channel& c);
  void doVolume(Channel& c);
  void doExtended(Channel& c, int x, int y);
  void tonePorta(Channel& c);
  void vibrato2(Channel& c);
  void tremolo(Channel& c, int param);
  void volumeSlide(Channel& c);
  void tremor(Channel& c);
  void doMultiRetrig(Channel& c);
  uint16_t relocateTon(const Channel& c, int period, int semitones) const;
  int tickNumber() const { return s_.tempo - s_.timer; }

  // Instruments.
  void retrigEnvelopeVibrato(Channel& c);
  void keyOff(Channel& c);
  void setEnvelopePos(Channel& c, int p);
  void fixaEnvelopeVibrato(Channel& c);
  void autoVibrato(Channel& c);

  // Voices.
  void updateVolPanFrq();
  void startVoice(const Channel& c, const Sample& sample, int start);
  uint32_t stepOf(uint16_t period) const;

  const Module& m_;
  const uint16_t* note_;
  const int64_t rate_;
  const bool measuring_;
  const uint32_t divFactor_, mulFactor_;
  int speedVal_ = 1;           // frames of a tick
  const int quickVolSizeVal_;  // and of a quick ramp

  struct {
    int songPos = 0, pattNr = 0, pattPos = 0;
    uint16_t tempo = 0, timer = 1;  // ticks of a row, and those left
    uint8_t globVol = 64;
    int pBreakPos = 0;
    bool pBreakFlag = false, posJumpFlag = false;
    int pattDelTime = 0, pattDelTime2 = 0;
  } s_;
  std::vector<Channel> ch_;
  std::vector<Voice> voices_;
  std::vector<uint8_t> second_;  // for each channel, whether its second voice is the current one

  int playing_ = 0, playingRow_ = 0;  // where the current row stands
  std::unordered_set<int> played_;    // rows of positions
  bool repeats_ = false;
};

}  // namespace zerovura::xm
