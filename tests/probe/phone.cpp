#include "tests/probe/phone.h"

#include <algorithm>
#include <cmath>

#include "base/task.h"

namespace probe {

using namespace std::chrono_literals;

constexpr uint32_t kRate = 16000;

Phone::Phone(bool answers, Log log)
    : answers_(answers), log_(std::move(log)), task_(base::spawn("phone", [this] { run(); })) {}

Phone::~Phone() {
  stop_ = true;
  task_.join();
}

void Phone::Dial(const std::string& handle) {
  ++call_.bytes[15];
  if (auto calls = runtime::CurrentCallsHost())
    check("StartOutgoing", calls->StartOutgoing({call_, handle, "Probe"}));
}

void Phone::HangUp() {
  if (auto calls = runtime::CurrentCallsHost())
    check("ReportEnded", calls->ReportEnded(call_, runtime::CallEndRemote));
}

void Phone::run() {
  while (!stop_) {
    sing();
    auto calls = runtime::CurrentCallsHost();
    auto event = calls ? calls->NextEvent(5ms) : runtime::ErrWithdrawn;
    if (!event)
      std::this_thread::sleep_for(5ms);
    else if (*event)
      handle(*calls, **event);
  }
  putdown();
}

void Phone::handle(runtime::CallsHost& calls, const runtime::CallEvent& event) {
  log_("CallEvent", {{"kind", String(event.Kind)},
                     {"uuid", event.UUID.String()},
                     {"action", event.Action},
                     {"value", event.Value},
                     {"payload", event.Payload}});
  if (event.Kind == runtime::CallEventAudioActivated) pickup();
  if (event.Kind == runtime::CallEventAudioDeactivated) putdown();
  if (event.Action && answers_) check("Fulfil", calls.Fulfil(event.Action));
}

void Phone::pickup() {
  putdown();
  voice_ = runtime::CurrentVoiceHost();
  if (!voice_) return;
  runtime::Err err = voice_->Open({.Rate = kRate, .Playback = 200ms, .Capture = 200ms});
  check("Open", err);
  if (err) voice_ = nullptr;
}

void Phone::sing() {
  if (!voice_) return;
  float samples[kRate / 50];
  for (size_t i = 0; i < std::size(samples); ++i)
    samples[i] = 0.5f * float(std::sin(2 * M_PI * 440 / kRate * double(sung_ + i)));
  sung_ += voice_->Play(samples);
  size_t count = voice_->Capture(samples, 0s);
  heard_ += uint64_t(std::count_if(samples, samples + count, [](float s) { return s != 0; }));
}

void Phone::putdown() {
  if (!voice_) return;
  check("Close", std::exchange(voice_, nullptr)->Close());
  log_("Voice", {{"sung", std::exchange(sung_, 0)}, {"heard", std::exchange(heard_, 0)}});
}

void Phone::check(const char* what, const runtime::Err& err) {
  if (err) log_(what, {{"error", err.text()}});
}

}  // namespace probe
