// Pushes come from servers anywhere. Of their JSON the host needs only a few strings, but it
// must know that the whole is sound before it hands it on; so the reader walks over
// everything, keeps the strings of the outermost object, and builds nothing else. The depth
// is limited, because it recurses.

#include "native/calls/call_text.h"

#include <fmt/format.h>

#include <charconv>
#include <mutex>
#include <random>

#include "base/text.h"

namespace game_runtime {

Uuid RandomUuid() {
  static std::mutex mu;
  static std::mt19937_64 rng{std::random_device()()};
  std::lock_guard lock(mu);
  Uuid uuid;
  for (size_t i = 0; i < uuid.size(); i += 8) {
    uint64_t draw = rng();
    for (size_t j = 0; j < 8; ++j) uuid[i + j] = uint8_t(draw >> (8 * j));
  }
  uuid[6] = (uuid[6] & 0x0F) | 0x40;
  uuid[8] = (uuid[8] & 0x3F) | 0x80;
  return uuid;
}

std::optional<Uuid> ParseUuid(std::string_view text) {
  if (text.size() != 36) return {};
  Uuid uuid;
  size_t at = 0;
  for (uint8_t& byte : uuid) {
    if ((at == 8 || at == 13 || at == 18 || at == 23) && text[at++] != '-') return {};
    const char* digits = text.data() + at;
    if (std::from_chars(digits, digits + 2, byte, 16).ptr != digits + 2) return {};
    at += 2;
  }
  return uuid;
}

std::string JsonString(std::string_view text) {
  std::string out = "\"";
  for (char c : text) {
    if (uint8_t(c) < 0x20) {
      out += fmt::format("\\u{:04x}", c);
    } else {
      if (c == '"' || c == '\\') out += '\\';
      out += c;
    }
  }
  return out + '"';
}

namespace {

class JsonReader {
 public:
  explicit JsonReader(std::string_view text) : rest_(text) {}

  bool Whole(JsonStrings& strings) { return Object(1, &strings) && (Space(), rest_.empty()); }

 private:
  static constexpr int kMaxLevel = 64;

  void Space() { rest_.remove_prefix(std::min(rest_.find_first_not_of(" \t\n\r"), rest_.size())); }
  bool Next(char c) {  // right here
    if (!rest_.starts_with(c)) return false;
    rest_.remove_prefix(1);
    return true;
  }
  bool Token(char c) { return Space(), Next(c); }

  // The strings among the members go to `strings`, if there is a place for them.
  bool Object(int level, JsonStrings* strings) {
    if (!Token('{')) return false;
    if (Token('}')) return true;
    do {
      std::string key, text;
      Space();
      if (!String(key) || !Token(':')) return false;
      Space();
      const bool string = rest_.starts_with('"');
      if (!Value(level, text)) return false;
      if (string && strings) (*strings)[key] = text;
    } while (Token(','));
    return Token('}');
  }

  bool Array(int level) {
    if (!Token('[')) return false;
    if (Token(']')) return true;
    std::string ignored;
    do {
      Space();
      if (!Value(level, ignored)) return false;
    } while (Token(','));
    return Token(']');
  }

  bool Value(int level, std::string& text) {
    if (level > kMaxLevel || rest_.empty()) return false;
    switch (rest_[0]) {
      case '"':
        return String(text);
      case '{':
        return Object(level + 1, nullptr);
      case '[':
        return Array(level + 1);
    }
    for (std::string_view word : {"true", "false", "null"})
      if (rest_.starts_with(word)) {
        rest_.remove_prefix(word.size());
        return true;
      }
    return Number();
  }

  bool Digits() {
    const size_t count = std::min(rest_.find_first_not_of("0123456789"), rest_.size());
    rest_.remove_prefix(count);
    return count;
  }
  bool Number() {
    Next('-');
    if (!Next('0') && !Digits()) return false;
    if (Next('.') && !Digits()) return false;
    if (!Next('e') && !Next('E')) return true;
    if (!Next('+')) Next('-');
    return Digits();
  }

  bool String(std::string& out) {
    if (!Next('"')) return false;
    out.clear();
    while (!rest_.empty() && uint8_t(rest_[0]) >= 0x20) {
      if (Next('"')) return true;
      if (Next('\\')) {
        if (!Escape(out)) return false;
      } else {
        out += rest_[0];
        rest_.remove_prefix(1);
      }
    }
    return false;
  }

  bool Escape(std::string& out) {
    static constexpr std::string_view letters = "\"\\/bfnrt", meant = "\"\\/\b\f\n\r\t";
    if (Next('u')) return CodePoint(out);
    const size_t which = rest_.empty() ? letters.npos : letters.find(rest_[0]);
    if (which == letters.npos) return false;
    out += meant[which];
    rest_.remove_prefix(1);
    return true;
  }

  // A character beyond the first 65536 is written as two halves.
  bool CodePoint(std::string& out) {
    base::Rune high, low;
    if (!Hex(high)) return false;
    if (high >= 0xD800 && high < 0xE000) {
      if (high >= 0xDC00 || !Next('\\') || !Next('u') || !Hex(low) || low < 0xDC00 || low >= 0xE000)
        return false;
      high = 0x10000 + ((high - 0xD800) << 10) + (low - 0xDC00);
    }
    base::appendrune(out, high);
    return true;
  }
  bool Hex(base::Rune& rune) {
    if (rest_.size() < 4) return false;
    uint16_t digits = 0;
    if (std::from_chars(rest_.data(), rest_.data() + 4, digits, 16).ptr != rest_.data() + 4)
      return false;
    rest_.remove_prefix(4);
    rune = digits;
    return true;
  }

  std::string_view rest_;
};

}  // namespace

std::optional<JsonStrings> JsonObjectStrings(std::string_view text) {
  JsonStrings strings;
  return JsonReader(text).Whole(strings) ? std::optional(std::move(strings)) : std::nullopt;
}

}  // namespace game_runtime
