// Semaphores: counters in guest memory for processes that share it.
//
// The token guards the counters and the list of who waits for a release, so a
// release between the look at a counter and the wait cannot be missed. Every
// release wakes all who wait in this memory; they look at their counters again.

#include "base/numbers.h"
#include "pkg/guest/guest.h"

namespace guest {

// The counter at addr, with the token held; null when there can be none.
int32_t* Proc::semword(uint32_t addr) {
  acquire();
  auto bytes = CPU.Mem->Bytes(addr, 4, true);
  return bytes && addr % 4 == 0 ? reinterpret_cast<int32_t*>(bytes->data()) : nullptr;
}

// 1 when it has been acquired, 0 when not; ms below 0: no limit.
Sysint Proc::semacquire(uint32_t addr, bool block, int64_t ms) {
  auto until = ms < 0 ? Clock::time_point::max() : Clock::now() + std::chrono::milliseconds(ms);
  for (;;) {
    int32_t* count = semword(addr);
    std::erase(sp->waiting, &waits->kick);
    if (!count) return fail(Ebadaddr);
    if (*count > 0) {
      --*count;
      return done(1);
    }
    if (!block) return done();
    if (interrupted()) return fail(kern::Eintr);
    if (Clock::now() >= until) return done();
    sp->waiting.push_back(&waits->kick);
    release();
    waits->kick.wait(until);
  }
}

// The new value.
Sysint Proc::semrelease(uint32_t addr, int32_t by) {
  if (by < 0) return fail(kern::Ebadarg);
  int32_t* count = semword(addr);
  if (!count) return fail(Ebadaddr);
  if (*count < 0) return fail(kern::Ebadarg);
  *count = base::wrapadd(*count, by);
  for (Kick* kick : sp->waiting) kick->post();
  sp->waiting.clear();
  return done(*count);
}

}  // namespace guest
