// Plays its sources on headphones, each from its place, as it would reach the two ears.
#pragma once

#include <array>
#include <complex>

#include "zoruduzo/internal/fft/fft.h"
#include "zoruduzo/spatial/filters.h"
#include "zoruduzo/spatial/mixer.h"

namespace zoruduzo::spatial {

class Binaural final : public Renderer {
 public:
  // With the sound of a room or without. Waits until the filters for `rate` are made, see
  // BinauralReady, and gives their error.
  static base::Result<std::unique_ptr<Binaural>> New(int64_t rate, const Layout& in, bool room);

  int64_t Outputs() const override { return 2; }
  std::vector<Source*> Sources() override { return mixer_.Sources(); }
  void SetLFE(float gain) override { mixer_.SetLFE(gain); }
  void Process(std::span<const float> in, std::span<float> out) override;
  int64_t Latency() const override { return set_->n; }

 private:
  using Ears = std::array<Spectrum, 2>;
  using Stereo = std::vector<std::complex<float>>;  // left and right
  struct Ramp {                                     // a gain that changes through a block
    float from, to;
  };

  // What belongs to a source.
  struct Voice {
    std::vector<float> in;     // the block that is being filled
    int direction = -1;        // of the block before, which none was yet
    Spectrum before;           // that block
    std::vector<float> rooms;  // how much of it went into each
    bool lfe;                  // the rest is for this block
    Position place;
    Ramp level, near;
  };
  struct Echo {  // of one room
    std::vector<float> in;
    std::vector<Spectrum> blocks;  // the last ones, in a ring
  };

  Binaural(int64_t rate, const Layout& in, bool room, std::shared_ptr<const Filters> set);
  void block();
  void look();
  void play(Voice& voice);
  void send(Voice& voice);
  void reverberate();
  void move();
  void transform(std::span<const float> in, Spectrum& out);
  void sound(const Ears& ears, Stereo& out);

  Mixer mixer_;  // for its sources, their clock and how loud they are together
  const std::shared_ptr<const Filters> set_;
  const size_t n_;  // frames in a block
  const fft::Fft<float>& fft_;
  std::vector<Voice> voices_;
  std::vector<Echo> echoes_;  // none without rooms
  size_t newest_ = 0;         // in their rings
  size_t filled_ = 0;         // frames of the block
  Stereo out_, overlap_;      // what the last block gave, and what it adds to this one

  // For the block at hand.
  float scale_ = 1, lfegain_ = 0;
  std::vector<float> samples_, lfe_, rooms_;
  Spectrum spectrum_, difference_;
  Ears sum_, change_, tail_;
  bool moved_ = false;
  Stereo time_, moving_;
};

}  // namespace zoruduzo::spatial
