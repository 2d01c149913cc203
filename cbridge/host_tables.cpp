// The host's voice and call services, as the game's tasks use them.
//
// The host lends a table of functions and takes it back when it likes, while tasks may be
// inside. So each call holds the table's lock for reading and finds out first whether the
// table is still ours; taking it back marks it as gone and then waits for those inside. The
// mark comes before the lock, since tasks that call without a pause could keep a writer out
// for ever. And no call stays inside for long, since the host stands still meanwhile.

#include <algorithm>
#include <atomic>
#include <shared_mutex>

#include "api/runtime/calls.h"
#include "cbridge/frame.h"

namespace cbridge {
namespace {

using std::chrono::nanoseconds;

uint32_t milliseconds(nanoseconds time) {
  return uint32_t(std::clamp<int64_t>(time / std::chrono::milliseconds(1), 0, UINT32_MAX));
}

uint32_t waitms(nanoseconds wait) {
  return milliseconds(std::min<nanoseconds>(wait, std::chrono::milliseconds(500)));
}

template <class Table>
class Borrowed {
 public:
  Borrowed(const char* name, const Table& table) : name_(name), table_(table) {}

  // After this nobody calls the host's functions.
  void takeback() {
    gone_ = true;
    std::lock_guard wait(mu_);
  }

 protected:
  // Calls fn with the table; `what` names the call in its error.
  template <class F>
  Err call(const char* what, F&& fn) {
    std::shared_lock inside(mu_);
    if (!gone_) return err(what, fn(table_));
    return Err(fmt::format("{} {}: {}", name_, what, runtime::ErrWithdrawn.text),
               runtime::ErrWithdrawn);
  }
  // The same for one entry, with its arguments behind the context.
  template <class... Params, class... Args>
  Err call(const char* what, GameStatus (*Table::*entry)(void*, Params...), Args... args) {
    return call(what, [&](const Table& t) { return (t.*entry)(t.context, args...); });
  }
  // For an entry that moves samples: fn gives how many. Never more than there is room for.
  template <class F>
  size_t move(size_t room, F&& fn) {
    uint32_t size = uint32_t(std::min<size_t>(room, UINT32_MAX));
    std::shared_lock inside(mu_);
    return gone_ ? 0 : std::min(fn(table_, size), size);
  }

 private:
  // Called inside, since the reason is the table's to tell.
  Err err(const char* what, GameStatus status) const {
    if (status == GAME_STATUS_OK) return {};
    std::string why = lasterror();
    if (status == GAME_STATUS_UNSUPPORTED)
      return Err(fmt::format("{} {}: {}: {}", name_, what, runtime::ErrUnsupported.text,
                             why.empty() ? "unsupported" : why),
                 runtime::ErrUnsupported);
    return base::errorf("{} {}: {}", name_, what,
                        why.empty() ? fmt::format("status {}", status) : why);
  }

  std::string lasterror() const {
    uint32_t size = table_.last_error(table_.context, nullptr, 0);
    if (size < 2 || size > 4096) return {};
    std::string text(size, '\0');
    // Another task may have failed in between.
    if (table_.last_error(table_.context, text.data(), size) != size) return {};
    text.pop_back();
    return text;
  }

  const char* const name_;
  const Table table_;
  std::shared_mutex mu_;
  std::atomic<bool> gone_ = false;
};

}  // namespace

class VoiceTable : public runtime::VoiceHost, public Borrowed<GameVoiceHostV1> {
  using Table = GameVoiceHostV1;

 public:
  explicit VoiceTable(const Table& table) : Borrowed("voice", table) {}

  size_t Capture(std::span<float> samples, nanoseconds wait) override {
    return move(samples.size(), [&](const Table& t, uint32_t size) {
      return t.capture(t.context, samples.data(), size, waitms(wait));
    });
  }
  Err Close() override { return call("close", &Table::close); }
  Err Open(const runtime::VoiceHostConfig& c) override {
    GameVoiceConfigV1 config{.struct_size = sizeof config,
                             .sample_rate = c.Rate,
                             .effects = c.Effects,
                             .route = c.Route,
                             .playback_ms = milliseconds(c.Playback),
                             .capture_ms = milliseconds(c.Capture),
                             .flags = c.Flags,
                             .reserved = 0};
    return call("open", &Table::open, &config);
  }
  size_t Play(std::span<const float> samples) override {
    return move(samples.size(), [&](const Table& t, uint32_t size) {
      return t.play(t.context, samples.data(), size);
    });
  }
  Err SetEffects(runtime::VoiceEffects effects) override {
    return call("set effects", &Table::set_effects, effects);
  }
  Err SetRoute(runtime::VoiceRoute route) override {
    return call("set route", &Table::set_route, route);
  }
  base::Result<runtime::VoiceStatus> Status() override {
    GameVoiceStatusV1 s{};
    s.struct_size = sizeof s;
    if (Err err = call("status", &Table::status, &s)) return err;
    return runtime::VoiceStatus{.State = runtime::VoiceState(s.state),
                                .Rate = s.sample_rate,
                                .Effects = runtime::VoiceEffects(s.effects),
                                .Available = runtime::VoiceEffects(s.available_effects),
                                .Route = runtime::VoiceRoute(s.route),
                                .Routes = s.routes,
                                .Queued = s.queued,
                                .Flags = runtime::VoiceFlags(s.flags),
                                .Played = s.played,
                                .Silent = s.silent,
                                .Captured = s.captured,
                                .Dropped = s.dropped};
  }
};

class CallsTable : public runtime::CallsHost, public Borrowed<GameCallsHostV1> {
  using Table = GameCallsHostV1;

