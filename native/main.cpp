// The program: the host, with whatever core it is linked with.
//
// The core's tasks run on while the host ends. Leaving at once spares them from reaching for
// objects that are being destroyed under their feet.

#include <unistd.h>

#include <cstdio>

#include "native/host.h"

int main(int argc, char** argv) {
  int status = game_runtime::RunHost(argc, argv);
  std::fflush(nullptr);
  _exit(status);
}
