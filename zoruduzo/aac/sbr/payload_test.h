// Makes HE-AAC out of AAC: writes payloads of Spectral Band Replication and Parametric Stereo, with
// random values of all kinds that a Plan allows, and puts them into the units of an ADTS file.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <bit>
#include <random>
#include <stdexcept>

#include "zoruduzo/aac/sbr/sbr_parse.h"
#include "zoruduzo/aac/sbr/tables.h"

namespace zoruduzo::aac::sbr {

using Bytes = std::vector<uint8_t>;

struct Plan {
  std::string_view name;
  int channels = 1;
  SbrHeader hdr;
  bool coupling = false;
  double sines = 0;  // how many groups have one
  int rise = 0;      // damage: each envelope is louder than the last, by so many steps
  std::vector<int> classes = {kFixFix, kFixVar, kVarFix, kVarVar};
  // Parametric Stereo: modes, or -1 for none.
  int iidMode = -1, iccMode = -1;
  bool phases = false;
  bool ps() const { return iidMode >= 0 || iccMode >= 0; }
};

class PayloadWriter {
 public:
  PayloadWriter(const Plan& plan, int fs, uint32_t seed) : fs_(fs), random_(seed) { change(plan); }

  // From the next payload on, which then has a header.
  void change(const Plan& plan) {
    plan_ = plan;
    auto freq = newSBRFreq(plan.hdr, fs_);
    if (!freq) throw std::invalid_argument("no tables for this header");
    freq_ = *freq;
    fresh_ = freshPS_ = true;
  }

  // The payload of the next unit, from its extension type on. The envelopes of the last one before
  // a change end with it.
  Bytes next(bool last = false) {
    last_ = last;
    w_.clear();
    w_.put(13, 4);
    w_.put(fresh_, 1);
    if (fresh_) header();
    w_.put(0, 1);
    const int n = plan_.channels;
    if (n == 2) w_.put(plan_.coupling, 1);
    const bool coupled = n == 2 && plan_.coupling;
    for (int i = 0; i < n; i++) {
      if (i && coupled) {
        ch_[1].grid = ch_[0].grid;
        ch_[1].end = ch_[0].end;
      } else {
        grid(ch_[i]);
      }
    }
    for (int i = 0; i < n; i++) directions(ch_[i], coupled && i);
    for (int i = 0; i < (coupled ? 1 : n); i++)
      for (int j = 0; j < freq_.nq; j++) w_.put(any(0, 3), 2);
    if (coupled) {
      for (int i = 0; i < 2; i++) {
        envelopes(ch_[i], i);
        noise(ch_[i], i);
      }
    } else {
      for (int i = 0; i < n; i++) envelopes(ch_[i], false);
      for (int i = 0; i < n; i++) noise(ch_[i], false);
    }
    for (int i = 0; i < n; i++) {
      w_.put(plan_.sines > 0, 1);
      for (int j = 0; plan_.sines > 0 && j < freq_.n[1]; j++) w_.put(chance(plan_.sines), 1);
    }
    w_.put(plan_.ps(), 1);
    if (plan_.ps()) {
      extension([&] {
        w_.put(2, 2);
        stereo();
      });
    }
    fresh_ = false;
    Bytes payload = w_.take();
    EXPECT_LE(payload.size(), 269u);
    return payload;
  }

 private:
  struct Channel {
    SbrGrid grid;
    int end = 0;  // how far the last unit reaches into this one
    std::array<bool, 5> time{};
    std::array<bool, 2> timeNoise{};
    std::array<std::array<int, 64>, 5> e{};
    std::array<std::array<int, 5>, 2> q{};
    // What the next differences along time build on.
    std::array<int, 64> lastE{};
    std::array<int, 5> lastQ{};
    bool lastRes = false;
  };

  int any(int from, int to) { return std::uniform_int_distribution(from, to)(random_); }
  bool chance(double p) { return std::bernoulli_distribution(p)(random_); }
  void put(const CodeTable& t, int value) {
    // Only damage gets beyond the codes.
    const size_t symbol = size_t(std::clamp(value - t.lowest, 0, int(t.codes.size()) - 1));
    w_.put(t.codes[symbol], t.lengths[symbol]);
  }

  // What `write` writes, filled up to whole bytes, behind their number.
  template <typename F>
  void extension(F write) {
    base::HighBitWriter outer;
    std::swap(outer, w_);
    write();
    const Bytes bytes = w_.take();
    std::swap(outer, w_);
    w_.put(std::min<size_t>(bytes.size(), 15), 4);
    if (bytes.size() >= 15) w_.put(bytes.size() - 15, 8);
    for (uint8_t byte : bytes) w_.put(byte, 8);
  }

