#include "pkg/kern/files_test.h"
#include "pkg/kern/hooks.h"
#include "pkg/kern/keys.h"

namespace kern {
namespace {

class Keyboard : public KernTest {
 protected:
  Keyboard() {
    Screenputs = [](std::string_view) {};
  }
  ~Keyboard() override { Screenputs = nullptr; }
};

TEST_F(Keyboard, ComposesCharacters) {
  struct {
    std::string_view keys;  // | is Alt
    std::string_view text;
  } cases[] = {
      {"|\"a", "ä"},       {"|oa", "å"},    {"|ss", "ß"},    {"|*l", "λ"},   {"|X00e9", "é"},
      {"|X00g1", "X00g1"}, {"|@eh", "э"},   {"|@ez", "@ez"}, {"|@a", "а"},   {"|#x", "#x"},
      {"|az", "az"},       {"|X0|'e", "é"}, {"|v\"u", "ǚ"},  {"|vu", "ǔ"},   {"|--", "\u00AD"},
      {"|  ", "␣"},        {"a|,", "a"},    {"c", "ç"},      {"||oe", "oe"}, {"|o||oe", "oe"},
  };
  const File ctl("#c/consctl", OWRITE), cons("#c/cons", OREAD);
  ok(Syswrite(ctl, bytes("rawon")));
  for (const auto& c : cases) {
    for (char key : c.keys) {
      Kbdkey(key == '|' ? int32_t(Kalt) : key, true);
      Kbdkey(Kshift, true);
      Kbdkey(key, false);
    }
    EXPECT_EQ(readsome(cons), c.text) << c.keys;
  }
}

TEST_F(Keyboard, AProgramCanHaveTheKeysThemselves) {
  File fd("#b/kbd", OREAD);
  EXPECT_EQ(refused("#b/kbd", OREAD), Einuse);
  EXPECT_EQ(refused("#b/kbd", OWRITE), Eperm);
  Kbdkey('a', true);
  Kbdkey('a', false);
  Kbdkey(Kup, true);
  Kbdkey(0, true);
  Kbdkey(-5, true);
  EXPECT_EQ(readsome(fd), std::string_view("ra\0Ra\0r\uF00E\0r\uFFFD\0", 6 + 5 + 5));
  for (int i = 0; i < 1000; i++) Kbdkey('x', true);  // a text from an input method
  EXPECT_EQ(readsome(fd).size(), 3000u);
  for (int i = 0; i < 5000; i++) Kbdkey('x', true);  // more than the queue takes
  EXPECT_LT(readsome(fd).size(), 15000u);
  fd = File();

  Kbdkey('b', true);
  Kbdkey('\n', true);
  EXPECT_EQ(get("#c/cons"), "b\n");
}

}  // namespace
}  // namespace kern
