// The record of a kernel process, and what the host gives to all of them.

#include "pkg/kern/proc.h"

#include <sys/random.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>

#include "base/text.h"
#include "pkg/kern/error.h"
#include "pkg/kern/kern.h"

namespace kern {

constinit thread_local Proc* up = nullptr;
std::atomic<uint32_t> pidref = 0;

Proc::Proc() : Pid(++pidref), User(Eve), Text("pellago") {}

Proc::~Proc() {
  if (wakefd >= 0) close(wakefd);
}

std::shared_ptr<Proc> Newproc() { return std::make_shared<Proc>(); }

void Setproc(Proc* p) { up = p; }

uint32_t Seconds() {
  auto now = std::chrono::system_clock::now().time_since_epoch();
  return uint32_t(std::chrono::duration_cast<std::chrono::seconds>(now).count());
}

void Randomread(std::span<uint8_t> buf) {
  while (!buf.empty()) {
    ssize_t n = getrandom(buf.data(), buf.size(), 0);
    if (n >= 0) {
      buf = buf.subspan(n);
    } else if (errno != EINTR) {
      Panic("short read from /dev/random: {}", base::hosterror(errno));
    }
  }
}

}  // namespace kern
