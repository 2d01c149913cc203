// Raw input: everything that happens to the host's window, and the host's answers
// to requests. Positions are window pixels; key codes, scan codes, modifiers and
// mouse buttons are SDL3's.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <utility>

#include "api/include/game_api.h"
#include "base/error.h"

namespace runtime {

using base::Err;
using base::Result;

inline constexpr base::ErrorValue ErrInvalidRawInput{"invalid raw input event"};

enum RawInputKind : uint32_t {
  RawKey = GAME_RAW_KEY,
  RawText = GAME_RAW_TEXT,
  RawMouseMotion = GAME_RAW_MOUSE_MOTION,
  RawMouseButton = GAME_RAW_MOUSE_BUTTON,
  RawMouseWheel = GAME_RAW_MOUSE_WHEEL,
  RawFocus = GAME_RAW_FOCUS,
  RawWindowResized = GAME_RAW_WINDOW_RESIZED,
  RawDisplayScale = GAME_RAW_DISPLAY_SCALE,
  RawClipboard = GAME_RAW_CLIPBOARD,
  RawCloseRequested = GAME_RAW_CLOSE_REQUESTED,
  RawReadback = GAME_RAW_READBACK,
  RawFolderChosen = GAME_RAW_FOLDER_CHOSEN,
  RawBookmarkCreated = GAME_RAW_BOOKMARK_CREATED,
  RawBookmarkResolved = GAME_RAW_BOOKMARK_RESOLVED,
  RawSystemTheme = GAME_RAW_SYSTEM_THEME,
  RawTouch = GAME_RAW_TOUCH,
  RawSafeArea = GAME_RAW_SAFE_AREA,
  RawSoftKeyboard = GAME_RAW_SOFT_KEYBOARD,
  RawTextEditing = GAME_RAW_TEXT_EDITING,
  RawPinch = GAME_RAW_PINCH,
  RawFold = GAME_RAW_FOLD,
  RawExternalDisplay = GAME_RAW_EXTERNAL_DISPLAY,
  RawRemote = GAME_RAW_REMOTE,
  RawNotified = GAME_RAW_NOTIFIED,
  RawLocation = GAME_RAW_LOCATION,
  RawCameras = GAME_RAW_CAMERAS,
  RawPhoto = GAME_RAW_PHOTO,
  RawDepth = GAME_RAW_DEPTH,
  RawSensors = GAME_RAW_SENSORS,
  RawSensor = GAME_RAW_SENSOR,
  RawTorch = GAME_RAW_TORCH,
};

enum RawFlag : uint32_t {
  RawFlagDown = GAME_RAW_FLAG_DOWN,
  RawFlagRepeat = GAME_RAW_FLAG_REPEAT,
  RawFlagFailed = GAME_RAW_FLAG_FAILED,
  RawFlagCancelled = GAME_RAW_FLAG_CANCELLED,
  RawFlagUnsupported = GAME_RAW_FLAG_UNSUPPORTED,
  RawFlagBusy = GAME_RAW_FLAG_BUSY,
  RawFlagNotNeeded = GAME_RAW_FLAG_NOT_NEEDED,
  RawFlagStale = GAME_RAW_FLAG_STALE,
  RawFlagThemeLight = GAME_RAW_FLAG_THEME_LIGHT,
  RawFlagThemeDark = GAME_RAW_FLAG_THEME_DARK,
  RawFlagTouchMotion = GAME_RAW_FLAG_TOUCH_MOTION,
  RawFlagTouchMouse = GAME_RAW_FLAG_TOUCH_MOUSE,
  RawFlagFoldHalfOpened = GAME_RAW_FLAG_FOLD_HALF_OPENED,
  RawFlagFoldSeparating = GAME_RAW_FLAG_FOLD_SEPARATING,
  RawFlagFoldVertical = GAME_RAW_FLAG_FOLD_VERTICAL,
  RawFlagDenied = GAME_RAW_FLAG_DENIED,
};

enum KeyCode : uint32_t {
  KeyBackspace = 8,
  KeyTab = 9,
  KeyReturn = 13,
  KeyEscape = 27,
  KeySpace = 32,
  KeyDelete = 127,
  KeyScancodeMask = 0x40000000,  // set in the codes of keys without a character
  KeyF1 = 0x4000003A,
};

enum KeyModifier : uint32_t {
  ModNone = 0,
  ModLShift = 0x1,
  ModRShift = 0x2,
  ModLevel5 = 0x4,
  ModLCtrl = 0x40,
  ModRCtrl = 0x80,
  ModLAlt = 0x100,
  ModRAlt = 0x200,
  ModLGui = 0x400,
  ModRGui = 0x800,
  ModNum = 0x1000,
  ModCaps = 0x2000,
  ModMode = 0x4000,
  ModScroll = 0x8000,
  ModShift = ModLShift | ModRShift,
  ModCtrl = ModLCtrl | ModRCtrl,
  ModAlt = ModLAlt | ModRAlt,
  ModGui = ModLGui | ModRGui,
};

enum MouseButton : uint32_t { ButtonLeft = 1, ButtonMiddle, ButtonRight, ButtonX1, ButtonX2 };

enum Scancode : uint32_t { ScancodeA = 4, Scancode3 = 32, ScancodeReturn = 40 };

enum RemoteButton : uint32_t {
  RemoteSelect = GAME_REMOTE_SELECT,
  RemotePlayPause = GAME_REMOTE_PLAY_PAUSE,
  RemoteMenu = GAME_REMOTE_MENU,
  RemoteUp = GAME_REMOTE_UP,
  RemoteDown = GAME_REMOTE_DOWN,
  RemoteLeft = GAME_REMOTE_LEFT,
  RemoteRight = GAME_REMOTE_RIGHT,
  RemoteTouch = GAME_REMOTE_TOUCH,
};

inline constexpr uint32_t TouchMaxFingers = GAME_TOUCH_MAX_FINGERS;

enum SystemTheme : uint8_t { ThemeUnknown, ThemeLight, ThemeDark };
enum TouchPhase : uint8_t { TouchNone, TouchDown, TouchMotion, TouchUp, TouchCancel };
enum FoldPosture : uint8_t { FoldNone, FoldFlat, FoldHalfOpened };
enum PinchPhase : uint8_t { PinchNone, PinchBegin, PinchUpdate, PinchEnd };
enum FileOutcome : uint8_t {
  FileOK,
  FileCancelled,
  FileFailed,
  FileUnsupported,
  FileBusy,
  FileNotNeeded
};

// "light", "motion", "half-opened"; any other value reads as value 0.
std::string_view String(SystemTheme theme);
std::string_view String(TouchPhase phase);
std::string_view String(FoldPosture posture);

struct Rect {
  int64_t X = 0, Y = 0, W = 0, H = 0;

