// Plays a module as ProTracker's routine does on an Amiga: tick by tick, with the same
// writes to the sound chip, the same memory of each effect and the same quirks.
#pragma once

#include "zerovura/internal/paula/paula.h"
#include "zerovura/mod/mod.h"

namespace zerovura::mod {

// ProTracker's notes; others make a module an extended one, whose shortest period is this.
constexpr bool inOctaves(int period) { return period >= 108 && period <= 907; }
constexpr int kExtendedPeriod = 28;

class Player {
 public:
  // Without a chip it only finds out how the song goes. Both outlive the player.
  Player(const Module& module, paula::Paula* chip);

  // The next tick; `now` is the song's time in seconds, for loopAt().
  void step(double now = 0);
  double tickSeconds() const { return 2.5 / bpm_; }

  bool stopped() const { return stopped_; }
  bool looped() const { return looped_; }    // a row was played for the second time,
  double loopAt() const { return loopAt_; }  // and this was the first

 private:
  // The fields have the names that they have in ProTracker's routine.
  struct Channel {
    int voice = 0;
    int note = 0;  // the period of the current cell
    int cmd = 0;   // its effect * 256 + parameter
    std::span<int8_t> data;
    int start = -1, loopstart = -1, wavestart = -1;  // in `data`; -1: silence
    int length = 0, replen = 0;                      // in words
    int period = 0;                                  // which slides and vibrato start from
    int finetune = 0, volume = 0;
    bool toneportdirec = false;  // whether the period falls
    int toneportspeed = 0, wantedperiod = 0;
    int vibratocmd = 0, tremolocmd = 0;  // speed * 16 + depth
    uint8_t vibratopos = 0, tremolopos = 0;
    int wavecontrol = 0, glissfunk = 0, sampleoffset = 0;
    int pattpos = 0, loopcount = 0, funkoffset = 0;
    bool dma = false;  // it starts when the row has been read

    int effect() const { return cmd >> 8; }
    int param() const { return cmd & 0xFF; }
    int x() const { return cmd >> 4 & 15; }
    int y() const { return cmd & 15; }
  };
  struct Visit {
    bool marked = false;
    double first = -1;
  };

  void readRow(double now);
  void nextPosition();
  void playVoice(Channel& c);
  void setNotePeriod(Channel& c);
  void setTonePorta(Channel& c);
  void setDMA();
  void checkMoreEffects(Channel& c);
  void checkEffects(Channel& c);
  void eCommands(Channel& c);
  void jumpLoop(Channel& c);
  void doRetrg(Channel& c);
  void updateFunk(Channel& c);

  void arpeggio(Channel& c);
  void portaUp(Channel& c);
  void portaDown(Channel& c);
  void tonePortNoChange(Channel& c);
  void vibrato2(Channel& c);
  void tremolo(Channel& c);
  void volumeSlide(Channel& c);

  void setPeriod(const Channel& c, int period);
  void setVolume(const Channel& c, int volume);
  void setData(const Channel& c, int at, int words);

  const Module& m_;
  paula::Paula* paula_;
  std::vector<Channel> ch_;
  std::vector<std::vector<int8_t>> samples_;  // effects change them

  int speed_ = 6, tick_ = 5;
  int bpm_, newBPM_ = -1;
  int pos_ = 0, row_ = 0, pattern_;
  int playing_ = 0;  // the position of the row that is being played
  int pBreakPos_ = 0;
  bool pBreakFlag_ = false, posJumpAssert_ = false;
  int pattDelTime_ = 0, pattDelTime2_ = 0;
  int lowMask_ = 0xFF;

  std::vector<Visit> visited_;  // each row of each position
  bool stopped_ = false, looped_ = false;
  double loopAt_ = 0;
};

}  // namespace zerovura::mod
