#include "base/timer.h"

#include <gtest/gtest.h>

#include "base/sync.h"

namespace base {
namespace {

using namespace std::literals;

TEST(Timer, CallsInTheOrderOfTimes) {
  static std::vector<int> order;
  static Event done;
  after(60ms, [] {
    order.push_back(3);
    done.set();
  });
  after(20ms, [] { order.push_back(1); });
  TimerId never = after(30ms, [] { order.push_back(0); });
  after(40ms, [] { order.push_back(2); });
  cancel(never);
  cancel(never);
  ASSERT_TRUE(done.waitfor(10s));
  EXPECT_EQ(order, (std::vector{1, 2, 3}));
}

TEST(Timer, TakesTimesOfAnyLength) {
  static Event now;
  TimerId far = after(std::chrono::nanoseconds::max(), [] {});
  after(-1s, [] { now.set(); });
  EXPECT_TRUE(now.waitfor(10s));
  cancel(far);
}

}  // namespace
}  // namespace base
