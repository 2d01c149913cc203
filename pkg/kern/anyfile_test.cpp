// Processes that make calls of all kinds on the files of all devices, at random. Nothing
// may crash, and a note ends whatever waits.

#include <filesystem>
#include <random>

#include "pkg/kern/files_test.h"
#include "pkg/kern/hooks.h"
#include "pkg/kern/print.h"

namespace kern {
namespace {

constexpr std::string_view kMessages[] = {
    "connect 127.0.0.1!9",
    "connect 127.0.0.1!9 7000",
    "bind 0",
    "announce 127.0.0.1!0",
    "connect ::1!9!r",
    "tcp!*!80",
    "net!1.2.3.4!http",
    "!!",
    "rawon",
    "rawoff",
    "buttonmap 321",
    "swap",
    "A1 2 3 4",
    "m1 2 3",
    "left 30",
    "reset",
    "out default",
    "none",
    "exec x",
    "size 1x1",
};

// A program without any sense.
class Fool {
 public:
  Fool(const std::vector<std::string>& files, unsigned seed) : files_(files), random_(seed) {}
  ~Fool() {
    for (int64_t fd : open_) Sysclose(fd);
  }

  void call() {
    if (open_.empty() || (chance(4) && open_.size() < 8)) return openfile();
    const size_t i = below(open_.size());
    const int64_t fd = open_[i];
    const int64_t offset = chance(2) ? -1 : chance(2) ? 0 : int64_t(below(1 << 20)) << below(43);
    const size_t size = chance(3) ? below(100) : below(buf_.size());
    switch (below(8)) {
      case 0:
      case 1:
        Syspread(fd, Buffer(buf_).first(size), offset);
        break;
      case 2:
      case 3:
        Syspwrite(fd, bytes(kMessages[below(std::size(kMessages))]), offset);
        break;
      case 4:
        Syspwrite(fd, Bytes(buf_).first(size % 300), offset);
        break;
      case 5:
        Sysfstat(fd, buf_);
        break;
      case 6:
        change(fd);
        break;
      default:
        Sysclose(fd);
        open_.erase(open_.begin() + ptrdiff_t(i));
    }
  }

 private:
  size_t below(size_t n) { return random_() % n; }
  bool chance(size_t n) { return below(n) == 0; }

  void openfile() {
    const std::string& name = files_[below(files_.size())];
    const int64_t mode = int64_t(below(4)) | (chance(5) ? OTRUNC : 0) | (chance(20) ? ORCLOSE : 0);
    const Sysint fd =
        chance(12) ? Syscreate(name, mode, chance(3) ? DMDIR | 0777 : 0666) : Sysopen(name, mode);
    if (!fd.Error) open_.push_back(fd.Value);
  }

  void change(int64_t fd) {
    Dir d{.Type = 0xFFFF,
          .Dev = ~0u,
          .Qid = {~0ull, ~0u, 0xFF},
          .Mode = chance(2) ? ~0u : uint32_t(below(512)) | 0700,
          .Atime = ~0u,
          .Mtime = chance(2) ? ~0u : uint32_t(random_()),
          .Length = chance(2) ? -1 : int64_t(below(10000))};
    if (chance(3)) d.Name = std::string(1, char('a' + below(3)));
    Sysfwstat(fd, packed(d));
  }

  const std::vector<std::string>& files_;
  std::mt19937 random_;
  std::vector<int64_t> open_;
  std::vector<uint8_t> buf_ = std::vector<uint8_t>(100000);
};

std::vector<std::string> allfiles(const std::string& share) {
  std::vector<std::string> files;
  for (std::string dir : {"#c", "#m", "#A", "#b", "#S", "#I", "#I/tcp", "#I/udp", "#N"}) {
    files.push_back(dir);
    for (const Dir& d : entries(dir))
      if (d.Name != "reboot") files.push_back(dir + "/" + d.Name);
  }
  for (std::string conv : {"#I/tcp/0/", "#I/tcp/1/", "#I/udp/0/"})
    for (const char* file : {"ctl", "data", "status", "local", "remote"})
      files.push_back(conv + file);
  for (const char* file : {"", "/a", "/d", "/d/b", "/d/e"}) files.push_back(share + file);
  return files;
}

using AnyFile = KernTest;

TEST_F(AnyFile, TakesAnyCall) {
  const std::filesystem::path folder =
      std::filesystem::path(testing::TempDir()) / fmt::format("anyfile{}", getpid());
  std::filesystem::create_directories(folder / "d/e");
  Mouseresize(draw::Rect(0, 0, 800, 600));
  Screenputs = [](std::string_view) {};
  const std::vector<std::string> files = allfiles(*Fsshare(folder.string()));

  std::atomic<int> busy = 4;
  {
    std::vector<std::unique_ptr<Process>> all;
    for (unsigned seed = 1; seed <= 4; seed++)
      all.push_back(std::make_unique<Process>([&, seed] {
        Fool fool(files, seed);
        const Enough enough;
        for (int n = 0; n < 10000 && !enough; n++) fool.call();
        busy--;
      }));
    for (int n = 0; busy; n++) {
      std::this_thread::sleep_for(std::chrono::microseconds(200));
      for (auto& p : all) Procinterrupt(*p->proc);
      Absmousetrack(n, n, n % 32, 1);
    }
  }
  Screenputs = nullptr;
  if (Queue* unread = Kprintoq) Qflush(*unread);  // it waits for the next reader
  std::filesystem::remove_all(folder);
}

}  // namespace
}  // namespace kern
