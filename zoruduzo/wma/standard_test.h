// Writes WMA Standard streams whose fields are drawn at random, each within its range. They
// hold what no encoder at hand writes: blocks of all sizes, frames that go on in the next unit,
// and envelopes of line spectral pairs.
//
//   WaveFormat wf = standardFormat(2, 44100, 2, 128000, kReservoir | kVariable);
//   Bytes file = asfFile(wf, StandardWriter(wf, seed).units(20));
#pragma once

#include <random>

#include "zoruduzo/wma/asf_test.h"
#include "zoruduzo/wma/standard.h"
#include "zoruduzo/wma/standard_tables.h"

namespace zoruduzo::wma {

// What a stream's header tells of it. Bits 3 and 4 have the number of block sizes, less 2.
enum StandardFlags { kBands = 1, kReservoir = 2, kVariable = 4, kMostSizes = 0x18, kLspBlock = 32 };

inline WaveFormat standardFormat(int version, int64_t rate, int channels, int64_t bitrate,
                                 int flags) {
  base::ByteWriter extra;
  extra.add(Bytes(version == 1 ? 2 : 4)).le<uint16_t>(flags).add(Bytes(version == 1 ? 0 : 4));
  return {.tag = version == 1 ? 0x0160 : 0x0161,
          .channels = channels,
          .sampleRate = rate,
          .avgBytes = bitrate / 8,
          .blockAlign = flags & kReservoir ? int(bitrate * 256 / rate) : 6000,
          .bits = 16,
          .extra = extra.bytes};
}

class StandardWriter {
 public:
  bool even = false;  // loudness is, and envelopes are flat

  StandardWriter(const WaveFormat& wf, unsigned seed)
      : random_(seed), s_(*newSetup(wf)), size_(size_t(wf.blockAlign)) {}

  std::vector<Bytes> units(int count) {
    std::vector<Bytes> units;
    sizes();
    while (int(units.size()) < count) {
      reset_ = true;
      if (!s_->reservoir) {
        base::HighBitWriter frame;
        write(frame);
        units.push_back(frame.take());
        units.back().resize(size_);
        continue;
      }
      // A unit first completes the frame of the last one. Its own frames fill it, and the
      // last of them goes on in the next unit.
      const size_t head = size_t(s_->byteOffBit) + 11, space = size_ * 8 - head;
      const size_t rest = begun_.count;
      SavedBits body = std::move(begun_);
      int frames = 1;
      while (body.count <= space) {
        base::HighBitWriter frame;
        at_ = head + body.count;
        write(frame);
        const size_t bits = frame.position();
        body.append(frame.bytes(), 0, bits);
        frames += body.count <= space;
      }
      const bool whole = rest > space;  // nothing ends here
      base::HighBitWriter unit;
      unit.put(units.size(), 4);
      unit.put(whole ? 0 : frames, 4);
      unit.put(whole ? 0 : rest, s_->byteOffBit + 3);
      SavedBits bits;
      const size_t header = unit.position();
      bits.append(unit.bytes(), 0, header);
      bits.append(body.bytes, 0, space);
      units.push_back(std::move(bits.bytes));
      begun_ = {};
      begun_.append(body.bytes, space, body.count - space);
    }
    return units;
  }

 private:
  int below(size_t n) { return int(random_() % n); }
  bool chance(int percent) { return below(100) < percent; }
  void code(base::HighBitWriter& w, const CodeTable& table, int symbol) {
    w.put(table.codes[symbol], table.bits[symbol]);
  }

  // The sizes of the blocks of the next frame.
  void sizes() {
    for (int pos = 0; pos < s_->N;) {
      int j = below(s_->k + 1);
      while (pos % (s_->N >> j) != 0) j++;
      sizes_.push_back(j);
      pos += s_->N >> j;
    }
  }

  void write(base::HighBitWriter& w) {
    const size_t blocks = sizes_.size() - 1;
    sizes();
    for (size_t b = 0; b <= blocks; b++) {
      const int j = sizes_[b];
      if (s_->variable) {
        if (std::exchange(reset_, false)) {
          w.put(before_, s_->sizeBits);
          w.put(j, s_->sizeBits);
        }
        w.put(sizes_[b + 1], s_->sizeBits);
      }
      block(w, j);
      before_ = j;
    }
    sizes_.erase(sizes_.begin(), sizes_.begin() + long(blocks) + 1);
  }

