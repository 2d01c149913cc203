// A game's files, read by number from a folder with a manifest.tsv.
//
// Thread-safe. Reads of different files run side by side, those of one file in turn.
#pragma once

#include <memory>
#include <mutex>
#include <string>
#include <unordered_map>

#include "api/runtime/assets/file.h"

namespace assets {

inline constexpr base::ErrorValue ErrClosed{"asset handle is closed"};
inline constexpr base::ErrorValue ErrLimit{"asset service limit reached"};
inline constexpr size_t MaxOpenFiles = 64;

class Service : public runtime::AssetService {
 public:
  static Result<std::unique_ptr<runtime::AssetService>> New(const std::string& folder);

  // Handles are never used again, by any service of the process.
  Result<runtime::OpenAsset> Open(uint32_t id) override;
  runtime::AssetRead Read(uint64_t handle, std::span<uint8_t> to) override;
  Err CloseFile(uint64_t handle) override;
  Err Close() override;  // with all files; the service then fails with ErrClosed

 private:
  struct OpenFile {
    explicit OpenFile(File f) : file(std::move(f)) {}
    Err Close();

    std::mutex mu;  // taken after the service's
    File file;
  };

  Service(std::string folder, std::unordered_map<uint32_t, std::string> paths)
      : folder_(std::move(folder)), paths_(std::move(paths)) {}

  const std::string folder_;
  const std::unordered_map<uint32_t, std::string> paths_;
  std::mutex mu_;  // of what follows
  std::unordered_map<uint64_t, std::shared_ptr<OpenFile>> open_;
  bool closed_ = false;
};

}  // namespace assets
