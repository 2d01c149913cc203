#include "pkg/fs9p/server.h"

#include <gtest/gtest.h>

#include <atomic>
#include <map>

#include "base/bytes.h"
#include "pkg/fs9p/client_test.h"

namespace fs9p {
namespace {

using namespace fcall;

// Files by path; "dir/" is a folder.
class MemoryTree : public Tree {
 public:
  std::map<std::string, Contents, std::less<>> files;
  std::atomic<int> reads = 0;
  std::chrono::milliseconds slow{0};  // to read

  std::optional<Info> stat(std::string_view path) override {
    if (path == "." || files.contains(std::string(path) + "/")) return Info{.mtime = 5};
    auto it = files.find(path);
    if (it == files.end()) return {};
    return Info{false, 0644, int64_t(it->second.size()), 7};
  }
  base::Result<std::vector<std::string>> list(std::string_view path) override {
    std::vector<std::string> names;
    std::string dir = path == "." ? "" : std::string(path) + "/";
    for (auto& [name, data] : files) {
      std::string_view rest = name;
      if (!rest.starts_with(dir) || rest == dir) continue;
      rest.remove_prefix(dir.size());
      if (rest.ends_with('/')) rest.remove_suffix(1);
      if (rest.find('/') == rest.npos) names.emplace_back(rest);
    }
    return names;
  }
  base::Result<Contents> read(std::string_view path) override {
    reads++;
    std::this_thread::sleep_for(slow);
    if (path == "broken") return base::Err("checksum differs");
    if (path == "huge") throw std::bad_alloc();
    return files.find(path)->second;
  }
};

constexpr size_t kCache = 1000;

struct ServerTest : testing::Test {
  std::shared_ptr<MemoryTree> tree = std::make_shared<MemoryTree>();
  Server server{tree, "sys", "staff", kCache};
  std::unique_ptr<Served> conn;

  ServerTest() {
    tree->files = {{"a", {'h', 'e', 'l', 'l', 'o'}},
                   {"broken", {}},
                   {"usr/", {}},
                   {"usr/glenda/", {}},
                   {"usr/glenda/profile", Contents(300, 'p')}};
    conn = std::make_unique<Served>(server);
    rpc({.Type = Tattach, .Fid = 0, .Afid = NOFID});
  }

