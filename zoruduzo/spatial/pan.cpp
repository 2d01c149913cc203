// A sound between two speakers is played by both, so that their directions, weighted with
// their gains, add up to its own (vector base amplitude panning). The gains' squares add up
// to 1, so it is as loud everywhere.
//
// Two speakers in front of the listener cannot show what is beside or behind him. There the
// nearer one alone plays it, more quietly the further behind it is.

#include "zoruduzo/spatial/pan.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace zoruduzo::spatial {
namespace {

constexpr double kHalfPower = 0.70710678;

struct Gains {
  double first, second;
};

// Of two speakers for a sound from `azimuth`. One is negative when it is not between them.
Gains pair(double azimuth, double first, double second) {
  constexpr double kRadian = std::numbers::pi / 180;
  const double x = cos(azimuth * kRadian), y = sin(azimuth * kRadian);
  const double x1 = cos(first * kRadian), y1 = sin(first * kRadian);
  const double x2 = cos(second * kRadian), y2 = sin(second * kRadian);
  const double det = y2 * x1 - x2 * y1;
  if (det == 0) return {1, 0};
  const double g1 = (y2 * x - x2 * y) / det, g2 = (x1 * y - y1 * x) / det;
  const double length = std::hypot(g1, g2);
  return length == 0 ? Gains{0, 0} : Gains{g1 / length, g2 / length};
}

// Of the left and the right one of a usual stereo pair.
Gains stereo(double azimuth) {
  const double aside = std::abs(azimuth);
  if (aside <= 30) return pair(azimuth, 30, -30);
  double near = kHalfPower, far = 0;
  if (aside <= 90) {
    near = pow(kHalfPower, (aside - 30) / 60);
  } else if (aside > 150) {
    const double turn = (aside - 150) / 30 * std::numbers::pi / 4;
    near = kHalfPower * cos(turn);
    far = kHalfPower * sin(turn);
  }
  return azimuth >= 0 ? Gains{near, far} : Gains{far, near};
}

}  // namespace

float distGain(const Position& from) {
  return from.Distance > 0 ? float(1 / std::max(from.Distance, 0.25)) : 1;
}

Panner::Panner(const Layout& speakers, const std::vector<Position>& at) {
  for (size_t i = 0; i < speakers.size(); i++)
    if (speakers[i] != LFE) places_.push_back({i, at[i].Azimuth});
  std::ranges::stable_sort(places_, {}, &Place::azimuth);
}

void Panner::pan(const Position& from, std::span<float> gains) const {
  std::ranges::fill(gains, 0.f);
  const double azimuth = wrap(from.Azimuth);
  if (places_.size() == 1) {
    const auto [left, right] = stereo(azimuth);
    gains[places_[0].channel] = float(kHalfPower * (left + right));
  } else if (places_.size() == 2 && places_[0].azimuth == -30 && places_[1].azimuth == 30) {
    const auto [left, right] = stereo(azimuth);
    gains[places_[0].channel] = float(right);
    gains[places_[1].channel] = float(left);
  } else if (!places_.empty()) {
    between(azimuth, gains);
  }

  for (float& gain : gains) gain *= distGain(from);
}

// Finds the two neighbours that the sound is between, or else the nearest speaker.
void Panner::between(double azimuth, std::span<float> gains) const {
  double best = -1e-9;
  const Place *first = nullptr, *second = nullptr;
  Gains found;
  for (size_t i = 0; i < places_.size(); i++) {
    const Place &a = places_[i], &b = places_[(i + 1) % places_.size()];
    const double apart = b.azimuth - a.azimuth;
    if ((apart <= 0 ? apart + 360 : apart) >= 180) continue;
    const Gains g = pair(azimuth, a.azimuth, b.azimuth);
    const double score = std::min(g.first, g.second);
    if (first ? score <= best : score < best) continue;
    best = score;
    first = &a;
    second = &b;
    found = g;
  }
  if (first) {
    gains[first->channel] = float(std::max(found.first, 0.0));
    gains[second->channel] = float(std::max(found.second, 0.0));
    return;
  }
  const auto nearest = std::ranges::min_element(places_, {}, [&](const Place& p) {
    return std::pair(std::abs(wrap(azimuth - p.azimuth)), p.channel);
  });
  gains[nearest->channel] = 1;
}

}  // namespace zoruduzo::spatial
