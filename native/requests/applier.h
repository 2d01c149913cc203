// Carries out what the core asks of the host.
//
// Requests are applied in the order in which the core made them. One that expects an answer
// gets it as a raw input record with its number, in the batch that goes to the core next.
// Main thread only.
#pragma once

#include <SDL3/SDL.h>

#include <cstdint>
#include <functional>
#include <string>
#include <utility>
#include <vector>

#include "api/include/game_api.h"
#include "native/input/raw_batch.h"
#include "native/requests/cursor.h"
#include "native/requests/device_requests.h"
#include "native/requests/file_dialogs.h"
#include "native/requests/kept_requests.h"
#include "native/sdl_ptr.h"

namespace game_runtime {

class HostRequestApplier {
 public:
  // Draws the current frame and gives its pixels; false when it cannot.
  using ReadPixels = std::function<bool(const SDL_Rect&, std::vector<uint8_t>&)>;

  // The window may be null and come later. The capabilities are those offered to the core:
  // a request for another one is ignored.
  HostRequestApplier(SDL_Window* window, uint64_t capabilities, DeviceRequests devices = {});
  ~HostRequestApplier();

  void SetWindow(SDL_Window* window) { window_ = window; }
  void SetBackground(bool background) { background_ = background; }
  void SetReadback(ReadPixels readback) { readback_ = std::move(readback); }
  // The same for the window on another display.
  void SetExternalReadback(ReadPixels readback) { external_readback_ = std::move(readback); }
  // Shows a framebuffer on another display, or with display 0 in the window again.
  void SetSurfaceDisplay(std::function<void(uint32_t surface, uint32_t display)> show) {
    surface_display_ = std::move(show);
  }
  // Takes the injected records that no event can carry, and themes before their event.
  void SetInsetsInjector(std::function<void(const GameRawInputV1&)> injector) {
    insets_injector_ = std::move(injector);
  }
  void SetFolderDialog(FolderDialog dialog) { dialogs_.SetDialog(std::move(dialog)); }

  // Takes all requests of the core and applies or keeps them; false when the core fails.
  bool Drain(uint64_t game, RawInputBatch& batch);

  // Adds the answers that have come in the meantime.
  void CollectAnswers(RawInputBatch& batch) {
    dialogs_.Collect(batch);
    devices_.Collect(batch);
  }

  // Applies what was kept and can be done now; gives their number.
  size_t ApplyKept(RawInputBatch& batch);

  bool Background() const { return background_; }
  bool QuitRequested() const { return quit_requested_; }
  int32_t ExitStatus() const { return exit_status_; }
  size_t Drained() const { return drained_; }  // by the last Drain
  const KeptHostRequests& Kept() const { return kept_; }
  bool TakeRedraw() { return std::exchange(redraw_, false); }

  void Handle(const GameHostRequestV1& request, std::span<const uint8_t> payloads,
              RawInputBatch& batch);

 private:
  void Apply(const GameHostRequestV1& request, std::span<const uint8_t> payload,
             RawInputBatch& batch);
  // True when it was such a request.
  bool ApplyToWindow(const GameHostRequestV1& request, std::span<const uint8_t> payload);
  bool ApplyToInput(const GameHostRequestV1& request, std::span<const uint8_t> payload);
  bool Has(uint64_t capabilities) const { return capabilities_ & capabilities; }

  void ShowWindow(bool show);
  void SetFullscreen(const GameHostRequestV1& request);
  void SetTextInput(const GameHostRequestV1& request);
  void GetClipboard(uint32_t id, RawInputBatch& batch);
  void Inject(std::span<const uint8_t> bytes);
  void Readback(const GameHostRequestV1& request, RawInputBatch& batch);

  SDL_Window* window_;
  uint64_t capabilities_;
  PointerShape pointer_;
  KeptHostRequests kept_;
  FileDialogService dialogs_;
  DeviceRequests devices_;
  ReadPixels readback_, external_readback_;
  std::function<void(uint32_t, uint32_t)> surface_display_;
  std::function<void(const GameRawInputV1&)> insets_injector_;

  std::vector<GameHostRequestV1> requests_;  // kept for their memory
  std::vector<uint8_t> payload_;
  std::vector<Allocated<char>> injected_;  // texts that events point at

  bool background_ = false;
  bool placed_ = false;  // the window has a position, or has been shown
  bool redraw_ = false;
  bool quit_requested_ = false;
  int32_t exit_status_ = 0;
  size_t drained_ = 0;
};

}  // namespace game_runtime
