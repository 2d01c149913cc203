// pwd: the name of the current folder.

#include "guest/lib/io.h"

int main() {
  char name[4096];
  int here = open(".", OREAD);
  if (here < 0 || fd2path(here, name, sizeof name) < 0) fail(errstr());
  print(name, '\n');
}
