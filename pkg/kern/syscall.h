// The edge of the kernel: what every system call does before and after its work.
#pragma once

#include <concepts>
#include <utility>

#include "pkg/kern/proc.h"
#include "pkg/kern/sys.h"

namespace kern {

// Runs the hook of the calling process, which there must be.
void entercall();

// Runs the body of a system call, whose kernel error becomes its result. The text
// is the one raised, whatever clean-ups have left in up->Errstr since.
template <class F>
auto syscall(F&& body) -> Sysresult<decltype(body())> {
  using T = decltype(body());
  entercall();
  try {
    T value = body();
    takenote(*up);  // one that came meanwhile interrupts no later call
    return {std::move(value), {}};
  } catch (const Kerror& e) {
    up->Errstr = std::exchange(up->Syserrstr, e.Text);
    if constexpr (std::integral<T>) {
      return {T(-1), base::Err(e.Text)};
    } else {
      return {T(), base::Err(e.Text)};
    }
  }
}

}  // namespace kern
