// A number lies in one of many ranges: below the first median, between two, or so many
// times the third above them. The range is told in unary, and two numbers share the bit
// that ends it: its lowest bit says whether the next number is in the first range. So the
// reader holds a zero or a one over to the next number, and the writer holds back what it
// has until it knows the next.
//
// Where both channels are quiet, a run of zeros is told by its length.

#include "zoruduzo/wavpack/words.h"

#include <bit>

namespace zoruduzo::wavpack {
namespace {

using base::LowBitReader;

constexpr unsigned kEscape = 16;  // ones from which on a range is told by its length
constexpr uint32_t kNone = UINT32_MAX;

// A number from 0 to `most`: the first of them take a bit less.
uint32_t readCode(LowBitReader& r, uint32_t most) {
  if (most < 2) return r.bits(most);
  const auto width = unsigned(std::bit_width(most));
  const auto extras = uint32_t((uint64_t{1} << width) - most - 1);
  const uint32_t all = r.peek(width), code = all & ((1u << (width - 1)) - 1);
  if (code < extras) {
    r.drop(width - 1);
    return code;
  }
  r.drop(width);
  return code * 2 - extras + (all >> (width - 1));
}

// kNone where there are too many ones.
uint32_t unaryLong(LowBitReader& r) {
  const auto width = unsigned(r.ones(33));
  if (width == 33) return kNone;
  return width < 2 ? width : r.bits(width - 1) | 1u << (width - 1);
}

}  // namespace

template <int Channels>
bool WordsDecoder::decode(LowBitReader& reader, std::span<int32_t> out) {
  LowBitReader r = reader;  // copies of its own stay in registers
  Words w = *this;
  const size_t n = out.size();
  size_t cs = 0;
  for (; cs < n; cs++) {
    Entropy& c = w.c[Channels == 2 ? cs & 1 : 0];
    uint32_t low, most;
    if (w.holdingZero) {
      w.holdingZero = 0;
      low = 0;
      most = c.median[0] >> 4;
      c.decrease<0>();
    } else {
      if (w.quiet() && !w.holdingOne) [[unlikely]] {
        if (w.zerosAcc == 0) {
          w.zerosAcc = unaryLong(r);
          if (w.zerosAcc == kNone) break;
          if (w.zerosAcc) {
            w.c = {};
            out[cs] = 0;
            continue;
          }
        } else if (--w.zerosAcc) {
          out[cs] = 0;
          continue;
        }
      }

      uint32_t ones = uint32_t(std::countr_one(uint32_t(r.ahead())));
      if (ones > kEscape) break;
      r.drop(ones + 1);
      if (ones == kEscape) {
        const uint32_t more = unaryLong(r);
        if (more == kNone) break;
        ones += more;
      }
      const uint32_t held = w.holdingOne;
      w.holdingOne = ones & 1;
      w.holdingZero = ~ones & 1;
      ones = (ones >> 1) + held;

      if (ones == 0) {
        low = 0;
        most = c.median[0] >> 4;
        c.decrease<0>();
      } else {
        low = c.get(0);
        c.increase<0>();
        if (ones == 1) {
          most = c.median[1] >> 4;
          c.decrease<1>();
        } else {
          low += c.get(1) + (ones - 2) * c.get(2);
          c.increase<1>();
          most = c.median[2] >> 4;
          ones == 2 ? c.decrease<2>() : c.increase<2>();
        }
      }
    }
    const uint32_t value = low + readCode(r, most);
    out[cs] = int32_t(value ^ -r.bits(1));
  }
  reader = r;
  static_cast<Words&>(*this) = w;
  return cs == n;
}

bool WordsDecoder::lossless(LowBitReader& bits, std::span<int32_t> out, int64_t channels) {
  return channels == 1 ? decode<1>(bits, out) : decode<2>(bits, out);
}

std::span<const uint8_t> WordsEncoder::send(std::span<const int32_t> in, int64_t channels) {
  static_cast<Words&>(*this) = {};
  w_.clear();
  for (size_t cs = 0; cs < in.size(); cs++) {
    if (quiet() && !holdingZero) {
      if (in[cs] == 0) {
        if (zerosAcc == 0) c = {};
        zerosAcc++;
        continue;
      }
      if (zerosAcc)
        flush();
      else
        w_.put(0, 1);
    }
    put(in[cs], c[channels == 2 ? cs & 1 : 0]);
  }
  flush();
  return w_.bytes();
}

void WordsEncoder::put(int32_t a, Entropy& c) {
  const auto value = uint32_t(a < 0 ? ~a : a);
  const uint32_t first = c.get(0), second = c.get(1), third = c.get(2);
  uint32_t ones = 0, low = 0, most = first - 1;
  if (value < first) {
    c.decrease<0>();
  } else {
    c.increase<0>();
    ones = 1;
    low = first;
    most = second - 1;
    if (value - low < second) {
      c.decrease<1>();
    } else {
      c.increase<1>();
      const uint32_t steps = (value - low - second) / third;
      ones = 2 + steps;
      low += second + steps * third;
      most = third - 1;
      steps ? c.increase<2>() : c.decrease<2>();
    }
  }

  if (holdingZero) {
    if (ones) holdingOne++;
    flush();
    holdingZero = ones != 0;
    if (ones) ones--;
  } else {
    holdingZero = 1;
  }
  holdingOne = ones * 2;

  auto pend = [&](uint64_t v, unsigned n) {
    pendData_ |= v << pendCount_;
    pendCount_ += n;
  };
  if (most) {
    const auto width = unsigned(std::bit_width(most));
    const auto extras = uint32_t((uint64_t{1} << width) - most - 1);
    const uint32_t code = value - low;
    if (code < extras) {
      pend(code, width - 1);
    } else {
      pend((code + extras) >> 1, width - 1);
      pend((code + extras) & 1, 1);
    }
  }
  pend(a < 0, 1);
  if (!holdingZero) flush();
}

void WordsEncoder::unaryLong(uint32_t v) {
  const auto width = unsigned(std::bit_width(v));
  w_.ones(width);
  if (width) w_.put(v, width - 1);
}

// Writes what was held back: the next number is none, or begins anew.
void WordsEncoder::flush() {
  if (zerosAcc) unaryLong(zerosAcc);
  zerosAcc = 0;
  if (holdingOne >= kEscape) {
    w_.ones(kEscape);
    unaryLong(holdingOne - kEscape);
    holdingZero = 0;
  } else if (holdingOne) {
    w_.put((1u << holdingOne) - 1, holdingOne);
  }
  holdingOne = 0;
  if (holdingZero) w_.put(0, 1);
  holdingZero = 0;
  w_.put(pendData_, pendCount_);
  pendData_ = 0;
  pendCount_ = 0;
}

}  // namespace zoruduzo::wavpack
