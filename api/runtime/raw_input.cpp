// What a raw input record may hold, and how it reads.
//
// Records come from outside, so every one is checked before anything acts on it.
// Most rules say which flags a kind may carry, which of them exclude each other, and
// what its payload is: one line a kind in the table below. What is left (numbers in
// range, sizes that belong together) follows as code.

#include "api/runtime/raw_input.h"

#include <array>
#include <cmath>

#include "base/numbers.h"
#include "base/text.h"

namespace runtime {
namespace {

// What the payload is when no message flag is set.
enum class Holds : uint8_t {
  anything,
  nothing,
  text,
  pixels,  // width * height * 4 bytes, or a message
  depths,  // width * height * 2 bytes, or a message
};

struct Rules {
  uint32_t flags;  // may be set
  uint32_t one;    // at most one of these
  Holds payload;
  uint32_t message;  // with one of these flags the payload is a message, a text
};

// These flags may come together in any mix, since the rows that use this set exclude nothing.
constexpr uint32_t kPlain = RawFlagDown | RawFlagRepeat | RawFlagFailed;
constexpr uint32_t kMouse = kPlain | RawFlagTouchMouse;
constexpr uint32_t kStatus =
    RawFlagFailed | RawFlagCancelled | RawFlagUnsupported | RawFlagBusy | RawFlagNotNeeded;
// Down and Repeat are allowed but say nothing of the outcome, so the rows exclude only the flags
// of kStatus from each other.
constexpr uint32_t kFile = kStatus | RawFlagDown | RawFlagRepeat;
constexpr uint32_t kDevice = RawFlagFailed | RawFlagUnsupported | RawFlagBusy | RawFlagDenied;
constexpr uint32_t kTheme = RawFlagThemeLight | RawFlagThemeDark;
constexpr uint32_t kTouch = RawFlagDown | RawFlagCancelled | RawFlagTouchMotion;
constexpr uint32_t kMotion = RawFlagDown | RawFlagTouchMotion;
constexpr uint32_t kFold = RawFlagFoldHalfOpened | RawFlagFoldSeparating | RawFlagFoldVertical;

// The kind is the index, so the rows must stand in the order of RawInputKind. Row 0 belongs to no
// kind. A missing row would shift those after it and leave the last one empty, which allows no
// flags and takes any payload.
constexpr std::array<Rules, RawTorch + 1> kRules = {{
    {},
    {kPlain, 0, Holds::anything, 0},                                 // RawKey
    {kPlain, 0, Holds::text, 0},                                     // RawText
    {kMouse, 0, Holds::anything, 0},                                 // RawMouseMotion
    {kMouse, 0, Holds::anything, 0},                                 // RawMouseButton
    {kMouse, 0, Holds::anything, 0},                                 // RawMouseWheel
    {kPlain, 0, Holds::anything, 0},                                 // RawFocus
    {kPlain, 0, Holds::anything, 0},                                 // RawWindowResized
    {kPlain, 0, Holds::anything, 0},                                 // RawDisplayScale
    {kPlain, 0, Holds::text, 0},                                     // RawClipboard
    {kPlain, 0, Holds::anything, 0},                                 // RawCloseRequested
    {kPlain, 0, Holds::pixels, RawFlagFailed},                       // RawReadback
    {kFile, kStatus, Holds::text, 0},                                // RawFolderChosen
    {kFile, kStatus, Holds::anything, RawFlagFailed},                // RawBookmarkCreated
    {kFile | RawFlagStale, kStatus | RawFlagStale, Holds::text, 0},  // RawBookmarkResolved
    {kTheme, kTheme, Holds::nothing, 0},                             // RawSystemTheme
    {kTouch, kTouch, Holds::nothing, 0},                             // RawTouch
    {0, 0, Holds::nothing, 0},                                       // RawSafeArea
    {RawFlagDown, 0, Holds::nothing, 0},                             // RawSoftKeyboard
    {0, 0, Holds::text, 0},                                          // RawTextEditing
    {kMotion, kMotion, Holds::nothing, 0},                           // RawPinch
    {RawFlagDown | kFold, 0, Holds::nothing, 0},                     // RawFold
    {RawFlagDown, 0, Holds::nothing, 0},                             // RawExternalDisplay
    {kMotion, kMotion, Holds::nothing, 0},                           // RawRemote
    {kDevice, kDevice, Holds::text, 0},                              // RawNotified
    {kDevice, kDevice, Holds::text, 0},                              // RawLocation
    {kDevice, kDevice, Holds::text, 0},                              // RawCameras
    {kDevice, kDevice, Holds::pixels, kDevice},                      // RawPhoto
    {kDevice, kDevice, Holds::depths, kDevice},                      // RawDepth
    {kDevice, kDevice, Holds::text, 0},                              // RawSensors
    {kDevice, kDevice, Holds::text, 0},                              // RawSensor
    {kDevice, kDevice, Holds::text, 0},                              // RawTorch
}};

bool payloadfits(const RawInput& e, const Rules& rules) {
  // The product of two sides fits 64 bits, but not always four times that.
  auto holds = [&](size_t each) {
    // For 2 x 2 pixels, 16 bytes give 16 / 4 = 4 and fit. The remainder must be checked too, since
    // 17 / 4 is also 4.
    return e.Payload.size() % each == 0 && uint64_t(e.Width) * e.Height == e.Payload.size() / each;
  };
  // Comes before the kind's own rule: a photo that was denied brings a text and no pixels, so its
  // size must not be compared with the sides.
  if (e.Flags & rules.message) return base::validutf8(e.Payload);
  switch (rules.payload) {
    case Holds::anything:
      return true;
    case Holds::nothing:
      return e.Payload.empty();
    case Holds::text:
      return base::validutf8(e.Payload);
    case Holds::pixels:
      return holds(4);
    case Holds::depths:
      return holds(2);
  }
  return false;
}

bool wholeposition(const RawInput& e) {
  // Below 2^31 the value fits an int32_t, so area changes nothing in it. 10 passes; 10.5 and -1 do
  // not.
  auto whole = [](float v) { return v >= 0 && v < 0x1p31f && v == std::trunc(v); };
  return whole(e.X) && whole(e.Y);
}

// Needs finite numbers, which ValidateRawInput makes sure of first. Kinds without a case have no
// rule here.
bool numbersfit(const RawInput& e) {
  switch (e.Kind) {
    case RawTouch:
      return e.Button >= 1 && e.Button <= TouchMaxFingers;
    case RawSafeArea:
    case RawSoftKeyboard:
      return wholeposition(e);
    case RawPinch:
      // The scale of the pinch, which must be above zero at its end as well.
      return e.WheelY > 0;
    case RawFold:
      if (e.Down()) return wholeposition(e);
      // Without a fold nothing may describe one, not even a flag. Button is left out because it
      // still names the display.
      return e.Flags == 0 && e.X == 0 && e.Y == 0 && e.Width == 0 && e.Height == 0;
    case RawExternalDisplay:
      // An external display needs an ID other than 0, also when it goes away, as nothing else
      // tells which one is meant.
      if (e.Button == 0) return false;
      return e.Down() ? e.PixelDensity >= 0 && e.DisplayScale >= 0 : e.Width == 0 && e.Height == 0;
    case RawRemote:
      if (e.Button < RemoteSelect || e.Button > RemoteTouch) return false;
      // Only the touch surface can report motion; the other buttons go down or up.
      return e.Button == RemoteTouch || !(e.Flags & RawFlagTouchMotion);
    default:
      return true;
  }
}

// The sides are unsigned in the record, and the cast brings back their sign: 0xFFFFFFFF becomes
// -1, and Rect::Empty then holds.
runtime::Rect area(const RawInput& e) {
  // A host may report a side below zero.
  return {base::saturate<int32_t>(e.X), base::saturate<int32_t>(e.Y), int32_t(e.Width),
          int32_t(e.Height)};
}

}  // namespace

Err ValidateRawInput(const RawInput& e) {
  // Must come first, because the kind is the index into the table.
  if (e.Kind < RawKey || e.Kind > RawTorch) return ErrInvalidRawInput;
  const Rules& rules = kRules[e.Kind];
  uint32_t one = e.Flags & rules.one;
  // one & (one - 1) clears the lowest bit set, so anything left means two flags that exclude each
  // other: 4 & 3 is 0 and passes, 6 & 5 is 4 and fails. No flag at all passes too.
  bool flags = !(e.Flags & ~rules.flags) && !(one & (one - 1));
  // Checked for every kind, even where the kind does not use the number.
  for (float v : {e.X, e.Y, e.WheelX, e.WheelY, e.PixelDensity, e.DisplayScale})
    if (!std::isfinite(v)) return ErrInvalidRawInput;
  if (!flags || !numbersfit(e) || !payloadfits(e, rules)) return ErrInvalidRawInput;
  return {};
}

// Rests on the order of the kinds: one added between the ends of a range counts as an answer.
bool RawInput::IsAnswer() const {
  return Kind == RawClipboard || (Kind >= RawReadback && Kind <= RawBookmarkResolved) ||
         (Kind >= RawNotified && Kind <= RawTorch);
}

Rect RawInput::Rect() const {
  // Other kinds may have a position and a size too, but get an empty rectangle. The runtime:: is
  // needed because Rect alone names this method here.
  return Kind == RawSafeArea || Kind == RawSoftKeyboard ? area(*this) : runtime::Rect();
}

SystemTheme RawInput::SystemTheme() const {
  if (Kind != RawSystemTheme) return ThemeUnknown;
  // Both flags together match neither value and read as unknown, the same as none.
  uint32_t theme = Flags & kTheme;
  return theme == RawFlagThemeLight  ? ThemeLight
         : theme == RawFlagThemeDark ? ThemeDark
                                     : ThemeUnknown;
}

// Does not look at the kind, so ask only a touch. A record without flags is a finger lifted, and
// TouchNone is not returned.
TouchPhase RawInput::TouchPhase() const {
  if (Flags & RawFlagDown) return TouchDown;
  if (Flags & RawFlagTouchMotion) return TouchMotion;
  return Flags & RawFlagCancelled ? TouchCancel : TouchUp;
}

std::pair<PinchPhase, float> RawInput::Pinch() const {
  // A scale of 1 changes nothing, so a caller may multiply by it without asking for the kind.
  if (Kind != RawPinch) return {PinchNone, 1};
  return {Flags & RawFlagDown          ? PinchBegin
          : Flags & RawFlagTouchMotion ? PinchUpdate
                                       : PinchEnd,
          WheelY};
}

RemoteEvent RawInput::Remote() const {
  // The cast checks nothing; ValidateRawInput has to have passed the record for Button to be one
  // of the enum.
  return {RemoteButton(Button), Down(), (Flags & RawFlagTouchMotion) != 0, X, Y};
}

Fold RawInput::Fold() const {
  runtime::Fold fold;
  fold.Display = Button;
  // The display is set before this, so that the caller learns which screen has no fold.
  if (!Down()) return fold;
  fold.Posture = Flags & RawFlagFoldHalfOpened ? FoldHalfOpened : FoldFlat;
  fold.Separating = Flags & RawFlagFoldSeparating;
  fold.Vertical = Flags & RawFlagFoldVertical;
  fold.Area = area(*this);
  return fold;
}

ExternalDisplay RawInput::ExternalDisplay() const {
  // Only the ID is kept of a display that went away; the rest stays zero, whatever the record
  // holds.
  if (!Down()) return {.ID = Button};
  return {Button, true, Width, Height, PixelDensity, DisplayScale};
}

FileOutcome RawInput::File() const {
  // RawFlagStale is outside the mask, so a bookmark that was resolved but is stale reads as
  // FileOK. RawFlagFailed, or several flags at once, ends in the default.
  switch (Flags & kStatus) {
    case 0:
      return FileOK;
    case RawFlagCancelled:
      return FileCancelled;
    case RawFlagUnsupported:
      return FileUnsupported;
    case RawFlagBusy:
      return FileBusy;
    case RawFlagNotNeeded:
      return FileNotNeeded;
    default:
      return FileFailed;
  }
}

std::string_view String(SystemTheme theme) {
  return theme == ThemeLight ? "light" : theme == ThemeDark ? "dark" : "unknown";
}

std::string_view String(TouchPhase phase) {
  constexpr std::string_view names[] = {"none", "down", "motion", "up", "cancel"};
  // The names follow the order of the enum, and the comparison keeps a value past its end from
  // reading outside the array.
  return phase <= TouchCancel ? names[phase] : names[TouchNone];
}

std::string_view String(FoldPosture posture) {
  return posture == FoldFlat ? "flat" : posture == FoldHalfOpened ? "half-opened" : "none";
}

}  // namespace runtime
