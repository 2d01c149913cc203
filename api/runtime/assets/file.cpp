#include "api/runtime/assets/file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>

#include "base/text.h"

namespace assets {
namespace {

Err trouble() { return Err(base::hosterror(errno)); }

}  // namespace

Result<File> File::Open(const std::string& folder, const std::string& path) {
  base::Fd fd(open((folder + "/" + path).c_str(), O_RDONLY | O_NONBLOCK | O_NOCTTY | O_CLOEXEC));
  if (fd >= 0) return File(std::move(fd));
  if (errno == ENOENT) return ErrNoFile;
  return trouble();
}

Result<File::Status> File::Stat() const {
  struct stat st;
  if (fstat(fd_, &st) < 0) return trouble();
  return Status{S_ISREG(st.st_mode), uint64_t(st.st_size)};
}

runtime::AssetRead File::Read(std::span<uint8_t> to) {
  ssize_t count = read(fd_, to.data(), to.size());
  if (count < 0) return {0, trouble()};
  return {size_t(count), {}};
}

Err File::Close() {
  const int fd = fd_.release();
  return fd < 0 || close(fd) == 0 ? Err() : trouble();
}

}  // namespace assets
