/*
 * Checks how a batch of raw input shrinks and how it is handed over. The first tests fill a
 * RawInputBatch, call Compact or Bound and look at the count, contents and sequence numbers of
 * what is left; one more puts a touch mark on a batch. The last three hand a batch to Core, whose
 * take gives SubmitRawInputBatch a callback that copies every call, so that splits, offsets and
 * early ends can be compared. The limits are passed by hand, so no test rests on the defaults.
 */
#include "native/input/raw_batch.h"

#include <gtest/gtest.h>

#include <string>

#include "base/bytes.h"
#include "native/input/events.h"

namespace game_runtime {
namespace {

using base::bytesof;

TEST(RawInputBatch, MovesInARowBecomeTheNewestOne) {
  RawInputBatch batch;
  for (int i = 0; i < 5000; ++i) batch.Add(GAME_RAW_MOUSE_MOTION, i).x = float(i);
  batch.Compact(4096);
  ASSERT_EQ(batch.records().size(), 1);
  // x counts from 0 and sequence numbers from 1, so the newest of 5000 moves has 4999 and 5000.
  EXPECT_EQ(batch.records()[0].x, 4999);
  EXPECT_EQ(batch.records()[0].sequence, 5000);
}

TEST(RawInputBatch, WheelTurnsInARowAddUp) {
  RawInputBatch batch;
  for (int i : {1, 2}) {
    GameRawInputV1& wheel = batch.Add(GAME_RAW_MOUSE_WHEEL, 0);
    // 0.5 and 1 add up to 1.5 without rounding, so an exact comparison will do.
    wheel.wheel_y = float(i) / 2;
    wheel.wheel_integer_x = i;
  }
  batch.Compact(4096);
  ASSERT_EQ(batch.records().size(), 1);
  EXPECT_EQ(batch.records()[0].wheel_y, 1.5);
  EXPECT_EQ(batch.records()[0].wheel_integer_x, 3);
  EXPECT_EQ(batch.records()[0].sequence, 2);
}

TEST(RawInputBatch, DropsOldMovesButNoKey) {
  RawInputBatch batch;
  for (uint32_t i = 0; i < 3000; ++i) {
    // Moves and keys take turns, so nothing merges and 6000 records remain. The oldest 1904 moves
    // must go to reach 4096, which leaves 1096 moves beside the 3000 keys.
    batch.Add(GAME_RAW_MOUSE_MOTION, 0);
    batch.Add(GAME_RAW_KEY, 0).keycode = i;
  }
  batch.Bound(4096);
  ASSERT_EQ(batch.records().size(), 4096);
  uint32_t keys = 0;
  for (const GameRawInputV1& record : batch.records())
    if (record.kind == GAME_RAW_KEY) {
      EXPECT_EQ(record.keycode, keys++);
    }
  EXPECT_EQ(keys, 3000);
  EXPECT_EQ(batch.records().back().sequence, 6000);

  // Not looked at again before it has doubled.
  while (batch.records().size() < 8192) batch.Add(GAME_RAW_MOUSE_MOTION, 0);
  // The first Bound left 4096 records and a threshold of 8192, which is not yet exceeded.
  batch.Bound(4096);
  EXPECT_EQ(batch.records().size(), 8192);
  batch.Add(GAME_RAW_MOUSE_MOTION, 0);
  // One more passes the threshold. The 4097 moves just added are neighbours and merge into one.
  batch.Bound(4096);
  EXPECT_LE(batch.records().size(), 4097);
}

TEST(RawInputBatch, TouchMarkNeverLandsOnAKey) {
  RawInputBatch batch;
  batch.Add(GAME_RAW_KEY, 0);
  SDL_Event event{};
  event.motion.type = SDL_EVENT_MOUSE_MOTION;
  event.motion.which = SDL_TOUCH_MOUSEID;
  MarkTouchMouse(event, batch);
  EXPECT_EQ(batch.records()[0].flags, 0);
  batch.Add(GAME_RAW_MOUSE_MOTION, 0);
  MarkTouchMouse(event, batch);
  EXPECT_EQ(batch.records()[1].flags, GAME_RAW_FLAG_TOUCH_MOUSE);
}

// What a core was given, call by call.
struct Core {
  std::vector<std::vector<GameRawInputV1>> calls;
  std::vector<std::string> payloads;
  GameStatus status = GAME_STATUS_OK;

