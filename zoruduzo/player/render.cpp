// A stream says which speaker each of its channels is meant for, and a device has the usual
// speakers for its number of channels. The renderer between them pans each channel from its
// place onto the speakers that are there; headphones count as two. Only as they are the
// channels go through untouched.
//
// Levels and places of channels are settings of a renderer, which glides to them. For another
// mode, another room or other speakers there is another renderer: the old one and the new one
// both run for a moment, so that neither the end of one nor the beginning of the other clicks.

#include "zoruduzo/player/render.h"

#include <algorithm>
#include <utility>

namespace zoruduzo::player {
namespace {

constexpr float kLFE = 0.7071f;

int64_t fadeframes(int64_t rate) { return std::max<int64_t>(rate / 50, 1); }

std::unique_ptr<spatial::Renderer> makerenderer(const Formats& f, const Settings& settings) {
  const spatial::Layout device = spatial::DefaultLayout(f.devicechannels),
                        stream = spatial::FromMask(f.mask, f.channels);
  switch (settings.Mode) {
    case AsIs:
      if (settings.Channels.empty()) return nullptr;
      return std::make_unique<spatial::Mixer>(f.rate, device, device);
    case Headphones:
      return std::make_unique<spatial::Mixer>(
          f.rate, stream, spatial::DefaultLayout(std::min<int64_t>(f.devicechannels, 2)));
    default:
      return std::make_unique<spatial::Mixer>(f.rate, stream, device, settings.Places);
  }
}

}  // namespace

// ---- A way ----

// It begins with its settings, and does not glide to them first.
Rendering::Way::Way(const Formats& formats, const Wanted& wanted)
    : formats(formats), renderer(makerenderer(formats, *wanted)) {
  applySettings(wanted);
  if (renderer) render(std::vector<float>(fadeframes(formats.rate) * formats.channels));
}

bool Rendering::Way::serves(const Settings& wanted) const {
  if (wanted.Mode != settings->Mode) return false;
  switch (wanted.Mode) {
    case AsIs:
      return renderer || wanted.Channels.empty();
    case Headphones:
      return wanted.Dry == settings->Dry;
    default:
      return wanted.Places == settings->Places;
  }
}

void Rendering::Way::applySettings(const Wanted& wanted) {
  if (std::exchange(settings, wanted) == wanted || !renderer) return;
  renderer->SetLFE(wanted->LFE ? kLFE : 0);

  const std::vector<ChannelSetting>& channels = wanted->Channels;
  const bool solo = std::ranges::any_of(channels, &ChannelSetting::Solo);
  const auto places = spatial::Positions(spatial::FromMask(formats.mask, formats.channels));
  const std::vector<spatial::Source*> sources = renderer->Sources();
  for (size_t i = 0; i < sources.size(); i++) {
    const ChannelSetting c = i < channels.size() ? channels[i] : ChannelSetting();
    sources[i]->SetLevel(c.Mute || (solo && !c.Solo) ? 0 : c.Level);
    if (wanted->Mode != AsIs) sources[i]->SetPosition(c.Place.value_or(places[i]));
  }
}

std::span<const float> Rendering::Way::render(std::span<const float> frames) {
  const int64_t count = std::ssize(frames) / formats.channels;
  if (settings->Mode == AsIs) frames = fitted(frames, formats.channels);
  if (!renderer) return frames;
  const int64_t outputs = renderer->Outputs();
  rendered.resize(count * outputs);
  renderer->Process(frames, rendered);
  return fitted(rendered, outputs);
}

// With the device's number of channels: surplus ones are dropped, missing ones silent.
std::span<const float> Rendering::Way::fitted(std::span<const float> frames, int64_t channels) {
  const int64_t want = formats.devicechannels, both = std::min(want, channels);
  if (channels == want) return frames;
  fit.assign(frames.size() / channels * want, 0);
  for (size_t from = 0, to = 0; to < fit.size(); from += channels, to += want)
    std::copy_n(&frames[from], both, &fit[to]);
  return fit;
}

// ---- From one to the next ----

std::span<const float> Rendering::render(const Formats& formats, const Wanted& settings,
                                         std::span<const float> frames) {
  const bool fades = now_ && now_->formats == formats;
  if (!fades || (!left_ && !now_->serves(*settings))) {
    left_ = fades ? fadeframes(formats.rate) : 0;
    old_ = std::exchange(now_, Way(formats, settings));
  }
  if (now_->serves(*settings)) now_->applySettings(settings);
  std::span<const float> out = now_->render(frames);
  if (!left_) return out;

  std::span<const float> old = old_->render(frames);
  mixed_.assign(out.begin(), out.end());
  for (size_t i = 0; i < mixed_.size() && left_; left_--) {
    const float weight = float(left_) / float(fadeframes(formats.rate));
    for (int64_t c = 0; c < formats.devicechannels; c++, i++)
      mixed_[i] = old[i] * weight + (1 - weight) * out[i];
  }
  return mixed_;
}

}  // namespace zoruduzo::player
