#include <unistd.h>

#include <optional>

#include "pkg/kern/net_test.h"
#include "pkg/kern/script_test.h"
#include "pkg/kern/tls_test.h"

namespace kern {
namespace {

using namespace std::string_literals;
using script::Caller;

using Devtls = KernTest;

// ---- Files ----

TEST_F(Devtls, HasADirectoryForEachConversation) {
  Tls tls;
  EXPECT_EQ(list("#a"), "tls");
  EXPECT_EQ(list("#a/tls"), "clone encalgs hashalgs 0");
  EXPECT_EQ(list("#a/tls/0"), "ctl data hand status stats");
  EXPECT_EQ(get("#a/tls/encalgs"),
            "clear rc4_128 3des_ede_cbc aes_128_cbc aes_256_cbc ccpoly64_aead ccpoly96_aead "
            "aes_128_gcm_aead aes_256_gcm_aead");
  EXPECT_EQ(get("#a/tls/hashalgs"), "clear md5 sha1 sha256");
  EXPECT_EQ(get("#a/tls/0/status"), "State: Closed\nVersion: 0x0\n");
  EXPECT_EQ(get("#a/tls/0/stats"), "DataIn: 0\nDataOut: 0\nHandIn: 0\nHandOut: 0\n");

  // A number is free again after the last close.
  std::optional<Tls> one(std::in_place), two(std::in_place);
  EXPECT_EQ(two->dir, "#a/tls/2/");
  one.reset();
  EXPECT_EQ(refused("#a/tls/1/data", ORDWR), "must open connection using clone");
  one.emplace();
  EXPECT_EQ(one->dir, "#a/tls/1/");
}

TEST_F(Devtls, RefusesWhatIsNotAllowedAndCountsNoRefusedOpen) {
  std::optional<Tls> tls(std::in_place);
  EXPECT_EQ(refused("#a/tls/0/status", OWRITE), Eperm);
  EXPECT_EQ(refused("#a/tls/encalgs", OWRITE), Eperm);
  tls->hand = tls->open("hand");
  EXPECT_EQ(refused("#a/tls/0/hand", ORDWR), Einuse);
  tls->hand = File();
  tls->hand = tls->open("hand");

  ChanRef c = Namec("#a/tls/0/data", Aaccess);
  EXPECT_EQ(errorof([&] { Device(*c).Open(c.share(), 4); }), Ebadarg);
  c.reset();
  tls.reset();
  EXPECT_EQ(refused("#a/tls/0/ctl", ORDWR), "must open connection using clone");
}

TEST_F(Devtls, GivesItsFilesToAnotherOwner) {
  Tls tls;
  const std::vector<uint8_t> entry = packed({.Mode = 0600, .Uid = "glenda"});
  ok(Syswstat("#a/tls/0/data", entry));
  EXPECT_EQ(refused("#a/tls/0/data", ORDWR), Eperm);
  EXPECT_EQ(failed(Syswstat("#a/tls/clone", entry)).substr(0, Eperm.size()), Eperm);
}

TEST_F(Devtls, ChecksControlMessages) {
  Tls tls;
  const auto [near, far] = newpipe();
  const std::string key = base64(counting(104));
  struct {
    std::string message, error;
  } steps[] = {
      {" \n", "short control request"},
      {"Opened", "bad arg in system call"},
      {"version 0x303", "must set fd before version"},
      {"alert 0", "must set fd before sending alerts"},
      {"hangup", "must set fd before sending alerts"},
      {"fd 1", "usage: fd open-fd version"},
      {fmt::format("fd {} 0x200", near.fd), "unsupported version"},
      {fmt::format("fd {} 0x100000303", near.fd), "unsupported version"},
      {"fd -1 0x303", "bad arg in system call"},
      {"fd 99 0x303", "fd out of range or not open"},
      {fmt::format("fd {} 0x303", tls.ctl.fd), "inappropriate use of fd"},
      {fmt::format("fd {} 01403\n", near.fd), ""},
      {fmt::format("fd {} 771", near.fd), "device or object already in use"},
      {"secret sha1 aes_128_cbc 1 " + key, "must set fd and version before secrets"},
      {"changecipher", "cannot change cipher spec without setting secret"},
      {"version 771", ""},
      {"version 771", "version already set"},
      {"secret", "usage: secret hashalg encalg isclient secretdata"},
      {"secret sha2 aes_128_cbc 1 " + key, "unsupported hash algorithm"},
      {"secret sha1 aes 1 " + key, "unsupported encryption algorithm"},
      {"secret sha1 aes_128_cbc 1 " + base64(counting(103)), "not enough secret data provided"},
      {"secret sha1 aes_128_cbc 1 " + key, ""},
      {"opened", "cipher must be configured before enabling data messages"},
      {"changecipher now", "usage: changecipher"},
      {"changecipher", ""},
      {"changecipher", "cannot change cipher spec without setting secret"},
  };
  for (auto& step : steps) {
    if (step.error.empty())
      tls.say(step.message);
    else
      EXPECT_EQ(tls.refuses(step.message), step.error) << step.message;
  }
  EXPECT_EQ(tls.text("status"),
            "State: Handshaking\nVersion: 0x303\nNewEncIn: aes_128_cbc\nNewHashIn: sha1\n"
            "EncOut: aes_128_cbc\nHashOut: sha1\nChan: #|/data\n");
}

// Conversations that carry each other would lock themselves.
TEST_F(Devtls, CannotCarryItself) {
  Tls one, two;
  one.data = one.open("data");
  two.data = two.open("data");
  EXPECT_EQ(one.refuses(fmt::format("fd {} 0x303", one.data.fd)), Ebadusefd);
  one.say(fmt::format("fd {} 0x303", two.data.fd));
  EXPECT_EQ(two.refuses(fmt::format("fd {} 0x303", one.data.fd)), Ebadusefd);

  Conversation ssl("#D/ssl/");
  ssl.say(fmt::format("fd {}", one.data.fd));
  EXPECT_EQ(two.refuses(fmt::format("fd {} 0x303", ssl.ctl.fd)), Ebadusefd);
}

// On the caller's descriptor 2.
TEST_F(Devtls, ShowsWhatItDoes) {
  const auto [in, out] = newpipe();
  ASSERT_EQ(ok(Sysdup(out, -1)), 2);
  Tls tls;
  const File far = tls.carry();
  tls.hand = tls.open("hand");
  tls.say("debug");
  ok(Syswrite(tls.hand, bytes("\x01" + std::string(32, 'x'))));
  ok(Sysclose(2));
  ok(Syswrite(tls.hand, bytes("y")));
  std::string dump = "sent: 01";
  for (int i = 0; i < 31; i++) dump += " x";
  const std::string who = fmt::format("{} {}: ", up->Text, up->Pid);
  EXPECT_EQ(readsome(in), who + "send 33\n");
  EXPECT_EQ(readsome(in), who + dump + "...\n");
  EXPECT_EQ(readsome(in), who + "sent: x\n");
}

// ---- Records ----

// What the peer of the other test lacks, between two conversations.
TEST_F(Devtls, TalksToItselfInEverySuite) {
  for (int version : {0x300, 0x301, 0x303})
    for (const TlsHashalg& hash : tlshashtab)
      for (const TlsEncalg& enc : tlsencrypttab) {
        if (hash.name == "sha256" && version == SSL3Version) continue;
        SCOPED_TRACE(fmt::format("{:x} {} {}", version, hash.name, enc.name));
        Tls side[2];
        side[1].say(fmt::format("fd {} {:#x}", side[0].carry(version).fd, version));
        const std::string key = base64(counting(2 * (hash.maclen + enc.keylen + enc.ivlen)));
        for (int i : {0, 1}) {
          side[i].say(fmt::format("version {:#x}", version));
          side[i].say(
              fmt::format("secret {} {} {} {}", hash.name, enc.name, i, key.empty() ? "''" : key));
          side[i].say("changecipher");
          side[i].hand = side[i].open("hand");
          ok(Syswrite(side[i].hand, bytes("finished")));
        }
        for (Tls& s : side) {
          EXPECT_EQ(readsome(s.hand), "finished");
          s.say("opened");
          s.data = s.open("data");
        }
        for (int i : {0, 1}) {
          const std::string text = counting(20000);
          ok(Syswrite(side[i].data, bytes(text)));
          EXPECT_EQ(readsome(side[1 - i].data, 10), text.substr(0, 10));
          EXPECT_TRUE(readsome(side[1 - i].data) == text.substr(10, 16374));
          EXPECT_TRUE(readsome(side[1 - i].data) == text.substr(16384));
        }
        EXPECT_EQ(side[0].text("stats"), "DataIn: 20000\nDataOut: 20000\nHandIn: 8\nHandOut: 8\n");
      }
}

TEST_F(Devtls, CutsWritesIntoRecords) {
  Tls tls;
  Tlspeer peer(tls, "clear", "aes_128_gcm_aead");
  for (size_t size : {0, 16384, 16385, 100000}) {
    SCOPED_TRACE(fmt::format("{} bytes", size));
    Process writer([&] { ok(Syswrite(tls.data, bytes(counting(size)))); });
    std::string got;
    do {
      auto record = peer.next();
      EXPECT_EQ(record.type, RApplication);
      EXPECT_EQ(record.body.size(), std::min<size_t>(size - got.size(), 16384));
      got += record.body;
    } while (got.size() < size);
    EXPECT_TRUE(got == counting(size));
  }
}

TEST_F(Devtls, UnderstandsTheOldestFirstMessage) {
  Tls tls;
  const File far = tls.carry();
  tls.hand = tls.open("hand");
  const std::string body = counting(25);
  ok(Syswrite(far, bytes("\x80\x1C\x01\x03\x01" + body)));
  EXPECT_EQ(readsome(tls.hand), "\x09"s + '\0' + '\0' + "\x1C\x01\x03\x01" + body);
  EXPECT_EQ(tls.text("stats"), "DataIn: 0\nDataOut: 0\nHandIn: 32\nHandOut: 0\n");
}

// ---- Hostile peers ----

std::string record(int type, int version, std::string_view body) {
  std::string r{char(type), char(version >> 8), char(version), char(body.size() >> 8),
                char(body.size())};
  return r + std::string(body);
}

// Each gives the reader an error, the peer an alert, and later readers the reason.
TEST_F(Devtls, TellsThePeerWhatIsWrong) {
  const struct {
    std::string sent;
    int alert;
    std::string error, err;
  } cases[] = {
      {record(99, 0x303, "x"), 47, "invalid record message 0x63", "illegal parameter"},
      {record(1, 0x303, "x"), 47, "invalid record message 0x1", "illegal parameter"},
      {record(22, 0x404, "x"), 70,
       "devtls expected ver=303/set, saw (len=1) type=16 ver=404 '\x16\x04\x04'",
       "protocol version not supported"},
      {record(22, 0x301, "x"), 70,
       "devtls expected ver=303/set, saw (len=1) type=16 ver=301 '\x16\x03\x01'",
       "protocol version not supported"},
      {record(22, 0x303, ""), 22, "bad record message length 0", "record too long"},
      {record(22, 0x303, std::string(18433, 'x')), 22, "bad record message length 18433",
       "record too long"},
      {"\x80\x1C\x02\x03\x03 and more", 70, "invalid initial SSL2-like message",
       "protocol version not supported"},
      {record(20, 0x303, "\2"), 50, "invalid change cipher spec", "error decoding message"},
      {record(20, 0x303, "\1"), 10, "unexpected change cipher spec", "unexpected message"},
      {record(21, 0x303, "\1"), 50, "invalid alert", "error decoding message"},
      {record(21, 0x303, "\3\1"), 47, "invalid alert fatal code", "illegal parameter"},
      {record(21, 0x303, "\1\1"), 47, "invalid alert code", "illegal parameter"},
      {record(23, 0x303, "early"), 10, "application message received before handshake completed",
       "unexpected message"},
      {record(21, 0x303, "\2\x14"), 0, "bad record mac", "bad record mac"},
      {record(21, 0x303, "\2\xFF"), 0, "unknown error", "unknown error"},
      {record(21, 0x303, "\1"s + '\0'), 0, "close notify", "channel error"},
  };
  for (auto& c : cases) {
    SCOPED_TRACE(c.error);
    File far;
    {
      Tls t;
      far = t.carry();
      t.say("version 0x303");
      t.hand = t.open("hand");
      ok(Syswrite(far, bytes(c.sent)));
      EXPECT_EQ(readerror(t.hand), c.error);
      EXPECT_EQ(readerror(t.hand), c.err);
      EXPECT_EQ(failed(Syswrite(t.hand, bytes("x"))), c.err);
      EXPECT_EQ(t.text("status").substr(0, 14), "State: Errored");
    }
    Tlspeer peer(far);
    if (c.alert) {
      auto alert = peer.next();
      EXPECT_EQ(alert.type, RAlert);
      EXPECT_EQ(alert.body, "\2"s + char(c.alert));
    }
    EXPECT_EQ(peer.next().type, 0);  // nothing follows
  }
}

TEST_F(Devtls, TellsEveryChangedByteAsABadMac) {
  for (const char* enc : {"aes_128_cbc", "rc4_128", "aes_256_gcm_aead"})
    for (size_t at : {0, 20, 30, 50, 68}) {
      SCOPED_TRACE(fmt::format("{} {}", enc, at));
      Tls t;
      Tlspeer peer(t, "sha1", enc);
      auto record = peer.seal(RApplication, counting(60));
      record[RecHdrLen + at] ^= 4;
      peer.write(record);
      EXPECT_EQ(readerror(t.data), "tls error");
      EXPECT_EQ(peer.next().body, "\2\x14");
      EXPECT_EQ(readerror(t.hand), "bad record mac");
      EXPECT_EQ(failed(Syswrite(t.data, bytes("x"))), "tls error");
    }
}

// Handshake messages fill their queue, which nobody reads. Whoever waits for data gets it
// when the queue is read or closed, and its reader never waits for him.
TEST_F(Devtls, SurvivesAFloodOfHandshakes) {
  for (bool closes : {false, true}) {
    SCOPED_TRACE(closes ? "closed" : "read");
    Tls t;
    Tlspeer peer(t, "clear", "aes_128_gcm_aead");
    constexpr int messages = 2000;
    Process flood([&] {
      for (int i = 0; i < messages; i++) peer.put(RHandshake, std::string(100, 'h'));
      peer.put(RApplication, "data");
    });
    Caller reader([&] { return readsome(t.data); });
    while (reader.proc().State != Wakeme) std::this_thread::yield();
    for (int i = 0; !closes && i < messages; i++) EXPECT_EQ(readsome(t.hand).size(), 100u);
    if (closes) t.hand = File();
    EXPECT_EQ(reader.result(), "data");  // though the peer reads none of the answers
  }
}

// The peer reads nothing, so a writer waits, and then sends something bad. Its reader does
// not wait with the writer, and the alert follows what is being written.
TEST_F(Devtls, ReadersDoNotWaitForWriters) {
  Tls t;
  Tlspeer peer(t, "clear", "aes_128_gcm_aead");
  std::string error;
  Process writer([&] { error = Syswrite(t.data, bytes(std::string(100000, 'x'))).Error.text(); });
  writer.reachwait();
  auto bad = peer.seal(RApplication, "data");
  bad.back() ^= 1;
  peer.write(bad);
  EXPECT_EQ(readerror(t.data), "tls error");
  Tlspeer::Record last;
  do last = peer.next();
  while (last.type == RApplication);
  EXPECT_EQ(last.body, "\2\x14");
}

// ---- Notes ----

// A peer behind a socket of the host.
struct Tcppeer : Tlspeer {
  explicit Tcppeer(Fd socket) : Tlspeer(-1), socket(std::move(socket)) {}
  void write(Bytes data) override {
    EXPECT_EQ(::write(socket, data.data(), data.size()), std::ssize(data));
  }
  size_t read(Buffer buf) override {
    return size_t(std::max<ssize_t>(::read(socket, buf.data(), buf.size()), 0));
  }
  Fd socket;
};

// A peer of a conversation that another one carries, whose peer is `outer`.
struct Innerpeer : Tlspeer {
  explicit Innerpeer(std::unique_ptr<Tlspeer> outer) : Tlspeer(-1), outer(std::move(outer)) {}
  void write(Bytes data) override { outer->put(RApplication, base::textof(data)); }
  size_t read(Buffer buf) override {
    if (come.empty()) come = outer->next().body;
    const size_t n = std::min(buf.size(), come.size());
    std::copy_n(come.begin(), n, buf.begin());
    come.erase(0, n);
    return n;
  }
  std::unique_ptr<Tlspeer> outer;
  std::string come;
};

// Over each kind of channel.
class Notes : public KernTest, public testing::WithParamInterface<std::string_view> {
 protected:
  Notes() {
    if (GetParam() == "Pipe") {
      far = tls.carry();
      peer = std::make_unique<Tlspeer>(far);
    } else if (GetParam() == "SSL") {
      auto [near, end] = newpipe();
      for (File* f : {&near, &end}) {
        Conversation ssl("#D/ssl/");
        ssl.say(fmt::format("fd {}", f->fd));
        *f = ssl.open("data");
      }
      tls.say(fmt::format("fd {} 0x303", near.fd));
      far = std::move(end);
      peer = std::make_unique<Tlspeer>(far);
    } else {
      Peer listener(SOCK_STREAM);
      Tls& first = GetParam() == "TLS" ? outer.emplace() : tls;
      first.say(fmt::format("fd {} 0x303", dial(listener.port).fd));
      peer = std::make_unique<Tcppeer>(listener.accept());
    }
    if (outer) {
      peer->secure(*outer, "clear", "aes_128_gcm_aead");
      tls.say(fmt::format("fd {} 0x303", outer->data.fd));
      peer = std::make_unique<Innerpeer>(std::move(peer));
    }
    peer->secure(tls, "sha1", "aes_128_cbc");
  }
  // What a call gives that a note ends once it waits.
  std::string noted(std::function<Sysint()> call) {
    std::string error;
    Process p([&] { error = call().Error.text(); });
    p.reachwait();
    p.interrupt();
    return error;
  }
  // More than the channel takes while nobody reads.
  std::string much() const { return std::string(far >= 0 ? 200000 : 32 << 20, 'x'); }

