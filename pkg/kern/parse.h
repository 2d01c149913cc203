// Words and quotes: the text that drives devices through their ctl files.
#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/words.h"
#include "pkg/kern/qio.h"

namespace kern {

// At most max words, split at blanks; single quotes group, a doubled one inside
// quotes is one quote. A NUL ends the text.
std::vector<std::string> Tokenize(std::string_view text, size_t max);

// A control message without its final newline, and its words.
struct Cmdbuf {
  std::string Buf;
  std::vector<std::string> F;
};
Cmdbuf Parsecmd(Bytes message);

struct Cmdtab {
  int Index;             // the device's own code
  std::string_view Cmd;  // the first word; "*" is any
  size_t Narg;           // words wanted, the first included; 0: any number
};
// The row that the message asks for; raises an error that shows the message.
const Cmdtab& Lookupcmd(const Cmdbuf& cb, std::span<const Cmdtab> table);
[[noreturn]] void Cmderror(const Cmdbuf& cb, std::string_view what);

// Quotes for the shell: unchanged unless it needs quotes, or always. The result
// has at most `room` bytes; what is cut off is cut inside the quotes.
std::string quote(std::string_view text, bool always = false, size_t room = SIZE_MAX);

using base::Number, base::strtoul;

}  // namespace kern
