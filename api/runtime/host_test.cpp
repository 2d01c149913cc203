/*
 * Checks the Host from both ends: the tests post and ask as the application does, then take the
 * queue and answer as the native host would. The fixture gives each test a fresh Host, and its
 * helpers empty the queue, so what one call has taken is gone for the next. Tests in which a task
 * blocks on a question run the other side on a second thread. Take(0, 0) serves as a look at the
 * queue, because it reports the totals and leaves waiting requests in place.
 */
#include "api/runtime/host.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "base/task.h"

namespace runtime {
namespace {

using namespace std::chrono_literals;

struct HostTest : testing::Test {
  // Every capability bit is set, so only tests with a Host of their own see ErrHostUnsupported.
  Host host{~0ull};

  std::vector<HostRequest> take() {
    return host.Take(MaxHostRequests, MaxHostRequestBytes).requests;
  }
  std::vector<HostRequestKind> kinds() {
    std::vector<HostRequestKind> kinds;
    for (const HostRequest& r : take()) kinds.push_back(r.Kind);
    return kinds;
  }
  // The host's side: answers the next question.
  RawInput answerto(RawInputKind kind, std::string payload = "", uint32_t flags = 0) {
    // Spins until something is queued, then uses the first request and discards the rest, so it
    // suits one open question at a time.
    std::vector<HostRequest> asked;
    while (asked.empty()) asked = take();
    return {.Kind = kind, .Flags = flags, .RequestID = asked[0].RequestID, .Payload = payload};
  }
};

TEST_F(HostTest, ALaterRequestReplacesAnEarlierOne) {
  uint8_t image[32] = {}, mask[32] = {};
  host.SetTitle("one");
  host.SetCursorMono16(image, mask, 1, 2);
  host.WarpMouse(3, 4);
  // The reset removes the cursor image although the kinds differ. The second title moves to the
  // end, which leaves warp, reset, title.
  host.ResetCursor();
  host.SetTitle("two");
  std::vector<HostRequest> queue = take();
  ASSERT_EQ(queue.size(), 3u);
  EXPECT_EQ(queue[0].Kind, HostWarpMouse);
  EXPECT_EQ(queue[1].Kind, HostResetCursor);
  EXPECT_EQ(queue[2].Payload, "two");

  host.Quit(1);
  host.Quit(2);
  EXPECT_EQ(kinds(), (std::vector{HostQuit, HostQuit}));
}

TEST_F(HostTest, TheClipboardIsReadAsItWasWhenAsked) {
  host.SetClipboard("a");
  host.SetClipboard("b");
  host.Post({.Kind = HostGetClipboard});
  // "b" has replaced "a", but "c" may not replace "b" across the read. "d" then replaces "c",
  // which stands after it.
  host.SetClipboard("c");
  host.SetClipboard("d");
  std::vector<HostRequest> queue = take();
  ASSERT_EQ(queue.size(), 3u);
  EXPECT_EQ(queue[0].Payload, "b");
  EXPECT_EQ(queue[1].Kind, HostGetClipboard);
  EXPECT_EQ(queue[2].Payload, "d");
}

TEST_F(HostTest, AFullQueueStillTakesReplacements) {
  // An Err is true when it holds an error, so the loop ends at the first refused quit, with 1024
  // queued.
  while (!host.Quit(0)) {
  }
  EXPECT_TRUE(is(host.SetTitle("no room"), ErrHostQueueFull));
  EXPECT_EQ(take().size(), MaxHostRequests);

  host.SetTitle("first");
  // The title and 1023 quits fill the queue. "second" needs no new place, since "first" leaves it.
  while (!host.Quit(0)) {
  }
  EXPECT_FALSE(host.SetTitle("second"));
  EXPECT_EQ(take().back().Payload, "second");

  // Two halves of 8 MiB reach the limit of 16 MiB exactly and are accepted; one byte more is
  // refused and the old title stays. "small" then replaces it, leaving 8 MiB and 5 bytes.
  std::string half(MaxHostRequestBytes / 2, 'x');
  EXPECT_FALSE(host.SetTitle(half));
  EXPECT_FALSE(host.SetClipboard(half));
  EXPECT_TRUE(is(host.SetTitle(half + "x"), ErrHostQueueFull));
  EXPECT_FALSE(host.SetTitle("small"));
  EXPECT_EQ(host.Take(0, 0).bytes, half.size() + 5);
}

TEST_F(HostTest, TakesAllOrNothing) {
  host.SetTitle("12345");
  host.Quit(0);
  // The first pair is one request short, the second one byte short: the title has 5 bytes and the
  // quit none.
  for (auto [count, bytes] : {std::pair(1, 100), std::pair(2, 4)}) {
    SCOPED_TRACE(fmt::format("{} requests of {} bytes", count, bytes));
    Taken none = host.Take(count, bytes);
    EXPECT_FALSE(none.ok);
    EXPECT_EQ(none.count, 2u);
    EXPECT_EQ(none.bytes, 5u);
    EXPECT_TRUE(none.requests.empty());
  }
  EXPECT_TRUE(host.Take(2, 5).ok);
  EXPECT_TRUE(host.Take(0, 0).ok);
}

TEST_F(HostTest, RefusesWhatTheHostCannotDo) {
  // Raw input is there but the soft keyboard is not, so plain text input is accepted and loses its
  // flag.
  Host poor(CapabilityWindowControl | CapabilityRawInput);
  EXPECT_TRUE(is(poor.Clipboard(0ns).err(), ErrHostUnsupported));
  EXPECT_TRUE(is(poor.WarpMouse(1, 1), ErrHostUnsupported));
  EXPECT_TRUE(is(poor.ToggleFullscreen(), ErrHostUnsupported)) << "needs two capabilities";
  EXPECT_FALSE(poor.SetTextInputPlain(true));
  EXPECT_FALSE(poor.SetFullscreen(true));
  std::vector<HostRequest> queue = poor.Take(9, 9).requests;
  ASSERT_EQ(queue.size(), 2u);
  EXPECT_EQ(queue[0].Flags, 0u) << "plain text only with a soft keyboard";
  EXPECT_EQ(queue[1].Value, 1);
}

TEST_F(HostTest, AsksAndGetsTheAnswer) {
  // The host needs its own thread, because Clipboard with no time-out blocks until the answer
  // comes.
  auto native = base::spawn("host", [&] {
    EXPECT_TRUE(host.Answer(answerto(RawClipboard, "text")));
    RawInput failed = answerto(RawPhoto, "no film", RawFlagFailed);
    // Ids count up from 1, so the photo is the second question.
    EXPECT_EQ(failed.RequestID, 2u);
    EXPECT_TRUE(host.Answer(std::move(failed)));
  });
  Result<std::string> text = host.Clipboard(0ns);
  ASSERT_TRUE(text);
  EXPECT_EQ(*text, "text");
  Answered failed = host.Ask(CapabilityCamera, {.Kind = HostTakePhoto}, 10s);
  EXPECT_TRUE(is(failed.err, ErrHostFailed));
  EXPECT_EQ(failed.record.Payload, "no film");
  native.join();
}

TEST_F(HostTest, ALateAnswerIsNobodys) {
  EXPECT_TRUE(is(host.Clipboard(1ms).err(), ErrHostTimeout));
  // The question outlives its time-out in the queue, so it can still be taken, but its slot is
  // gone. Answer then leaves the record alone in spite of the std::move.
  RawInput late = answerto(RawClipboard, "late");
  EXPECT_FALSE(host.Answer(std::move(late)));
  EXPECT_EQ(late.Payload, "late") << "still the caller's";
}

TEST_F(HostTest, ClosingWakesEveryone) {
  std::atomic<int> woken = 0;
  std::vector<std::thread> tasks;
  for (int i = 0; i < 2; ++i)
    tasks.push_back(
        base::spawn("ask", [&] { woken += is(host.Clipboard(0ns).err(), ErrHostClosed); }));
  while (host.Take(0, 0).count < 2) std::this_thread::yield();
  host.Close();
  for (std::thread& task : tasks) task.join();
  EXPECT_EQ(woken, 2);
  EXPECT_TRUE(is(host.SetTitle("x"), ErrHostClosed));
  EXPECT_EQ(host.Take(0, 0).count, 0u);
}

// Answers, time-outs and other questions all at once: every task gets its own answer
// or a time-out, and every answer is taken exactly once.
TEST_F(HostTest, ManyTasksAskAtOnce) {
  std::atomic<int> answered = 0, running = 8;
  std::vector<std::thread> tasks;
  for (int task = 0; task < 8; ++task) {
    tasks.push_back(base::spawn("ask", [&, task] {
      for (int i = 0; i < 300; ++i) {
        std::string question = fmt::format("{} {}", task, i);
        Answered a = host.Ask(CapabilitySensors, {.Kind = HostReadSensor, .Payload = question},
                              task % 2 ? 0ns : 20us);
        // Even tasks wait 20 microseconds and may give up; odd ones wait without limit.
        if (is(a.err, ErrHostTimeout)) continue;
        EXPECT_EQ(a.record.Payload, question);
        ++answered;
      }
      --running;
    }));
  }
  int taken = 0;
  // This thread plays the host until the last task is done; stopping earlier would leave the odd
  // tasks waiting for ever.
  while (running > 0)
    for (HostRequest& r : take())
      taken += host.Answer({.Kind = RawSensor, .RequestID = r.RequestID, .Payload = r.Payload});
  for (std::thread& task : tasks) task.join();
  // Answer must return true exactly when the asking task received the record, even if a time-out
  // comes at the same moment. The four patient tasks alone account for 1200 answers.
  EXPECT_EQ(taken, answered);
  EXPECT_GE(answered, 4 * 300);
}

TEST_F(HostTest, RemembersWhatTheHostReports) {
  auto changed = host.SystemThemeChanged();
  host.SetSystemTheme(ThemeUnknown);
  EXPECT_FALSE(changed->isset()) << "nothing new";
  host.SetSystemTheme(ThemeDark);
  EXPECT_TRUE(changed->isset());
  // The event that was set is used up, so a new call gets one that waits for the next change.
  EXPECT_FALSE(host.SystemThemeChanged()->isset());

  host.RecordInsets({.Kind = RawSafeArea, .X = 10, .Y = 20, .Width = 300, .Height = 400});
  host.RecordInsets(
      {.Kind = RawSoftKeyboard, .Flags = RawFlagDown, .Y = 5, .Width = 7, .Height = 8});
  host.RecordInsets({.Kind = RawFold, .Flags = RawFlagDown | RawFlagFoldVertical, .Button = 3});
  host.RecordInsets({.Kind = RawExternalDisplay, .Flags = RawFlagDown, .Button = 4, .Width = 1920});
  host.RecordInsets({.Kind = RawExternalDisplay, .Flags = RawFlagDown, .Button = 5});
  // Without the down flag the record reports display 5 as disconnected, so only display 4 remains.
  host.RecordInsets({.Kind = RawExternalDisplay, .Button = 5});
  HostState state = host.State();
  EXPECT_EQ(state.Theme, ThemeDark);
  EXPECT_EQ(state.SafeArea, (Rect{10, 20, 300, 400}));
  EXPECT_TRUE(state.KeyboardShown);
  EXPECT_EQ(state.Keyboard, (Rect{0, 5, 7, 8}));
  EXPECT_EQ(state.Fold->Posture, FoldFlat);
  EXPECT_TRUE(state.Fold->Vertical);
  ASSERT_EQ(state.Displays.size(), 1u);
  EXPECT_EQ(state.Displays.at(4).Width, 1920);
}

}  // namespace
}  // namespace runtime
