// Lets the user choose a folder, and keeps the right to use it beyond this run.
//
// A dialog stays open for as long as the user likes. ChooseFolder returns at once; Collect,
// called in every frame, hands over the answer when there is one. One dialog is open at a
// time. Main thread only, except where a dialog completes.
#pragma once

#include <SDL3/SDL.h>

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "native/input/raw_batch.h"

namespace game_runtime {

struct FolderDialogRequest {
  SDL_Window* parent = nullptr;
  std::string title, location;  // may be empty
};

struct FolderDialogResult {
  enum Status { kChosen, kCancelled, kFailed };
  Status status = kFailed;
  std::string text;  // the path, or what went wrong
};

// Opens a dialog. The completion may be called once, from any thread.
using FolderDialogCompletion = std::function<void(FolderDialogResult)>;
using FolderDialog =
    std::function<void(const FolderDialogRequest& request, FolderDialogCompletion completion)>;

void SdlFolderDialog(const FolderDialogRequest& request, FolderDialogCompletion completion);
// For automation: "cancel" and "fail" do so, any other script is the path chosen.
FolderDialog ScriptedFolderDialog(std::string script, std::chrono::milliseconds delay);

class FileDialogService {
 public:
  explicit FileDialogService(FolderDialog dialog);
  ~FileDialogService();
  void SetDialog(FolderDialog dialog) { dialog_ = std::move(dialog); }

  // Requests of the core. Each is answered by one record, at once or by a later Collect.
  void ChooseFolder(uint32_t request_id, SDL_Window* parent, std::span<const uint8_t> payload,
                    RawInputBatch& batch);
  void CreateBookmark(uint32_t request_id, std::span<const uint8_t> path, RawInputBatch& batch);
  void ResolveBookmark(uint32_t request_id, std::span<const uint8_t> bookmark,
                       RawInputBatch& batch);
  void Collect(RawInputBatch& batch);

 private:
  struct Open;  // the dialog that is open, which may outlive the service
  FolderDialog dialog_;
  std::shared_ptr<Open> open_;
};

}  // namespace game_runtime
