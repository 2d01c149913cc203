// File servers that answer late, badly or never, and connections that stand still:
// each costs a program its own call and nothing else.

#include <random>

#include "pkg/kern/hooks.h"
#include "pkg/kern/net_test.h"
#include "pkg/kern/script_test.h"

namespace kern {
namespace {

using namespace script;
using std::chrono::milliseconds;

// ---- One request at a time, played by the test ----

class Badserver : public ScriptTest {
 protected:
  std::unique_ptr<Caller> calling(fcall::Fcall request, Chan* made = nullptr) {
    return std::make_unique<Caller>(
        [this, request, made] { return mountcall(*root, request, made).Count; });
  }
  std::unique_ptr<Caller> reading() {
    return calling({.Type = fcall::Tread, .Fid = 1, .Count = kSize});
  }
  static void note(Caller& c) {
    Procinterrupt(c.proc());
    for (;; std::this_thread::yield()) {
      std::scoped_lock lock(c.proc().Rlock);
      if (!c.proc().Notepending) return;
    }
  }
  static constexpr uint32_t kSize = 32768;
};

// The server takes a request, answers it, takes the next; its pipe is full of others.
TEST_F(Badserver, ANoteLeavesTheOthersAlone) {
  mount();
  auto reader = reading();
  const Request read = next();
  const std::vector<uint8_t> data(kSize);
  std::vector<std::unique_ptr<Caller>> writers;
  for (uint32_t fid = 2; fid < 6; fid++) {
    writers.push_back(calling({.Type = fcall::Twrite, .Fid = fid, .Count = kSize, .Data = data}));
  }
  for (auto& w : writers)
    while (w->proc().State != Wakeme) std::this_thread::yield();
  note(*reader);

  reply(read, le(kSize, 4) + Data(kSize));
  for (size_t left = writers.size() + 1; left > 0; left--) {
    const Request r = next();
    reply(r, r.type == 108 ? Data() : le(kSize, 4));
  }
  for (auto& w : writers) EXPECT_EQ(w->result(), std::to_string(kSize));
  EXPECT_EQ(reader->result(), std::to_string(kSize));
}

TEST_F(Badserver, ASilentOneGetsFewFlushes) {
  mount();
  auto reader = reading();
  next();
  for (int i = 0; i < 1000; i++) note(*reader);
  auto last = calling({.Type = fcall::Tstat, .Fid = 1});
  int flushes = 0;
  for (; next().type == 108; flushes++) continue;
  EXPECT_EQ(flushes, 8);
  server.reset();
  EXPECT_NE(reader->result(), "0");
}

// It answers what nobody has asked, faster than we tell the user so: there is no wait that a
// note could end.
TEST_F(Badserver, AFloodHoldsNobody) {
  Screenputs = [](std::string_view) {
    std::this_thread::sleep_for(std::chrono::microseconds(100));
  };
  mount();
  auto reader = reading();
  next();
  Data flood;
  for (int i = 0; i < 4000; i++) flood = std::move(flood) + message(107, 999, text("x"));
  std::atomic<bool> stop = false;
  Process server([&] {
    while (!stop) Quietly([&] { send(flood); });
  });
  server.reachwait();
  reader->proc().Deadline = std::chrono::steady_clock::now();
  Procinterrupt(reader->proc());
  EXPECT_EQ(reader->result(), Eintr);
  stop = true;
  server.interrupt();
  Screenputs = nullptr;
}

// When its deadline has come, a process leaves, and leaves the closing of its files to
// the server. Their numbers and tags are not used again before that has answered.
TEST_F(Badserver, NobodyWaitsBeyondTheDeadline) {
  mount();
  auto late = std::chrono::steady_clock::now() + milliseconds(20);
  auto reader = reading();
  const Request read = next();
  reader->proc().Deadline = late;
  note(*reader);
  EXPECT_EQ(next().type, 108);
  EXPECT_EQ(reader->result(), "interrupted");

  ChanRef file = Newchan();
  file->Fid = 77;
  Caller closing([&] {
    up->Deadline = late;
    return mountcall(*root, {.Type = fcall::Tclunk, .Fid = 77}, file.get()).Count;
  });
  EXPECT_EQ(closing.result(), "interrupted");
  EXPECT_EQ(file->Fid, 0);
  const Request clunk = next();
  EXPECT_EQ(clunk.type, 120);

  reader = reading();
  const Request again = next();
  EXPECT_NE(again.tag, read.tag);
  EXPECT_NE(again.tag, clunk.tag);
  reply(clunk);
  reply(read, counted("too late"));
  reply(again, counted("good"));
  EXPECT_EQ(reader->result(), "4");
}

TEST_F(Badserver, NoWarningGoesIntoAConnection) {
  mount();
  for (int fd : {0, 1, 2}) EXPECT_EQ(Newfd(client.share(), 0), fd);
  EXPECT_EQ(Pprint("warning: this is no message\n"), 0);
  server.reset();
  for (int fd : {0, 1, 2}) ok(Sysclose(fd));
}

// ---- A network that stands still ----

struct Network {
  bool tcp, all;
};
class Stalled : public KernTest, public testing::WithParamInterface<Network> {
 protected:
  // Two ends of a connection that holds a few messages.
  std::pair<Fd, Fd> connection() {
    int ends[2] = {-1, -1};
    if (!GetParam().tcp) {
      EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
      return {Fd(ends[0]), Fd(ends[1])};
    }
    const int size = 65536;
    Peer peer(SOCK_STREAM);
    setsockopt(peer.fd, SOL_SOCKET, SO_RCVBUF, &size, sizeof size);
    Fd ours(socket(AF_INET, SOCK_STREAM, 0));
    setsockopt(ours, SOL_SOCKET, SO_SNDBUF, &size, sizeof size);
    sockaddr_in a = loopback(peer.port);
    EXPECT_EQ(connect(ours, reinterpret_cast<sockaddr*>(&a), sizeof a), 0);
    return {peer.accept(), std::move(ours)};
  }

