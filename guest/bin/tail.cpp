// tail [-n lines] [file...]: the last lines, ten if not said otherwise.

#include <algorithm>

#include "guest/lib/io.h"

static size_t wanted;

int main(int argc, char** argv) {
  Args args(argc, argv, "n:", "[-n lines] [file...]");
  wanted = size_t(args.number('n', 10));
  return eachfile(args, [](int fd, const std::string&) {
    std::vector<std::string> last(wanted);  // a ring
    size_t n = 0;
    Lines in(fd);
    for (std::string line; wanted && in.next(line);) last[n++ % wanted] = line;
    for (size_t i = n - std::min(n, wanted); i < n; i++) print(last[i % wanted], '\n');
  });
}
