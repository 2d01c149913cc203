// Waiting for the host's descriptors in a way that a note can end.
//
// A process that waits here has an eventfd, which it polls beside the
// descriptor. An interrupt sets the note first and then writes the eventfd; the
// process has its eventfd first and then looks for a note. So one of them sees
// the other, and a write that nobody waited for costs one more turn of the loop.
// Where the host has no more descriptors, a process looks for notes now and then.

#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <cerrno>

#include "pkg/kern/error.h"
#include "pkg/kern/lock.h"
#include "pkg/kern/proc.h"

namespace kern {

using std::chrono::ceil;
using std::chrono::milliseconds;
using std::chrono::steady_clock;

static constexpr milliseconds kLook(10);

static int eventof(Proc& p) {
  if (p.wakefd < 0) p.wakefd = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
  return p.wakefd;
}

short Hostwait(int fd, short events, milliseconds limit) {
  pollfd fds[2] = {{fd, events, 0}, {up ? eventof(*up) : -1, POLLIN, 0}};
  auto end = steady_clock::now() + limit;
  for (;;) {
    if (up && takenote(*up)) Error(Eintr);
    bool quiesce = up && up->Quiesce;
    milliseconds left = limit;
    if (limit.count() > 0)
      left = std::max(milliseconds(0), ceil<milliseconds>(end - steady_clock::now()));
    if (quiesce) left = milliseconds(0);
    const bool looks = up && fds[1].fd < 0 && left.count() != 0;
    if (looks && (left < milliseconds(0) || left > kLook)) left = kLook;

    // What comes in some microseconds comes sooner to who is still awake.
    constexpr int kLooks = 20;
    int n = 0;
    for (int i = 0; i < kLooks && n == 0; i++) n = poll(fds, 2, 0);
    if (n == 0) n = poll(fds, 2, int(std::min<int64_t>(left.count(), INT32_MAX)));
    if (n < 0 && errno != EINTR) Oserror(errno);
    if (n < 0) continue;
    if (fds[0].revents) return fds[0].revents;
    if (quiesce) Error(Eintr);
    if (n == 0 && looks) continue;
    if (n == 0) return 0;
    eventfd_t count;
    eventfd_read(fds[1].fd, &count);
  }
}

void Hostwake(Proc& p) {
  if (p.wakefd >= 0) eventfd_write(p.wakefd, 1);
}

}  // namespace kern
