// The program: the host, with whatever core it is linked with.
//
// The core's tasks run on while the host ends. Leaving at once spares them from reaching for
// objects that are being destroyed under their feet.

#include <fcntl.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>

#include "native/host.h"

// Who starts the program may have closed them. Then the next files to be opened would get their
// numbers, and every message would be written into one of those.
static void OpenStandardFiles() {
  int fd;
  do fd = open("/dev/null", O_RDWR);
  while (fd >= 0 && fd <= STDERR_FILENO);
  if (fd >= 0) close(fd);
}

static void Leave(int status, void*) {
  std::fflush(nullptr);
  _exit(status);
}

int main(int argc, char** argv) {
  OpenStandardFiles();
  on_exit(Leave, nullptr);  // Xlib ends the program itself when the desktop has gone
  Leave(game_runtime::RunHost(argc, argv), nullptr);
}
