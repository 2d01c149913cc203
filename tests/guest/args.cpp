// args: prints its arguments, one a line, and how many descriptors are open.

#include "tests/guest/check.h"

int main(int argc, char** argv) {
  for (int i = 0; i < argc; i++) {
    print(argv[i]);
    print("\n");
  }
  int open = 0;
  char path[64];
  for (int fd = 0; fd < 20; fd++) open += fd2path(fd, path, sizeof path) == 0;
  print(open == 1 ? "1 open\n" : "more open\n");
}
