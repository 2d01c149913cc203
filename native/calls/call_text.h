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

Uuid RandomUuid();                                     // version 4
std::optional<Uuid> ParseUuid(std::string_view text);  // what base::uuidtext makes

std::string JsonString(std::string_view text);  // with its quotes

// The members of an object whose values are strings; nothing when the text is not exactly one
// JSON object.
using JsonStrings = std::map<std::string, std::string>;
std::optional<JsonStrings> JsonObjectStrings(std::string_view text);

}  // namespace game_runtime
