// Timers: functions called later, by one task for all of them.
//
// A call must be short and must not wait. cancel() does not wait for a call that
// has begun, so an owner counts its timers up by one at every change, hands the
// number to the call, and the call compares it under the owner's lock.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>

namespace base {

using TimerId = uint64_t;  // never 0

TimerId after(std::chrono::nanoseconds time, std::function<void()> call);
void cancel(TimerId id);  // nothing happens when it is unknown or over

}  // namespace base
