// What the TLS device #a and the SSL device #D share: the handling of keys, and the channel
// that carries records. And how those of TLS are protected, which #D does in its own way.
//
// No key stays in memory behind its last use. Whatever holds one wipes it at its end.
#pragma once

#include <openssl/crypto.h>

#include <array>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "pkg/kern/chan.h"
#include "pkg/kern/error.h"
#include "pkg/kern/parse.h"
#include "pkg/kern/qio.h"

namespace kern {

// ---- Keys and control messages ----

// Memory that is wiped before it is given back.
template <class T>
struct Wiping : std::allocator<T> {
  template <class U>
  struct rebind {
    using other = Wiping<U>;
  };
  void deallocate(T* p, size_t n) {
    OPENSSL_cleanse(p, n * sizeof(T));
    std::allocator<T>::deallocate(p, n);
  }
};
using Secretbytes = std::vector<uint8_t, Wiping<uint8_t>>;

// A control message that may tell a secret.
struct Secretcmd : Cmdbuf {
  explicit Secretcmd(Bytes message) : Cmdbuf(Parsecmd(message)) {}
  ~Secretcmd();
};

// A number as C reads it; 0 without digits.
inline int64_t strtol(std::string_view text) { return int64_t(strtoul(text).value); }
// The bytes that a text in base64 stands for. Other characters are passed over.
Secretbytes dec64(std::string_view text);
// The channel of a descriptor that a control message names; it can be read and written.
ChanRef tlsbuftochan(std::string_view fd);

// Fills a buffer with random bytes: initialisation vectors, nonces and padding.
extern void (*prng)(Buffer buf);

// A value of a library, or its error as the kernel's.
template <class T>
T made(base::Result<T> result) {
  if (!result) Error(result.err().text());
  return std::move(*result);
}

// ---- The carrying channel ----

// "interrupted", from a write to a conversation that has taken this much of the data: it is
// on its way, and must not be written again.
struct Ktaken : Kerror {
  int64_t Taken;
};

// Takes up to n bytes off the front of a block; all of them leave none.
BlockRef qgrab(BlockRef& b, int64_t n);

// A channel and what is on its way between it and the records.
class Carrier {
 public:
  // The conversation is what its files have as Aux. None may carry itself, not even through
  // others: it would wait for its own locks, and never end. With `advances` writes go to the
  // channel's own offset, and move it.
  Carrier(ChanRef c, const void* conversation, bool advances = false);
  ~Carrier();

  // One task at a time reads. Returns when n bytes have come, which follow each other in
  // memory. A failure, "interrupted" too, loses none.
  Buffer need(int64_t n);
  BlockRef take(int64_t n);  // these bytes
  int64_t waiting() const { return Blocklen(received_.get()); }

  // One task at a time writes. What the channel does not take stays here: "interrupted" is
  // then raised, and the rest goes out first the next time. So a peer always gets whole
  // records. flush() comes before a record is made, send() after it.
  void flush();
  void send(BlockRef record);
  bool unsent() const { return unsent_ != nullptr; }
  // Whether all ends at a file server, whose answer alone tells what it has taken.
  bool served() const { return served_; }

  const ChanRef c;

 private:
  const void* const conversation_;
  const bool advances_;
  bool served_;
  BlockRef received_, unsent_;
};

// ---- Records ----

enum RecordType { RChangeCipherSpec = 20, RAlert, RHandshake, RApplication };

inline constexpr int SSL3Version = 0x300, TLS11Version = 0x302;
inline constexpr int MinProtoVersion = 0x300, MaxProtoVersion = 0x3FF;
inline constexpr int64_t MaxRecLen = 16384;        // most data in one record
inline constexpr int64_t MaxCipherRecLen = 18432;  // most bytes behind a header
inline constexpr int64_t RecHdrLen = 5;            // type, version and length

// Alerts that a received record can be worth.
enum { EBadRecordMac = 20, EDecodeError = 50 };

// The protection of one direction of a TLS conversation, whose records are sealed and
// opened in place and in order.
class Secret {
 public:
  Secret(std::string_view hashalg, std::string_view encalg) : hashalg(hashalg), encalg(encalg) {}
  virtual ~Secret() = default;

  const std::string_view hashalg, encalg;
  size_t front = 0;   // bytes between a record's header and its data: what varies the cipher
  size_t behind = 0;  // most bytes that follow the data

  // The record is a header with the data's length, `front` bytes of room, the data, and
  // `behind` bytes of room. Returns the bytes that it has now, and its header says so.
  virtual size_t seal(uint64_t seq, Buffer record) = 0;

  struct Opened {
    Buffer data;
    int alert = 0;         // not 0: there is none, and the peer is told this,
    std::string_view why;  // for this reason
    Bytes decrypted;       // for traces: the whole body without its padding, if it had a MAC
  };
  virtual Opened open(uint64_t seq, Buffer record) = 0;
};
using SecretRef = std::unique_ptr<Secret>;

struct TlsHashalg {
  std::string_view name;
  size_t maclen;
};
struct TlsEncalg {
  std::string_view name;
  size_t keylen, ivlen;
};
extern const std::array<TlsHashalg, 4> tlshashtab;
extern const std::array<TlsEncalg, 9> tlsencrypttab;

// Both directions from the key block that a handshake has made; raises an error when it
// is too short or the algorithms are unknown.
struct Secrets {
  SecretRef toserver, toclient;
};
Secrets newsecrets(int version, std::string_view hashalg, std::string_view encalg,
                   std::string_view keyblock);

// The names of a table, with blanks between them.
template <class Table>
std::string Algnames(const Table& table) {
  std::string all;
  for (const auto& row : table) all.append(all.empty() ? "" : " ").append(row.name);
  return all;
}

}  // namespace kern
