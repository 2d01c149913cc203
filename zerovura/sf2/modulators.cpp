#include "zerovura/sf2/modulators.h"

#include <algorithm>
#include <cmath>

namespace zerovura::sf2 {
namespace {

// A word for a source: its number and how it counts.
constexpr int srcCC = 0x80, srcNegative = 0x100, srcBipolar = 0x200;
enum {
  srcNone = 0,
  srcVelocity = 2,
  srcKey = 3,
  srcPolyPressure = 10,
  srcChanPressure = 13,
  srcPitchWheel = 14,
  srcPitchWheelSen = 16
};
enum Curve { kLinear, kConcave, kConvex, kSwitch };

constexpr auto curves = [] {
  struct {
    double concave[128] = {}, convex[128] = {};
  } tables;
  for (int k = 1; k < 127; k++) {
    tables.concave[k] = -5 / 12. * std::log10((127 - k) / 127.);
    tables.convex[k] = 1 + 5 / 12. * std::log10(k / 127.);
  }
  tables.concave[127] = tables.convex[127] = 1;
  return tables;
}();

double curve(const double* table, double x) {
  if (!(x > 0)) return 0;
  if (x >= 127) return table[127];
  const int i = int(x);
  return table[i] + (x - i) * (table[i + 1] - table[i]);
}

// Of a source, as a part of its range.
double sourceValue(int source, const Note& note, const Channel& channel) {
  const int index = source & 127;
  if (source & srcCC) return channel.cc[index] / 128.;
  switch (index) {
    case srcNone:
      return 1;
    case srcVelocity:
      return note.actualVel / 128.;
    case srcKey:
      return note.actualKey / 128.;
    case srcPolyPressure:
      return channel.keyPressure[note.key] / 128.;
    case srcChanPressure:
      return channel.pressure / 128.;
    case srcPitchWheel:
      return channel.bend / 16384.;
    case srcPitchWheelSen:
      return channel.bendRange / 128;
  }
  return 0;
}

double mapSource(double x, int source) {
  const int type = source >> 10;
  const bool negative = source & srcNegative, bipolar = source & srcBipolar;
  if (type == kConcave || type == kConvex) {
    auto f = type == kConcave ? concave : convex;
    if (!bipolar) return f(127 * (negative ? 1 - x : x));
    return (negative ? -1 : 1) * (x > 0.5 ? f(254 * (x - 0.5)) : -f(254 * (0.5 - x)));
  }
  if (type == kSwitch) x = x >= 0.5;
  if (negative) x = 1 - x;
  return bipolar ? 2 * x - 1 : x;
}

bool usable(const Mod& mod) {
  auto good = [](int source) {
    const int index = source & 127;
    if (source >> 10 > kSwitch) return false;
    if (source & srcCC)  // not those that are halves of others, or commands
      return index != 0 && index != 6 && (index < 32 || index > 63) &&
             (index < 98 || index > 101) && index < 120;
    return index == srcNone || index == srcVelocity || index == srcKey ||
           index == srcPolyPressure || index == srcChanPressure || index == srcPitchWheel ||
           index == srcPitchWheelSen;
  };
  return good(mod.Src) && good(mod.AmtSrc) && mod.Dest < numGens &&
         (mod.Trans == 0 || mod.Trans == 2);
}

// Velocities do not close the filter, though files may ask for it.
constexpr Mod velToFilter = {0x0102, genFilterFc, 0x0C02, 0, -2400};

}  // namespace

double concave(double x) { return curve(curves.concave, x); }
double convex(double x) { return curve(curves.convex, x); }

double modValue(const Mod& mod, const Note& note, const Channel& channel) {
  if (mod.same(velToFilter)) return 0;
  const double value = mapSource(sourceValue(mod.Src, note, channel), mod.Src) *
                       mapSource(sourceValue(mod.AmtSrc, note, channel), mod.AmtSrc) * mod.Amount;
  return mod.Trans == 2 ? std::abs(value) : value;
}

constinit const std::array<Mod, 10> defaultMods = {{
    {0x0502, genAttenuation, 0, 0, 960},      // velocity
    velToFilter,                              //
    {0x000D, genVibLfoToPitch, 0, 0, 50},     // pressure
    {0x0081, genVibLfoToPitch, 0, 0, 50},     // modulation wheel
    {0x0587, genAttenuation, 0, 0, 960},      // volume
    {0x028A, genPan, 0, 0, 500},              // pan
    {0x058B, genAttenuation, 0, 0, 960},      // expression
    {0x00DB, genReverbSend, 0, 0, 200},       // reverb depth
    {0x00DD, genChorusSend, 0, 0, 200},       // chorus depth
    {0x020E, genFineTune, 0x0010, 0, 12700},  // pitch wheel, by its range
}};

void addMods(std::vector<Mod>& list, const std::optional<Zone>& global, const Zone& local,
             bool overwrite) {
  auto add = [&](const Mod& mod) {
    if (!usable(mod) || (!overwrite && mod.Amount == 0)) return;
    auto old = std::ranges::find_if(list, [&](const Mod& m) { return m.same(mod); });
    if (old == list.end())
      list.push_back(mod);
    else
      old->Amount = mod.Amount + (overwrite ? 0 : old->Amount);
  };
  for (const Mod& mod : local.Mods) add(mod);
  if (!global) return;
  for (const Mod& mod : global->Mods)
    if (std::ranges::none_of(local.Mods, [&](const Mod& m) { return m.same(mod); })) add(mod);
}

}  // namespace zerovura::sf2
