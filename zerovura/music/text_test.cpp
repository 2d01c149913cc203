/*
 * Checks the readers on byte strings with mixed encodings, control characters and blank ends.
 */
#include "zerovura/music/text.h"

#include <gtest/gtest.h>

#include "base/bytes.h"

namespace zerovura::music {
namespace {

TEST(Text, IsReadInEitherEncoding) {
  using namespace std::string_literals;
  // The suffix s keeps zero bytes, where a plain literal would be cut short.
  const std::pair<std::string, std::string> cases[] = {
      {"Caf\xC3\xA9", "Café"},
      {"Caf\xE9", "Café"},
      {"\xC3\xA9\xE9", "Ã©é"},  // one bad byte, and all count as single characters
      {" \t\xC2\xA0 a b\r\nc\r\0"s, "a b\n\nc"},
      {"x\x1B\x01\ty\x7F"s, "x\ty\x7F"},
      {"\xA0-\x85"s, "-"},
      {"\0\0"s, ""},
  };
  for (auto& [bytes, want] : cases) EXPECT_EQ(Text(base::bytesof(bytes)), want);
}

TEST(Latin, ReadsNames) {
  // The length is stated because of the zero byte; the x behind it must not show up.
  const std::string_view name("A\1 song\x7F \x85\xE9  \0x", 15);
  EXPECT_EQ(Latin(base::bytesof(name)), "A song é");
  EXPECT_EQ(Latin(base::bytesof(name), 126), "A song\x7F \u0085é");
  EXPECT_EQ(Latin(base::bytesof(name.substr(0, 3))), "A");
  EXPECT_EQ(Latin({}), "");
}

}  // namespace
}  // namespace zerovura::music
