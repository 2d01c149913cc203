// A stream says which speaker each of its channels is meant for, and a device has the usual
// speakers for its number of channels. The renderer between them pans each channel from its
// place onto the speakers that are there; headphones count as two. Only as they are the
// channels go through untouched.
//
// When the mode changes, the old way and the new one both run for a moment, so that neither
// the end of one nor the beginning of the other clicks.

#include "zoruduzo/player/render.h"

#include <algorithm>
#include <utility>

namespace zoruduzo::player {
namespace {

constexpr float kLFE = 0.7071f;

int64_t fadeframes(int64_t rate) { return std::max<int64_t>(rate / 50, 1); }

std::unique_ptr<spatial::Renderer> makerenderer(const Route& route) {
  if (route.mode == AsIs) return nullptr;
  const int64_t speakers =
      route.mode == Headphones ? std::min<int64_t>(route.devicechannels, 2) : route.devicechannels;
  auto mixer = std::make_unique<spatial::Mixer>(
      route.rate, spatial::FromMask(route.mask, route.channels), spatial::DefaultLayout(speakers));
  mixer->SetLFE(kLFE);
  return mixer;
}

}  // namespace

Rendering::Way::Way(const Route& route) : route(route), renderer(makerenderer(route)) {}

std::span<const float> Rendering::Way::render(std::span<const float> frames) {
  if (!renderer) return fitted(frames, route.channels);
  rendered.resize(frames.size() / route.channels * renderer->Outputs());
  renderer->Process(frames, rendered);
  return fitted(rendered, renderer->Outputs());
}

// With the device's number of channels: surplus ones are dropped, missing ones silent.
std::span<const float> Rendering::Way::fitted(std::span<const float> frames, int64_t channels) {
  const int64_t want = route.devicechannels, both = std::min(want, channels);
  if (channels == want) return frames;
  fit.assign(frames.size() / channels * want, 0);
  for (size_t from = 0, to = 0; to < fit.size(); from += channels, to += want)
    std::copy_n(&frames[from], both, &fit[to]);
  return fit;
}

std::span<const float> Rendering::render(const Route& route, std::span<const float> frames) {
  if (!now_ || now_->route != route) {
    Route before = route;
    if (now_) before.mode = now_->route.mode;
    left_ = now_ && now_->route == before ? fadeframes(route.rate) : 0;
    old_ = std::exchange(now_, Way(route));
  }
  std::span<const float> out = now_->render(frames);
  if (!left_) return out;

  std::span<const float> old = old_->render(frames);
  mixed_.assign(out.begin(), out.end());
  for (size_t i = 0; i < mixed_.size() && left_; left_--) {
    const float weight = float(left_) / float(fadeframes(route.rate));
    for (int64_t c = 0; c < route.devicechannels; c++, i++)
      mixed_[i] = old[i] * weight + (1 - weight) * out[i];
  }
  return mixed_;
}

}  // namespace zoruduzo::player
