// Whole connections with another implementation, through ctl, hand and data, as a guest
// makes them. The handshake is the shortest there is: both sides know a key.

#include <openssl/core_names.h>
#include <openssl/kdf.h>
#include <openssl/params.h>
#include <unistd.h>

#include "base/process.h"
#include "pkg/kern/tls_test.h"

namespace kern {
namespace {

using namespace std::string_literals;

const std::string kKey = "\x00\x11\x22\x33\x44\x55\x66\x77\x88\x99\xaa\xbb\xcc\xdd\xee\xff"s;

std::string be(uint64_t value, int size) {
  std::string out;
  while (size-- > 0) out += char(value >> (8 * size));
  return out;
}
std::string message(int type, std::string_view body) {
  return char(type) + be(body.size(), 3) + std::string(body);
}

// Sends each line back reversed.
class Server {
 public:
  Server()
      : process_(std::move(*base::Process::start({"openssl", "s_server", "-accept", "127.0.0.1:0",
                                                  "-nocert", "-psk", hex(bytes(kKey)), "-no_tls1_3",
                                                  "-cipher", "PSK:@SECLEVEL=0", "-rev"}))) {
    std::string said;
    char c;
    while (!said.ends_with('\n') || said.find("ACCEPT") == said.npos) {
      if (read(process_->out, &c, 1) != 1) break;
      said += c;
    }
    port = uint16_t(std::stoi(said.substr(said.rfind(':') + 1)));
  }
  uint16_t port;

 private:
  std::unique_ptr<base::Process> process_;
};

struct Suite {
  int version, number;
  const char *hash, *enc;
  size_t material;  // bytes of the key block
  const char* prf = "SHA256";
};

class Client {
 public:
  Client(Suite suite, uint16_t port) : suite_(suite) {
    tls.say(fmt::format("fd {} {:#x}", dial(port).fd, suite.version));
    tls.say(fmt::format("version {:#x}", suite.version));
    tls.hand = tls.open("hand");
  }

  void handshake() {
    const std::string mine = counting(32, 1);
    put(message(1, be(uint64_t(suite_.version), 2) + mine + '\0' + be(2, 2) +
                       be(uint64_t(suite_.number), 2) + be(0x0100, 2)));
    const std::string hello = next(2);
    const std::string theirs = hello.substr(2, 32);
    next(14);
    put(message(16, be(4, 2) + "user"));

    const std::string premaster =
        be(kKey.size(), 2) + std::string(kKey.size(), 0) + be(kKey.size(), 2) + kKey;
    const std::string master = prf(premaster, "master secret" + mine + theirs, 48);
    tls.say(fmt::format("secret {} {} 1 {}", suite_.hash, suite_.enc,
                        base64(prf(master, "key expansion" + theirs + mine, suite_.material))));
    tls.say("changecipher");
    put(message(20, prf(master, "client finished" + digest(), 12)));
    const std::string expected = prf(master, "server finished" + digest(), 12);
    EXPECT_EQ(next(20), expected);
    tls.say("opened");
    tls.data = tls.open("data");
  }

  Tls tls;

 private:
  void put(const std::string& text) {
    said_ += text;
    ok(Syswrite(tls.hand, bytes(text)));
  }
  // The body of the next message, which must be of this type.
  std::string next(int type) {
    auto size = [&] { return 4 + (base::beat<uint32_t>(bytes(in_), 0) & 0xFFFFFF); };
    while (in_.size() < 4 || in_.size() < size()) {
      const std::string more = readsome(tls.hand);
      if (more.empty()) return {};
      in_ += more;
    }
    const std::string whole = in_.substr(0, size());
    in_.erase(0, whole.size());
    said_ += whole;
    EXPECT_EQ(whole[0], type);
    return whole.substr(4);
  }

  bool old() const { return suite_.version < 0x303; }
  std::string digest() const {
    uint8_t out[EVP_MAX_MD_SIZE];
    unsigned n;
    EVP_Digest(said_.data(), said_.size(), out, &n, EVP_get_digestbyname(name()), nullptr);
    return std::string(base::textof({out, n}));
  }
  const char* name() const { return old() ? "MD5-SHA1" : suite_.prf; }
  std::string prf(std::string secret, std::string seed, size_t size) const {
    EVP_KDF* kdf = EVP_KDF_fetch(nullptr, "TLS1-PRF", nullptr);
    EVP_KDF_CTX* c = EVP_KDF_CTX_new(kdf);
    OSSL_PARAM params[] = {
        OSSL_PARAM_construct_utf8_string(OSSL_KDF_PARAM_DIGEST, const_cast<char*>(name()), 0),
        OSSL_PARAM_construct_octet_string(OSSL_KDF_PARAM_SECRET, secret.data(), secret.size()),
        OSSL_PARAM_construct_octet_string(OSSL_KDF_PARAM_SEED, seed.data(), seed.size()),
        OSSL_PARAM_construct_end()};
    std::string out(size, 0);
    EXPECT_EQ(EVP_KDF_derive(c, reinterpret_cast<uint8_t*>(out.data()), size, params), 1);
    EVP_KDF_CTX_free(c);
    EVP_KDF_free(kdf);
    return out;
  }

  const Suite suite_;
  std::string said_, in_;  // all messages so far, and what came of the next one
};

using Peer = KernTest;

TEST_F(Peer, AnswersInEverySuite) {
  const Suite suites[] = {
      {0x301, 0x008C, "sha1", "aes_128_cbc", 104},
      {0x302, 0x008C, "sha1", "aes_128_cbc", 104},
      {0x303, 0x008C, "sha1", "aes_128_cbc", 104},
      {0x303, 0x008D, "sha1", "aes_256_cbc", 136},
      {0x303, 0x00AE, "sha256", "aes_128_cbc", 128},
      {0x303, 0x00A8, "clear", "aes_128_gcm_aead", 40},
      {0x303, 0x00A9, "clear", "aes_256_gcm_aead", 72, "SHA384"},
      {0x303, 0xCCAB, "clear", "ccpoly96_aead", 88},
  };
  Server server;
  for (const Suite& suite : suites) {
    SCOPED_TRACE(fmt::format("{:x} {:04x}", suite.version, suite.number));
    Client client(suite, server.port);
    client.handshake();
    for (std::string line : {"hello over there", "and again"}) {
      ok(Syswrite(client.tls.data, bytes(line + "\n")));
      std::string answer;
      while (!answer.ends_with('\n')) {
        const std::string more = readsome(client.tls.data);
        if (more.empty()) break;
        answer += more;
      }
      EXPECT_EQ(answer, std::string(line.rbegin(), line.rend()) + "\n");
    }
  }
}

}  // namespace
}  // namespace kern
