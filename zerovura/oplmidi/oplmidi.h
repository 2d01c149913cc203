// MIDI on an OPL2 chip, with the instruments of a TMB file that lies beside the song.
#pragma once

#include <array>
#include <vector>

#include "zerovura/music/music.h"
#include "zerovura/opl/chip.h"

namespace zerovura::oplmidi {

// What the registers of both operators get, the first one's before the second one's.
struct Timbre {
  uint8_t SAVEK[2];  // 0x20
  uint8_t Level[2];  // 0x40
  uint8_t Env1[2];   // 0x60
  uint8_t Env2[2];   // 0x80
  uint8_t Wave[2];   // 0xE0
  uint8_t Feedback;  // 0xC0, of the channel

  int8_t Transpose;  // semitones; of a drum, its key
  int8_t Velocity;   // on top of a note's

  bool additive() const { return Feedback & 1; }
};
using Bank = std::array<Timbre, 256>;  // 128 programs, and the drum of each key

music::Result<std::shared_ptr<const Bank>> ReadTMB(std::span<const uint8_t> file);

class Synth : public music::Synth {
 public:
  Synth(std::shared_ptr<const Bank> bank, int64_t rate);

  void Message(std::span<const uint8_t> message) override;
  void Render(std::span<float> samples) override;

  std::function<void(uint8_t reg, uint8_t data)> Writes;  // hears what the chip is told

 private:
  struct Voice {
    int key = 0, velocity = 0, channel = -1;
    int pitch = 0;  // block and frequency, as last written
    int timbre = -1;
    bool on = false;
    int level[2] = {}, ksl[2] = {};  // of both operators, from the timbre
  };
  struct Channel {
    std::vector<int> voices;  // that sound, the oldest first
    int timbre = 0;
    int keyOffset = 0, keyDetune = 0;  // the bend, in semitones and their 32nds
    int volume = 90;
    int rpn = 0;
    int bendSemitones = 2, bendHundreds = 0;
    int bendRange() const { return 100 * bendSemitones + bendHundreds; }
  };

  void write(int reg, int data);
  void write(int reg, int voice, int op, int data);
  void noteOn(int channel, int key, int velocity);
  void noteOff(int channel, int key);
  void release(int voice);
  void control(int channel, int number, int value);
  void bend(int channel, int first, int second);
  void setTimbre(int voice);
  void setVolume(int voice);
  void setPitch(int voice);

  const std::shared_ptr<const Bank> bank_;
  opl::Chip chip_;
  std::array<Voice, 9> voice_;
  std::vector<int> pool_;  // voices that are free, the longest first
  std::array<Channel, 16> ch_;

  const double step_;  // samples of the chip for each frame
  double pos_ = 0;
  float last_ = 0, cur_ = 0;
};

music::SynthFactory NewSynth(std::shared_ptr<const Bank> bank);
music::SynthFactory FindBank(music::Folder& folder);

void init();  // makes FindBank known

}  // namespace zerovura::oplmidi
