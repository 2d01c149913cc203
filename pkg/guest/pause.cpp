// The application goes to the background: its processes stop, and memory that can
// be had again is given back.
//
// A process looks at the gate between instructions, never inside a system call. It
// waits there without its token, so those that share its memory reach the gate too.

#include <malloc.h>

#include "pkg/fs9p/server.h"
#include "pkg/guest/guest.h"

namespace guest {

static constinit std::atomic<int> closed = 0;  // the gate

static std::mutex rootfsmu;
static std::shared_ptr<fs9p::Server>& rootfs() {  // under rootfsmu
  static auto* server = new std::shared_ptr<fs9p::Server>;
  return *server;
}

void Pause() {
  closed = 1;
  for (int64_t pid : pids())
    if (ProcRef p = lookproc(pid)) p->CPU.Pending = true;
}

void Proc::waitpaused() {
  if (!closed) return;
  bool had = held;
  release();
  while (closed) closed.wait(1);
  if (had) acquire();
}

void Resume() {
  // Calls that a quiesced process repeats may wait again.
  for (int64_t pid : pids())
    if (ProcRef p = lookproc(pid)) p->Kp->Quiesce = false;
  closed = 0;
  closed.notify_all();
}

void setrootfs(std::shared_ptr<fs9p::Server> server) {
  std::lock_guard lock(rootfsmu);
  rootfs() = std::move(server);
}

void Trim() {
  std::shared_ptr<fs9p::Server> server;
  {
    std::lock_guard lock(rootfsmu);
    server = rootfs();
  }
  if (server) server->Trim();
  malloc_trim(0);
}

}  // namespace guest
