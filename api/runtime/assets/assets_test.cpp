#include <gtest/gtest.h>
#include <sys/stat.h>

#include <atomic>
#include <filesystem>
#include <fstream>

#include "api/runtime/assets/manifest.h"
#include "api/runtime/assets/service.h"
#include "base/task.h"

namespace assets {
namespace {

using runtime::ErrAssetNotFound;

TEST(Manifest, NumbersAndPathsInsideTheFolder) {
  struct Case {
    const char *text, *result;  // the path of 7, or the error
  };
  const Case cases[] = {
      {"# pictures\n\n7\ta/b.png", "a/b.png"},
      {"\xE3\x80\x80 7 \xC2\xA0 x\\..:y \r\n  # no more\r\n", "x\\..:y"},
      {"4294967295 big\n007 small", "small"},
      {"7 \xC3\xA9.png\xE2\x80\x83", "\xC3\xA9.png"},
      {"# pictures\n\n7\ta b", "asset manifest line 3 must contain ID and path"},
      {"7", "asset manifest line 1 must contain ID and path"},
      {"0 a", "asset manifest line 1 has invalid ID"},
      {"4294967296 a", "asset manifest line 1 has invalid ID"},
      {"+7 a", "asset manifest line 1 has invalid ID"},
      {"7x a", "asset manifest line 1 has invalid ID"},
      {"7 /a", "asset manifest line 1 has invalid relative path"},
      {"7 a/", "asset manifest line 1 has invalid relative path"},
      {"7 a//b", "asset manifest line 1 has invalid relative path"},
      {"7 a/../../b", "asset manifest line 1 has invalid relative path"},
      {"7 .", "asset manifest line 1 has invalid relative path"},
      {"7 \xFF", "asset manifest line 1 has invalid relative path"},
      {"7 a\n7 b", "asset manifest line 2 duplicates ID 7"},
      {"# nothing\n", "asset manifest contains no entries"},
      {"", "asset manifest contains no entries"},
  };
  for (const Case& c : cases) {
    auto paths = ParseManifest(c.text);
    EXPECT_EQ(paths ? (*paths)[7] : paths.err().text(), c.result) << c.text;
  }
}

class ServiceTest : public testing::Test {
 protected:
  ServiceTest() {
    char name[] = "/tmp/assets_test.XXXXXX";
    folder = mkdtemp(name);
    write("a", "hello");
    std::filesystem::create_directory(folder + "/folder");
    mkfifo((folder + "/pipe").c_str(), 0600);
    write("manifest.tsv", "1 a\n2 folder\n3 pipe\n4 missing\n5 a/b");
  }
  ~ServiceTest() override { std::filesystem::remove_all(folder); }

  void write(const std::string& name, std::string_view text) {
    std::ofstream(folder + "/" + name, std::ios::binary) << text;
  }
  std::unique_ptr<runtime::AssetService> start() { return std::move(*Service::New(folder)); }
  static std::string read(runtime::AssetService& service, uint64_t handle, size_t size) {
    std::string text(size, '?');
    auto [count, err] = service.Read(handle, {reinterpret_cast<uint8_t*>(text.data()), size});
    return err ? err.text() : text.substr(0, count);
  }

  std::string folder;
};

TEST_F(ServiceTest, ReadsFromStartToEnd) {
  auto service = start();
  auto first = *service->Open(1), second = *service->Open(1);
  EXPECT_EQ(first.size, 5u);
  EXPECT_EQ(second.handle, first.handle + 1);
  EXPECT_EQ(read(*service, first.handle, 3), "hel");
  EXPECT_EQ(read(*service, first.handle, 0), "");
  EXPECT_EQ(read(*service, first.handle, 9), "lo");
  EXPECT_EQ(read(*service, first.handle, 9), "");
  EXPECT_EQ(read(*service, second.handle, 9), "hello");
  EXPECT_FALSE(service->CloseFile(first.handle));
  EXPECT_TRUE(is(service->CloseFile(first.handle), ErrAssetNotFound));
  EXPECT_EQ(read(*service, first.handle, 9), "asset not found");
  EXPECT_FALSE(service->Close());
  EXPECT_EQ(read(*service, second.handle, 9), "asset handle is closed");
  EXPECT_TRUE(is(service->Open(1).err(), ErrClosed));
  EXPECT_FALSE(service->Close());
  EXPECT_GT(start()->Open(1)->handle, second.handle) << "another service, another handle";
}

TEST_F(ServiceTest, OpensOnlyPlainFiles) {
  auto service = start();
  EXPECT_EQ(service->Open(2).err().text(), "asset 2 is not a regular file");
  EXPECT_EQ(service->Open(3).err().text(), "asset 3 is not a regular file") << "and never waits";
  EXPECT_EQ(service->Open(4).err().text(), "asset not found: 4");
  EXPECT_TRUE(is(service->Open(4).err(), ErrAssetNotFound));
  EXPECT_EQ(service->Open(5).err().text(), "open asset 5: not a directory");
  EXPECT_TRUE(is(service->Open(6).err(), ErrAssetNotFound));

  uint64_t handle = 0;
  for (size_t i = 0; i < MaxOpenFiles; ++i) handle = service->Open(1)->handle;
  EXPECT_TRUE(is(service->Open(1).err(), ErrLimit));
  EXPECT_FALSE(service->CloseFile(handle));
  EXPECT_TRUE(service->Open(1));
}

TEST_F(ServiceTest, AManifestHasAMebibyteAtMost) {
  std::string text = "1 a\n" + std::string(MaxManifestBytes - 4, '#');
  write("manifest.tsv", text);
  EXPECT_TRUE(Service::New(folder));
  write("manifest.tsv", text + "#");
  EXPECT_EQ(Service::New(folder).err().text(), "asset manifest exceeds size limit");
  EXPECT_EQ(Service::New(folder + "/folder").err().text(), "open asset manifest: no such file");
}

// Files are closed under the hands of those who read them.
TEST_F(ServiceTest, ClosingAndReadingMayRace) {
  auto service = start();
  std::atomic<uint64_t> handle = service->Open(1)->handle;
  std::atomic<bool> stop = false;
  std::vector<std::thread> readers;
  for (int i = 0; i < 3; ++i)
    readers.push_back(base::spawn("read", [&] {
      while (!stop) {
        std::string text = read(*service, handle, 9);
        EXPECT_TRUE(text == "hello" || text.empty() || text.starts_with("asset ")) << text;
      }
    }));
  for (int i = 0; i < 2000; ++i) {
    uint64_t next = service->Open(1)->handle;
    service->CloseFile(handle.exchange(next));
  }
  service->Close();
  stop = true;
  for (std::thread& reader : readers) reader.join();
}

}  // namespace
}  // namespace assets
