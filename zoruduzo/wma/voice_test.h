// A writer of WMA Voice streams for tests: sounds that nobody would say, but every field of
// every kind of frame takes all of its values.
#pragma once

#include <random>

#include "base/bits.h"
#include "zoruduzo/wma/asf_test.h"

namespace zoruduzo::wma {

struct VoiceFile {
  int64_t rate = 8000;
  uint32_t flags = 0;
  bool resid = false;      // sets of frequencies come three at a time
  std::vector<int> types;  // of frames, in turns

  std::mt19937_64 random{1};
  base::HighBitWriter bits;
  size_t next = 0;

  int order() const { return flags >> 12 & 1 ? 16 : 10; }

  WaveFormat format(int blockAlign) const {
    WaveFormat wf{.tag = 0x000A,
                  .channels = 1,
                  .sampleRate = rate,
                  .avgBytes = 2000,
                  .blockAlign = blockAlign,
                  .bits = 16,
                  .extra = Bytes(46)};
    base::putle<uint32_t>(&wf.extra[18], flags);
    base::HighBitWriter tree;  // type n has the nth code
    for (int type = 0; type < 17; type++) tree.put(type / 3, 3);
    std::ranges::copy(tree.take(), &wf.extra[22]);
    return wf;
  }

  void put(unsigned n) { bits.put(random(), n); }

  void superframe(int samples = -1) {
    bits.put(1, 1);
    bits.put(samples >= 0, 1);
    if (samples >= 0) bits.put(samples, 12);
    const int set = order() == 10 ? 24 : 34, two = order() == 10 ? 5 + 19 : 5 + 21;
    if (resid) put(set), put(two);
    for (int k = 0; k < 3; k++) {
      if (!resid) put(set);
      frame(types[next++ % types.size()]);
    }
    const int counted = int(random() % 4);
    bits.put(counted == 0, 1);
    if (counted == 0) {
      bits.put(1, 4);
      put(20);
    }
  }

  // Everything but trains of pulses, whose length nobody knows in advance.
  void frame(int type) {
    for (int i = 0; i < type / 3; i++) bits.put(3, 2);
    bits.put(type % 3, 2);
    if (type == 0) return put(8);
    if (type == 1) return put(28);
    const int64_t least = (rate * 256 / 400 + 50) >> 8, most = (rate * 9472 / 2000 + 50) >> 8;
    const auto width = [](int64_t x) { return std::bit_width(uint64_t(x - 1)); };
    const int64_t range = most - least;
    const bool glides = type < 8;
    if (glides) put(width(range));
    if (type == 2) return put(6);
    const int lb = type < 5 ? 1 : type < 8 ? 2 : type < 11 ? 1 : type < 14 ? 2 : 3;
    const int doubles[] = {2, 5, 0, 2, 5, 0, 2, 5, 0, 2, 5, 0, 2, 5};
    for (int b = 0; b < 1 << lb; b++) {
      if (!glides && b == 0)
        put(width(most + (range * 44 >> 6) + 2 * (range * 25 >> 6) - 4 * least));
      if (!glides && b > 0) put(width(range >> 3 & ~15) + 1);
      for (int t = 0; t < 5; t++) put(1 + (5 - lb) * (t < doubles[type - 3] ? 2 : 1));
      put(7);
    }
  }

  // The head of a unit: how many superframes begin in it, and how many bits at its front end
  // one that began before.
  void unit(int size, int count, size_t spill) {
    bits.put(0, 4);
    bits.put(resid, 1);
    bits.put(count, 6);
    bits.put(spill, std::bit_width(unsigned(size - 1)) + 3);
  }
};

// A file whose units hold one superframe each. Behind it other bits may follow. Readers that
// wait for the next unit, as for a superframe that goes on there, find one without any.
inline Bytes voiceFile(VoiceFile v, int count, int size = 160) {
  std::vector<Bytes> units;
  for (int i = 0; i <= count; i++) {
    v.unit(size, i < count, 0);
    if (i < count) v.superframe();
    Bytes unit = v.bits.take();
    while (int(unit.size()) < size) unit.push_back(uint8_t(v.random()));
    units.push_back(unit);
  }
  return asfFile(v.format(size), units);
}

}  // namespace zoruduzo::wma
