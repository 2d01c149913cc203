// Internet addresses as Plan 9 programs write them: dotted IPv4 with the old short
// forms, IPv6 with "::", and an IPv4 address kept in IPv6 form.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

namespace ip {

// In network byte order. The IPv4 address a.b.c.d is ::ffff:a.b.c.d.
using Addr = std::array<uint8_t, 16>;
inline constexpr size_t IPv4off = 12;  // where the IPv4 part begins

bool Isv4(const Addr& a);
Addr V4tov6(std::span<const uint8_t, 4> v4);

// The text of an address ('I', 16 bytes), a mask ('M', 16 bytes), an IPv4 address
// ('V', 4 bytes) or an Ethernet address ('E', 6 bytes).
std::string Eipfmt(char verb, std::span<const uint8_t> p);

// Reads an address, which ends at the first character that cannot be part of one.
// The result is 6 for IPv6, the address as a number for IPv4, and -1 for neither;
// `to` is then all zero.
int64_t Parseip(Addr& to, std::string_view from);

// The address that the whole text is, if it is one; an IPv6 address may end in "%zone".
// Parseip alone takes "db-1.example" for 0.0.0.219, since it stops at the hyphen.
std::optional<Addr> Wholeip(std::string_view text);

// Reads up to four numbers, each decimal, octal after 0 or hexadecimal after 0x.
// Numbers left out are zero in the places that the address's class says, if they
// were before. The result is the count of characters read.
size_t V4parseip(std::span<uint8_t, 4> to, std::string_view from);

}  // namespace ip
