// The program carries a data set: the sound of an impulse at both ears of a listener, from a
// thousand directions, and the echo of a room for eight of them. From it come the filters for
// the rate at which somebody plays: converted to that rate, cut into blocks and transformed, so
// that filtering a block is one product for each frequency.
//
// The data set, least significant byte first, with samples of 16 bits that are multiplied by the
// scale before them:
//
//   "SADIED1\0"  rate u32  taps u32  directions u32  scale f32
//   directions:  azimuth and elevation s16, in tenths of a degree; taps pairs of samples
//                taps u32  rooms u32  scale f32
//   rooms:       azimuth s16; taps pairs of samples
//
// The mark at the front names the form, not whose ears they are: data/make.cpp tells that.
//
// A chain of sounds may have another rate every few kilobytes, and the filters of one take some
// 10 MB. So only the latest stay, and rates at which nobody listens to music have none.

#include "zoruduzo/spatial/filters.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <cmath>
#include <complex>
#include <list>
#include <mutex>
#include <numbers>

#include "base/bytes.h"
#include "base/vectors.h"
#include "zoruduzo/internal/fft/fft.h"
#include "zoruduzo/internal/resample/resample.h"

std::span<const uint8_t> headphonedata();  // data/headphones.bin

namespace zoruduzo::spatial {
namespace {

using base::Err;
using base::four;
using base::Result;

constexpr int64_t kLeastRate = 2000, kMostRate = 384'000;
constexpr size_t kKept = 4;  // rates

struct Response {
  double azimuth, elevation;
  std::vector<float> taps;  // pairs
};

struct DataSet {
  int64_t rate;
  std::vector<Response> directions, rooms;
};

Result<DataSet> parse(std::span<const uint8_t> data) {
  const Err damaged("spatial: the binaural data is damaged");
  base::ByteReader in(data);
  const bool magic = base::textof(in.take(8)) == std::string_view("SADIED1", 8);
  DataSet set{in.le<uint32_t>()};
  if (!magic || !set.rate) return damaged;

  uint32_t taps = in.le<uint32_t>();
  for (auto* list : {&set.directions, &set.rooms}) {
    const bool rooms = list == &set.rooms;
    if (rooms) taps = in.le<uint32_t>();
    const auto count = in.le<uint32_t>();
    const auto scale = std::bit_cast<float>(in.le<uint32_t>());
    if (!taps || !count) return damaged;
    for (uint32_t i = 0; i < count; i++) {
      Response r{double(int16_t(in.le<uint16_t>())) / 10};
      if (!rooms) r.elevation = double(int16_t(in.le<uint16_t>())) / 10;
      const auto samples = in.take(size_t{taps} * 4);
      if (in.truncated()) return damaged;
      for (size_t at = 0; at < samples.size(); at += 2)
        r.taps.push_back(float(int16_t(base::le<uint16_t>(&samples[at]))) * scale);
      list->push_back(std::move(r));
    }
  }
  if (in.left()) return damaged;
  return set;
}

// All responses at once, as the channels of one sound. Fewer samples with the same sum are
// each louder.
void resample(std::vector<Response>& all, int64_t from, int64_t to) {
  if (from == to) return;
  const size_t channels = all.size() * 2;
  std::vector<float> in(all[0].taps.size() / 2 * channels);
  for (size_t r = 0; r < all.size(); r++)
    for (size_t i = 0; i < all[r].taps.size(); i++)
      in[i / 2 * channels + r * 2 + i % 2] = all[r].taps[i];
  const auto out = resample::Resampler(int64_t(channels), from, to).Process(in, true);
  const float louder = float(from) / float(to);
  for (size_t r = 0; r < all.size(); r++) {
    all[r].taps.resize(out.size() / all.size());
    for (size_t i = 0; i < all[r].taps.size(); i++)
      all[r].taps[i] = out[i / 2 * channels + r * 2 + i % 2] * louder;
  }
}

// Both ears' taps from one on, as many as a block has: the transform of two real sounds as one
// complex sound holds the spectra of both.
void transform(const Response& r, size_t first, size_t n, Spectrum& left, Spectrum& right) {
  const auto& fft = fft::Fft<float>::of(2 * n);
  std::vector<std::complex<float>> both(2 * n);
  for (size_t i = 0; i < n && 2 * (first + i) < r.taps.size(); i++)
    both[i] = {r.taps[2 * (first + i)], r.taps[2 * (first + i) + 1]};
  fft.forward(both, both);
  left.resize(2 * Half(n));
  right.resize(2 * Half(n));
  for (size_t k = 0; k <= n; k++) {
    const auto a = both[k], b = std::conj(both[(2 * n - k) % (2 * n)]);
    const auto l = (a + b) / 2.f, r = (a - b) / 2.f;
    left[k] = l.real();
    left[Half(n) + k] = l.imag();
    right[k] = r.imag();
    right[Half(n) + k] = -r.real();
  }
}

// From 0 up to 360; also for what is no number.
double around(double azimuth) {
  azimuth = wrap(azimuth);
  return azimuth >= 0 ? azimuth : azimuth < 0 ? azimuth + 360 : 0;
}

Filters::Direction unit(double azimuth, double elevation) {
  const double az = azimuth * std::numbers::pi / 180, el = elevation * std::numbers::pi / 180;
  return {std::cos(el) * std::cos(az), std::cos(el) * std::sin(az), std::sin(el)};
}

}  // namespace

void mulAdd(Spectrum& sum, const Spectrum& a, const Spectrum& b) {
  if (a.empty()) return;
  const size_t half = sum.size() / 2;
  for (size_t k = 0, i = half; k < half; k += 4, i += 4) {
    const base::Floats ar = four(&a[k]), ai = four(&a[i]), br = four(&b[k]), bi = four(&b[i]);
    four(&sum[k]) += ar * br - ai * bi;
    four(&sum[i]) += ar * bi + ai * br;
  }
}

int Filters::nearest(const Position& place) const {
  const Direction to = unit(place.Azimuth, place.Elevation);
  int best = 0;
  double most = -2;
  for (size_t i = 0; i < directions.size(); i++) {
    const Direction& d = directions[i];
    const double close = d.x * to.x + d.y * to.y + d.z * to.z;
    if (close > most) {
      most = close;
      best = int(i);
    }
  }
  return best;
}

void Filters::roomGains(double azimuth, std::span<float> gains) const {
  std::ranges::fill(gains, 0.f);
  const double place = around(azimuth) * double(rooms.size()) / 360;
  const auto i = size_t(place);
  const double turn = (place - double(i)) * std::numbers::pi / 2;
  gains[i % rooms.size()] += float(std::cos(turn));
  gains[(i + 1) % rooms.size()] += float(std::sin(turn));
}

Result<std::shared_ptr<const Filters>> makeSet(std::span<const uint8_t> data, int64_t rate) {
  if (rate < kLeastRate || rate > kMostRate)
    return base::errorf("spatial: there is no binaural sound at {} Hz", rate);
  auto parsed = parse(data);
  if (!parsed) return parsed.err();
  auto& [from, directions, rooms] = *parsed;
  std::ranges::stable_sort(rooms, {}, [](const Response& r) { return around(r.azimuth); });
  for (size_t i = 0; i < rooms.size(); i++)
    if (std::abs(around(rooms[i].azimuth) - double(i) * 360 / double(rooms.size())) > 0.05)
      return Err("spatial: the binaural data's rooms are not evenly spaced");
  resample(directions, from, rate);
  resample(rooms, from, rate);

  auto set = std::make_shared<Filters>();
  set->n = 32;
  while (set->n * 48000 < rate * 256) set->n *= 2;
  const auto n = size_t(set->n);
  for (const Response& r : directions) {
    auto& d = set->directions.emplace_back(unit(r.azimuth, r.elevation));
    transform(r, 0, n, d.ears[0], d.ears[1]);
  }
  set->parts = (rooms[0].taps.size() / 2 + n - 1) / n;
  for (const Response& r : rooms) {
    auto& [ears] = set->rooms.emplace_back();
    for (auto& ear : ears) ear.resize(set->parts);
    for (size_t q = 0; q < set->parts; q++) transform(r, q * n, n, ears[0][q], ears[1][q]);
  }
  return std::shared_ptr<const Filters>(std::move(set));
}

// ---- The sets of the last rates ----

namespace {

struct Entry {
  int64_t rate;
  std::once_flag once;
  std::atomic<bool> done = false;
  Result<std::shared_ptr<const Filters>> set = std::shared_ptr<const Filters>();
};

// A task may still be making one when the program ends, so the list is never destroyed.
std::shared_ptr<Entry> entryFor(int64_t rate) {
  static auto* mu = new std::mutex;
  static auto* entries = new std::list<std::shared_ptr<Entry>>;  // the latest first
  std::lock_guard lock(*mu);
  auto found = std::ranges::find(*entries, rate, &Entry::rate);
  if (found == entries->end()) {
    found = entries->insert(found, std::make_shared<Entry>());
    (*found)->rate = rate;
  }
  entries->splice(entries->begin(), *entries, found);
  if (entries->size() > kKept) entries->pop_back();
  return entries->front();
}

}  // namespace

Result<std::shared_ptr<const Filters>> loadSet(int64_t rate) {
  const auto entry = entryFor(rate);
  std::call_once(entry->once, [&] {
    entry->set = makeSet(headphonedata(), rate);
    entry->done = true;
  });
  return entry->set;
}

Err PrepareBinaural(int64_t rate) { return loadSet(rate).err(); }

bool BinauralReady(int64_t rate) { return entryFor(rate)->done; }

}  // namespace zoruduzo::spatial
