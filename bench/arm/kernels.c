// The work that the ARM emulator is measured with: integer loops, floating-point
// loops, and code that mostly calls. Each kernel repeats n times and returns a
// checksum. The same object is linked for the emulator and for qemu-arm.

#include <stdint.h>

// The emulator has no vpush, so the compiler must not want to save these.
register double f8 __asm__("d8"), f9 __asm__("d9"), f10 __asm__("d10"), f11 __asm__("d11"),
    f12 __asm__("d12"), f13 __asm__("d13"), f14 __asm__("d14"), f15 __asm__("d15");

typedef uint32_t u32;
typedef uint8_t u8;

static u32 seed;
static u32 next(void) {
  seed ^= seed << 13;
  seed ^= seed >> 17;
  return seed ^= seed << 5;
}

enum { Count = 4096 };
static u32 numbers[Count];
static u8 text[16384], out[65536];

// Heap sort.
static void sift(u32* a, int i, int n) {
  u32 v = a[i];
  for (int c; (c = 2 * i + 1) < n; i = c) {
    if (c + 1 < n && a[c] < a[c + 1]) c++;
    if (a[c] <= v) break;
    a[i] = a[c];
  }
  a[i] = v;
}
static u32 sort(int n) {
  u32 sum = 0;
  while (n--) {
    for (int i = 0; i < Count; i++) numbers[i] = next();
    for (int i = Count / 2; i--;) sift(numbers, i, Count);
    for (int i = Count; --i;) {
      u32 top = numbers[0];
      numbers[0] = numbers[i];
      numbers[i] = top;
      sift(numbers, 0, i);
    }
    for (int i = 0; i < Count; i++) sum = sum * 31 + numbers[i];
  }
  return sum;
}

static u32 crc(int n) {
  static u32 table[256];
  for (u32 i = 0; i < 256; i++) {
    u32 c = i;
    for (int k = 0; k < 8; k++) c = c & 1 ? 0xEDB88320u ^ (c >> 1) : c >> 1;
    table[i] = c;
  }
  for (int i = 0; i < (int)sizeof text; i++) text[i] = next();
  u32 c = ~0u;
  while (n--)
    for (int i = 0; i < (int)sizeof text; i++) c = table[(c ^ text[i]) & 0xFF] ^ (c >> 8);
  return ~c;
}

// SHA-256 without padding.
static u32 rotr(u32 v, int n) { return v >> n | v << (32 - n); }
static u32 hash(int n) {
  static u32 k[64];
  static u32 h[8];
  for (int i = 0; i < 64; i++) k[i] = next();
  for (int i = 0; i < 8; i++) h[i] = next();
  for (int i = 0; i < (int)sizeof text; i++) text[i] = next();
  while (n--)
    for (int at = 0; at < (int)sizeof text; at += 64) {
      u32 w[64], s[8];
      for (int i = 0; i < 16; i++)
        w[i] = (u32)text[at + 4 * i] << 24 | text[at + 4 * i + 1] << 16 |
               text[at + 4 * i + 2] << 8 | text[at + 4 * i + 3];
      for (int i = 16; i < 64; i++) {
        u32 a = w[i - 15], b = w[i - 2];
        w[i] = w[i - 16] + w[i - 7] + (rotr(a, 7) ^ rotr(a, 18) ^ a >> 3) +
               (rotr(b, 17) ^ rotr(b, 19) ^ b >> 10);
      }
      for (int i = 0; i < 8; i++) s[i] = h[i];
      for (int i = 0; i < 64; i++) {
        u32 a = s[0], e = s[4];
        u32 t = s[7] + (rotr(e, 6) ^ rotr(e, 11) ^ rotr(e, 25)) + ((e & s[5]) ^ (~e & s[6])) +
                k[i] + w[i];
        u32 u =
            (rotr(a, 2) ^ rotr(a, 13) ^ rotr(a, 22)) + ((a & s[1]) ^ (a & s[2]) ^ (s[1] & s[2]));
        s[7] = s[6], s[6] = s[5], s[5] = e, s[4] = s[3] + t;
        s[3] = s[2], s[2] = s[1], s[1] = a, s[0] = t + u;
      }
      for (int i = 0; i < 8; i++) h[i] += s[i];
    }
  return h[0] ^ h[7];
}

// Counts a word in a text over a small alphabet (Horspool's search).
static u32 search(int n) {
  static const u8 word[] = {1, 3, 0, 2, 1, 3};
  enum { Len = sizeof word };
  int skip[256];
  for (int i = 0; i < 256; i++) skip[i] = Len;
  for (int i = 0; i < Len - 1; i++) skip[word[i]] = Len - 1 - i;
  for (int i = 0; i < (int)sizeof text; i++) text[i] = next() & 3;
  u32 found = 0;
  while (n--)
    for (int at = 0; at <= (int)sizeof text - Len; at += skip[text[at + Len - 1]]) {
      int i = Len - 1;
      while (i >= 0 && text[at + i] == word[i]) i--;
      found += i < 0;
    }
  return found;
}

