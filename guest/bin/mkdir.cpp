// mkdir folder...

#include "guest/lib/io.h"

int main(int argc, char** argv) {
  Args args(argc, argv, "", "folder...");
  int failed = 0;
  for (const std::string& name : args.names) {
    int fd = stat(name) ? -1 : create(name.c_str(), OREAD, DMDIR | 0777);
    if (fd < 0) {
      warn(stat(name) ? name + " exists" : errstr());
      failed = 1;
    } else {
      close(fd);
    }
  }
  return failed;
}