  Fcall rpc(Fcall t) { return conn->rpc(std::move(t)); }
  // The reply, in few words: an error's text, or how many qids of a walk.
  std::string walk(uint32_t fid, uint32_t newfid, std::vector<std::string> names) {
    Fcall r = rpc({.Type = Twalk,
                   .Fid = fid,
                   .Newfid = newfid,
                   .Nwname = uint16_t(names.size()),
                   .Wname = names});
    return r.Type == Rerror ? r.Ename : std::to_string(r.Nwqid);
  }
  std::string open(uint32_t fid, uint8_t mode = OREAD) {
    Fcall r = rpc({.Type = Topen, .Fid = fid, .Mode = mode});
    return r.Type == Rerror ? r.Ename : "ok";
  }
  std::string read(uint32_t fid, int64_t offset, uint32_t count) {
    Fcall r = rpc({.Type = Tread, .Fid = fid, .Offset = offset, .Count = count});
    return r.Type == Rerror ? r.Ename : std::string(r.Data.begin(), r.Data.end());
  }
  void clunk(uint32_t fid) { EXPECT_EQ(rpc({.Type = Tclunk, .Fid = fid}).Type, Rclunk); }
};

TEST_F(ServerTest, AgreesOnASize) {
  const std::pair<uint32_t, uint32_t> cases[] = {{256, 256}, {8192, 8192}, {1 << 20, 65560}};
  for (auto [asked, given] : cases) {
    Fcall r = rpc({.Type = Tversion, .Tag = NOTAG, .Msize = asked, .Version = "whatever"});
    EXPECT_EQ(r.Msize, given);
    EXPECT_EQ(r.Version, "9P2000");
    EXPECT_EQ(r.Tag, NOTAG);
  }
  EXPECT_EQ(rpc({.Type = Tversion, .Msize = 255}).Type, Rerror);
  EXPECT_EQ(read(0, 0, 1), "unknown fid") << "a new session has no fids";

  // Replies keep to the size.
  tree->files["big"] = Contents(1000, 'b');
  tree->files[std::string(250, 'n')] = {};
  rpc({.Type = Tversion, .Msize = 256});
  rpc({.Type = Tattach, .Afid = NOFID});
  walk(0, 1, {"big"});
  EXPECT_EQ(rpc({.Type = Topen, .Fid = 1}).Iounit, 232u);
  EXPECT_EQ(read(1, 0, 1000).size(), 232u);
  walk(0, 2, {std::string(250, 'n')});
  EXPECT_EQ(rpc({.Type = Tstat, .Fid = 2}).Ename, "reply too big");
}

TEST_F(ServerTest, Walks) {
  EXPECT_EQ(walk(0, 1, {"usr", "glenda", "profile"}), "3");
  EXPECT_EQ(walk(0, 1, {"usr"}), "fid in use");
  EXPECT_EQ(walk(0, 2, {".."}), "1");
  EXPECT_EQ(walk(0, 3, {"usr", "glenda", "..", "..", "..", "a"}), "6");
  EXPECT_EQ(walk(3, 4, {"x"}), "file does not exist") << "a file has no files";
  EXPECT_EQ(walk(3, 3, {}), "0");

  for (const char* bad : {"none", ".", "", "usr/glenda"}) {
    EXPECT_EQ(walk(0, 9, {bad}), "file does not exist") << bad;
    EXPECT_EQ(walk(0, 9, {"usr", bad}), "1") << bad;
    EXPECT_EQ(walk(9, 9, {}), "unknown fid") << "a walk that stops makes no fid";
  }
  EXPECT_EQ(open(1), "ok");
  EXPECT_EQ(walk(1, 9, {}), "walk of open fid");

  // A file keeps the number it was first seen with.
  Fcall r = rpc({.Type = Twalk, .Newfid = 10, .Nwname = 2, .Wname = {"usr", "glenda"}});
  EXPECT_EQ(r.Wqid, (std::vector<fcall::Qid>{{1, 0, QTDIR}, {2, 0, QTDIR}}));
}

TEST_F(ServerTest, ReadsFiles) {
  walk(0, 1, {"a"});
  EXPECT_EQ(read(1, 0, 5), "not open");
  EXPECT_EQ(open(1, OEXEC), "ok");
  EXPECT_EQ(open(1), "already open");
  EXPECT_EQ(read(1, 0, 100), "hello");
  EXPECT_EQ(read(1, 3, 1), "l");
  EXPECT_EQ(read(1, 5, 1), "");
  EXPECT_EQ(read(1, INT64_MAX, 1 << 30), "");
  EXPECT_EQ(read(1, -1, 1), "negative offset");
  clunk(1);
  EXPECT_EQ(read(1, 0, 1), "unknown fid");

  walk(0, 1, {"broken"});
  EXPECT_EQ(open(1), "checksum differs");
  tree->files["huge"] = {};
  walk(0, 2, {"huge"});
  EXPECT_EQ(open(2), "no free memory");
}

TEST_F(ServerTest, ChangesNothing) {
  const std::string refused = "read-only file system";
  walk(0, 1, {"a"});
  for (int mode : {OWRITE, ORDWR, OTRUNC, ORCLOSE})
    EXPECT_EQ(open(1, uint8_t(mode)), refused) << mode;
  for (uint8_t type : {Tcreate, Twrite, Twstat})
    EXPECT_EQ(rpc({.Type = type, .Fid = 1}).Ename, refused) << int(type);
  EXPECT_EQ(rpc({.Type = Tremove, .Fid = 1}).Ename, refused);
  EXPECT_EQ(rpc({.Type = Tstat, .Fid = 1}).Ename, "unknown fid") << "a remove ends the fid";
  EXPECT_EQ(rpc({.Type = Tauth, .Afid = 1}).Ename, "no authentication required");
  EXPECT_EQ(rpc({.Type = Tattach, .Fid = 0}).Ename, "fid in use");
  EXPECT_EQ(rpc({.Type = Tflush}).Type, Rflush);
  EXPECT_EQ(rpc({.Type = Rclunk}).Ename, "bad 9P message");
}

TEST_F(ServerTest, DescribesFiles) {
  auto stat = [&](uint32_t fid) {
    Fcall r = rpc({.Type = Tstat, .Fid = fid});
    EXPECT_EQ(Statcheck(r.Stat), 0);
    Dir d;
    ConvM2D(r.Stat, d);
    return d;
  };
  EXPECT_EQ(stat(0), (Dir{.Qid = {0, 0, QTDIR},
                          .Mode = DMDIR | 0555,
                          .Atime = 5,
                          .Mtime = 5,
                          .Name = "/",
                          .Uid = "sys",
                          .Gid = "staff",
                          .Muid = "sys"}));
  walk(0, 1, {"usr", "glenda", "profile"});
  EXPECT_EQ(stat(1), (Dir{.Qid = {3, 0, 0},
                          .Mode = 0644,
                          .Atime = 7,
                          .Mtime = 7,
                          .Length = 300,
                          .Name = "profile",
                          .Uid = "sys",
                          .Gid = "staff",
                          .Muid = "sys"}));
}

TEST_F(ServerTest, ListsWholeEntries) {
  walk(0, 1, {});
  ASSERT_EQ(open(1), "ok");
  std::vector<std::string> names;
  for (int64_t offset = 0;;) {
    std::string data = read(1, offset, 130);  // room for two
    if (data.empty()) break;
    offset += int64_t(data.size());
    Bytes rest = base::bytesof(data);
    while (!rest.empty()) {
      Dir d;
      uint32_t n = ConvM2D(rest, d);
      ASSERT_NE(n, 0u) << "part of an entry";
      names.push_back(d.Name);
      rest = rest.subspan(n);
    }
  }
  EXPECT_EQ(names, (std::vector<std::string>{"a", "broken", "usr"}));
  EXPECT_EQ(read(1, 0, 60), "") << "the first entry is longer";
}

TEST_F(ServerTest, KeepsContentsWithinItsLimit) {
  auto use = [&](const char* name) {
    int before = tree->reads;
    walk(0, 1, {name});
    open(1);
    clunk(1);
    return tree->reads > before ? "read" : "kept";
  };
  for (const char* name : {"b", "c", "d", "e", "f"})
    tree->files[name] = Contents(kCache / 4, *name);
  tree->files["big"] = Contents(kCache / 4 + 1, 'B');

  for (const char* name : {"b", "c", "d", "e"}) EXPECT_STREQ(use(name), "read");
  EXPECT_STREQ(use("b"), "kept");
  EXPECT_STREQ(use("f"), "read");
  EXPECT_STREQ(use("b"), "kept") << "it was used after the others";
  EXPECT_STREQ(use("c"), "read") << "it was used longest ago";
  EXPECT_STREQ(use("big"), "read");
  EXPECT_STREQ(use("big"), "read") << "too big to keep";

  // An open file keeps its bytes, for others as well.
  for (const char* name : {"b", "big"}) {
    walk(0, 2, {name});
    open(2);
    server.Trim();
    EXPECT_STREQ(use(name), "kept");
    EXPECT_EQ(read(2, 0, 1), std::string(1, char(tree->files[name][0])));
    clunk(2);
    EXPECT_STREQ(use(name), "read");
  }
}

TEST_F(ServerTest, UnpacksOnceForAllWhoOpenAtOnce) {
  tree->files["big"] = Contents(kCache, 'B');
  tree->slow = std::chrono::milliseconds(20);
  std::vector<std::unique_ptr<Served>> clients;
  for (int i = 0; i < 4; i++) {
    clients.push_back(std::make_unique<Served>(server));
    clients.back()->rpc({.Type = Tattach, .Fid = 0, .Afid = NOFID});
    clients.back()->rpc({.Type = Twalk, .Fid = 0, .Newfid = 1, .Nwname = 1, .Wname = {"big"}});
  }
  std::vector<std::jthread> opening;
  for (auto& client : clients)
    opening.emplace_back([&] { EXPECT_EQ(client->rpc({.Type = Topen, .Fid = 1}).Type, Ropen); });
  opening.clear();
  EXPECT_EQ(tree->reads, 1);
}

TEST_F(ServerTest, TrimsWhileOthersRead) {
  tree->files["b"] = Contents(kCache / 4, 'b');
  std::atomic<bool> done = false;
  std::thread trimmer([&] {
    while (!done) server.Trim();
  });
  Served other(server);
  std::thread reader([&] {
    other.rpc({.Type = Tattach, .Fid = 5});
    for (int i = 0; i < 300; i++) {
      other.rpc({.Type = Twalk, .Fid = 5, .Newfid = 6, .Nwname = 1, .Wname = {"b"}});
      other.rpc({.Type = Topen, .Fid = 6});
      other.rpc({.Type = Tclunk, .Fid = 6});
    }
  });
  for (int i = 0; i < 300; i++) {
    walk(0, 1, {"b"});
    open(1);
    EXPECT_EQ(read(1, 0, 1000), std::string(kCache / 4, 'b'));
    clunk(1);
  }
  reader.join();
  done = true;
  trimmer.join();
}

TEST_F(ServerTest, EndsWhatIsNoMessage) {
  const std::pair<std::vector<uint8_t>, std::string> cases[] = {
      {{6, 0, 0, 0}, "fs9p: bad message size"},
      {{0x19, 0, 1, 0}, "fs9p: bad message size"},
      {{7, 0, 0, 0, 106, 0, 0}, "fs9p: bad message"},
      {{8, 0, 0, 0, 108, 0, 0, 0}, "fs9p: bad message"},
      {{7, 0, 0, 0, 108}, "end of the stream"},
  };
  for (auto& [bytes, text] : cases) {
    Served served(server);
    served.send(bytes);
    EXPECT_EQ(served.stop().text(), text) << testing::PrintToString(bytes);
  }

  // Requests may come in any pieces.
  Served served(server);
  const std::vector<uint8_t> flush = {9, 0, 0, 0, Tflush, 1, 0, 5, 0};
  std::vector<uint8_t> many;
  for (int i = 0; i < 20000; i++) many.insert(many.end(), flush.begin(), flush.end());
  many.resize(many.size() - 3);
  std::thread sender([&] { served.send(many); });
  size_t replies = 0;
  std::vector<uint8_t> buf(1 << 16);
  while (replies < 7 * 19999) replies += size_t(recv(served.fd(), buf.data(), buf.size(), 0));
  sender.join();
  EXPECT_EQ(replies, 7 * 19999u);
}

}  // namespace
}  // namespace fs9p
