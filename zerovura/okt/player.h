// Plays an Oktalyzer module, 50 ticks a second.
#pragma once

#include "zerovura/internal/paula/paula.h"
#include "zerovura/okt/okt.h"

namespace zerovura::okt {

class Player {
 public:
  // Without a chip it only finds out how the song goes. Both outlive the player.
  Player(const Module& module, paula::Paula* chip);

  void step();  // the next tick

  int position() const { return order_; }  // -1: the song has no pattern at all
  int row() const { return row_; }
  bool atRow() const { return tick_ == 0; }  // the next tick reads this row

 private:
  struct Channel {
    const Sample* sample = nullptr;  // that plays, or none
    bool looped = false;             // it repeats, and a release can still end that
    int note = 0;                    // of the last trigger, in semitones
    int period = 0;                  // in quarters
    int volume = 0;                  // to 64
    uint8_t effect = 0, param = 0;   // of the current row
    int arpeggio[2] = {};            // semitones up in the second and the third tick
    int slide = 0;                   // semitones
    bool everytick = false;          // or only in a row's first
  };

  int nextOrder(int position) const;
  void nextRow();
  void readRow();
  void effects();
  void trigger(int channel, const Cell& cell);
  void release(int channel);
  void noteSlide(Channel& c, int way);
  void mixedVolume(int channel, bool first);
  void out(int channel);

  const Module& m_;
  paula::Paula* paula_;
  std::vector<Channel> ch_;
  std::vector<int> chanVol_;  // of the voices, at their first channel
  int speed_, tick_ = 0, order_, row_ = 0;
  int jump_ = -1;  // the position that comes after this row
};

}  // namespace zerovura::okt
