// The host's side of each connection is a plain socket of this test.

#include <sys/resource.h>

#include "pkg/kern/files_test.h"
#include "pkg/kern/net_test.h"

namespace kern {
namespace {

uint16_t freeport() { return Peer(SOCK_STREAM).port; }

Fd call(uint16_t port) {
  Fd fd(socket(AF_INET, SOCK_STREAM, 0));
  sockaddr_in a = loopback(port);
  EXPECT_EQ(connect(fd, reinterpret_cast<sockaddr*>(&a), sizeof a), 0);
  return fd;
}

std::string hostread(int fd) {
  char buf[100];
  ssize_t n = read(fd, buf, sizeof buf);
  return std::string(buf, size_t(std::max<ssize_t>(n, 0)));
}

using NetTest = KernTest;

TEST_F(NetTest, DialsAndTalks) {
  for (std::string proto : {"tcp", "udp"}) {
    Peer peer(proto == "tcp" ? SOCK_STREAM : SOCK_DGRAM);
    Conversation c("#I/" + proto + "/");
    EXPECT_EQ(c.text("status"), proto + "/0 1 Closed \n");
    EXPECT_EQ(c.text("remote"), "::!0\n");
    c.say(fmt::format("connect 127.0.0.1!{}", peer.port));
    EXPECT_EQ(c.text("status"), proto + "/0 1 Established \n");
    EXPECT_EQ(c.text("remote"), fmt::format("127.0.0.1!{}\n", peer.port));
    EXPECT_TRUE(c.text("local").starts_with("127.0.0.1!"));

    const File data = c.open("data");
    ok(Syswrite(data, bytes("hello")));
    if (proto == "tcp") {
      Fd fd = peer.accept();
      EXPECT_EQ(hostread(fd), "hello");
      EXPECT_EQ(write(fd, "back", 4), 4);
      EXPECT_EQ(readsome(data), "back");
      fd = Fd();
      EXPECT_EQ(readsome(data), "");
    } else {
      EXPECT_EQ(hostread(peer.fd), "hello");
    }
  }
}

// A message in two writes does not wait for the peer, who answers only the whole.
TEST_F(NetTest, SendsShortWritesAtOnce) {
  Peer peer(SOCK_STREAM);
  Conversation c("#I/tcp/");
  c.say(fmt::format("connect 127.0.0.1!{}", peer.port));
  Fd fd = peer.accept();
  const File data = c.open("data");
  const auto start = std::chrono::steady_clock::now();
  for (int i = 0; i < 50; i++) {
    ok(Syswrite(data, bytes("head")));
    ok(Syswrite(data, bytes("body")));
    for (size_t got = 0; got < 8;) got += hostread(fd).size();
    EXPECT_EQ(write(fd, "answer", 6), 6);
    EXPECT_EQ(readsome(data), "answer");
  }
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(1));
}

TEST_F(NetTest, DatagramsGoToAllOfANetwork) {
  Fd fd(socket(AF_INET, SOCK_DGRAM, 0));
  sockaddr_in any{.sin_family = AF_INET, .sin_port = htons(Peer(SOCK_DGRAM).port)};
  ASSERT_EQ(bind(fd, reinterpret_cast<sockaddr*>(&any), sizeof any), 0);
  Conversation c("#I/udp/");
  c.say(fmt::format("connect 127.255.255.255!{}", ntohs(any.sin_port)));
  const File data = c.open("data");
  ok(Syswrite(data, bytes("who is there?")));
  EXPECT_EQ(hostread(fd), "who is there?");
}

TEST_F(NetTest, TakesCalls) {
  Conversation c("#I/tcp/");
  EXPECT_EQ(c.refuses("announce *!0"), "bad file descriptor");
  c.say("bind 0");
  uint16_t port = freeport();
  c.say(fmt::format("announce 127.0.0.1!{}", port));
  EXPECT_EQ(c.text("local"), fmt::format("127.0.0.1!{}\n", port));

  Fd fd = call(port);
  const File ctl = c.open("listen");
  EXPECT_EQ(readsome(ctl, 20, 0), "1");
  EXPECT_EQ(get("#I/tcp/1/status"), "tcp/1 1 Established \n");
  EXPECT_TRUE(get("#I/tcp/1/remote").starts_with("127.0.0.1!"));
  const File data("#I/tcp/1/data", ORDWR);
  EXPECT_EQ(write(fd, "ring", 4), 4);
  EXPECT_EQ(readsome(data), "ring");
}

TEST_F(NetTest, GuestsTalkByBothFamilies) {
  if (Fd(socket(AF_INET6, SOCK_STREAM, 0)) < 0) GTEST_SKIP() << "the host has no IPv6";
  Conversation server("#I/tcp/");
  uint16_t port = freeport();
  server.say(fmt::format("announce *!{}", port));
  for (std::string_view address : {"127.0.0.1", "::1"}) {
    Conversation client("#I/tcp/");
    client.say(fmt::format("connect {}!{}", address, port));
    const File call = server.open("listen");
    std::string taken = fmt::format("#I/tcp/{}/", readsome(call, 20, 0));
    EXPECT_EQ(get(taken + "remote"), client.text("local"));
    EXPECT_EQ(get(taken + "local"), client.text("remote"));
    EXPECT_EQ(client.text("remote"), fmt::format("{}!{}\n", address, port));
  }

  // An address that is taken does not settle the family.
  Peer taken(SOCK_STREAM);
  Conversation other("#I/tcp/");
  EXPECT_EQ(other.refuses(fmt::format("announce 127.0.0.1!{}", taken.port)),
            "address already in use");
  other.say(fmt::format("announce ::1!{}", freeport()));

  // Bound to an IPv4 address, it stays with that family.
  Conversation bound("#I/udp/");
  EXPECT_EQ(bound.refuses(fmt::format("announce 127.0.0.1!{}", port)), "operation not supported");
  EXPECT_EQ(bound.refuses(fmt::format("connect ::1!{}", port)),
            "address family not supported by protocol");
}

TEST_F(NetTest, ListensOnlyWhereItIsAsked) {
  Conversation local("#I/tcp/"), all("#I/tcp/");
  uint16_t one = freeport(), other = freeport();
  local.say(fmt::format("announce 127.0.0.2!{}", one));
  Fd fd(socket(AF_INET, SOCK_STREAM, 0));
  sockaddr_in a = loopback(one);
  EXPECT_LT(connect(fd, reinterpret_cast<sockaddr*>(&a), sizeof a), 0);
  all.say(fmt::format("announce {}", other));
  call(other);
}

TEST_F(NetTest, RefusesWhatItCannotDial) {
  Conversation c("#I/tcp/");
  uint16_t closed = freeport(), from = freeport();
  EXPECT_EQ(c.refuses("connect"), "bad args to connect");
  EXPECT_EQ(c.refuses("connect host"), "malformed address");
  for (auto host : {"host", "0-day.example"})
    EXPECT_EQ(c.refuses(fmt::format("connect {}!{}", host, closed)), "malformed address");
  EXPECT_EQ(c.refuses("connect 127.0.0.1!65616"), "malformed address");
  EXPECT_EQ(c.refuses("hangup"), "bad control message");
  EXPECT_EQ(c.refuses(fmt::format("connect 127.0.0.1!{}", closed)), "connection refused");
  const File data = c.open("data");
  EXPECT_EQ(failed(Syswrite(data, bytes("x"))), "bad file descriptor");

  // The port that was asked for is kept for the next try.
  c.say(fmt::format("bind {}", from));
  EXPECT_EQ(failed(Syswrite(data, bytes("x"))), "transport endpoint is not connected");
  for (auto host : {"::1", "127.0.0.1"})
    EXPECT_EQ(c.refuses(fmt::format("connect {}!{}", host, closed)), "connection refused");
  Peer peer(SOCK_STREAM);
  c.say(fmt::format("connect 127.0.0.1!{}", peer.port));
  EXPECT_EQ(c.text("local"), fmt::format("127.0.0.1!{}\n", from));
  EXPECT_EQ(c.refuses(fmt::format("connect 127.0.0.1!{}", peer.port)),
            "transport endpoint is already connected");
}

TEST_F(NetTest, SaysWhyThereIsNoSocket) {
  Conversation c("#I/tcp/");
  const std::string message = fmt::format("connect 127.0.0.1!{}", freeport());
  rlimit before;
  getrlimit(RLIMIT_NOFILE, &before);
  rlimit full = before;
  full.rlim_cur = rlim_t(int(Fd(dup(0))));
  setrlimit(RLIMIT_NOFILE, &full);
  const std::string error = c.refuses(message);
  setrlimit(RLIMIT_NOFILE, &before);
  EXPECT_EQ(error, "too many open files");
}

TEST_F(NetTest, OnlyConnectionsAndBoundDatagramsAreRead) {
  Conversation server("#I/tcp/"), datagrams("#I/udp/");
  File data = server.open("data");
  EXPECT_EQ(failed(Sysread(data, {})), "bad file descriptor");
  server.say(fmt::format("announce 127.0.0.1!{}", freeport()));
  EXPECT_EQ(readerror(data), "transport endpoint is not connected");

  Peer peer(SOCK_DGRAM);
  uint16_t port = Peer(SOCK_DGRAM).port;
  data = datagrams.open("data");
  datagrams.say(fmt::format("bind {}", port));
  sockaddr_in to = loopback(port);
  EXPECT_EQ(sendto(peer.fd, "mail", 4, 0, reinterpret_cast<sockaddr*>(&to), sizeof to), 4);
  EXPECT_EQ(readsome(data), "mail");
}

TEST_F(NetTest, EndsWaitsByNotesAndClosing) {
  Conversation c("#I/tcp/");
  c.say(fmt::format("announce {}", freeport()));
  for (bool note : {true, false}) {
    std::string error;
    std::string listen = c.dir + "listen";
    {
      Process waiter([&] { error = refused(listen, ORDWR); });
      waiter.reachwait();
      if (note)
        Procinterrupt(*waiter.proc);
      else
        c.ctl = File();
    }
    EXPECT_EQ(error, note ? "interrupted" : "invalid argument");
  }
}

TEST_F(NetTest, ADialOutlivesItsClosedDescriptor) {
  Silentpeer peer;
  Conversation c("#I/tcp/");
  std::string error, message = fmt::format("connect 127.0.0.1!{}", peer.port);
  {
    Process dialler([&] { error = c.refuses(message); });
    dialler.reachwait();
    EXPECT_EQ(c.refuses(message), "transport endpoint is already connected");
    c.ctl = File();
    EXPECT_EQ(c.text("status"), "tcp/0 1 Closed \n");
    Procinterrupt(*dialler.proc);
  }
  EXPECT_EQ(error, "interrupted");
  EXPECT_EQ(c.text("status"), "tcp/0 0 Closed \n");
}

TEST_F(NetTest, HandsOutEachConversationOnce) {
  std::vector<File> all;
  for (int i = 0; i < 30; i++) all.emplace_back("#I/tcp/clone", ORDWR);
  EXPECT_EQ(refused("#I/tcp/clone", ORDWR), "no free devices");
  all.clear();

  // Opened and closed by many at once, each is reset before it is another's.
  std::vector<std::unique_ptr<Process>> tasks;
  for (int t = 0; t < 8; t++)
    tasks.push_back(std::make_unique<Process>([] {
      for (int i = 0; i < 200; i++) {
        Conversation c("#I/tcp/");
        c.say("bind 0");
        EXPECT_TRUE(c.text("status").ends_with(" 1 Closed \n"));
      }
    }));
}

TEST_F(NetTest, BelongsToWhoDials) {
  Conversation c("#I/tcp/");
  up->User = "stranger";
  for (auto file : {"data", "listen"})
    for (int64_t mode : {OREAD, OWRITE, ORDWR, OEXEC})
      EXPECT_EQ(refused(c.dir + file, mode), Eperm) << file << mode;
  up->User = std::string(KNAMELEN, 'u');  // of which a conversation keeps a part
  Conversation("#I/tcp/").open("data");
  up->User = Eve;
}

// Many processes do everything at once with one conversation.
TEST_F(NetTest, SharedConversationsStaySound) {
  for (int round = 0; round < 20; round++) {
    Peer peer(SOCK_STREAM);
    Conversation c("#I/tcp/");
    const File data = c.open("data");
    std::vector<std::unique_ptr<Process>> tasks;
    auto repeat = [&](std::function<void()> fn) {
      tasks.push_back(std::make_unique<Process>([fn] {
        for (int i = 0; i < 10; i++) fn();
      }));
    };
    auto say = [&](const std::string& message) { Syswrite(c.ctl, bytes(message)); };
    repeat([&] { say(fmt::format("connect 127.0.0.1!{}", peer.port)); });
    repeat([&] { say("announce *!0"); });
    repeat([&] { say(fmt::format("bind {}", freeport())); });
    repeat([&] { Syswrite(data, bytes("x")); });
    repeat([&] {
      for (const char* name : {"status", "local", "remote"}) EXPECT_NE(c.text(name), "");
    });
    tasks.clear();
  }
  EXPECT_EQ(get("#I/tcp/0/status"), "tcp/0 0 Closed \n");
}

TEST_F(NetTest, TranslatesNames) {
  struct {
    std::string_view ask, answer;
  } cases[] = {
      {"tcp!10.0.0.7!564", "/net/tcp/clone 10.0.0.7!564"},
      {"udp!*!53", "/net/udp/clone 53"},
      {"udp!*!ntp", "/net/udp/clone 123"},  // which TCP does not have
      {"net!::ffff:1.2.3.4!0x10", "/net/tcp/clone 1.2.3.4!16"},
      {"tcp!*!venti", "/net/tcp/clone 17034"},
      {"net!host", "can't translate"},
      {"tcp!10.0.0.7!nosuchservice", "no translation for port found"},
      {"tcp!10.0.0.7!70000", "no translation for port found"},
      {"tcp!no such host!80", "no translation for host found"},
      {"tcp!0-day.invalid!80", "no translation for host found"},
  };
  const File cs("#I/cs", ORDWR);
  for (auto& c : cases) {
    auto [n, err] = Syspwrite(cs, bytes(c.ask), 0);
    EXPECT_EQ(err ? err.text() : readsome(cs, 200, 0), c.answer) << c.ask;
  }
  EXPECT_EQ(readsome(cs, 200, 1000), "");
  ok(Syspwrite(cs, bytes("tcp!localhost!80"), 0));
  EXPECT_TRUE(readsome(cs, 200, 0).ends_with("!80") || readsome(cs, 200, 0).ends_with("!80\n"));
}

TEST_F(NetTest, SharedChannelsAnswerWhole) {
  const File cs("#I/cs", ORDWR);
  auto ask = [&cs] {
    for (int i = 0; i < 500; i++) {
      ok(Syspwrite(cs, bytes(i % 2 ? "tcp!*!1" : "tcp!2001:db8:1:2:3:4:5:6!65535"), 0));
      EXPECT_TRUE(readsome(cs, 200, 0).starts_with("/net/tcp/clone "));
    }
  };
  { Process one(ask), other(ask); }
}

}  // namespace
}  // namespace kern
