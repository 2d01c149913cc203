// The host's folders that guests may use, and what can be done to files in them.
//
// Paths are relative to the folder; the empty path is the folder itself, which
// can be neither removed nor renamed. Whatever a path or the links on its way say,
// nothing outside the folder is reached or changed, not even while somebody else
// moves the files about. Such a path fails with "path escapes from the shared
// folder"; other failures raise the host's own text.
//
// Any task may use a folder at any time.
#pragma once

#include <dirent.h>
#include <sys/stat.h>

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "pkg/kern/hostfile.h"

namespace kern {

class fsroot {
 public:
  fsroot(Fd dir, bool contained);

  // False, with errno, when it fails. `place` becomes the file's own path on the host,
  // whichever links led to it. A link that leads nowhere, or out of the folder, is a file
  // itself: nothing but its place is known of it, so `st` is all zeros.
  bool stat(const std::string& path, struct stat& st, std::string* place = nullptr) const;
  Fd openfile(const std::string& path, int flags, uint32_t perm = 0) const;
  std::unique_ptr<class fsdir> opendir(const std::string& path) const;

  void mkdir(const std::string& path, uint32_t perm) const;
  void remove(const std::string& path) const;
  void rename(const std::string& path, const std::string& name) const;  // within its directory
  // The file itself, for the changes below.
  Fd file(const std::string& path) const;

  bool contained() const { return how_ != 0; }  // false for the whole host
  const std::string& host() const { return host_; }

 private:
  Fd find(const std::string& path, int flags, uint32_t perm = 0, uint64_t rules = 0) const;

  const Fd dir_;
  const std::string host_;  // the place of dir_
  const uint64_t how_;      // the rules of openat2
};

// Changes of a file, by a descriptor of whatever kind.
void fschmod(int file, uint32_t perm);
void fschtimes(int file, timespec atime, timespec mtime);
void fstruncate(int file, int64_t size);
void fswritten(int file);  // changes nothing, but raises what became of earlier writes

// A directory, at one of its entries. They come in the host's order, without "." and "..",
// and are read when somebody asks for the first name.
class fsdir {
 public:
  explicit fsdir(Fd fd);
  const char* name();                // null at the end
  bool stat(struct stat& st) const;  // of the entry itself, if it is a link
  void next() { entry_ = nullptr; }
  void rewind();              // to the first entry that there is now
  std::string place() const;  // the directory's

 private:
  std::unique_ptr<DIR, int (*)(DIR*)> dir_;
  dirent* entry_ = nullptr;  // null until it is asked for
};

// The shared folder of this name; for the empty name the whole host. Null when
// there is none. Folders stay for ever.
const fsroot* fsrootof(std::string_view spec);

// Raises what the last call of the host failed with.
[[noreturn]] void fsfail();
// The same, if that says nothing about the file: no descriptors or memory left, a broken disk.
void fscheckhost();

}  // namespace kern
