// The dialog's answer comes from a thread of the system's, perhaps after the program has
// stopped to care: the completion holds only a weak reference to the place for the answer.
//
// What the system says is checked like any input: the core takes only UTF-8.

#include "native/requests/file_dialogs.h"

#include <algorithm>
#include <mutex>
#include <optional>
#include <thread>
#include <utility>

#include "base/bytes.h"
#include "base/task.h"
#include "base/text.h"
#include "native/platform.h"

namespace game_runtime {
namespace {

constexpr size_t kMaxPath = 65536;  // and every other text
constexpr size_t kMaxBookmark = 1 << 20;

// A NUL inside passes here, because it is good UTF-8. Callers for whom that matters must look for
// it themselves, as CreateBookmark does.
bool ValidPath(std::string_view path) {
  return !path.empty() && path.size() <= kMaxPath && base::validutf8(path);
}

// Adds one record to the batch, and a payload only if there is a message. Text that is too long is
// cut, not refused, so a path must go through ValidPath first: a shortened one would name another
// folder.
void Answer(RawInputBatch& batch, uint32_t kind, uint32_t id, uint32_t flags,
            std::string_view message = {}) {
  GameRawInputV1& answer = AddAnswer(batch, kind, id, flags);
  message = message.substr(0, kMaxPath);
  // Checked after the cut, since the cut counts bytes and can split a character. Such a message is
  // replaced as a whole.
  if (!base::validutf8(message)) message = "(the host's message is not UTF-8)";
  if (!message.empty()) batch.AttachPayload(answer, base::bytesof(message));
}

// Exactly two texts, each with its NUL.
bool SplitTwo(std::string_view payload, std::string& first, std::string& second) {
  // The count comes first: it makes sure that the payload is not empty before back() is read.
  if (std::ranges::count(payload, '\0') != 2 || payload.back()) return false;
  const size_t end = payload.find('\0');
  first = payload.substr(0, end);
  // The 2 stands for both NULs. "Title\0/home\0" has 12 bytes and end is 5, so the second text
  // starts at 6 and has 12 - 5 - 2 = 5 bytes.
  second = payload.substr(end + 1, payload.size() - end - 2);
  return std::max(first.size(), second.size()) <= kMaxPath && base::validutf8(first) &&
         base::validutf8(second);
}

// Takes back the completion that SdlFolderDialog allocated and frees it on every path. SDL tells
// the outcomes apart by pointers: no list is an error, a list that starts with null is a cancelled
// dialog. The path is copied into the result, as SDL's list does not outlast this call.
void SDLCALL SdlFolderDialogCallback(void* completion, const char* const* chosen, int) {
  std::unique_ptr<FolderDialogCompletion> done(static_cast<FolderDialogCompletion*>(completion));
  if (!chosen) {
    // SDL keeps its error per thread, so it has to be read here, in the thread that got the
    // failure, and before another SDL call replaces it.
    std::string error = SDL_GetError();
    (*done)({FolderDialogResult::kFailed, error.empty() ? "the folder dialog failed" : error});
  } else if (!*chosen) {
    (*done)({FolderDialogResult::kCancelled, {}});
  } else {
    (*done)({FolderDialogResult::kChosen, *chosen});
  }
}

}  // namespace

// ---- dialogs ----

void SdlFolderDialog(const FolderDialogRequest& request, FolderDialogCompletion completion) {
  SDL_PropertiesID wanted = SDL_CreateProperties();
  // Here the completion runs before this function returns, so a caller must not hold a lock that
  // the completion takes.
  if (!wanted) return completion({FolderDialogResult::kFailed, SDL_GetError()});
  if (request.parent)
    SDL_SetPointerProperty(wanted, SDL_PROP_FILE_DIALOG_WINDOW_POINTER, request.parent);
  if (!request.location.empty())
    SDL_SetStringProperty(wanted, SDL_PROP_FILE_DIALOG_LOCATION_STRING, request.location.c_str());
  if (!request.title.empty())
    SDL_SetStringProperty(wanted, SDL_PROP_FILE_DIALOG_TITLE_STRING, request.title.c_str());
  SDL_SetBooleanProperty(wanted, SDL_PROP_FILE_DIALOG_MANY_BOOLEAN, false);
  // The completion moves to the heap because the dialog may outlast this call. From here on
  // SdlFolderDialogCallback owns it.
  SDL_ShowFileDialogWithProperties(SDL_FILEDIALOG_OPENFOLDER, SdlFolderDialogCallback,
                                   new FolderDialogCompletion(std::move(completion)), wanted);
  SDL_DestroyProperties(wanted);
}

FolderDialog ScriptedFolderDialog(std::string script, std::chrono::milliseconds delay) {
  FolderDialogResult result{FolderDialogResult::kChosen, script};
  if (script == "cancel") result = {FolderDialogResult::kCancelled, {}};
  if (script == "fail") result = {FolderDialogResult::kFailed, "scripted failure"};
  // Everything is captured by value: the dialog may be asked for many times, and each thread
  // sleeps on after this call has returned. The thread is detached, so nobody waits for it, and
  // the completion has to cope with a service that is gone.
  return [=](const FolderDialogRequest&, FolderDialogCompletion completion) {
    base::spawn("folder dialog", [=] {
      std::this_thread::sleep_for(delay);
      completion(result);
    }).detach();
  };
}

// ---- the service ----

struct FileDialogService::Open {
  // Guards all the fields below, which the main thread shares with whatever thread completes the
  // dialog.
  std::mutex mu;
  // Set by ChooseFolder and cleared by Collect, not by the completion. An answer that nobody has
  // collected yet still blocks the next dialog, and so cannot be overwritten by it.
  bool busy = false;
  uint32_t request_id = 0;
  std::optional<FolderDialogResult> result;  // once it is there
};

FileDialogService::FileDialogService(FolderDialog dialog)
    : dialog_(std::move(dialog)), open_(std::make_shared<Open>()) {}

FileDialogService::~FileDialogService() { StopFolderBookmarkAccess(); }

void FileDialogService::ChooseFolder(uint32_t request_id, SDL_Window* parent,
                                     std::span<const uint8_t> payload, RawInputBatch& batch) {
  FolderDialogRequest request{.parent = parent};
  // Refused before the state is touched, so a malformed request neither marks the service busy nor
  // disturbs a dialog that is open.
  if (!SplitTwo(base::textof(payload), request.title, request.location))
    return Answer(batch, GAME_RAW_FOLDER_CHOSEN, request_id, GAME_RAW_FLAG_FAILED,
                  "malformed folder dialog request");
  {
    // The lock ends with this block, before the dialog is called. A dialog may complete at once,
    // as SdlFolderDialog does when it gets no properties, and the completion takes the same mutex:
    // held across the call, it would deadlock.
    std::lock_guard lock(open_->mu);
    if (open_->busy) return Answer(batch, GAME_RAW_FOLDER_CHOSEN, request_id, GAME_RAW_FLAG_BUSY);
    open_->busy = true;
    open_->request_id = request_id;
  }
  dialog_(request, [weak = std::weak_ptr(open_)](FolderDialogResult result) {
    // Once the service is destroyed this yields null and the answer is dropped. Otherwise the
    // shared pointer keeps the mutex alive until the lock, declared after it, has been released.
    auto open = weak.lock();
    if (!open) return;
    std::lock_guard lock(open->mu);
    open->result = std::move(result);
  });
}

void FileDialogService::Collect(RawInputBatch& batch) {
  std::unique_lock lock(open_->mu);
  if (!open_->result) return;
  // Taking the result out empties the place for it, so the next frame does not answer the same
  // request twice.
  const FolderDialogResult result = *std::exchange(open_->result, {});
  const uint32_t id = open_->request_id;
  open_->busy = false;
  // Everything needed has been copied, and the batch is not shared with the completing thread, so
  // the lock need not be held while the record is written.
  lock.unlock();

  auto answer = [&](uint32_t flags, std::string_view text) {
    Answer(batch, GAME_RAW_FOLDER_CHOSEN, id, flags, text);
  };
  if (result.status == FolderDialogResult::kCancelled)
    answer(GAME_RAW_FLAG_CANCELLED, {});
  else if (result.status == FolderDialogResult::kFailed)
    answer(GAME_RAW_FLAG_FAILED, result.text);
  else if (!ValidPath(result.text))
    answer(GAME_RAW_FLAG_FAILED, "the chosen path is empty, too long or not UTF-8");
  else
    answer(0, result.text);
}

void FileDialogService::CreateBookmark(uint32_t request_id, std::span<const uint8_t> path,
                                       RawInputBatch& batch) {
  auto answer = [&](uint32_t flags, std::string_view text) {
    Answer(batch, GAME_RAW_BOOKMARK_CREATED, request_id, flags, text);
  };
  // ValidPath lets a NUL through, so "/a\0b" is refused by the count.
  if (!ValidPath(base::textof(path)) || std::ranges::count(path, 0))
    return answer(GAME_RAW_FLAG_FAILED, "malformed bookmark path");

  const BookmarkResult result = CreateFolderBookmark(std::string(base::textof(path)));
  const size_t size = result.bookmark.size();
  // A bookmark goes into the batch as raw bytes, past Answer and its UTF-8 check, since it is not
  // text. One that is reported as done but is empty or larger than kMaxBookmark counts as a
  // failure.
  if (result.status == BookmarkResult::kNotNeeded)
    answer(GAME_RAW_FLAG_NOT_NEEDED, {});
  else if (result.status == BookmarkResult::kDone && size && size <= kMaxBookmark)
    batch.AttachPayload(AddAnswer(batch, GAME_RAW_BOOKMARK_CREATED, request_id), result.bookmark);
  else
    answer(GAME_RAW_FLAG_FAILED,
           result.message.empty() ? "could not create a bookmark" : result.message);
}

void FileDialogService::ResolveBookmark(uint32_t request_id, std::span<const uint8_t> bookmark,
                                        RawInputBatch& batch) {
  auto answer = [&](uint32_t flags, std::string_view text) {
    Answer(batch, GAME_RAW_BOOKMARK_RESOLVED, request_id, flags, text);
  };
  // Only the size can be checked here; what the bytes mean is left to ResolveFolderBookmark. The
  // path that comes back is checked below like one from a dialog.
  if (bookmark.empty() || bookmark.size() > kMaxBookmark)
    return answer(GAME_RAW_FLAG_FAILED, "malformed bookmark");

  const BookmarkResult result = ResolveFolderBookmark(bookmark);
  if (result.status == BookmarkResult::kNotNeeded)
    answer(GAME_RAW_FLAG_NOT_NEEDED, {});
  else if (result.status == BookmarkResult::kDone && ValidPath(result.path))
    answer(result.stale ? GAME_RAW_FLAG_STALE : 0, result.path);
  else
    answer(GAME_RAW_FLAG_FAILED,
           result.message.empty() ? "could not resolve the bookmark" : result.message);
}

}  // namespace game_runtime