  // Takes whatever is written, until the connection ends or something is no message.
  void serve(int fd) {
    std::vector<uint8_t> in, part(1 << 16), out(1 << 16);
    for (;;) {
      while (in.size() < 4 || in.size() < fcall::GBIT32(in)) {
        while (stall) std::this_thread::sleep_for(milliseconds(1));
        const ssize_t n = ::read(fd, part.data(), part.size());
        if (n <= 0) return;
        in.insert(in.end(), part.begin(), part.begin() + n);
      }
      fcall::Fcall t;
      const uint32_t used = fcall::ConvM2S(in, t);
      EXPECT_GT(used, 0u);
      if (!used) return;
      fcall::Fcall r{.Type = uint8_t(t.Type + 1),
                     .Tag = t.Tag,
                     .Msize = t.Msize,
                     .Version = "9P2000",
                     .Nwqid = t.Nwname,
                     .Count = t.Count};
      if (t.Type == fcall::Tattach) r.Qid.Type = QTDIR;
      r.Wqid.resize(t.Nwname);
      const uint32_t n = fcall::ConvS2M(r, out);
      in.erase(in.begin(), in.begin() + used);
      if (::write(fd, out.data(), n) != ssize_t(n)) return;
    }
  }
  std::atomic<bool> stall = false;
};

TEST_P(Stalled, NotesDoNotCutMessages) {
  constexpr int kWriters = 12;
  auto [theirs, ours] = connection();
  std::jthread serving([this, fd = std::move(theirs)] { serve(fd); });
  ok(Sysmount(Lfdfd(ours.release()), -1, "/n", MREPL | MCREATE, ""));

  std::atomic<bool> stop = false;
  std::atomic<int> written[kWriters] = {};
  std::vector<std::unique_ptr<Process>> writers;
  for (int i = 0; i < kWriters; i++)
    writers.push_back(std::make_unique<Process>([&, i] {
      const std::vector<uint8_t> data(32768, uint8_t(i));
      const int64_t fd = ok(Sysopen("/n/" + std::to_string(i), OWRITE));
      while (!stop) {
        const Sysint r = Syswrite(fd, data);
        EXPECT_TRUE(!r.Error || r.Error.text() == Eintr) << r.Error.text();
        written[i] += !r.Error;
      }
      ok(Sysclose(fd));
    }));
  auto progress = [&] {
    int before[kWriters];
    std::ranges::copy(written, before);
    for (int i = 0; i < kWriters; i++)
      while (written[i] < before[i] + 2) std::this_thread::sleep_for(milliseconds(1));
  };

  progress();
  stall = true;
  for (auto& w : writers)
    while (w->proc->State != Wakeme && w->proc->wakefd < 0) std::this_thread::yield();
  std::this_thread::sleep_for(milliseconds(20));  // the connection fills up
  for (auto& w : writers) {
    Procinterrupt(*w->proc);
    if (!GetParam().all) break;
  }
  std::this_thread::sleep_for(milliseconds(5));
  stall = false;
  progress();
  stop = true;
  writers.clear();
  ok(Sysunmount("", "/n"));
}
INSTANTIATE_TEST_SUITE_P(Networks, Stalled,
                         testing::Values(Network{false, false}, Network{false, true},
                                         Network{true, false}, Network{true, true}));

// ---- Rubbish of every kind ----

// A server that knows 9P, but not what it is good for. Bad luck may end it.
class Rubbish {
 public:
  Rubbish(Chan& s, unsigned seed, const std::atomic<bool>& stop)
      : s_(s), random_(seed), stop_(stop) {}

