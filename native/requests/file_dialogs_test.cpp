/*
 * Tests the folder dialog service without showing a dialog. The fixture's service gets a fake
 * dialog that stores the request and the completion, so a test decides when, from which thread and
 * with what the dialog ends. Answers pass through a RawInputBatch and are compared as strings of
 * id, flags and payload. Scripted dialogs, which answer from a thread of their own, and the
 * bookmark requests are tested through the same batch.
 */
#include "native/requests/file_dialogs.h"

#include <gtest/gtest.h>

#include <thread>

#include "base/bytes.h"

namespace game_runtime {
namespace {

using namespace std::chrono_literals;
using namespace std::string_literals;

constexpr uint32_t kFailed = GAME_RAW_FLAG_FAILED;

class FileDialogsTest : public testing::Test {
 protected:
  // The string literals need the s suffix: without it the text would end at the first NUL.
  void choose(uint32_t id, const std::string& payload = "Title\0/home\0"s) {
    service.ChooseFolder(id, nullptr, base::bytesof(payload), batch);
  }
  // The only answer so far, as "id flags payload".
  std::string answer() {
    std::string text;
    for (const GameRawInputV1& record : batch.records())
      text += std::to_string(record.request_id) + " " + std::to_string(record.flags) + " " +
              std::string(batch.payload().begin() + record.payload_offset,
                          batch.payload().begin() + record.payload_offset + record.payload_bytes);
    // Emptied so that the next call sees only newer records. A record too many would lengthen the
    // string and fail the comparison.
    batch.Clear();
    return text;
  }
  static std::string text(uint32_t id, uint32_t flags, const std::string& payload = "") {
    return std::to_string(id) + " " + std::to_string(flags) + " " + payload;
  }

  RawInputBatch batch;
  FolderDialogRequest asked;
  FolderDialogCompletion complete;
  // Declared last, so it is destroyed before the members that its dialog writes to.
  FileDialogService service{
      [this](const FolderDialogRequest& request, FolderDialogCompletion done) {
        asked = request;
        complete = std::move(done);
      }};
};

TEST_F(FileDialogsTest, OneDialogAtATime) {
  choose(5);
  EXPECT_EQ(asked.title + asked.location, "Title/home");
  service.Collect(batch);
  EXPECT_EQ(answer(), "");
  choose(6);
  EXPECT_EQ(answer(), text(6, GAME_RAW_FLAG_BUSY));
  // Completes from another thread, as a system dialog may. The join makes sure that the result is
  // there before the next request.
  std::thread(complete, FolderDialogResult{FolderDialogResult::kChosen, "/home/é"}).join();
  choose(7);
  EXPECT_EQ(answer(), text(7, GAME_RAW_FLAG_BUSY)) << "until the answer is taken";
  service.Collect(batch);
  EXPECT_EQ(answer(), text(5, 0, "/home/é"));
  choose(8);
  // A cancelled dialog has no payload, even if its result carries a text.
  complete({FolderDialogResult::kCancelled, "ignored"});
  service.Collect(batch);
  EXPECT_EQ(answer(), text(8, GAME_RAW_FLAG_CANCELLED));
}

TEST_F(FileDialogsTest, MalformedRequestsAndAnswers) {
  // In order: one text, a missing last NUL, three texts, nothing at all, a byte that is not UTF-8,
  // and a title one byte over the limit.
  for (const std::string& payload : {"one\0"s, "one\0two"s, "one\0two\0three\0"s, ""s,
                                     "\xff\0two\0"s, std::string(65537, 'a') + "\0\0"s}) {
    choose(1, payload);
    EXPECT_EQ(answer(), text(1, kFailed, "malformed folder dialog request"))
        << payload.size() << " bytes";
  }
  // The loop stops at 70002 bytes. Since 65536 is 3 * 21845 + 1, the cut leaves one stray byte of
  // a euro sign and the whole message is replaced.
  const std::string euros = [] {
    std::string s;
    while (s.size() < 70000) s += "€";  // three bytes, and 65536 is no multiple of them
    return s;
  }();
  const struct {
    FolderDialogResult::Status status;
    std::string said, answer;
  } cases[] = {
      {FolderDialogResult::kFailed, std::string(70000, 'a'), std::string(65536, 'a')},
      {FolderDialogResult::kFailed, euros, "(the host's message is not UTF-8)"},
      {FolderDialogResult::kChosen, "", "the chosen path is empty, too long or not UTF-8"},
      {FolderDialogResult::kChosen, "\xff", "the chosen path is empty, too long or not UTF-8"},
  };
  for (const auto& c : cases) {
    // That this is accepted each time also shows that malformed requests and failed dialogs do not
    // leave the service busy.
    choose(2);
    complete({c.status, c.said});
    service.Collect(batch);
    EXPECT_EQ(answer(), text(2, kFailed, c.answer)) << c.said.size() << " bytes";
  }
}

TEST_F(FileDialogsTest, ScriptsAnswerAfterAWhileOrNever) {
  for (auto [script, flags, payload] : {std::tuple("cancel", GAME_RAW_FLAG_CANCELLED, ""),
                                        {"fail", kFailed, "scripted failure"},
                                        {"/tmp", 0u, "/tmp"}}) {
    service.SetDialog(ScriptedFolderDialog(script, 30ms));
    // Taken before the request, so it cannot lie after the end of the thread's own sleep. A record
    // that is found earlier than this came too soon.
    const auto due = std::chrono::steady_clock::now() + 30ms;
    choose(3);
    service.Collect(batch);
    EXPECT_TRUE(batch.records().empty() || std::chrono::steady_clock::now() >= due);
    // Polls for at least five seconds before giving up, so a slow machine does not fail the test.
    for (int i = 0; i < 1000 && batch.records().empty(); ++i) {
      std::this_thread::sleep_for(5ms);
      service.Collect(batch);
    }
    EXPECT_EQ(answer(), text(3, flags, payload)) << script;
  }
  FolderDialogCompletion late;
  {
    FileDialogService gone([&](auto&, FolderDialogCompletion done) { late = std::move(done); });
    // Two empty texts are a valid request, so the dialog is called and late gets its completion.
    gone.ChooseFolder(1, nullptr, base::bytesof("\0\0"s), batch);
  }
  // The service is gone by now. The completion must find its weak reference empty and do nothing.
  late({FolderDialogResult::kChosen, "/nobody/listens"});
}

TEST_F(FileDialogsTest, NoDesktopNeedsBookmarks) {
  service.CreateBookmark(1, base::bytesof("/home"), batch);
  EXPECT_EQ(answer(), text(1, GAME_RAW_FLAG_NOT_NEEDED));
  for (const std::string& path : {""s, "/a\0b"s, "\xff"s}) {
    service.CreateBookmark(2, base::bytesof(path), batch);
    EXPECT_EQ(answer(), text(2, kFailed, "malformed bookmark path")) << path;
  }
  // These bytes are not UTF-8 and hold a NUL, yet they are accepted: a bookmark is not treated as
  // text.
  service.ResolveBookmark(3, base::bytesof("\xff\0"s), batch);
  EXPECT_EQ(answer(), text(3, GAME_RAW_FLAG_NOT_NEEDED));
  for (size_t size : {0, (1 << 20) + 1}) {
    service.ResolveBookmark(4, base::bytesof(std::string(size, 'b')), batch);
    EXPECT_EQ(answer(), text(4, kFailed, "malformed bookmark")) << size;
  }
}

}  // namespace
}  // namespace game_runtime
