// The wavetable synthesizer: MIDI on banks of sampled sounds.
#pragma once

#include "zerovura/music/music.h"
#include "zerovura/sf2/effects.h"
#include "zerovura/sf2/voice.h"

namespace zerovura::sf2 {

class Synth : public music::Synth {
 public:
  static constexpr size_t Polyphony = 256;

  // Of the banks that have a program, the first one plays it.
  Synth(int64_t rate, std::vector<std::shared_ptr<const Bank>> banks);

  void Message(std::span<const uint8_t> message) override;  // heard from the next block on
  void Render(std::span<float> samples) override;

  float Gain = 0.2f;
  bool Reverb = true, Chorus = true;

  size_t sounding() const { return voices_.size(); }

 private:
  using VoicePtr = std::unique_ptr<Voice>;

  void reset();
  void resetChannel(Channel& ch);
  void resetControllers(Channel& ch);
  void choosePreset(Channel& ch);
  void sysex(std::span<const uint8_t> bytes);
  void control(Channel& ch, int number, int value);
  void enterData(Channel& ch);
  void update(const Channel& ch);

  void noteOn(Channel& ch, int key, int velocity);
  void start(const Channel& ch, Note note, const Preset& preset, const Zone& outer,
             const Zone& inner);
  void noteOff(const Channel& ch, int key);
  void keyUp(Voice& voice);
  void letGo(Voice& voice);
  void sustainOff(const Channel& ch);
  void sostenuto(const Channel& ch, bool down);
  VoicePtr newVoice();
  void renderBlock();

  template <class F>
  void each(const Channel& ch, F f) {
    for (VoicePtr& voice : voices_)
      if (voice->channel == &ch) f(*voice);
  }

  const std::vector<std::shared_ptr<const Bank>> banks_;
  const int64_t rate_, minNoteTicks_;
  std::array<Channel, 16> ch_;
  uint32_t changed_ = 0;          // a bit for each channel whose voices have to hear of it
  size_t work_ = 0;               // of the notes since the last block
  std::vector<VoicePtr> voices_;  // in the order of their start
  std::vector<VoicePtr> free_;
  uint64_t group_ = 0;

  sf2::Reverb rev_;
  sf2::Chorus cho_;
  std::array<float, 2 * kBlock> out_;
  size_t pos_ = 2 * kBlock;  // how much of it was handed out
};

// Each synthesizer that it makes plays on these banks.
music::SynthFactory NewBanks(std::vector<std::shared_ptr<const Bank>> banks);

}  // namespace zerovura::sf2
