#include "native/requests/applier.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <array>

#include "base/bytes.h"

namespace game_runtime {
namespace {

constexpr uint64_t kAll = ~0ull;

class ApplierTest : public testing::Test {
 protected:
  void SetUp() override {
    SDL_SetHint(SDL_HINT_VIDEO_DRIVER, "dummy");
    ASSERT_TRUE(SDL_Init(SDL_INIT_VIDEO));
    window = SDL_CreateWindow("first", 320, 200, SDL_WINDOW_HIDDEN | SDL_WINDOW_RESIZABLE);
  }
  void TearDown() override { SDL_Quit(); }

  void ask(HostRequestApplier& applier, GameHostRequestV1 request, std::string_view payload = {}) {
    request.struct_size = sizeof request;
    request.payload_bytes = uint32_t(payload.size());
    applier.Handle(request, base::bytesof(payload), batch);
  }
  // What the request answers; a record of kind 0 when it does not.
  GameRawInputV1 answer(HostRequestApplier& applier, GameHostRequestV1 request,
                        std::string_view payload = {}) {
    batch.Clear();
    request.request_id = 42;
    ask(applier, request, payload);
    return batch.records().empty() ? GameRawInputV1{} : batch.records()[0];
  }
  std::string payload() const { return {batch.payload().begin(), batch.payload().end()}; }

