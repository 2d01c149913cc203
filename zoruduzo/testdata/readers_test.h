// For the tests of file formats: the recorded files of this folder (record.py makes them),
// and what every reader must do with its files, whole and damaged.
//
//   TEST(FLAC, Reads) {
//     flac::init();
//     for (auto name : {"s16.flac", "s24.flac"}) CheckFile("flac", name);
//   }
//
// Part of that are a few hundred damaged files. With DAMAGE_SECONDS=600 it goes on for so
// long, with others each time. Run that with the sanitizers; should it end early, damage.txt
// in the working directory names the round, which DAMAGE_ROUND repeats.
#pragma once

#include <gtest/gtest.h>
#include <malloc.h>

#include <atomic>
#include <chrono>
#include <cmath>
#include <cstdlib>
#include <fstream>
#include <new>
#include <random>

#include "zoruduzo/format/source.h"

// ---- What the reader holds of memory ----

namespace zoruduzo::testdata {

struct Memory {
  static constexpr int64_t kMost = 256 << 20;  // that a small file may cost

  static inline std::atomic<int64_t> held = 0, peak = 0;
  static void add(int64_t n) {
    const int64_t now = held += n;
    if (now > peak) peak = now;
  }
};

}  // namespace zoruduzo::testdata

void* operator new(size_t n, const std::nothrow_t&) noexcept {
  // What is far beyond the limit fails, so that a fault costs only its test.
  void* p = n > 4 * zoruduzo::testdata::Memory::kMost ? nullptr : malloc(n);
  if (p) zoruduzo::testdata::Memory::add(int64_t(malloc_usable_size(p)));
  return p;
}
void* operator new(size_t n) {
  if (void* p = operator new(n, std::nothrow)) return p;
  throw std::bad_alloc();
}
void operator delete(void* p) noexcept {
  zoruduzo::testdata::Memory::add(-int64_t(malloc_usable_size(p)));
  free(p);
}
void operator delete(void* p, size_t) noexcept { operator delete(p); }

namespace zoruduzo::testdata {

using namespace format;
using Bytes = std::vector<uint8_t>;

// ---- Files ----

inline Bytes FileAt(const std::string& path) {
  auto source = FileSource::Open(path);
  EXPECT_TRUE(source) << path << ": " << source.err().text();
  return source ? *ReadRest(**source, 1 << 30, Err("too big")) : Bytes();
}
inline Bytes File(const std::string& name) { return FileAt(std::string(TESTDATA) + "/" + name); }

// Raw samples.
inline std::vector<float> Floats(const Bytes& bytes) {
  std::vector<float> samples(bytes.size() / sizeof(float));
  if (!samples.empty()) std::memcpy(samples.data(), bytes.data(), samples.size() * sizeof(float));
  return samples;
}

// One behind the other.
template <class T>
std::vector<T> operator+(std::vector<T> a, const std::vector<T>& b) {
  a.insert(a.end(), b.begin(), b.end());
  return a;
}

// Opens bytes with a format of the registry.
inline Result<std::unique_ptr<Stream>> Open(std::string_view format, Bytes bytes) {
  auto found = Lookup(format);
  if (!found || !found->CanRead()) return Err("no such format");
  return found->Decode(std::make_shared<MemorySource>(std::move(bytes)));
}

// What a stream encodes to.
inline Result<Bytes> Encoded(std::string_view format, Stream& stream, const Options& options = {}) {
  MemorySink sink;
  if (Err err = Lookup(format)->Encode(sink, stream, options)) return err;
  return std::move(sink.bytes);
}

// A sink that cannot seek.
struct Pipe : ByteSink {
  Err Write(std::span<const uint8_t> data) override {
    bytes.insert(bytes.end(), data.begin(), data.end());
    writes++;
    return {};
  }
  Bytes bytes;
  int writes = 0;
};

// A stream of samples in memory. Give it more parts, and the format changes between them.
class SampleStream : public Stream {
 public:
  struct Part {
    Info info;  // Frames follows from the samples
    std::vector<float> samples;
  };
  explicit SampleStream(std::vector<Part> parts) : parts_(std::move(parts)) {
    for (Part& part : parts_) part.info.Frames = std::ssize(part.samples) / part.info.Channels;
  }
  SampleStream(int64_t rate, int64_t channels, std::vector<float> samples)
      : SampleStream({{{.SampleRate = rate, .Channels = channels}, std::move(samples)}}) {}

  bool tells = true;              // the length of a single part
  std::optional<int64_t> claims;  // another length than the true one

