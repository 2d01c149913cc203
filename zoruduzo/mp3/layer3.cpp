// A frame holds one or two granules of 576 lines a channel. Their bits may begin in earlier frames:
// those that were easy to code leave room for later ones, up to 511 bytes. So what a frame doesn't
// use is kept, also when the frame itself can't be decoded.
//
// The lines come in pairs and fours, by codes that the standard prints. Here the signs are made
// part of the codes, so that one look-up gives finished values. A pair with the value 15 in a table
// that has longer ones is the exception.
//
// All lines carry a factor of 1/2 against the standard, and in frames with middle and side another
// of 1/√2, which saves the division there.

#include "zoruduzo/mp3/layer3.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numbers>

#include "base/once.h"
#include "zoruduzo/internal/codes/codes.h"
#include "zoruduzo/mp3/tables.h"

namespace zoruduzo::mp3 {
namespace {

using base::HighBitReader;
using codes::HighBitCodes;

bool middleSide(const uint8_t* h) { return hdrJoint(h) && h[3] & 0x20; }
bool intensity(const uint8_t* h) { return hdrJoint(h) && h[3] & 0x10; }

// ---- Tables ----

constexpr int kPairs = 31 * 31;  // of values from -15 to 15; behind them the pairs with a 15
constexpr int kMostValue = 15 + 8191;
// With the largest scalefactor, which is a position of 5 bits in intensity stereo, and the largest
// gain of a short block.
constexpr int kLeastGain = -214 - 2 - 4 * (31 + 2 * 7), kMostGain = 41;

struct Tables {
  HighBitCodes pairs[32], fours[2];
  float pair[kPairs][2], four[81][4];
  uint8_t fourLen[2][81];  // bits without the signs
  float power[kMostValue + 1];
  float gain[kMostGain - kLeastGain + 1];  // 2^(e/4)
  uint8_t widths[3][8][40] = {};           // long, short, mixed blocks

  Tables() {
    for (int i = 0; i <= kMostValue; i++) power[i] = float(std::pow(i, 4.0 / 3));
    for (int e = kLeastGain; e <= kMostGain; e++) gain[e - kLeastGain] = float(std::exp2(e / 4.0));
    for (int i = 0; i < kPairs; i++)
      for (int c = 0; c < 2; c++) {
        const int v = (c ? i % 31 : i / 31) - 15;
        pair[i][c] = v < 0 ? -power[-v] : power[v];
      }
    for (int t = 0; t < 32; t++) pairs[t] = pairCodes(encTables[t]);
    for (int t = 0; t < 2; t++) fours[t] = fourCodes(t);
    for (int row = 0; row < 8; row++) {
      std::copy_n(scfLong[row], 22, widths[0][row]);
      for (int i = 0; i < 39; i++) widths[1][row][i] = scfShort[row][i / 3];
      const int longs = row < 5 ? 6 : 8;  // bands at the start of a mixed block
      std::copy_n(scfLong[row], longs, widths[2][row]);
      std::copy_n(widths[1][row] + 9, 30, widths[2][row] + longs);
    }
  }

 private:
  static HighBitCodes pairCodes(const EncTable& t) {
    std::vector<uint8_t> lengths(kPairs + 256);
    std::vector<uint32_t> codes(kPairs + 256);
    for (int x = 0; x < t.dim; x++)
      for (int y = 0; y < t.dim; y++) {
        const uint32_t code = t.code[x * t.dim + y];
        const uint8_t len = t.len[x * t.dim + y];
        if (t.link && (x == 15 || y == 15)) {
          codes[kPairs + 16 * x + y] = code;
          lengths[kPairs + 16 * x + y] = len;
          continue;
        }
        for (int signs = 0; signs < 4; signs++) {
          const int negx = signs >> 1, negy = signs & 1;
          if ((negx && !x) || (negy && !y)) continue;
          const int i = (15 + (negx ? -x : x)) * 31 + 15 + (negy ? -y : y);
          codes[i] = code;
          if (x) codes[i] = codes[i] << 1 | negx;
          if (y) codes[i] = codes[i] << 1 | negy;
          lengths[i] = len + (x > 0) + (y > 0);
        }
      }
    return t.dim ? HighBitCodes(lengths, codes) : HighBitCodes();
  }