  SDL_Window* window;
  RawInputBatch batch;
};

TEST_F(ApplierTest, TitlesEndAtTheirNul) {
  HostRequestApplier applier(window, kAll);
  ask(applier, {.kind = GAME_REQUEST_SET_TITLE}, {"abc\0def", 7});
  EXPECT_STREQ(SDL_GetWindowTitle(window), "abc");
}

TEST_F(ApplierTest, IgnoresWhatWasNotOfferedOrIsMalformed) {
  HostRequestApplier applier(window, kAll & ~GAME_CAPABILITY_WINDOW_CONTROL);
  ask(applier, {.kind = GAME_REQUEST_SET_TITLE}, "no");
  ask(applier, {.kind = GAME_REQUEST_QUIT});
  EXPECT_FALSE(applier.QuitRequested());

  HostRequestApplier able(window, kAll);
  able.Handle({.struct_size = 56, .kind = 1, .payload_offset = 1, .payload_bytes = ~0u}, {}, batch);
  able.Handle({.struct_size = 55, .kind = 1}, {}, batch);
  ask(able, {.kind = GAME_REQUEST_SET_WINDOW_SIZE, .width = 0, .height = 300});
  ask(able, {.kind = 30});
  ask(able, {.kind = 0});
  int w, h;
  SDL_GetWindowSize(window, &w, &h);
  EXPECT_EQ(w * 1000 + h, 320200);
  EXPECT_STREQ(SDL_GetWindowTitle(window), "first");
}

TEST_F(ApplierTest, ClipboardGoesBothWays) {
  HostRequestApplier applier(window, kAll);
  GameRawInputV1 empty = answer(applier, {.kind = GAME_REQUEST_GET_CLIPBOARD});
  EXPECT_EQ(empty.kind, GAME_RAW_CLIPBOARD);
  EXPECT_EQ(empty.request_id, 42);
  EXPECT_EQ(empty.flags + empty.payload_bytes, 0);

  ask(applier, {.kind = GAME_REQUEST_SET_CLIPBOARD}, "text");
  answer(applier, {.kind = GAME_REQUEST_GET_CLIPBOARD});
  EXPECT_EQ(payload(), "text");
  SDL_SetClipboardText("caf\xe9 cr\xe8\xe8me");
  answer(applier, {.kind = GAME_REQUEST_GET_CLIPBOARD});
  EXPECT_EQ(payload(), "caf\uFFFD cr\uFFFDme") << "another program's bytes";

  const char* type = "text/plain;charset=utf-8";
  int asked = 0;
  auto slow = [](void* times, const char*, size_t* size) -> const void* {
    *size = ++*static_cast<int*>(times) < 3 ? 2 : 4;
    if (*size == 2) SDL_SetError("Pipe timeout");
    return "slow";
  };
  SDL_SetClipboardData(slow, nullptr, &asked, &type, 1);
  answer(applier, {.kind = GAME_REQUEST_GET_CLIPBOARD});
  EXPECT_EQ(payload(), "slow") << "as Wayland's programs may be";

  auto old = [](void*, const char*, size_t* size) -> const void* {
    SDL_Delay(1001);
    SDL_SetError("Selection timeout");
    *size = 3;
    return "old";
  };
  SDL_SetClipboardData(old, nullptr, nullptr, &type, 1);
  EXPECT_EQ(answer(applier, {.kind = GAME_REQUEST_GET_CLIPBOARD}).flags, GAME_RAW_FLAG_FAILED);
  EXPECT_EQ(payload(), "");
}

TEST_F(ApplierTest, ReadsBackWhatFits) {
  HostRequestApplier applier(window, kAll);
  GameHostRequestV1 read{.kind = GAME_REQUEST_READBACK, .x = 5, .width = 100, .height = 100};
  EXPECT_EQ(answer(applier, read).flags, GAME_RAW_FLAG_FAILED) << "nobody draws";
  applier.SetReadback([](const SDL_Rect& rect, std::vector<uint8_t>& pixels) {
    pixels.assign(size_t(rect.w) * rect.h * 4, uint8_t(rect.x));
    return true;
  });
  GameRawInputV1 good = answer(applier, read);
  EXPECT_EQ(good.payload_bytes, 40000);
  EXPECT_EQ(good.width, 100);
  EXPECT_TRUE(applier.TakeRedraw());
  EXPECT_FALSE(applier.TakeRedraw());
  for (auto [w, h] : {std::pair(16385u, 1u), {0u, 1u}, {16384u, 16384u}, {65536u, 65536u}}) {
    read.width = w;
    read.height = h;
    EXPECT_EQ(answer(applier, read).flags, GAME_RAW_FLAG_FAILED) << w << 'x' << h;
  }
}

TEST_F(ApplierTest, CursorsOfTheCore) {
  HostRequestApplier applier(window, kAll);
  SDL_Cursor* plain = SDL_GetCursor();
  GameHostRequestV1 cursor{.kind = GAME_REQUEST_SET_CURSOR,
                           .x = 20,
                           .y = -3,
                           .width = 16,
                           .height = 16,
                           .format = GAME_CURSOR_FORMAT_MONO16};
  ask(applier, cursor, std::string(64, '\xff'));
  SDL_Cursor* own = SDL_GetCursor();
  EXPECT_NE(own, plain);

  cursor.format = GAME_CURSOR_FORMAT_RGBA32;
  cursor.width = 257;
  cursor.height = 1;
  testing::internal::CaptureStderr();
  ask(applier, cursor, std::string(257 * 4, '\xff'));
  EXPECT_EQ(testing::internal::GetCapturedStderr(),
            "Ignoring cursor request with format 2, 257x1\n");
  EXPECT_EQ(SDL_GetCursor(), own);
  ask(applier, {.kind = GAME_REQUEST_RESET_CURSOR});
  EXPECT_EQ(SDL_GetCursor(), SDL_GetDefaultCursor());
}

TEST(Cursor, BitsBecomePixelsOfAnySize) {
  std::array<uint8_t, 32> image{0x80}, mask{0xc0, 0x01};  // black, white, nothing... white
  for (int scale : {1, 2}) {
    std::vector<uint32_t> pixels(256 * scale * scale, 0x12345678);
    Mono16ToRGBA(image.data(), mask.data(), scale, reinterpret_cast<uint8_t*>(pixels.data()),
                 64 * scale);
    auto at = [&](int x, int y) { return pixels[(y * 16 * scale + x) * scale]; };
    EXPECT_EQ(at(0, 0), 0xff000000) << scale;
    EXPECT_EQ(at(1, 0), 0xffffffff) << scale;
    EXPECT_EQ(at(2, 0), 0x00ffffff) << scale;
    EXPECT_EQ(at(15, 0), 0xffffffff) << scale;
    EXPECT_EQ(at(0, 1), 0x00ffffff) << scale;
    EXPECT_EQ(pixels[scale - 1], 0xff000000) << "the whole of the first pixel";
  }
}

TEST_F(ApplierTest, DevicesThatAreNotThere) {
  HostRequestApplier applier(window, kAll);
  struct Case {
    uint32_t kind;
    std::string payload;
    uint32_t answer, flags;
  };
  for (const Case& c : {
           Case{GAME_REQUEST_POST_NOTIFICATION,
                {"a\0b\0\0", 5},
                GAME_RAW_NOTIFIED,
                GAME_RAW_FLAG_UNSUPPORTED},
           Case{GAME_REQUEST_POST_NOTIFICATION,
                {"a\0b\0", 4},
                GAME_RAW_NOTIFIED,
                GAME_RAW_FLAG_FAILED},
           Case{GAME_REQUEST_POST_NOTIFICATION,
                {"a\0b\0\0c", 6},
                GAME_RAW_NOTIFIED,
                GAME_RAW_FLAG_FAILED},
           Case{GAME_REQUEST_LIST_CAMERAS, "", GAME_RAW_CAMERAS, 0},
           Case{GAME_REQUEST_LIST_SENSORS, "", GAME_RAW_SENSORS, 0},
           Case{GAME_REQUEST_SET_TORCH, "back", GAME_RAW_TORCH, GAME_RAW_FLAG_UNSUPPORTED},
       }) {
    GameRawInputV1 record = answer(applier, {.kind = c.kind}, c.payload);
    SCOPED_TRACE(fmt::format("request {} with {} bytes", c.kind, c.payload.size()));
    EXPECT_EQ(record.kind, c.answer);
    EXPECT_EQ(record.flags, c.flags);
    EXPECT_EQ(payload(), c.flags == GAME_RAW_FLAG_FAILED ? "malformed notification" : "");
  }
}

TEST_F(ApplierTest, InjectedInputIsAnEvent) {
  HostRequestApplier applier(window, kAll);
  auto inject = [&](GameRawInputV1 record, std::string_view text) {
    record.struct_size = sizeof record;
    std::string bytes(reinterpret_cast<const char*>(&record), sizeof record);
    ask(applier, {.kind = GAME_REQUEST_INJECT_INPUT}, bytes.append(text));
  };
  SDL_FlushEvents(SDL_EVENT_FIRST, SDL_EVENT_LAST);
  inject({.kind = GAME_RAW_TEXT, .payload_offset = 1, .payload_bytes = 3}, "_abc_");
  inject({.kind = GAME_RAW_TEXT, .payload_offset = ~0u, .payload_bytes = 3}, "_abc_");
  inject({.kind = GAME_RAW_CLOSE_REQUESTED}, "");
  SDL_Event event;
  ASSERT_TRUE(SDL_PollEvent(&event));
  EXPECT_EQ(event.type, SDL_EVENT_TEXT_INPUT);
  EXPECT_STREQ(event.text.text, "abc");
  ASSERT_TRUE(SDL_PollEvent(&event));
  EXPECT_EQ(event.type, SDL_EVENT_WINDOW_CLOSE_REQUESTED);
  ASSERT_TRUE(SDL_PollEvent(&event)) << "closing the last window ends the program";
  EXPECT_EQ(event.type, SDL_EVENT_QUIT);
  EXPECT_FALSE(SDL_PollEvent(&event));
}

// ---- requests that wait ----

// The kept requests as "kind:value:payload".
class KeptTest : public testing::Test {
 protected:
  void keep(uint32_t kind, int value = 0, std::string text = {}, uint32_t flags = 0) {
    kept.Keep({.kind = kind, .flags = flags, .value = value}, base::bytesof(text));
  }
  std::string take(bool background = false) {
    std::string all;
    for (const KeptRequest& k : kept.Take(background))
      all += std::to_string(k.request.kind) + ":" + std::to_string(k.request.value) + ":" +
             std::string(k.payload.begin(), k.payload.end()) + " ";
    return all;
  }

