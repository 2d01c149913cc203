// The service's lock is held while a file is opened, so opening must not wait: a pipe in the
// asset folder would stop every reader, and the host with them. A read holds only the lock of
// its file.

#include "api/runtime/assets/service.h"

#include <atomic>

#include "api/runtime/assets/manifest.h"
#include "base/bytes.h"

namespace assets {
namespace {

constinit std::atomic<uint64_t> lasthandle = 0;

// The whole manifest, or why not.
Result<std::string> readmanifest(const std::string& folder) {
  auto file = File::Open(folder, "manifest.tsv");
  if (!file) return base::wrap("open asset manifest", file.err());
  std::string text(MaxManifestBytes + 1, '\0');
  size_t size = 0;
  while (size < text.size()) {
    auto [count, err] = file->Read(base::bytesof(text).subspan(size));
    if (err) return base::wrap("read asset manifest", err);
    if (count == 0) break;
    size += count;
  }
  if (size > MaxManifestBytes) return base::errorf("asset manifest exceeds size limit");
  text.resize(size);
  return text;
}

}  // namespace

Result<std::unique_ptr<runtime::AssetService>> Service::New(const std::string& folder) {
  auto text = readmanifest(folder);
  if (!text) return text.err();
  auto paths = ParseManifest(*text);
  if (!paths) return paths.err();
  return std::unique_ptr<runtime::AssetService>(new Service(folder, std::move(*paths)));
}

Result<runtime::OpenAsset> Service::Open(uint32_t id) {
  std::lock_guard lock(mu_);
  if (closed_) return ErrClosed;
  auto path = paths_.find(id);
  if (path == paths_.end()) return runtime::ErrAssetNotFound;
  if (open_.size() >= MaxOpenFiles) return ErrLimit;

  auto file = File::Open(folder_, path->second);
  if (is(file.err(), ErrNoFile))
    return Err(fmt::format("{}: {}", runtime::ErrAssetNotFound.text, id),
               runtime::ErrAssetNotFound);
  if (!file) return base::wrap(fmt::format("open asset {}", id), file.err());
  auto status = file->Stat();
  if (!status) return base::wrap(fmt::format("stat asset {}", id), status.err());
  if (!status->regular) return base::errorf("asset {} is not a regular file", id);

  uint64_t handle = ++lasthandle;
  open_.emplace(handle, std::make_shared<OpenFile>(std::move(*file)));
  return runtime::OpenAsset{handle, id, status->size};
}

runtime::AssetRead Service::Read(uint64_t handle, std::span<uint8_t> to) {
  std::shared_ptr<OpenFile> open;
  {
    std::lock_guard lock(mu_);
    if (closed_) return {0, ErrClosed};
    auto at = open_.find(handle);
    if (at == open_.end()) return {0, runtime::ErrAssetNotFound};
    open = at->second;
  }
  if (to.empty()) return {};
  std::lock_guard lock(open->mu);
  if (!open->file.IsOpen()) return {0, ErrClosed};  // a moment ago
  return open->file.Read(to);
}

Err Service::CloseFile(uint64_t handle) {
  std::lock_guard lock(mu_);
  auto node = open_.extract(handle);
  return node ? node.mapped()->Close() : Err(runtime::ErrAssetNotFound);
}

Err Service::Close() {
  std::lock_guard lock(mu_);
  closed_ = true;
  Err first;
  for (auto& [handle, open] : std::exchange(open_, {})) {
    Err err = open->Close();
    if (!first) first = err;
  }
  return first;
}

Err Service::OpenFile::Close() {
  std::lock_guard lock(mu);
  return file.Close();
}

}  // namespace assets
