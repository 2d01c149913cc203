// sort [-n] [-r] [file...]: sorts lines by their bytes, -n by the numbers they begin
// with, -r the other way round.

#include <algorithm>

#include "guest/lib/io.h"

// The number a line begins with: how many whole ones, and how many billionths.
static std::pair<int64_t, int64_t> value(std::string_view line) {
  const int64_t whole = number(line);
  line.remove_prefix(std::min(line.find_first_not_of(" \t"), line.size()));
  const bool minus = line.starts_with('-');
  line.remove_prefix(std::min(line.find_first_not_of("0123456789", minus), line.size()));
  int64_t part = 0, unit = minus ? -1000000000 : 1000000000;
  if (line.starts_with('.'))
    for (char c : line.substr(1, line.find_first_not_of("0123456789", 1) - 1))
      part += (unit /= 10) * (c - '0');
  return {whole, part};
}

int main(int argc, char** argv) {
  Args args(argc, argv, "nr", "[-n] [-r] [file...]");
  std::vector<std::string> lines;
  int failed = eachfile(args, [&](int fd, const std::string&) {
    Lines in(fd);
    for (std::string line; in.next(line);) lines.push_back(line);
  });
  if (args['n']) std::ranges::stable_sort(lines, {}, value);
  else std::ranges::sort(lines);
  if (args['r']) std::ranges::reverse(lines);
  std::string all;
  for (const std::string& line : lines) all += line + '\n';
  write(1, all);
  return failed;
}