 public:
  explicit CallsTable(const Table& table) : Borrowed("calls", table) {}

  Err Fail(uint64_t action) override { return call("fail", &Table::fail, action); }
  Err Fulfil(uint64_t action) override { return call("fulfil", &Table::fulfil, action); }

  base::Result<std::optional<runtime::CallEvent>> NextEvent(nanoseconds wait) override {
    GameCallEventV1 e{};
    e.struct_size = sizeof e;
    std::string payload(GAME_CALL_MAX_PAYLOAD_BYTES, '\0');
    bool none = false;
    Err err = call("next event", [&](const Table& t) {
      GameStatus status = t.next_event(t.context, &e, reinterpret_cast<uint8_t*>(payload.data()),
                                       uint32_t(payload.size()), waitms(wait));
      none = status == GAME_STATUS_NOT_FOUND;
      return none ? GAME_STATUS_OK : status;
    });
    if (err) return err;
    if (none) return std::optional<runtime::CallEvent>();
    payload.resize(std::min<size_t>(payload.size(), e.payload_bytes));
    return std::optional(runtime::CallEvent{.Kind = runtime::CallEventKind(e.kind),
                                            .UUID = {std::to_array(e.uuid)},
                                            .Action = e.action,
                                            .Value = e.value,
                                            .Payload = std::move(payload)});
  }
  Err ReportEnded(const runtime::CallUUID& uuid, runtime::CallEndReason reason) override {
    return call("report ended", &Table::report_ended, uuid.bytes.data(), reason);
  }
  Err ReportIncoming(const runtime::CallInfo& c) override {
    return callwith("report incoming", &Table::report_incoming, c);
  }
  Err ReportOutgoing(const runtime::CallUUID& uuid, runtime::OutgoingProgress progress) override {
    return call("report outgoing", &Table::report_outgoing, uuid.bytes.data(), progress);
  }
  Err Request(const runtime::CallUUID& uuid, runtime::CallEventKind kind, uint32_t value,
              const std::string& text) override {
    return call("request", &Table::request, uuid.bytes.data(), kind, value, text.c_str());
  }
  Err StartOutgoing(const runtime::CallInfo& c) override {
    return callwith("start outgoing", &Table::start_outgoing, c);
  }
  base::Result<runtime::CallsStatus> Status() override {
    GameCallsStatusV1 s{};
    s.struct_size = sizeof s;
    if (Err err = call("status", &Table::status, &s)) return err;
    return runtime::CallsStatus{.Features = runtime::CallFeatures(s.features),
                                .Environment = runtime::PushEnvironment(s.environment),
                                .TokenBytes = s.token_bytes,
                                .Calls = s.calls,
                                .State = runtime::CallsState(s.state),
                                .Queued = s.queued};
  }
  Err Update(const runtime::CallInfo& c) override { return callwith("update", &Table::update, c); }

 private:
  Err callwith(const char* what, GameStatus (*Table::*entry)(void*, const GameCallInfoV1*),
               const runtime::CallInfo& c) {
    GameCallInfoV1 info{};
    info.struct_size = sizeof info;
    info.flags = c.Flags;
    std::ranges::copy(c.UUID.bytes, info.uuid);
    info.handle = c.Handle.c_str();
    info.name = c.Name.c_str();
    return call(what, entry, &info);
  }
};

namespace {

bool complete(const GameVoiceHostV1& t) {
  return t.status && t.open && t.close && t.play && t.capture && t.set_route && t.set_effects &&
         t.last_error;
}

bool complete(const GameCallsHostV1& t) {
  return t.status && t.next_event && t.report_incoming && t.start_outgoing && t.report_outgoing &&
         t.update && t.report_ended && t.request && t.fulfil && t.fail && t.last_error;
}

template <class Adapter, class Host>
void withdraw(std::shared_ptr<Adapter>& lent, void (*remove)(const std::shared_ptr<Host>&)) {
  if (!lent) return;
  remove(lent);  // who uses it hears of it, and can still close what it opened
  lent->takeback();
  lent = nullptr;
}

// Takes over a table from the host, or gives it back.
template <class Table, class Adapter, class Host>
GameStatus adopt(uint64_t game, const Table* table, uint64_t capability,
                 std::shared_ptr<Adapter> Entry::*lent, void (*set)(std::shared_ptr<Host>),
                 void (*remove)(const std::shared_ptr<Host>&)) {
  return ongame(game, [&](Entry& entry) -> Outcome {
    if (!(entry.caps & capability)) return {GAME_STATUS_UNSUPPORTED};
    if (table && table->struct_size != sizeof *table) return {GAME_STATUS_ABI_MISMATCH};
    if (table && (table->reserved || !complete(*table))) return {GAME_STATUS_INVALID_ARGUMENT};
    withdraw(entry.*lent, remove);
    if (table) set(entry.*lent = std::make_shared<Adapter>(*table));
    return {};
  });
}

}  // namespace

void withdrawtables(Entry& entry) {
  withdraw(entry.voice, runtime::RemoveVoiceHost);
  withdraw(entry.calls, runtime::RemoveCallsHost);
}

}  // namespace cbridge

using namespace cbridge;

GameStatus game_voice_host_v1(uint64_t game, const GameVoiceHostV1* host) {
  return adopt(game, host, GAME_CAPABILITY_VOICE, &Entry::voice, runtime::SetVoiceHost,
               runtime::RemoveVoiceHost);
}

GameStatus game_calls_host_v1(uint64_t game, const GameCallsHostV1* host) {
  return adopt(game, host, GAME_CAPABILITY_CALLS, &Entry::calls, runtime::SetCallsHost,
               runtime::RemoveCallsHost);
}
