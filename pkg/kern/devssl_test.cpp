#include <optional>

#include "pkg/kern/net_test.h"
#include "pkg/kern/tls_test.h"

namespace kern {
namespace {

using namespace std::string_literals;

// A conversation of the SSL device, over one end of a pipe.
struct Ssl : Conversation {
  Ssl() : Conversation("#D/ssl/") {}

  void carry(int64_t fd) {
    say(fmt::format("fd {}", fd));
    data = open("data");
  }
};

class Devssl : public KernTest {
 protected:
  Devssl() { std::tie(near, far) = newpipe(); }
  File near, far;
};

TEST_F(Devssl, HasADirectoryForEachConversation) {
  EXPECT_EQ(list("#D"), "ssl");
  EXPECT_EQ(list("#D/ssl"), "clone");
  {
    Ssl one, two;
    EXPECT_EQ(two.dir, "#D/ssl/1/");
  }
  Ssl one;
  EXPECT_EQ(one.dir, "#D/ssl/0/");
  EXPECT_EQ(list("#D/ssl"), "0 1 clone");
  EXPECT_EQ(list("#D/ssl/0"), "ctl data secretin secretout encalgs hashalgs");
  EXPECT_EQ(get("#D/ssl/0/encalgs"),
            "descbc desecb des_56_cbc des_56_ecb des_40_cbc des_40_ecb rc4 rc4_256 rc4_128 rc4_40");
  EXPECT_EQ(get("#D/ssl/0/hashalgs"), "md5 sha1 sha");
  EXPECT_EQ(refused("#D/ssl/0/hashalgs", OWRITE), Eperm);

  // A refused open leaves nothing behind.
  ChanRef c = Namec("#D/ssl/0/data", Aaccess);
  EXPECT_EQ(errorof([&] { Device(*c).Open(c.share(), 4); }), Ebadarg);
}

TEST_F(Devssl, GivesItsFilesToAnotherOwner) {
  Ssl s;
  ok(Syswstat("#D/ssl/0/data", packed({.Mode = 0600, .Uid = "glenda"})));
  EXPECT_EQ(refused("#D/ssl/0/data", ORDWR), Eperm);
}

TEST_F(Devssl, ChecksControlMessages) {
  Ssl s;
  EXPECT_EQ(s.refuses("alg md5"), "must set fd before algorithm");
  EXPECT_EQ(s.refuses("alg"), "no algorithms \"alg\"");
  EXPECT_EQ(s.refuses("fd -1"), Ebadarg);
  EXPECT_EQ(s.refuses("fd 99"), Ebadfd);
  EXPECT_EQ(s.refuses(fmt::format("fd {}", s.ctl.fd)), "cannot ssl encrypt devssl files");
  EXPECT_EQ(s.refuses("secretin c2VjcmV0 and more"), "wrong #args in control message \"secretin\"");
  EXPECT_EQ(s.refuses("secretin ="), Ebadarg);
  EXPECT_EQ(s.refuses("hello"), "unknown control message \"hello\"");
  s.data = s.open("data");
  EXPECT_EQ(readerror(s.data), Ebadusefd);
  EXPECT_EQ(failed(Syswrite(s.data, bytes("x"))), Ebadusefd);
  s.carry(near);
  s.say("alg clear");
  EXPECT_EQ(s.refuses("alg md5"), "algorithm but no secret");
  ok(Syswrite(s.open("secretin"), bytes("abc")));
  EXPECT_EQ(s.refuses("alg des_56_cbc"), "secret too short");
  EXPECT_EQ(s.refuses("alg md5 clear"), "bad algorithm");
}

TEST_F(Devssl, PutsRecordsOnTheChannel) {
  Ssl s;
  s.carry(near);
  ok(Syswrite(s.data, bytes("hello")));
  EXPECT_EQ(readsome(far), "\x80\x05hello");

  s.say("secretin " + base64(counting(16)));
  s.say("alg md5");
  s.say(fmt::format("fd {}", near.fd));  // numbers begin again
  s.say("alg md5");
  ok(Syswrite(s.data, bytes("hello")));
  EXPECT_EQ(hex(bytes(readsome(far))), "8015f4a560f2432d544a8ef2a38644652e1f68656c6c6f");
  ok(Syswrite(s.data, bytes("hello")));
  EXPECT_EQ(hex(bytes(readsome(far))).substr(0, 36), "8015b8f0104101adc6149d898e7fd4e8dbeb");

  // A failure leaves the old protection: nothing goes out in the clear.
  EXPECT_EQ(s.refuses("alg sha1 rot13"), "bad algorithm");
  ok(Syswrite(s.data, bytes("hello")));
  EXPECT_EQ(readsome(far).substr(0, 2), "\x80\x15");

  s.say("alg md5 des_56_cbc");
  ok(Syswrite(s.data, bytes("hello")));
  const std::string padded = readsome(far);
  EXPECT_EQ(padded.substr(0, 3), "\0\x18\3"s);
  EXPECT_EQ(padded.size(), 27u);
}

// All pairs of a digest and a cipher, with writes around the limits of a record.
TEST_F(Devssl, TalksToItself) {
  for (std::string hash : {"", "md5", "sha1"})
    for (std::string enc : {"", "descbc", "desecb", "des_40_cbc", "rc4", "rc4_256", "rc4_128"}) {
      SCOPED_TRACE(hash + " " + enc);
      Ssl one, two;
      one.carry(near);
      two.carry(far);
      for (Ssl* s : {&one, &two}) {
        // What only one direction has serves for both.
        s->say((s == &one ? "secretout " : "secretin ") + base64(counting(40)));
        s->say(hash.empty() && enc.empty() ? "alg clear" : "alg " + hash + " " + enc);
      }
      for (size_t size : {1, 5, 16355, 16356, 16357, 16360, 16361, 32740, 32767, 40000}) {
        const std::string text = counting(size, 1);
        Process writer([&] { ok(Syswrite(one.data, bytes(text))); });
        std::string got;
        while (got.size() < size) {
          const std::string more = readsome(two.data);
          if (more.empty()) break;
          got += more;
        }
        EXPECT_TRUE(got == text) << size;
      }
      ok(Syswrite(two.data, bytes("back")));
      EXPECT_EQ(readsome(one.data, 1), "b");
      EXPECT_EQ(readsome(one.data), "ack");
    }
}

TEST_F(Devssl, RefusesDamagedRecords) {
  const struct {
    const char* alg;
    std::string sent, error;
  } cases[] = {
      {"clear", "\0\3\5abc"s, "bad pad in ssl message"},
      {"md5", "\x80\x03xyz", "ssl message too short (digesting)"},
      {"md5", "\x80\x10" + std::string(16, 'x'), "bad digest"},
      {"md5 rc4", "\x80\x03xyz", "ssl message too short (dig+enc)"},
      {"descbc", "\x80\x03xyz", "ssl encrypted message too short"},
      {"descbc", "\0\0\0"s, "ssl message too short (encrypting)"},
  };
  for (auto& c : cases) {
    Ssl s;
    s.carry(near);
    s.say("secretin " + base64(counting(16)));
    s.say(fmt::format("alg {}", c.alg));
    ok(Syswrite(far, bytes(c.sent)));
    EXPECT_EQ(readerror(s.data), c.error);
  }
  Ssl s;
  s.carry(near);
  far = File();
  EXPECT_EQ(readerror(s.data), Ehungup);
}

TEST_F(Devssl, LeavesNoKeyInMemory) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
  GTEST_SKIP() << "a sanitizer keeps what is freed";
#endif
  for (const char* alg : {"md5", "des_56_cbc", "sha1 rc4_256", "refused"}) {
    const bool refused = alg == "refused"sv;
    std::optional<Ssl> s(std::in_place);
    s->carry(near);
    // The message is put together in place.
    static uint8_t key[24], message[80];
    prng(Buffer(key));
    constexpr std::string_view command = "secretout ";
    std::ranges::copy(command, message);
    size_t size =
        command.size() + size_t(EVP_EncodeBlock(message + command.size(), key, sizeof key));
    std::vector<uint8_t> raw(key, key + 16), text(message + command.size(), message + size);
    for (auto* inverted : {&raw, &text})
      for (uint8_t& b : *inverted) b = uint8_t(~b);
    if (refused) {
      message[size++] = ' ';
      message[size++] = 'x';
    }
    EXPECT_EQ(bool(Syswrite(s->ctl, {message, size}).Error), refused);
    OPENSSL_cleanse(key, sizeof key);
    OPENSSL_cleanse(message, sizeof message);
    if (!refused) {
      s->say(fmt::format("alg {}", alg));
      EXPECT_GT(copies(raw), 0);
      ok(Syswrite(s->data, bytes("data")));
      s.reset();
    }
    EXPECT_EQ(copies(raw), 0) << alg;
    EXPECT_EQ(copies(text), 0) << alg;
  }
}

// What came over the old channel is no part of the new one's records.
TEST_F(Devssl, ForgetsTheFirstChannel) {
  Ssl s;
  s.carry(near);
  near = File();
  ok(Syswrite(far, bytes("\x80\x01x\x80")));
  EXPECT_EQ(readsome(s.data), "x");
  const auto [one, other] = newpipe();
  s.say(fmt::format("fd {}", one.fd));
  EXPECT_EQ(readsome(far), "");  // closed
  ok(Syswrite(other, bytes("\x80\x03new")));
  EXPECT_EQ(readsome(s.data), "new");
}

TEST_F(Devssl, NotesCutNoRecord) {
  Ssl s;
  s.carry(near);
  std::string error, buf(100, 0);
  ok(Syswrite(far, bytes("\x80\x05he")));
  {
    Process reader([&] { error = Sysread(s.data, base::bytesof(buf)).Error.text(); });
    reader.reachwait();
    reader.interrupt();
  }
  EXPECT_EQ(error, Eintr);
  ok(Syswrite(far, bytes("llo")));
  EXPECT_EQ(readsome(s.data), "hello");
}

// A note ends a write while the socket has a part of a record; the rest follows before the end.
TEST_F(Devssl, ClosesBetweenRecords) {
  Peer listener(SOCK_STREAM);
  std::optional<Ssl> s(std::in_place);
  s->carry(dial(listener.port));
  const Fd peer = listener.accept();
  {
    Process writer([&] { Syswrite(s->data, bytes(std::string(16 << 20, 'x'))); });
    writer.reachwait();
    writer.interrupt();
  }
  Process closer([&] { s.reset(); });
  std::vector<uint8_t> got(16 << 20);
  size_t size = 0, at = 0;
  while (size_t n = size_t(read(peer, &got[size], got.size() - size))) size += n;
  while (at < size) at += 2 + (base::be<uint16_t>(&got[at]) & 0x7FFF);
  EXPECT_EQ(at, size);
}

}  // namespace
}  // namespace kern
