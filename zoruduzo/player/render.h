// The channels of a stream, as those of a device.
#pragma once

#include <optional>
#include <vector>

#include "zoruduzo/spatial/mixer.h"

namespace zoruduzo::player {

enum Mode {
  Speakers,  // each channel from its place, on the device's speakers
  AsIs,      // each on the speaker of its number, or nowhere
  Headphones,
};

// What the way from one to the other depends on.
struct Route {
  Mode mode;
  int64_t rate, channels;  // the stream's
  uint32_t mask;
  int64_t devicechannels;
  bool operator==(const Route&) const = default;
};

// Used by one task at a time.
class Rendering {
 public:
  // A new mode fades in over 20 ms. The result is valid until the next call.
  std::span<const float> render(const Route& route, std::span<const float> frames);

 private:
  struct Way {
    explicit Way(const Route& route);
    std::span<const float> render(std::span<const float> frames);
    std::span<const float> fitted(std::span<const float> frames, int64_t channels);

    Route route;
    std::unique_ptr<spatial::Renderer> renderer;  // none for AsIs
    std::vector<float> rendered, fit;
  };

  std::optional<Way> now_, old_;
  int64_t left_ = 0;  // frames in which old_ is still heard
  std::vector<float> mixed_;
};

}  // namespace zoruduzo::player
