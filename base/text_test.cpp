#include "base/text.h"

#include <gtest/gtest.h>

#include <cerrno>

#include "base/words.h"

namespace base {
namespace {

using namespace std::literals;

TEST(Utf8, RefusesWhatIsNotTheShortestFormOfACharacter) {
  for (auto good : {"", "a", "\u00e9", "\u20ac", "\U0010FFFF"})
    EXPECT_TRUE(validutf8(good)) << good;
  for (auto bad : {"\x80", "\xC0\x80", "\xC1\xBF", "\xE0\x80\x80", "\xED\xA0\x80",
                   "\xF4\x90\x80\x80", "\xF5\x80\x80\x80", "\xE2\x82", "a\xFF"})
    EXPECT_FALSE(validutf8(bad)) << quote(bad);
}

TEST(Utf8, EncodesWhatItDecodes) {
  for (Rune r : {0x0, 0x7F, 0x80, 0x7FF, 0x800, 0xFFFF, 0x10000, 0x10FFFF}) {
    std::string text;
    appendrune(text, r);
    Decoded d = decoderune(text);
    EXPECT_EQ(d.rune, r);
    EXPECT_EQ(size_t(d.length), text.size());
  }
  std::string surrogate;
  appendrune(surrogate, 0xD800);
  EXPECT_EQ(surrogate, "\uFFFD");
}

TEST(Utf8, CleansEachRunOfBadBytes) {
  EXPECT_EQ(cleanutf8("caf\xE9\xFF x\x80"), "caf\uFFFD x\uFFFD");
}

TEST(Basename, IsThePartThatNamesTheFile) {
  const char* cases[][2] = {{"/a/b/c", "c"}, {"a", "a"}, {"b/c//", "c"}, {"//", "/"}, {"", "."}};
  for (auto [path, name] : cases) EXPECT_EQ(basename(path), name);
}

TEST(Quote, ShowsWhatCannotBeSeen) {
  EXPECT_EQ(quote("a\"b\\c\n\x01\x7F\xFF"), R"("a\"b\\c\n\x01\x7f\xff")");
  EXPECT_EQ(quote("é\u00a0\u200b\U000E0001"), R"("é\u00a0\u200b\U000e0001")");
  EXPECT_EQ(quote("a\0b"sv), R"("a\x00b")");
  EXPECT_EQ(shortest(0.1) + " " + shortest(44100) + " " + shortest(2.5e7), "0.1 44100 2.5e+07");
}

TEST(Words, AreSeparatedByAnyWhiteSpace) {
  using Texts = std::vector<std::string_view>;
  EXPECT_EQ(words(" a\t\r\nbc\u00a0\u3000d\xFF\u2003"), (Texts{"a", "bc", "d\xFF"}));
  EXPECT_EQ(words("a"), Texts{"a"});
  EXPECT_EQ(words(" \u0085"), Texts{});
}

TEST(HostError, StartsSmall) { EXPECT_EQ(hosterror(EACCES), "permission denied"); }

TEST(Words, AreTrimmedOfTheSameWhiteSpace) {
  EXPECT_EQ(trim(" \ta \u00a0 b\xFF\u2003\n"), "a \u00a0 b\xFF");
  EXPECT_EQ(trim("a"), "a");
  EXPECT_EQ(trim(" \u0085"), "");
}

TEST(Number, IsTheWholeWord) {
  EXPECT_EQ(number<int>("-12"), -12);
  EXPECT_EQ(number<uint8_t>("ff", 16), 255);
  EXPECT_EQ(number<double>("1.5e3"), 1500);
  for (auto none : {"", " 1", "1 ", "1x", "+1", "x", "128"})
    EXPECT_FALSE(number<int8_t>(none)) << none;
  EXPECT_FALSE(number<unsigned>("-1"));
}

TEST(Strtoul, ReadsNumbersAsCDoes) {
  struct {
    std::string_view text;
    uint64_t value;
    std::string_view rest;
    bool ok = true;
    int base = 0;
  } cases[] = {
      {" \t12 34", 12, " 34"},
      {"0x1Fg", 31, "g"},
      {"0x", 0, "x"},
      {"0189", 1, "89"},
      {"-1", UINT64_MAX, ""},
      {"-99999999999999999999x", UINT64_MAX, "x"},
      {"18446744073709551616", UINT64_MAX, ""},
      {" +x", 0, " +x", false},
      {"0x1F:", 31, ":", true, 16},
      {"089", 0x89, "", true, 16},
      {"0x1F", 0, "x1F", true, 10},
  };
  for (auto& c : cases) {
    Number n = strtoul(c.text, c.base);
    EXPECT_EQ(n.value, c.value) << c.text;
    EXPECT_EQ(n.rest, c.rest) << c.text;
    EXPECT_EQ(n.ok, c.ok) << c.text;
  }
}

}  // namespace
}  // namespace base
