// A program is known by a descriptor, not by its number alone: the number can be
// given to another program as soon as somebody has waited for the first, and a kill
// from another task would then meet a stranger.
//
// The program gets the default actions of signals: whoever writes to a pipe that
// nobody reads is meant to die of it, even when this process ignores the signal.

#include "base/process.h"

#include <fcntl.h>
#include <spawn.h>
#include <sys/wait.h>
extern "C" {  // which glibc 2.36 leaves out
#include <sys/pidfd.h>
}

#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <ctime>

#include "base/text.h"

namespace base {
namespace {

Err failure(int error) { return Err(hosterror(error)); }

// Starts a program with these as its standard streams. Gives errno.
int spawnwith(const Fd (&streams)[3], int messages, const std::vector<std::string>& args,
              const std::string& dir, pid_t& pid) {
  std::vector<char*> argv;
  for (const std::string& arg : args) argv.push_back(const_cast<char*>(arg.c_str()));
  argv.push_back(nullptr);

  posix_spawn_file_actions_t files;
  posix_spawn_file_actions_init(&files);
  posix_spawn_file_actions_addchdir_np(&files, dir.c_str());
  for (int i : {0, 1, 2})
    posix_spawn_file_actions_adddup2(&files, streams[i] < 0 ? messages : int(streams[i]), i);

  posix_spawnattr_t attr;
  posix_spawnattr_init(&attr);
  sigset_t none, defaults;
  sigemptyset(&none);
  sigemptyset(&defaults);
  sigaddset(&defaults, SIGPIPE);
  posix_spawnattr_setsigmask(&attr, &none);
  posix_spawnattr_setsigdefault(&attr, &defaults);
  posix_spawnattr_setflags(&attr, POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF);

  const int error = posix_spawnp(&pid, argv[0], &files, &attr, argv.data(), environ);
  posix_spawnattr_destroy(&attr);
  posix_spawn_file_actions_destroy(&files);
  return error;
}

}  // namespace

Result<std::unique_ptr<Process>> Process::start(const std::vector<std::string>& args,
                                                const std::string& dir, int messages) {
  Fd ours[3], theirs[3];
  for (int i = 0; i < (messages < 0 ? 3 : 2); i++) {
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) < 0) return failure(errno);
    ours[i] = Fd(ends[i == 0]);
    theirs[i] = Fd(ends[i != 0]);
  }

  pid_t pid;
  if (int error = spawnwith(theirs, messages, args, dir, pid)) return failure(error);
  Fd fd(pidfd_open(pid, 0));
  if (fd < 0) {
    const int error = errno;
    ::kill(pid, SIGKILL);
    waitpid(pid, nullptr, 0);
    return failure(error);
  }
  std::unique_ptr<Process> process(new Process(pid, std::move(fd)));
  process->in = std::move(ours[0]);
  process->out = std::move(ours[1]);
  process->err = std::move(ours[2]);
  return process;
}

Process::~Process() {
  if (gone_) return;
  kill();
  wait();
}

bool Process::kill() { return pidfd_send_signal(fd_, SIGKILL, nullptr, 0) == 0; }

Result<int> Process::wait() {
  gone_ = true;
  int status;
  while (waitpid(pid_, &status, 0) < 0)
    if (errno != EINTR) return failure(errno);
  return WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
}

// The signal of a broken pipe goes to the task that writes. So it is held back
// here, and taken away unless it was waiting before.
Err send(int pipe, std::span<const uint8_t> bytes) {
  sigset_t broken, before, waiting;
  sigemptyset(&broken);
  sigaddset(&broken, SIGPIPE);
  pthread_sigmask(SIG_BLOCK, &broken, &before);
  sigpending(&waiting);

  int error = 0;
  while (!bytes.empty() && !error) {
    const ssize_t n = write(pipe, bytes.data(), bytes.size());
    if (n >= 0)
      bytes = bytes.subspan(size_t(n));
    else if (errno != EINTR)
      error = errno;
  }

  const timespec now{};
  if (error == EPIPE && !sigismember(&waiting, SIGPIPE)) sigtimedwait(&broken, nullptr, &now);
  pthread_sigmask(SIG_SETMASK, &before, nullptr);
  return error ? failure(error) : Err();
}

std::string findprogram(const std::string& name) {
  auto runs = [](const std::string& path) { return access(path.c_str(), X_OK) == 0; };
  if (name.find('/') != name.npos) return runs(name) ? name : "";
  const char* path = std::getenv("PATH");
  std::string_view rest = path ? path : "/bin:/usr/bin";
  for (;;) {
    const std::string_view dir = rest.substr(0, rest.find(':'));
    const std::string file = fmt::format("{}/{}", dir.empty() ? "." : dir, name);
    if (!name.empty() && runs(file)) return file;
    if (dir.size() == rest.size()) return {};
    rest.remove_prefix(dir.size() + 1);
  }
}

}  // namespace base
