// lines: gives the shell's parser many lines of random pieces. Whatever they are, it must
// come to their end.

#include "guest/lib/io.h"
#include "guest/rc/input.cpp"
#include "guest/rc/parse.cpp"

extern "C" {
volatile bool stopped;
}
void complain(std::string_view) { stopped = true; }
Words get(const std::string&) { return {}; }

static constexpr std::string_view pieces[] = {
    "echo", "x",  "if",   "not", "while", "for", "in", "switch", "case", "fn", " ",    " ",
    " ",    "\n", "\\\n", "\\",  "$",     "$#",  "\"", "'",      "`",    "(",  ")",    "{",
    "}",    "[",  "]",    "|",   "&",     ";",   "<",  ">",      "=",    "^",  "#",    "!",
    "~",    "*",  "?",    "@",   "-",     "1",   "é",  "||",     "&&",   "`{", "\x80",
};

int main() {
  uint32_t random = 1;
  auto next = [&](size_t below) {
    return (random = random * 1664525 + 1013904223) / 65536 % below;
  };
  for (int i = 0; i < 20000; i++) {
    std::string line;
    for (size_t n = next(20); n > 0; n--) line += pieces[next(std::size(pieces))];
    Input in(line);
    Node command{Node::Sequence};
    for (size_t parsed = 0; in.peek() >= 0; parsed++) {
      if (parsed > line.size()) fail("no end: ", line);
      stopped = false;
      parse(in, command);
    }
  }
  for (char c : std::string_view("({!`|$")) {
    Input in(std::string(100000, c));
    Node command{Node::Sequence};
    parse(in, command);
  }
}
