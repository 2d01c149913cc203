// A writer of WMA Professional streams for tests: noise, but every field of every frame takes
// whatever values it may have.
//
//   ProFile file({.channels = 1, .rate = 8000});
//   file.frames(20);
//   file.file()
#pragma once

#include <random>

#include "zoruduzo/wma/asf_test.h"
#include "zoruduzo/wma/pro.h"
#include "zoruduzo/wma/pro_tables.h"

namespace zoruduzo::wma {

struct ProFile {
  struct Options {
    int channels = 2;
    int64_t rate = 44100;
    int bits = 16;
    int flags = 0;      // besides that for lengths of frames
    int align = 2000;   // bytes of a unit
    int coefs = 400;    // of a channel's subframe, about
    int loudness = 10;  // dB
  };

  explicit ProFile(const Options& options, unsigned seed = 1) : o(options), random(seed) {
    wf = {.tag = 0x0162,
          .channels = o.channels,
          .sampleRate = o.rate,
          .blockAlign = o.align,
          .bits = o.bits,
          .extra = Bytes(18)};
    base::putle<uint16_t>(&wf.extra[0], uint16_t(o.bits));
    base::putle<uint32_t>(&wf.extra[2], o.channels == 2 ? 3 : 4);
    base::putle<uint16_t>(&wf.extra[14], uint16_t(o.flags | 0x40));
    s = *newProSetup(wf);
  }

  Options o;
  WaveFormat wf;
  std::shared_ptr<const ProSetup> s;
  std::mt19937 random;
  std::vector<SavedBits> all;  // the frames

  void frames(int n) {
    for (int i = 0; i < n; i++) frame();
  }
  void frame(int endCount = -1) {
    do {
      body = {};
      writeFrame(endCount);
    } while (body.position() + s->log2fs + 2 >= size_t(1) << s->log2fs);
    add(body);
  }
  // A frame by its bits, without its length; it may have too many of them.
  void add(base::HighBitWriter bits, int more = 0) {
    bits.put(0, more);
    base::HighBitWriter whole;
    const size_t length = bits.position();
    whole.put(length + s->log2fs + 2, s->log2fs);
    SavedBits& frame = all.emplace_back();
    frame.append(whole.bytes(), 0, s->log2fs);
    frame.append(bits.bytes(), 0, length);
    frame.append(Bytes{0x40}, 0, 2);  // another frame follows
  }

  void blockAlign(int bytes) { o.align = wf.blockAlign = bytes; }

  // Frames lie one behind the other, across the ends of units.
  std::vector<Bytes> units() const {
    std::vector<Bytes> units;
    const size_t header = 6 + s->log2fs, room = size_t(o.align) * 8 - header;
    size_t at = 0, done = 0;  // frame, and bits of it
    while (at < all.size()) {
      const size_t before = done > 0 ? all[at].count - done : 0;
      base::HighBitWriter head;
      head.put(units.size(), 4);
      head.put(0, 2);
      head.put(before, s->log2fs);
      SavedBits unit;
      unit.append(head.bytes(), 0, header);
      while (at < all.size() && unit.count < header + room) {
        const size_t n = std::min(all[at].count - done, header + room - unit.count);
        unit.append(all[at].bytes, done, n);
        done += n;
        if (done == all[at].count) at++, done = 0;
      }
      unit.bytes.resize(size_t(o.align));
      units.push_back(unit.bytes);
    }
    return units;
  }
  Bytes file() const {
    const std::vector<Bytes> made = units();
    WaveFormat format = wf;
    format.avgBytes = int64_t(made.size()) * o.align * o.rate / (std::ssize(all) * s->N);
    return asfFile(format, made);
  }

  // ---- Fields ----

  struct Channel {
    std::vector<ProFrame::Sub> subs;
    size_t cur = 0;
    int decoded = 0;
    bool haveSF = false;
  };
  base::HighBitWriter body;
  std::vector<Channel> ch;

