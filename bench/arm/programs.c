// What ordinary programs spend their time on, as a plain -O2 makes it: copies, searches,
// interpreters, calls through pointers, tables, packing, and arithmetic that takes the
// compiler's library. Each repeats n times and returns a checksum.

#include <stddef.h>
#include <stdint.h>

typedef uint32_t u32;
typedef uint64_t u64;
typedef uint8_t u8;

static u32 seed;
static u32 next(void) {
  seed ^= seed << 13;
  seed ^= seed >> 17;
  return seed ^= seed << 5;
}

enum { Size = 16384 };
static u8 text[Size + 16], packed[2 * Size], out[Size + 16];

// The compiler calls these by itself. Without the empty statements it would take their
// loops for calls to them.
void* memcpy(void* to, const void* from, size_t n) {
  for (size_t i = 0; i < n; i++) {
    ((u8*)to)[i] = ((const u8*)from)[i];
    __asm__("");
  }
  return to;
}
void* memset(void* to, int v, size_t n) {
  for (size_t i = 0; i < n; i++) {
    ((u8*)to)[i] = (u8)v;
    __asm__("");
  }
  return to;
}

// Words of two to nine letters, some of them frequent.
static void write(void) {
  for (int i = 0; i < Size;) {
    u32 word = next() % 3 ? next() % 64 : next(), save = seed;
    seed = word * 2654435761u | 1;
    for (u32 n = 2 + next() % 8; n && i < Size; n--) text[i++] = 'a' + next() % 26;
    seed = save;
    if (i < Size) text[i++] = ' ';
  }
  text[Size] = 0;
}

static void __attribute__((noinline)) copybytes(u8* to, const u8* from, u32 n) {
  while (n--) *to++ = *from++;
}
static u32 copy(int n) {
  write();
  u32 sum = 0;
  for (int i = 0; i < n; i++) {
    text[i % Size] = (u8)i;
    copybytes(out, text, Size);
    sum = sum * 31 + out[i * 7 % Size];
  }
  return sum;
}

static const char* __attribute__((noinline)) find(const char* in, const char* word) {
  for (; *in; in++) {
    const char *a = in, *b = word;
    while (*b && *a == *b) a++, b++;
    if (!*b) return in;
  }
  return 0;
}
static u32 search(int n) {
  write();
  u32 sum = 0;
  while (n--) {
    char word[4] = {(char)('a' + next() % 26), (char)('a' + next() % 26),
                    (char)('a' + next() % 26)};
    for (const char* at = (char*)text; (at = find(at, word)); at++) sum += (u32)(at - (char*)text);
  }
  return sum;
}

// Two interpreters of one machine, and a program: a sieve, then sums through a subroutine.
// clang-format off
enum Op {
  Push, Load, Store, Fetch, Put, Dup, Drop, Swap, Over, Add, Sub, Mul, And, Or, Xor, Shl, Shr, Not,
  Neg, Inc, Dec, Less, Equal, Jump, JumpIf, Call, Return, Halt
};
static const u32 code[] = {
    /*  0 */ Push, 2, Store, 0,                                         // i = 2
    /*  4 */ Load, 0, Dup, Add, Store, 1,                               // j = 2 i
    /* 10 */ Load, 1, Push, 1024, Less, Not, Push, 1, And, JumpIf, 33,  // until j is big
    /* 21 */ Push, 1, Load, 1, Put,                                     // cells[j] = 1
    /* 26 */ Load, 1, Load, 0, Add, Store, 1,                           // j += i
    /* 33 */ Load, 1, Push, 1024, Less, JumpIf, 10,
    /* 40 */ Load, 0, Inc, Dup, Store, 0, Push, 512, Less, JumpIf, 4,
    /* 51 */ Push, 0, Push, 1023,  // sum, i
    /* 55 */ Call, 64, Dec, Dup, JumpIf, 55, Drop, Halt, 0,
    /* 64 */ Dup, Fetch, Over, Xor, Push, 3, Shl, Load, 2, Add, Store, 2,
    /* 76 */ Swap, Load, 2, Xor, Push, 1, Shr, Swap, Return};
// clang-format on
static u32 cells[1024];

