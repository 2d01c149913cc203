// The host's voice and call services, lent to the core and taken back.

#include <atomic>
#include <thread>

#include "api/runtime/calls.h"
#include "base/task.h"
#include "cbridge/game_test.h"

namespace cbridge {
namespace {

using namespace std::chrono_literals;
using runtime::CurrentCallsHost;
using runtime::CurrentVoiceHost;

// A host whose tables write down what is asked. All answers are `status`, the reason `error`.
struct Service {
  GameStatus status = GAME_STATUS_OK;
  std::string error, log;
  // Counts the threads inside dwell at this moment. It is atomic because the test thread reads it
  // while the tasks change it.
  std::atomic<int> inside = 0;
  // Cleared by the test once the table was taken back, so a call that still runs or starts after
  // that fails the expectations in dwell.
  std::atomic<bool> lent = true;

  template <class... T>
  static GameStatus note(void* context, fmt::format_string<T...> format, T&&... args) {
    // The log is a plain string without a lock, so calls may come here from one thread at a time
    // only; dwell, which four tasks enter at once, writes nothing to it.
    auto* s = static_cast<Service*>(context);
    s->log += fmt::format(format, std::forward<T>(args)...) + " ";
    return s->status;
  }
  // Returns the room the text needs, its terminator included, also when nothing was written. For
  // "no device", 9 characters, that is 10, and a buffer of 9 stays untouched instead of getting a
  // cut text.
  static uint32_t lasterror(void* context, char* buffer, uint32_t capacity) {
    const std::string& error = static_cast<Service*>(context)->error;
    if (buffer && capacity > error.size()) std::memcpy(buffer, error.c_str(), error.size() + 1);
    return uint32_t(error.size() + 1);
  }
  // Stays for a moment, and notices when it is called too late.
  static uint32_t dwell(void* context) {
    auto* s = static_cast<Service*>(context);
    ++s->inside;
    EXPECT_TRUE(s->lent);
    // The pause keeps the call inside long enough for a withdrawal to fall into it; the flag is
    // checked on both sides of it.
    std::this_thread::sleep_for(100us);
    EXPECT_TRUE(s->lent);
    --s->inside;
    return 0;
  }

  // The lambdas capture nothing, as plain function pointers demand, and find their Service through
  // the context. The Service therefore has to outlive each use of the table.
  GameVoiceHostV1 voice() {
    return {.struct_size = sizeof(GameVoiceHostV1),
            .reserved = 0,
            .context = this,
            .status =
                [](void* c, GameVoiceStatusV1* out) {
                  *out = {80, 3, 16000, 1, 7, 2, 0x15, 40, 1, 2, 3, 4, 1, {}};
                  return note(c, "status");
                },
            .open =
                [](void* c, const GameVoiceConfigV1* v) {
                  return note(c, "open {} {} {} {} {} {} {}", v->struct_size, v->sample_rate,
                              v->effects, v->route, v->playback_ms, v->capture_ms, v->flags);
                },
            .close = [](void* c) { return note(c, "close"); },
            .play = [](void*, const float*, uint32_t count) { return count + 1; },
            .capture = [](void* c, float*, uint32_t, uint32_t) { return dwell(c); },
            .set_route = [](void* c, uint32_t r) { return note(c, "route {}", r); },
            .set_effects = [](void* c, uint32_t e) { return note(c, "effects {}", e); },
            .last_error = lasterror};
  }

