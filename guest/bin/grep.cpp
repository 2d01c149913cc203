// grep [-v] pattern [file...]: prints the lines in which the pattern is found, -v the
// others.
//
// In a pattern . is any character, [a-z] one of these and [^a-z] none of them; * + ?
// after one mean any number, some, and perhaps; ^ and $ are the ends of the line, and
// \ makes the next character plain.

#include "base/text.h"
#include "guest/lib/io.h"

using Text = std::string_view;

// Takes the first character off.
static base::Rune next(Text& s) {
  base::Decoded d = base::decoderune(s);
  s.remove_prefix(size_t(d.length));
  return d.rune;
}

// Takes the first part of the pattern off, and tells whether it means the character.
static bool means(Text& pattern, base::Rune c) {
  base::Rune first = next(pattern);
  if (first == '.') return true;
  if (first == '\\' && !pattern.empty()) return next(pattern) == c;
  if (first != '[') return first == c;
  bool none = pattern.starts_with('^'), in = false;
  if (none) pattern.remove_prefix(1);
  while (!pattern.empty()) {
    base::Rune from = next(pattern), to = from;
    if (from == ']') break;
    if (pattern.size() > 1 && pattern[0] == '-' && pattern[1] != ']')
      next(pattern), to = next(pattern);
    in |= c >= from && c <= to;
  }
  return in != none;
}

// Whether the text begins with what the pattern means.
static bool begins(Text text, Text pattern) {
  while (!pattern.empty()) {
    if (pattern == "$") return text.empty();
    Text rest = pattern, after = text;
    bool fits = means(rest, text.empty() ? -1 : next(after)) && !text.empty();
    char count = rest.empty() ? 0 : rest[0];
    if (count == '*' || count == '+' || count == '?') {
      rest.remove_prefix(1);
      if (count != '+' && begins(text, rest)) return true;
      if (!fits) return false;
      if (count == '+' && begins(after, rest)) return true;
      if (count == '?') pattern = rest;
      text = after;
      continue;
    }
    if (!fits) return false;
    text = after;
    pattern = rest;
  }
  return true;
}

// Whether the pattern means its own bytes. Bad ones do not: they all are the same character.
static bool isplain(Text pattern) {
  if (pattern.find_first_of(".[*+?^$\\") != pattern.npos) return false;
  while (!pattern.empty())
    if (next(pattern) == base::kBadRune) return false;
  return true;
}

static bool has(Text line, Text pattern) {
  if (pattern.starts_with('^')) return begins(line, pattern.substr(1));
  for (; !begins(line, pattern); next(line))
    if (line.empty()) return false;
  return true;
}

int main(int argc, char** argv) {
  Args args(argc, argv, "v", "[-v] pattern [file...]");
  if (args.names.empty()) args.misused();
  const std::string pattern = args.names[0];
  args.names.erase(args.names.begin());
  const bool others = args['v'], named = args.names.size() > 1, plain = isplain(pattern);
  bool found = false;
  int failed = eachstream(args, [&](int fd, const std::string& name) {
    Lines in(fd);
    std::string out;
    for (std::string line; in.next(line);) {
      if ((plain ? line.find(pattern) != line.npos : has(line, pattern)) != others) {
        out += text(named ? name + ": " : "", line, '\n');
        found = true;
      }
      if (out.empty() || in.ready()) continue;
      write(1, out);
      out.clear();
    }
  });
  return failed || !found;
}