  void serve() {
    std::vector<uint8_t> in, part(70000);
    while (!stop_) {
      while (in.size() < 4 || in.size() < fcall::GBIT32(in)) {
        const int64_t n = Device(s_).Read(s_, part, 0);
        if (n <= 0) return;
        in.insert(in.end(), part.begin(), part.begin() + n);
      }
      fcall::Fcall t;
      const uint32_t used = fcall::ConvM2S(in, t);
      ASSERT_GT(used, 0u) << "the client is no better";
      answer(t);
      in.erase(in.begin(), in.begin() + used);
    }
  }

 private:
  bool chance(unsigned n) { return random_() % n == 0; }
  std::string name() {
    static constexpr const char* names[] = {"a", "b", "dir", "..", ".", "", "x/y", "\x7f"};
    return chance(30) ? std::string(random_() % 3000, 'n') : names[random_() % (chance(3) ? 8 : 3)];
  }
  fcall::Qid qid() {
    return {random_() % 8, uint32_t(random_() % 3),
            uint8_t(chance(10) ? random_() : chance(2) * QTDIR)};
  }
  std::vector<uint8_t> entry() {
    std::vector<uint8_t> b = fcall::packed({.Qid = qid(),
                                            .Mode = uint32_t(random_()),
                                            .Length = int64_t(random_()) << random_() % 33,
                                            .Name = name(),
                                            .Uid = name(),
                                            .Gid = name(),
                                            .Muid = name()});
    if (chance(20) && !b.empty()) b[random_() % b.size()] = uint8_t(random_());
    return b;
  }

  void answer(const fcall::Fcall& t) {
    const bool polite = (t.Type == fcall::Tversion || t.Type == fcall::Tattach) && !chance(8);
    fcall::Fcall r{.Type = uint8_t(t.Type + 1),
                   .Tag = t.Tag,
                   .Msize = std::min(t.Msize, 1024u),
                   .Version = "9P2000"};
    r.Qid = polite ? fcall::Qid{.Type = QTDIR} : qid();
    std::vector<uint8_t> data, stat = entry(), out(200000);
    if (!polite) {
      if (chance(15)) r.Type = fcall::Rerror;
      if (chance(100)) r.Type = uint8_t(101 + 2 * (random_() % 14));
      if (chance(100)) r.Tag = uint16_t(random_());
      if (chance(20)) r.Msize = uint32_t(random_());
    }
    r.Ename = name();
    r.Iounit = uint32_t(chance(5) ? random_() : random_() % 300);
    r.Nwqid = uint16_t(chance(10) ? random_() % 18 : t.Nwname);
    for (int i = 0; i < r.Nwqid; i++) r.Wqid.push_back(qid());
    while (t.Type == fcall::Tread && data.size() < 5000 && !chance(4)) {
      auto e = entry();
      data.insert(data.end(), e.begin(), e.end());
    }
    r.Count = t.Type != fcall::Twrite ? uint32_t(data.size())
              : chance(10)            ? uint32_t(random_())
                                      : t.Count;
    r.Data = data;
    r.Stat = stat;
    r.Nstat = uint16_t(stat.size());
    out.resize(fcall::ConvS2M(r, out));

    if (!polite && !out.empty() && chance(300)) out[random_() % out.size()] = uint8_t(random_());
    if (!polite && chance(600)) out.resize(random_() % (out.size() + 1));
    if (!polite && chance(80)) return;  // silence
    if (!polite && chance(20)) return late_.push_back(std::move(out));
    if (!late_.empty() && chance(3)) {
      Device(s_).Write(s_, late_.back(), 0);
      late_.pop_back();
    }
    const size_t cut = chance(4) ? random_() % (out.size() + 1) : 0;
    for (Bytes part : {Bytes(out).first(cut), Bytes(out).subspan(cut)})
      if (!part.empty()) Device(s_).Write(s_, part, 0);
  }

