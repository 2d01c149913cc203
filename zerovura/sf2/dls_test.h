// Files of Downloadable Sounds for tests, written chunk by chunk.
#pragma once

#include <cmath>
#include <numbers>

#include "zerovura/music/players_test.h"
#include "zerovura/sf2/bank.h"

namespace zerovura::sf2 {

using Bytes = std::vector<uint8_t>;

inline Bytes join(std::initializer_list<Bytes> parts) {
  Bytes all;
  for (const Bytes& part : parts) all.insert(all.end(), part.begin(), part.end());
  return all;
}
inline Bytes chunk(std::string_view id, const Bytes& body) {
  music::FileWriter w;
  w.text(id).le<uint32_t>(uint32_t(body.size())).bytes(body);
  if (body.size() % 2) w.u8(0);
  return w.raw();
}
inline Bytes list(std::string_view type, const Bytes& items, std::string_view id = "LIST") {
  return chunk(id, join({Bytes(type.begin(), type.end()), items}));
}
inline Bytes words(std::initializer_list<int> values) {  // of 16 bits
  music::FileWriter w;
  for (int v : values) w.le<uint16_t>(uint16_t(v));
  return w.raw();
}
inline Bytes longs(std::initializer_list<int64_t> values) {  // of 32 bits
  music::FileWriter w;
  for (int64_t v : values) w.le<uint32_t>(uint32_t(v));
  return w.raw();
}

struct Loop {
  int start = 0, length = 0, type = 0;
};
inline Bytes wsmp(int unity, int fine = 0, int gain = 0, Loop loop = {}) {
  Bytes b = join({longs({20}), words({unity, fine}), longs({gain * 65536, 0, loop.length > 0})});
  if (loop.length) b = join({b, longs({16, loop.type, loop.start, loop.length})});
  return chunk("wsmp", b);
}
inline Bytes wave(const Bytes& frames, const Bytes& wsmp, int bits = 16, int channels = 1) {
  const int align = channels * bits / 8;
  return list("wave", join({chunk("fmt ", join({words({1, channels}), longs({44100, 44100 * align}),
                                                words({align, bits})})),
                            wsmp, chunk("data", frames)}));
}

// Connections of an articulation: source, control, destination, and value.
inline Bytes art(std::initializer_list<std::array<int, 4>> connections) {
  Bytes b = longs({8, int64_t(connections.size())});
  for (auto [src, ctl, dst, value] : connections)
    b = join({b, words({src, ctl, dst, 0}), longs({value * 65536})});
  return list("lart", chunk("art1", b));
}

struct Region {
  int wave = 0;
  int keyLo = 0, keyHi = 127, velLo = 0, velHi = 127, group = 0;
  Bytes more;  // chunks
};
inline Bytes region(const Region& r) {
  return list("rgn ", join({chunk("rgnh", words({r.keyLo, r.keyHi, r.velLo, r.velHi, 0, r.group})),
                            chunk("wlnk", join({words({0, 0}), longs({1, r.wave})})), r.more}));
}
inline Bytes instrument(int64_t bank, int program, const Bytes& regions, const Bytes& more = {}) {
  return list("ins ",
              join({chunk("insh", longs({1, bank, program})), list("lrgn", regions), more}));
}
inline Bytes dls(const Bytes& instruments, const Bytes& waves, const Bytes& more = {}) {
  return list("DLS ", join({list("lins", instruments), list("wvpl", waves), more}), "RIFF");
}

// A full-scale sine of 441 Hz, and a bank whose programs 0 and 73 play it.
inline Bytes sine441(Loop loop = {0, 100, 0}) {
  Bytes frames;
  for (int i = 0; i < 100; i++) {
    const int v = int(std::lround(32767 * std::sin(2 * std::numbers::pi * i / 100)));
    frames.insert(frames.end(), {uint8_t(v), uint8_t(v >> 8)});
  }
  return wave(frames, wsmp(69, 0, 0, loop));
}
inline Bytes sinebank() {
  return dls(join({instrument(0, 0, region({})), instrument(0, 73, region({}))}), sine441());
}

}  // namespace zerovura::sf2
