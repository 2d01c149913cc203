// What the core wants to know of the window besides its size: the part that no notch or
// corner hides, a keyboard on the screen, a fold, the system's theme, other displays.
//
// Each reporter asks its source, and adds a record to the batch when the answer is new.
// Automation may take the place of the source, for the rest of the run. Main thread only.
#pragma once

#include <SDL3/SDL.h>

#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <string_view>
#include <vector>

#include "api/include/game_api.h"
#include "native/input/raw_batch.h"
#include "native/render/external_display.h"

namespace game_runtime {

struct PixelRect {  // in window pixels
  int32_t x = 0, y = 0, w = 0, h = 0;
  bool operator==(const PixelRect&) const = default;
};
void SetRect(GameRawInputV1& record, const PixelRect& rect);
PixelRect RectOf(const GameRawInputV1& record);

// ---- states that are reported when they change ----

template <class State, uint32_t kKind>
class StateReporter {
 public:
  using Source = std::function<State()>;

  void Initial(RawInputBatch& batch) { Report(source_(), batch); }
  bool Poll(RawInputBatch& batch) {  // true when there was news
    State now = source_();
    if (last_ == now) return false;
    Report(now, batch);
    return true;
  }
  void Override(const State& state) {
    source_ = [state] { return state; };
  }

 protected:
  explicit StateReporter(Source source) : source_(std::move(source)) {}
  Source source_;

 private:
  void Report(const State& state, RawInputBatch& batch) {
    FillRecord(state, batch.Add(kKind, SDL_GetTicksNS()));
    batch.Bound();
    last_ = state;
  }
  std::optional<State> last_;  // reported
};

// The safe area.
PixelRect WindowSafeArea(SDL_Window* window);
// From window units, rounded inward and cut to the window.
PixelRect ToPixels(const SDL_Rect& rect, float density, int width, int height);
inline void FillRecord(const PixelRect& area, GameRawInputV1& record) { SetRect(record, area); }

struct SafeAreaReporter : StateReporter<PixelRect, GAME_RAW_SAFE_AREA> {
  explicit SafeAreaReporter(SDL_Window* window)
      : StateReporter([window] { return WindowSafeArea(window); }) {}
};

struct SoftKeyboardState {
  bool shown = false;
  PixelRect frame;
  bool operator==(const SoftKeyboardState&) const = default;
};
SoftKeyboardState WindowSoftKeyboard(SDL_Window* window);
void FillRecord(const SoftKeyboardState& keyboard, GameRawInputV1& record);

struct SoftKeyboardReporter : StateReporter<SoftKeyboardState, GAME_RAW_SOFT_KEYBOARD> {
  explicit SoftKeyboardReporter(SDL_Window* window)
      : StateReporter([window] { return WindowSoftKeyboard(window); }) {}
};

struct FoldState {
  bool present = false;
  uint32_t flags = 0;  // GAME_RAW_FLAG_FOLD_*
  PixelRect area;
  uint32_t display = 0;  // SDL's
  bool operator==(const FoldState&) const = default;
};
FoldState FoldFromRecord(const GameRawInputV1& record);
void FillRecord(const FoldState& fold, GameRawInputV1& record);

class FoldReporter : public StateReporter<FoldState, GAME_RAW_FOLD> {
 public:
  explicit FoldReporter(SDL_Window* window);  // no desktop folds
  void Override(const FoldState& state);      // display 0: where the window is

 private:
  SDL_Window* window_;
};

// ---- the theme ----

bool ParseTheme(std::string_view text, SDL_SystemTheme& theme);  // "light", "dark", "unknown"
uint32_t ThemeFlags(SDL_SystemTheme theme);
SDL_SystemTheme ThemeFromFlags(uint32_t flags);

// SDL says when it changes, so every change is reported.
class SystemThemeReporter {
 public:
  void Initial(RawInputBatch& batch) { Report(SDL_GetTicksNS(), batch); }
  bool Translate(const SDL_Event& event, RawInputBatch& batch);
  void Override(SDL_SystemTheme theme) { override_ = theme; }

 private:
  void Report(uint64_t timestamp_ns, RawInputBatch& batch);
  std::optional<SDL_SystemTheme> override_;
};

// ---- other displays ----

std::vector<ExternalDisplayInfo> SdlExternalDisplays(SDL_Window* window);

class ExternalDisplayReporter {
 public:
  explicit ExternalDisplayReporter(SDL_Window* window) : window_(window) {}
  bool Poll(RawInputBatch& batch);                     // true when there was news
  void Inject(const GameRawInputV1& record);           // plugs a display in, or out
  const ExternalDisplayInfo* Find(uint32_t id) const;  // as reported; none when it is gone

 private:
  using Displays = std::map<uint32_t, ExternalDisplayInfo>;
  SDL_Window* window_;
  Displays injected_, reported_;
};

// ---- the safe area of a core that draws in the viewport ----

struct VirtualRect {  // in viewport coordinates
  int32_t x = 0, y = 0, w = 0, h = 0;
  bool operator==(const VirtualRect&) const = default;
};

// Window units to viewport coordinates; false when that is not possible.
using ToViewport = std::function<bool(float x, float y, float* viewport_x, float* viewport_y)>;

// In window units; the whole window when the system names no safe area.
SDL_Rect WindowSafePoints(SDL_Window* window);
// Rounded inward; the whole viewport when nothing sensible is left.
VirtualRect VirtualSafeArea(const SDL_Rect& area, const ToViewport& convert, int width, int height);
VirtualRect SafeRectInVirtual(float left, float top, float right, float bottom, int width,
                              int height);

class VirtualSafeAreaReporter {
 public:
  explicit VirtualSafeAreaReporter(std::function<VirtualRect()> source)
      : source_(std::move(source)) {}
  bool Poll(GameLifecycleV1& event);  // true when the event is to be sent

 private:
  std::function<VirtualRect()> source_;
  VirtualRect last_;  // reported; an empty one never is
};

}  // namespace game_runtime
