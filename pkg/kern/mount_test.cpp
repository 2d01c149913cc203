// The whole road of a file: a zip archive, the file server, a connection
// of the host, the mount driver, system calls. What comes out must be what unzip unpacks.

#include <sys/socket.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "pkg/fs9p/server.h"
#include "pkg/fs9p/zip.h"
#include "pkg/kern/files_test.h"
#include "pkg/kern/hooks.h"

namespace kern {
namespace {

namespace fs = std::filesystem;

class Mount : public KernTest {
 protected:
  fs::path dir;

  Mount() {
    std::string name = fs::temp_directory_path() / "mount_test.XXXXXX";
    dir = mkdtemp(name.data());
    run("mkdir -p root/usr/glenda/lib root/bin && cd root && seq 20000 >usr/glenda/lib/numbers && "
        ": >bin/empty &&"
        "head -c 1000000 /dev/urandom >bin/big && for i in $(seq 100); do echo $i "
        ">usr/glenda/file$i; done && zip -qr ../x.zip .");
  }
  ~Mount() override { fs::remove_all(dir); }
  void run(const std::string& command) {
    ASSERT_EQ(std::system(("cd '" + dir.string() + "' && " + command).c_str()), 0) << command;
  }

  // Compares a folder with what unzip made of it; the number of files.
  int compare(const std::string& guest, const fs::path& host) {
    int files = 0;
    std::vector<Dir> got = entries(guest, 1000);
    EXPECT_EQ(std::ssize(got), std::distance(fs::directory_iterator(host), {})) << guest;
    for (const Dir& d : got) {
      if (d.Mode & DMDIR) {
        files += compare(guest + "/" + d.Name, host / d.Name);
        continue;
      }
      std::ifstream in(host / d.Name, std::ios::binary);
      std::string want((std::istreambuf_iterator<char>(in)), {}), have;
      const File file(guest + "/" + d.Name, OREAD);
      while (have.size() < want.size() + 1) {
        std::string part = readsome(file, 70000);
        if (part.empty()) break;
        have += part;
      }
      EXPECT_EQ(std::ssize(want), d.Length);
      EXPECT_TRUE(have == want) << guest << "/" << d.Name;
      files++;
    }
    return files;
  }
};

TEST_F(Mount, GivesWhatUnzipUnpacks) {
  run("mkdir out && cd out && unzip -q ../x.zip");
  fs9p::Server server(*fs9p::openzip(dir / "x.zip"), "sys", "sys", 1 << 20);
  int ends[2];
  ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
  std::jthread serving([&] {
    fs9p::Socket stream(ends[0]);
    server.Serve(stream);
  });
  ok(Sysmount(Lfdfd(ends[1]), -1, "/root", MCREATE, ""));
  EXPECT_EQ(compare("/root", dir / "out"), 103);

  // The same from several processes at once, while the cache is emptied.
  std::atomic<int> working = 4;
  std::vector<std::unique_ptr<Process>> readers;
  for (int i = 0; i < 4; i++)
    readers.push_back(std::make_unique<Process>([&] {
      EXPECT_EQ(compare("/root", dir / "out"), 103);
      working--;
    }));
  for (; working > 0; std::this_thread::sleep_for(std::chrono::milliseconds(1))) server.Trim();
  readers.clear();

  EXPECT_EQ(failed(Sysopen("/root/usr/none", OREAD)), "file does not exist: '/root/usr/none'");
  EXPECT_EQ(failed(Syscreate("/root/new", OWRITE, 0666)), "read-only file system: '/root/new'");
  EXPECT_EQ(failed(Sysopen("/root/bin/empty", OWRITE)), "read-only file system: '/root/bin/empty'");
  ok(Sysunmount("", "/root"));
}

}  // namespace
}  // namespace kern