  GameCallsHostV1 calls() {
    // Three entries share this function, so the log shows the fields of the record but not which
    // entry was called.
    auto tell = [](void* c, const GameCallInfoV1* i) {
      // The last byte stands for the whole UUID; the test sets no other.
      return note(c, "{} {} {} {} {}", i->struct_size, i->flags, i->uuid[15], i->handle, i->name);
    };
    auto about = [](void* c, const uint8_t uuid[16], uint32_t n) {
      return note(c, "{} {}", uuid[15], n);
    };
    auto answer = [](void* c, uint64_t action) { return note(c, "{}", action); };
    return {
        .struct_size = sizeof(GameCallsHostV1),
        .reserved = 0,
        .context = this,
        .status =
            [](void* c, GameCallsStatusV1* out) {
              *out = {48, 3, 1, 32, 2, 1, 5, {}};
              return note(c, "status");
            },
        .next_event =
            [](void* c, GameCallEventV1* e, uint8_t* payload, uint32_t capacity, uint32_t) {
              *e = {56, GAME_CALL_EVENT_DTMF, {1, 2, 3}, 9, 1, 2, {}};
              std::memcpy(payload, "12", 2);
              // The event is filled in whatever the status is. With GAME_STATUS_NOT_FOUND the core
              // has to go by the status and ignore the record.
              return note(c, "next {}", capacity);
            },
        .report_incoming = tell,
        .start_outgoing = tell,
        .report_outgoing = about,
        .update = tell,
        .report_ended = about,
        .request =
            [](void* c, const uint8_t uuid[16], uint32_t kind, uint32_t value, const char* text) {
              return note(c, "request {} {} {} {}", uuid[15], kind, value, text);
            },
        .fulfil = answer,
        .fail = answer,
        .last_error = lasterror};
  }
};

struct HostTables : Bridge {
  Service service;
  // Runs before the members are destroyed, so the game lets go of its tables while the service
  // still exists. One test has destroyed the game by then, and the result is not looked at here.
  void TearDown() override { game_destroy(game); }
};

TEST_F(HostTables, AreTakenWholeOrNotAtAll) {
  GameVoiceHostV1 voice = service.voice();
  voice.struct_size = 72;
  EXPECT_EQ(game_voice_host_v1(game, &voice), GAME_STATUS_ABI_MISMATCH);
  // Each attempt starts from a fresh table, so one thing alone is wrong with it and the status
  // belongs to that.
  voice = service.voice();
  voice.reserved = 1;
  EXPECT_EQ(game_voice_host_v1(game, &voice), GAME_STATUS_INVALID_ARGUMENT);
  voice = service.voice();
  voice.last_error = nullptr;
  EXPECT_EQ(game_voice_host_v1(game, &voice), GAME_STATUS_INVALID_ARGUMENT);
  GameCallsHostV1 calls = service.calls();
  calls.fail = nullptr;
  EXPECT_EQ(game_calls_host_v1(game, &calls), GAME_STATUS_INVALID_ARGUMENT);
  // Null takes the table back, and that succeeds even though none was accepted so far.
  EXPECT_EQ(game_voice_host_v1(game, nullptr), GAME_STATUS_OK);
  EXPECT_FALSE(CurrentVoiceHost());
  EXPECT_FALSE(CurrentCallsHost());

  // Without the two capabilities even a whole table is refused, with a status of its own.
  start(kAll & ~(GAME_CAPABILITY_VOICE | GAME_CAPABILITY_CALLS));
  voice = service.voice();
  calls = service.calls();
  EXPECT_EQ(game_voice_host_v1(game, &voice), GAME_STATUS_UNSUPPORTED);
  EXPECT_EQ(game_calls_host_v1(game, &calls), GAME_STATUS_UNSUPPORTED);
}

TEST_F(HostTables, VoiceSpeaksTheHostsRecords) {
  GameVoiceHostV1 table = service.voice();
  ASSERT_EQ(game_voice_host_v1(game, &table), GAME_STATUS_OK);
  table = {};  // the core has its copy
  auto voice = CurrentVoiceHost();
  EXPECT_FALSE(voice->Open({.Rate = 16000,
                            .Effects = runtime::GainControl,
                            .Route = runtime::RouteSpeaker,
                            .Playback = 60ms + 999us,
                            .Capture = 2s,
                            .Flags = runtime::VoiceProximity}));
  EXPECT_FALSE(voice->SetRoute(runtime::RouteBluetooth));
  EXPECT_FALSE(voice->SetEffects(runtime::AllVoiceEffects));
  // The durations arrive in whole milliseconds, rounded down: 60ms + 999us is logged as 60, and 2s
  // as 2000. The leading 32 is the struct_size that the core filled in.
  EXPECT_EQ(service.log, "open 32 16000 4 2 60 2000 1 route 4 effects 7 ");
  auto status = *voice->Status();
  EXPECT_EQ(status.Available, runtime::AllVoiceEffects);
  EXPECT_EQ(status.Routes, 0x15u);
  EXPECT_EQ(status.Dropped, 4u);
  EXPECT_EQ(status.Flags, runtime::VoiceProximity);
  float samples[8];
  // The table's play claims one sample more than it was given, 9 for these 8, and the core has to
  // cut that back to 8.
  EXPECT_EQ(voice->Play(samples), 8u) << "a host cannot take more than there is";

  struct Case {
    GameStatus status;
    std::string error, text;
  };
  // With its terminator a text of 4095 characters needs 4096 bytes and must arrive whole. One
  // character more and it is dropped entirely, leaving the bare status as if there were no text.
  const Case cases[] = {
      {6, "", "voice close: status 6"},
      {6, "no device", "voice close: no device"},
      {6, std::string(4095, 'x'), "voice close: " + std::string(4095, 'x')},
      {6, std::string(4096, 'x'), "voice close: status 6"},
      {5, "", "voice close: unsupported operation: unsupported"},
      {5, "not here", "voice close: unsupported operation: not here"},
  };
  for (const Case& c : cases) {
    service.status = c.status;
    service.error = c.error;
    Err err = voice->Close();
    EXPECT_EQ(err.text(), c.text) << "from a text of " << c.error.size();
    EXPECT_EQ(is(err, runtime::ErrUnsupported), c.status == 5) << c.text;
  }
}

TEST_F(HostTables, CallsSpeakTheHostsRecords) {
  GameCallsHostV1 table = service.calls();
  ASSERT_EQ(game_calls_host_v1(game, &table), GAME_STATUS_OK);
  auto calls = CurrentCallsHost();
  runtime::CallUUID uuid;
  uuid.bytes[15] = 7;
  EXPECT_FALSE(calls->ReportIncoming({uuid, "+1", "Ann", runtime::CallPhoneNumber}));
  EXPECT_FALSE(calls->ReportOutgoing(uuid, runtime::OutgoingConnected));
  EXPECT_FALSE(calls->ReportEnded(uuid, runtime::CallEndUnanswered));
  EXPECT_FALSE(calls->Request(uuid, runtime::CallEventDTMF, runtime::DTMFSingleTone, "5"));
  EXPECT_FALSE(calls->Fulfil(1ull << 40));
  // In order: the incoming call (size 48, flags 1, UUID 7, handle, name), the outgoing one (7 2),
  // its end (7 3), the request, and the action. 1 << 40 does not fit in 32 bits, so it shows that
  // actions keep their full width.
  EXPECT_EQ(service.log, "48 1 7 +1 Ann 7 2 7 3 request 7 7 1 5 1099511627776 ");
  EXPECT_EQ(calls->Status()->Queued, 5u);

  auto event = *calls->NextEvent(1s);
  EXPECT_EQ(event->Payload, "12");
  EXPECT_EQ(event->Action, 9u);
  EXPECT_EQ(event->UUID.bytes[2], 3);
  service.status = GAME_STATUS_NOT_FOUND;
  // The outer result is a success that holds no event: for NextEvent this status is no error. The
  // same status from Fail, below, is one.
  EXPECT_FALSE(*calls->NextEvent(0s)) << "nothing came";
  EXPECT_EQ(calls->Fail(9).text(), "calls fail: status 8");
}

TEST_F(HostTables, WhoUsesAServiceHearsOfItsEnd) {
  // Static, so that the callback can use it without a capture and even after this test has
  // returned.
  static std::vector<std::shared_ptr<runtime::VoiceHost>> gone;
  runtime::OnVoiceHostWithdrawn([](auto& h) {
    gone.push_back(h);
    EXPECT_FALSE(h->Close()) << "it can still be closed";
  });
  GameVoiceHostV1 table = service.voice();
  game_voice_host_v1(game, &table);
  auto first = CurrentVoiceHost();
  // Lending the same table again still makes a new host object and withdraws the first.
  game_voice_host_v1(game, &table);
  auto second = CurrentVoiceHost();
  EXPECT_EQ(gone, std::vector{first});
  runtime::RemoveVoiceHost(first);
  EXPECT_EQ(gone.size(), 1u) << "it was not the current one";
  EXPECT_EQ(game_destroy(game), GAME_STATUS_OK);
  EXPECT_EQ(gone, (std::vector{first, second}));
  EXPECT_FALSE(CurrentVoiceHost());
  // Both entries come from the callback, one for each withdrawn host.
  EXPECT_EQ(service.log, "close close ");
  for (auto& h : {first, second}) {
    EXPECT_TRUE(is(h->Close(), runtime::ErrWithdrawn));
    EXPECT_EQ(h->Play({}), 0u);
  }
  // The log has not grown: the calls on withdrawn hosts were answered by the core and never
  // reached the table.
  EXPECT_EQ(service.log, "close close ");
  gone.clear();
}

// Tasks call the host without a pause while it takes its table back.
TEST_F(HostTables, NobodyIsInsideATableThatWasTakenBack) {
  for (int round = 0; round < 10; ++round) {
    service.lent = true;
    GameVoiceHostV1 table = service.voice();
    ASSERT_EQ(game_voice_host_v1(game, &table), GAME_STATUS_OK);
    std::atomic<bool> stop = false;
    std::vector<std::thread> tasks;
    for (int i = 0; i < 4; ++i)
      tasks.push_back(base::spawn("capture", [&, voice = CurrentVoiceHost()] {
        float samples[8];
        while (!stop) voice->Capture(samples, 1h);
      }));
    while (service.inside == 0) std::this_thread::yield();
    // At least one task has been seen inside by now. The withdrawal has to wait until the last has
    // left and let none in after that, or the count below is not 0.
    ASSERT_EQ(game_voice_host_v1(game, nullptr), GAME_STATUS_OK);
    EXPECT_EQ(service.inside, 0);
    service.lent = false;
    // Twice as long as dwell sleeps, with the tasks still calling: a call that got through now
    // would find the flag cleared.
    std::this_thread::sleep_for(200us);
    stop = true;
    for (std::thread& task : tasks) task.join();
  }
}

TEST(Names, OfWhatAHostSays) {
  using namespace runtime;
  EXPECT_EQ(String(VoiceEffects(0)), "none");
  EXPECT_EQ(String(VoiceEffects(5)), "echo+gain");
  // 9 is 1 + 8, and 8 lies outside AllVoiceEffects, which is 7; such bits are gathered under one
  // name.
  EXPECT_EQ(String(VoiceEffects(9)), "echo+other");
  EXPECT_EQ(String(RouteBluetooth), "bluetooth");
  EXPECT_EQ(String(VoiceRoute(5)), "unknown");
  EXPECT_EQ(String(CallEventPushToken), "push-token");
  EXPECT_EQ(String(CallEventReset), "reset");
  EXPECT_EQ(String(CallEventKind(0)), "unknown");
  EXPECT_EQ(String(CallEventKind(12)), "unknown");
  // An unknown environment reads "none", unlike the other kinds, which read "unknown".
  EXPECT_EQ(String(PushEnvironment(7)), "none");
  CallUUID uuid;
  EXPECT_TRUE(uuid.IsZero());
  for (uint8_t i = 0; i < 16; ++i) uuid.bytes[i] = i;
  EXPECT_EQ(uuid.String(), "00010203-0405-0607-0809-0A0B0C0D0E0F");
}

}  // namespace
}  // namespace cbridge
