// The range coder of Opus (RFC 6716, 4.1 and 5.1): symbols from the front of a packet's bytes,
// raw bits from their back.
//
//   ecEnc enc(200);                 // a body of 200 bytes
//   enc.icdf(symbol, table, 8);
//   enc.bits(value, 5);
//   enc.shrink(120);                // now that its size is settled
//   std::vector<uint8_t> body = enc.done();
//   if (enc.err) ...                // it did not fit: valid only after done()
//
//   ecDec dec(body);
//   symbol = dec.icdf(table, 8);
//   value = dec.bits(5);
//
// Both count bits in the same way, so that a choice that depends on tell() falls the same on
// both sides; after the same symbols they have the same rng. An encoder can be copied to try
// something: the copy has bytes of its own.
//
// `icdf` tables hold, for each symbol, 2^ftb less the sum of the frequencies up to it; the
// last entry is 0.
#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>
#include <span>
#include <vector>

namespace zoruduzo::opus {

struct ecCoder {
  int nbitsTot = 0;  // bits used, before what is still open in rng
  uint32_t rng = 0;  // the size of the current range, above 2^23

  // Bits used so far, rounded up.
  int tell() const { return nbitsTot - std::bit_width(rng); }
  // The same in 1/8 bits.
  uint32_t tellFrac() const {
    int l = std::bit_width(rng);
    uint32_t r = rng >> (l - 16);
    for (int i = 0; i < 3; i++) {
      r = r * r >> 15;
      const int b = int(r >> 16);
      l = 2 * l + b;
      r >>= b;
    }
    return uint32_t(8 * nbitsTot - l);
  }
};

// Nothing fails: past either end of the bytes it reads zeros. They must outlive it.
struct ecDec : ecCoder {
  std::span<const uint8_t> buf;  // may be shortened while no raw bit has been read
  size_t offs = 0;               // bytes read from the front
  size_t endOffs = 0;            // and from the back
  uint32_t endWindow = 0;        // raw bits at hand, the next one lowest
  int nendBits = 0;              // how many
  uint32_t val = 0;              // from the top of the range to the coded value, less one
  uint32_t ext = 0;              // rng over the total, from decode() to update()
  int rem = 0;                   // the last byte from the front
  bool err = false;              // uint() met a value out of range

  ecDec() = default;
  explicit ecDec(std::span<const uint8_t> bytes);

  // Where the value lies in a total of ft; update() with the symbol's [fl, fh) must follow.
  uint32_t decode(uint32_t ft) {
    ext = rng / ft;
    return ft - std::min(val / ext + 1, ft);
  }
  uint32_t decodeBin(unsigned bits) {
    ext = rng >> bits;
    return (1u << bits) - std::min(val / ext + 1, 1u << bits);
  }
  void update(uint32_t fl, uint32_t fh, uint32_t ft) {
    const uint32_t s = ext * (ft - fh);
    val -= s;
    rng = fl > 0 ? ext * (fh - fl) : rng - s;
    normalize();
  }

  // One bit that is 1 once in 2^logp.
  int bitLogp(unsigned logp) {
    const uint32_t s = rng >> logp;
    const bool one = val < s;
    if (!one) val -= s;
    rng = one ? s : rng - s;
    normalize();
    return one;
  }
  int icdf(const uint8_t* table, unsigned ftb) {
    const uint32_t r = rng >> ftb;
    uint32_t above = rng, below = r * table[0];
    int k = 0;
    while (val < below) {
      above = below;
      below = r * table[++k];
    }
    val -= below;
    rng = above - below;
    normalize();
    return k;
  }
  uint32_t uint(uint32_t ft);  // from 0 to ft - 1, all equally likely
  uint32_t bits(int n);        // at most 25 raw bits

 private:
  int readByte() { return offs < buf.size() ? buf[offs++] : 0; }
  void normalize() {
    while (rng <= 1u << 23) {
      nbitsTot += 8;
      rng <<= 8;
      const int last = rem;
      rem = readByte();
      const uint32_t sym = uint32_t(last << 8 | rem) >> 1;
      val = ((val << 8) + (255 & ~sym)) & 0x7FFFFFFF;
    }
  }
};

// What doesn't fit is dropped and sets `err`; coding goes on.
struct ecEnc : ecCoder {
  std::vector<uint8_t> buf;  // the body
  size_t storage = 0;        // its size
  size_t offs = 0;           // bytes written to the front
  size_t endOffs = 0;        // and to the back
  uint32_t endWindow = 0;    // raw bits not yet written, the first one lowest
  int nendBits = 0;          // how many
  uint32_t val = 0;          // the low end of the range
  uint32_t ext = 0;          // bytes of 0xFF that wait for a carry
  int rem = -1;              // the byte before them; -1: none yet
  bool err = false;

  explicit ecEnc(size_t size);

  void encode(uint32_t fl, uint32_t fh, uint32_t ft);       // [fl, fh) of ft
  void encodeBin(uint32_t fl, uint32_t fh, unsigned bits);  // of 2^bits
  void bitLogp(int v, unsigned logp);                       // a bit that is 1 once in 2^logp
  void icdf(int s, const uint8_t* table, unsigned ftb);
  void uint(uint32_t fl, uint32_t ft);  // from 0 to ft - 1
  void bits(uint32_t fl, int n);        // at most 25 raw bits
  // Makes the body smaller. What is written must fit.
  void shrink(size_t size);
  // The body, all of its `storage` bytes. Once, at the end; read `err` after it.
  std::vector<uint8_t> done();

 private:
  void normalize();
  void carryOut(uint32_t c);
  void writeByte(uint32_t byte);
  void writeByteAtEnd(uint32_t byte);
  void flushWindow();
};

}  // namespace zoruduzo::opus