  KeptHostRequests kept{true};
};

TEST_F(KeptTest, OnlyTheLatestStateIsKept) {
  keep(GAME_REQUEST_SET_TITLE, 0, "first");
  keep(GAME_REQUEST_SET_CURSOR, 0, "image");
  keep(GAME_REQUEST_SET_TITLE, 0, "second");
  keep(GAME_REQUEST_SET_SYSTEM_CURSOR, 3);
  keep(GAME_REQUEST_SET_FULLSCREEN, 1);
  keep(GAME_REQUEST_SET_FULLSCREEN, 0, "", GAME_FULLSCREEN_TOGGLE);
  EXPECT_EQ(take(), "1:0:second 21:3: 5:0: ");
  EXPECT_EQ(take(), "");
}

TEST_F(KeptTest, TogglesCancelOut) {
  for (int i = 0; i < 2; ++i) keep(GAME_REQUEST_SET_FULLSCREEN, 1, "", GAME_FULLSCREEN_TOGGLE);
  EXPECT_EQ(kept.Size(), 0);
  kept = KeptHostRequests(false);
  for (int i = 0; i < 2; ++i) keep(GAME_REQUEST_SET_FULLSCREEN, 1, "", GAME_FULLSCREEN_TOGGLE);
  EXPECT_EQ(take(), "5:1: ") << "a host without toggles is told what to set";
}

TEST_F(KeptTest, AClipboardReadSeesWhatWasPutThereBefore) {
  keep(GAME_REQUEST_SET_CLIPBOARD, 0, "a");
  keep(GAME_REQUEST_GET_CLIPBOARD);
  keep(GAME_REQUEST_SET_CLIPBOARD, 0, "b");
  keep(GAME_REQUEST_SET_CLIPBOARD, 0, "c");
  EXPECT_EQ(take(), "10:0:a 11:0: 10:0:c ");
}

TEST_F(KeptTest, SurfacesHaveADisplayEach) {
  for (int surface : {1, 2, 1}) keep(GAME_REQUEST_SET_SURFACE_DISPLAY, surface);
  EXPECT_EQ(take(), "19:2: 19:1: ");
}

TEST_F(ApplierTest, WaitsForAWindowAndForTheForeground) {
  HostRequestApplier applier(nullptr, kAll);
  applier.SetBackground(true);
  ask(applier, {.kind = GAME_REQUEST_SET_TITLE}, "later");
  ask(applier, {.kind = GAME_REQUEST_READBACK, .request_id = 1, .width = 1, .height = 1});
  ask(applier, {.kind = GAME_REQUEST_QUIT, .value = 3});
  EXPECT_EQ(applier.Kept().Size(), 2);
  EXPECT_EQ(applier.ExitStatus(), 3) << "needs no window";
  EXPECT_EQ(applier.ApplyKept(batch), 0);

  applier.SetWindow(window);
  EXPECT_EQ(applier.ApplyKept(batch), 1);
  EXPECT_STREQ(SDL_GetWindowTitle(window), "later");
  ask(applier, {.kind = GAME_REQUEST_SET_TITLE}, "at once");
  EXPECT_STREQ(SDL_GetWindowTitle(window), "at once");
  EXPECT_TRUE(batch.records().empty());

  applier.SetBackground(false);
  EXPECT_EQ(applier.ApplyKept(batch), 1);
  EXPECT_EQ(batch.records().size(), 1);
}

}  // namespace
}  // namespace game_runtime