  unsigned below(size_t n) { return unsigned(random() % n); }
  bool put(bool bit) {
    body.put(bit, 1);
    return bit;
  }
  bool any() { return put(below(2)); }
  void noise(int n) {
    for (; n > 0; n--) any();
  }
  void code(const CodeTable& table, size_t symbol) {
    body.put(table.codes[symbol], table.bits[symbol]);
  }

  void writeFrame(int endCount) {
    ch.assign(size_t(o.channels), {});
    tiling();
    if (o.channels == 2 && any() && any()) noise(16);
    if (s->drc) noise(8);
    const int width = std::bit_width(unsigned(s->N));
    if (put(endCount >= 0 || below(4) == 0)) {
      if (any()) body.put(0, width);  // samples to cut from the beginning
      if (put(endCount >= 0)) body.put(endCount, width);
    }
    while (std::ranges::any_of(ch, [&](const Channel& c) { return c.decoded < s->N; })) subframe();
  }

  void tiling() {
    const bool fixed = s->maxSub < 2 || any();
    std::vector<int> filled(ch.size());
    for (int count = o.channels, least = 0; least < s->N;) {
      std::vector<bool> joins(ch.size());
      bool some = false;
      for (size_t c = 0; c < ch.size(); c++) {
        if (filled[c] != least) continue;
        joins[c] = fixed || count == 1 || least == s->N - s->minSub ||
                   put(below(2) || (!some && (c == 1 || filled[1] != least)));
        some |= joins[c];
      }
      int len = s->minSub;
      if (least != s->N - s->minSub) {
        int shift = 0;
        do {
          shift = int(below(size_t(std::bit_width(unsigned(s->maxSub)))));
          len = s->N >> shift;
        } while (least + len > s->N);
        if (!s->maxLenBit) body.put(shift, s->subLenBits);
        if (s->maxLenBit && put(shift > 0)) body.put(shift - 1, s->subLenBits - 1);
      }
      for (size_t c = 0; c < ch.size(); c++) {
        if (!joins[c]) continue;
        ch[c].subs.push_back({filled[c], len});
        filled[c] += len;
      }
      least = *std::ranges::min_element(filled);
      count = int(std::ranges::count(filled, least));
    }
  }

  void subframe() {
    const Channel& first =
        *std::ranges::min_element(ch, {}, [](const Channel& c) { return c.decoded; });
    const ProFrame::Sub sub = first.subs[first.cur];
    std::vector<Channel*> group;
    for (Channel& c : ch)
      if (c.decoded == sub.off && c.subs[c.cur].len == sub.len) group.push_back(&c);
    const int nb = s->sizes[s->sizeOf(sub.len)].bands();

    if (put(below(8) == 0)) {
      const unsigned fill = below(4);
      body.put(fill, 2);
      noise(int(fill));
      if (fill == 0) {
        const unsigned width = below(5), more = below(1 << width);
        body.put(width, 4);
        body.put(more, width);
        noise(int(more) + 1);
      }
    }
    put(false);
    if (o.channels == 2) {
      put(false);
      if (group.size() == 2) {
        if (any())
          put(false);
        else if (!any())
          noise(nb);
      }
    }

    std::vector<bool> transmit;
    for (size_t i = 0; i < group.size(); i++) transmit.push_back(put(below(5) > 0));
    const bool some = std::ranges::count(transmit, true) > 0;
    std::vector<int> vectors(group.size(), -1);
    if (some) {
      if (any()) {
        const int width = std::bit_width(unsigned((sub.len + 3) / 4));
        for (int& n : vectors) {
          n = int(below(size_t(std::min(o.coefs, sub.len) / 4 + 1)));
          body.put(n, width);
        }
      }
      quantisers(group.size());
      for (Channel* c : group) scaleFactors(*c, nb);
    }
    for (size_t i = 0; i < group.size(); i++) {
      if (transmit[i]) coefficients(sub.len, vectors[i]);
      group[i]->decoded += sub.len;
      group[i]->cur++;
    }
  }

