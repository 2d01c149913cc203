// tail [-n lines] [file...]: the last lines, ten if not said otherwise.

#include "guest/lib/io.h"

int main(int argc, char** argv) {
  Args args(argc, argv, "n:", "[-n lines] [file...]");
  const size_t wanted = size_t(args.number('n', 10));
  return eachfile(args, [&](int fd, const std::string&) {
    std::vector<std::string> last;  // becomes a ring when it has all that is wanted
    size_t n = 0;
    Lines in(fd);
    for (std::string line; wanted && in.next(line); n++) {
      if (n < wanted)
        last.push_back(line);
      else
        last[n % wanted] = line;
    }
    for (size_t i = 0; i < last.size(); i++) print(last[(n + i) % last.size()], '\n');
  });
}