  GameStatus take(const RawInputBatch& batch, uint32_t events, uint64_t payload) {
    return SubmitRawInputBatch(
        batch,
        [this](const GameRawInputV1* records, uint32_t n, const uint8_t* bytes, uint32_t size) {
          // Copied, because SubmitRawInputBatch empties and refills its buffers between calls.
          calls.emplace_back(records, records + n);
          payloads.emplace_back(bytes, bytes + size);
          return status;
        },
        events, payload);
  }
};

TEST(SubmitRawInputBatch, SplitsWhatIsTooLong) {
  RawInputBatch batch;
  Core core;
  EXPECT_EQ(core.take(batch, 65536, 100), GAME_STATUS_OK);
  EXPECT_EQ(core.calls.size(), 1) << "an empty batch is handed over, too";

  for (int i = 0; i < 70000; ++i) batch.Add(GAME_RAW_KEY, 0);
  core = {};
  EXPECT_EQ(core.take(batch, 65536, 100), GAME_STATUS_OK);
  ASSERT_EQ(core.calls.size(), 2);
  EXPECT_EQ(core.calls[0].size(), 65536);
  EXPECT_EQ(core.calls[1].size(), 70000 - 65536);

  core = {.status = GAME_STATUS_GAME_ERROR};
  EXPECT_EQ(core.take(batch, 65536, 100), GAME_STATUS_GAME_ERROR);
  // The first chunk fails, so the other 4464 records are not sent.
  EXPECT_EQ(core.calls.size(), 1);
}

TEST(SubmitRawInputBatch, PayloadsGoWithTheirRecords) {
  RawInputBatch batch;
  for (const char* text : {"abc", "defgh", "ij"})
    batch.AttachPayload(batch.Add(GAME_RAW_TEXT, 0), bytesof(text));
  Core core;
  core.take(batch, 10, 8);
  // The first two texts fill the 8 bytes exactly; "ij" would make 10, so it opens a second call
  // and its offset starts again at 0.
  EXPECT_EQ(core.payloads, (std::vector<std::string>{"abcdefgh", "ij"}));
  EXPECT_EQ(core.calls[0][1].payload_offset, 3);
  EXPECT_EQ(core.calls[1][0].payload_offset, 0);
}

// An answer that is too large must still end the question, and be valid to the core.
TEST(SubmitRawInputBatch, AnswersThatAreTooLargeFail) {
  struct Case {
    uint32_t kind;
    bool sent, failed;
  };
  for (Case c : {Case{GAME_RAW_CLIPBOARD, true, true}, Case{GAME_RAW_READBACK, true, true},
                 Case{GAME_RAW_FOLDER_CHOSEN, true, true}, Case{GAME_RAW_PHOTO, true, true},
                 Case{GAME_RAW_DEPTH, true, true}, Case{GAME_RAW_TEXT, false, false},
                 Case{GAME_RAW_TEXT_EDITING, true, false}}) {
    RawInputBatch batch;
    GameRawInputV1& record = batch.Add(c.kind, 0);
    record.width = record.height = 7;
    record.request_id = 9;
    // Eight bytes against a limit of seven.
    batch.AttachPayload(record, bytesof("too long"));
    Core core;
    EXPECT_EQ(core.take(batch, 10, 7), GAME_STATUS_OK);
    // Here sent counts as 1 or 0: the text record is dropped along with its payload, and an empty
    // chunk is not submitted.
    ASSERT_EQ(core.calls.size(), c.sent) << c.kind;
    if (!c.sent) continue;
    const GameRawInputV1& sent = core.calls[0][0];
    EXPECT_EQ(sent.payload_bytes, 0) << c.kind;
    EXPECT_EQ(sent.request_id, 9);
    EXPECT_EQ(sent.flags, c.failed ? GAME_RAW_FLAG_FAILED : 0) << c.kind;
    EXPECT_EQ(sent.width, c.failed ? 0 : 7) << c.kind;
  }
}

}  // namespace
}  // namespace game_runtime
