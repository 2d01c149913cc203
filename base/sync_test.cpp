#include "base/sync.h"

#include <gtest/gtest.h>

#include <thread>
#include <vector>

#include "base/enough_test.h"

namespace base {
namespace {

using namespace std::literals;

// None is lost and none comes of itself, whether the task sleeps, looks out or is late.
TEST(Wakeups, ComeAsOftenAsTheyAreGiven) {
  Wakeups wakeups;
  constexpr int each = 5000;
  std::atomic<int> given = 0;
  auto give = [&] {
    for (int i = 0; i < each; i++) {
      if (i % 50 == 0) std::this_thread::sleep_for(100us);
      given++;
      wakeups.give();
    }
  };
  std::jthread one(give), two(give);
  for (int taken = 1; taken <= 2 * each; taken++) {
    wakeups.take();
    ASSERT_GE(given, taken);
  }
}

TEST(Token, HasOneOwnerAtATime) {
  Token token;
  int count = 0;  // under token
  std::atomic<int> taken = 0;
  const Enough enough;
  std::vector<std::thread> tasks;
  for (int i = 0; i < 8; i++)
    tasks.emplace_back([&] {
      for (int n = 0; n < 20000 && !enough; n++) {
        token.take();
        count++;
        token.give();
        taken++;
      }
    });
  for (auto& t : tasks) t.join();
  EXPECT_EQ(count, taken);
  EXPECT_TRUE(token.trytake());
}

TEST(Token, GoesRoundInTheOrderOfAsking) {
  Token token;
  token.take();
  std::vector<int> order;
  std::vector<std::thread> tasks;
  for (int i = 0; i < 5; i++) {
    std::atomic<bool> asking = false;
    tasks.emplace_back([&, i] {
      asking = true;
      token.take();
      order.push_back(i);
      token.give();
    });
    while (!asking) std::this_thread::yield();
    std::this_thread::sleep_for(20ms);
  }
  EXPECT_TRUE(token.wanted());
  token.give();
  for (auto& t : tasks) t.join();
  EXPECT_EQ(order, (std::vector{0, 1, 2, 3, 4}));
}

TEST(Token, WaitersMayLeave) {
  struct Waiter : Token::Turn {
    bool here = false;
    void come() override { here = true; }
  } first, second, third, late;
  Token token;
  EXPECT_FALSE(token.enqueue(first));  // it was free
  for (Waiter* w : {&first, &second, &third}) EXPECT_TRUE(token.enqueue(*w));
  EXPECT_TRUE(token.leave(first));
  token.give();
  EXPECT_TRUE(second.here);
  EXPECT_FALSE(token.leave(second));
  EXPECT_TRUE(token.leave(third));
  EXPECT_FALSE(token.wanted());
  EXPECT_TRUE(token.enqueue(late));
  token.give();
  EXPECT_TRUE(late.here && !third.here && !first.here);
  token.give();
  EXPECT_TRUE(token.trytake());
}

TEST(Answer, CountsOnlyTheFirstEnd) {
  Answer<int> late;
  EXPECT_EQ(late.wait(1ms).first, Answer<int>::End::timeout);
  int value = 7;
  EXPECT_FALSE(late.put(value));

  Answer<int> given;
  std::thread giver([&] { given.put(value); });
  auto [end, got] = given.wait(10s);
  giver.join();
  EXPECT_EQ(end, Answer<int>::End::answered);
  EXPECT_EQ(got, 7);

  Answer<int> closed;
  closed.close();
  EXPECT_EQ(closed.wait(10s).first, Answer<int>::End::closed);
}

}  // namespace
}  // namespace base
