// pwd: the name of the current folder.

#include "guest/lib/io.h"

int main() {
  int here = open(".", OREAD);
  std::string name = here < 0 ? "" : pathof(here);
  if (name.empty()) fail(errstr());
  print(name, '\n');
}
