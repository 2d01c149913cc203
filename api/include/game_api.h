// The game ABI: the one thing that the core (the application and its kernel) and
// the native host (window, input, sound) know of each other.
//
// The host calls the functions at the end of this file, all from one thread. The
// core calls the host only through the voice and calls tables. Both sides are
// built apart, so every record has a fixed layout: little-endian, natural
// alignment, 8-byte pointers. A record that begins with struct_size carries its
// own size, set by the side that fills it. Reserved fields are zero.
//
// Features are negotiated by capability bits: a feature that needs both sides is
// used only when both masks have its bit, and a side never uses what came after
// the minor version of the other.
//
// Functions that give a list take `out`, its `capacity` in elements, and
// `required`, where the needed count is always written. With too little room they
// answer GAME_STATUS_BUFFER_TOO_SMALL and nothing is copied or consumed; so ask
// with out = NULL and capacity = 0, make room, and ask again.
//
// Valid as C11 and as C++.
#ifndef API_INCLUDE_GAME_API_H
#define API_INCLUDE_GAME_API_H

#include <assert.h>
#include <stddef.h>
#include <stdint.h>

#if defined(_WIN32)
#define GAME_API __declspec(dllexport)
#else
#define GAME_API __attribute__((visibility("default")))
#endif

#ifdef __cplusplus
extern "C" {
#endif

// ---- version ----

#define GAME_ABI_VERSION 0x00010024u  // 1.36
#define GAME_ABI_MAJOR(version) ((uint32_t)(version) >> 16)
#define GAME_ABI_MINOR(version) ((uint32_t)(version)&0xffffu)

// ---- status: what every function answers, except the three game_abi_* ----

typedef uint32_t GameStatus;
#define GAME_STATUS_OK 0u
#define GAME_STATUS_INVALID_ARGUMENT 1u
#define GAME_STATUS_ABI_MISMATCH 2u  // a wrong struct_size or version
#define GAME_STATUS_INVALID_HANDLE 3u
#define GAME_STATUS_BUFFER_TOO_SMALL 4u  // *required says what is needed
#define GAME_STATUS_UNSUPPORTED 5u
#define GAME_STATUS_GAME_ERROR 6u      // game_last_error has the text
#define GAME_STATUS_INTERNAL_ERROR 7u  // a fault in the core, caught at the boundary
#define GAME_STATUS_NOT_FOUND 8u       // also a framebuffer generation that is over

// ---- capabilities ----

#define GAME_CAPABILITY_RENDER (UINT64_C(1) << 0)
#define GAME_CAPABILITY_AUDIO (UINT64_C(1) << 1)
#define GAME_CAPABILITY_AUDIO_SERVICE (UINT64_C(1) << 2)
#define GAME_CAPABILITY_ASSETS (UINT64_C(1) << 3)
#define GAME_CAPABILITY_FRAMEBUFFERS (UINT64_C(1) << 4)
#define GAME_CAPABILITY_RAW_INPUT (UINT64_C(1) << 5)
#define GAME_CAPABILITY_CLIPBOARD (UINT64_C(1) << 6)
#define GAME_CAPABILITY_CURSOR (UINT64_C(1) << 7)
#define GAME_CAPABILITY_WINDOW_CONTROL (UINT64_C(1) << 8)
#define GAME_CAPABILITY_HOST_ARGUMENTS (UINT64_C(1) << 9)
#define GAME_CAPABILITY_AUTOMATION (UINT64_C(1) << 10)
#define GAME_CAPABILITY_FILE_DIALOGS (UINT64_C(1) << 11)
#define GAME_CAPABILITY_SYSTEM_THEME (UINT64_C(1) << 12)
#define GAME_CAPABILITY_TOUCH_INPUT (UINT64_C(1) << 13)
#define GAME_CAPABILITY_SAFE_AREA (UINT64_C(1) << 14)
#define GAME_CAPABILITY_SOFT_KEYBOARD (UINT64_C(1) << 15)
#define GAME_CAPABILITY_TEXT_EDITING (UINT64_C(1) << 16)
#define GAME_CAPABILITY_PINCH (UINT64_C(1) << 17)
#define GAME_CAPABILITY_FOLD (UINT64_C(1) << 18)
#define GAME_CAPABILITY_EXTERNAL_DISPLAY (UINT64_C(1) << 19)
#define GAME_CAPABILITY_REMOTE (UINT64_C(1) << 20)
#define GAME_CAPABILITY_SYSTEM_CURSOR (UINT64_C(1) << 21)
#define GAME_CAPABILITY_POINTER_MOTION (UINT64_C(1) << 22)
#define GAME_CAPABILITY_GAME_TEXTURES (UINT64_C(1) << 23)
#define GAME_CAPABILITY_GEOMETRY (UINT64_C(1) << 24)
#define GAME_CAPABILITY_PAUSE (UINT64_C(1) << 25)
#define GAME_CAPABILITY_STEERING (UINT64_C(1) << 26)
#define GAME_CAPABILITY_VIRTUAL_SAFE_AREA (UINT64_C(1) << 27)
#define GAME_CAPABILITY_FIT_WINDOW (UINT64_C(1) << 28)
#define GAME_CAPABILITY_NOTIFICATIONS (UINT64_C(1) << 29)
#define GAME_CAPABILITY_LOCATION (UINT64_C(1) << 30)
#define GAME_CAPABILITY_CAMERA (UINT64_C(1) << 31)
#define GAME_CAPABILITY_DEPTH (UINT64_C(1) << 32)
#define GAME_CAPABILITY_SENSORS (UINT64_C(1) << 33)
#define GAME_CAPABILITY_TORCH (UINT64_C(1) << 34)
#define GAME_CAPABILITY_VOICE (UINT64_C(1) << 35)
#define GAME_CAPABILITY_CALLS (UINT64_C(1) << 36)
#define GAME_CAPABILITY_VOIP_PUSH (UINT64_C(1) << 37)
#define GAME_CAPABILITY_DEPTH_GEOMETRY (UINT64_C(1) << 38)
#define GAME_CAPABILITY_DEPTH_MESH (UINT64_C(1) << 39)
#define GAME_CAPABILITY_DEPTH_MESH_INDEXED (UINT64_C(1) << 40)
#define GAME_CAPABILITY_DEPTH_BODY_MESH (UINT64_C(1) << 41)
#define GAME_CAPABILITY_DEPTH_SKINNED_MESH (UINT64_C(1) << 42)
#define GAME_CAPABILITY_TILE_COLOURS (UINT64_C(1) << 43)

// What came after 1.5, as X(minor version, capabilities) for each minor version.
#define GAME_CAPABILITIES_BY_MINOR(X)                             \
  X(6, GAME_CAPABILITY_FILE_DIALOGS)                              \
  X(7, GAME_CAPABILITY_SYSTEM_THEME)                              \
  X(8, GAME_CAPABILITY_TOUCH_INPUT)                               \
  X(9, GAME_CAPABILITY_SAFE_AREA | GAME_CAPABILITY_SOFT_KEYBOARD) \
  X(10, GAME_CAPABILITY_TEXT_EDITING)                             \
  X(11, GAME_CAPABILITY_PINCH)                                    \
  X(12, GAME_CAPABILITY_FOLD)                                     \
  X(13, GAME_CAPABILITY_EXTERNAL_DISPLAY)                         \
  X(14, GAME_CAPABILITY_REMOTE)                                   \
  X(15, GAME_CAPABILITY_SYSTEM_CURSOR)                            \
  X(16, GAME_CAPABILITY_POINTER_MOTION)                           \
  X(17, GAME_CAPABILITY_GAME_TEXTURES)                            \
  X(18, GAME_CAPABILITY_GEOMETRY)                                 \
  X(19, GAME_CAPABILITY_PAUSE)                                    \
  X(20, GAME_CAPABILITY_STEERING)                                 \
  X(21, GAME_CAPABILITY_VIRTUAL_SAFE_AREA)                        \
  X(22, GAME_CAPABILITY_FIT_WINDOW)                               \
  X(23, GAME_CAPABILITY_NOTIFICATIONS | GAME_CAPABILITY_LOCATION) \
  X(24, GAME_CAPABILITY_CAMERA | GAME_CAPABILITY_DEPTH)           \
  X(25, GAME_CAPABILITY_SENSORS)                                  \
  X(26, GAME_CAPABILITY_TORCH)                                    \
  X(27, GAME_CAPABILITY_VOICE)                                    \
  X(29, GAME_CAPABILITY_CALLS | GAME_CAPABILITY_VOIP_PUSH)        \
  X(30, GAME_CAPABILITY_DEPTH_GEOMETRY)                           \
  X(32, GAME_CAPABILITY_DEPTH_MESH)                               \
  X(33, GAME_CAPABILITY_DEPTH_MESH_INDEXED)                       \
  X(34, GAME_CAPABILITY_DEPTH_BODY_MESH)                          \
  X(35, GAME_CAPABILITY_DEPTH_SKINNED_MESH)                       \
  X(36, GAME_CAPABILITY_TILE_COLOURS)

// Those of the capabilities that this version knows.
static inline uint64_t game_capabilities_until(uint32_t version, uint64_t capabilities) {
#define GAME_KNOWN(minor, later) \
  if (GAME_ABI_MINOR(version) < (minor)) capabilities &= ~(later);
  GAME_CAPABILITIES_BY_MINOR(GAME_KNOWN)
#undef GAME_KNOWN
  return capabilities;
}

// A core with one of these makes requests of its host.
#define GAME_CAPABILITIES_WITH_REQUESTS                                                         \
  (GAME_CAPABILITY_RAW_INPUT | GAME_CAPABILITY_CLIPBOARD | GAME_CAPABILITY_CURSOR |             \
   GAME_CAPABILITY_WINDOW_CONTROL | GAME_CAPABILITY_AUTOMATION | GAME_CAPABILITY_FILE_DIALOGS | \
   GAME_CAPABILITY_NOTIFICATIONS | GAME_CAPABILITY_LOCATION | GAME_CAPABILITY_CAMERA |          \
   GAME_CAPABILITY_DEPTH | GAME_CAPABILITY_SENSORS | GAME_CAPABILITY_TORCH)

// ---- limits ----

#define GAME_INPUT_MAX_EVENTS 1048576u             // records in one game_submit_input
#define GAME_RAW_INPUT_MAX_EVENTS 65536u           // records in one game_submit_raw_input_v1
#define GAME_TRANSFER_MAX_PAYLOAD_BYTES 67108864u  // and their payload
#define GAME_ARGUMENTS_MAX_BYTES 1048576u          // the argument block of game_create_v2
#define GAME_AUDIO_PATH_MAX_BYTES 4096u
#define GAME_ASSET_MAX_READ_BYTES 1048576u
#define GAME_PIXELS_MAX_BYTES (UINT64_C(1) << 40)  // the capacity given to a pixel copy
#define GAME_CALL_MAX_PAYLOAD_BYTES 65536u         // payload of one call event
#define GAME_DIAGNOSTIC_BYTES 1024u                // what hosts have ready for game_last_error

// ---- creation ----

typedef struct GameConfigV1 {
  uint32_t struct_size;
  uint32_t abi_version;
  uint64_t seed;
  uint32_t viewport_width, viewport_height;  // not 0
  uint32_t reserved[4];
} GameConfigV1;

typedef struct GameConfigV2 {
  uint32_t struct_size;
  uint32_t abi_version;
  uint64_t seed;
  uint32_t viewport_width, viewport_height;  // not 0
  uint64_t host_capabilities;
  uint32_t window_width, window_height;  // in window coordinates
  uint32_t pixel_width, pixel_height;    // the same window in pixels
  float pixel_density;                   // pixels per window unit
  float display_scale;
  uint32_t display_width, display_height;  // usable area of the window's display, 0 when unknown
  uint32_t reserved[4];
} GameConfigV2;

// ---- coarse input: actions, axes and one pointer, in viewport coordinates ----

#define GAME_INPUT_ACTION 1u
#define GAME_INPUT_AXIS 2u
#define GAME_INPUT_POINTER 3u

#define GAME_ACTION_PRIMARY 1u
#define GAME_ACTION_KEY_R 2u
#define GAME_ACTION_KEY_M 3u
#define GAME_ACTION_SECONDARY 4u
#define GAME_ACTION_PAUSE 5u
#define GAME_ACTION_BOOST 6u
#define GAME_AXIS_STEER 1u

#define GAME_INPUT_FLAG_MOTION 1u  // flags of the pointer only
#define GAME_INPUT_FLAG_TOUCH 2u

typedef struct GameInputV1 {
  uint32_t struct_size;
  uint32_t kind;
  uint32_t code;  // action or axis, 0 for the pointer
  uint32_t flags;
  uint64_t sequence;  // events are delivered in ascending order
  float x, y;
  float value;  // for the pointer 1 while pressed
  uint32_t reserved;
} GameInputV1;

// ---- raw input: every event of the window, and the answers to host requests ----
//
// Positions are window pixels. Key codes, scan codes, modifiers and mouse buttons
// have SDL3's values.

#define GAME_RAW_KEY 1u
#define GAME_RAW_TEXT 2u  // payload: the text
#define GAME_RAW_MOUSE_MOTION 3u
#define GAME_RAW_MOUSE_BUTTON 4u
#define GAME_RAW_MOUSE_WHEEL 5u
#define GAME_RAW_FOCUS 6u           // DOWN: gained
#define GAME_RAW_WINDOW_RESIZED 7u  // width, height, pixel_density, display_scale
#define GAME_RAW_DISPLAY_SCALE 8u   // the same fields
#define GAME_RAW_CLIPBOARD 9u       // answers GET_CLIPBOARD
#define GAME_RAW_CLOSE_REQUESTED 10u
#define GAME_RAW_READBACK 11u           // answers READBACK: width * height * 4 bytes
#define GAME_RAW_FOLDER_CHOSEN 12u      // answers CHOOSE_FOLDER: a path
#define GAME_RAW_BOOKMARK_CREATED 13u   // answers CREATE_BOOKMARK: bytes
#define GAME_RAW_BOOKMARK_RESOLVED 14u  // answers RESOLVE_BOOKMARK: a path
#define GAME_RAW_SYSTEM_THEME 15u
#define GAME_RAW_TOUCH 16u             // button: finger 1 to GAME_TOUCH_MAX_FINGERS
#define GAME_RAW_SAFE_AREA 17u         // x, y, width, height
#define GAME_RAW_SOFT_KEYBOARD 18u     // DOWN: shown, with its frame
#define GAME_RAW_TEXT_EDITING 19u      // payload: composed text; button: cursor; width: selected
#define GAME_RAW_PINCH 20u             // wheel_y: scale
#define GAME_RAW_FOLD 21u              // DOWN: there is one; button: display
#define GAME_RAW_EXTERNAL_DISPLAY 22u  // DOWN: connected; button: display
#define GAME_RAW_REMOTE 23u            // button: GAME_REMOTE_*
#define GAME_RAW_NOTIFIED 24u          // answers POST_NOTIFICATION
#define GAME_RAW_LOCATION 25u          // answers GET_LOCATION
#define GAME_RAW_CAMERAS 26u           // answers LIST_CAMERAS
#define GAME_RAW_PHOTO 27u             // answers TAKE_PHOTO: width * height * 4 bytes
#define GAME_RAW_DEPTH 28u             // answers GET_DEPTH: width * height * 2 bytes
#define GAME_RAW_SENSORS 29u           // answers LIST_SENSORS
#define GAME_RAW_SENSOR 30u            // answers READ_SENSOR
#define GAME_RAW_TORCH 31u             // answers SET_TORCH

#define GAME_RAW_FLAG_DOWN 0x1u  // pressed, shown, gained, connected
#define GAME_RAW_FLAG_REPEAT 0x2u
#define GAME_RAW_FLAG_FAILED 0x4u  // of an answer; the payload is a message
#define GAME_RAW_FLAG_CANCELLED 0x8u
#define GAME_RAW_FLAG_UNSUPPORTED 0x10u
#define GAME_RAW_FLAG_BUSY 0x20u
#define GAME_RAW_FLAG_NOT_NEEDED 0x40u
#define GAME_RAW_FLAG_STALE 0x80u  // the resolved bookmark should be made anew
#define GAME_RAW_FLAG_THEME_LIGHT 0x100u
#define GAME_RAW_FLAG_THEME_DARK 0x200u
#define GAME_RAW_FLAG_TOUCH_MOTION 0x400u
#define GAME_RAW_FLAG_TOUCH_MOUSE 0x800u  // a mouse record made from touch
#define GAME_RAW_FLAG_FOLD_HALF_OPENED 0x1000u
#define GAME_RAW_FLAG_FOLD_SEPARATING 0x2000u
#define GAME_RAW_FLAG_FOLD_VERTICAL 0x4000u
#define GAME_RAW_FLAG_DENIED 0x8000u

#define GAME_TOUCH_MAX_FINGERS 32u

#define GAME_REMOTE_SELECT 1u
#define GAME_REMOTE_PLAY_PAUSE 2u
#define GAME_REMOTE_MENU 3u
#define GAME_REMOTE_UP 4u
#define GAME_REMOTE_DOWN 5u
#define GAME_REMOTE_LEFT 6u
#define GAME_REMOTE_RIGHT 7u
#define GAME_REMOTE_TOUCH 8u

typedef struct GameRawInputV1 {
  uint32_t struct_size;
  uint32_t kind;
  uint64_t sequence;  // events are delivered in ascending order
  uint64_t timestamp_ns;
  uint32_t flags;
  uint32_t keycode;
  uint32_t scancode;
  uint32_t shifted_keycode;
  uint32_t modifiers;
  uint32_t button;
  uint32_t button_state;
  uint32_t request_id;  // of the request that this answers
  float x, y;
  float wheel_x, wheel_y;
  int32_t wheel_integer_x, wheel_integer_y;  // whole steps
  uint32_t width, height;
  float pixel_density;
  float display_scale;
  uint32_t payload_offset;  // in the payload buffer that all records of a call share
  uint32_t payload_bytes;
  uint32_t reserved[2];
} GameRawInputV1;

// ---- lifecycle ----

#define GAME_LIFECYCLE_PAUSE 1u
#define GAME_LIFECYCLE_RESUME 2u
#define GAME_LIFECYCLE_LOW_MEMORY 3u
#define GAME_LIFECYCLE_VIEWPORT_CHANGED 4u
#define GAME_LIFECYCLE_SAFE_AREA 5u  // reserved[0], reserved[1]: x and y inside the viewport

typedef struct GameLifecycleV1 {
  uint32_t struct_size;
  uint32_t kind;
  uint32_t viewport_width, viewport_height;
  uint32_t reserved[2];
} GameLifecycleV1;

// ---- render commands ----

#define GAME_RENDER_RECT 1u
#define GAME_RENDER_SPRITE 2u
#define GAME_RENDER_TILE 3u
#define GAME_RENDER_TRIANGLES 4u
#define GAME_RENDER_DEPTH_TRIANGLES 5u
#define GAME_RENDER_DEPTH_MESH 6u
#define GAME_RENDER_DEPTH_MESH_INDEXED 7u
#define GAME_RENDER_DEPTH_BODY_MESH 8u
#define GAME_RENDER_DEPTH_SKINNED_MESH 9u

typedef struct GameRenderCommandV1 {
  uint32_t struct_size;
  uint32_t kind;  // always GAME_RENDER_RECT
  int32_t layer;
  uint32_t reserved;
  float x, y, width, height;
  float r, g, b, a;
} GameRenderCommandV1;

// The geometry kinds (4 to 9) carry ranges of the frame's side tables in the
// fields of a sprite. A count or index in a float field is exact below 2^24.
//
//   field          4, 5          6             7             8             9
//   texture_id     first vertex  texture       texture       texture       texture
//   flags          vertex count  vertex count  index count   index count   index count
//   source_x                     first vertex  first vertex  first vertex  skinned mesh
//   source_y                                   first index   first index   first index
//   source_width                               vertex count  vertex count  first joint
//   source_height                                            placement     joint count
//   x                                                        view          placement
//   y                                                        cull          view
//   pivot_x                                                                cull
typedef struct GameRenderCommandV2 {
  uint32_t struct_size;
  uint32_t kind;
  int32_t layer;
  uint32_t texture_id;
  uint32_t flags;
  float source_x, source_y, source_width, source_height;
  float x, y, width, height;
  float r, g, b, opacity;
  float rotation, pivot_x, pivot_y;
  float offset_x, offset_y;
} GameRenderCommandV2;

// ---- elements of the frame's side tables ----

typedef struct GameVertexV1 {
  float x, y;
} GameVertexV1;

typedef struct GameVertexAttributesV1 {
  float r, g, b, a, u, v;
} GameVertexAttributesV1;

typedef struct GameBodyVertexV1 {
  float x, y, z, nx, ny, nz, u, v;
} GameBodyVertexV1;

typedef struct GameBodyParamsV1 {
  float x, y, z, yaw;
  float sun[3];
  float ambient, diffuse;
  float light[3];
  float haze[3];
  float haze_amount;
  float colour[3];
  float reserved;
} GameBodyParamsV1;

typedef struct GameBodyTilesV1 {
  uint32_t count;  // colours in use
  float rgb[8][3];
} GameBodyTilesV1;

typedef struct GameViewV1 {
  uint32_t perspective;  // 1 or 0
  float eye[3], forward[3], right[3], up[3];
  float focal, centre_x, centre_y, near, far;
  float reserved[2];
} GameViewV1;

typedef struct GameJointMatrixV1 {
  float m[12];  // 3 rows of 4
} GameJointMatrixV1;

// ---- skinned meshes and textures that the game hands over ----

typedef struct GameSkinnedMeshInfoV1 {
  uint32_t id;
  uint32_t vertex_count;
  uint32_t release;  // 1: forget the mesh
  uint32_t reserved;
} GameSkinnedMeshInfoV1;

typedef struct GameSkinVertexV1 {
  float x, y, z, nx, ny, nz, u, v;
  uint16_t joints[4];
  float weights[4];
} GameSkinVertexV1;

// Packed 32-bit pixels, named from the highest byte to the lowest.
#define GAME_PIXEL_XRGB8888 1u
#define GAME_PIXEL_ARGB8888 2u
#define GAME_PIXEL_ABGR8888 3u

#define GAME_TEXTURE_RELEASE 1u  // drop the texture; width, height and format are 0

typedef struct GameTextureInfoV1 {
  uint32_t struct_size;
  uint32_t texture_id;
  uint32_t width, height;
  uint32_t format;
  uint32_t flags;
  uint32_t reserved[2];
} GameTextureInfoV1;

// ---- shared framebuffers ----

#define GAME_FRAMEBUFFER_VISIBLE 0x1u
#define GAME_FRAMEBUFFER_LINEAR 0x2u  // smooth scaling
#define GAME_FRAMEBUFFER_FIT 0x4u
#define GAME_FRAMEBUFFER_INTEGER 0x8u
#define GAME_FRAMEBUFFER_FILL 0x10u

typedef struct GameFramebufferInfoV1 {
  uint32_t struct_size;
  uint32_t surface_id;
  uint32_t generation;  // another one: all pixels are new, and maybe the size
  uint32_t format;
  uint32_t width, height;
  uint32_t flags;
  int32_t layer;
  float dest_x, dest_y, dest_width, dest_height;  // in window pixels
  uint32_t dirty_count;
  uint32_t reserved[3];
} GameFramebufferInfoV1;

typedef struct GameRectV1 {
  int32_t x, y, width, height;
} GameRectV1;

// ---- host requests: what the core asks of the host ----
//
// A request with an id is answered by one raw input record of the named kind that
// carries the same id.

#define GAME_REQUEST_SET_TITLE 1u            // payload: the title
#define GAME_REQUEST_SET_WINDOW_SIZE 2u      // width, height
#define GAME_REQUEST_SET_WINDOW_POSITION 3u  // x, y
#define GAME_REQUEST_SET_MINIMUM_SIZE 4u     // width, height
#define GAME_REQUEST_SET_FULLSCREEN 5u       // flags: TOGGLE; else value 1 or 0
#define GAME_REQUEST_SHOW_WINDOW 6u          // value 1 or 0
#define GAME_REQUEST_SET_CURSOR 7u  // format, width, height; x, y: hot spot; payload: image
#define GAME_REQUEST_RESET_CURSOR 8u
#define GAME_REQUEST_WARP_MOUSE 9u      // x, y in pixels
#define GAME_REQUEST_SET_CLIPBOARD 10u  // payload: the text
#define GAME_REQUEST_GET_CLIPBOARD 11u
#define GAME_REQUEST_QUIT 12u                 // value: exit status
#define GAME_REQUEST_SET_TEXT_INPUT 13u       // value 1 or 0; flags: PLAIN
#define GAME_REQUEST_INJECT_INPUT 14u         // payload: a GameRawInputV1 and its payload
#define GAME_REQUEST_READBACK 15u             // x, y, width, height; flags: EXTERNAL_DISPLAY
#define GAME_REQUEST_CHOOSE_FOLDER 16u        // payload: two texts, each with its NUL
#define GAME_REQUEST_CREATE_BOOKMARK 17u      // payload: a path
#define GAME_REQUEST_RESOLVE_BOOKMARK 18u     // payload: a bookmark
#define GAME_REQUEST_SET_SURFACE_DISPLAY 19u  // value: framebuffer; width: display
#define GAME_REQUEST_SET_REMOTE_MENU 20u      // value not 0: the menu button goes to the system
#define GAME_REQUEST_SET_SYSTEM_CURSOR 21u    // value: GAME_CURSOR_*
#define GAME_REQUEST_POST_NOTIFICATION 22u    // payload: title, body, summary, each with its NUL
#define GAME_REQUEST_GET_LOCATION 23u
#define GAME_REQUEST_LIST_CAMERAS 24u
#define GAME_REQUEST_TAKE_PHOTO 25u  // payload: camera; width, height; value: photo flags
#define GAME_REQUEST_GET_DEPTH 26u   // payload: camera
#define GAME_REQUEST_LIST_SENSORS 27u
#define GAME_REQUEST_READ_SENSOR 28u  // payload: sensor
#define GAME_REQUEST_SET_TORCH 29u    // payload: camera; value 1 or 0

#define GAME_FULLSCREEN_TOGGLE 1u
#define GAME_TEXT_INPUT_PLAIN 1u  // no correction, no capitals, one line
#define GAME_READBACK_EXTERNAL_DISPLAY 1u
// How a photo is lit.
#define GAME_PHOTO_TORCH 1u  // a lasting light; implies FLASH
#define GAME_PHOTO_FLASH 2u
#define GAME_PHOTO_FLASH_AUTO 4u  // when it is dark

// Cursor images. MONO16: 16x16, 32 bytes of image (1: black), then 32 of mask (1:
// drawn), the leftmost pixel in the highest bit. RGBA32: bytes R, G, B, A, sides
// of 1 to 256.
#define GAME_CURSOR_FORMAT_MONO16 1u
#define GAME_CURSOR_FORMAT_RGBA32 2u

#define GAME_CURSOR_DEFAULT 1u
#define GAME_CURSOR_TEXT 2u
#define GAME_CURSOR_POINTER 3u
#define GAME_CURSOR_CROSSHAIR 4u
#define GAME_CURSOR_WAIT 5u
#define GAME_CURSOR_PROGRESS 6u
#define GAME_CURSOR_NOT_ALLOWED 7u
#define GAME_CURSOR_MOVE 8u
#define GAME_CURSOR_EW_RESIZE 9u
#define GAME_CURSOR_NS_RESIZE 10u
#define GAME_CURSOR_NWSE_RESIZE 11u
#define GAME_CURSOR_NESW_RESIZE 12u

typedef struct GameHostRequestV1 {
  uint32_t struct_size;
  uint32_t kind;
  uint32_t request_id;  // 0: no answer is expected
  uint32_t flags;
  int32_t x, y;
  uint32_t width, height;
  int32_t value;
  uint32_t format;
  uint32_t payload_offset;  // payloads lie back to back, in the order of the requests
  uint32_t payload_bytes;
  uint32_t reserved[2];
} GameHostRequestV1;

// ---- sound events and assets ----

#define GAME_AUDIO_PLAY 1u
#define GAME_AUDIO_START_LOOP 2u
#define GAME_AUDIO_STOP_LOOP 3u
#define GAME_AUDIO_SET_VOLUME 4u
#define GAME_AUDIO_STOP_ALL 5u
#define GAME_AUDIO_PAUSE_LOOP 6u   // with GAME_CAPABILITY_PAUSE
#define GAME_AUDIO_RESUME_LOOP 7u  // with GAME_CAPABILITY_PAUSE

typedef struct GameAudioEventV1 {
  uint32_t struct_size;
  uint32_t kind;
  uint32_t sound_id;
  uint32_t loop_id;
  float volume;
  uint32_t reserved;
} GameAudioEventV1;

typedef struct GameAssetInfoV1 {
  uint32_t struct_size;  // set by the host before the call
  uint32_t asset_id;
  uint64_t size;
  uint32_t flags;
  uint32_t reserved;
} GameAssetInfoV1;

// ---- voice: a service of the host, called by the core from any of its tasks ----

#define GAME_VOICE_ECHO_CANCELLATION 1u  // effects
#define GAME_VOICE_NOISE_SUPPRESSION 2u
#define GAME_VOICE_GAIN_CONTROL 4u

#define GAME_VOICE_ROUTE_DEFAULT 0u
#define GAME_VOICE_ROUTE_RECEIVER 1u
#define GAME_VOICE_ROUTE_SPEAKER 2u
#define GAME_VOICE_ROUTE_HEADSET 3u
#define GAME_VOICE_ROUTE_BLUETOOTH 4u

#define GAME_VOICE_FLAG_PROXIMITY 1u

#define GAME_VOICE_STATE_OPEN 1u
#define GAME_VOICE_STATE_RUNNING 2u
#define GAME_VOICE_STATE_INTERRUPTED 4u
#define GAME_VOICE_STATE_NO_MICROPHONE 8u

typedef struct GameVoiceConfigV1 {
  uint32_t struct_size;
  uint32_t sample_rate;  // 8000 to 48000
  uint32_t effects;
  uint32_t route;
  uint32_t playback_ms;  // 10 to 1000
  uint32_t capture_ms;   // 10 to 2000
  uint32_t flags;
  uint32_t reserved;
} GameVoiceConfigV1;

typedef struct GameVoiceStatusV1 {
  uint32_t struct_size;
  uint32_t state;
  uint32_t sample_rate;
  uint32_t effects;  // in force
  uint32_t available_effects;
  uint32_t route;
  uint32_t routes;  // bit r: route r can be chosen
  uint32_t queued;  // samples waiting to be played
  uint64_t played, silent, captured, dropped;
  uint32_t flags;
  uint32_t reserved[3];
} GameVoiceStatusV1;

// last_error gives the length it needs, with the NUL, and copies only when it fits.
typedef struct GameVoiceHostV1 {
  uint32_t struct_size;
  uint32_t reserved;
  void* context;  // handed back as the first argument
  GameStatus (*status)(void* context, GameVoiceStatusV1* out);
  GameStatus (*open)(void* context, const GameVoiceConfigV1* config);
  GameStatus (*close)(void* context);
  uint32_t (*play)(void* context, const float* samples, uint32_t count);  // samples accepted
  uint32_t (*capture)(void* context, float* samples, uint32_t capacity, uint32_t wait_ms);
  GameStatus (*set_route)(void* context, uint32_t route);
  GameStatus (*set_effects)(void* context, uint32_t effects);
  uint32_t (*last_error)(void* context, char* buffer, uint32_t capacity);
} GameVoiceHostV1;

// ---- calls: a service of the host, called by the core from any of its tasks ----

#define GAME_CALLS_FEATURE_SYSTEM_UI 1u
#define GAME_CALLS_FEATURE_VOIP_PUSH 2u

#define GAME_PUSH_ENVIRONMENT_NONE 0u
#define GAME_PUSH_ENVIRONMENT_SANDBOX 1u
#define GAME_PUSH_ENVIRONMENT_PRODUCTION 2u

#define GAME_CALLS_STATE_AUDIO_ACTIVE 1u
#define GAME_CALLS_STATE_BACKGROUND_LAUNCH 2u

#define GAME_CALL_EVENT_PUSH_TOKEN 1u
#define GAME_CALL_EVENT_PUSH 2u  // value: GAME_PUSH_*
#define GAME_CALL_EVENT_ANSWER 3u
#define GAME_CALL_EVENT_END 4u
#define GAME_CALL_EVENT_HOLD 5u
#define GAME_CALL_EVENT_MUTE 6u
#define GAME_CALL_EVENT_DTMF 7u  // value: GAME_DTMF_*
#define GAME_CALL_EVENT_START 8u
#define GAME_CALL_EVENT_AUDIO_ACTIVATED 9u
#define GAME_CALL_EVENT_AUDIO_DEACTIVATED 10u
#define GAME_CALL_EVENT_RESET 11u

#define GAME_PUSH_RINGING 0u
#define GAME_PUSH_REFUSED 1u
#define GAME_PUSH_INVALID 2u
#define GAME_PUSH_REFUSED_DND 3u
#define GAME_PUSH_REFUSED_BLOCKED 4u

#define GAME_DTMF_SINGLE_TONE 1u
#define GAME_DTMF_SOFT_PAUSE 2u
#define GAME_DTMF_HARD_PAUSE 3u

#define GAME_CALL_INFO_PHONE_NUMBER 1u  // flags of GameCallInfoV1
#define GAME_CALL_INFO_HOLD 2u
#define GAME_CALL_INFO_DTMF 4u

#define GAME_CALL_END_FAILED 1u
#define GAME_CALL_END_REMOTE 2u
#define GAME_CALL_END_UNANSWERED 3u
#define GAME_CALL_END_ANSWERED_ELSEWHERE 4u
#define GAME_CALL_END_DECLINED_ELSEWHERE 5u

#define GAME_CALL_OUTGOING_CONNECTING 1u
#define GAME_CALL_OUTGOING_CONNECTED 2u

typedef struct GameCallsStatusV1 {
  uint32_t struct_size;
  uint32_t features;
  uint32_t environment;
  uint32_t token_bytes;  // length of a push token
  uint32_t calls;
  uint32_t state;
  uint32_t queued;  // events waiting
  uint32_t reserved[5];
} GameCallsStatusV1;

typedef struct GameCallInfoV1 {
  uint32_t struct_size;
  uint32_t flags;
  uint8_t uuid[16];    // not all zero
  const char* handle;  // UTF-8 with a NUL, at most 4096 bytes; NULL for none
  const char* name;    // the same
  uint32_t reserved[2];
} GameCallInfoV1;

typedef struct GameCallEventV1 {
  uint32_t struct_size;
  uint32_t kind;
  uint8_t uuid[16];
  uint64_t action;  // to answer with fulfil or fail; 0 when no answer is wanted
  uint32_t value;
  uint32_t payload_bytes;
  uint32_t reserved[4];
} GameCallEventV1;

typedef struct GameCallsHostV1 {
  uint32_t struct_size;
  uint32_t reserved;
  void* context;  // handed back as the first argument
  GameStatus (*status)(void* context, GameCallsStatusV1* out);
  GameStatus (*next_event)(void* context, GameCallEventV1* event, uint8_t* payload,
                           uint32_t capacity, uint32_t wait_ms);
  GameStatus (*report_incoming)(void* context, const GameCallInfoV1* call);
  GameStatus (*start_outgoing)(void* context, const GameCallInfoV1* call);
  GameStatus (*report_outgoing)(void* context, const uint8_t uuid[16], uint32_t progress);
  GameStatus (*update)(void* context, const GameCallInfoV1* call);
  GameStatus (*report_ended)(void* context, const uint8_t uuid[16], uint32_t reason);
  GameStatus (*request)(void* context, const uint8_t uuid[16], uint32_t kind, uint32_t value,
                        const char* text);
  GameStatus (*fulfil)(void* context, uint64_t action);
  GameStatus (*fail)(void* context, uint64_t action);
  uint32_t (*last_error)(void* context, char* buffer, uint32_t capacity);
} GameCallsHostV1;

// ---- the numbers of the records that game_abi_struct_size knows ----

#define GAME_STRUCT_CONFIG_V1 1u
#define GAME_STRUCT_INPUT_V1 2u
#define GAME_STRUCT_LIFECYCLE_V1 3u
#define GAME_STRUCT_RENDER_COMMAND_V1 4u
#define GAME_STRUCT_RENDER_COMMAND_V2 5u
#define GAME_STRUCT_AUDIO_EVENT_V1 6u
#define GAME_STRUCT_ASSET_INFO_V1 7u
#define GAME_STRUCT_CONFIG_V2 8u
#define GAME_STRUCT_RAW_INPUT_V1 9u
#define GAME_STRUCT_HOST_REQUEST_V1 10u
#define GAME_STRUCT_FRAMEBUFFER_INFO_V1 11u
#define GAME_STRUCT_RECT_V1 12u
#define GAME_STRUCT_VOICE_HOST_V1 13u
#define GAME_STRUCT_VOICE_CONFIG_V1 14u
#define GAME_STRUCT_VOICE_STATUS_V1 15u
#define GAME_STRUCT_CALLS_HOST_V1 16u
#define GAME_STRUCT_CALLS_STATUS_V1 17u
#define GAME_STRUCT_CALL_EVENT_V1 18u
#define GAME_STRUCT_CALL_INFO_V1 19u

static_assert(sizeof(GameConfigV1) == 40, "layout");
static_assert(sizeof(GameConfigV2) == 80, "layout");
static_assert(sizeof(GameInputV1) == 40, "layout");
static_assert(sizeof(GameRawInputV1) == 112 && offsetof(GameRawInputV1, payload_offset) == 96,
              "layout");
static_assert(sizeof(GameLifecycleV1) == 24, "layout");
static_assert(sizeof(GameRenderCommandV1) == 48, "layout");
static_assert(sizeof(GameRenderCommandV2) == 88, "layout");
static_assert(sizeof(GameVertexV1) == 8 && sizeof(GameVertexAttributesV1) == 24, "layout");
static_assert(sizeof(GameBodyVertexV1) == 32 && sizeof(GameBodyParamsV1) == 80, "layout");
static_assert(sizeof(GameBodyTilesV1) == 100 && sizeof(GameViewV1) == 80, "layout");
static_assert(sizeof(GameJointMatrixV1) == 48 && sizeof(GameSkinnedMeshInfoV1) == 16, "layout");
static_assert(sizeof(GameSkinVertexV1) == 56 && sizeof(GameTextureInfoV1) == 32, "layout");
static_assert(sizeof(GameFramebufferInfoV1) == 64 && sizeof(GameRectV1) == 16, "layout");
static_assert(sizeof(GameHostRequestV1) == 56 && offsetof(GameHostRequestV1, payload_offset) == 40,
              "layout");
static_assert(sizeof(GameAudioEventV1) == 24 && sizeof(GameAssetInfoV1) == 24, "layout");
static_assert(sizeof(GameVoiceConfigV1) == 32 && sizeof(GameVoiceStatusV1) == 80, "layout");
static_assert(sizeof(GameVoiceHostV1) == 80 && offsetof(GameVoiceHostV1, last_error) == 72,
              "layout");
static_assert(sizeof(GameCallsStatusV1) == 48 && sizeof(GameCallInfoV1) == 48, "layout");
static_assert(sizeof(GameCallEventV1) == 56, "layout");
static_assert(sizeof(GameCallsHostV1) == 104 && offsetof(GameCallsHostV1, last_error) == 96,
              "layout");

// ---- functions of the core ----

// What the core is. They need no game.
GAME_API uint32_t game_abi_version(void);
GAME_API uint32_t game_abi_struct_size(uint32_t id);  // 0 for an unknown one
GAME_API uint64_t game_abi_capabilities(void);        // 0 when no application is registered

// A game lives from its creation to game_destroy; handles begin at 1 and are never
// used again. The arguments are UTF-8 texts, each ended by a NUL.
GAME_API GameStatus game_create(const GameConfigV1* config, uint64_t* game);
GAME_API GameStatus game_create_v2(const GameConfigV2* config, const char* arguments,
                                   uint32_t argument_bytes, uint64_t* game);
GAME_API GameStatus game_destroy(uint64_t game);

// The text of the last failure with its NUL, sizes in bytes; empty after a success.
GAME_API GameStatus game_last_error(uint64_t game, char* out, uint32_t capacity,
                                    uint32_t* required);

// One fixed step: input, then the update. A refused batch delivers nothing.
GAME_API GameStatus game_submit_input(uint64_t game, const GameInputV1* events, uint32_t count);
GAME_API GameStatus game_submit_raw_input_v1(uint64_t game, const GameRawInputV1* events,
                                             uint32_t count, const uint8_t* payload,
                                             uint32_t payload_bytes);
GAME_API GameStatus game_lifecycle(uint64_t game, const GameLifecycleV1* event);
GAME_API GameStatus game_update(uint64_t game);

// Each call renders a new frame, the counting call too. The version 1 form gives
// only the rectangles.
GAME_API GameStatus game_render_commands(uint64_t game, GameRenderCommandV1* out, uint32_t capacity,
                                         uint32_t* required);
GAME_API GameStatus game_render_commands_v2(uint64_t game, GameRenderCommandV2* out,
                                            uint32_t capacity, uint32_t* required);

// The side tables of the last rendered frame; asking changes nothing.
GAME_API GameStatus game_render_vertices_v1(uint64_t game, GameVertexV1* out, uint32_t capacity,
                                            uint32_t* required);
GAME_API GameStatus game_render_depths_v1(uint64_t game, float* out, uint32_t capacity,
                                          uint32_t* required);
GAME_API GameStatus game_render_vertex_attributes_v1(uint64_t game, GameVertexAttributesV1* out,
                                                     uint32_t capacity, uint32_t* required);
GAME_API GameStatus game_render_indices_v1(uint64_t game, uint32_t* out, uint32_t capacity,
                                           uint32_t* required);
GAME_API GameStatus game_render_body_vertices_v1(uint64_t game, GameBodyVertexV1* out,
                                                 uint32_t capacity, uint32_t* required);
GAME_API GameStatus game_render_body_params_v1(uint64_t game, GameBodyParamsV1* out,
                                               uint32_t capacity, uint32_t* required);
GAME_API GameStatus game_render_views_v1(uint64_t game, GameViewV1* out, uint32_t capacity,
                                         uint32_t* required);
GAME_API GameStatus game_render_palettes_v1(uint64_t game, GameJointMatrixV1* out,
                                            uint32_t capacity, uint32_t* required);
GAME_API GameStatus game_render_body_tiles_v1(uint64_t game, GameBodyTilesV1* out,
                                              uint32_t capacity, uint32_t* required);
GAME_API GameStatus game_render_body_vertex_tiles_v1(uint64_t game, uint8_t* out, uint32_t capacity,
                                                     uint32_t* required);

// Skinned meshes that wait for the host. Taking one, a release too, removes it.
GAME_API GameStatus game_skinned_meshes_v1(uint64_t game, GameSkinnedMeshInfoV1* out,
                                           uint32_t capacity, uint32_t* required);
GAME_API GameStatus game_skinned_mesh_take_v1(uint64_t game, uint32_t id, GameSkinVertexV1* out,
                                              uint32_t capacity, uint32_t* required);
GAME_API GameStatus game_skinned_mesh_tiles_v1(uint64_t game, uint32_t id, uint8_t* out,
                                               uint32_t capacity, uint32_t* required);

// The whole queue of host requests, when both buffers hold it.
GAME_API GameStatus game_host_requests_v1(uint64_t game, GameHostRequestV1* out, uint32_t capacity,
                                          uint32_t* required, uint8_t* payload,
                                          uint32_t payload_capacity, uint32_t* required_payload);

// Framebuffers: ask for the changed rectangles, then copy each with the generation
// that came with them. GAME_STATUS_NOT_FOUND: the core made it anew, begin again.
GAME_API GameStatus game_framebuffers_v1(uint64_t game, GameFramebufferInfoV1* out,
                                         uint32_t capacity, uint32_t* required);
GAME_API GameStatus game_framebuffer_dirty_v1(uint64_t game, uint32_t id, GameRectV1* out,
                                              uint32_t capacity, uint32_t* required,
                                              uint32_t* generation);
GAME_API GameStatus game_framebuffer_copy_v1(uint64_t game, uint32_t id, uint32_t generation,
                                             const GameRectV1* rect, uint8_t* pixels,
                                             uint32_t pitch, uint64_t capacity);

// Textures that wait for the host. Copying one, a release too, removes it.
GAME_API GameStatus game_textures_v1(uint64_t game, GameTextureInfoV1* out, uint32_t capacity,
                                     uint32_t* required);
GAME_API GameStatus game_texture_copy_v1(uint64_t game, uint32_t id, uint8_t* pixels,
                                         uint32_t pitch, uint64_t capacity);

// Sound: the events of the last steps, and the game's own service. When initialize
// answers GAME_STATUS_UNSUPPORTED the host plays the events itself.
GAME_API GameStatus game_audio_events_v1(uint64_t game, GameAudioEventV1* out, uint32_t capacity,
                                         uint32_t* required);
GAME_API GameStatus game_audio_service_initialize_v1(uint64_t game, const char* path,
                                                     uint32_t path_bytes);
GAME_API GameStatus game_audio_service_suspend_v1(uint64_t game, uint32_t suspend);
GAME_API GameStatus game_audio_service_reopen_v1(uint64_t game);

// Asset files, read from start to end; 0 bytes read is the end.
GAME_API GameStatus game_asset_open_v1(uint64_t game, uint32_t id, GameAssetInfoV1* info,
                                       uint64_t* asset);
GAME_API GameStatus game_asset_read_v1(uint64_t game, uint64_t asset, uint8_t* buffer,
                                       uint32_t capacity, uint32_t* bytes_read);
GAME_API GameStatus game_asset_close_v1(uint64_t game, uint64_t asset);

// Hands a service of the host to the core, which copies the table; NULL withdraws
// it. Its functions and context stay valid until then, or until game_destroy.
GAME_API GameStatus game_voice_host_v1(uint64_t game, const GameVoiceHostV1* host);
GAME_API GameStatus game_calls_host_v1(uint64_t game, const GameCallsHostV1* host);

#ifdef __cplusplus
}
#endif

#endif