  HighBitCodes fourCodes(int t) {
    uint8_t lengths[81];
    uint32_t codes[81];
    for (int i = 0; i < 81; i++) {
      const int values[] = {i / 27 - 1, i / 9 % 3 - 1, i / 3 % 3 - 1, i % 3 - 1};
      int index = 0;
      for (int v : values) index = index << 1 | (v != 0);
      codes[i] = encCount1[t].code[index];
      lengths[i] = fourLen[t][i] = encCount1[t].len[index];
      for (int k = 0; k < 4; k++) {
        four[i][k] = float(values[k]);
        if (!values[k]) continue;
        codes[i] = codes[i] << 1 | (values[k] < 0);
        lengths[i]++;
      }
    }
    return {lengths, codes};
  }
};

// ---- Side information ----

// How far back the frame's data begins; -1: the frame is damaged.
int l3ReadSideInfo(HighBitReader& bs, GrInfo* grs, const uint8_t* h) {
  const bool mpeg1 = hdrMpeg1(h);
  const int channels = hdrChannels(h), granules = mpeg1 ? 2 : 1;
  const int row = std::max((h[2] >> 2 & 3) + 3 * ((h[1] >> 3 & 1) + (h[1] >> 4 & 1)) - 1, 0);
  const auto& widths = base::once<Tables>().widths;

  const int mainDataBegin = int(bs.bits(mpeg1 ? 9 : 8));
  bs.skip(mpeg1 ? (channels == 1 ? 5 : 3) : channels);
  uint8_t scfsi[2] = {};
  if (mpeg1)
    for (int c = 0; c < channels; c++) scfsi[c] = uint8_t(bs.bits(4));

  int64_t sum = 0;
  for (int i = 0; i < granules * channels; i++) {
    GrInfo& gr = grs[i] = {};
    uint8_t& shared = scfsi[i % channels];
    gr.part23Length = uint16_t(bs.bits(12));
    gr.bigValues = uint16_t(bs.bits(9));
    gr.globalGain = uint8_t(bs.bits(8));
    gr.scalefacCompress = uint16_t(bs.bits(mpeg1 ? 4 : 9));
    gr.sfbtab = widths[0][row];
    sum += gr.part23Length;
    if (gr.bigValues > 288) return -1;

    if (bs.bit()) {
      gr.blockType = uint8_t(bs.bits(2));
      gr.mixedBlockFlag = bs.bit();
      if (gr.blockType == 0) return -1;
      gr.regionCount[0] = 7;
      gr.regionCount[1] = 255;
      if (gr.blockType == 2) {
        shared = 0;
        gr.sfbtab = widths[gr.mixedBlockFlag ? 2 : 1][row];
        gr.nLongSfb = gr.mixedBlockFlag ? (mpeg1 ? 8 : 6) : 0;
        gr.nShortSfb = gr.mixedBlockFlag ? 30 : 39;
        gr.regionCount[0] = gr.mixedBlockFlag ? gr.nLongSfb - 1 : 8;
      }
      for (int t = 0; t < 2; t++) gr.tableSelect[t] = uint8_t(bs.bits(5));
      for (uint8_t& gain : gr.subblockGain) gain = uint8_t(bs.bits(3));
    } else {
      for (uint8_t& table : gr.tableSelect) table = uint8_t(bs.bits(5));
      gr.regionCount[0] = uint8_t(bs.bits(4));
      gr.regionCount[1] = uint8_t(bs.bits(3));
      gr.regionCount[2] = 255;
    }
    // With intensity stereo the right channel's scalefactors are positions.
    gr.preflag = mpeg1 ? bs.bit() : gr.scalefacCompress >= 500 && !(i == 1 && intensity(h));
    gr.scalefacScale = bs.bit();
    gr.count1Table = bs.bit();
    if (i >= channels) gr.scfsi = shared;
  }
  return bs.truncated() || sum > 8 * mainDataBegin + bs.left() ? -1 : mainDataBegin;
}

// ---- Scalefactors ----

// Four groups of `counts` scalefactors, of so many bits each. `scfsi` tells which groups are those
// of the granule before, which `istPos` holds.
void l3ReadScalefactors(uint8_t* scf, uint8_t* istPos, const uint8_t* sizes, const uint8_t* counts,
                        HighBitReader& bs, int scfsi, bool mpeg1) {
  for (int group = 0; group < 4; group++, scfsi <<= 1)
    for (int i = 0; i < counts[group]; i++, scf++, istPos++) {
      if (scfsi & 8) {
        *scf = *istPos;
        continue;
      }
      *scf = *istPos = uint8_t(bs.bits(sizes[group]));
      const bool illegal = !mpeg1 && sizes[group] && *scf == (1 << sizes[group]) - 1;
      if (illegal) *istPos = 255;
    }
}

// What the lines of each band are multiplied with.
void l3DecodeScalefactors(const uint8_t* h, uint8_t* istPos, HighBitReader& bs, const GrInfo& gr,
                          float* scf, int ch) {
  const int kind = !gr.nShortSfb ? 0 : !gr.nLongSfb ? 1 : 2;
  uint8_t values[40] = {}, sizes[4];
  if (hdrMpeg1(h)) {
    static constexpr uint8_t kCounts[3][4] = {{6, 5, 5, 5}, {9, 9, 9, 9}, {8, 9, 6, 12}};
    const uint8_t* slen = slenTable[gr.scalefacCompress];
    for (int i = 0; i < 4; i++) sizes[i] = slen[i / 2];
    l3ReadScalefactors(values, istPos, sizes, kCounts[kind], bs, gr.scfsi, true);
  } else {
    const bool right = ch == 1 && intensity(h);
    const int compress = right ? gr.scalefacCompress / 2 : gr.scalefacCompress;
    int group = right ? 5 : 2;
    while (compress < lsfStart[group]) group--;
    for (int i = 3, rest = compress - lsfStart[group]; i >= 0; i--) {
      sizes[i] = uint8_t(rest % lsfRadix[group][i]);
      rest /= lsfRadix[group][i];
    }
    l3ReadScalefactors(values, istPos, sizes, lsfCount[kind][group], bs, 0, false);
  }

  for (int i = 0; i < gr.nShortSfb; i++)
    values[gr.nLongSfb + i] += gr.subblockGain[i % 3] << (2 - gr.scalefacScale);
  static constexpr uint8_t kPretab[] = {1, 1, 1, 1, 2, 2, 3, 3, 3, 2};
  if (gr.preflag && !gr.nShortSfb)
    for (int i = 0; i < 10; i++) values[11 + i] += kPretab[i];

  const int gain = gr.globalGain - 214 - (middleSide(h) ? 2 : 0) - kLeastGain;
  for (int i = 0; i < gr.nLongSfb + gr.nShortSfb; i++)
    scf[i] = base::once<Tables>().gain[gain - (values[i] << (1 + gr.scalefacScale))];
}

// ---- Lines ----

// One value that may have more bits behind its code.
float longValue(HighBitReader& r, int v, int link) {
  if (v == 15) v += int(r.bits(link));
  const float power = base::once<Tables>().power[v];
  return v && r.bit() ? -power : power;
}

// Fills 576 lines. `limit` is where the granule's bits end.
void l3Huffman(float* dst, HighBitReader& bs, const GrInfo& gr, const float* scf, size_t limit) {
  const Tables& t = base::once<Tables>();
  HighBitReader r = bs;
  std::fill_n(dst, 576, 0.f);

  int line = 0;
  const uint8_t* width = gr.sfbtab;
  for (int region = 0; region < 3; region++) {
    int to = line;
    for (int n = gr.regionCount[region]; n >= 0 && *width; n--) to += *width++;
    to = std::min(to, 2 * gr.bigValues);
    const int table = gr.tableSelect[region], link = encTables[table].link;
    if (!encTables[table].dim) line = std::max(line, to);
    const HighBitCodes& codes = t.pairs[table];
    for (; line < to; line += 2) {
      const int32_t i = codes.read(r);
      if (i < 0) break;
      if (i < kPairs) {
        std::memcpy(dst + line, t.pair[i], sizeof t.pair[i]);
      } else {
        dst[line] = longValue(r, (i - kPairs) / 16, link);
        dst[line + 1] = longValue(r, (i - kPairs) % 16, link);
      }
    }
  }

  for (line = 2 * gr.bigValues; line < 576; line += 4) {
    const size_t from = r.position();
    const int32_t i = t.fours[gr.count1Table].read(r);
    if (i < 0 || from + t.fourLen[gr.count1Table][i] > limit) break;
    std::memcpy(dst + line, t.four[i], (line < 574 ? 4 : 2) * sizeof(float));
  }

  const int end = std::min(line, 576);
  width = gr.sfbtab;
  for (int from = 0; from < end; from += *width++, scf++)
    for (int i = 0; i < *width; i++) dst[from + i] *= *scf;
  bs.seek(limit);
}

// ---- Stereo ----

void middleSides(float* left, float* right, int n) {
  for (int i = 0; i < n; i++) {
    const float l = left[i], r = right[i];
    left[i] = l + r;
    right[i] = l - r;
  }
}

// The highest band in which the right channel has lines, for each of three windows.
void l3StereoTopBand(const float* right, const uint8_t* sfbtab, int nbands, int* maxBand) {
  std::fill_n(maxBand, 3, -1);
  for (int i = 0; i < nbands; right += sfbtab[i++])
    if (std::any_of(right, right + sfbtab[i], [](float v) { return v != 0; })) maxBand[i % 3] = i;
}

// Bands above those have one set of lines, in the left channel, and a position.
void l3StereoProcess(float* left, float* right, const uint8_t* istPos, const uint8_t* sfbtab,
                     const uint8_t* h, const int* maxBand, int mpeg2sh) {
  const bool mpeg1 = hdrMpeg1(h);
  const float scale = middleSide(h) ? std::numbers::sqrt2_v<float> : 1;
  for (int i = 0; sfbtab[i]; left += sfbtab[i], right += sfbtab[i], i++) {
    const int position = istPos[i], width = sfbtab[i];
    if (i <= maxBand[i % 3] || position >= (mpeg1 ? 7 : 255)) {
      if (middleSide(h)) middleSides(left, right, width);
      continue;
    }
    float kl = 1, kr = 1;
    if (mpeg1) {
      const double angle = position * std::numbers::pi / 12;
      kl = float(std::sin(angle) / (std::sin(angle) + std::cos(angle)));
      kr = float(std::cos(angle) / (std::sin(angle) + std::cos(angle)));
    } else {
      (position % 2 ? kl : kr) = std::exp2(-float((position + 1) / 2 * (1 + mpeg2sh)) / 4);
    }
    for (int k = 0; k < width; k++) {
      right[k] = left[k] * (kr * scale);
      left[k] *= kl * scale;
    }
  }
}

void l3IntensityStereo(float* left, float* right, uint8_t* istPos, const GrInfo* grs,
                       const uint8_t* h) {
  const GrInfo& gr = grs[0];
  const int bands = gr.nLongSfb + gr.nShortSfb, windows = gr.nShortSfb ? 3 : 1;
  int maxBand[3];
  l3StereoTopBand(right, gr.sfbtab, bands, maxBand);
  if (gr.nLongSfb) std::fill_n(maxBand, 3, *std::max_element(maxBand, maxBand + 3));

  // The top band has no scalefactor, so no position either.
  for (int i = 0; i < windows; i++) {
    const int top = bands - windows + i, below = top - windows;
    istPos[top] = maxBand[i] < below ? istPos[below] : hdrMpeg1(h) ? 3 : 0;
  }
  l3StereoProcess(left, right, istPos, gr.sfbtab, h, maxBand, grs[1].scalefacCompress & 1);
}

// ---- Granules ----

// Short blocks come window by window, and become three neighbours for each line.
void l3Reorder(float* lines, const GrInfo& gr) {
  const uint8_t* width = gr.sfbtab;
  for (int i = 0; i < gr.nLongSfb; i++) lines += *width++;
  float work[576];
  for (; *width; lines += 3 * *width, width += 3) {
    for (int i = 0; i < 3 * *width; i++) work[i] = lines[i];
    for (int k = 0; k < *width; k++)
      for (int w = 0; w < 3; w++) lines[3 * k + w] = work[w * *width + k];
  }
}

}  // namespace

Layer3::State Layer3::Open(Bytes frame) {
  header_ = frame.data();
  HighBitReader bits = frameBits(frame);
  const int mainDataBegin = l3ReadSideInfo(bits, grInfo_, header_);
  if (mainDataBegin < 0) return State::damaged;

  const int back = std::min(mainDataBegin, reserv_);
  std::copy_n(reservBuf_.begin() + reserv_ - back, back, maindata_);
  const Bytes own = frame.subspan(bits.position() / 8);
  const int size = int(std::min<size_t>(own.size(), kMostMainData - back));
  std::copy_n(own.begin(), size, maindata_ + back);
  have_ = back + size;
  bs_ = HighBitReader(Bytes(maindata_, have_));
  std::fill_n(istPos_[0], sizeof istPos_, uint8_t(0));
  return back == mainDataBegin ? State::good : State::missing;
}

void Layer3::Close() {
  const int used = std::min(int((bs_.position() + 7) / 8), have_);
  reserv_ = std::min(have_ - used, kReservoir);
  std::copy_n(maindata_ + have_ - reserv_, reserv_, reservBuf_.begin());
}

void Layer3::Decode(int granule, Subbands& out) {
  const int channels = hdrChannels(header_);
  const GrInfo* grs = grInfo_ + granule * channels;
  alignas(16) float lines[2][576];
  for (int c = 0; c < channels; c++) {
    const size_t end = bs_.position() + grs[c].part23Length;
    float scf[40];
    l3DecodeScalefactors(header_, istPos_[c], bs_, grs[c], scf, c);
    l3Huffman(lines[c], bs_, grs[c], scf, end);
  }
  if (channels == 1)
    std::fill_n(lines[1], 576, 0.f);
  else if (intensity(header_))
    l3IntensityStereo(lines[0], lines[1], istPos_[1], grs, header_);
  else if (middleSide(header_))
    middleSides(lines[0], lines[1], 576);

  Imdct::Channel parts[2];
  for (int c = 0; c < channels; c++) {
    const GrInfo& gr = grs[c];
    if (gr.nShortSfb) l3Reorder(lines[c], gr);
    l3Antialias(lines[c], !gr.nShortSfb ? 31 : gr.mixedBlockFlag ? 1 : 0, Mixing::undo);
    const Window others = gr.blockType == 2   ? Window::brief
                          : gr.blockType == 3 ? Window::stop
                                              : Window::normal;
    parts[c] = {lines[c], gr.mixedBlockFlag ? Window::normal : others, others};
  }
  if (channels == 1) parts[1] = {lines[1], parts[0].first, parts[0].others};
  imdct_.l3ImdctGr(parts[0], parts[1], out);
}

}  // namespace zoruduzo::mp3