  void block(base::HighBitWriter& w, int j) {
    const Setup::Bands& bands = s_->bands[j];
    const int nc = s_->nc;
    const bool ms = nc == 2 && chance(50);
    if (nc == 2) w.put(ms, 1);
    bool coded[2] = {chance(85), nc == 2 && chance(85)};
    for (int c = 0; c < nc; c++) w.put(coded[c], 1);
    if (!coded[0] && !coded[1]) return;

    const int loud = s_->version == 1 ? 30 : 55;  // dB
    const int gain = even ? loud + 10 : chance(30) ? 1 + below(50) : loud + below(30);
    int rest = gain - 1;
    for (; rest >= 127; rest -= 127) w.put(127, 7);
    w.put(rest, 7);

    int counts[2] = {bands.coefsEnd - s_->coefsStart, bands.coefsEnd - s_->coefsStart};
    if (s_->noise) {
      std::vector<int> high[2];
      for (int c = 0; c < nc; c++) {
        for (int width : bands.highW) {
          if (!coded[c]) break;
          const bool noise = chance(50);
          w.put(noise, 1);
          if (noise) high[c].push_back(width);
          if (noise) counts[c] -= width;
        }
      }
      for (int c = 0; c < nc; c++) {
        int level = loud + (even ? 10 : below(20));
        for (size_t b = 0; b < high[c].size(); b++) {
          const int step = even ? 0 : std::clamp(below(37) - 18, loud - level, loud + 20 - level);
          if (b == 0) w.put(level + 19, 7);
          if (b > 0) code(w, hgainTable, step + 18);
          if (b > 0) level += step;
        }
      }
    }

    // An envelope that is older than the other channel's is not used again.
    bool fresh = j == 0 || chance(50);
    for (int c = 0; c < nc; c++) fresh |= coded[c] && !current_[c];
    if (j > 0) w.put(fresh, 1);
    for (int c = 0; c < nc && fresh; c++)
      if (coded[c]) envelope(w, j);
    for (int c = 0; c < nc && fresh; c++) current_[c] = coded[c];
    for (int c = 0; c < nc; c++) {
      if (coded[c]) lines(w, ms && c == 1, counts[c], gain);
      if (s_->version == 1 && nc == 2) w.put(0, -(at_ + w.position()) % 8);
    }
  }

  void envelope(base::HighBitWriter& w, int j) {
    if (!s_->expVLC) {
      for (int i = 0; i < 10; i++) w.put(below(16), i == 0 || i >= 8 ? 3 : 4);
      return;
    }
    int e = 36;
    for (size_t b = 0; b < s_->bands[j].bandW.size(); b++) {
      if (b == 0 && s_->version == 1) {
        e = 10 + below(32);
        w.put(e - 10, 5);
        continue;
      }
      const int step = even ? 0 : std::clamp(below(41) - 20, 10 - e, 50 - e);
      code(w, scaleTable, step + 60);
      e += step;
    }
  }

  void lines(base::HighBitWriter& w, int t, int count, int gain) {
    const CoefTable& table = coefTables[2 * s_->pairT + t];
    const int escBits = gain < 15 ? 13 : gain < 32 ? 12 : gain < 40 ? 11 : gain < 45 ? 10 : 9;
    const size_t density = 1 + below(30), most = size_t(2) << s_->byteOffBit;
    for (int off = 0; off < count; off++) {
      if (chance(1) || w.position() > most) {
        code(w, table, 1);
        break;
      }
      int symbol = 2 + below(chance(10) ? table.codes.size() - 2 : density);
      int run = s_->runs[t][symbol].run;
      if (chance(3) || off + run >= count) {
        code(w, table, symbol = 0);
        w.put(1 + below((1 << escBits) - 1), escBits);
        w.put(run = below(std::min(count - off, 40)), s_->L);
      } else {
        code(w, table, symbol);
      }
      off += run;
      w.put(below(2), 1);
    }
  }

  std::mt19937 random_;
  std::shared_ptr<const Setup> s_;
  size_t size_;
  std::vector<int> sizes_;  // of the blocks to come
  int before_ = 0;
  bool reset_ = true, current_[2] = {};
  SavedBits begun_;
  size_t at_ = 0;  // bit of the unit where the frame begins
};

}  // namespace zoruduzo::wma