  Chan& s_;
  std::mt19937 random_;
  const std::atomic<bool>& stop_;
  std::vector<std::vector<uint8_t>> late_;
};

class Anyserver : public KernTest {
 protected:
  // Does everything with the files below /n.
  void use(unsigned seed) {
    std::mt19937 random(seed);
    static constexpr std::string_view names[] = {"/n",        "/n/a",  "/n/b", "/n/dir/a/b",
                                                 "/n/a/../b", "/n/..", "a",    ".."};
    std::vector<uint8_t> buf(70000);
    std::vector<int64_t> fds;
    while (!stop) {
      const std::string_view name = names[random() % std::size(names)];
      const Buffer some = Buffer(buf).first(random() % 4 ? 8192 : random() % buf.size());
      const int64_t fd = fds.empty() ? -1 : fds[random() % fds.size()];
      auto keep = [&](const Sysint& r) {
        if (!r.Error) fds.push_back(r.Value);
      };
      switch (random() % 13) {
        case 0:
        case 1:
          keep(Sysopen(name, int64_t(random() % 4)));
          break;
        case 2:
          keep(Syscreate(name, random() % 3, random() % 2 ? DMDIR | 0777 : 0666));
          break;
        case 3:
        case 4:
          Sysread(fd, some);
          break;
        case 5:
          Syswrite(fd, some);
          break;
        case 6:
          Sysstat(name, some);
          break;
        case 7:
          if (int64_t n = Sysfstat(fd, some).Value; n > 2) Sysfwstat(fd, some.first(size_t(n)));
          break;
        case 8:
          Sysremove(name);
          break;
        case 9:
          Syschdir(name);
          break;
        default:
          Sysclose(fd);
          std::erase(fds, fd);
      }
    }
    Syschdir("/");
    for (int64_t fd : fds) Sysclose(fd);
    running--;
  }
  std::atomic<bool> stop = false;
  std::atomic<int> running = 4;
};

// Servers are mounted one after another under four processes, which get notes as well. So
// does a mount that takes too long.
TEST_F(Anyserver, EndsWhateverItSays) {
  std::vector<std::unique_ptr<Process>> clients, servers;
  for (unsigned i = 0; i < 4; i++) clients.push_back(std::make_unique<Process>([&, i] { use(i); }));
  std::atomic<bool> mounting = false;
  std::jthread notes([&, me = up](std::stop_token done) {
    std::mt19937 random(1);
    for (int waiting = 0; !done.stop_requested(); waiting = mounting ? waiting + 1 : 0) {
      std::this_thread::sleep_for(milliseconds(1));
      if (running > 0) Procinterrupt(*clients[random() % clients.size()]->proc);
      if (waiting > 100) Procinterrupt(*me);
    }
  });

  int mounted = 0;
  for (unsigned seed = 1; seed <= 15; seed++) {
    int64_t fd[2];
    if (Syspipe(fd).Error) continue;
    auto end = std::make_shared<ChanRef>(Fdtochan(fd[1], ORDWR, false));
    Sysclose(fd[1]);
    servers.push_back(std::make_unique<Process>([this, end, seed] {
      Waserrorfn([&] { Rubbish(**end, seed, stop).serve(); });
      end->reset();
    }));
    mounting = true;
    const bool good = !Sysmount(fd[0], -1, "/n", MREPL, "").Error;
    mounting = false;
    mounted += good;
    if (!good) Sysclose(fd[0]);  // a mount has taken it
    std::this_thread::sleep_for(milliseconds(good * 50));
  }
  EXPECT_GT(mounted, 5);
  stop = true;
  while (running > 0) std::this_thread::sleep_for(milliseconds(1));
  mounting = true;
  while (!Sysunmount("", "/n").Error) continue;
  mounting = false;
  for (auto& s : servers) s->interrupt();
}

}  // namespace
}  // namespace kern