  Info info() override {
    Info info = parts_[part_].info;
    if (!tells || parts_.size() > 1) info.Frames = -1;
    info.Frames = claims.value_or(info.Frames);
    return info;
  }
  ReadResult Read(std::span<float> samples) override {
    const Part& part = parts_[part_];
    const int64_t channels = part.info.Channels;
    const int64_t n = std::min(std::ssize(samples) / channels, part.info.Frames - at_);
    if (n > 0) {
      std::copy_n(part.samples.begin() + at_ * channels, n * channels, samples.begin());
      at_ += n;
      return {n, {}};
    }
    if (at_ < part.info.Frames) return {0, {}};
    if (part_ + 1 == parts_.size()) return {0, EndOfFile};
    part_++;
    at_ = 0;
    return {0, ErrChanged};
  }
  Err SeekFrame(int64_t) override { return ErrNotSeekable; }

 private:
  std::vector<Part> parts_;
  size_t part_ = 0;
  int64_t at_ = 0;
};

// Gives neither frames nor an end.
struct IdleStream : SampleStream {
  using SampleStream::SampleStream;
  ReadResult Read(std::span<float>) override { return {}; }
};

// ---- Whole files ----

// The recorded file gives the samples that ffmpeg reads from it: to the bit when record.py
// has it among those without loss, else none farther away than `tolerance`.
inline void CheckSamples(std::string_view format, const std::string& name, double tolerance = 0) {
  auto stream = Open(format, File(name));
  ASSERT_TRUE(stream) << name << ": " << stream.err().text();
  const Samples got = ReadAll(**stream, 1 << 24);
  EXPECT_FALSE(got.err) << name << ": " << got.err.text();
  const int64_t told = got.info.Frames * got.info.Channels;
  EXPECT_TRUE(told < 0 || told == std::ssize(got.samples)) << name << " tells a wrong length";

  if (tolerance > 0) {
    const std::vector<float> want = Floats(File(name + ".f32"));
    ASSERT_EQ(got.samples.size(), want.size()) << name;
    for (size_t i = 0; i < want.size(); i++)
      ASSERT_NEAR(got.samples[i], want[i], tolerance) << name << ", sample " << i;
    return;
  }
  uint64_t hash = 0xCBF29CE484222325;
  const auto* bytes = reinterpret_cast<const uint8_t*>(got.samples.data());
  for (size_t i = 0; i < got.samples.size() * sizeof(float); i++)
    hash = (hash ^ bytes[i]) * 0x100000001B3;
  std::ifstream list(std::string(TESTDATA) + "/samples.txt");
  std::string known, want;
  while (known != name && list >> known >> want) {
  }
  EXPECT_EQ(fmt::format("{:016x}", hash), known == name ? want : "(not recorded)") << name;
}

// The same samples come in blocks of any size, and after a seek to any frame.
inline void CheckReading(std::string_view format, const std::string& name, const Bytes& file) {
  auto whole = Open(format, file), other = Open(format, file);
  ASSERT_TRUE(whole && other) << name;
  const Samples all = ReadAll(**whole, 1 << 24);
  const int64_t channels = all.info.Channels, frames = std::ssize(all.samples) / channels;

  std::mt19937 random(1);
  std::vector<float> block(3000 * channels);
  int64_t at = 0;
  auto next = [&] {
    const auto want = int64_t(1 + random() % (random() % 2 ? 3000 : 20));
    auto [n, err] = ReadSome(**other, std::span(block).first(want * channels));
    EXPECT_LE(n, want);
    const bool same = n <= frames - at && std::equal(block.begin(), block.begin() + n * channels,
                                                     all.samples.begin() + at * channels);
    at += n;
    EXPECT_TRUE(err ? is(err, EndOfFile) && at == frames : n > 0) << name << ": " << err.text();
    return same && !err;
  };
  while (next()) {
  }
  EXPECT_EQ(at, frames) << name << " differs in small blocks";

  for (int tries = 0; tries < 20; tries++) {
    const int64_t frame = tries == 0 ? 0 : tries == 1 ? frames : int64_t(random() % (frames + 1));
    const Err err = (*other)->SeekFrame(frame);
    ASSERT_FALSE(err) << name << ", frame " << frame << ": " << err.text();
    at = frame;
    ASSERT_TRUE(next() || at == frames) << name << " differs after a seek to frame " << frame;
  }
  EXPECT_TRUE((*other)->SeekFrame(-1));
  EXPECT_TRUE(all.info.Frames < 0 || (*other)->SeekFrame(frames + 1)) << name;
}
inline void CheckReading(std::string_view format, const std::string& name) {
  CheckReading(format, name, File(name));
}

// ---- Damaged files ----

// A file that was cut, or has some bytes changed, taken out or doubled.
inline Bytes Damaged(Bytes file, std::mt19937_64& random) {
  auto place = [&] {  // headers stand in front, and have most of what can go wrong
    const size_t size = std::max<size_t>(file.size(), 1);
    return random() % (random() % 2 ? size : std::min<size_t>(size, 128));
  };
  for (uint64_t n = random() % 6; n && !file.empty(); n--) {
    const size_t at = place(), length = std::min(random() % 32, file.size() - at);
    switch (random() % 8) {
      case 0:
        file.erase(file.begin() + at, file.begin() + at + length);
        break;
      case 1: {
        const Bytes part(file.begin() + at, file.begin() + at + length);
        file.insert(file.begin() + at, part.begin(), part.end());
        break;
      }
      case 2:
        std::fill_n(file.begin() + at, std::min<size_t>(length, 4), uint8_t(0xFF));
        break;
      case 3:
        std::fill_n(file.begin() + at, std::min<size_t>(length, 4), uint8_t(0));
        break;
      case 4:
        file[at] ^= 1 << random() % 8;
        break;
      default:
        file[at] = uint8_t(random());
    }
  }
  if (random() % 4 == 0) file.resize(place());
  return file;
}

// Opens, reads and seeks one. It may be refused or end early, but no size in it costs memory
// or time.
inline void ReadDamaged(std::string_view format, const Bytes& file, std::mt19937_64& random) {
  using Clock = std::chrono::steady_clock;
  const auto start = Clock::now();
  const int64_t before = Memory::held;
  Memory::peak = before;
  static std::vector<float> block(256 * 512);
  int64_t heard = 0;
  if (auto stream = Open(format, file)) {
    for (int turn = 0; turn < 4; turn++) {
      for (int reads = 0; reads < 10; reads++) {
        const Info info = (*stream)->info();
        ASSERT_TRUE(info.Channels > 0 && info.SampleRate > 0) << "a format without sound";
        const int64_t most = std::min<int64_t>(std::ssize(block) / info.Channels, 4096);
        auto [n, err] = ReadSome(**stream, std::span(block).first(most * info.Channels));
        ASSERT_TRUE(n >= 0 && n <= most) << n << " frames of " << most;
        heard += n;
        ASSERT_TRUE(heard > n || Clock::now() - start < std::chrono::seconds(10)) << "too slow";
        if (err && !is(err, ErrChanged)) break;
      }
      const int64_t frames = (*stream)->info().Frames;
      const auto target = int64_t(random() % uint64_t(frames > 0 ? frames + 1 : 10000));
      if ((*stream)->SeekFrame(target)) (*stream)->SeekFrame(0);
    }
  }
  ASSERT_LT(Clock::now() - start, std::chrono::seconds(10));
  ASSERT_LT(Memory::peak - before, Memory::kMost);
}

inline void CheckDamage(std::string_view format, const std::string& name, int rounds = 300) {
  using Clock = std::chrono::steady_clock;
  const Bytes file = File(name);
  auto check = [&](uint64_t round) {
    std::mt19937_64 random(round);
    ReadDamaged(format, Damaged(file, random), random);
    if (testing::Test::HasFailure()) ADD_FAILURE() << name << ", DAMAGE_ROUND=" << round;
    return !testing::Test::HasFailure();
  };
  if (const char* only = getenv("DAMAGE_ROUND")) {
    check(strtoull(only, nullptr, 10));
  } else if (const char* seconds = getenv("DAMAGE_SECONDS")) {
    const auto end = Clock::now() + std::chrono::seconds(atoi(seconds));
    std::ofstream log("damage.txt");
    uint64_t round = uint64_t(std::random_device()()) << 20;
    do {
      log.seekp(0);
      log << name << ", DAMAGE_ROUND=" << round << std::endl;
    } while (check(round++) && Clock::now() < end);
  } else {
    for (int round = 0; round < rounds && check(round); round++) {
    }
  }
}

// All of this for one file.
inline void CheckFile(std::string_view format, const std::string& name, double tolerance = 0,
                      int rounds = 300) {
  CheckSamples(format, name, tolerance);
  CheckReading(format, name);
  CheckDamage(format, name, rounds);
}

}  // namespace zoruduzo::testdata
