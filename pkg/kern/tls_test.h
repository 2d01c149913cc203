// For tests of the security devices: keys and bytes as texts.
#pragma once

#include <fcntl.h>
#include <openssl/evp.h>
#include <unistd.h>

#include <fstream>
#include <string>

#include "base/fd.h"
#include "pkg/kern/carrier.h"
#include "pkg/kern/files_test.h"
#include "pkg/kern/tlssuite.h"

namespace kern {

inline std::string hex(Bytes data) {
  std::string text;
  for (uint8_t b : data) text += fmt::format("{:02x}", b);
  return text;
}

// first, first + 1 and so on.
inline std::string counting(size_t n, int first = 0) {
  std::string data;
  while (n-- > 0) data += char(first++);
  return data;
}

inline std::string base64(std::string_view data) {
  std::string text((data.size() + 2) / 3 * 4 + 1, 0);
  const int n = EVP_EncodeBlock(reinterpret_cast<uint8_t*>(text.data()), bytes(data).data(),
                                int(data.size()));
  text.resize(size_t(n));
  return text;
}

// A connection to a port of this machine.
inline File dial(uint16_t port) {
  Conversation c("#I/tcp/");
  c.say(fmt::format("connect 127.0.0.1!{}", port));
  return c.open("data");
}

struct Tls : Conversation {
  Tls() : Conversation("#a/tls/") {}

  // Lets a new pipe carry it, whose other end it returns.
  File carry(int version = 0x303) {
    auto [near, far] = newpipe();
    say(fmt::format("fd {} {:#x}", near.fd, version));
    return std::move(far);
  }

  File hand;
};

// How often the program's memory holds these bytes, which are given inverted, so that the
// search finds nothing of its own.
inline int copies(Bytes inverted) {
  static uint8_t chunk[1 << 20];
  int found = 0;
  std::ifstream maps("/proc/self/maps");
  const base::Fd mem(open("/proc/self/mem", O_RDONLY));
  for (std::string line; std::getline(maps, line);) {
    uintptr_t from = 0, to = 0;
    char mode[5] = "";
    if (sscanf(line.c_str(), "%lx-%lx %4s", &from, &to, mode) != 3 || mode[1] != 'w') continue;
    for (; from < to; from += sizeof chunk - inverted.size()) {
      const ssize_t n = pread(mem, chunk, std::min(sizeof chunk, to - from), off_t(from));
      if (n < std::ssize(inverted)) break;
      auto same = [](uint8_t a, uint8_t b) { return a == uint8_t(~b); };
      for (auto at = chunk;; at++, found++) {
        at = std::search(at, chunk + n, inverted.begin(), inverted.end(), same);
        if (at == chunk + n) break;
      }
      OPENSSL_cleanse(chunk, sizeof chunk);
    }
  }
  return found;
}

// The other end of a conversation's channel, which the test plays itself.
class Tlspeer {
 public:
  struct Record {
    int type;
    std::string body;  // without protection
  };

  explicit Tlspeer(int64_t fd, int version = 0x303) : version(version), fd_(fd) {}
  // Behind a new pipe that carries the conversation, after the handshake.
  Tlspeer(Tls& tls, std::string_view hash, std::string_view enc)
      : version(0x303), pipe_(tls.carry()), fd_(pipe_) {
    secure(tls, hash, enc);
  }
  virtual ~Tlspeer() = default;

  virtual void write(Bytes data) { ok(Syswrite(fd_, data)); }
  virtual size_t read(Buffer buf) { return size_t(std::max<int64_t>(ok(Sysread(fd_, buf)), 0)); }

  std::vector<uint8_t> seal(int type, std::string_view body) {
    std::vector<uint8_t> record(RecHdrLen);
    record[0] = uint8_t(type);
    base::putbe(&record[1], uint16_t(version));
    base::putbe(&record[3], uint16_t(body.size()));
    record.resize(RecHdrLen + (out ? out->front : 0));
    record.insert(record.end(), body.begin(), body.end());
    if (!out) return record;
    record.resize(record.size() + out->behind);
    record.resize(out->seal(outseq++, record));
    return record;
  }
  void put(int type, std::string_view body) { write(seal(type, body)); }

  // Type 0 at the end of the file.
  Record next() {
    std::vector<uint8_t> record = take(RecHdrLen);
    if (record.empty()) return {};
    const std::vector<uint8_t> rest = take(base::be<uint16_t>(&record[3]));
    record.insert(record.end(), rest.begin(), rest.end());
    if (!in) return {record[0], std::string(base::textof(rest))};
    const Secret::Opened opened = in->open(inseq++, record);
    EXPECT_EQ(opened.alert, 0) << opened.why;
    return {record[0], std::string(base::textof(opened.data))};
  }

  // Shakes hands with a conversation that has the channel, as its server.
  void secure(Tls& tls, std::string_view hash, std::string_view enc) {
    auto& h = *std::ranges::find(tlshashtab, hash, &TlsHashalg::name);
    auto& e = *std::ranges::find(tlsencrypttab, enc, &TlsEncalg::name);
    const std::string block = base64(counting(2 * (h.maclen + e.keylen + e.ivlen)));
    Secrets s = newsecrets(version, hash, enc, block);
    tls.say(fmt::format("version {:#x}", version));
    tls.say(fmt::format("secret {} {} 1 {}", hash, enc, block));
    if (tls.hand < 0) tls.hand = tls.open("hand");
    tls.say("changecipher");
    EXPECT_EQ(next().type, RChangeCipherSpec);
    in = std::move(s.toserver);
    put(RChangeCipherSpec, "\1");
    out = std::move(s.toclient);
    put(RHandshake, "done");
    EXPECT_EQ(readsome(tls.hand), "done");
    tls.say("opened");
    tls.data = tls.open("data");
  }

  const int version;
  SecretRef in, out;
  uint64_t inseq = 0, outseq = 0;

 private:
  std::vector<uint8_t> take(size_t n) {
    std::vector<uint8_t> data(n);
    for (size_t done = 0; done < n;) {
      const size_t more = read(Buffer(data).subspan(done));
      if (more == 0) return {};
      done += more;
    }
    return data;
  }
  const File pipe_;
  const int64_t fd_;
};

}  // namespace kern