// Unpacks literal runs and matches: a token's high half counts literals, its low
// half the matched bytes beyond four, at a distance of two bytes.
static u32 unpack(int n) {
  u8 *p = text, *end = text + sizeof text - 64;
  for (u32 size = 0; p < end;) {
    u32 literals = next() % 15, match = next() & 15;
    *p++ = literals << 4 | match;
    for (u32 i = 0; i < literals; i++) *p++ = next();
    size += literals;
    u32 distance = size ? 1 + next() % (size < 4096 ? size : 4096) : 0;
    *p++ = distance;
    *p++ = distance >> 8;
    if (size) size += match + 4;
  }
  u8* stop = p;
  u32 sum = 0;
  while (n--) {
    u8* to = out;
    for (const u8* from = text; from < stop;) {
      u32 token = *from++;
      for (u32 i = token >> 4; i; i--) *to++ = *from++;
      u32 distance = from[0] | from[1] << 8;
      from += 2;
      if (!distance) continue;
      const u8* back = to - distance;
      for (u32 i = (token & 15) + 4; i; i--) *to++ = *back++;
    }
    sum = sum * 31 + to[-1] + (to - out);
  }
  return sum;
}

static double a[32][32], b[32][32], c[32][32];
static u32 matrix(int n) {
  for (int i = 0; i < 32; i++)
    for (int j = 0; j < 32; j++) a[i][j] = next() & 7, b[i][j] = next() & 7;
  while (n--)
    for (int i = 0; i < 32; i++)
      for (int j = 0; j < 32; j++) {
        double sum = 0;
        for (int k = 0; k < 32; k++) sum += a[i][k] * b[k][j];
        c[i][j] = sum;
      }
  return (u32)(c[3][5] + c[31][0]);
}

// Two filter sections in single precision over a noise.
static u32 filter(int n) {
  float x1 = 0, x2 = 0, y1 = 0, y2 = 0, z1 = 0, z2 = 0, sum = 0;
  for (int i = 0; i < Count; i++) numbers[i] = next() & 0xFFFF;
  while (n--)
    for (int i = 0; i < Count; i++) {
      float x = (float)(int)numbers[i] * (1.0f / 65536);
      float y = 0.2f * x + 0.4f * x1 + 0.2f * x2 + 0.3f * y1 - 0.1f * y2;
      float z = 0.3f * y + 0.3f * y1 + 0.3f * y2 + 0.2f * z1 - 0.2f * z2;
      x2 = x1, x1 = x, y2 = y1, y1 = y, z2 = z1, z1 = z;
      sum += z > 0.4f ? z : -z;
    }
  return (u32)(int)sum;
}

// Mandelbrot's set, double precision.
static u32 fractal(int n) {
  u32 steps = 0;
  while (n--)
    for (int i = 0; i < 32; i++)
      for (int j = 0; j < 32; j++) {
        double cx = i * (1.0 / 16) - 1.5, cy = j * (1.0 / 16) - 1, x = 0, y = 0;
        int k = 0;
        for (; k < 50 && x * x + y * y < 4; k++) {
          double t = x * x - y * y + cx;
          y = 2 * x * y + cy;
          x = t;
        }
        steps += k;
      }
  return steps;
}

// Recursion and calls through pointers: every call pushes and pops.
static u32 __attribute__((noinline)) fib(u32 n) { return n < 2 ? n : fib(n - 1) + fib(n - 2); }

struct Node {
  struct Node *left, *right;
  u32 key;
};
static struct Node nodes[1024];
typedef int Less(const struct Node*, const struct Node*);
static int __attribute__((noinline)) less(const struct Node* x, const struct Node* y) {
  return x->key < y->key;
}
static struct Node* __attribute__((noinline)) insert(struct Node* t, struct Node* x, Less* less) {
  if (!t) return x;
  if (less(x, t))
    t->left = insert(t->left, x, less);
  else
    t->right = insert(t->right, x, less);
  return t;
}
static u32 __attribute__((noinline)) depth(const struct Node* t) {
  if (!t) return 0;
  u32 l = depth(t->left), r = depth(t->right);
  return 1 + (l > r ? l : r);
}
static u32 calls(int n) {
  u32 sum = 0;
  while (n--) {
    struct Node* root = 0;
    for (int i = 0; i < 1024; i++) {
      nodes[i] = (struct Node){0, 0, next()};
      root = insert(root, &nodes[i], less);
    }
    sum += depth(root) + fib(18);
  }
  return sum;
}

u32 run(u32 kernel, u32 n) {
  static u32 (*const kernels[])(int) = {sort,   crc,    hash,    search, unpack,
                                        matrix, filter, fractal, calls};
  seed = 2463534242u;
  return kernels[kernel](n);
}
