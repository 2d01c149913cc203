// Plays a Future Composer module tick by tick.
#pragma once

#include <array>

#include "zerovura/fc/image.h"
#include "zerovura/internal/paula/paula.h"

namespace zerovura::fc {

using Chip = paula::BasicPaula<float>;

class Player {
 public:
  // Without a chip it only counts: that is how songs are measured.
  Player(std::span<const uint8_t> file, Chip* chip);
  Player(const Player&) = delete;

  void Tick();
  bool wrapped() const { return wrapped_; }  // the song has come back to its first step

 private:
  static constexpr int kSamples = 10, kWaves = 80;

  struct Sound {
    int64_t data = kNone, repeat = kNone;
    uint16_t words = 0, repeatwords = 1;
  };

  struct Channel {
    int64_t column = 0;  // its part of the sequence's steps
    uint32_t seqpos = 0;
    int64_t pattern = 0;
    uint16_t patpos = 0;
    int8_t notetranspose = 0, soundtranspose = 0;
    int8_t note = 0;

    // Two programs change the pitch and the volume.
    int64_t freqtab = 0, voltab = 0;
    uint16_t freqpos = 0, volpos = 0;
    uint8_t freqsustain = 0, volsustain = 0;  // ticks that they still wait
    uint8_t voldelay = 1, volspeed = 1;

    uint8_t transpose = 0;  // from the program: from 128 on, a note itself
    uint8_t volume = 0;
    uint8_t volslidespeed = 0, volslide = 0;
    bool volslidewaits = false;
    uint8_t vibratospeed = 0, vibratodepth = 0, vibratodelay = 0, vibrato = 0;
    bool vibratorises = false;
    uint8_t porta = 0;  // speed and direction
    bool portawaits = false;
    int8_t bend = 0, bendticks = 0;
    bool bendwaits = true;
    int16_t slid = 0;  // what both have added to the period

    // The part of the sound that repeats, until it is written to the chip.
    int64_t loopstart = kNone;
    uint16_t loopwords = 0;
    uint8_t looptimer = 0;
  };

  void findsounds();
  void readrow(int voice);
  void nextpattern(int voice);
  void runfrequency(int voice);
  void runvolume(int voice);
  void slidevolume(Channel& c);
  void setpitch(int voice);
  void setsound(int voice, int number, bool restart);
  void setpacked(int voice, int number, int entry);
  void play(int voice, int64_t data, uint16_t words);
  void restart(int voice);

  Image image_;
  Chip* chip_;
  const bool v14_;  // version 1.4
  int64_t sequence_, patterns_, frequencies_, volumes_;
  uint32_t steps_;  // the sequence's length in bytes
  std::array<Sound, kSamples + kWaves> sounds_;

  std::array<Channel, 4> channels_;
  uint8_t patternsended_ = 0;         // of the four that make a step
  uint8_t speedstep_ = 0;             // the step whose speed counts
  uint8_t speed_ = 3, rowticks_ = 3;  // ticks of a row, and those left
  uint8_t starts_ = 0;                // voices to start at the tick's end
  bool wrapped_ = false;
};

}  // namespace zerovura::fc
