// Systems tell of these things in different ways, some not at all, so the host asks in every
// frame and compares; only SDL's theme comes as an event.
//
// Rectangles are rounded inward: a pixel that is partly hidden is not safe. A hundredth of a
// pixel of tolerance keeps a whole number whole that a scale has blurred.

#include "native/input/reporters.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>

#include "base/numbers.h"
#include "native/geometry.h"
#include "native/sdl_ptr.h"

namespace game_runtime {
namespace {

// The flags that a fold may carry. Both directions of the conversion mask with them, so stray bits
// reach neither a FoldState nor a record.
constexpr uint32_t kFoldFlags =
    GAME_RAW_FLAG_FOLD_HALF_OPENED | GAME_RAW_FLAG_FOLD_SEPARATING | GAME_RAW_FLAG_FOLD_VERTICAL;

// Zero, negative and NaN all become 1, because the comparison is false for each of them. A missing
// density or scale thus counts as unscaled.
float Positive(float value) { return value > 0 ? value : 1; }

}  // namespace

// The sizes in a record are unsigned: a negative one must become 0 first, or the conversion would
// wrap it to a huge number.
void SetRect(GameRawInputV1& record, const PixelRect& rect) {
  record.x = float(rect.x);
  record.y = float(rect.y);
  record.width = uint32_t(std::max(rect.w, 0));
  record.height = uint32_t(std::max(rect.h, 0));
}

PixelRect RectOf(const GameRawInputV1& record) {
  return {base::saturate<int32_t>(record.x), base::saturate<int32_t>(record.y),
          int32_t(record.width), int32_t(record.height)};
}

// ---- the safe area ----

PixelRect ToPixels(const SDL_Rect& rect, float density, int width, int height) {
  // A density of 0 counts as 1. Negative window sizes become 0, since std::clamp needs a lower
  // bound that is not above the upper one.
  density = Positive(density);
  width = std::max(width, 0);
  height = std::max(height, 0);
  // With density 1.5, a left edge at 11 is 16.5 pixels and goes up to 17; a right edge at 311 is
  // 466.5 and goes down to 466. That leaves a width of 449.
  auto up = [&](int edge) { return base::saturate<int>(std::ceil(float(edge) * density - 0.01f)); };
  auto down = [&](int from, int size) {
    return base::saturate<int>(std::floor((float(from) + float(size)) * density + 0.01f));
  };
  // The near edges are cut first, because they are the lower bounds for the far ones below. So no
  // size is negative: an area wholly beyond the right side gets the left edge at width, and a
  // width of 0.
  const int left = std::clamp(up(rect.x), 0, width), top = std::clamp(up(rect.y), 0, height);
  return {left, top, std::clamp(down(rect.x, rect.w), left, width) - left,
          std::clamp(down(rect.y, rect.h), top, height) - top};
}

PixelRect WindowSafeArea(SDL_Window* window) {
  int width = 0, height = 0;
  SDL_GetWindowSizeInPixels(window, &width, &height);
  SDL_Rect safe;
  // No answer, or an empty area, counts as nothing hidden: the whole window, already in pixels,
  // needs no conversion.
  if (!SDL_GetWindowSafeArea(window, &safe) || safe.w <= 0 || safe.h <= 0)
    return {0, 0, width, height};
  return ToPixels(safe, PixelDensity(window), width, height);
}

// ---- the soft keyboard and the fold ----

SoftKeyboardState WindowSoftKeyboard(SDL_Window* window) {
  // SDL is asked only whether the keyboard is there, so the frame stays empty; only automation
  // fills it in.
  return {.shown = window && SDL_ScreenKeyboardShown(window)};
}

void FillRecord(const SoftKeyboardState& keyboard, GameRawInputV1& record) {
  // A hidden keyboard leaves the record without flags or place, even when the state still holds a
  // frame.
  if (!keyboard.shown) return;
  record.flags = GAME_RAW_FLAG_DOWN;
  SetRect(record, keyboard.frame);
}

FoldState FoldFromRecord(const GameRawInputV1& record) {
  // Without the down flag there is no fold, and the rest of the record is ignored but for its
  // display.
  if (!(record.flags & GAME_RAW_FLAG_DOWN)) return {.display = record.button};
  return {true, record.flags & kFoldFlags, RectOf(record), record.button};
}

// The display is written before the test, so a record that tells of no fold still names it.
void FillRecord(const FoldState& fold, GameRawInputV1& record) {
  record.button = fold.display;
  if (!fold.present) return;
  record.flags = (fold.flags & kFoldFlags) | GAME_RAW_FLAG_DOWN;
  SetRect(record, fold.area);
}

// The base starts with no source, as window_ is not set until the base is built. Override must
// then install one before the first Initial or Poll, since calling an empty std::function throws.
FoldReporter::FoldReporter(SDL_Window* window) : StateReporter(nullptr), window_(window) {
  Override({});
}

// Hides the base's Override, which would report display 0 as it stands. Here 0 is looked up anew
// at each call of the source, so a window that moves to another display is news even when the fold
// stays the same.
void FoldReporter::Override(const FoldState& state) {
  source_ = [window = window_, state] {
    FoldState fold = state;
    if (!fold.display && window) fold.display = SDL_GetDisplayForWindow(window);
    return fold;
  };
}

// ---- the theme ----

bool ParseTheme(std::string_view text, SDL_SystemTheme& theme) {
  // The match is exact, with lower case only. On failure theme keeps its old value.
  for (auto [name, value] :
       {std::pair("light", SDL_SYSTEM_THEME_LIGHT), std::pair("dark", SDL_SYSTEM_THEME_DARK),
        std::pair("unknown", SDL_SYSTEM_THEME_UNKNOWN)})
    if (text == name) {
      theme = value;
      return true;
    }
  return false;
}

uint32_t ThemeFlags(SDL_SystemTheme theme) {
  switch (theme) {
    case SDL_SYSTEM_THEME_LIGHT:
      return GAME_RAW_FLAG_THEME_LIGHT;
    case SDL_SYSTEM_THEME_DARK:
      return GAME_RAW_FLAG_THEME_DARK;
    default:
      return 0;
  }
}

SDL_SystemTheme ThemeFromFlags(uint32_t flags) {
  // The flags must equal those of one theme exactly. None, both together or any extra bit give the
  // unknown theme.
  for (SDL_SystemTheme theme : {SDL_SYSTEM_THEME_LIGHT, SDL_SYSTEM_THEME_DARK})
    if (flags == ThemeFlags(theme)) return theme;
  return SDL_SYSTEM_THEME_UNKNOWN;
}

bool SystemThemeReporter::Translate(const SDL_Event& event, RawInputBatch& batch) {
  if (event.type != SDL_EVENT_SYSTEM_THEME_CHANGED) return false;
  // The record takes the time of the event, not the time at which it is handled.
  Report(event.common.timestamp, batch);
  return true;
}

void SystemThemeReporter::Report(uint64_t timestamp_ns, RawInputBatch& batch) {
  // An override wins over the system, yet a change event still adds a record, then with the
  // overridden theme.
  batch.Add(GAME_RAW_SYSTEM_THEME, timestamp_ns).flags =
      ThemeFlags(override_ ? *override_ : SDL_GetSystemTheme());
  batch.Bound();
}

// ---- other displays ----

std::vector<ExternalDisplayInfo> SdlExternalDisplays(SDL_Window* window) {
  std::vector<ExternalDisplayInfo> displays;
  const SDL_DisplayID own = SDL_GetDisplayForWindow(window);
  // SDL hands over an array that ends in 0 and belongs to the caller. It is null on failure, which
  // the loop takes as an empty list.
  Allocated<SDL_DisplayID> ids(SDL_GetDisplays(nullptr));
  for (const SDL_DisplayID* id = ids.get(); id && *id; ++id) {
    // The display that the window is on is not an external one. A display without a usable mode is
    // left out as well, and so looks unplugged to Poll.
    const SDL_DisplayMode* mode = *id == own ? nullptr : SDL_GetDesktopDisplayMode(*id);
    if (!mode || mode->w <= 0 || mode->h <= 0) continue;
    const float density = Positive(mode->pixel_density);
    // A mode's size times its density gives pixels; adding 0.5 before the cast rounds to the
    // nearest, so 1920.4 becomes 1920 and 1919.6 too.
    displays.push_back({.id = *id,
                        .width = int32_t(0.5f + float(mode->w) * density),
                        .height = int32_t(0.5f + float(mode->h) * density),
                        .pixel_density = density,
                        .display_scale = Positive(SDL_GetDisplayContentScale(*id))});
  }
  return displays;
}

void ExternalDisplayReporter::Inject(const GameRawInputV1& record) {
  // SDL gives no display the number 0.
  if (!record.button) return;
  // Erasing first serves both cases: a record with the down flag replaces the old entry, one
  // without it just unplugs the display.
  injected_.erase(record.button);
  if (record.flags & GAME_RAW_FLAG_DOWN)
    injected_[record.button] = {record.button,
                                int32_t(record.width),
                                int32_t(record.height),
                                Positive(record.pixel_density),
                                Positive(record.display_scale),
                                true};
}

// Compares the displays of now with those last reported. New and changed ones get a record with
// the down flag, then those that are gone get one with only their number.
bool ExternalDisplayReporter::Poll(RawInputBatch& batch) {
  Displays current = injected_;  // they come before SDL's of the same number
  for (const ExternalDisplayInfo& display : SdlExternalDisplays(window_))
    current.emplace(display.id, display);

  auto report = [&](uint32_t id) -> GameRawInputV1& {
    GameRawInputV1& record = batch.Add(GAME_RAW_EXTERNAL_DISPLAY, SDL_GetTicksNS());
    record.button = id;
    return record;
  };
  bool news = false;
  for (const auto& [id, display] : current) {
    // Find looks in reported_, which still holds the last answer until the end of this method.
    const ExternalDisplayInfo* known = Find(id);
    if (known && *known == display) continue;
    fmt::print(stderr, "External display {}: {}x{} pixels{}\n", id, display.width, display.height,
               display.injected ? " (automation)" : "");
    GameRawInputV1& record = report(id);
    SetRect(record, {0, 0, display.width, display.height});
    record.flags = GAME_RAW_FLAG_DOWN;
    record.pixel_density = display.pixel_density;
    record.display_scale = display.display_scale;
    news = true;
  }
  for (const auto& [id, display] : reported_) {
    if (current.contains(id)) continue;
    fmt::print(stderr, "External display {}: gone\n", id);
    report(id);
    news = true;
  }
  if (news) batch.Bound();
  // Must come after both loops, which compare with the old map. It happens without news too, so a
  // pointer from Find is good only until the next Poll.
  reported_ = std::move(current);
  return news;
}

const ExternalDisplayInfo* ExternalDisplayReporter::Find(uint32_t id) const {
  auto found = reported_.find(id);
  return found == reported_.end() ? nullptr : &found->second;
}

// ---- the safe area in the viewport ----

SDL_Rect WindowSafePoints(SDL_Window* window) {
  SDL_Rect safe{};
  if (window && SDL_GetWindowSafeArea(window, &safe) && safe.w > 0 && safe.h > 0) return safe;
  // The failed call may have written something, or the area was empty, so start anew. Without a
  // window the result stays empty, which VirtualSafeArea turns into the whole viewport.
  safe = {};
  if (window) SDL_GetWindowSize(window, &safe.w, &safe.h);
  return safe;
}

VirtualRect VirtualSafeArea(const SDL_Rect& area, const ToViewport& convert, int width,
                            int height) {
  float left, top, right, bottom;
  // Only the top left and bottom right corners are converted. If either fails, the four edges may
  // be unset and must not be read.
  if (area.w < 1 || area.h < 1 || !convert || !convert(float(area.x), float(area.y), &left, &top) ||
      !convert(float(area.x) + float(area.w), float(area.y) + float(area.h), &right, &bottom))
    return {0, 0, width, height};
  return SafeRectInVirtual(left, top, right, bottom, width, height);
}

VirtualRect SafeRectInVirtual(float left, float top, float right, float bottom, int width,
                              int height) {
  const VirtualRect whole{0, 0, width, height};
  // A NaN passes through std::clamp, and its cast to int would be undefined.
  for (float edge : {left, top, right, bottom})
    if (!std::isfinite(edge)) return whole;
  auto up = [](double edge, int end) {
    // Cutting comes before the cast, as an edge like 1e30 fits no int. The ends must not be
    // negative, or the bounds would be the wrong way round.
    return int(std::clamp(std::ceil(edge - 0.01), 0., double(end)));
  };
  auto down = [](double edge, int end) {
    return int(std::clamp(std::floor(edge + 0.01), 0., double(end)));
  };
  const int x = up(left, width), y = up(top, height);
  // Edges at 10.2 and 600.9 become 11 and 600, a width of 589.
  const VirtualRect safe{x, y, down(right, width) - x, down(bottom, height) - y};
  // Edges in the wrong order, such as 300 and 200, give a negative size and so the whole viewport.
  return safe.w > 0 && safe.h > 0 ? safe : whole;
}

bool VirtualSafeAreaReporter::Poll(GameLifecycleV1& event) {
  const VirtualRect now = source_ ? source_() : VirtualRect();
  // An area without width or height is skipped and not remembered. If the old area then returns,
  // it is no news.
  if (!now.w || !now.h || now == last_) return false;
  last_ = now;
  // The event has no fields of its own for the position: x and y travel in reserved.
  event = {.struct_size = sizeof event,
           .kind = GAME_LIFECYCLE_SAFE_AREA,
           .viewport_width = uint32_t(now.w),
           .viewport_height = uint32_t(now.h),
           .reserved = {uint32_t(now.x), uint32_t(now.y)}};
  return true;
}

}  // namespace game_runtime
