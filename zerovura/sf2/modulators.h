// Modulators: what controllers, keys and velocities add to the generators of a voice.
#pragma once

#include <cstdint>
#include <vector>

#include "zerovura/sf2/bank.h"

namespace zerovura::sf2 {

struct Channel {
  std::array<uint8_t, 128> cc{};  // its controllers
  int bankMSB = 0, program = 0;
  const Preset* preset = nullptr;
  bool drum = false;
  int bend = 8192;
  double bendRange = 2;  // semitones
  int pressure = 0;
  std::array<uint8_t, 128> keyPressure{};
  int rpn = -1;            // the parameter that data entry changes, if it is a registered one
  bool rpnActive = false;  // and not another
  double fineTune = 0;     // cents
  int coarseTune = 0;      // semitones
};

// A note as modulators see it. They hear the pressure of the key that is down, and else the
// key and the velocity that its zone may have put in place of the played ones.
struct Note {
  int key = 0, vel = 0;
  int actualKey = 0, actualVel = 0;
};

// Rise from 0 to 1 for numbers up to 127: slowly at first, and quickly.
double concave(double x);
double convex(double x);

double modValue(const Mod& mod, const Note& note, const Channel& channel);

extern const std::array<Mod, 10> defaultMods;

// Adds the modulators of one level of zones to a voice's list. Of equal ones the amount is
// replaced, or it grows.
void addMods(std::vector<Mod>& list, const std::optional<Zone>& global, const Zone& local,
             bool overwrite);

}  // namespace zerovura::sf2
