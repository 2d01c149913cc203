// Files of the host as guests read them, beside the host's own calls: a large file
// in pieces of 64 KiB, and the list of a folder with 10,000 files.

#include <benchmark/benchmark.h>
#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>

#include "pkg/kern/hooks.h"
#include "pkg/kern/kern.h"

namespace kern {

static constexpr int64_t kSize = 256 << 20;
static constexpr int kFiles = 10000;

// Serves a new folder as /, with the large file and the many small ones.
struct Folder {
  std::string path = "/tmp/morvane.XXXXXX";
  std::shared_ptr<Proc> proc;

  Folder() {
    if (!mkdtemp(path.data())) abort();
    std::filesystem::create_directory(path + "/many");
    std::vector<char> bytes(kSize, 'x');
    int fd = open((path + "/large").c_str(), O_CREAT | O_WRONLY, 0644);
    if (write(fd, bytes.data(), bytes.size()) != kSize) abort();
    close(fd);
    for (int i = 0; i < kFiles; i++)
      close(open((path + "/many/file" + std::to_string(i)).c_str(), O_CREAT | O_WRONLY, 0644));

    coresetup();
    Init();
    proc = Procinit0();
    up->Slash = Namec(*Fsshare(path), Atodir);
  }
  ~Folder() {
    Procleave();
    Setproc(nullptr);
    std::filesystem::remove_all(path);
  }
};
static Folder* folder;

static uint8_t buf[65536];

static void guestread(benchmark::State& state) {
  int64_t fd = Sysopen("/large", OREAD).Value;
  for (auto _ : state) {
    Sysseek(fd, 0, 0);
    while (Sysread(fd, buf).Value > 0) continue;
  }
  Sysclose(fd);
  state.SetBytesProcessed(int64_t(state.iterations()) * kSize);
}
BENCHMARK(guestread)->Unit(benchmark::kMillisecond);

static void hostread(benchmark::State& state) {
  int fd = open((folder->path + "/large").c_str(), O_RDONLY);
  for (auto _ : state) {
    lseek(fd, 0, SEEK_SET);
    while (read(fd, buf, sizeof buf) > 0) continue;
  }
  close(fd);
  state.SetBytesProcessed(int64_t(state.iterations()) * kSize);
}
BENCHMARK(hostread)->Unit(benchmark::kMillisecond);

static void guestlist(benchmark::State& state) {
  for (auto _ : state) {
    int64_t fd = Sysopen("/many", OREAD).Value, bytes = 0;
    while (int64_t n = Sysread(fd, buf).Value) bytes += n;
    Sysclose(fd);
    if (bytes < kFiles * fcall::STATFIXLEN) state.SkipWithError("files are missing");
  }
}
BENCHMARK(guestlist)->Unit(benchmark::kMillisecond);

static void hostlist(benchmark::State& state) {
  for (auto _ : state) {
    DIR* dir = opendir((folder->path + "/many").c_str());
    struct stat st;
    while (dirent* entry = readdir(dir)) fstatat(dirfd(dir), entry->d_name, &st, 0);
    closedir(dir);
  }
}
BENCHMARK(hostlist)->Unit(benchmark::kMillisecond);

}  // namespace kern

int main(int argc, char** argv) {
  benchmark::Initialize(&argc, argv);
  kern::Folder made;
  kern::folder = &made;
  benchmark::RunSpecifiedBenchmarks();
}
