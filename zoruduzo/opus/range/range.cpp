// A range coder keeps an interval of numbers and narrows it with each symbol, to the part
// that is as large as the symbol is likely. Whatever number of the final interval is written
// tells all symbols. As soon as the top byte of the interval is settled, it leaves.
//
// Settled but for a carry: adding to the low end may still ripple through bytes of 0xFF, so
// these are only counted, with the byte before them, until a smaller one stops the carry.
//
// Bits that are all equally likely would gain nothing here. They go to the other end of the
// packet as they are, and both ends meet wherever they meet.

#include "zoruduzo/opus/range/range.h"

#include <utility>

namespace zoruduzo::opus {

// ---- Reading ----

ecDec::ecDec(std::span<const uint8_t> bytes) : buf(bytes) {
  rng = 128;
  rem = readByte();
  val = uint32_t(127 - (rem >> 1));
  nbitsTot = 9;
  normalize();
}

uint32_t ecDec::uint(uint32_t ft) {
  const uint32_t top = ft - 1;
  int ftb = std::bit_width(top);
  if (ftb <= 8) {
    const uint32_t s = decode(ft);
    update(s, s + 1, ft);
    return s;
  }
  ftb -= 8;
  const uint32_t t1 = (top >> ftb) + 1, s = decode(t1);
  update(s, s + 1, t1);
  const uint32_t t = s << ftb | bits(ftb);
  if (t <= top) return t;
  err = true;
  return top;
}

uint32_t ecDec::bits(int n) {
  if (nendBits < n) {
    do {
      const uint32_t byte = endOffs < buf.size() ? buf[buf.size() - ++endOffs] : 0;
      endWindow |= byte << nendBits;
      nendBits += 8;
    } while (nendBits <= 24);
  }
  const uint32_t v = endWindow & ((1u << n) - 1);
  endWindow >>= n;
  nendBits -= n;
  nbitsTot += n;
  return v;
}

// ---- Writing ----

ecEnc::ecEnc(size_t size) : buf(size), storage(size) {
  rng = 1u << 31;
  nbitsTot = 33;
}

void ecEnc::encode(uint32_t fl, uint32_t fh, uint32_t ft) {
  const uint32_t r = rng / ft;
  if (fl > 0) {
    val += rng - r * (ft - fl);
    rng = r * (fh - fl);
  } else {
    rng -= r * (ft - fh);
  }
  normalize();
}

void ecEnc::encodeBin(uint32_t fl, uint32_t fh, unsigned bits) {
  const uint32_t r = rng >> bits, ft = 1u << bits;
  if (fl > 0) {
    val += rng - r * (ft - fl);
    rng = r * (fh - fl);
  } else {
    rng -= r * (ft - fh);
  }
  normalize();
}

void ecEnc::bitLogp(int v, unsigned logp) {
  const uint32_t s = rng >> logp, r = rng - s;
  if (v) val += r;
  rng = v ? s : r;
  normalize();
}

void ecEnc::icdf(int s, const uint8_t* table, unsigned ftb) {
  const uint32_t r = rng >> ftb;
  if (s > 0) {
    val += rng - r * table[s - 1];
    rng = r * uint32_t(table[s - 1] - table[s]);
  } else {
    rng -= r * table[0];
  }
  normalize();
}

void ecEnc::uint(uint32_t fl, uint32_t ft) {
  const uint32_t top = ft - 1;
  const int b = std::bit_width(top);
  if (b <= 8) return encode(fl, fl + 1, ft);
  const int k = b - 8;
  encode(fl >> k, (fl >> k) + 1, (top >> k) + 1);
  bits(fl & ((1u << k) - 1), k);
}

void ecEnc::flushWindow() {
  while (nendBits >= 8) {
    writeByteAtEnd(endWindow & 255);
    endWindow >>= 8;
    nendBits -= 8;
  }
}

void ecEnc::bits(uint32_t fl, int n) {
  if (nendBits + n >= 32) flushWindow();
  endWindow |= fl << nendBits;
  nendBits += n;
  nbitsTot += n;
}

void ecEnc::normalize() {
  while (rng <= 1u << 23) {
    carryOut(val >> 23);
    val = val << 8 & 0x7FFFFFFF;
    rng <<= 8;
    nbitsTot += 8;
  }
}

void ecEnc::carryOut(uint32_t c) {
  if (c == 255) {
    ext++;
    return;
  }
  const uint32_t carry = c >> 8;
  if (rem >= 0) writeByte(uint32_t(rem) + carry);
  for (; ext > 0; ext--) writeByte(255 + carry);
  rem = int(c & 255);
}

void ecEnc::writeByte(uint32_t byte) {
  if (offs + endOffs >= storage)
    err = true;
  else
    buf[offs++] = uint8_t(byte);
}

void ecEnc::writeByteAtEnd(uint32_t byte) {
  if (offs + endOffs >= storage)
    err = true;
  else
    buf[storage - ++endOffs] = uint8_t(byte);
}

void ecEnc::shrink(size_t size) {
  std::copy_n(buf.begin() + ptrdiff_t(storage - endOffs), endOffs,
              buf.begin() + ptrdiff_t(size - endOffs));
  storage = size;
  buf.resize(size);
}

std::vector<uint8_t> ecEnc::done() {
  // The number of the interval with the fewest bits, whatever follows them.
  int l = 32 - std::bit_width(rng);
  uint32_t msk = 0x7FFFFFFFu >> l, end = (val + msk) & ~msk;
  if ((end | msk) >= val + rng) {
    l++;
    msk >>= 1;
    end = (val + msk) & ~msk;
  }
  for (; l > 0; l -= 8) {
    carryOut(end >> 23);
    end = end << 8 & 0x7FFFFFFF;
  }
  if (rem >= 0 || ext > 0) carryOut(0);
  flushWindow();
  if (err) return std::move(buf);

  std::fill(buf.begin() + ptrdiff_t(offs), buf.begin() + ptrdiff_t(storage - endOffs), 0);
  if (nendBits > 0) {
    if (endOffs >= storage) {
      err = true;
    } else {
      // The last raw bits may share a byte with the range coder's last ones.
      if (offs + endOffs >= storage && -l < nendBits) {
        endWindow &= (1u << -l) - 1;
        err = true;
      }
      buf[storage - endOffs - 1] |= uint8_t(endWindow);
    }
  }
  return std::move(buf);
}

}  // namespace zoruduzo::opus
