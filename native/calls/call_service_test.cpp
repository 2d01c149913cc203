#include "native/calls/call_service.h"

#include <gtest/gtest.h>

#include <chrono>

#include "native/calls/loopback_calls.h"

namespace game_runtime {
namespace {

using namespace std::chrono_literals;

constexpr Uuid kAnna{1}, kBert{2};
constexpr uint32_t kLong = 10000;  // ms

enum Kind : uint32_t {
  kToken = 1,
  kPush,
  kAnswer,
  kEnd,
  kHold,
  kMute,
  kDtmf,
  kStart,
  kOn,
  kOff,
  kReset
};

// The core's side: it works with the table.
class CallServiceTest : public testing::Test {
 protected:
  void SetUp() override {
    service.Start(false);
    token = next().payload;
  }

  struct Event : GameCallEventV1 {
    GameStatus status;
    std::string payload;
  };
  Event next(uint32_t capacity = 65536, uint32_t wait_ms = 0) {
    Event event{{.struct_size = sizeof(GameCallEventV1)}, 0, std::string(capacity, '\0')};
    auto* payload = reinterpret_cast<uint8_t*>(event.payload.data());
    event.status = table.next_event(table.context, &event, payload, capacity, wait_ms);
    event.payload.resize(std::min(capacity, event.payload_bytes));
    return event;
  }
  // Awaits these events in this order, and no other; does what they ask for.
  void expect(std::initializer_list<Kind> kinds) {
    for (Kind kind : kinds) {
      last = next(65536, kLong);
      EXPECT_EQ(last.kind, kind);
      EXPECT_TRUE(!last.action || table.fulfil(table.context, last.action) == GAME_STATUS_OK);
    }
    EXPECT_EQ(next().status, GAME_STATUS_NOT_FOUND);
  }
  // Runs it until all its events are there.
  void run(const char* script, uint32_t events) {
    service.RunScript(*ParseCallScript(script), nullptr);
    while (status().queued < events) std::this_thread::sleep_for(1ms);
  }

  GameStatus tell(decltype(GameCallsHostV1::update) entry, const Uuid& uuid,
                  const std::string& handle = "handle", uint32_t flags = 0) {
    GameCallInfoV1 info{.struct_size = sizeof info, .flags = flags, .handle = handle.c_str()};
    std::ranges::copy(uuid, info.uuid);
    return entry(table.context, &info);
  }
  GameStatus request(uint32_t kind, uint32_t value = 0, const char* text = nullptr) {
    return table.request(table.context, kAnna.data(), kind, value, text);
  }
  std::string error() {
    std::string text(table.last_error(table.context, nullptr, 0), '\0');
    table.last_error(table.context, text.data(), uint32_t(text.size()) - 1);
    EXPECT_EQ(text[0], '\0') << "one byte short, nothing is copied";
    table.last_error(table.context, text.data(), uint32_t(text.size()));
    text.pop_back();
    return text;
  }
  GameCallsStatusV1 status() {
    GameCallsStatusV1 status{.struct_size = sizeof status};
    EXPECT_EQ(table.status(table.context, &status), GAME_STATUS_OK);
    return status;
  }

