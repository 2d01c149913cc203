// The names, sizes, modes and times of all entries are taken into a tree of
// their own when the archive is opened, so that only reading a file touches the
// archive, under a lock: libzip's handle is for one task at a time.
//
// Folders need no entry in a zip archive. One that exists only because a file
// lies in it can be read and entered by everybody.

#include "pkg/fs9p/zip.h"

#include <sys/stat.h>
#include <zip.h>

#include <algorithm>
#include <ctime>
#include <map>
#include <mutex>

#include "base/bytes.h"
#include "base/text.h"

namespace fs9p {
namespace {

constexpr base::ErrorValue ErrNotExist{"file does not exist"};
constexpr base::ErrorValue ErrNotDir{"not a directory"};
constexpr base::ErrorValue ErrIsDir{"file is a directory"};
constexpr base::ErrorValue ErrSize{"file has a wrong size in the archive"};

struct Archive {
  void operator()(zip_t* zip) const { zip_discard(zip); }
};
struct Entry {
  void operator()(zip_file_t* file) const { zip_fclose(file); }
};

base::Err ziperror(zip_error_t* error) {
  if (zip_error_system_type(error) == ZIP_ET_SYS && zip_error_code_system(error))
    return base::Err(base::hosterror(zip_error_code_system(error)));
  return base::Err(base::smallfirst(zip_error_strerror(error)));
}

// Takes the first element off a path.
std::string_view element(std::string_view& path) {
  std::string_view first = path.substr(0, path.find('/'));
  path.remove_prefix(std::min(path.size(), first.size() + 1));
  return first;
}

// Whether a name from an archive is a relative path that a host could have, too, and that
// the kernel takes: it refuses a whole folder for one entry with a control character.
bool goodpath(std::string_view path) {
  if (path.empty() || path.size() > 4095 || path.back() == '/') return false;
  if (std::ranges::any_of(path, [](uint8_t c) { return c < ' ' || c == 0x7F; })) return false;
  while (!path.empty()) {
    std::string_view name = element(path);
    if (name.empty() || name.size() > 255 || name == "." || name == "..") return false;
  }
  return true;
}

class ZipTree : public Tree {
 public:
  explicit ZipTree(zip_t* zip) : zip_(zip) {
    zip_int64_t n = zip_get_num_entries(zip, 0);
    for (zip_int64_t i = 0; i < n; i++) add(i);
  }

  std::optional<Info> stat(std::string_view path) override {
    const Node* node = find(path);
    return node ? std::optional(node->info) : std::nullopt;
  }

  base::Result<std::vector<std::string>> list(std::string_view path) override {
    const Node* node = find(path);
    if (!node) return ErrNotExist;
    if (!node->info.dir) return ErrNotDir;
    std::vector<std::string> names;
    for (auto& [name, below] : node->files) names.push_back(name);
    return names;
  }

  base::Result<Contents> read(std::string_view path) override;

 private:
  struct Node {
    Info info;
    uint64_t index = 0;  // a file's number in the archive
    std::map<std::string, Node, std::less<>> files;
  };

  const Node* find(std::string_view path) const {
    const Node* node = &top_;
    if (path == ".") return node;
    while (!path.empty()) {
      auto it = node->files.find(element(path));
      if (it == node->files.end()) return nullptr;
      node = &it->second;
    }
    return node;
  }

  void add(uint64_t index);
  uint32_t mode(uint64_t index, bool dir);
  int64_t time(uint64_t index, time_t dostime);