  bool Empty() const { return W <= 0 || H <= 0; }
  bool operator==(const Rect&) const = default;
};

struct Fold {
  FoldPosture Posture = FoldNone;  // FoldNone: the screen has no fold
  bool Separating = false;         // the fold separates the screen in two
  bool Vertical = false;
  Rect Area;
  uint32_t Display = 0;
};

struct ExternalDisplay {
  uint32_t ID = 0;
  bool Connected = false;
  int64_t Width = 0, Height = 0;
  float PixelDensity = 0, DisplayScale = 0;
  bool operator==(const ExternalDisplay&) const = default;
};

struct RemoteEvent {
  RemoteButton Button;
  bool Down, Moved;
  float X, Y;
};

struct TextComposition {
  std::string_view Text;
  uint32_t Cursor, Selected;
};

// One event. What its fields mean depends on the kind (see game_api.h); those that
// a kind does not use are zero. The operations read the fields for their kind.
struct RawInput {
  RawInputKind Kind{};
  uint64_t Sequence = 0;
  uint64_t TimestampNS = 0;
  uint32_t Flags = 0;
  uint32_t Keycode = 0, Scancode = 0, ShiftedKeycode = 0, Modifiers = 0;
  uint32_t Button = 0, ButtonState = 0;
  uint32_t RequestID = 0;
  float X = 0, Y = 0;
  float WheelX = 0, WheelY = 0;
  int32_t WheelIntegerX = 0, WheelIntegerY = 0;
  uint32_t Width = 0, Height = 0;
  float PixelDensity = 0, DisplayScale = 0;
  std::string Payload = {};

  bool Down() const { return Flags & RawFlagDown; }
  bool Repeat() const { return Flags & RawFlagRepeat; }
  bool FromTouch() const { return Flags & RawFlagTouchMouse; }
  std::string_view Text() const { return Payload; }
  runtime::Rect Rect() const;  // of a safe area or a soft keyboard; else empty
  runtime::SystemTheme SystemTheme() const;
  runtime::TouchPhase TouchPhase() const;
  std::pair<PinchPhase, float> Pinch() const;  // with the scale
  TextComposition Editing() const { return {Payload, Button, Width}; }
  RemoteEvent Remote() const;
  runtime::Fold Fold() const;
  runtime::ExternalDisplay ExternalDisplay() const;
  FileOutcome File() const;  // how a folder or bookmark request ended

  bool IsAnswer() const;  // to a host request
};

// ErrInvalidRawInput for a record that breaks the rules of its kind.
Err ValidateRawInput(const RawInput& event);

}  // namespace runtime
