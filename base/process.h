// Programs of the host, run with pipes for their standard streams.
//
//   auto program = Process::start({"sox", "-", "-t", "wav", "-"});
//   if (!program) return program.err();
//   send((*program)->in, bytes);   // by a task of its own: the program may
//   (*program)->in = {};           // write before it has read everything
//   read((*program)->out, ...);
//
// A program that fills its err pipe waits until somebody reads it; `start` can
// give the program another descriptor for its messages instead.
#pragma once

#include <sys/types.h>

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "base/error.h"
#include "base/fd.h"

namespace base {

class Process {
 public:
  // Starts args[0], which is looked for on the search path, in a directory. The
  // error is the host's text. With `messages`, the program writes its standard
  // error there, and `err` stays closed.
  static Result<std::unique_ptr<Process>> start(const std::vector<std::string>& args,
                                                const std::string& dir = ".", int messages = -1);
  ~Process();  // kills the program if nobody has waited for it

  Fd in, out, err;  // our ends of the pipes

  // Any task may call these at any time.
  bool kill();                       // false, with errno, when it could not be
  int ended() const { return fd_; }  // a descriptor to poll: readable once it has ended

  // Waits for the end: the exit status, or 128 and the signal. Once, by one task.
  Result<int> wait();
  pid_t pid() const { return pid_; }

 private:
  Process(pid_t pid, Fd fd) : pid_(pid), fd_(std::move(fd)) {}
  const pid_t pid_;
  const Fd fd_;  // stands for the program, whose pid may be another's once it is gone
  bool gone_ = false;
};

// Writes all to a pipe. An error, never a signal, when nobody reads it any more.
Err send(int pipe, std::span<const uint8_t> bytes);

// Where the search path has a program of that name; empty without one.
std::string findprogram(const std::string& name);

}  // namespace base
