// A file of the host, open for reading. What differs between systems stays behind this
// header.
#pragma once

#include <cstdint>
#include <string>

#include "api/runtime/runtime.h"
#include "base/fd.h"

namespace assets {

using base::Err;
using base::Result;

inline constexpr base::ErrorValue ErrNoFile{"no such file"};

class File {
 public:
  // Elements of the path below the folder are joined with "/"; a system that would take it
  // apart in another way refuses it. Never waits, not even for the other end of a pipe. Fails
  // with ErrNoFile when there is none.
  static Result<File> Open(const std::string& folder, const std::string& path);

  struct Status {
    bool regular;  // a plain file, not a folder, pipe, device...
    uint64_t size;
  };
  Result<Status> Stat() const;
  runtime::AssetRead Read(std::span<uint8_t> to);  // maybe less than asked for; 0 at the end
  bool IsOpen() const { return fd_ >= 0; }
  Err Close();

 private:
  explicit File(base::Fd fd) : fd_(std::move(fd)) {}
  base::Fd fd_;
};

}  // namespace assets
