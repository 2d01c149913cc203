// head [-n lines] [file...]: the first lines, ten if not said otherwise.

#include "guest/lib/io.h"

int main(int argc, char** argv) {
  Args args(argc, argv, "n:", "[-n lines] [file...]");
  const int wanted = args.number('n', 10);
  return eachfile(args, [&](int fd, const std::string&) {
    Lines in(fd);
    std::string line;
    for (int i = 0; i < wanted && in.next(line); i++) print(line, '\n');
  });
}