  CallAudioGate gate;
  CallService service{std::make_unique<LoopbackCallBackend>(gate)};
  const GameCallsHostV1& table = *service.Table();
  std::string token;
  Event last;
};

TEST_F(CallServiceTest, EventsWaitForRoom) {
  EXPECT_EQ(token.size(), 32);
  EXPECT_EQ(token[31], 31);
  service.Event(kPush, kAnna, 3, std::string(70000, 'x'));
  Event small = next(65535);
  EXPECT_EQ(small.status, GAME_STATUS_BUFFER_TOO_SMALL);
  EXPECT_EQ(small.payload_bytes, 65536);
  EXPECT_EQ(next(0).status, GAME_STATUS_BUFFER_TOO_SMALL);
  Event whole = next();
  EXPECT_EQ(whole.status, GAME_STATUS_OK);
  EXPECT_EQ(whole.payload, std::string(65536, 'x'));
  EXPECT_EQ(whole.value, 3);

  service.Event(kOn, {}, 0, {});
  EXPECT_EQ(next(0).status, GAME_STATUS_OK) << "no payload needs no buffer";
  GameCallEventV1 event{.struct_size = 55};
  EXPECT_EQ(table.next_event(table.context, &event, nullptr, 0, 0), GAME_STATUS_ABI_MISMATCH);
  event.struct_size = 56;
  EXPECT_EQ(table.next_event(table.context, &event, nullptr, 1, 0), GAME_STATUS_INVALID_ARGUMENT);
}

TEST_F(CallServiceTest, OlderCoresHearOnlyThatAPushWasRefused) {
  for (auto [version, value] : {std::pair(0x1001Eu, 1u), {0x1001Fu, 3u}}) {
    service.SetBridgeVersion(version);
    service.Event(kPush, kAnna, 3, {});
    EXPECT_EQ(next().value, value);
  }
}

TEST_F(CallServiceTest, AFullQueueLosesTheOldest) {
  testing::internal::CaptureStderr();
  for (uint32_t i = 0; i < 1025; ++i) service.Event(kDtmf, {}, i, {});
  EXPECT_EQ(testing::internal::GetCapturedStderr(),
            "calls: 1024 events unread; the oldest dropped\n");
  EXPECT_EQ(status().queued, 1024);
  EXPECT_EQ(next().value, 1);
}

TEST_F(CallServiceTest, ActionsAreAnsweredOnce) {
  int answers = 0;
  auto done = [&](bool fulfilled) {
    answers += fulfilled ? 1 : 10;
    service.Event(kOn, {}, 0, {});  // no lock is held
  };
  for (int i = 0; i < 3; ++i) service.Action(kAnswer, kAnna, 0, {}, done);
  const uint64_t first = next().action;
  EXPECT_EQ(table.fulfil(table.context, first), GAME_STATUS_OK);
  EXPECT_EQ(table.fail(table.context, first + 1), GAME_STATUS_OK);
  EXPECT_EQ(answers, 11);
  service.Reset();
  for (uint64_t action : {uint64_t(0), first, first + 2, first + 3}) {
    EXPECT_EQ(table.fulfil(table.context, action), GAME_STATUS_NOT_FOUND) << action;
    EXPECT_EQ(error(), "no such action (answered, or void after a reset)");
  }
  EXPECT_EQ(answers, 11);
}

TEST_F(CallServiceTest, RefusesWhatMakesNoSense) {
  ASSERT_EQ(tell(table.report_incoming, kAnna), GAME_STATUS_OK);
  auto progress = [&](uint32_t value) {
    return table.report_outgoing(table.context, kAnna.data(), value);
  };
  auto end = [&](uint32_t value) { return table.report_ended(table.context, kAnna.data(), value); };
  auto refused = [&](GameStatus status, const char* why) {
    EXPECT_EQ(status, GAME_STATUS_INVALID_ARGUMENT) << why;
    EXPECT_EQ(error(), why);
  };
  refused(tell(table.update, kAnna, "h", 8), "invalid call info");
  refused(tell(table.update, {}), "a call needs a UUID");
  refused(tell(table.update, kAnna, std::string(4097, 'h')), "handle or name too long");
  refused(progress(3), "unknown progress");
  refused(end(0), "unknown end reason");
  refused(end(6), "unknown end reason");
  refused(request(kStart), "not a request: answer, end, hold, mute or DTMF");
  refused(request(kHold, 2), "hold and mute take 0 or 1");
  refused(request(kDtmf, 0, ""), "unknown DTMF type");
  refused(request(kDtmf, 2, ""), "no DTMF digits");
  refused(table.report_ended(table.context, nullptr, 1), "no call UUID");
  EXPECT_EQ(tell(table.update, kAnna, std::string(4096, 'h'), 7), GAME_STATUS_OK);
  EXPECT_EQ(progress(2), GAME_STATUS_OK);

  EXPECT_EQ(tell(table.report_incoming, kAnna), GAME_STATUS_UNSUPPORTED);
  EXPECT_EQ(error(), "a call with that UUID exists");
  EXPECT_EQ(status().calls, 1);
  EXPECT_EQ(tell(table.update, kBert), GAME_STATUS_NOT_FOUND);
  EXPECT_EQ(error(), "no such call");
}

TEST_F(CallServiceTest, TheSoundIsOnWhileThereAreCallsThatWereAnswered) {
  EXPECT_TRUE(gate.VoiceMayRun());
  run("push anna; answer; hold 0; mute 1; dtmf 5#", 5);
  expect({kPush, kAnswer, kHold, kMute, kDtmf, kOn});
  EXPECT_EQ(last.uuid[0], 0) << "the sound belongs to no one call";
  EXPECT_EQ(status().state, GAME_CALLS_STATE_AUDIO_ACTIVE);

  EXPECT_EQ(tell(table.start_outgoing, kBert, "+1 555"), GAME_STATUS_OK);
  EXPECT_EQ(next().kind, kStart);  // and it stays unanswered
  run("end", 1);
  expect({kEnd});
  EXPECT_TRUE(gate.Active()) << "there is another call";
  EXPECT_EQ(table.report_ended(table.context, kBert.data(), 2), GAME_STATUS_OK);
  expect({kOff});
  EXPECT_TRUE(gate.VoiceMayRun());
  EXPECT_FALSE(gate.Active());
}

TEST_F(CallServiceTest, ACallThatIsNotAnsweredHoldsTheSoundBack) {
  run("refuse blocked; push anna; push uuid=1; refuse off; push uuid=1", 3);
  for (uint32_t value : {GAME_PUSH_REFUSED_BLOCKED, GAME_PUSH_REFUSED_BLOCKED, GAME_PUSH_INVALID})
    EXPECT_EQ(next().value, value);
  EXPECT_EQ(status().calls, 0);
  EXPECT_TRUE(gate.VoiceMayRun());

  EXPECT_EQ(tell(table.start_outgoing, kAnna, "+1 555"), GAME_STATUS_OK);
  EXPECT_FALSE(gate.VoiceMayRun());
  Event start = next();
  EXPECT_EQ(start.payload, "+1 555");
  EXPECT_EQ(table.fail(table.context, start.action), GAME_STATUS_OK);
  EXPECT_FALSE(gate.VoiceMayRun());
  EXPECT_EQ(request(kAnswer), GAME_STATUS_OK);
  expect({kAnswer, kOn});
  EXPECT_TRUE(gate.VoiceMayRun());
}

TEST_F(CallServiceTest, ACallMayEndWhileItIsAnswered) {
  EXPECT_EQ(tell(table.report_incoming, kAnna), GAME_STATUS_OK);
  EXPECT_EQ(request(kAnswer), GAME_STATUS_OK);
  EXPECT_EQ(table.report_ended(table.context, kAnna.data(), 2), GAME_STATUS_OK);
  expect({kAnswer});
  EXPECT_FALSE(gate.Active());

  EXPECT_EQ(tell(table.start_outgoing, kBert), GAME_STATUS_OK);
  EXPECT_FALSE(gate.VoiceMayRun());
  expect({kStart, kOn});
}

TEST_F(CallServiceTest, AScriptWaitsAndStops) {
  const auto begin = std::chrono::steady_clock::now();
  std::string told;
  service.RunScript(*ParseCallScript("background; wait 30; push; wait 100000; push"),
                    [&](const std::string& verb) { told += verb; });
  EXPECT_EQ(next(65536, kLong).kind, kPush);
  EXPECT_GE(std::chrono::steady_clock::now() - begin, 30ms);
  service.StopScript();
  EXPECT_EQ(told, "background");
  EXPECT_EQ(next().status, GAME_STATUS_NOT_FOUND);
}

TEST(MakeCallService, OnlyAutomationHasALoopback) {
  EXPECT_FALSE(MakeCallService("loopback", false, 0));
  EXPECT_FALSE(MakeCallService("", true, 0));
  EXPECT_FALSE(MakeCallService("0", true, 0));
  EXPECT_EQ(CallsCapabilities(MakeCallService("loopback", true, 0).get()),
            GAME_CAPABILITY_CALLS | GAME_CAPABILITY_VOIP_PUSH);
  EXPECT_EQ(CallsCapabilities(nullptr), 0);
}

// Calls come and go in several tasks; whoever is last must find the sound free.
TEST_F(CallServiceTest, FromManyTasksAtOnce) {
  std::atomic<bool> stop = false;
  std::thread core([&] {
    while (!stop)
      if (Event event = next(65536, 1); !event.status && event.action)
        table.fulfil(table.context, event.action);
  });
  std::vector<std::thread> tasks;
  for (uint8_t task = 1; task <= 3; ++task)
    tasks.emplace_back([&, task] {
      for (int i = 0; i < 300; ++i) {
        EXPECT_EQ(tell(table.start_outgoing, {task}), GAME_STATUS_OK);
        EXPECT_FALSE(gate.VoiceMayRun() && !gate.Active());
        EXPECT_EQ(table.report_ended(table.context, Uuid{task}.data(), 1), GAME_STATUS_OK);
      }
    });
  for (std::thread& task : tasks) task.join();
  stop = true;
  core.join();
  EXPECT_EQ(status().calls, 0);
  EXPECT_TRUE(gate.VoiceMayRun());
}

}  // namespace
}  // namespace game_runtime
