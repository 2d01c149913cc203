// Plays one song of a TFMX module. A line of the trackstep starts patterns on eight tracks;
// these start notes on eight voices; and each voice runs a macro, a small program that drives
// its sound. The last four voices are mixed into the chip's fourth one, in modules that have
// them.
#pragma once

#include <vector>

#include "zerovura/internal/paula/paula.h"
#include "zerovura/tfmx/mixer.h"
#include "zerovura/tfmx/tfmx.h"

namespace zerovura::tfmx {

inline constexpr int kCommandLine = 0xEFFE;  // the first word of a line that starts no patterns

extern const int16_t periods[64];  // of the notes
constexpr int tune(int period, int detune) { return period * (detune + 256) >> 8; }

class Player {
 public:
  // Without a chip it only finds out how the song goes. Both outlive the player.
  Player(const Module& module, int song, paula::Paula* chip);

  void step();                                    // the next tick
  double rate() const { return rate_; }           // ticks a second
  bool ended() const { return ended_; }           // the song came back to what was played
  bool over() const { return over_; }             // no track plays any more
  int64_t commands() const { return commands_; }  // that the last tick took

 private:
  struct Track {
    int pattern = -1;  // none
    int pc = 0;        // the next command
    int transpose = 0;
    int wait = 0;
    bool stopped = false;
    int loop = -1;
    int retPat = 0, retPC = 0;
  };
  struct Voice {
    int macro = -1;  // none
    int pc = 0;
    int64_t wait = 0;
    bool stopped = false;
    int loop = -1;
    int retMacro = 0, retPC = 0;
    int note = 0, prev = 0;  // to 63
    int detune = 0;
    int coarse = 0;  // the note's volume, to 15
    int volume = 0;  // to 64
    bool keyUp = false;
    int64_t begin = 0, length = 0;  // of the sample, in bytes and in words
    int period = 0;
    int portaSpeed = 0, portaCount = 0, portaRate = 0, portaTarget = 0;
    int vibLen = 0, vibCount = 0, vibRate = 0;
    int64_t vibOff = 0;
    int envSpeed = 0, envCount = 0, envStep = 0, envTarget = 0;
    bool envOn = false;
    int addSteps = 0, addCount = 0, addRate = 0;
    int locked = 0;  // ticks in which new notes leave it alone
  };
  struct Word {  // a command of a pattern or a macro
    explicit Word(uint32_t v)
        : b0(v >> 24), b1(v >> 16 & 0xFF), b2(v >> 8 & 0xFF), b3(v & 0xFF), w(v & 0xFFFF) {}
    int b0, b1, b2, b3;
    int w;                                  // the last two bytes
    int s() const { return int16_t(w); }    // the same with a sign
    int l() const { return b1 << 16 | w; }  // the last three
  };

  bool active(int voice) const { return v7_ ? voice != 3 : voice < 4; }
  void patternStep();
  void loadLine();
  void startTracks(uint64_t line);
  bool lineCommand(int command, int a, int b);
  bool trackStep(Track& t);
  void note(const Word& c, int transpose);
  int voiceOf(int channel, bool turn);
  void mixOn(bool on);
  void fade(int speed, int target);

  void macroStep(int voice);
  bool macroCommand(int voice, const Word& c);
  void startMacro(Voice& v, int macro, int coarse, int detune);
  void clearEffects(Voice& v);
  void setPitch(int voice, int period, int detune);
  void addVolume(Voice& v, int by);
  void effects(int voice);
  bool portamento(Voice& v);

  void setData(int voice, std::span<const int8_t> data, int64_t offset);
  void setLength(int voice, int64_t words);
  void setLoop(int voice);
  void setHWPeriod(int voice, int64_t period);
  void start(int voice);
  void stop(int voice);
  void stopVoice(int voice);

  const Module& m_;
  paula::Paula* paula_;
  const Song song_;
  int pos_;
  Track tracks_[8];
  Voice voices_[8];
  Mixer mix_;
  bool v7_ = false;  // the mixer plays
  int slow_ = 0;
  int speed_ = 0, count_ = 0;  // ticks from one step of the patterns to the next, less one
  double rate_ = 50;
  int master_ = 64;
  struct {
    int speed = 0, count = 0, target = 0;
  } fade_;
  int loopCnt_ = -1;
  std::vector<bool> visited_;  // lines
  bool ended_ = false, over_ = false;
  int64_t commands_ = 0;
};

}  // namespace zerovura::tfmx
