// A packet holds elements of one or two channels. For each channel a filter predicts every
// sample from those before it, and codes of variable length tell how far it was off; after
// each sample the filter's coefficients move a little toward what would have been right.
// The two channels of a pair may be mixed, and the low bits of deep samples, which nobody
// can predict, lie beside the codes.
//
// The mean that the codes adapt to has a limit, and writers disagree on whether the number
// 65536 is beyond it when it comes after zeros. Those for which it is tell of no longest run.
//
// Nearly all time goes into the codes and the filter. A code is taken apart in a register,
// and the filter exists once for each usual length, so that its coefficients stay in
// registers too.

#include "zoruduzo/alac/decoder.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "base/bytes.h"
#include "base/numbers.h"

namespace zoruduzo::alac {
namespace {

using base::Err;
using base::errorf;
using base::wrapadd;
using base::wrapmul;

constexpr base::ErrorValue kDamaged{"the ALAC data is damaged: a packet does not decode"};
constexpr base::ErrorValue kUnknown{
    "the ALAC packet has an element that this reader does not read"};

enum Element { kSingle, kPair, kCoupling, kLFE, kData, kProgram, kFill, kEnd };
constexpr unsigned kFirstOrder = 31;  // a number of coefficients that means: add up

// The low `size` bits of x, 0 to 32, as a signed number.
int32_t extended(int32_t x, unsigned size) {
  return size ? int32_t(uint32_t(x) << (32 - size)) >> (32 - size) : 0;
}

// One code of the adaptive Rice kind: a run of ones, a zero, and k bits, of which the last
// one is left for the next code when the others are 0. After nine ones `escape` bits hold
// the value itself.
uint32_t code(base::HighBitReader& bits, unsigned k, uint32_t m, unsigned escape) {
  const uint64_t word = bits.ahead();
  const unsigned prefix = std::countl_one(word);
  if (prefix >= 9) {
    bits.drop(9);
    return bits.bits(escape);
  }
  const auto v = uint32_t(word << (prefix + 1) >> 1 >> (63 - k));
  if (v >= 2) {
    bits.drop(prefix + 1 + k);
    return prefix * m + v - 1;
  }
  bits.drop(prefix + k);
  return prefix * m;
}

void addUp(std::span<int32_t> x, unsigned size) {
  for (size_t j = 1; j < x.size(); j++) x[j] = extended(wrapadd(x[j], x[j - 1]), size);
}

// Turns residuals into samples. With N above 0 there are N coefficients, else `count`.
template <int N>
void predict(std::span<const int32_t> residuals, int32_t* out, int16_t* coefs, int count,
             unsigned size, unsigned shift) {
  const int n = N ? N : count;
  int32_t c[32];
  std::copy_n(coefs, n, c);
  const int32_t round = shift ? 1 << (shift - 1) : 0;
  for (size_t j = n + 1; j < residuals.size(); j++) {
    const int32_t* past = out + j - 1;  // past[-k] belongs to c[k]
    const int32_t top = past[-n];
    uint32_t sum = uint32_t(round);
    for (int k = 0; k < n; k++) sum += uint32_t(c[k]) * (uint32_t(past[-k]) - uint32_t(top));
    int32_t d = residuals[j];
    out[j] = extended(int32_t(uint32_t(top) + uint32_t(int32_t(sum) >> shift) + uint32_t(d)), size);

    if (d == 0) continue;
    const int32_t sign = d > 0 ? 1 : -1;
    for (int k = n - 1; k >= 0; k--) {
      const auto diff = int32_t(uint32_t(top) - uint32_t(past[-k]));
      const int32_t way = (diff > 0) - (diff < 0);
      c[k] = int16_t(c[k] - sign * way);
      // The distance, with the residual's sign, rounds toward minus infinity.
      d = wrapadd(d, wrapmul(k - n, wrapmul(diff, sign * way) >> shift));
      if (sign > 0 ? d <= 0 : d >= 0) break;
    }
  }
}

void restore(std::span<const int32_t> residuals, int32_t* out, int16_t* coefs, unsigned count,
             unsigned size, unsigned shift) {
  const size_t n = residuals.size();
  if (count == 0 || count == kFirstOrder) {
    std::ranges::copy(residuals, out);
    if (count) addUp({out, n}, size);
    return;
  }
  const size_t head = std::min<size_t>(count + 1, n);
  std::copy_n(residuals.begin(), head, out);
  addUp({out, head}, size);
  switch (count) {
    case 4:
      return predict<4>(residuals, out, coefs, 0, size, shift);
    case 5:
      return predict<5>(residuals, out, coefs, 0, size, shift);
    case 6:
      return predict<6>(residuals, out, coefs, 0, size, shift);
    case 8:
      return predict<8>(residuals, out, coefs, 0, size, shift);
    default:
      return predict<0>(residuals, out, coefs, int(count), size, shift);
  }
}

}  // namespace

base::Result<Config> parseCookie(std::span<const uint8_t> cookie) {
  for (const char* wrapper : {"frma", "alac"}) {
    if (cookie.size() >= 12 && !std::memcmp(&cookie[4], wrapper, 4)) cookie = cookie.subspan(12);
  }
  base::ByteReader r(cookie);
  Config c;
  c.frameLength = r.be<uint32_t>();
  const int version = r.u8();
  c.bitDepth = r.u8();
  c.pb = r.u8();
  c.mb = r.u8();
  c.kb = r.u8();
  c.numChannels = r.u8();
  c.maxRun = r.be<uint16_t>();
  r.skip(4 + 4);  // largest packet, average bit rate
  c.sampleRate = r.be<uint32_t>();

  auto refused = [](std::string_view what, std::string_view read = "") {
    return errorf("the ALAC stream has {}, which this reader does not read{}", what, read);
  };
  if (r.truncated()) return Err("the ALAC magic cookie is too short (the file is damaged)");
  if (version) return refused(fmt::format("compatible version {}", version));
  if (c.bitDepth != 16 && c.bitDepth != 20 && c.bitDepth != 24 && c.bitDepth != 32)
    return refused(fmt::format("{} bits per sample", c.bitDepth), " (16, 20, 24 and 32 are read)");
  if (c.numChannels < 1 || c.numChannels > 8)
    return refused(fmt::format("{} channels", c.numChannels), " (1 to 8 are read)");
  if (c.frameLength < 1 || c.frameLength > 1 << 20)
    return errorf("the ALAC stream has a frame length of {}, which is not valid", c.frameLength);
  if (c.sampleRate < 1 || c.sampleRate > 1 << 20)
    return errorf("the ALAC stream has a sample rate of {}, which is not valid", c.sampleRate);
  return c;
}

Decoder::Decoder(const Config& config)
    : cfg_(config),
      channels_(size_t(config.numChannels) * config.frameLength),
      pred_(config.frameLength),
      shft_(2 * size_t(config.frameLength)) {}

base::Result<int64_t> Decoder::Decode(std::span<const uint8_t> packet) {
  Bits bits(packet);
  frames_ = cfg_.frameLength;
  next_ = 0;
  bool more = true;
  while (more) {
    if (bits.left() <= 0) return kDamaged;
    const auto type = Element(bits.bits(3));
    const int left = cfg_.numChannels - next_;
    switch (type) {
      case kSingle:
      case kLFE:
      case kPair: {
        const int channels = type == kPair ? 2 : 1;
        if (left < channels) {
          more = false;
          break;
        }
        if (!element(bits, channels)) return kDamaged;
        next_ += channels;
        more = next_ < cfg_.numChannels;
        break;
      }
      case kData: {
        bits.skip(4);
        const bool align = bits.bit();
        size_t count = bits.bits(8);
        if (count == 255) count += bits.bits(8);
        if (align) bits.align();
        bits.skip(8 * count);
        more = left > 0;
        break;
      }
      case kFill: {
        size_t count = bits.bits(4);
        if (count == 15) count = 14 + bits.bits(8);
        bits.skip(8 * count);
        more = left > 0;
        break;
      }
      case kEnd:
        more = false;
        break;
      default:
        return kUnknown;
    }
    if (bits.truncated()) return kDamaged;
  }
  for (int c = next_; c < cfg_.numChannels; c++) std::fill_n(row(c), frames_, 0);
  return frames_;
}

// One or two channels, into the next rows.
bool Decoder::element(Bits& bits, int channels) {
  bits.skip(4);
  if (bits.bits(12)) return false;
  const bool partial = bits.bit();
  const unsigned shift = 8 * bits.bits(2);  // low bits that lie beside the codes
  const bool plain = bits.bit();
  if (shift == 24) return false;
  if (partial) {
    const uint32_t frames = bits.bits(32);
    if (frames > cfg_.frameLength) return false;
    // A later element is longer than an earlier one only in damaged packets.
    for (int c = 0; c < next_; c++)
      if (frames > frames_) std::fill(row(c) + frames_, row(c) + frames, 0);
    frames_ = frames;
  }
  const unsigned depth = cfg_.bitDepth;
  int32_t* out[2] = {row(next_), channels == 2 ? row(next_ + 1) : nullptr};

  if (plain) {
    const unsigned size = channels == 2 ? depth : depth - shift;
    if (bits.left() < int64_t(size) * frames_ * channels) return false;
    for (uint32_t i = 0; i < frames_; i++)
      for (int c = 0; c < channels; c++) out[c][i] = extended(int32_t(bits.bits(size)), size);
    for (int c = 0; c < channels; c++) finish({out[c], frames_}, nullptr, 0, int(shift));
    return true;
  }

  const unsigned size = depth - shift + unsigned(channels == 2);
  if (size > 32) return false;
  const unsigned mixshift = bits.bits(8) % 32;
  const auto weight = int32_t(int8_t(bits.bits(8)));
  struct {
    unsigned mode, shift, pb, count;
    int16_t coefs[32];
  } filter[2];
  for (int c = 0; c < channels; c++) {
    auto& f = filter[c];
    f.mode = bits.bits(4);
    f.shift = bits.bits(4);
    f.pb = cfg_.pb * bits.bits(3) >> 2;
    f.count = bits.bits(5);
    for (unsigned i = 0; i < f.count; i++) f.coefs[i] = int16_t(bits.bits(16));
  }
  if (shift) {
    if (bits.left() < int64_t(shift) * frames_ * channels) return false;
    for (uint32_t i = 0; i < frames_ * channels; i++) shft_[i] = uint16_t(bits.bits(shift));
  }
  for (int c = 0; c < channels; c++) {
    auto& f = filter[c];
    if (!(cfg_.maxRun ? residuals<false>(bits, f.pb, size) : residuals<true>(bits, f.pb, size)))
      return false;
    const std::span residuals(pred_.data(), frames_);
    if (f.mode) addUp(residuals, size);
    restore(residuals, out[c], f.coefs, f.count, size, f.shift);
  }
  if (channels == 2 && weight) {
    for (uint32_t i = 0; i < frames_; i++) {
      const int32_t r = out[1][i];
      const auto mixed = uint32_t(wrapmul(weight, r) >> mixshift);
      const auto l = uint32_t(out[0][i]) + uint32_t(r) - mixed;
      out[0][i] = int32_t(l);
      out[1][i] = int32_t(l - uint32_t(r));
    }
  }
  for (int c = 0; c < channels; c++)
    finish({out[c], frames_}, shift ? &shft_[c] : nullptr, channels, int(shift));
  return true;
}

// The residuals of one channel, of `size` bits. The codes' parameter follows their mean;
// where that is near 0, a code tells how many zeros come next.
template <bool Beyond>
bool Decoder::residuals(Bits& reader, uint32_t pb, unsigned size) {
  Bits bits = reader;
  uint32_t mb = cfg_.mb, zero = 0;
  const uint32_t kb = cfg_.kb, wb = kb < 32 ? (1u << kb) - 1 : ~0u;
  int32_t* out = pred_.data();
  for (int32_t *at = out, *end = out + frames_; at < end;) {
    if (bits.left() <= 0) return false;
    const uint32_t k = std::min<uint32_t>(std::bit_width((mb >> 9) + 3) - 1, kb);
    uint32_t n;
    if (k == 1) {
      const unsigned prefix = std::countl_one(bits.ahead());
      bits.drop(std::min(prefix + 1, 9u));
      n = prefix < 9 ? prefix : bits.bits(size);
    } else {
      n = code(bits, k, (1u << k) - 1, size);
    }
    const uint32_t d = n + zero;
    *at++ = int32_t((d >> 1) + (d & 1)) * (d & 1 ? -1 : 1);
    mb = (Beyond ? d : n) > 0xFFFF ? 0xFFFF : pb * d + mb - (pb * mb >> 9);
    zero = 0;
    if (mb * 4 >= 512 || at == end) continue;

    const uint32_t runk = std::countl_zero(mb) - 24 + ((mb + 16) >> 6);
    if (runk > 22) return false;  // no writer's mean leads there
    const uint32_t run = code(bits, runk, ((1u << runk) - 1) & wb, 16);
    if (run > uint32_t(end - at)) return false;
    at = std::fill_n(at, run, 0);
    zero = run < 0xFFFF;
    mb = 0;
  }
  reader = bits;
  return !bits.truncated();
}

// The output value of samples: with the low bits that lay beside the codes, and at their
// depth's scale.
void Decoder::finish(std::span<int32_t> samples, const uint16_t* shifted, int step,
                     int shift) const {
  const int depth = cfg_.bitDepth;
  if (depth >= 24 && shift) {
    for (int32_t& s : samples) {
      s = int32_t(uint32_t(s) << shift);
      if (shifted) {
        s |= *shifted;
        shifted += step;
      }
    }
  }
  if (depth == 32) return;
  // Also 20 bits get the scale of 24.
  const int up = 32 - depth, down = depth == 16 ? 16 : 8;
  for (int32_t& s : samples) s = int32_t(uint32_t(s) << up) >> down;
}

}  // namespace zoruduzo::alac
