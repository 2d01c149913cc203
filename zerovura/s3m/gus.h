// The Gravis Ultrasound: a chip that plays voices by itself, and the tracker's driver, which
// gives its channels voices after each tick.
#pragma once

#include "zerovura/s3m/channel.h"
#include "zerovura/s3m/resampler.h"

namespace zerovura::s3m {

class GF1 {
 public:
  enum Control : uint8_t { kStopped = 1, kStop = 2, kLoop = 8, kDown = 0x40 };

  struct Voice {
    const Sample* smp = nullptr;               // none: it has no address
    int64_t sa = 0, sas = 0, sae = 0;          // where it is, and its loop
    uint16_t saFrac = 0;                       // 9 bits
    uint8_t saci = kStopped, svci = kStopped;  // the controls of the voice and of its volume
    uint16_t lOff = 116, rOff = 141;           // how much softer each side is
    // The volume, which moves by itself between two ends. It counts in small parts of a
    // doubling.
    uint16_t svri = 0, svli = 0, svsi = 0, svei = 0;
    uint16_t sfci = 512;  // the step

    void setPan(int pan);
    void play(std::span<int32_t> left, std::span<int32_t> right);  // adds it to both sides

   private:
    void turn();
    void ramp();
    int64_t loudness(int softer) const;
  };

  explicit GF1(int voices) : active(voices) {}
  double rate() const { return 617400. / active; }

  void samples(std::span<float> stereo);

  const int active;
  std::array<Voice, 32> voices;

 private:
  std::vector<int32_t> sums_[2];
};

class GusDriver {
 public:
  // `voices` is 16, 24 or 32.
  GusDriver(int voices, bool stereo, double rate);

  void render(std::span<float> frames) { resampler_.render(chip_, frames); }
  // After each tick: all channels in their order, and then this.
  void update(Channel& c);
  void endTick();

 private:
  void follow(Channel& c, GF1::Voice& v);
  void begin(Channel& c, GF1::Voice& v);
  static void setvolslide(Channel& c, GF1::Voice& v, int from, int to);
  void freevoices();

  const bool stereo_;
  GF1 chip_;
  Resampler resampler_;
  std::array<int8_t, 32> voiceused_ = {};  // 1: by a channel; below 0: it fades out, so long
  std::array<int, 32> channeltrig_;        // the control that starts it after the tick; -1: none
  std::array<Channel*, 32> owners_ = {};
  int somevoice_ = 0, voicetry_ = 0;
};

}  // namespace zerovura::s3m
