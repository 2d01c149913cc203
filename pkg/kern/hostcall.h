// Calls of the host that take long and that no descriptor tells the end of: names
// to be resolved, photos to be taken.
//
// Such a call runs on a task of its own, and the caller sleeps. So a note ends the
// wait, though not the call, whose result is then dropped. The call owns all that it
// uses, since the caller may be gone. A program that keeps giving up does not fill the host
// with tasks: beyond kMosthostcalls a further call fails. Calls for which a user may have to
// be asked first take minutes, so they are counted apart, and keep nobody from the others.
#pragma once

#include <atomic>
#include <cerrno>
#include <exception>
#include <memory>
#include <optional>
#include <system_error>

#include "base/task.h"
#include "pkg/kern/error.h"
#include "pkg/kern/lock.h"

namespace kern {

inline constexpr int kMosthostcalls = 100;             // of each kind
inline std::atomic<int> hostcalls = 0, usercalls = 0;  // under way

// The call may throw a std::exception, but no Kerror: it runs without a process.
template <class F>
auto Hostcall(F call, std::atomic<int>& underway = hostcalls) {
  struct State {
    Rendez sleep;
    std::atomic<bool> done = false;
    std::optional<std::invoke_result_t<F>> result;
    std::exception_ptr failure;
  };
  auto state = std::make_shared<State>();
  if (++underway > kMosthostcalls) {
    underway--;
    Oserror(EAGAIN);
  }
  try {
    base::spawn("hostcall", [state, &underway, call = std::optional<F>(std::move(call))]() mutable {
      try {
        state->result = (*call)();
      } catch (const std::exception&) {
        state->failure = std::current_exception();
      }
      call.reset();  // the caller may rely on what it held being free again
      underway--;
      state->done = true;
      Wakeup(state->sleep);
    }).detach();
  } catch (const std::system_error& e) {
    underway--;
    Oserror(e.code().value());
  }
  Sleep(state->sleep, [&] { return state->done.load(); });
  if (state->failure) std::rethrow_exception(state->failure);
  return std::move(*state->result);
}

}  // namespace kern
