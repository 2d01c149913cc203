// head [-n lines] [file...]: the first lines, ten if not said otherwise.

#include "guest/lib/io.h"

static int wanted = 10;

int main(int argc, char** argv) {
  Args args(argc, argv, "n:", "[-n lines] [file...]");
  wanted = args.number('n', wanted);
  return eachfile(args, [](int fd, const std::string&) {
    Lines in(fd);
    std::string line;
    for (int i = 0; i < wanted && in.next(line); i++) print(line, '\n');
  });
}
