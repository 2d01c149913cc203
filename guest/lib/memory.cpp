// The functions that compiled code calls by itself.

#include <stddef.h>
#include <stdint.h>

#include <bits/functexcept.h>
#include <string>

#include "guest/lib/sys.h"

extern "C" {

void* memmove(void* to, const void* from, size_t n) {
  auto t = static_cast<uint8_t*>(to);
  auto f = static_cast<const uint8_t*>(from);
  if (t > f && t < f + n) {
    while (n--) t[n] = f[n];
    return to;
  }
  if (((uintptr_t(t) | uintptr_t(f)) & 3) == 0) {
    for (; n >= 4; n -= 4, t += 4, f += 4)
      *reinterpret_cast<uint32_t*>(t) = *reinterpret_cast<const uint32_t*>(f);
  }
  while (n--) *t++ = *f++;
  return to;
}
void* memcpy(void* to, const void* from, size_t n) { return memmove(to, from, n); }

void* memset(void* to, int c, size_t n) {
  for (auto t = static_cast<uint8_t*>(to); n; n--) *t++ = uint8_t(c);
  return to;
}

int memcmp(const void* a, const void* b, size_t n) {
  auto x = static_cast<const uint8_t*>(a), y = static_cast<const uint8_t*>(b);
  for (; n; n--, x++, y++)
    if (*x != *y) return *x - *y;
  return 0;
}

void* memchr(const void* s, int c, size_t n) {
  for (auto p = static_cast<const uint8_t*>(s); n; n--, p++)
    if (*p == uint8_t(c)) return const_cast<uint8_t*>(p);
  return nullptr;
}

size_t strlen(const char* s) {
  size_t n = 0;
  while (s[n]) n++;
  return n;
}

}  // extern "C"

// What the library's templates call when they are used wrongly.
namespace std {
void __throw_bad_alloc() { broken("no memory"); }
void __throw_bad_array_new_length() { broken("no memory"); }
void __throw_bad_function_call() { broken("no function"); }
void __throw_length_error(const char*) { broken("no memory"); }
void __throw_logic_error(const char* what) { broken(what); }
void __throw_out_of_range_fmt(const char* what, ...) { broken(what); }
}  // namespace std

// With GCC 14 a string leaves a part of itself to the library, which programs here do without.
template class std::basic_string<char>;
