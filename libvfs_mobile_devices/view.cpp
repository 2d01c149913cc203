// The tree for those who only look: a walk through it, or a copy of what it says. Paths are
// strict here, and an error names the path, since the caller may have had many.

#include "base/text.h"
#include "libvfs_mobile_devices/tree.h"

namespace mobile_devices {

using namespace interfaces;

// "." or elements with slashes between them, none of which is empty, "." or "..".
static bool validpath(std::string_view path) {
  if (!base::validutf8(path)) return false;
  if (path == ".") return true;
  for (size_t slash = 0; slash != path.npos;) {
    slash = path.find('/');
    const std::string_view element = path.substr(0, slash);
    if (element.empty() || element == "." || element == "..") return false;
    path.remove_prefix(slash == path.npos ? 0 : slash + 1);
  }
  return true;
}

Result<std::shared_ptr<View>> FS::Open(std::string_view name) {
  auto failed = [&](const Err& why) {
    return Err(fmt::format("open {}: {}", name, why.text()), why);
  };
  if (!validpath(name)) return failed(ErrInvalid);
  auto info = GetStat({}, name);
  if (!info) return failed(info.err());

  auto view = std::make_shared<View>();
  view->stat_ = std::move(*info);
  if (view->stat_.IsDir()) {
    auto entries = ReadDir(name);
    if (!entries) return failed(entries.err());
    view->entries_ = std::move(*entries);
  } else {
    auto file = OpenFile({}, name, OpenRead);
    if (!file) return failed(file.err());
    view->file_ = std::move(*file);
  }
  return view;
}

Transfer View::Read(Buffer buf) { return file_ ? file_->Read(buf) : Transfer{.Error = ErrIsDir}; }

Err View::Close() { return file_ ? file_->Close() : Err(); }

View::Listing View::ReadDir(int64_t n) {
  if (file_) return {.Error = ErrNotDir};
  if (n > 0 && entries_.empty()) return {.End = true};
  const auto end = n > 0 && n < std::ssize(entries_) ? entries_.begin() + n : entries_.end();
  Listing next{
      .Entries = {std::make_move_iterator(entries_.begin()), std::make_move_iterator(end)}};
  entries_.erase(entries_.begin(), end);
  return next;
}

}  // namespace mobile_devices
