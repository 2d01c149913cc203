// The root's archive may come from anywhere. Its tree holds only names that lead
// down, so what is copied for a new user stays inside the home.

#include "cmd/morvane/home.h"

#include <fcntl.h>
#include <pwd.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <mutex>
#include <thread>

#include "base/bytes.h"
#include "base/text.h"
#include "pkg/fs9p/zip.h"
#include "pkg/guest/guest.h"
#include "root/embedded_root.h"

namespace fs = std::filesystem;
using base::Err;
using base::Result;

static Err hosterror(std::string_view name, int error) {
  return base::errorf("{}: {}", name, base::hosterror(error));
}

Result<std::string> datadir() {
  const char* data = getenv("XDG_DATA_HOME");
  if (data && data[0] == '/') return std::string(data) + "/Morvane";
  const char* home = getenv("HOME");
  if (!home || !*home) {
    const passwd* user = getpwuid(getuid());
    home = user ? user->pw_dir : nullptr;
  }
  if (!home || !*home) return Err("the host user has no home folder");
  return std::string(home) + "/.local/share/Morvane";
}

Result<std::shared_ptr<fs9p::Tree>> openroot(const std::string& name) {
  if (name == "-") {
    if (embeddedroot().empty())
      return Err(
          "no root built in: install the ARM cross compiler and build again, or name a root");
    return fs9p::openzip(embeddedroot());
  }
  if (!name.ends_with(".zip")) return std::shared_ptr<fs9p::Tree>();
  auto tree = fs9p::openzip(name);
  return tree ? tree : base::wrap(name, tree.err());
}

static Err writefile(const std::string& name, std::span<const uint8_t> data, mode_t mode) {
  int fd = open(name.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_NOFOLLOW | O_CLOEXEC, mode);
  if (fd < 0) return hosterror(name, errno);
  Err err;
  while (!data.empty() && !err) {
    ssize_t n = write(fd, data.data(), data.size());
    if (n >= 0)
      data = data.subspan(size_t(n));
    else if (errno != EINTR)
      err = hosterror(name, errno);
  }
  if (close(fd) < 0 && !err) err = hosterror(name, errno);
  return err;
}

Result<std::string> readfile(const std::string& name) {
  const base::Fd fd(open(name.c_str(), O_RDONLY | O_CLOEXEC));
  if (fd < 0) return errno == ENOENT ? Result<std::string>(std::string()) : hosterror(name, errno);
  std::string text;
  char buf[8192];
  ssize_t n;
  while ((n = read(fd, buf, sizeof buf)) > 0 || (n < 0 && errno == EINTR))
    text.append(buf, size_t(std::max<ssize_t>(n, 0)));
  if (n < 0) return hosterror(name, errno);
  return text;
}

static Err makefolder(const fs::path& folder) {
  std::error_code failed;
  fs::create_directories(folder, failed);
  return failed ? hosterror(folder.string(), failed.value()) : Err();
}

Result<base::Fd> lockfolder(const std::string& folder) {
  if (Err err = makefolder(folder)) return err;
  base::Fd locked(open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  flock(locked, LOCK_EX);
  return locked;
}

Err replacefile(const std::string& name, std::string_view contents) {
  if (Err err = makefolder(fs::path(name).parent_path())) return err;
  std::string next = name + ".new";
  std::span data = base::bytesof(contents);
  if (Err err = writefile(next, data, 0666)) return err;
  return rename(next.c_str(), name.c_str()) < 0 ? hosterror(name, errno) : Err();
}

// Copies the folder `from` of the tree to `to`, which does not exist yet.
static Err copyfolder(fs9p::Tree& root, const std::string& from, const std::string& to) {
  if (mkdir(to.c_str(), 0777) < 0) return hosterror(to, errno);
  auto info = root.stat(from);
  if (!info || !info->dir) return {};
  auto names = root.list(from);
  if (!names) return names.err();
  for (const std::string& name : *names) {
    std::string source = from + "/" + name, target = to + "/" + name;
    auto entry = root.stat(source);
    if (!entry) continue;
    Err err;
    if (entry->dir) {
      err = copyfolder(root, source, target);
    } else if (auto data = root.read(source)) {
      err = writefile(target, *data, entry->perm | 0600);
    } else {
      err = base::wrap(source, data.err());
    }
    if (err) return err;
  }
  return {};
}

Err makehome(fs9p::Tree& root, const std::string& usr, const std::string& user) {
  auto locked = lockfolder(usr);
  if (!locked) return locked.err();
  std::error_code failed;
  fs::path home = fs::path(usr) / user, half = fs::path(usr) / ("." + user + ".new");
  if (fs::exists(home, failed)) return {};
  if (failed) return hosterror(home.string(), failed.value());

  fs::remove_all(half, failed);
  if (Err err = copyfolder(root, "usr/glenda", half)) return err;
  fs::rename(half, home, failed);
  return failed ? hosterror(home.string(), failed.value()) : Err();
}

static std::mutex tempmu;
static std::string& temp() {  // under tempmu
  static auto* folder = new std::string;
  return *folder;
}

Result<std::string> maketemp() {
  std::error_code failed;
  fs::path dir = fs::temp_directory_path(failed);
  std::string name = (failed ? "/tmp" : dir) / "Morvane-tmp-XXXXXX";
  std::lock_guard lock(tempmu);
  // A terminal that is closed ends the program as a request to end does.
  if (signal(SIGHUP, [](int) { raise(SIGTERM); }) == SIG_IGN) signal(SIGHUP, SIG_IGN);
  atexit(removetemp);  // Xlib ends the program itself when the desktop has gone
  if (!mkdtemp(name.data())) return hosterror(name, errno);
  return temp() = name;
}

void removetemp() {
  std::lock_guard lock(tempmu);
  if (temp().empty()) return;
  // Guests that still run would fill the folder again. They stop for good, but only after the
  // calls that they are in.
  guest::Pause();
  const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(1);
  std::error_code failed;
  while (fs::remove_all(temp(), failed), failed && std::chrono::steady_clock::now() < end)
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  temp().clear();
}
