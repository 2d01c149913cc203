// The channels of a stream, as those of a device.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "zoruduzo/spatial/mixer.h"

namespace zoruduzo::player {

enum Mode {
  Speakers,  // each channel from its place, on the device's speakers
  AsIs,      // each on the speaker of its number, or nowhere
  Headphones,
};

// How a channel of the stream is played.
struct ChannelSetting {
  float Level = 1;
  bool Mute = false;
  bool Solo = false;                       // only such channels are heard, if there are any
  std::optional<spatial::Position> Place;  // not its speaker's; without effect in AsIs
};

// What may change while it plays, at any time and without a click.
struct Settings {
  enum Mode Mode = Speakers;
  double Volume = 1;
  bool LFE = true;   // low frequencies are heard where the device has no speaker for them
  bool Dry = false;  // headphones without the sound of a room
  std::vector<spatial::Position> Places;  // where the device's speakers stand; none: as usual
  std::vector<ChannelSetting> Channels;   // further ones are played as they are
};

// What comes and what is wanted.
struct Formats {
  int64_t rate, channels;  // the stream's
  uint32_t mask;
  int64_t devicechannels;
  bool operator==(const Formats&) const = default;
};

// Used by one task at a time. The volume is not its business.
class Rendering {
 public:
  using Wanted = std::shared_ptr<const Settings>;
  // The result is valid until the next call.
  std::span<const float> render(const Formats& formats, const Wanted& settings,
                                std::span<const float> frames);
  // What it still holds back: before another rate or device, and at the end of the stream.
  std::span<const float> rest();

 private:
  std::span<const float> intime(std::span<const float> frames);
  std::vector<float> followed(const Formats& f) const;

  // From one format to the other in a certain mode.
  struct Way {
    Way(const Formats& formats, const Wanted& settings, std::span<const float> before);
    bool serves(const Settings& wanted) const;  // without another renderer
    void applySettings(const Wanted& wanted);
    std::span<const float> render(std::span<const float> frames);
    std::span<const float> fitted(std::span<const float> frames, int64_t channels);
    int64_t latency() const { return renderer ? renderer->Latency() : 0; }

    Formats formats;
    Wanted settings;
    bool waits;  // there is something better to come for headphones
    std::unique_ptr<spatial::Renderer> renderer;  // none while AsIs changes nothing
    std::vector<float> rendered, fit;
  };

  std::optional<Way> now_, old_;
  int64_t left_ = 0;           // frames in which old_ is still heard
  bool ends_ = false;          // old_ was for another format
  bool rested_ = false;        // nothing is held back any more
  int64_t late_ = 0;           // frames to leave out: what was held back has filled their time
  std::vector<float> before_;  // the last frames that came
  std::vector<float> mixed_;
};

}  // namespace zoruduzo::player
