// Records of the TLS device beside what the host's library needs for the same bytes: one
// record of 16 KiB sealed and opened, and writes of 16 KiB to `data` over a pipe, beside
// the same pipe in the clear with the library's work added.

#include <benchmark/benchmark.h>
#include <openssl/evp.h>
#include <sched.h>

#include "base/bytes.h"
#include "base/sync.h"
#include "pkg/kern/kern.h"
#include "pkg/kern/tlssuite.h"

using namespace kern;

constexpr size_t kWrite = 16384;
constexpr int kBatch = 1024;  // writes in one iteration
constexpr const char* kSuite = "clear aes_128_gcm_aead";
static const std::string keys(56, 'A');  // zeros

// Seals and opens with the library alone.
class Library {
 public:
  Library() { EVP_EncryptInit_ex(c_, EVP_aes_128_gcm(), nullptr, key_, nonce_); }
  ~Library() { EVP_CIPHER_CTX_free(c_); }
  void seal(uint8_t* data) {
    int n;
    EVP_EncryptInit_ex(c_, nullptr, nullptr, nullptr, nonce_);
    EVP_EncryptUpdate(c_, nullptr, &n, aad_, sizeof aad_);
    EVP_EncryptUpdate(c_, data, &n, data, kWrite);
    EVP_EncryptFinal_ex(c_, data + kWrite, &n);
    EVP_CIPHER_CTX_ctrl(c_, EVP_CTRL_AEAD_GET_TAG, 16, data + kWrite);
  }
  bool open(uint8_t* data) {
    int n;
    EVP_DecryptInit_ex(c_, nullptr, nullptr, nullptr, nonce_);
    EVP_DecryptUpdate(c_, nullptr, &n, aad_, sizeof aad_);
    EVP_DecryptUpdate(c_, data, &n, data, kWrite);
    EVP_CIPHER_CTX_ctrl(c_, EVP_CTRL_AEAD_SET_TAG, 16, data + kWrite);
    return EVP_DecryptFinal_ex(c_, data + kWrite, &n) == 1;
  }

 private:
  EVP_CIPHER_CTX* c_ = EVP_CIPHER_CTX_new();
  const uint8_t key_[16] = {}, nonce_[12] = {}, aad_[13] = {};
};

static void record(benchmark::State& state) {
  Secrets one = newsecrets(0x303, "clear", "aes_128_gcm_aead", keys);
  Secrets two = newsecrets(0x303, "clear", "aes_128_gcm_aead", keys);
  std::vector<uint8_t> data(RecHdrLen + one.toserver->front + kWrite + one.toserver->behind);
  uint64_t seq = 0;
  for (auto _ : state) {
    base::putbe(&data[3], uint16_t(kWrite));
    one.toserver->seal(seq, data);
    if (two.toserver->open(seq++, data).alert) return state.SkipWithError("not opened");
  }
  state.SetBytesProcessed(int64_t(state.iterations()) * int64_t(kWrite));
}

static void libraryrecord(benchmark::State& state) {
  Library library;
  std::vector<uint8_t> data(kWrite + 16);
  for (auto _ : state) {
    library.seal(data.data());
    if (!library.open(data.data())) return state.SkipWithError("not opened");
  }
  state.SetBytesProcessed(int64_t(state.iterations()) * int64_t(kWrite));
}

// Writes to one descriptor what a process reads from the other; each may have something to
// do for every write.
template <class W, class R>
static void move(benchmark::State& state, int64_t to, int64_t from, W&& written, R&& read) {
  base::Event over;
  Kproc("reader", [&] {
    std::vector<uint8_t> buf(kWrite + 16);
    for (size_t got = 0; int64_t n = Sysread(from, Buffer(buf).first(kWrite)).Value;) {
      if (n < 0) break;
      for (got += size_t(n); got >= kWrite; got -= kWrite) read(buf.data());
    }
    over.set();
  });
  std::vector<uint8_t> data(kWrite + 16, 1);
  for (auto _ : state)
    for (int i = 0; i < kBatch; i++) {
      written(data.data());
      Syswrite(to, Bytes(data).first(kWrite));
    }
  state.SetBytesProcessed(int64_t(state.iterations()) * kBatch * int64_t(kWrite));
  Sysclose(to);
  over.wait();
}

// Between some cores data takes twice the time that it takes between others, so all tasks
// stay on the first two.
static void twocores() {
  cpu_set_t cores;
  sched_getaffinity(0, sizeof cores, &cores);
  for (int core = 0, kept = 0; core < CPU_SETSIZE; core++)
    if (CPU_ISSET(core, &cores) && ++kept > 2) CPU_CLR(core, &cores);
  sched_setaffinity(0, sizeof cores, &cores);
}

static void start() {
  twocores();
  coresetup();
  Init();
  static auto proc = Procinit0();
}

static void pipe(benchmark::State& state) {
  start();
  int64_t fd[2], data[2], ctl[2], hand[2];
  Syspipe(fd);
  for (int i : {0, 1}) {
    ctl[i] = Sysopen("#a/tls/clone", ORDWR).Value;
    auto say = [&](const std::string& text) { Syswrite(ctl[i], base::bytesof(text)); };
    say(fmt::format("fd {} 0x303", fd[i]));
    say("version 0x303");
    say(fmt::format("secret {} {} {}", kSuite, i, keys));
    say("changecipher");
    char number[8] = "";
    Syspread(ctl[i], {reinterpret_cast<uint8_t*>(number), 7}, 0);
    const std::string dir = fmt::format("#a/tls/{}/", number);
    hand[i] = Sysopen(dir + "hand", ORDWR).Value;
    data[i] = Sysopen(dir + "data", ORDWR).Value;
    Syswrite(hand[i], base::bytesof("x"));
    Sysclose(fd[i]);
  }
  for (int i : {0, 1}) {
    uint8_t x[1];
    Sysread(hand[i], x);
    Syswrite(ctl[i], base::bytesof("opened"));
    Sysclose(hand[i]);
  }
  Sysclose(ctl[0]);
  auto nothing = [](uint8_t*) {};
  move(state, data[0], data[1], nothing, nothing);
  Sysclose(ctl[1]);
  Sysclose(data[1]);
}

static void clearpipe(benchmark::State& state) {
  start();
  int64_t fd[2];
  Syspipe(fd);
  Library mine, theirs;
  move(
      state, fd[0], fd[1], [&](uint8_t* data) { mine.seal(data); },
      [&](uint8_t* data) { benchmark::DoNotOptimize(theirs.open(data)); });
  Sysclose(fd[1]);
}

BENCHMARK(record);
BENCHMARK(libraryrecord);
// Both tasks count, and nobody else's.
BENCHMARK(pipe)->MeasureProcessCPUTime();
BENCHMARK(clearpipe)->MeasureProcessCPUTime();
BENCHMARK_MAIN();
