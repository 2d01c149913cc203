// Requests wait in one queue until the host takes them all. A request that sets
// something (the title, the cursor, the clipboard) makes an older one for the same
// thing useless, so the older one is dropped and the new one goes to the end; a busy
// application cannot fill the queue with mouse warps.
//
// A question leaves a slot behind under its id. Answer takes the slot out under the
// lock and fills it afterwards; time-out, answer and Close may meet at the same time,
// the slot lets the first one win, and both sides hold it by a counted reference.

#include "api/runtime/host.h"

#include <algorithm>

namespace runtime {
namespace {

// About 3.15e18 nanoseconds, which still fits the signed 64-bit count that ends near 9.22e18, with
// room left for adding it to a present time.
constexpr std::chrono::nanoseconds kForever = std::chrono::hours(24 * 365 * 100);

// The thing that a request sets; 0 when it replaces nothing.
uint32_t target(HostRequestKind kind) {
  // The three cursor kinds share one value, so a reset drops a queued image and an image drops a
  // queued reset. Kinds that fall to the default stay queued side by side, such as two quits or
  // the displays of two surfaces.
  switch (kind) {
    case HostSetCursor:
    case HostResetCursor:
    case HostSetSystemCursor:
      return HostSetCursor;
    case HostSetTitle:
    case HostSetWindowSize:
    case HostSetWindowPosition:
    case HostSetMinimumSize:
    case HostSetFullscreen:
    case HostShowWindow:
    case HostWarpMouse:
    case HostSetClipboard:
    case HostSetTextInput:
    case HostSetRemoteMenu:
      return kind;
    default:
      return 0;
  }
}

}  // namespace

Err Host::SetTitle(std::string_view title) {
  return postif(CapabilityWindowControl, {.Kind = HostSetTitle, .Payload = std::string(title)});
}

Err Host::SetWindowSize(uint32_t width, uint32_t height) {
  return postif(CapabilityWindowControl,
                {.Kind = HostSetWindowSize, .Width = width, .Height = height});
}

Err Host::SetWindowPosition(int32_t x, int32_t y) {
  return postif(CapabilityWindowControl, {.Kind = HostSetWindowPosition, .X = x, .Y = y});
}

Err Host::SetMinimumSize(uint32_t width, uint32_t height) {
  return postif(CapabilityWindowControl,
                {.Kind = HostSetMinimumSize, .Width = width, .Height = height});
}

Err Host::SetFullscreen(bool on) {
  return postif(CapabilityWindowControl, {.Kind = HostSetFullscreen, .Value = on});
}

Err Host::ToggleFullscreen() {
  // Has wants both bits, so a host with window control alone gets ErrHostUnsupported.
  return postif(CapabilityPinch | CapabilityWindowControl,
                {.Kind = HostSetFullscreen, .Flags = GAME_FULLSCREEN_TOGGLE, .Value = 1});
}

Err Host::ShowWindow(bool show) {
  return postif(CapabilityWindowControl, {.Kind = HostShowWindow, .Value = show});
}

Err Host::Quit(int32_t code) {
  return postif(CapabilityWindowControl, {.Kind = HostQuit, .Value = code});
}

Err Host::SetCursorMono16(std::span<const uint8_t, 32> image, std::span<const uint8_t, 32> mask,
                          int32_t hotX, int32_t hotY) {
  // The payload is 64 bytes, the image in bytes 0 to 31 and the mask in 32 to 63. The fixed span
  // sizes make a shorter array a compile error.
  std::string payload(image.begin(), image.end());
  payload.append(mask.begin(), mask.end());
  return postif(CapabilityCursor, {.Kind = HostSetCursor,
                                   .X = hotX,
                                   .Y = hotY,
                                   .Width = 16,
                                   .Height = 16,
                                   .Format = GAME_CURSOR_FORMAT_MONO16,
                                   .Payload = std::move(payload)});
}

Err Host::ResetCursor() { return postif(CapabilityCursor, {.Kind = HostResetCursor}); }

Err Host::WarpMouse(int32_t x, int32_t y) {
  return postif(CapabilityCursor, {.Kind = HostWarpMouse, .X = x, .Y = y});
}

Err Host::SetClipboard(std::string_view text) {
  return postif(CapabilityClipboard, {.Kind = HostSetClipboard, .Payload = std::string(text)});
}

Err Host::SetTextInput(bool on) {
  return postif(CapabilityRawInput, {.Kind = HostSetTextInput, .Value = on});
}

Err Host::SetTextInputPlain(bool on) {
  // Without a soft keyboard the request goes out as ordinary text input instead of being refused.
  uint32_t flags = on && Has(CapabilitySoftKeyboard) ? GAME_TEXT_INPUT_PLAIN : 0;
  return postif(CapabilityRawInput, {.Kind = HostSetTextInput, .Flags = flags, .Value = on});
}

Err Host::SetSurfaceDisplay(uint32_t surface, uint32_t display) {
  // The display id travels in Width and the surface id in Value; game_api.h defines the fields, so
  // both sides must agree on this.
  return postif(CapabilityExternalDisplay,
                {.Kind = HostSetSurfaceDisplay, .Width = display, .Value = int32_t(surface)});
}

Err Host::SetRemoteMenuToSystem(bool on) {
  return postif(CapabilityRemote, {.Kind = HostSetRemoteMenu, .Value = on});
}

Result<std::string> Host::Clipboard(std::chrono::nanoseconds timeout) {
  Answered answer = Ask(CapabilityClipboard, {.Kind = HostGetClipboard}, timeout);
  // The host's message for a failed read is lost here; a caller who needs it uses Ask, which
  // returns the record too.
  if (answer.err) return answer.err;
  return std::move(answer.record.Payload);
}

Answered Host::Ask(uint64_t cap, HostRequest request, std::chrono::nanoseconds timeout) {
  if (!Has(cap)) return {{}, ErrHostUnsupported};
  auto slot = std::make_shared<Slot>();
  uint32_t id;
  {
    // Queueing the question and storing its slot happen under one lock. Otherwise the host could
    // take and answer the question before the slot exists, and the answer would find nobody.
    std::lock_guard lock(mu_);
    // Ids start at 1. After 4294967295 the counter wraps to 0, which is skipped because it means
    // that no answer is expected; an id whose task still waits is skipped too.
    do {
      ++lastid_;
    } while (lastid_ == 0 || waiting_.contains(lastid_));
    id = request.RequestID = lastid_;
    // The slot is stored only after the request is accepted, so a refusal leaves nothing in
    // waiting_. A closed Host is refused here as well, so no task can begin to wait after Close
    // has woken the others.
    if (Err err = queue(std::move(request))) return {{}, err};
    waiting_.emplace(id, slot);
  }

  bool forever = timeout <= timeout.zero();
  // The lock is free during the wait, since Answer and Close need it. A longer time-out is cut to
  // kForever.
  auto [end, record] = slot->wait(forever ? kForever : std::min(timeout, kForever));
  if (end == Slot::End::timeout) {
    std::lock_guard lock(mu_);
    // Only the slot goes. The request stays queued and the host may still carry it out, but its
    // answer then finds no slot. The erase does nothing when Answer has already removed the id.
    waiting_.erase(id);
    return {{}, ErrHostTimeout};
  }
  if (end == Slot::End::closed) return {{}, ErrHostClosed};
  Err err = record->Flags & RawFlagFailed ? Err(ErrHostFailed) : Err();
  return {std::move(*record), err};
}

HostState Host::State() const {
  std::lock_guard lock(mu_);
  return state_;
}

std::shared_ptr<const base::Event> Host::SystemThemeChanged() {
  // The event serves for one change: SetSystemTheme sets it and lets it go, and the next call
  // makes a new one. Get the event before reading State, or a change between the two calls is
  // missed.
  std::lock_guard lock(mu_);
  if (!themechanged_) themechanged_ = std::make_shared<base::Event>();
  return themechanged_;
}

Err Host::Post(HostRequest request) {
  std::lock_guard lock(mu_);
  return queue(std::move(request));
}

Err Host::postif(uint64_t cap, HostRequest request) {
  return Has(cap) ? Post(std::move(request)) : Err(ErrHostUnsupported);
}

Err Host::queue(HostRequest&& request) {
  if (closed_) return ErrHostClosed;

  auto old = queue_.end();
  if (uint32_t thing = target(request.Kind)) {
    // The search runs from the newest request back, so a clipboard text set before a queued read
    // is never reached and the read still sees it.
    for (auto at = queue_.end(); at != queue_.begin();) {
      --at;
      // A task that asked for the clipboard wants what was set before it asked.
      if (thing == HostSetClipboard && at->Kind == HostGetClipboard) break;
      if (target(at->Kind) != thing) continue;
      old = at;
      break;
    }
  }

  bool replaces = old != queue_.end();
  // The old payload is subtracted before the limit is checked, so replacing 8 MiB by 5 bytes works
  // in a full queue. Nothing has changed yet at this point, and a refused request leaves the older
  // one queued.
  size_t bytes = bytes_ + request.Payload.size() - (replaces ? old->Payload.size() : 0);
  if (bytes > MaxHostRequestBytes || (!replaces && queue_.size() == MaxHostRequests))
    return ErrHostQueueFull;
  if (replaces) queue_.erase(old);
  queue_.push_back(std::move(request));
  bytes_ = bytes;
  return {};
}

Taken Host::Take(size_t maxCount, size_t maxBytes) {
  std::lock_guard lock(mu_);
  // Count and bytes are noted before the swap, so a caller whose limits were too small learns what
  // it needs. An empty queue fits limits of zero.
  Taken taken{{}, queue_.size(), bytes_, maxCount >= queue_.size() && maxBytes >= bytes_};
  if (taken.ok) {
    taken.requests.swap(queue_);
    bytes_ = 0;
  }
  return taken;
}

bool Host::Answer(RawInput&& record) {
  std::shared_ptr<Slot> slot;
  {
    std::lock_guard lock(mu_);
    auto at = waiting_.find(record.RequestID);
    if (at == waiting_.end()) return false;
    // Taking the slot out means a second answer with the same id finds nothing. The local
    // reference keeps the slot alive even if the waiting task leaves meanwhile.
    slot = std::move(at->second);
    waiting_.erase(at);
  }
  return slot->put(record);
}

void Host::SetSystemTheme(SystemTheme theme) {
  std::lock_guard lock(mu_);
  // A repeated report of the same theme must not wake the tasks that wait for a change.
  if (theme == state_.Theme) return;
  state_.Theme = theme;
  if (themechanged_) themechanged_->set();
  themechanged_ = nullptr;
}

void Host::RecordInsets(const RawInput& event) {
  std::lock_guard lock(mu_);
  switch (event.Kind) {
    case RawSafeArea:
      state_.SafeArea = event.Rect();
      break;
    case RawSoftKeyboard:
      state_.KeyboardShown = event.Down();
      state_.Keyboard = event.Rect();
      break;
    case RawFold:
      state_.Fold = event.Fold();
      break;
    case RawExternalDisplay:
      if (event.Down()) {
        // Button holds the display's id. A second report for a connected display overwrites the
        // first, and removing an unknown id does nothing.
        state_.Displays[event.Button] = event.ExternalDisplay();
      } else {
        state_.Displays.erase(event.Button);
      }
      break;
    default:
      break;
  }
}

void Host::Close() {
  std::lock_guard lock(mu_);
  closed_ = true;
  // Requests not yet taken are dropped, a queued quit among them.
  for (auto& [id, slot] : waiting_) slot->close();
  waiting_.clear();
  queue_.clear();
  bytes_ = 0;
}

}  // namespace runtime
