// How the records of TLS are protected. The SSL device #D does that in its own way.
#pragma once

#include <array>
#include <memory>
#include <string_view>

#include "pkg/kern/qio.h"

namespace kern {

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

}  // namespace kern