  void header() {
    const SbrHeader& h = plan_.hdr;
    w_.put(h.ampRes, 1);
    w_.put(h.startFreq, 4);
    w_.put(h.stopFreq, 4);
    w_.put(h.xover, 3);
    w_.put(3, 4);
    w_.put(h.freqScale, 2);
    w_.put(h.alterScale, 1);
    w_.put(h.noiseBands, 2);
    w_.put(h.limiterBands, 2);
    w_.put(h.limiterGains, 2);
    w_.put(h.interpol, 1);
    w_.put(h.smoothing, 1);
  }

  // Tries random fields until they make a grid that goes on where the last one ended.
  void grid(Channel& c) {
    for (;;) {
      base::HighBitWriter w;
      const int type = plan_.classes[any(0, int(plan_.classes.size()) - 1)];
      const bool freeStart = type == kVarFix || type == kVarVar;
      const bool freeEnd = type == kFixVar || type == kVarVar;
      if (!freeStart && c.end) continue;
      w.put(type, 2);
      int end = 0;
      if (type == kFixFix) {
        w.put(any(0, 2), 2);
        w.put(any(0, 1), 1);
      } else {
        if (freeStart) w.put(c.end, 2);
        if (freeEnd) w.put(end = last_ ? 0 : any(0, 3), 2);
        const int n0 = freeStart ? any(0, 3) : 0, n1 = freeEnd ? any(0, 3) : 0, n = n0 + n1 + 1;
        if (freeStart) w.put(n0, 2);
        if (freeEnd) w.put(n1, 2);
        if (n > 5) continue;
        for (int i = 0; i < n0 + n1; i++) w.put(any(0, 3), 2);
        w.put(any(0, n + 1), unsigned(std::bit_width(unsigned(n))));
        for (int i = 0; i < n; i++) w.put(any(0, 1), 1);
      }
      const size_t bits = w.position();
      const Bytes bytes = w.take();
      base::HighBitReader r(bytes);
      auto grid = readSBRGrid(r, plan_.hdr.ampRes);
      if (!grid || r.position() != bits) continue;
      for (base::HighBitReader copy(bytes); copy.position() < bits;) w_.put(copy.bit(), 1);
      c.grid = *grid;
      c.end = end;
      return;
    }
  }

  // Chooses the values, and how they are coded: along time only where a code reaches so far.
  void directions(Channel& c, bool bal) {
    const SbrGrid& g = c.grid;
    const int steps = g.ampRes ? 1 : 2, most = bal ? (g.ampRes ? 12 : 24) : g.ampRes ? 31 : 60;
    for (int l = 0; l < g.numEnv; l++) {
      const int n = freq_.n[g.freqRes[l]];
      const auto& before = l ? c.e[l - 1] : c.lastE;
      const bool beforeRes = l ? g.freqRes[l - 1] : c.lastRes;
      c.time[l] = (l || !fresh_) && (plan_.rise || chance(0.5));
      for (int k = 0; k < n; k++) {
        const int last = before[group(beforeRes, g.freqRes[l], k)];
        c.e[l][k] =
            bal ? any(3, 9) * steps : any(18, 22) * steps + any(0, steps - 1) - k * steps / 6;
        if (plan_.rise && c.time[l]) c.e[l][k] = last + plan_.rise;
        c.time[l] &= std::abs(c.e[l][k] - last) <= most;
      }
      w_.put(c.time[l], 1);
    }
    for (int j = 0; j < g.numNoise; j++) {
      c.timeNoise[j] = (j || !fresh_) && chance(0.5);
      for (int& q : c.q[j]) q = bal ? any(2, 10) : any(1, 14);
      w_.put(c.timeNoise[j], 1);
    }
  }
  int group(bool from, bool to, int k) const {
    const int band = freq_.table(to)[k];
    int g = 0;
    while (freq_.table(from)[g + 1] <= band) g++;
    return g;
  }

  void envelopes(Channel& c, bool bal) {
    const SbrGrid& g = c.grid;
    const CodeTable& t = bal ? (g.ampRes ? tEnvBal30 : tEnvBal15) : g.ampRes ? tEnv30 : tEnv15;
    const CodeTable& f = bal ? (g.ampRes ? fEnvBal30 : fEnvBal15) : g.ampRes ? fEnv30 : fEnv15;
    for (int l = 0; l < g.numEnv; l++) {
      const bool res = g.freqRes[l];
      for (int k = 0; k < freq_.n[res]; k++) {
        const int v = c.e[l][k];
        if (c.time[l]) {
          put(t, v - c.lastE[group(c.lastRes, res, k)]);
        } else if (k) {
          put(f, v - c.e[l][k - 1]);
        } else {
          w_.put(v, 7 - bal - g.ampRes);
        }
      }
      c.lastE = c.e[l];
      c.lastRes = res;
    }
  }

