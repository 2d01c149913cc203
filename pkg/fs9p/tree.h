// A tree of files that never changes, as the server and the boot read it.
//
// Paths have their elements separated by slashes, with none in front; "." is the
// top. Any task may call a tree at any time.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"

namespace fs9p {

struct Info {
  bool dir = true;
  uint32_t perm = 0555;
  int64_t size = 0;
  int64_t mtime = 0;  // seconds since 1970
};

using Contents = std::vector<uint8_t>;

class Tree {
 public:
  virtual ~Tree() = default;

  virtual std::optional<Info> stat(std::string_view path) = 0;  // none: there is no such file
  virtual base::Result<std::vector<std::string>> list(std::string_view path) = 0;  // in order
  virtual base::Result<Contents> read(std::string_view path) = 0;                  // a whole file
};

}  // namespace fs9p