  void quantisers(size_t channels) {
    const int step = o.loudness - int(below(10));
    body.put(std::clamp(step, -32, 31), 6);
    if (step <= -32 || step >= 31) {
      int more = step < 0 ? -32 - step : step - 31;
      for (; more >= 31; more -= 31) body.put(31, 5);
      body.put(more, 5);
    }
    if (channels == 1) return;
    const unsigned width = below(4);
    body.put(width, 3);
    for (size_t c = 0; c < channels; c++)
      if (any()) noise(int(width));
  }

  void scaleFactors(Channel& c, int nb) {
    if (c.haveSF) {
      if (!any()) return;
      for (int i = 0; i < nb; i++) {
        const size_t symbol = below(3) ? below(12) : below(proScaleRl.codes.size());
        const int run = symbol == 0 ? int(below(4)) : proScaleRl.runs[symbol];
        if (symbol == 1 || i + run >= nb) return code(proScaleRl, 1);
        code(proScaleRl, symbol);
        if (symbol == 0) {
          body.put(below(20), 8);
          body.put(run, 5);
        }
        any();
        i += run;
      }
      return;
    }
    if (c.cur > 0) put(true);
    noise(2);
    for (int i = 0; i < nb; i++) code(proScale, below(20) ? 57 + below(7) : below(121));
    c.haveSF = true;
  }

  void coefficients(int M, int vectors) {
    const bool table = any();
    int pos = 0, zeros = 0;
    const int numVec = vectors >= 0 ? vectors * 4 : M;
    for (bool over = false; (vectors >= 0 || !over) && pos + 3 < numVec;) {
      // Without their number, only many zeros end them.
      const bool stop = vectors < 0 && pos > o.coefs;
      const size_t four = stop ? 0 : below(3) ? below(60) : below(127);
      code(proVec4, four);
      std::array<int, 4> v;
      for (int i = 0; i < 4; i++) v[size_t(i)] = proToVec4[four] >> (12 - 4 * i) & 15;
      for (size_t i = 0; four == 126 && i < 4; i += 2) {
        const size_t two = below(8) ? below(137) : 136;
        code(proVec2, two);
        v[i] = proToVec2[two] >> 4;
        v[i + 1] = proToVec2[two] & 15;
        for (size_t k = i; two == 136 && k < i + 2; k++) {
          v[k] = int(below(101));
          code(proVec1, size_t(v[k]));
          if (v[k] == 100) v[k] += int(largeVal());
        }
      }
      for (int level : v) {
        pos++;
        if (level > 0) any();
        zeros = level > 0 ? 0 : zeros + 1;
        over |= zeros > M >> 8;
      }
    }
    for (; pos < M; pos++) {
      const ProRunTable& codes = proCoef[table];
      const size_t symbol = below(3) ? 2 + below(20) : below(codes.codes.size());
      const int gap = symbol == 0 ? int(below(3)) : 0;
      const int run = symbol > 0 ? codes.runs[symbol] : gap == 0 ? 0 : gap == 1 ? 2 : 9;
      if (symbol == 1 || pos > o.coefs || pos + run >= M) return code(codes, 1);
      code(codes, symbol);
      if (symbol == 0) {
        largeVal();
        if (put(gap > 0)) {
          if (put(gap > 1)) {
            put(false);
            body.put(run - 4, std::bit_width(unsigned(M - 1)));
          } else {
            body.put(run - 1, 2);
          }
        }
      }
      any();
      pos += run;
    }
  }

  unsigned largeVal() {
    const unsigned width = below(4), value = below(256);
    for (unsigned i = 0; i < std::min(width, 3u); i++) put(true);
    if (width < 3) put(false);
    body.put(value, std::array{8u, 16u, 24u, 31u}[width]);
    return value;
  }
};

}  // namespace zoruduzo::wma
