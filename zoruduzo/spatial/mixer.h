// Renderers turn the channels of a stream into those of an output. Each channel is a source
// of sound with a level and a place, which may change while it plays.
#pragma once

#include <memory>
#include <mutex>

#include "zoruduzo/spatial/pan.h"

namespace zoruduzo::spatial {

class Mixer;
class Binaural;

// A value on its way to another one, by a clock that counts frames.
template <class T>
struct Glide {
  T from, to;
  int64_t begin = 0, end = 0;
  T at(int64_t time) const;
};

// Changes take 20 ms of sound, so nothing clicks. Any task may call these.
class Source {
 public:
  void SetLevel(float gain);
  void SetPosition(const Position& place);

 private:
  friend Mixer;
  friend Binaural;
  Source(Mixer& mixer, const Position& place, bool lfe)
      : mixer_(&mixer), lfe_(lfe), place_{place, place} {}

  Mixer* mixer_;
  bool lfe_;
  Glide<Position> place_;
  Glide<float> level_{1, 1};
  std::vector<float> gains_;  // by output channel, where the last step has ended
};

class Renderer {
 public:
  virtual ~Renderer() = default;
  virtual int64_t Outputs() const = 0;  // channels
  // One for each channel of the input. They live as long as the renderer.
  virtual std::vector<Source*> Sources() = 0;
  // How loud sources of low frequencies are where no speaker is made for them; 0 at first.
  virtual void SetLFE(float gain) = 0;
  // Renders the frames of `in`; `out` has room for as many. One task at a time.
  virtual void Process(std::span<const float> in, std::span<float> out) = 0;
  // How many frames the output is behind the input.
  virtual int64_t Latency() const { return 0; }
};

// Plays its sources on speakers around the listener. A source begins at the place of the
// input's speaker; together they do not get louder than the output can be.
class Mixer final : public Renderer {
 public:
  // `rate`: frames a second. `at`: where the speakers of `out` stand, if not as usual.
  Mixer(int64_t rate, const Layout& in, const Layout& out, std::vector<Position> at = {});

  int64_t Outputs() const override { return std::ssize(out_); }
  std::vector<Source*> Sources() override;
  void SetLFE(float gain) override;
  void Process(std::span<const float> in, std::span<float> out) override;

 private:
  friend Source;
  friend Binaural;
  void gains(const Source& source, const Position& place, std::span<float> gains) const;
  template <class T>
  void glide(Glide<T>& value, const T& to) const;
  void step(Source& source, std::span<const float> in, std::span<float> out);

  const int64_t rate_;
  const Layout out_;
  const Panner panner_;
  float scale_ = 1;  // of every gain
  std::vector<float> target_;

  std::mutex mu_;  // guards the rest, and the sources
  float lfe_ = 0;
  int64_t time_ = 0;  // frames so far
  std::vector<Source> sources_;
};

}  // namespace zoruduzo::spatial
