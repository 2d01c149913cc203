// cat [file...]: copies files to the standard output.

#include "guest/lib/io.h"

int main(int argc, char** argv) {
  Args args(argc, argv, "", "[file...]");
  return eachstream(args, [](int fd, const std::string&) {
    char buf[32768];
    for (std::string_view next; !(next = read(fd, buf)).empty();) write(1, next);
  });
}
