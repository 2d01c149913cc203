// The core runs in tasks of its own and cannot touch the window, so it leaves requests in a
// queue, which the host empties after every step. What each request needs stands in one
// table: a request that the host never offered to serve is ignored.
//
// While there is no window, or nobody looks at it, some requests have to wait; they are kept
// and replayed later (kept_requests.h).

#include "native/requests/applier.h"

#include <fmt/format.h>

#include <algorithm>
#include <clocale>
#include <cstring>

#include "base/bytes.h"
#include "base/text.h"
#include "native/closing.h"
#include "native/geometry.h"
#include "native/input/injection.h"
#include "native/platform.h"
#include "native/sdl_failure.h"

namespace game_runtime {
namespace {

// The capability that each kind of request belongs to.
constexpr uint64_t kNeeds[] = {
    0,
    GAME_CAPABILITY_WINDOW_CONTROL,    // SET_TITLE
    GAME_CAPABILITY_WINDOW_CONTROL,    // SET_WINDOW_SIZE
    GAME_CAPABILITY_WINDOW_CONTROL,    // SET_WINDOW_POSITION
    GAME_CAPABILITY_WINDOW_CONTROL,    // SET_MINIMUM_SIZE
    GAME_CAPABILITY_WINDOW_CONTROL,    // SET_FULLSCREEN
    GAME_CAPABILITY_WINDOW_CONTROL,    // SHOW_WINDOW
    GAME_CAPABILITY_CURSOR,            // SET_CURSOR
    GAME_CAPABILITY_CURSOR,            // RESET_CURSOR
    GAME_CAPABILITY_CURSOR,            // WARP_MOUSE
    GAME_CAPABILITY_CLIPBOARD,         // SET_CLIPBOARD
    GAME_CAPABILITY_CLIPBOARD,         // GET_CLIPBOARD
    GAME_CAPABILITY_WINDOW_CONTROL,    // QUIT
    GAME_CAPABILITY_RAW_INPUT,         // SET_TEXT_INPUT
    GAME_CAPABILITY_AUTOMATION,        // INJECT_INPUT
    GAME_CAPABILITY_AUTOMATION,        // READBACK
    GAME_CAPABILITY_FILE_DIALOGS,      // CHOOSE_FOLDER
    GAME_CAPABILITY_FILE_DIALOGS,      // CREATE_BOOKMARK
    GAME_CAPABILITY_FILE_DIALOGS,      // RESOLVE_BOOKMARK
    GAME_CAPABILITY_EXTERNAL_DISPLAY,  // SET_SURFACE_DISPLAY
    GAME_CAPABILITY_REMOTE,            // SET_REMOTE_MENU
    GAME_CAPABILITY_SYSTEM_CURSOR,     // SET_SYSTEM_CURSOR
    GAME_CAPABILITY_NOTIFICATIONS,     // POST_NOTIFICATION
    GAME_CAPABILITY_LOCATION,          // GET_LOCATION
    GAME_CAPABILITY_CAMERA,            // LIST_CAMERAS
    GAME_CAPABILITY_CAMERA,            // TAKE_PHOTO
    GAME_CAPABILITY_DEPTH,             // GET_DEPTH
    GAME_CAPABILITY_SENSORS,           // LIST_SENSORS
    GAME_CAPABILITY_SENSORS,           // READ_SENSOR
    GAME_CAPABILITY_TORCH,             // SET_TORCH
};

constexpr uint32_t kMaxReadbackSide = 16384;

// SDL takes a text up to its first NUL.
std::string Text(std::span<const uint8_t> payload) { return {payload.begin(), payload.end()}; }

// X11 keeps the old title unless the locale has all characters of the new one, and programs begin
// with a locale of ASCII. Only titles that need another get it, since old tools cannot read those.
void SetTitle(SDL_Window* window, const std::string& title) {
  const bool ascii = std::ranges::all_of(title, [](char c) { return uint8_t(c) < 0x80; });
  const std::string before = std::setlocale(LC_CTYPE, nullptr);
  if (!ascii) std::setlocale(LC_CTYPE, "C.UTF-8");
  SDL_SetWindowTitle(window, title.c_str());
  if (!ascii) std::setlocale(LC_CTYPE, before.c_str());
}

// Keyboards that correct what is typed would spoil commands.
bool StartTextInput(SDL_Window* window, bool plain) {
  SDL_PropertiesID wanted = plain ? SDL_CreateProperties() : 0;
  if (!wanted) return SDL_StartTextInput(window);
  SDL_SetNumberProperty(wanted, SDL_PROP_TEXTINPUT_TYPE_NUMBER, SDL_TEXTINPUT_TYPE_TEXT);
  SDL_SetNumberProperty(wanted, SDL_PROP_TEXTINPUT_CAPITALIZATION_NUMBER, SDL_CAPITALIZE_NONE);
  SDL_SetBooleanProperty(wanted, SDL_PROP_TEXTINPUT_AUTOCORRECT_BOOLEAN, false);
  SDL_SetBooleanProperty(wanted, SDL_PROP_TEXTINPUT_MULTILINE_BOOLEAN, false);
  bool started = SDL_StartTextInputWithProperties(window, wanted);
  SDL_DestroyProperties(wanted);
  return started;
}

}  // namespace

HostRequestApplier::HostRequestApplier(SDL_Window* window, uint64_t capabilities,
                                       DeviceRequests devices)
    : window_(window),
      capabilities_(capabilities),
      kept_(Has(GAME_CAPABILITY_PINCH)),
      dialogs_(SdlFolderDialog),
      devices_(std::move(devices)) {}

HostRequestApplier::~HostRequestApplier() {
  if (window_) pointer_.Reset();
}

bool HostRequestApplier::Drain(uint64_t game, RawInputBatch& batch) {
  drained_ = 0;
  constexpr int kAttempts = 4;  // the core may go on posting; the rest waits for the next time
  for (int attempt = 0; attempt < kAttempts; ++attempt) {
    uint32_t count = 0, bytes = 0;
    GameStatus status = game_host_requests_v1(game, nullptr, 0, &count, nullptr, 0, &bytes);
    if (status == GAME_STATUS_OK) return true;  // there are none
    if (status != GAME_STATUS_BUFFER_TOO_SMALL) return false;

    requests_.resize(count);
    payload_.resize(bytes);
    status = game_host_requests_v1(game, requests_.data(), count, &count, payload_.data(), bytes,
                                   &bytes);
    if (status == GAME_STATUS_BUFFER_TOO_SMALL) continue;
    if (status != GAME_STATUS_OK) return false;

    requests_.resize(count);
    for (const GameHostRequestV1& request : requests_) Handle(request, payload_, batch);
    drained_ = count;
    return true;
  }
  return true;
}

void HostRequestApplier::Handle(const GameHostRequestV1& request, std::span<const uint8_t> payloads,
                                RawInputBatch& batch) {
  uint64_t end = uint64_t(request.payload_offset) + request.payload_bytes;
  if (request.struct_size != sizeof request || end > payloads.size()) {
    fmt::print(stderr, "Ignoring malformed host request {}\n", request.kind);
    return;
  }
  auto payload = payloads.subspan(request.payload_offset, request.payload_bytes);
  if (HeadlessKeeps(request.kind, window_, background_))
    kept_.Keep(request, payload);
  else
    Apply(request, payload, batch);
}

size_t HostRequestApplier::ApplyKept(RawInputBatch& batch) {
  if (!window_ || !kept_.Size()) return 0;
  std::vector<KeptRequest> taken = kept_.Take(background_);
  for (const KeptRequest& kept : taken) Apply(kept.request, kept.payload, batch);
  return taken.size();
}

void HostRequestApplier::Apply(const GameHostRequestV1& request, std::span<const uint8_t> payload,
                               RawInputBatch& batch) {
  if (request.kind >= std::size(kNeeds) || !Has(kNeeds[request.kind])) return;
  if (ApplyToWindow(request, payload) || ApplyToInput(request, payload)) return;
  switch (request.kind) {
    case GAME_REQUEST_SET_CLIPBOARD:
      if (!SDL_SetClipboardText(Text(payload).c_str())) SdlFailed("SDL_SetClipboardText");
      break;
    case GAME_REQUEST_GET_CLIPBOARD:
      GetClipboard(request.request_id, batch);
      break;
    case GAME_REQUEST_QUIT:
      quit_requested_ = true;
      exit_status_ = request.value;
      break;
    case GAME_REQUEST_READBACK:
      Readback(request, batch);
      break;
    case GAME_REQUEST_CHOOSE_FOLDER: {
      bool hidden = SDL_GetWindowFlags(window_) & SDL_WINDOW_HIDDEN;
      dialogs_.ChooseFolder(request.request_id, hidden ? nullptr : window_, payload, batch);
      break;
    }
    case GAME_REQUEST_CREATE_BOOKMARK:
      dialogs_.CreateBookmark(request.request_id, payload, batch);
      break;
    case GAME_REQUEST_RESOLVE_BOOKMARK:
      dialogs_.ResolveBookmark(request.request_id, payload, batch);
      break;
    case GAME_REQUEST_SET_SURFACE_DISPLAY:
      if (surface_display_ && request.value > 0)
        surface_display_(uint32_t(request.value), request.width);
      break;
    default:
      if (request.kind >= GAME_REQUEST_POST_NOTIFICATION) devices_.Handle(request, payload, batch);
  }
}

bool HostRequestApplier::ApplyToWindow(const GameHostRequestV1& request,
                                       std::span<const uint8_t> payload) {
  switch (request.kind) {
    case GAME_REQUEST_SET_TITLE:
      SetTitle(window_, Text(payload));
      return true;
    case GAME_REQUEST_SET_WINDOW_SIZE:
      if (!request.width || !request.height) return true;
      SDL_SetWindowSize(window_, int(request.width), int(request.height));
      SDL_SyncWindow(window_);
      return true;
    case GAME_REQUEST_SET_WINDOW_POSITION:
      SDL_SetWindowPosition(window_, request.x, request.y);
      placed_ = true;
      return true;
    case GAME_REQUEST_SET_MINIMUM_SIZE:
      SDL_SetWindowMinimumSize(window_, int(request.width), int(request.height));
      return true;
    case GAME_REQUEST_SET_FULLSCREEN:
      SetFullscreen(request);
      return true;
    case GAME_REQUEST_SHOW_WINDOW:
      ShowWindow(request.value);
      return true;
    default:
      return false;
  }
}

bool HostRequestApplier::ApplyToInput(const GameHostRequestV1& request,
                                      std::span<const uint8_t> payload) {
  switch (request.kind) {
    case GAME_REQUEST_SET_CURSOR:
      pointer_.Set(request, payload, PixelDensity(window_));
      return true;
    case GAME_REQUEST_RESET_CURSOR:
      pointer_.Reset();
      return true;
    case GAME_REQUEST_SET_SYSTEM_CURSOR:
      pointer_.SetSystem(request.value);
      return true;
    case GAME_REQUEST_WARP_MOUSE: {
      float density = PixelDensity(window_);
      SDL_WarpMouseInWindow(window_, float(request.x) / density, float(request.y) / density);
      return true;
    }
    case GAME_REQUEST_SET_TEXT_INPUT:
      SetTextInput(request);
      return true;
    case GAME_REQUEST_INJECT_INPUT:
      Inject(payload);
      return true;
    case GAME_REQUEST_SET_REMOTE_MENU:
      SetRemoteMenuToSystem(request.value);
      return true;
    default:
      return false;
  }
}

void HostRequestApplier::SetFullscreen(const GameHostRequestV1& request) {
  bool toggle = Has(GAME_CAPABILITY_PINCH) && request.flags & GAME_FULLSCREEN_TOGGLE;
  bool on = toggle ? !(SDL_GetWindowFlags(window_) & SDL_WINDOW_FULLSCREEN) : request.value;
  if (!SDL_SetWindowFullscreen(window_, on)) SdlFailed("SDL_SetWindowFullscreen");
}

void HostRequestApplier::SetTextInput(const GameHostRequestV1& request) {
  bool plain = request.flags & GAME_TEXT_INPUT_PLAIN && Has(GAME_CAPABILITY_SOFT_KEYBOARD);
  request.value ? StartTextInput(window_, plain) : SDL_StopTextInput(window_);
}

// The window was centred when it was made, but has since been given its real size.
void HostRequestApplier::ShowWindow(bool show) {
  if (!show) {
    SDL_HideWindow(window_);
    return;
  }
  if (!std::exchange(placed_, true))
    SDL_SetWindowPosition(window_, SDL_WINDOWPOS_CENTERED, SDL_WINDOWPOS_CENTERED);
  SDL_ShowWindow(window_);
  redraw_ = true;
}

// Other programs put what they like into the clipboard; the core takes only UTF-8. SDL gives them
// a second on X11 and 14 ms on Wayland, where a busy one is asked again for as long. What it has
// by then is not the text: it may be a part, or an older one.
void HostRequestApplier::GetClipboard(uint32_t id, RawInputBatch& batch) {
  GameRawInputV1& answer = AddAnswer(batch, GAME_RAW_CLIPBOARD, id);
  Allocated<char> clipboard;
  bool late;
  const uint64_t end = SDL_GetTicks() + 1000;
  do {
    SDL_ClearError();
    clipboard.reset(SDL_GetClipboardText());
    late = std::string_view(SDL_GetError()).ends_with("timeout");
  } while (late && SDL_GetTicks() < end);
  if (!clipboard) return;
  std::string text = base::cleanutf8(clipboard.get());
  if (late || text.size() > GAME_TRANSFER_MAX_PAYLOAD_BYTES)
    answer.flags = GAME_RAW_FLAG_FAILED;
  else
    batch.AttachPayload(answer, base::bytesof(text));
}

void HostRequestApplier::Inject(std::span<const uint8_t> bytes) {
  GameRawInputV1 record;
  if (bytes.size() < sizeof record) return;
  std::memcpy(&record, bytes.data(), sizeof record);
  bytes = bytes.subspan(sizeof record);
  uint64_t end = uint64_t(record.payload_offset) + record.payload_bytes;
  if (record.struct_size != sizeof record || end > bytes.size()) return;

  char* text = nullptr;
  switch (record.kind) {
    case GAME_RAW_SAFE_AREA:
    case GAME_RAW_SOFT_KEYBOARD:
    case GAME_RAW_FOLD:
    case GAME_RAW_EXTERNAL_DISPLAY:
    case GAME_RAW_REMOTE:
      if (insets_injector_) insets_injector_(record);
      return;
    case GAME_RAW_SYSTEM_THEME:
      if (!insets_injector_) return;
      insets_injector_(record);
      break;
    case GAME_RAW_CLOSE_REQUESTED:
      if (!PushCloseRequest(window_)) SdlFailed("SDL_PushEvent(injected close)");
      return;
    case GAME_RAW_TEXT:
    case GAME_RAW_TEXT_EDITING:
      text = SDL_strndup(reinterpret_cast<const char*>(bytes.data()) + record.payload_offset,
                         record.payload_bytes);
      if (!text) return;
      injected_.emplace_back(text);
  }

  std::optional<SDL_Event> event = MakeSdlEvent(record, text, window_);
  if (!event) return;
  if (record.kind == GAME_RAW_KEY || record.kind == GAME_RAW_TEXT)
    SDL_SetModState(SDL_Keymod(record.modifiers));
  if (!SDL_PushEvent(&*event)) SdlFailed("SDL_PushEvent(injected)");
}

void HostRequestApplier::Readback(const GameHostRequestV1& request, RawInputBatch& batch) {
  uint64_t bytes = uint64_t(request.width) * request.height * 4;
  bool fits = request.width - 1 < kMaxReadbackSide && request.height - 1 < kMaxReadbackSide &&
              bytes <= GAME_TRANSFER_MAX_PAYLOAD_BYTES;
  bool external =
      request.flags & GAME_READBACK_EXTERNAL_DISPLAY && Has(GAME_CAPABILITY_EXTERNAL_DISPLAY);
  const ReadPixels& readback = external ? external_readback_ : readback_;
  SDL_Rect rect{request.x, request.y, int(request.width), int(request.height)};
  std::vector<uint8_t> pixels;
  if (!fits || !readback || !readback(rect, pixels) || pixels.size() != bytes) {
    AddAnswer(batch, GAME_RAW_READBACK, request.request_id, GAME_RAW_FLAG_FAILED);
    return;
  }
  GameRawInputV1& answer = AddAnswer(batch, GAME_RAW_READBACK, request.request_id);
  answer.width = request.width;
  answer.height = request.height;
  batch.AttachPayload(answer, pixels);
  redraw_ = true;
}

}  // namespace game_runtime
