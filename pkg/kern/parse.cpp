// Words, quotes and numbers in control messages.

#include "pkg/kern/parse.h"

#include <algorithm>

#include "base/text.h"
#include "pkg/kern/error.h"

namespace kern {

static constexpr std::string_view kBlanks = " \t\r\n";

// Takes one word off the front of text, which begins with it. The word may be a secret:
// so it lies in one piece of memory that its owner can wipe, and is never copied to grow
// or to move.
static std::string qtoken(std::string_view& text) {
  bool quoted = false;
  size_t end = 0;
  for (; end < text.size() && (quoted || kBlanks.find(text[end]) == kBlanks.npos); end++)
    if (text[end] == '\'') quoted = !quoted;

  std::string word;
  word.reserve(std::max(end, sizeof word));
  quoted = false;
  for (size_t at = 0; at < end; at++) {
    if (text[at] != '\'') {
      word += text[at];
    } else if (quoted && at + 1 < end && text[at + 1] == '\'') {
      word += text[at++];
    } else {
      quoted = !quoted;
    }
  }
  text.remove_prefix(end);
  return word;
}

std::vector<std::string> Tokenize(std::string_view text, size_t max) {
  std::vector<std::string> words;
  text = cstr(text);
  while (words.size() < max) {
    size_t start = text.find_first_not_of(kBlanks);
    if (start == text.npos) break;
    text.remove_prefix(start);
    words.push_back(qtoken(text));
  }
  return words;
}

Cmdbuf Parsecmd(Bytes message) {
  std::string text(message.begin(), message.end());
  if (text.ends_with('\n')) text.pop_back();
  auto words = Tokenize(text, SIZE_MAX);
  return {std::move(text), std::move(words)};
}

const Cmdtab& Lookupcmd(const Cmdbuf& cb, std::span<const Cmdtab> table) {
  if (cb.F.empty()) Error("empty control message");
  for (const Cmdtab& row : table) {
    if (row.Cmd != "*" && row.Cmd != cb.F[0]) continue;
    if (row.Narg && row.Narg != cb.F.size()) Cmderror(cb, "wrong #args in control message");
    return row;
  }
  Cmderror(cb, "unknown control message");
}

void Cmderror(const Cmdbuf& cb, std::string_view what) {
  constexpr size_t room = 117;
  std::string text = fmt::format("{} \"", what);
  for (const std::string& word : cb.F) {
    if (&word != &cb.F[0] && text.size() < room) text += ' ';
    text += quote(word, false, room - text.size());
  }
  Error(text + '"');
}

static bool needsquotes(base::Rune c) {
  return c <= ' ' || (c < 0x80 && std::string_view("`^#*[]=|\\?${}()'<>&;").find(char(c)) !=
                                      std::string_view::npos);
}

std::string quote(std::string_view text, bool always, size_t room) {
  text = cstr(text);
  bool quoted = always || text.empty();
  size_t quotes = quoted ? 2 : 0;  // the outer ones
  if (quotes > room) return {};
  std::string out;
  while (!text.empty()) {
    auto [rune, length, valid] = base::decoderune(text);
    text.remove_prefix(length);
    std::string next;
    base::appendrune(next, rune);
    if (rune == '\'') next += '\'';
    if (needsquotes(rune)) quotes = 2;
    if (out.size() + next.size() + quotes > room) break;
    quoted = quotes > 0;
    out += next;
  }
  return quoted ? "'" + out + "'" : out;
}

}  // namespace kern
