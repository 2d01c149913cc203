// Makes headphones.bin, the sound of every direction at a listener's ears, from measurements
// on a dummy head that come with Debian's libmysofa1. The build does not run this. By hand,
// with libmysofa-dev:
//
//   cd zoruduzo/spatial/data
//   g++ -std=c++20 -O2 -I../../.. make.cpp ../../internal/fft/fft.cpp -lmysofa -o /tmp/make
//   /tmp/make headphones.bin
//
// What all directions have in common is the loudspeaker, the ear canal and the microphone
// of the measurement, with 20 dB more at 2 kHz than in the bass. The listener has ears of
// their own, so that is taken out, by a filter that does not ring before the sound. Below
// 300 Hz the loudspeaker gave little; there a head is no obstacle, and all is equally loud. It is
// a little louder than the rest, or music would have less bass from ahead than on speakers.
//
// Nobody has measured a room, so eight are computed: the listener sits in a small one, and the
// sound comes from a speaker in one of eight directions. Each wall reflects it once, from where
// the speaker's mirror image is; then noise fades away, which each ear hears differently.

#include <mysofa.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <complex>
#include <cstdio>
#include <numbers>
#include <random>

#include "base/bytes.h"
#include "zoruduzo/internal/fft/fft.h"

constexpr int kRate = 48000;
constexpr size_t kSilent = 20, kTaps = 256, kFade = 32;
constexpr size_t kRoomTaps = kRate * 3 / 10;
constexpr size_t kFft = 2048, kLow = 300 * kFft / kRate;
constexpr double kBass = 1.2;

using Ears = std::array<std::vector<double>, 2>;
using Bins = std::vector<std::complex<double>>;
struct Response {
  double azimuth, elevation;
  Ears ears;
};

static double radians(double degrees) { return degrees * std::numbers::pi / 180; }

static double energy(const Ears& ears) {
  double sum = 0;
  for (const auto& ear : ears)
    for (double tap : ear) sum += tap * tap;
  return sum;
}

static void multiply(Ears& ears, double factor) {
  for (auto& ear : ears)
    for (double& tap : ear) tap *= factor;
}

static Bins transformed(const Bins& in, bool back = false) {
  Bins out(kFft);
  const auto& fft = zoruduzo::fft::Fft<double>::of(kFft);
  back ? fft.inverse(in, out) : fft.forward(in, out);
  if (back)
    for (auto& value : out) value /= kFft;
  return out;
}

static std::vector<Response> measured() {
  int taps, err;
  MYSOFA_EASY* set =
      mysofa_open("/usr/share/libmysofa/MIT_KEMAR_normal_pinna.sofa", kRate, &taps, &err);
  if (!set) {
    fprintf(stderr, "no measurements: %d\n", err);
    exit(1);
  }
  std::vector<Response> all;
  for (int elevation : {-60, -30, 0, 30, 60, 90}) {
    const int step = elevation % 90 ? 5 : 1;
    for (int azimuth = 0; azimuth < 360; azimuth += step) {
      // Nothing is measured further down.
      const double az = radians(azimuth), el = radians(std::max(elevation, -40));
      std::vector<float> left(taps), right(taps);
      float delays[2];
      mysofa_getfilter_float(set, float(cos(el) * cos(az)), float(cos(el) * sin(az)),
                             float(sin(el)), left.data(), right.data(), &delays[0], &delays[1]);
      all.push_back({double(azimuth > 180 ? azimuth - 360 : azimuth),
                     double(elevation),
                     {std::vector<double>(left.begin(), left.end()),
                      std::vector<double>(right.begin(), right.end())}});
    }
  }
  mysofa_close(set);
  return all;
}

// Takes out what all directions have in common.
static void equalize(std::vector<Response>& all) {
  std::vector<Bins> spectra;
  std::vector<double> power(kFft);
  for (const Response& r : all) {
    const double weight = std::cos(radians(r.elevation)) * (r.elevation ? 5 : 1);
    for (const auto& ear : r.ears) {
      Bins bins(ear.begin(), ear.end());
      bins.resize(kFft);
      spectra.push_back(transformed(bins));
      for (size_t i = 0; i < kFft; i++) power[i] += weight * std::norm(spectra.back()[i]);
    }
  }

  // The inverse of that, with the least delay that its loudness allows: the real cepstrum,
  // folded. Nothing is raised by more than 30 dB.
  const double least = *std::ranges::max_element(power) / 1000;
  Bins inverse(kFft);
  for (size_t i = 0; i < kFft; i++) inverse[i] = -std::log(std::max(power[i], least)) / 2;
  inverse = transformed(inverse, true);
  for (size_t i = 1; i < kFft / 2; i++) inverse[i] *= 2;
  std::fill(inverse.begin() + kFft / 2 + 1, inverse.end(), 0);
  inverse = transformed(inverse);
  for (auto& bin : inverse) bin = std::exp(bin);

  auto spectrum = spectra.begin();
  for (Response& r : all)
    for (auto& ear : r.ears) {
      Bins& bins = *spectrum++;
      for (size_t i = 0; i < kFft; i++) bins[i] *= inverse[i];
      const std::complex<double> low = bins[kLow];
      for (size_t i = 0; i < kLow; i++) {
        bins[i] = std::polar(std::abs(low) * kBass, std::arg(low) * double(i) / kLow);
        if (i) bins[kFft - i] = std::conj(bins[i]);
      }
      const Bins sound = transformed(bins, true);
      ear.resize(kTaps);
      for (size_t i = 0; i < kTaps; i++)
        ear[i] = sound[kSilent + i].real() * std::min(1.0, double(kTaps - i) / kFade);
    }
}

