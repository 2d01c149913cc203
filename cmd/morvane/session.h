// The boot sequence: from the command line to the end of the first program.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "base/error.h"

struct Session {
  std::string root;  // "-" for the built-in one, a zip archive, or a host folder
  std::string tmp;   // host folders for /tmp and for the homes; may be empty
  std::string usr;
  std::string user;
  std::vector<std::string> argv;  // the program and its arguments; empty: the shell

  // Without the window: the console is the host's standard input and output.
  bool terminal = false;
};

// Reads the command line, without the program's own name. The error is all that
// there is to print, usage included.
base::Result<Session> parseargs(std::span<const std::string> args);

// Boots on the calling task and runs the first program to its end. Its exit text is
// empty when all went well. Other guest processes may still run. Once in a process.
base::Result<std::string> run(const Session& session);