  Node top_;
  std::mutex mu_;
  const std::unique_ptr<zip_t, Archive> zip_;  // under mu_
};

void ZipTree::add(uint64_t index) {
  zip_stat_t st;
  if (zip_stat_index(zip_.get(), index, 0, &st) < 0 || !(st.valid & ZIP_STAT_NAME)) return;
  std::string_view path = st.name;
  bool dir = path.ends_with('/');
  if (dir) path.remove_suffix(1);
  uint32_t mode = this->mode(index, dir);
  uint32_t type = mode & S_IFMT;
  if (!goodpath(path) || (type && type != (dir ? S_IFDIR : S_IFREG))) return;

  Node* node = &top_;
  while (!path.empty()) {
    if (!node->info.dir) *node = {};  // a file of that name was here: it cannot hold others
    node = &node->files[std::string(element(path))];
  }
  if (!dir && !node->files.empty()) return;
  node->info = {dir, mode & 0777, dir ? 0 : int64_t(st.size), time(index, st.mtime)};
  node->index = index;
}

// As Unix has it, with the file's type when the archive knows it.
uint32_t ZipTree::mode(uint64_t index, bool dir) {
  constexpr uint32_t kReadonly = 1;  // of DOS
  zip_uint8_t system = ZIP_OPSYS_DOS;
  zip_uint32_t attributes = 0;
  zip_file_get_external_attributes(zip_.get(), index, 0, &system, &attributes);
  if (system == ZIP_OPSYS_UNIX) return attributes >> 16;
  return (dir ? 0777 : 0666) & (attributes & kReadonly ? ~0222 : ~0);
}

// The time that Unix tools add, else the DOS time, which names no time zone.
int64_t ZipTree::time(uint64_t index, time_t dostime) {
  constexpr uint16_t kUnixtimes = 0x5455;
  constexpr uint8_t kHasmtime = 1;
  zip_uint16_t size = 0;
  const uint8_t* extra =
      zip_file_extra_field_get_by_id(zip_.get(), index, kUnixtimes, 0, &size, ZIP_FL_CENTRAL);
  base::ByteReader in(extra ? std::span(extra, size) : std::span<const uint8_t>());
  bool has = in.u8() & kHasmtime;
  int32_t mtime = int32_t(in.le<uint32_t>());
  if (has && !in.truncated()) return mtime;

  // libzip took it for local time; this takes it back and reads it as UTC.
  struct tm tm;
  localtime_r(&dostime, &tm);
  return timegm(&tm);
}

base::Result<Contents> ZipTree::read(std::string_view path) {
  const Node* node = find(path);
  if (!node) return ErrNotExist;
  if (node->info.dir) return ErrIsDir;

  std::lock_guard lock(mu_);
  std::unique_ptr<zip_file_t, Entry> file(zip_fopen_index(zip_.get(), node->index, 0));
  if (!file) return ziperror(zip_get_error(zip_.get()));

  // One byte more than the file should have: only the read that meets the end
  // compares the checksum. Memory grows with what is really there.
  const uint64_t size = uint64_t(node->info.size);
  Contents data;
  size_t got = 0;
  for (;;) {
    uint64_t room = std::min<uint64_t>(size - got + 1, std::max<size_t>(got, 1 << 20));
    data.resize(got + room);
    zip_int64_t n = zip_fread(file.get(), data.data() + got, room);
    if (n < 0) return ziperror(zip_file_get_error(file.get()));
    got += size_t(n);
    if (got > size || (n == 0 && got < size)) return ErrSize;
    if (n == 0) break;
  }
  data.resize(got);
  return data;
}

base::Result<std::shared_ptr<Tree>> open(zip_source_t* source, zip_error_t* error) {
  zip_stat_t st;
  const bool empty =
      source && zip_source_stat(source, &st) == 0 && st.valid & ZIP_STAT_SIZE && st.size == 0;
  if (empty) zip_error_set(error, ZIP_ER_NOZIP, 0);  // libzip would begin a new archive
  zip_t* zip = source && !empty ? zip_open_from_source(source, ZIP_RDONLY, error) : nullptr;
  if (zip) return std::shared_ptr<Tree>(std::make_shared<ZipTree>(zip));
  base::Err err = ziperror(error);
  if (source) zip_source_free(source);
  zip_error_fini(error);
  return err;
}

}  // namespace

base::Result<std::shared_ptr<Tree>> openzip(const std::string& file) {
  zip_error_t error;
  zip_error_init(&error);
  return open(zip_source_file_create(file.c_str(), 0, -1, &error), &error);
}

base::Result<std::shared_ptr<Tree>> openzip(std::span<const uint8_t> archive) {
  zip_error_t error;
  zip_error_init(&error);
  return open(zip_source_buffer_create(archive.data(), archive.size(), 0, &error), &error);
}

}  // namespace fs9p