// Metres: the room's walls seen from the listener, and how far away the speaker is.
constexpr double kWalls[3][2] = {{-2.2, 2.8}, {-1.9, 2.1}, {-1.2, 1.5}};
constexpr double kSpeaker = 1.6, kReflected = 0.7, kSound = 343;

static Response room(double azimuth, const std::vector<Response>& directions,
                     std::mt19937& random) {
  Response out{azimuth, 0, {std::vector<double>(kRoomTaps), std::vector<double>(kRoomTaps)}};
  for (int axis = 0; axis < 3; axis++)
    for (double wall : kWalls[axis]) {
      double at[3] = {kSpeaker * cos(radians(azimuth)), kSpeaker * sin(radians(azimuth)), 0};
      at[axis] = 2 * wall - at[axis];
      const double distance = std::hypot(at[0], at[1], at[2]);
      auto closeness = [&](const Response& r) {
        const double az = radians(r.azimuth), el = radians(r.elevation);
        return at[0] * cos(el) * cos(az) + at[1] * cos(el) * sin(az) + at[2] * sin(el);
      };
      const Response& from = *std::ranges::max_element(directions, {}, closeness);
      const auto later = size_t((distance - kSpeaker) / kSound * kRate);
      for (int e = 0; e < 2; e++)
        for (size_t i = 0; i < kTaps; i++)
          out.ears[e][later + i] += from.ears[e][i] * kReflected * kSpeaker / distance;
    }

  // As loud as the reflections. High frequencies are the first that walls swallow.
  Ears noise;
  for (auto& ear : noise) {
    double smooth = 0;
    for (size_t i = 0; i < kRoomTaps; i++) {
      const double time = double(i) / kRoomTaps, rise = std::min(1.0, time / 0.07);
      smooth += (double(random()) / 2147483648 - 1 - smooth) * (0.7 - 0.5 * time);
      ear.push_back(smooth * rise * std::pow(10, -3 * time) * std::min(1.0, (1 - time) * 10));
    }
  }
  multiply(noise, std::sqrt(energy(out.ears) / energy(noise)));
  for (int e = 0; e < 2; e++)
    for (size_t i = 0; i < kRoomTaps; i++) out.ears[e][i] += noise[e][i];
  return out;
}

// Samples of 16 bits, and what they are multiplied with.
static void write(base::ByteWriter& file, const std::vector<Response>& all, bool elevation) {
  double most = 0;
  for (const Response& r : all)
    for (const auto& ear : r.ears)
      for (double tap : ear) most = std::max(most, std::abs(tap));
  const auto scale = float(most / 32767);
  file.le<uint32_t>(std::bit_cast<uint32_t>(scale));
  for (const Response& r : all) {
    file.le<uint16_t>(uint16_t(int16_t(r.azimuth * 10)));
    if (elevation) file.le<uint16_t>(uint16_t(int16_t(r.elevation * 10)));
    for (size_t i = 0; i < r.ears[0].size(); i++)
      for (const auto& ear : r.ears)
        file.le<uint16_t>(uint16_t(int16_t(std::lround(ear[i] / scale))));
  }
}

int main(int, char** argv) {
  std::vector<Response> directions = measured(), rooms;
  equalize(directions);

  // From ahead noise is as loud as on two speakers that share it: within 1 dB, be it white or
  // pink, in a room or not. The room is 10 dB below.
  const double loud = 1.135;
  const auto& ahead = *std::ranges::find_if(
      directions, [](const Response& r) { return r.azimuth == 0 && r.elevation == 0; });
  const double factor = std::sqrt(loud / energy(ahead.ears));
  for (Response& r : directions) multiply(r.ears, factor);

  std::mt19937 random(1);
  for (int azimuth : {0, 45, 90, 135, 180, -135, -90, -45}) {
    rooms.push_back(room(azimuth, directions, random));
    multiply(rooms.back().ears, std::sqrt(loud / 10 / energy(rooms.back().ears)));
  }

  base::ByteWriter file;
  file.text({"SADIED1", 8}).le<uint32_t>(kRate);
  file.le<uint32_t>(kTaps).le<uint32_t>(uint32_t(directions.size()));
  write(file, directions, true);
  file.le<uint32_t>(kRoomTaps).le<uint32_t>(uint32_t(rooms.size()));
  write(file, rooms, false);

  FILE* out = fopen(argv[1], "wb");
  if (!out || fwrite(file.bytes.data(), 1, file.bytes.size(), out) != file.bytes.size() ||
      fclose(out)) {
    perror(argv[1]);
    return 1;
  }
}
