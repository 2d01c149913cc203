#include "pkg/kern/parse.h"

#include <random>

#include "base/bytes.h"
#include "pkg/kern/kern_test.h"

namespace kern {
namespace {

using Words = std::vector<std::string>;

Cmdbuf command(std::string_view text) { return Parsecmd(base::bytesof(text)); }

TEST(Tokenize, SplitsAtBlanksAndObeysQuotes) {
  struct {
    std::string_view text;
    Words words;
  } cases[] = {
      {"one  two\t three\n", {"one", "two", "three"}},
      {"x 'it''s here' y", {"x", "it's here", "y"}},
      {"a'b c'd", {"ab cd"}},
      {"say 'no end ", {"say", "no end "}},
      {"'' ''''", {"", "'"}},
      {" \r\n", {}},
      {std::string_view("a b\0c", 5), {"a", "b"}},
  };
  for (auto& c : cases) EXPECT_EQ(Tokenize(c.text, 10), c.words) << c.text;
  EXPECT_EQ(Tokenize("one two three", 2), (Words{"one", "two"}));
}

TEST(Quote, QuotesOnlyWhatNeedsItAndFitsItsRoom) {
  struct {
    std::string_view text;
    bool always;
    size_t room;
    std::string_view quoted;
  } cases[] = {
      {"plain/ünï", false, 99, "plain/ünï"},
      {"plain", true, 99, "'plain'"},
      {"it's", false, 99, "'it''s'"},
      {"", false, 99, "''"},
      {"", false, 1, ""},
      {"plain", false, 3, "pla"},
      {"two words", false, 8, "'two wo'"},
      {"x''", false, 5, "'x'''"},
      {"aü", false, 2, "a"},
  };
  for (auto& c : cases) EXPECT_EQ(quote(c.text, c.always, c.room), c.quoted) << c.text;
}

// Whatever the words are, quoting and splitting give them back.
TEST(Quote, IsUndoneByTokenize) {
  std::mt19937 random(1);
  for (int round = 0; round < 2000; round++) {
    Words words(random() % 5);
    std::string line;
    for (std::string& word : words) {
      for (int n = random() % 6; n > 0; n--) word += " '\t\naZ$ü"[random() % 8];
      word = quote(word, true);  // also makes its characters valid
      word = Tokenize(word, 1)[0];
      line += quote(word) + ' ';
    }
    EXPECT_EQ(Tokenize(line, 10), words) << line;
  }
}

TEST(Lookupcmd, FindsTheRowOrShowsTheMessage) {
  const Cmdtab table[] = {{1, "size", 2}, {2, "stop", 1}, {3, "say", 0}};
  EXPECT_EQ(Lookupcmd(command("size 10\n"), table).Index, 1);
  EXPECT_EQ(Lookupcmd(command("say a b c"), table).Index, 3);
  struct {
    std::string text, error;
  } cases[] = {
      {"\n", "empty control message"},
      {"frob 'two words'", "unknown control message \"frob 'two words'\""},
      {"stop it", "wrong #args in control message \"stop it\""},
      {"frob " + std::string(200, 'x'),
       "unknown control message \"frob " + std::string(117 - 30, 'x') + "\""},
  };
  for (auto& c : cases) EXPECT_EQ(errorof([&] { Lookupcmd(command(c.text), table); }), c.error);

  const Cmdtab any[] = {{1, "size", 2}, {9, "*", 0}};
  EXPECT_EQ(Lookupcmd(command("frob"), any).Index, 9);
}

}  // namespace
}  // namespace kern
