// The sound chip OPL2, the YM3812 of the early sound cards: nine channels of two operators,
// of which one bends the phase of the other. It knows no time but its samples.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>

namespace zerovura::opl {

class Chip {
 public:
  static constexpr double kRate = 49715.90277777778;  // of the real one, in Hz

  Chip();
  void Reset();
  void Write(uint8_t reg, uint8_t data);  // heard from the next sample on
  int16_t Sample();

 private:
  static constexpr int kSilent = 1023;  // an envelope's least level
  enum State : uint8_t { kAttack, kDecay, kSustain, kRelease };

  struct Operator {
    uint8_t opoffs, choffs;  // of its registers, and of its channel's

    uint32_t phase = 0;  // bits 10 to 19 choose the sample of the waveform
    uint16_t envAtt = 0;
    State envState = kAttack;
    bool keyState = false;  // as last applied
    uint8_t keyLive = 0;    // bit 0 by the channel's register, bit 1 as part of the rhythm

    // What follows from the registers.
    const uint16_t* waveform = nullptr;
    bool vibrato = false, tremolo = false;
    uint32_t blockFreq = 0, multiple = 0;
    int32_t totalLevel = 0, egSustain = 0;
    std::array<uint8_t, 4> egRate{};  // by state

    // And with the time.
    uint32_t phaseStep = 0;
    int32_t am = 0, level = 0;
    uint32_t envMask = 0;  // the envelope may change when the counter has none of these bits

    uint32_t step(int pm) const;
    void clock(uint32_t counter) {
      phase += phaseStep;
      if (!(counter & envMask)) clockEnvelope(counter);
    }
    void clockEnvelope(uint32_t counter);
    void setLevel() { level = 4 * std::min(envAtt + am + totalLevel, kSilent); }
    int volume(uint32_t index) const;
    uint32_t index() const { return phase >> 10; }
  };

  struct Channel {
    Operator* op[2];
    int feedback[2] = {};  // the first operator's two samples before this one
    int feedbackIn = 0;    // and this one
  };

  void refresh(Operator& op);
  bool prepare(Operator& op);
  void clockNoise();
  void bend();
  int modulator(Channel& channel, int number);
  int melody(int number);
  int rhythm();
  bool additive(int number) const { return regs_[0xC0 + number] & 1; }

  std::array<uint8_t, 256> regs_{};
  std::array<Operator, 18> ops_;
  std::array<Channel, 9> channels_;
  uint32_t noise_ = 1;
  uint64_t samples_ = 0;  // since the beginning
  uint32_t active_ = 0;   // a bit for each channel that can be heard
  bool modified_ = true;
  uint32_t prepareCount_ = 0;
};

}  // namespace zerovura::opl
