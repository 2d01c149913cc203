// Plays a song of a MED module, tick by tick.
#pragma once

#include <unordered_map>

#include "zerovura/internal/paula/paula.h"
#include "zerovura/med/module.h"
#include "zerovura/med/synth.h"

namespace zerovura::med {

double bpm(int64_t tempo, const Song& song);
int periodOf(int note, int finetune);  // note 0 is the one of period 856

class Player {
 public:
  // Without a chip it only finds out how the song goes. Both outlive the player.
  Player(const Module& module, int64_t song, paula::Paula* chip);

  // The next tick; `now` is the song's time in seconds, for loopAt().
  void step(double now = 0);
  double tickSeconds() const { return 2.5 / bpm_; }
  int lowestPeriod() const { return minPer_; }
  int64_t commands() const { return commands_; }  // that the last tick took

  bool stopped() const { return stopped_; }
  bool looped() const { return looped_; }    // a row was played for the second time,
  double loopAt() const { return loopAt_; }  // and this was the first

 private:
  struct Channel {
    int voice = 0;
    const Cell* cell = nullptr;  // of the current row
    const Instrument* in = nullptr;
    const Samples* data = nullptr;
    int wave = 0;  // which of the instrument's it is
    int period = 0, volume = 0, finetune = 0;
    int portaTarget = 0, portaSpeed = 0;
    uint8_t vibPos = 0, tremPos = 0;
    int vibSpeed = 0, vibDepth = 0, tremSpeed = 0, tremDepth = 0;
    int offset = 0;  // where the next note begins in its sample
    int loopRow = 0, loopCount = 0;
    int ticks = 0;   // since the last note
    int delay = -1;  // the tick in which the row's note begins; -1: it has begun
    Synth syn;
  };
  struct Visit {
    bool marked = false;
    double first = 0;
  };

  void nextPosition(int64_t row);
  int64_t playable(int64_t position);
  void endRow();
  void readRow();
  void trigger(Channel& c, bool porta);
  int choose(Channel& c, int note) const;
  void start(Channel& c, int offset);
  void setLoop(const Channel& c);
  void rowCommand(Channel& c, const Command& command);
  void tempoCommand(Channel& c, int param);
  void loopCommand(Channel& c, int count);
  void effects(Channel& c);
  void portamento(Channel& c) const;
  void volumeSlide(Channel& c, int param) const;
  void output(Channel& c);

  const Module& m_;
  const Song& s_;
  paula::Paula* paula_;
  std::vector<Channel> ch_;
  const Cell empty_;

  int speed_, tick_;
  double bpm_;
  int64_t pos_ = -1, playing_ = 0, row_ = 0;
  std::vector<int32_t> playable_;  // by position: the one that plays there
  const Block* block_ = nullptr;
  const bool fast_;   // slides move in a row's first tick too
  const bool hwMix_;  // the chip plays all voices, and has its limits
  const int minPer_;
  int64_t breakRow_ = -1;
  bool jump_ = false;
  int patDelay_ = 0, patDelayNow_ = 0;

  std::unordered_map<int64_t, Visit> visited_;
  bool stopped_ = false, looped_ = false;
  double loopAt_ = 0;
  int64_t commands_ = 0;
};

}  // namespace zerovura::med
