// A stream says which speaker each of its channels is meant for, and a device has the usual
// speakers for its number of channels. The renderer between them pans each channel from its
// place onto the speakers that are there. Only as they are the channels go through untouched.
//
// Headphones have a renderer of their own, whose filters take up to half a second to make. Until
// they are there, and on a device of one channel, headphones count as speakers.
//
// Levels and places of channels are settings of a renderer, which glides to them. For another
// mode, another room or other speakers there is another renderer: the old one and the new one
// both run for a moment, so that neither the end of one nor the beginning of the other clicks.
// The new one has heard the last 20 ms by then: it may be late, and its room needs some sound.
// When the stream has other channels, the old one cannot go on with them. It hears silence, and
// what it still holds back is added to what the new one makes.

#include "zoruduzo/player/render.h"

#include <algorithm>
#include <atomic>
#include <system_error>
#include <utility>

#include "base/task.h"
#include "zoruduzo/internal/resample/resample.h"
#include "zoruduzo/spatial/binaural.h"

namespace zoruduzo::player {
namespace {

constexpr float kLFE = 0.7071f;

int64_t fadeframes(int64_t rate) { return std::clamp<int64_t>(rate / 50, 1, 16384); }

// Whether filters for headphones are still to come. A task of their own makes them, one at a
// time: a stream may have other rates faster than they are made. So ask again.
bool headphoneswait(const Formats& f, const Settings& settings) {
  static std::atomic<bool> busy = false;
  if (settings.Mode != Headphones || f.devicechannels < 2 || spatial::BinauralReady(f.rate))
    return false;
  if (busy.exchange(true)) return true;
  try {
    base::spawn("headphones", [rate = f.rate] {
      spatial::PrepareBinaural(rate);
      busy = false;
    }).detach();
  } catch (const std::system_error&) {  // it sounds without them, too
    busy = false;
  }
  return true;
}

std::unique_ptr<spatial::Renderer> makerenderer(const Formats& f, const Settings& settings,
                                                bool waits) {
  const spatial::Layout device = spatial::DefaultLayout(f.devicechannels),
                        stream = spatial::FromMask(f.mask, f.channels);
  switch (settings.Mode) {
    case AsIs:
      if (settings.Channels.empty()) return nullptr;
      return std::make_unique<spatial::Mixer>(f.rate, device, device);
    case Headphones:
      if (f.devicechannels > 1 && !waits)
        if (auto made = spatial::Binaural::New(f.rate, stream, !settings.Dry))
          return std::move(*made);
      return std::make_unique<spatial::Mixer>(
          f.rate, stream, spatial::DefaultLayout(std::min<int64_t>(f.devicechannels, 2)));
    default:
      return std::make_unique<spatial::Mixer>(f.rate, stream, device, settings.Places);
  }
}

}  // namespace

// ---- A way ----

// It begins with its settings, and does not glide to them first.
Rendering::Way::Way(const Formats& formats, const Wanted& wanted, std::span<const float> before)
    : formats(formats),
      waits(headphoneswait(formats, *wanted)),
      renderer(makerenderer(formats, *wanted, waits)) {
  applySettings(wanted);
  if (!renderer) return;
  std::vector<float> lead(fadeframes(formats.rate) * formats.channels);
  for (size_t i = 0; i < before.size(); i++)
    lead.push_back(before[i] * float(i) / float(before.size()));
  render(lead);
}

bool Rendering::Way::serves(const Settings& wanted) const {
  if (wanted.Mode != settings->Mode) return false;
  switch (wanted.Mode) {
    case AsIs:
      return renderer || wanted.Channels.empty();
    case Headphones:
      return wanted.Dry == settings->Dry && (!waits || headphoneswait(formats, wanted));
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
  const bool fades = now_ && now_->formats == formats && !rested_;
  if (!fades) before_ = followed(formats);
  if (!fades || (!left_ && !now_->serves(*settings))) {
    ends_ = !fades;
    const bool heard = now_ && now_->formats.rate == formats.rate &&
                       now_->formats.devicechannels == formats.devicechannels;
    left_ = heard ? fadeframes(formats.rate) : 0;
    old_ = std::exchange(now_, Way(formats, settings, before_));
  }
  if (std::exchange(rested_, false)) late_ = now_->latency();
  if (now_->serves(*settings)) now_->applySettings(settings);
  const size_t keep = fadeframes(formats.rate) * formats.channels;
  before_.insert(before_.end(), frames.begin(), frames.end());
  before_.erase(before_.begin(), before_.end() - std::min(keep, before_.size()));
  std::span<const float> out = now_->render(frames);
  if (!left_) return intime(out);

  const std::vector<float> silence(
      ends_ ? std::ssize(frames) / formats.channels * old_->formats.channels : 0);
  std::span<const float> old = old_->render(ends_ ? silence : frames);
  mixed_.assign(out.begin(), out.end());
  for (size_t i = 0; i < mixed_.size() && left_; left_--) {
    const float part = float(left_) / float(fadeframes(formats.rate));
    const float weight = ends_ ? std::min(2 * part, 1.f) : part;
    for (int64_t c = 0; c < formats.devicechannels; c++, i++)
      mixed_[i] = old[i] * weight + (ends_ ? 1 : 1 - weight) * out[i];
  }
  return intime(mixed_);
}

std::span<const float> Rendering::intime(std::span<const float> frames) {
  const int64_t channels = now_->formats.devicechannels,
                late = std::min(late_, std::ssize(frames) / channels);
  late_ -= late;
  return frames.subspan(late * channels);
}

std::span<const float> Rendering::rest() {
  if (!now_ || rested_) return {};
  const Formats formats = now_->formats;
  const Wanted settings = now_->settings;
  const std::vector<float> before = before_;
  const auto last =
      render(formats, settings, std::vector<float>(now_->latency() * formats.channels));
  before_ = before;
  rested_ = true;
  return last;
}

// What a stream in this format goes on from: the last frames, if only their rate is another.
std::vector<float> Rendering::followed(const Formats& f) const {
  if (!rested_ || !now_->latency() || now_->formats.channels != f.channels ||
      now_->formats.mask != f.mask)
    return {};
  const int64_t rate = now_->formats.rate, have = std::ssize(before_) / f.channels;
  const int64_t frames = std::min(have, 1 + fadeframes(f.rate) * rate / f.rate);
  resample::Resampler resampler(f.channels, rate, f.rate);
  std::vector<float> before =
      resampler.Process(std::span(before_).last(frames * f.channels), false);
  const std::vector<float> last = resampler.Change(f.rate).first;
  before.insert(before.end(), last.begin(), last.end());
  return before;
}

}  // namespace zoruduzo::player