  void noise(Channel& c, bool bal) {
    for (int j = 0; j < c.grid.numNoise; j++) {
      for (int k = 0; k < freq_.nq; k++) {
        const int v = c.q[j][k];
        if (c.timeNoise[j]) {
          put(bal ? tNoiseBal30 : tNoise30, v - c.lastQ[k]);
        } else if (k) {
          put(bal ? fEnvBal30 : fEnv30, v - c.q[j][k - 1]);
        } else {
          w_.put(v, 5);
        }
      }
      c.lastQ = c.q[j];
    }
  }

  void stereo() {
    const bool header = freshPS_ || chance(0.1), iid = plan_.iidMode >= 0, icc = plan_.iccMode >= 0;
    w_.put(header, 1);
    if (header) {
      w_.put(iid, 1);
      if (iid) w_.put(plan_.iidMode, 3);
      w_.put(icc, 1);
      if (icc) w_.put(plan_.iccMode, 3);
      w_.put(plan_.phases, 1);
    }
    const bool free = chance(0.5);
    // With phases an envelope reaches up to the end: beyond it others may smooth them once more.
    const int index = any((freshPS_ || plan_.phases) && !free, 3);
    const int envelopes = free ? index + 1 : index == 3 ? 4 : index;
    w_.put(free, 1);
    w_.put(index, 2);
    for (int e = 0; free && e < envelopes; e++)
      w_.put((e + 1) * 32 / envelopes - (plan_.phases && e + 1 == envelopes ? 1 : any(1, 4)), 5);
    const int mode = std::max(plan_.iidMode, 0), fine = mode >= 3, most = fine ? 15 : 7;
    if (iid)
      for (int e = 0; e < envelopes; e++)
        parameters(fine ? iidDf1 : iidDf0, fine ? iidDt1 : iidDt0, psNrPar[mode], -most, most, iid_,
                   freshPS_ && !e);
    if (icc)
      for (int e = 0; e < envelopes; e++)
        parameters(iccDf, iccDt, psNrPar[plan_.iccMode], 0, 7, icc_, freshPS_ && !e);
    if (plan_.phases) {
      extension([&] {
        w_.put(0, 2);
        w_.put(1, 1);
        for (int e = 0; e < envelopes; e++) {
          parameters(ipdDf, ipdDt, psNrIPD[mode], 0, 7, ipd_, freshPS_ && !e, 7);
          parameters(opdDf, opdDt, psNrIPD[mode], 0, 7, opd_, freshPS_ && !e, 7);
        }
        w_.put(0, 1);
      });
    }
    freshPS_ = false;
  }
  void parameters(const CodeTable& f, const CodeTable& t, int n, int from, int to, PSBands& last,
                  bool first, int mask = -1) {
    const bool time = !first && chance(0.5);
    w_.put(time, 1);
    for (int b = 0, before = 0; b < n; b++) {
      // Mostly near the last one, so that a payload fits into its element.
      const int v = chance(0.1) ? any(from, to)
                                : std::clamp((time ? last[b] : before) + any(-1, 1), from, to);
      put(time ? t : f, (v - (time ? last[b] : before)) & mask);
      before = last[b] = v;
    }
  }

  Plan plan_;
  SbrFreq freq_;
  int fs_;
  std::mt19937 random_;
  base::HighBitWriter w_;
  bool last_ = false;
  bool fresh_ = true, freshPS_ = true;  // everything is told anew
  std::array<Channel, 2> ch_;
  PSBands iid_{}, icc_{}, ipd_{}, opd_{};
};

// The units of an ADTS file without checksums, each with its header of seven bytes.
inline std::vector<std::span<const uint8_t>> units(std::span<const uint8_t> file) {
  std::vector<std::span<const uint8_t>> out;
  while (file.size() >= 7) {
    const size_t size = size_t(file[3] & 3) << 11 | size_t(file[4]) << 3 | file[5] >> 5;
    if (size < 7 || size > file.size()) break;
    out.push_back(file.first(size));
    file = file.subspan(size);
  }
  return out;
}

// A unit with a payload before its end, which is the last three bits that are set.
inline Bytes withPayload(std::span<const uint8_t> unit, const Bytes& payload) {
  size_t bits = 8 * unit.size();
  while (!(unit[(bits - 1) / 8] >> (7 - (bits - 1) % 8) & 1)) bits--;
  bits -= 3;
  base::HighBitWriter w;
  base::HighBitReader r(unit);
  while (r.position() + 32 <= bits) w.put(r.bits(32), 32);
  while (r.position() < bits) w.put(r.bit(), 1);
  w.put(6, 3);
  w.put(std::min<size_t>(payload.size(), 15), 4);
  if (payload.size() >= 15) w.put(payload.size() - 14, 8);
  for (uint8_t byte : payload) w.put(byte, 8);
  w.put(7, 3);
  Bytes out = w.take();
  out[3] = uint8_t((out[3] & ~3) | out.size() >> 11);
  out[4] = uint8_t(out.size() >> 3);
  out[5] = uint8_t((out[5] & 31) | out.size() << 5);
  return out;
}

}  // namespace zoruduzo::aac::sbr
