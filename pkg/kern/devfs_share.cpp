// Containment is the host kernel's work: openat2 resolves a whole path and
// refuses to leave a directory on the way, by "..", by links or by files that are
// moved meanwhile. No check of ours could do that without a gap before the use.
//
// The calls that change a directory know no such rule. So they get its descriptor,
// resolved that way, and only the last element of the path, which they take as it
// is. Calls that follow a link at the end, like chmod, get the file's descriptor.

#include "pkg/kern/devfs_share.h"

#include <fcntl.h>
#include <linux/openat2.h>
#include <sys/syscall.h>

#include <cerrno>
#include <filesystem>
#include <map>
#include <mutex>

#include "base/once.h"
#include "base/text.h"
#include "pkg/kern/chan.h"
#include "pkg/kern/error.h"
#include "pkg/kern/hooks.h"
#include "pkg/kern/proc.h"

namespace kern {

void fscheckhost() {
  for (int error : {EMFILE, ENFILE, ENOMEM, EIO})
    if (errno == error) throw Kfault{{up->Errstr = base::hosterror(error)}};
}

void fsfail() {
  fscheckhost();
  if (errno == EXDEV) Error("path escapes from the shared folder");
  Oserror(errno);
}

static void check(int result) {
  if (result < 0) fsfail();
}

static Fd opened(Fd fd) {
  check(fd);
  return fd;
}

// A name that leads to an open file, and to no other.
static std::string nameof(int fd) { return "/proc/self/fd/" + std::to_string(fd); }

// ---- Files ----

// Where an open file lies: its path from the host's root, without the leading slash. One
// that the host finds too long to tell has numbers instead.
static std::string placeof(int fd) {
  char path[4096];
  ssize_t n = readlink(nameof(fd).c_str(), path, sizeof path);
  if (n > 0) return {path + 1, size_t(n) - 1};
  struct stat st = {};
  fstat(fd, &st);
  return fmt::format("//{}/{}", st.st_dev, st.st_ino);
}

fsroot::fsroot(Fd dir, bool contained)
    : dir_(std::move(dir)),
      host_(placeof(dir_)),
      how_(contained ? RESOLVE_BENEATH | RESOLVE_NO_MAGICLINKS : 0) {}

// The file at the end of a path; none, with errno, when it cannot be opened.
Fd fsroot::find(const std::string& path, int flags, uint32_t perm, uint64_t rules) const {
  open_how how{.flags = uint64_t(flags | O_CLOEXEC), .mode = perm, .resolve = how_ | rules};
  const char* name = path.empty() ? "." : path.c_str();
  // The host gives up a path with ".." in a link when anything is renamed
  // meanwhile, anywhere, and wants to be asked again.
  for (int tries = 0;; tries++) {
    int fd = int(syscall(SYS_openat2, int(dir_), name, &how, sizeof how));
    if (fd >= 0 || errno != EAGAIN || tries == 1000) return Fd(fd);
  }
}

// Most paths have no link on the way. Then the host is asked once, and the path is the place.
bool fsroot::stat(const std::string& path, struct stat& st, std::string* place) const {
  Fd fd = find(path, O_PATH, 0, RESOLVE_NO_SYMLINKS);
  const bool plain = fd >= 0 && path.find("..") == path.npos;
  if (fd < 0 && errno == ELOOP) {
    fd = find(path, O_PATH);
    if (fd < 0) {
      const int error = errno;
      fd = find(path, O_PATH | O_NOFOLLOW);
      bool link = fd >= 0 && fstat(fd, &st) == 0 && S_ISLNK(st.st_mode);
      errno = error;
      if (!link) return false;
      st = {};
      if (place) *place = placeof(fd);
      return true;
    }
  }
  if (fd < 0 || fstat(fd, &st) < 0) return false;
  if (!place) return true;
  *place = !plain ? placeof(fd) : path.empty() || host_.empty() ? host_ + path : host_ + '/' + path;
  return true;
}

Fd fsroot::openfile(const std::string& path, int flags, uint32_t perm) const {
  for (;;) {
    Fd fd = find(path, flags | O_NONBLOCK | O_NOCTTY, perm);
    if (fd >= 0) return fd;
    // A named pipe is written when somebody reads it. And a server may have lent the file to
    // another machine, which is asked to give it back.
    struct stat st;
    if (errno != ENXIO && errno != EAGAIN) fsfail();
    if (errno == ENXIO && (!stat(path, st) || !S_ISFIFO(st.st_mode))) Oserror(ENXIO);
    Hostwait(-1, 0, std::chrono::milliseconds(10));
  }
}

std::unique_ptr<fsdir> fsroot::opendir(const std::string& path) const {
  return std::make_unique<fsdir>(opened(find(path, O_RDONLY | O_DIRECTORY)));
}

// ---- Changes ----

static constexpr int kDirectory = O_PATH | O_DIRECTORY;

// The directory that a path lies in, and its name there.
static std::pair<std::string, std::string> split(const std::string& path) {
  if (path.empty()) Oserror(EACCES);
  size_t slash = path.rfind('/');
  if (slash == path.npos) return {"", path};
  return {path.substr(0, slash), path.substr(slash + 1)};
}

void fsroot::mkdir(const std::string& path, uint32_t perm) const {
  auto [parent, name] = split(path);
  Fd dir = opened(find(parent, kDirectory));
  check(mkdirat(dir, name.c_str(), perm));
}

void fsroot::remove(const std::string& path) const {
  auto [parent, name] = split(path);
  Fd dir = opened(find(parent, kDirectory));
  if (unlinkat(dir, name.c_str(), 0) == 0) return;
  int error = errno;
  if (unlinkat(dir, name.c_str(), AT_REMOVEDIR) == 0) return;
  Oserror(errno == ENOTDIR ? error : errno);
}

void fsroot::rename(const std::string& path, const std::string& name) const {
  auto [parent, old] = split(path);
  Fd dir = opened(find(parent, kDirectory));
  int result = renameat2(dir, old.c_str(), dir, name.c_str(), RENAME_NOREPLACE);
  if (result < 0 && errno == EINVAL) {  // a file system that cannot refuse to replace
    struct stat st;
    if (fstatat(dir, name.c_str(), &st, AT_SYMLINK_NOFOLLOW) == 0) Error(Eexist);
    result = renameat(dir, old.c_str(), dir, name.c_str());
  }
  if (result < 0 && errno == EEXIST) Error(Eexist);
  check(result);
}

Fd fsroot::file(const std::string& path) const { return opened(find(path, O_PATH)); }

void fschmod(int file, uint32_t perm) { check(::chmod(nameof(file).c_str(), perm)); }

void fschtimes(int file, timespec atime, timespec mtime) {
  timespec times[2] = {atime, mtime};
  check(utimensat(AT_FDCWD, nameof(file).c_str(), times, 0));
}

// Whoever has a file open for writing needs no further permission.
void fstruncate(int file, int64_t size) {
  if (ftruncate(file, size) < 0) check(::truncate(nameof(file).c_str(), size));
}

// The network's folders tell it to whoever closes a descriptor, even if others stay open.
void fswritten(int file) {
  Fd another = opened(Fd(fcntl(file, F_DUPFD_CLOEXEC, 0)));
  check(::close(another.release()));
}

// ---- Directories ----

fsdir::fsdir(Fd fd) : dir_(fdopendir(fd.release()), closedir) {}

const char* fsdir::name() {
  while (!entry_ && (entry_ = readdir(dir_.get())))
    if (entry_->d_name == "."sv || entry_->d_name == ".."sv) next();
  return entry_ ? entry_->d_name : nullptr;
}

bool fsdir::stat(struct stat& st) const {
  return fstatat(dirfd(dir_.get()), entry_->d_name, &st, AT_SYMLINK_NOFOLLOW) == 0;
}

void fsdir::rewind() {
  rewinddir(dir_.get());
  next();
}

std::string fsdir::place() const { return placeof(dirfd(dir_.get())); }

// ---- Shared folders ----

namespace {
struct Registry {
  Lock lock;
  std::map<std::string, fsroot, std::less<>> m;  // by the name to attach with
  int n = 0;

  Registry() { m.try_emplace("", Fd(open("/", kDirectory | O_CLOEXEC)), false); }
};
}  // namespace

static Registry& fsroots() { return base::sole<Registry>(); }

const fsroot* fsrootof(std::string_view spec) {
  Registry& r = fsroots();
  std::lock_guard lock(r.lock);
  auto root = r.m.find(spec);
  return root == r.m.end() ? nullptr : &root->second;
}

base::Result<std::string> Fsshare(std::string_view folder) {
  std::string path(folder);
  if (!path.starts_with('/')) {
    std::error_code error;
    path = std::filesystem::current_path(error).string() + "/" + path;
    if (error) return base::Err(base::hosterror(error.value()));
  }
  path = Cleanname(path);

  Fd dir(open(path.c_str(), kDirectory | O_CLOEXEC));
  if (dir < 0 && errno == ENOTDIR) return base::errorf("{}: not a directory", path);
  if (dir < 0) return base::errorf("{}: {}", path, base::hosterror(errno));

  Registry& r = fsroots();
  std::lock_guard lock(r.lock);
  std::string name = "s" + std::to_string(++r.n);
  r.m.try_emplace(name, std::move(dir), true);
  return "#U" + name;
}

}  // namespace kern
