// mkdir folder...

#include "guest/lib/io.h"

int main(int argc, char** argv) {
  Args args(argc, argv, "", "folder...");
  int failed = 0;
  for (const std::string& name : args.names) {
    int fd = -1;
    if (stat(name))
      warn(name + " exists");
    else if ((fd = create(name.c_str(), OREAD, DMDIR | 0777)) < 0)
      warn(errstr(name));
    if (fd < 0)
      failed = 1;
    else
      close(fd);
  }
  return failed;
}
