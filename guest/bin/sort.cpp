// sort [-n] [-r] [file...]: sorts lines by their bytes, -n by the numbers they begin
// with, -r the other way round.

#include <algorithm>

#include "guest/lib/io.h"

int main(int argc, char** argv) {
  Args args(argc, argv, "nr", "[-n] [-r] [file...]");
  std::vector<std::string> lines;
  int failed = eachfile(args, [&](int fd, const std::string&) {
    Lines in(fd);
    for (std::string line; in.next(line);) lines.push_back(line);
  });
  if (args['n']) std::ranges::stable_sort(lines, {}, [](const std::string& line) { return number(line); });
  else std::ranges::sort(lines);
  if (args['r']) std::ranges::reverse(lines);
  std::string all;
  for (const std::string& line : lines) all += line + '\n';
  write(1, all);
  return failed;
}
