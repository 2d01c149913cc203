// The system's calls, for a core that makes and takes them.
//
// The core works with a table of functions, from any of its tasks: it reports what its calls
// do, and takes events from a queue. What the user does on the system's own call screen comes
// as an event with an action number, which the core answers with fulfil or fail. Behind the
// table stands a back end: the system's telephony, or for tests the loopback.
#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "api/include/game_api.h"
#include "native/calls/call_script.h"
#include "native/calls/call_text.h"
#include "native/calls/service_table.h"

namespace game_runtime {

struct CallInfo {
  Uuid uuid{};
  std::string handle, name;
  uint32_t flags = 0;  // GAME_CALL_INFO_*
};

// Where a back end reports what happens, from any thread. The kinds are GAME_CALL_EVENT_*.
class CallSink {
 public:
  using Done = std::function<void(bool fulfilled)>;

  virtual void Event(uint32_t kind, const Uuid& uuid, uint32_t value, std::string_view payload) = 0;
  // An event that the core answers; done is called with no lock held, or never.
  virtual void Action(uint32_t kind, const Uuid& uuid, uint32_t value, std::string_view payload,
                      Done done) = 0;
  // Everything that went before is void.
  virtual void Reset() = 0;

 protected:
  ~CallSink() = default;
};

// One call at a time comes in, except to the destructor.
class CallBackend {
 public:
  virtual ~CallBackend() = default;
  virtual void Start(CallSink& sink) = 0;
  virtual void Describe(GameCallsStatusV1& status) = 0;  // all but the background and the queue
  virtual Outcome ReportIncoming(const CallInfo& call) = 0;
  virtual Outcome StartOutgoing(const CallInfo& call) = 0;
  virtual Outcome ReportOutgoing(const Uuid& uuid, uint32_t progress) = 0;
  virtual Outcome Update(const CallInfo& call) = 0;
  virtual Outcome ReportEnded(const Uuid& uuid, uint32_t reason) = 0;
  virtual Outcome Request(const Uuid& uuid, uint32_t kind, uint32_t value,
                          const std::string& text) = 0;
  virtual void Inject(const CallScriptStep& step) = 0;
};

class CallService : public CallSink {
 public:
  explicit CallService(std::unique_ptr<CallBackend> backend);
  ~CallService() { StopScript(); }

  void Start(bool background_launch);
  void SetBackgroundLaunch(bool background_launch) { background_launch_ = background_launch; }
  void SetBridgeVersion(uint32_t version) { bridge_version_ = version; }
  const GameCallsHostV1* Table() const { return &table_; }

  // Runs in a thread of its own. The host takes the steps that are not about calls.
  void RunScript(std::vector<CallScriptStep> steps, std::function<void(const std::string&)> host);
  void StopScript();

  void Event(uint32_t kind, const Uuid& uuid, uint32_t value, std::string_view payload) override;
  void Action(uint32_t kind, const Uuid& uuid, uint32_t value, std::string_view payload,
              Done done) override;
  void Reset() override;

 private:
  struct Queued {
    uint32_t kind;
    Uuid uuid;
    uint64_t action;
    uint32_t value;
    std::string payload;
  };

  // The table's entries.
  GameStatus Status(GameCallsStatusV1* out);
  GameStatus NextEvent(GameCallEventV1* event, uint8_t* payload, uint32_t capacity,
                       uint32_t wait_ms);
  template <Outcome (CallBackend::*kReport)(const CallInfo&)>
  GameStatus WithInfo(const GameCallInfoV1* info);
  GameStatus ReportOutgoing(const uint8_t* uuid, uint32_t progress);
  GameStatus ReportEnded(const uint8_t* uuid, uint32_t reason);
  GameStatus Request(const uint8_t* uuid, uint32_t kind, uint32_t value, const char* text);
  template <bool kFulfilled>
  GameStatus Answer(uint64_t action);
  uint32_t LastErrorText(char* buffer, uint32_t capacity) { return error_.Copy(buffer, capacity); }

  GameStatus Refuse(const char* why) { return error_.Keep({GAME_STATUS_INVALID_ARGUMENT, why}); }
  template <class Call>
  GameStatus Backend(Call call);
  void Push(Queued event);  // with mu_ held
  void Run(const std::vector<CallScriptStep>& steps,
           const std::function<void(const std::string&)>& host);

  const std::unique_ptr<CallBackend> backend_;
  const GameCallsHostV1 table_;
  LastError error_;
  std::atomic<bool> background_launch_ = false;
  std::atomic<uint32_t> bridge_version_ = GAME_ABI_VERSION;

  // Lock order: the back end's before mu_.
  std::mutex backend_mu_;
  std::mutex mu_;
  std::condition_variable came_;
  std::deque<Queued> queue_;
  std::map<uint64_t, Done> pending_;  // by action
  uint64_t next_action_ = 1;

  std::thread script_;
  std::atomic<bool> stop_script_ = false;
};

// The service that the name asks for: "loopback" only for automation, "0" for none, else the
// system's, if it has one.
std::unique_ptr<CallService> MakeCallService(std::string_view name, bool automation,
                                             uint32_t platform);

// What the host can offer with this service, or with none.
uint64_t CallsCapabilities(const CallService* service);

}  // namespace game_runtime
