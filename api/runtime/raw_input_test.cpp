#include "api/runtime/raw_input.h"

#include <gtest/gtest.h>

#include <limits>

namespace runtime {
namespace {

constexpr float kNaN = std::numeric_limits<float>::quiet_NaN();
const std::string kBinary = "\xff\xfe";

TEST(RawInput, RecordsThatBreakARuleAreRefused) {
  struct Case {
    bool valid;
    const char* what;
    RawInput e;
  };
  const Case cases[] = {
      {true, "key", {.Kind = RawKey, .Flags = RawFlagDown | RawFlagRepeat}},
      {false, "kind 0", {}},
      {false, "kind 32", {.Kind = RawInputKind(32)}},
      {false, "kind far out", {.Kind = RawInputKind(0xFFFFFFFF)}},
      {false, "unknown flag", {.Kind = RawKey, .Flags = 0x10000}},
      {false, "cancelled key", {.Kind = RawKey, .Flags = RawFlagCancelled}},
      {false, "not a number", {.Kind = RawMouseMotion, .X = kNaN}},
      {true, "mouse from touch", {.Kind = RawMouseWheel, .Flags = RawFlagTouchMouse}},
      {false, "key from touch", {.Kind = RawKey, .Flags = RawFlagTouchMouse}},
      {false, "text", {.Kind = RawText, .Payload = kBinary}},
      {false, "clipboard", {.Kind = RawClipboard, .Payload = kBinary}},
      {false, "composition with a flag", {.Kind = RawTextEditing, .Flags = RawFlagDown}},

      {true, "touch cancelled", {.Kind = RawTouch, .Flags = RawFlagCancelled, .Button = 32}},
      {false, "finger 33", {.Kind = RawTouch, .Button = 33}},
      {false, "finger 0", {.Kind = RawTouch}},
      {false,
       "touch down and moved",
       {.Kind = RawTouch, .Flags = RawFlagDown | RawFlagTouchMotion, .Button = 1}},
      {true, "pinch", {.Kind = RawPinch, .Flags = RawFlagTouchMotion, .WheelY = 0.5}},
      {false, "pinch end without scale", {.Kind = RawPinch}},

      {true, "safe area", {.Kind = RawSafeArea, .X = 10, .Y = 20}},
      {false, "safe area between pixels", {.Kind = RawSafeArea, .X = 10.5}},
      {false, "safe area beyond 31 bits", {.Kind = RawSafeArea, .X = 0x1p31f}},
      {false, "safe area with a flag", {.Kind = RawSafeArea, .Flags = RawFlagDown}},
      {false,
       "keyboard left of the window",
       {.Kind = RawSoftKeyboard, .Flags = RawFlagDown, .X = -1}},
      {true, "fold gone", {.Kind = RawFold, .Button = 2}},
      {false, "fold gone with a flag", {.Kind = RawFold, .Flags = RawFlagFoldVertical}},
      {false, "fold gone with an area", {.Kind = RawFold, .Width = 1}},
      {false, "fold flag elsewhere", {.Kind = RawFocus, .Flags = RawFlagFoldVertical}},
      {false, "display 0", {.Kind = RawExternalDisplay, .Flags = RawFlagDown}},
      {false, "display gone with a size", {.Kind = RawExternalDisplay, .Button = 1, .Height = 1}},
      {false,
       "display with density below 0",
       {.Kind = RawExternalDisplay, .Flags = RawFlagDown, .Button = 1, .PixelDensity = -1}},
      {true,
       "remote touch",
       {.Kind = RawRemote, .Flags = RawFlagTouchMotion, .Button = RemoteTouch}},
      {false,
       "remote button moved",
       {.Kind = RawRemote, .Flags = RawFlagTouchMotion, .Button = RemoteMenu}},
      {false, "remote button 9", {.Kind = RawRemote, .Button = 9}},
      {true, "no theme", {.Kind = RawSystemTheme}},
      {false,
       "two themes",
       {.Kind = RawSystemTheme, .Flags = RawFlagThemeLight | RawFlagThemeDark}},

      {true,
       "stale bookmark",
       {.Kind = RawBookmarkResolved, .Flags = RawFlagStale, .Payload = "/a"}},
      {false,
       "stale and failed",
       {.Kind = RawBookmarkResolved, .Flags = RawFlagStale | RawFlagFailed}},
      {false, "stale folder", {.Kind = RawFolderChosen, .Flags = RawFlagStale}},
      {false,
       "busy and cancelled",
       {.Kind = RawFolderChosen, .Flags = RawFlagBusy | RawFlagCancelled}},
      {true, "bookmark", {.Kind = RawBookmarkCreated, .Payload = kBinary}},
      {false,
       "bookmark message",
       {.Kind = RawBookmarkCreated, .Flags = RawFlagFailed, .Payload = kBinary}},

      {true, "read-back", {.Kind = RawReadback, .Width = 1, .Height = 2, .Payload = "12345678"}},
      {true,
       "failed read-back",
       {.Kind = RawReadback, .Flags = RawFlagFailed, .Width = 1, .Height = 2}},
      {false,
       "short photo",
       {.Kind = RawPhoto, .Width = 2, .Height = 2, .Payload = std::string(15, 'x')}},
      {false,
       "photo whose size wraps to 0",
       {.Kind = RawPhoto, .Width = 1u << 31, .Height = 1u << 31}},
      {true,
       "photo denied",
       {.Kind = RawPhoto, .Flags = RawFlagDenied, .Width = 2, .Height = 2, .Payload = "no"}},
      {true, "depth", {.Kind = RawDepth, .Width = 3, .Height = 1, .Payload = "123456"}},
      {false, "denied and busy", {.Kind = RawSensor, .Flags = RawFlagDenied | RawFlagBusy}},
      {false, "denied clipboard", {.Kind = RawClipboard, .Flags = RawFlagDenied}},
  };
  for (const Case& c : cases) EXPECT_EQ(!ValidateRawInput(c.e), c.valid) << c.what;
}

TEST(RawInput, ReadsAsItsKindSays) {
  EXPECT_EQ(
      (RawInput{.Kind = RawSafeArea, .X = 1, .Y = 2, .Width = 3, .Height = uint32_t(-4)}.Rect()),
      (Rect{1, 2, 3, -4}));
  EXPECT_TRUE((RawInput{.Kind = RawTouch, .Width = 3, .Height = 4}.Rect().Empty()));
  EXPECT_EQ((RawInput{.Kind = RawTouch, .Flags = RawFlagCancelled}.TouchPhase()), TouchCancel);
  EXPECT_EQ((RawInput{.Kind = RawTouch}.TouchPhase()), TouchUp);
  EXPECT_EQ((RawInput{.Kind = RawPinch, .WheelY = 2}.Pinch()), std::pair(PinchEnd, 2.0f));
  EXPECT_EQ((RawInput{.Kind = RawKey, .WheelY = 2}.Pinch()), std::pair(PinchNone, 1.0f));
  EXPECT_EQ((RawInput{.Kind = RawSystemTheme, .Flags = RawFlagThemeDark}.SystemTheme()), ThemeDark);
  EXPECT_EQ((RawInput{.Kind = RawFolderChosen, .Flags = RawFlagBusy}.File()), FileBusy);
  EXPECT_EQ(String(TouchPhase(99)), "none");
  EXPECT_EQ(String(FoldHalfOpened), "half-opened");
}

}  // namespace
}  // namespace runtime