  std::optional<Tls> outer;
  Tls tls;
  File far;
  std::unique_ptr<Tlspeer> peer;
};
INSTANTIATE_TEST_SUITE_P(, Notes, testing::Values("Pipe", "TCP", "TLS", "SSL"),
                         [](auto& i) { return std::string(i.param); });

TEST_P(Notes, LoseNothingOfARecordThatIsRead) {
  for (size_t cut : {1, 5, 6, 50}) {
    SCOPED_TRACE(fmt::format("cut behind {} bytes", cut));
    const auto record = peer->seal(RApplication, "whole");
    peer->write(Bytes(record).first(cut));
    std::string buf(100, 0);
    EXPECT_EQ(noted([&] { return Sysread(tls.data, base::bytesof(buf)); }), Eintr);
    peer->write(Bytes(record).subspan(cut));
    EXPECT_EQ(readsome(tls.data), "whole");
  }
}

TEST_P(Notes, CutNoRecordThatIsWritten) {
  const std::string text = much();
  EXPECT_EQ(noted([&] { return Syswrite(tls.data, bytes(text)); }), Eintr);
  Process next([&] { ok(Syswrite(tls.data, bytes("next"))); });
  size_t before = 0;
  for (;;) {
    auto record = peer->next();  // which opens them in order
    ASSERT_EQ(record.type, RApplication);
    if (record.body == "next") break;
    before += record.body.size();
  }
  EXPECT_GT(before, 0u);
  if (GetParam() == "Pipe") {
    EXPECT_EQ(before, text.size());  // a pipe takes all of it
    // Counted with the next one, or without it yet.
    EXPECT_NE(tls.text("stats").find("DataOut: 20000"), std::string::npos);
  }
}

// Whoever is killed does not wait to say goodbye to a peer that does not read.
TEST_P(Notes, EndAProcessThatCloses) {
  EXPECT_EQ(noted([&] { return Syswrite(tls.data, bytes(much())); }), Eintr);
  up->Deadline = std::chrono::steady_clock::now();
  for (File* f : {&tls.data, &tls.hand, &tls.ctl}) *f = File();
}

// Over files of a server, which answers when the test wants.
class Served : public script::ScriptTest {
 protected:
  ChanRef open(uint32_t iounit) {
    using namespace script;
    mount();
    ChanRef file;
    Caller opener([&] {
      file = Device(*root).Walk(*root, {})->Clone.share();
      file = Device(*file).Open(std::move(file), ORDWR);
    });
    reply(next(), le(0, 2));
    reply(next(), qid(0, 7) + le(iounit, 4));
    EXPECT_EQ(opener.result(), "");
    return file;
  }
};

// Its next message may come only after an answer.
TEST_F(Served, ReadsNoMoreThanARecordNeeds) {
  Carrier carrier(open(8), this);
  Caller reader([&] { return base::textof(carrier.need(8)); });
  reply(next(), script::counted("a record"));
  server.reset();
  EXPECT_EQ(reader.result(), "a record");
}

// Only its answer tells what it has taken, whatever is in between.
TEST_F(Served, WaitsForTheAnswer) {
  File file(Newfd(open(0), ORDWR)), ssl(ok(Sysopen("#D/ssl/clone", ORDWR)));
  ok(Syswrite(ssl, bytes(fmt::format("fd {}", file.fd))));
  File data(ok(Sysopen("#D/ssl/0/data", ORDWR)));
  Tls t;
  t.say(fmt::format("fd {} 0x303", data.fd));
  Caller caller([&] {
    t.say("alert 40");
    for (File* f : {&t.ctl, &data, &ssl, &file}) *f = File();
  });
  const script::Request write = next();
  EXPECT_EQ(write.type, 118);
  reply(write, script::le(script::number(write.body, 12, 4), 4));
  const script::Request last = next();
  EXPECT_EQ(last.type, 120);  // nothing is taken back or sent again
  reply(last);
  EXPECT_EQ(caller.result(), "");
}

// ---- The end ----

TEST_F(Devtls, SaysGoodbyeOnce) {
  for (bool hangup : {false, true}) {
    SCOPED_TRACE(hangup ? "after hangup" : "at the close");
    std::optional<Tls> t(std::in_place);
    Tlspeer peer(*t, "sha256", "aes_256_cbc");
    if (hangup) t->say("hangup");
    t.reset();
    auto last = peer.next();
    EXPECT_EQ(last.type, RAlert);
    EXPECT_EQ(last.body, "\1"s + '\0');
    EXPECT_EQ(peer.next().type, 0);
  }
}

// Also when the end is there before its reader has woken.
TEST_F(Devtls, GivesTheMessagesBeforeTheEnd) {
  for (int i = 0; i < 20; i++) {
    Tls t;
    Tlspeer peer(t, "clear", "aes_128_gcm_aead");
    Caller hand([&] { return readsome(t.hand); });
    while (hand.proc().State != Wakeme) std::this_thread::yield();
    peer.put(RHandshake, "news");
    peer.put(RAlert, "\1"s + '\0');
    EXPECT_EQ(readerror(t.data), "tls hungup");
    EXPECT_EQ(hand.result(), "news");
  }
}

// Neither as bytes nor as text, whatever the suite and however it ended.
TEST_F(Devtls, LeavesNoKeyInMemory) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
  GTEST_SKIP() << "a sanitizer keeps what is freed";
#endif
  for (const TlsEncalg& enc : tlsencrypttab) {
    if (enc.keylen == 0) continue;
    for (const char* way : {"", "refused", "pending"}) {
      SCOPED_TRACE(fmt::format("{} {}", enc.name, way));
      std::optional<Tls> t(std::in_place);
      File far = t->carry();
      t->say("version 0x303");

      // The message is put together in place.
      static uint8_t block[200], message[400];
      const size_t size = 2 * (20 + enc.keylen + enc.ivlen), key = 40;
      prng(Buffer(block));
      const std::string command = fmt::format("secret sha1 {} 1 ", enc.name);
      std::ranges::copy(command, message);
      const int digits =
          EVP_EncodeBlock(message + command.size(), block, int(size - (*way == 'r')));
      std::vector<uint8_t> bytes(block + key, block + key + 16),
          text(message + command.size() + 60, message + command.size() + 84);
      for (auto* inverted : {&bytes, &text})
        for (uint8_t& b : *inverted) b = uint8_t(~b);
      Sysint r = Syswrite(t->ctl, {message, command.size() + size_t(digits)});
      EXPECT_EQ(bool(r.Error), *way == 'r');
      OPENSSL_cleanse(block, sizeof block);
      OPENSSL_cleanse(message, sizeof message);
      if (!*way) {
        t->say("changecipher");
        // Only these ciphers keep their key as it is.
        const bool kept = enc.name != "rc4_128" && enc.name != "3des_ede_cbc";
        EXPECT_EQ(copies(bytes) > 0, kept);
      }
      if (*way != 'r') t.reset();
      EXPECT_EQ(copies(bytes), 0);
      EXPECT_EQ(copies(text), 0);
    }
  }
}

// Everything at once, for the thread sanitizer.
TEST_F(Devtls, ServesManyAtOnce) {
  Tls tls;
  Tlspeer peer(tls, "sha1", "aes_128_cbc");
  constexpr int rounds = 300;
  Process answers([&] {
    for (int i = 0; i < 2 * rounds; i++) {
      auto record = peer.next();
      peer.put(record.type, record.body);
    }
  });
  std::atomic<int> left = rounds;
  auto write = [&] {
    for (int i = 0; i < rounds; i++) ok(Syswrite(tls.data, bytes("data")));
  };
  Process one(write), two(write);
  Process reader([&] {
    for (int i = 0; i < rounds; i++) EXPECT_EQ(readsome(tls.data), "data");
  });
  Process watcher([&] {
    for (int i = 0; i < rounds; i++) {
      tls.text("status");
      tls.text("stats");
      tls.say("debug off");
    }
  });
  for (int i = 0; i < rounds; i++) EXPECT_EQ(readsome(tls.data), "data");
}

}  // namespace
}  // namespace kern
