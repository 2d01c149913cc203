// The identities of calls, and the JSON that pushes carry.
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>

namespace game_runtime {

using Uuid = std::array<uint8_t, 16>;  // all zero: none

Uuid RandomUuid();                       // version 4
std::string UuidText(const Uuid& uuid);  // 00010203-0405-0607-0809-0A0B0C0D0E0F
std::optional<Uuid> ParseUuid(std::string_view text);

std::string JsonString(std::string_view text);  // with its quotes

// The members of an object whose values are strings; nothing when the text is not exactly one
// JSON object.
using JsonStrings = std::map<std::string, std::string>;
std::optional<JsonStrings> JsonObjectStrings(std::string_view text);

}  // namespace game_runtime
