// Morvane without its window: the console is this program's standard input and
// output. The command line is Morvane's own, and so is the exit status.

#include <unistd.h>

#include <cstdio>

#include "cmd/morvane/session.h"

static int start(std::span<const std::string> args) {
  auto session = parseargs(args);
  if (!session) {
    fputs(session.err().text().c_str(), stderr);
    return 1;
  }
  session->terminal = true;
  auto status = run(*session);
  if (!status)
    fprintf(stderr, "Morvane: %s\n", status.err().text().c_str());
  else if (!status->empty())
    fprintf(stderr, "Morvane: exit status %s\n", status->c_str());
  return status && status->empty() ? 0 : 1;
}

int main(int argc, char** argv) {
  int status = start(std::vector<std::string>(argv + 1, argv + argc));
  fflush(nullptr);
  _exit(status);  // other guest processes may still run
}
