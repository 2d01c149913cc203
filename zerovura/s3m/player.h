// Scream Tracker 3's replayer.
#pragma once

#include <optional>
#include <unordered_set>

#include "zerovura/s3m/gus.h"
#include "zerovura/s3m/sb.h"

namespace zerovura::s3m {

class Player {
 public:
  // With a rate of 0 it measures the song: it has no card, and times count in seconds.
  Player(const Module& module, int64_t rate);
  Player(const Player&) = delete;

  void tick();
  uint64_t tickLength() const { return samplesPerTick_; }  // in frames, with 32 bits behind them
  int64_t bytes() const { return bytes_; }  // of patterns, that the last tick went through
  void render(std::span<float> frames) { gus_ ? gus_->render(frames) : sb_->render(frames); }

  bool repeats() const { return repeats_; }  // measuring, it came to a row for the second time
  const Channel& channel(int i) const { return ch_[i]; }

 private:
  enum class After { nothing, toneslide, vibrato };  // what a volume slide leads to

  void loadheaderparms();
  void settempo(int tempo);
  void updateregs();

  int neworder();
  void seekpat();
  int getnote1();  // one event
  void donotes();
  void donewnote(Channel& c, bool delayed);
  void doamiga(Channel& c);
  void selectInstrument(Channel& c);
  void setvol(Channel& c, int volume);
  void setspd(Channel& c);
  static int16_t periodOf(int note, int c2spd);
  static int16_t roundspd(const Channel& c, int16_t period);

  void docmd1();  // the commands of all channels in a row's first tick,
  void docmd2();  // and in its others
  void command(Channel& c);
  void volslide(Channel& c, After after);
  void slide(Channel& c, int way);
  void toneslide(Channel& c, bool keep);
  void vibrato(Channel& c, int shift, bool keep);
  void tremolo(Channel& c);
  int wave(Channel& c, int form);
  void tremor(Channel& c);
  void arp(Channel& c);
  void retrig(Channel& c);
  void scommand1(Channel& c);  // S in a row's first tick,
  void countdown(Channel& c);  // and in its others
  void patternLoop(int count);
  bool first() const { return musiccount_ == 0; }  // the tick begins a row
  static int infoOf(const Channel& c) { return c.info ? c.info : c.alastnfo; }

  const Module& m_;
  const bool measuring_;
  const int64_t rate_;
  const bool stereo_;
  const int notemixingspeed_;  // samples a second that the tracker believes the card has
  std::array<Channel, kChannels> ch_;
  std::optional<GusDriver> gus_;
  std::optional<SBPro> sb_;

  bool oldstvib_ = false, fastvolslide_ = false, amigalimits_ = false, zerocut_ = false;
  int16_t aspdmin_ = 64, aspdmax_ = 32767;
  int useglobalvol_ = 256;
  uint64_t samplesPerTick_ = 0;

  int npOrd_ = 0, npRow_ = 0, npPat_ = 0;
  std::span<const uint8_t> patseg_;
  int patoff_ = -1;  // -1: the row is still to be found
  int64_t bytes_ = 0;
  uint8_t musicmax_ = 6, musiccount_ = 0;
  int patterndelay_ = 0, patloopcount_ = 0, patloopstart_ = 0;
  int jumptorow_ = -1, jmptoord_ = -1, breakpat_ = 0, startrow_ = 0;
  int lastachannelused_ = 1;
  uint16_t patmusicrand_ = 0;

  std::unordered_set<int> played_;  // rows of positions
  bool repeats_ = false;
};

}  // namespace zerovura::s3m