static u32 __attribute__((noinline)) bySwitch(void) {
  u32 stack[32] = {0}, *sp = stack, *calls = stack + 32, vars[4] = {0};
  const u32* pc = code;
  for (;;) switch (*pc++) {
#define OP(name) case name:
#define NEXT break;
#include "machine.inc"
#undef OP
#undef NEXT
    }
}
static u32 __attribute__((noinline)) byLabels(void) {
  static void* const labels[] = {&&Push, &&Load,  &&Store, &&Fetch,  &&Put,  &&Dup,    &&Drop,
                                 &&Swap, &&Over,  &&Add,   &&Sub,    &&Mul,  &&And,    &&Or,
                                 &&Xor,  &&Shl,   &&Shr,   &&Not,    &&Neg,  &&Inc,    &&Dec,
                                 &&Less, &&Equal, &&Jump,  &&JumpIf, &&Call, &&Return, &&Halt};
  u32 stack[32] = {0}, *sp = stack, *calls = stack + 32, vars[4] = {0};
  const u32* pc = code;
#define OP(name) \
  name:
#define NEXT goto* labels[*pc++];
  NEXT
#include "machine.inc"
#undef OP
#undef NEXT
}
static u32 interpret(int n, u32 (*run)(void)) {
  u32 sum = 0;
  while (n--) {
    for (u32 i = 0; i < 1024; i++) cells[i] = (u32)n;
    sum = sum * 31 + run();
  }
  return sum;
}
static u32 switches(int n) { return interpret(n, bySwitch); }
static u32 jumps(int n) { return interpret(n, byLabels); }

// A sort of things of any size, which knows their order only through a function.
typedef int Compare(const void*, const void*);
static void swap(u8* a, u8* b, size_t size) {
  while (size--) {
    u8 t = *a;
    *a++ = *b;
    *b++ = t;
  }
}
static void __attribute__((noinline)) sortAny(u8* from, size_t n, size_t size, Compare* compare) {
  while (n > 1) {
    swap(from, from + n / 2 * size, size);
    size_t last = 0;
    for (size_t i = 1; i < n; i++)
      if (compare(from + i * size, from) < 0) swap(from + ++last * size, from + i * size, size);
    swap(from, from + last * size, size);
    sortAny(from, last, size, compare);
    from += (last + 1) * size;
    n -= last + 1;
  }
}
struct Item {
  u32 key, value;
};
static int byKey(const void* a, const void* b) {
  const struct Item *x = a, *y = b;
  return x->key < y->key ? -1 : x->key > y->key;
}
static int byValue(const void* a, const void* b) {
  const struct Item *x = a, *y = b;
  return x->value < y->value ? -1 : x->value > y->value;
}
static u32 sort(int n) {
  static struct Item items[2048];
  u32 sum = 0;
  while (n--) {
    for (int i = 0; i < 2048; i++) items[i] = (struct Item){next(), next()};
    sortAny((u8*)items, 2048, sizeof *items, n & 1 ? byKey : byValue);
    for (int i = 0; i < 2048; i++) sum = sum * 31 + items[i].key;
  }
  return sum;
}

// Counts the words of the text.
struct Entry {
  struct Entry* next;
  const u8* word;
  u32 size, count;
};
static u32 table(int n) {
  static struct Entry entries[Size / 2], *heads[512];
  write();
  u32 sum = 0;
  while (n--) {
    u32 used = 0;
    for (int i = 0; i < 512; i++) heads[i] = 0;
    for (const u8* p = text; *p;) {
      const u8* word = p;
      u32 hash = 5381;
      while (*p && *p != ' ') hash = hash * 33 + *p++;
      u32 size = (u32)(p - word);
      struct Entry** at = &heads[hash & 511];
      for (; *at; at = &(*at)->next) {
        u32 i = 0;
        if ((*at)->size != size) continue;
        while (i < size && (*at)->word[i] == word[i]) i++;
        if (i == size) break;
      }
      if (!*at) {
        *at = &entries[used++];
        **at = (struct Entry){0, word, size, 0};
      }
      sum += ++(*at)->count;
      if (*p) p++;
    }
    sum = sum * 31 + used;
  }
  return sum;
}

