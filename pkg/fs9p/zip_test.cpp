#include "pkg/fs9p/zip.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "pkg/fs9p/client_test.h"

namespace fs9p {
namespace {

namespace fs = std::filesystem;

struct ZipTest : testing::Test {
  fs::path dir;

  ZipTest() {
    std::string name = fs::temp_directory_path() / "zip_test.XXXXXX";
    dir = mkdtemp(name.data());
  }
  ~ZipTest() override {
    run("chmod -R u+w .");
    fs::remove_all(dir);
  }

  void run(const std::string& command) {
    std::string line = "PATH=/usr/bin:$PATH; cd '" + dir.string() + "' && " + command;
    ASSERT_EQ(std::system(line.c_str()), 0) << command;
  }
  // Runs Python lines with `z`, a new archive x.zip.
  void python(const std::string& lines) {
    std::ofstream(dir / "make.py") << "import zipfile, os\nz = zipfile.ZipFile('x.zip', 'w')\n"
                                   << lines << "\nz.close()\n";
    run("python3 make.py 2>/dev/null");
  }
  std::shared_ptr<Tree> open(const char* name = "x.zip") {
    base::Result<std::shared_ptr<Tree>> tree = openzip(dir / name);
    if (!tree) throw std::runtime_error(tree.err().text());
    return *tree;
  }
  std::string read(Tree& tree, std::string_view path) {
    base::Result<Contents> data = tree.read(path);
    return data ? std::string(data->begin(), data->end()) : "error: " + data.err().text();
  }
};

using Names = std::vector<std::string>;

// An independent client finds what unzip unpacks, whoever made the archive.
TEST_F(ZipTest, ServesWhatUnzipUnpacks) {
  run(R"(mkdir -p root/bin root/lib/deep/er root/empty && cd root &&
         echo '#!/bin/rc' >bin/hello && chmod 751 bin/hello && : >lib/nothing &&
         head -c 20971520 /dev/urandom >lib/big && seq 200000 >lib/deep/er/numbers &&
         for i in $(seq 300); do echo $i >lib/deep/file$i; done &&
         echo x >'lib/a\b c' && echo y >lib/grün &&
         chmod 500 lib/deep/er && touch -d @1000000000 bin/hello)");
  std::ofstream(dir / "nofolders.py") << R"(
import os, zipfile
z = zipfile.ZipFile('../x.zip', 'w', zipfile.ZIP_DEFLATED)
for folder, _, names in os.walk('.'):
    for name in names: z.write(os.path.join(folder, name))
z.close())";
  const fs::path client = TESTDATA;
  const char* makers[] = {"zip -qr ../x.zip .", "zip -qr0 ../x.zip .", "python3 ../nofolders.py"};
  for (const char* make : makers) {
    SCOPED_TRACE(make);
    run("rm -f x.zip && cd root && " + std::string(make));
    run("chmod -R u+w out 2>/dev/null; rm -rf out && TZ=UTC unzip -q x.zip -d out");
    if (make == makers[2]) run("find out -type d -exec chmod 555 {} + -exec touch -d @0 {} +");
    Server server(open(), "sys", "sys", 64 << 20);
    Served served(server);
    run("python3 '" + client.string() + "' " + std::to_string(served.fd()) + " out >count");
    std::string files;
    std::getline(std::ifstream(dir / "count"), files);
    EXPECT_EQ(files, "306 files");
  }
}

TEST_F(ZipTest, LeavesOutNamesThatAreNoPaths) {
  python(R"(
for n in ['../x', '/x', 'a/../x', './x', 'a//x', '..', '.', '/', 'a/.', 'n' * 256, 'd/' * 2048 + 'x', 'good/Icon\r', 'good/a\\b', 'c:x']:
    z.writestr(n, 'data')
link = zipfile.ZipInfo('link'); link.create_system = 3; link.external_attr = 0o120777 << 16
z.writestr(link, '/etc/passwd'))");
  auto tree = open();
  EXPECT_EQ(*tree->list("."), (Names{"c:x", "good"}));
  EXPECT_EQ(*tree->list("good"), (Names{"a\\b"}));
  for (const char* path : {"../x", "/x", "good/..", "x"}) EXPECT_FALSE(tree->stat(path)) << path;
}

// The library reads a NUL as a blank, so no name in the tree has one.
TEST_F(ZipTest, NamesWithNulStayHarmless) {
  python("z.writestr('abXcd', 'data')");
  run(R"(sed -i 's/abXcd/ab\x00cd/g' x.zip)");
  EXPECT_EQ(*open()->list("."), Names{"ab cd"});
}

TEST_F(ZipTest, SettlesNamesThatComeTwice) {
  python(R"(
z.writestr('a', 'old'); z.writestr('a', 'new')
z.writestr('b', 'file'); z.writestr('b/c', 'below')
z.writestr('d/e', 'below'); z.writestr('d', 'file'))");
  auto tree = open();
  EXPECT_EQ(read(*tree, "a"), "new");
  EXPECT_EQ(read(*tree, "b/c"), "below");
  EXPECT_EQ(read(*tree, "d/e"), "below");
}

TEST_F(ZipTest, ModesAndTimes) {
  python(R"(
def put(name, system, attributes, extra=b''):
    i = zipfile.ZipInfo(name, (2001, 9, 9, 1, 46, 40)); i.create_system = system
    i.external_attr = attributes; i.extra = extra; z.writestr(i, '')
put('unix', 3, 0o100751 << 16)
put('dos', 0, 0x20)
put('dosro', 0, 0x21)
put('dosdir/', 0, 0x10)
put('dosrodir/', 0, 0x11)
put('implied/file', 3, 0o644 << 16, b'\x55\x54\x05\x00\x01\xff\xff\xff\xff')
put('short', 3, 0o644 << 16, b'\x55\x54\x01\x00\x01'))");
  setenv("TZ", "America/New_York", 1);
  auto tree = open();
  struct {
    const char* path;
    uint32_t perm;
    int64_t mtime;
  } cases[] = {
      {"unix", 0751, 1000000000},   {"dos", 0666, 1000000000},      {"dosro", 0444, 1000000000},
      {"dosdir", 0777, 1000000000}, {"dosrodir", 0555, 1000000000}, {"implied", 0555, 0},
      {"implied/file", 0644, -1},   {"short", 0644, 1000000000},    {".", 0555, 0}};
  for (auto& c : cases) {
    auto info = tree->stat(c.path);
    ASSERT_TRUE(info) << c.path;
    EXPECT_EQ(info->perm, c.perm) << c.path;
    EXPECT_EQ(info->mtime, c.mtime) << c.path;
  }
}

// One changed byte anywhere in an archive gives an error or the right data.
TEST_F(ZipTest, NeverGivesWrongData) {
  python(R"(
z.writestr('stored', 'the very bytes that were stored')
z.writestr('packed', 'again and again and again and again', zipfile.ZIP_DEFLATED))");
  std::ifstream in(dir / "x.zip", std::ios::binary);
  Contents good((std::istreambuf_iterator<char>(in)), {});
  ASSERT_TRUE(openzip(good));
  int refused = 0;
  for (size_t i = 0; i < good.size(); i++) {
    for (uint8_t flip : {0x01, 0x80, 0xFF}) {
      Contents bad = good;
      bad[i] ^= flip;
      auto tree = openzip(bad);
      if (!tree) continue;
      for (auto [name, want] : {std::pair{"stored", "the very bytes that were stored"},
                                std::pair{"packed", "again and again and again and again"}}) {
        std::string got = read(**tree, name);
        refused += got.starts_with("error: ");
        EXPECT_TRUE(got == want || got.starts_with("error: ")) << i << ": " << got;
      }
    }
  }
  EXPECT_GT(refused, 3 * 31) << "every change of the stored bytes";
  for (size_t n = 0; n < good.size(); n++) EXPECT_FALSE(openzip(std::span(good).first(n)));
}

TEST_F(ZipTest, SaysWhatIsWrong) {
  for (const char* make : {"echo no archive >x.zip", ": >x.zip"}) {
    run(make);
    EXPECT_EQ(openzip(dir / "x.zip").err().text(), "not a zip archive") << make;
  }
  EXPECT_EQ(openzip(dir / "none.zip").err().text(), "no such file");
  python("z.writestr('d/f', 'x')");
  auto tree = open();
  EXPECT_EQ(read(*tree, "d"), "error: file is a directory");
  EXPECT_EQ(read(*tree, "e"), "error: file does not exist");
  EXPECT_EQ(tree->list("d/f").err().text(), "not a directory");
}

}  // namespace
}  // namespace fs9p
