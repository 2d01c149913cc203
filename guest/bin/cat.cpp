// cat [file...]: copies files to the standard output.

#include "guest/lib/io.h"

int main(int argc, char** argv) {
  Args args(argc, argv, "", "[file...]");
  return eachfile(args, [](int fd, const std::string&) {
    char buf[8192];
    for (int n; (n = read(fd, buf, sizeof buf)) > 0;) write(1, {buf, size_t(n)});
  });
}
