// Addresses stand in the middle of other texts, so reading stops behind them. Which kind one is
// shows only behind its first number: each is read as hexadecimal, as IPv6 has it, and when a
// dot follows, once more as the beginning of an IPv4 address.

#include "pkg/ip/ip.h"

#include <fmt/format.h>

#include <algorithm>
#include <bit>
#include <cctype>

#include "base/bytes.h"
#include "base/words.h"

namespace ip {

static constexpr uint8_t V4prefix[IPv4off] = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xFF, 0xFF};

bool Isv4(const Addr& a) { return std::equal(std::begin(V4prefix), std::end(V4prefix), a.begin()); }

Addr V4tov6(std::span<const uint8_t, 4> v4) {
  Addr a;
  std::ranges::copy(v4, std::ranges::copy(V4prefix, a.begin()).out);
  return a;
}

// ---- Texts ----

static std::string dotted(const uint8_t* p) {
  return fmt::format("{}.{}.{}.{}", p[0], p[1], p[2], p[3]);
}

static std::string common(const Addr& a) {
  if (Isv4(a)) return dotted(&a[IPv4off]);

  // "::" stands for the longest run of zeros, the first of equal ones.
  constexpr int kGroups = 8;
  auto group = [&](int i) { return base::be<uint16_t>(&a[size_t(i) * 2]); };
  int from = kGroups, to = kGroups;
  for (int i = 0, end; i < kGroups; i = end + 1) {
    for (end = i; end < kGroups && group(end) == 0;) end++;
    if (end - i > to - from) from = i, to = end;
  }

  std::string text;
  for (int i = 0; i < kGroups; i++) {
    if (i == from) {
      text += "::";
      i = to - 1;
    } else {
      text += fmt::format("{}{:x}", i == 0 || i == to ? "" : ":", group(i));
    }
  }
  return text;
}

// The length of a prefix, when the mask is one: ones up to a place, zeros from there.
static std::string mask(const Addr& m) {
  size_t i = size_t(std::ranges::find_if(m, [](uint8_t b) { return b != 0xFF; }) - m.begin());
  if (i == m.size()) return "/128";
  int ones = std::countl_one(m[i]);
  bool prefix =
      m[i] == uint8_t(0xFF00 >> ones) &&
      std::all_of(m.begin() + ptrdiff_t(i) + 1, m.end(), [](uint8_t b) { return b == 0; });
  return prefix ? fmt::format("/{}", 8 * i + size_t(ones)) : common(m);
}

std::string Eipfmt(char verb, std::span<const uint8_t> p) {
  auto address = [&] {
    Addr a{};
    std::copy_n(p.begin(), std::min(p.size(), a.size()), a.begin());
    return a;
  };
  if (verb == 'I') return common(address());
  if (verb == 'M') return mask(address());
  if (verb == 'V' && p.size() >= 4) return dotted(p.data());
  if (verb == 'E' && p.size() >= 6) return fmt::format("{:02x}", fmt::join(p.first(6), ""));
  return "(eipfmt)";
}

// ---- Reading ----

size_t V4parseip(std::span<uint8_t, 4> to, std::string_view from) {
  size_t parts = 0, at = 0;
  while (parts < 4 && at < from.size() && from[at]) {
    base::Number n = base::strtoul(from.substr(at));
    to[parts++] = uint8_t(n.value);
    at = from.size() - n.rest.size();
    if (at < from.size() && from[at] == '.') at++;
  }
  // 10.1 is 10.0.0.1, and 128.1.2 is 128.1.0.2.
  const std::array<uint8_t, 4> n = {to[0], to[1], to[2], to[3]};
  auto set = [&](std::array<uint8_t, 4> all) { std::ranges::copy(all, to.begin()); };
  if (n[0] < 0x80 && parts == 2) set({n[0], 0, 0, n[1]});
  if (n[0] < 0x80 && parts == 3) set({n[0], 0, n[1], n[2]});
  if (n[0] >= 0x80 && n[0] < 0xC0 && parts == 3) set({n[0], n[1], 0, n[2]});
  return at;
}

int64_t Parseip(Addr& to, std::string_view from) {
  from = from.substr(0, from.find('\0'));
  auto at = [&](size_t i) { return i < from.size() ? from[i] : '\0'; };
  auto delimiter = [&](size_t i) {
    return at(i) != '.' && at(i) != ':' && !std::isalnum(uint8_t(at(i)));
  };
  auto fail = [&] {
    to.fill(0);
    return -1;
  };

  to.fill(0);
  size_t i = 0, p = 0, elision = 0;
  bool v4 = true;
  while (i < to.size() && (at(p) == '.' || at(p) == ':' || std::isxdigit(uint8_t(at(p))))) {
    size_t part = p;
    base::Number x = base::strtoul(from.substr(p), 16);
    p = from.size() - x.rest.size();
    if (at(p) == '.' || (p == from.size() && i == 0)) {  // the rest is IPv4
      if (i > IPv4off) return fail();
      p = part + V4parseip(std::span<uint8_t, 4>(&to[i], 4), from.substr(part));
      i += 4;
      break;
    }
    if (uint32_t(x.value) > 0xFFFF || (at(p) != ':' && !delimiter(p))) return fail();
    base::putbe(&to[i], uint16_t(x.value));
    if (at(p) == ':') {
      v4 = false;
      if (at(++p) == ':') {
        if (elision) return fail();
        elision = i + 2;
        p++;
      }
    } else if (p == part) {
      break;
    }
    i += 2;
  }
  if (p == 0 || !delimiter(p)) return fail();

  // What follows the "::" belongs to the end.
  if (i < to.size()) {
    std::copy_backward(&to[elision], &to[i], to.end());
    std::fill_n(&to[elision], to.size() - i, 0);
  }
  if (!v4) return 6;
  to[10] = to[11] = 0xFF;
  return base::be<uint32_t>(&to[IPv4off]);
}

std::optional<Addr> Wholeip(std::string_view text) {
  if (text.find(':') != text.npos) text = text.substr(0, text.find('%'));
  Addr a;
  if (text.find_first_not_of("0123456789abcdefABCDEFx.:") != text.npos || Parseip(a, text) < 0)
    return {};
  // Of 300.1.1.1 Parseip keeps the low bits, which are the address of somebody else.
  const std::string_view last = text.substr(text.rfind(':') + 1);
  const bool v4 = last.size() == text.size() || last.find('.') != last.npos;
  for (std::string_view rest = v4 ? last : ""; !rest.empty();) {
    const base::Number n = base::strtoul(rest);
    if (n.value > 255) return {};
    rest = n.rest.substr(std::min<size_t>(n.rest.size(), 1));
  }
  return a;
}

}  // namespace ip