// Packs into literals and matches within 4 KB, and unpacks that.
static u8* __attribute__((noinline)) pack(u8* to) {
  static u32 seen[4096];
  for (int i = 0; i < 4096; i++) seen[i] = Size;
  for (u32 i = 0; i < Size;) {
    u32 three = text[i] | text[i + 1] << 8 | text[i + 2] << 16,
        *last = &seen[three * 40503u >> 12 & 4095];
    u32 from = *last, size = 0;
    *last = i;
    if (from < i && i - from < 4096)
      while (size < 18 && i + size < Size && text[from + size] == text[i + size]) size++;
    if (size < 3) {
      *to++ = text[i++] & 0x7F;
      continue;
    }
    u32 token = 0x800000 | (i - from) << 5 | (size - 3);
    *to++ = (u8)(token >> 16);
    *to++ = (u8)(token >> 8);
    *to++ = (u8)token;
    i += size;
  }
  return to;
}
static u8* __attribute__((noinline)) unpack(const u8* from, const u8* end) {
  u8* to = out;
  while (from < end) {
    if (*from < 0x80) {
      *to++ = *from++;
      continue;
    }
    u32 token = (u32)from[0] << 16 | from[1] << 8 | from[2];
    from += 3;
    const u8* back = to - (token >> 5 & 4095);
    for (u32 n = (token & 31) + 3; n; n--) *to++ = *back++;
  }
  return to;
}
static u32 lz(int n) {
  write();
  u32 sum = 0;
  while (n--) {
    text[(u32)n * 97 % Size] = 'a' + (u8)(n % 26);
    u8* end = pack(packed);
    u8* stop = unpack(packed, end);
    for (int i = 0; i < Size; i++) sum += out[i] != text[i];
    sum = sum * 31 + (u32)(end - packed) + (u32)(stop - out);
  }
  return sum;
}

static u64 power(u64 x, u32 e, u64 modulus) {
  u64 result = 1;
  for (; e; e >>= 1) {
    if (e & 1) result = result * x % modulus;
    x = x * x % modulus;
  }
  return result;
}
static u32 wide(int n) {
  u64 a = 0x123456789ABCDEF0, hash = 0xCBF29CE484222325;
  while (n--) {
    for (int i = 0; i < 256; i++) {
      a ^= a << 13;
      a ^= a >> 7;
      a ^= a << 17;
      hash = (hash ^ (a & 0xFF)) * 0x100000001B3;
      hash += (int64_t)a < 0 ? a >> 32 : -a;
    }
    hash += power(a & 0x7FFFFFFF, (u32)hash & 0xFFFF, 4294967291u);
  }
  return (u32)(hash ^ hash >> 32);
}

// Bodies that attract each other, in double precision without a floating-point unit.
static u32 soft(int n) {
  struct {
    double x, y, vx, vy, mass;
  } b[] = {{0, 0, 0, 0, 40}, {5, 0, 0, 2.5, 0.1}, {0, 8, -2, 0, 0.3}, {-12, 1, 0, -1.5, 0.2}};
  while (n--)
    for (int i = 0; i < 4; i++) {
      double ax = 0, ay = 0;
      for (int j = 0; j < 4; j++) {
        double dx = b[j].x - b[i].x, dy = b[j].y - b[i].y, square = dx * dx + dy * dy + 0.01;
        double pull = b[j].mass / (square * (1 + square / 16));
        ax += dx * pull;
        ay += dy * pull;
      }
      b[i].vx += ax * 0.001;
      b[i].vy += ay * 0.001;
      b[i].x += b[i].vx * 0.001;
      b[i].y += b[i].vy * 0.001;
    }
  return (u32)(int)(b[1].x * 1e6) ^ (u32)(int)(b[3].y * 1e6);
}

// All of it in turn: a program with many hot loops.
static u32 all(int n) {
  u32 sum = 0;
  while (n--)
    sum += copy(20) + search(8) + switches(2) + jumps(2) + sort(2) + table(4) + lz(3) + wide(20) +
           soft(40);
  return sum;
}

u32 run(u32 program, u32 n) {
  static u32 (*const programs[])(int) = {copy,  search, switches, jumps, sort,
                                         table, lz,     wide,     soft,  all};
  seed = 2463534242u;
  return programs[program]((int)n);
}
