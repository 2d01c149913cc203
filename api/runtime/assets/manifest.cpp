#include "api/runtime/assets/manifest.h"

#include <vector>

#include "base/text.h"
#include "base/words.h"

namespace assets {
namespace {

bool relative(std::string_view path) {
  if (!base::validutf8(path)) return false;
  for (size_t begin = 0; begin <= path.size();) {
    size_t end = std::min(path.find('/', begin), path.size());
    std::string_view name = path.substr(begin, end - begin);
    if (name.empty() || name == "." || name == "..") return false;
    begin = end + 1;
  }
  return true;
}

}  // namespace

base::Result<std::unordered_map<uint32_t, std::string>> ParseManifest(std::string_view text) {
  std::unordered_map<uint32_t, std::string> paths;
  for (int line = 1; !text.empty(); ++line) {
    size_t end = std::min(text.find('\n'), text.size());
    std::vector<std::string_view> found = base::words(text.substr(0, end));
    text.remove_prefix(std::min(end + 1, text.size()));
    if (found.empty() || found[0].starts_with('#')) continue;

    if (found.size() != 2)
      return base::errorf("asset manifest line {} must contain ID and path", line);
    uint32_t id = base::number<uint32_t>(found[0]).value_or(0);
    if (id == 0) return base::errorf("asset manifest line {} has invalid ID", line);
    if (!relative(found[1]))
      return base::errorf("asset manifest line {} has invalid relative path", line);
    if (!paths.emplace(id, found[1]).second)
      return base::errorf("asset manifest line {} duplicates ID {}", line, id);
  }
  if (paths.empty()) return base::errorf("asset manifest contains no entries");
  return paths;
}

}  // namespace assets
