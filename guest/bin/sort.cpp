// sort [-n] [-r] [file...]: sorts lines by their bytes, -n by the numbers they begin
// with, -r the other way round.

#include <algorithm>
#include <tuple>

#include "guest/lib/io.h"

// The number a line begins with, as its digits: they may be many.
struct Number {
  explicit Number(std::string_view line) {
    line.remove_prefix(std::min(line.find_first_not_of(" \t"), line.size()));
    minus = line.starts_with('-');
    line.remove_prefix(minus);
    auto digits = [&] {
      std::string_view all = line.substr(0, line.find_first_not_of("0123456789"));
      line.remove_prefix(all.size());
      return all;
    };
    whole = digits();
    whole.remove_prefix(std::min(whole.find_first_not_of('0'), whole.size()));
    if (line.starts_with('.')) {
      line.remove_prefix(1);
      part = digits();
    }
    part = part.substr(0, part.find_last_not_of('0') + 1);
    minus &= !whole.empty() || !part.empty();
  }
  bool operator<(const Number& other) const {
    if (minus != other.minus) return minus;
    const Number &low = minus ? other : *this, &high = minus ? *this : other;
    return std::tuple(low.whole.size(), low.whole, low.part) <
           std::tuple(high.whole.size(), high.whole, high.part);
  }

  bool minus;
  std::string_view whole, part;
};

int main(int argc, char** argv) {
  Args args(argc, argv, "nr", "[-n] [-r] [file...]");
  std::vector<std::string> lines;
  int failed = eachfile(args, [&](int fd, const std::string&) {
    Lines in(fd);
    for (std::string line; in.next(line);) lines.push_back(line);
  });
  auto less = [](std::string_view a, std::string_view b) { return Number(a) < Number(b); };
  if (args['n'])
    std::ranges::stable_sort(lines, less);
  else
    std::ranges::sort(lines);
  if (args['r']) std::ranges::reverse(lines);
  std::string all;
  for (const std::string& line : lines) all += line + '\n';
  write(1, all);
  return failed;
}
