// How TLS records are protected.
//
// The older suites append a MAC to the data and encrypt both; a block cipher then needs
// padding, and from TLS 1.1 on every record begins with a random block of its own. The
// newer ones seal the data in one step. All bind a record to its number, type and version,
// so that a peer notices one that was changed, moved or repeated.
//
// Of a record with bad padding the MAC is computed all the same, and both faults are told
// in the same way: who can tell them apart decrypts other people's records.
//
// HMAC and the MAC of SSL 3.0 are the same construction with other fillings: the digest of
// a key block and the digest of a key block and the data. Both key blocks are digested
// once, and each record goes on from copies.

#include "pkg/kern/tlssuite.h"

#include <algorithm>
#include <cstring>
#include <optional>

#include "base/bytes.h"
#include "libcrypto/oscipher/oscipher.h"
#include "pkg/kern/carrier.h"
#include "pkg/kern/error.h"

namespace kern {

using oscipher::AEAD;

const std::array<TlsHashalg, 4> tlshashtab = {{
    {"clear", 0},
    {"md5", 16},
    {"sha1", 20},
    {"sha256", 32},
}};

const std::array<TlsEncalg, 9> tlsencrypttab = {{
    {"clear", 0, 0},
    {"rc4_128", 16, 0},
    {"3des_ede_cbc", 24, 8},
    {"aes_128_cbc", 16, 16},
    {"aes_256_cbc", 32, 16},
    {"ccpoly64_aead", 32, 0},
    {"ccpoly96_aead", 32, 12},
    {"aes_128_gcm_aead", 16, 4},
    {"aes_256_gcm_aead", 32, 4},
}};

namespace {

// ---- What is authenticated with the data ----

struct Aad {
  uint8_t bytes[13];
  size_t size;
  operator Bytes() const { return {bytes, size}; }
};

Aad packaad(int version, uint64_t seq, const uint8_t* header) {
  Aad aad;
  base::putbe(aad.bytes, seq);
  aad.bytes[8] = header[0];
  if (version == SSL3Version) {
    std::memcpy(aad.bytes + 9, header + 3, 2);
    aad.size = 11;
  } else {
    std::memcpy(aad.bytes + 9, header + 1, 4);
    aad.size = 13;
  }
  return aad;
}

void setlength(Buffer record, size_t n) { base::putbe(&record[3], uint16_t(n)); }

// ---- MACs ----

class Mac {
 public:
  Mac(const EVP_MD* kind, int version, Bytes key)
      : inner_(keyed(kind, version, key, 0x36)), outer_(keyed(kind, version, key, 0x5C)) {}

  void sum(Bytes aad, Bytes data, uint8_t* mac) const {
    oscipher::Hash inner = inner_, outer = outer_;
    uint8_t digest[EVP_MAX_MD_SIZE];
    const size_t size = inner.size();
    inner.add(aad).add(data).sum(digest);
    outer.add({digest, size}).sum(mac);
  }

 private:
  // HMAC mixes the key with a whole block of the filling, SSL puts one behind the other.
  static oscipher::Hash keyed(const EVP_MD* kind, int version, Bytes key, uint8_t filling) {
    constexpr size_t kBlock = 64;
    const size_t padlen = key.size() == 16 ? 48 : 40;
    Secretbytes block(version == SSL3Version ? key.size() + padlen : kBlock, filling);
    for (size_t i = 0; i < key.size(); i++)
      block[i] = version == SSL3Version ? key[i] : uint8_t(key[i] ^ filling);
    return std::move(oscipher::Hash(kind).add(block));
  }

  oscipher::Hash inner_, outer_;
};

std::optional<Mac> newmac(const TlsHashalg& alg, int version, Bytes key) {
  if (alg.name == "clear") return {};
  const EVP_MD* kind = alg.name == "md5"    ? EVP_md5()
                       : alg.name == "sha1" ? EVP_sha1()
                                            : EVP_sha256();
  return std::optional<Mac>(std::in_place, kind, version, key.first(alg.maclen));
}

// ---- MAC and cipher ----

class Macthenencrypt : public Secret {
 public:
  Macthenencrypt(const TlsHashalg& hash, const TlsEncalg& enc, int version, Bytes mackey, Bytes key,
                 Bytes iv)
      : Secret(hash.name, enc.name),
        version_(version),
        maclen_(hash.maclen),
        mac_(newmac(hash, version, mackey)) {
    if (enc.name == "rc4_128") stream_ = made(oscipher::NewRC4(key));
    if (enc.name == "3des_ede_cbc") cipher_ = made(oscipher::NewTripleDES(key));
    if (enc.name.starts_with("aes")) cipher_ = made(oscipher::NewAES(key));
    behind = maclen_;
    if (!cipher_) return;
    behind += cipher_->size;
    std::ranges::copy(iv, ivec_);
    if (version >= TLS11Version) front = cipher_->size;
  }
  ~Macthenencrypt() override { OPENSSL_cleanse(ivec_, sizeof ivec_); }

  size_t seal(uint64_t seq, Buffer record) override {
    Buffer body = record.subspan(RecHdrLen);
    prng(body.first(front));
    const Buffer data = body.subspan(front, base::be<uint16_t>(&record[3]));
    if (mac_) mac_->sum(packaad(version_, seq, record.data()), data, data.data() + data.size());
    const size_t size = encrypt(body, front + data.size() + maclen_);
    setlength(record, size);
    return RecHdrLen + size;
  }

  Opened open(uint64_t seq, Buffer record) override {
    Buffer body = record.subspan(RecHdrLen);
    const int64_t unpadded = decrypt(body);
    Opened opened{.decrypted = body.first(size_t(std::max<int64_t>(unpadded, 0)))};
    auto fault = [&](int alert, std::string_view why) {
      opened.alert = alert;
      opened.why = why;
      return opened;
    };
    if (body.size() < front) return fault(EDecodeError, "runt record message");
    const bool whole = unpadded >= int64_t(front + maclen_);
    opened.data = body.subspan(front, (whole ? size_t(unpadded) - maclen_ : body.size()) - front);
    setlength(record, opened.data.size());

    uint8_t right[EVP_MAX_MD_SIZE];
    if (mac_) mac_->sum(packaad(version_, seq, record.data()), opened.data, right);
    if (!whole) return fault(EBadRecordMac, "short record mac");
    if (CRYPTO_memcmp(right, opened.data.data() + opened.data.size(), maclen_) != 0)
      return fault(EBadRecordMac, "record mac mismatch");
    return opened;
  }

 private:
  // Both give the length that is left or has come about.
  size_t encrypt(Buffer body, size_t n) {
    if (stream_) stream_->mix(body.first(n));
    if (!cipher_) return n;
    const size_t padding = cipher_->size - n % cipher_->size;
    std::memset(&body[n], int(padding - 1), padding);
    cipher_->encrypt(body.first(n + padding), ivec_);
    return n + padding;
  }
  int64_t decrypt(Buffer body) {
    if (stream_) stream_->mix(body);
    if (!cipher_) return std::ssize(body);
    if (body.size() % cipher_->size) return -1;
    cipher_->decrypt(body, ivec_);
    return unpad(body);
  }
  // -1 for bad padding. SSL says nothing about what its bytes are.
  int64_t unpad(Bytes body) const {
    const uint8_t padding = body.back();
    const int64_t left = std::ssize(body) - 1 - padding;
    if (left <= 0) return -1;
    int wrong = 0;
    for (uint8_t b : body.subspan(size_t(left))) wrong |= b ^ padding;
    return wrong && version_ != SSL3Version ? -1 : left;
  }

  const int version_;
  const size_t maclen_;
  const std::optional<Mac> mac_;
  std::unique_ptr<oscipher::BlockCipher> cipher_;  // one of the two, or none
  std::unique_ptr<oscipher::KeyStream> stream_;
  uint8_t ivec_[16] = {};
};

// ---- Sealed in one step ----

// The nonce is a fixed part mixed with the record's number. With AES its last 8 bytes begin
// at random and travel with the record, and the receiver takes them as they come.
class Sealing : public Secret {
 public:
  Sealing(const TlsHashalg& hash, const TlsEncalg& enc, int version, Bytes key, Bytes iv)
      : Secret(hash.name, enc.name), version_(version) {
    const bool aes = enc.name.starts_with("aes");
    aead_ = made(newAEAD(aes                           ? oscipher::Seal::AESGCM
                         : enc.name == "ccpoly64_aead" ? oscipher::Seal::ChaCha20Draft
                                                       : oscipher::Seal::ChaCha20Poly1305,
                         key));
    std::ranges::copy(iv, fixed_.begin());
    if (aes) {
      front = kExplicit;
      prng(Buffer(fixed_).last(kExplicit));
    }
    behind = AEAD::kTag;
  }
  ~Sealing() override { OPENSSL_cleanse(fixed_.data(), fixed_.size()); }

  size_t seal(uint64_t seq, Buffer record) override {
    const AEAD::Nonce nonce = nonceof(seq);
    std::memcpy(&record[RecHdrLen], &nonce[AEAD::kNonce - kExplicit], front);
    const size_t size = base::be<uint16_t>(&record[3]) + AEAD::kTag;
    aead_->seal(nonce, packaad(version_, seq, record.data()),
                record.subspan(RecHdrLen + front, size));
    setlength(record, front + size);
    return RecHdrLen + front + size;
  }

  Opened open(uint64_t seq, Buffer record) override {
    Buffer body = record.subspan(RecHdrLen);
    if (body.size() < front) return {.alert = EDecodeError, .why = "runt record message"};
    AEAD::Nonce nonce = nonceof(seq);
    std::memcpy(&nonce[AEAD::kNonce - kExplicit], body.data(), front);
    body = body.subspan(front);
    if (body.size() >= AEAD::kTag) {
      const Buffer data = body.first(body.size() - AEAD::kTag);
      setlength(record, data.size());
      if (aead_->open(nonce, packaad(version_, seq, record.data()), body)) return {.data = data};
    }
    return {.alert = EBadRecordMac, .why = "record mac mismatch"};
  }

 private:
  static constexpr size_t kExplicit = 8;

  AEAD::Nonce nonceof(uint64_t seq) const {
    AEAD::Nonce nonce = fixed_;
    uint8_t* number = &nonce[AEAD::kNonce - sizeof seq];
    base::putbe(number, base::be<uint64_t>(number) ^ seq);
    return nonce;
  }

  const int version_;
  std::unique_ptr<AEAD> aead_;
  AEAD::Nonce fixed_ = {};
};

template <class Table>
auto& lookup(const Table& table, std::string_view name, std::string_view error) {
  auto row = std::ranges::find(table, name, [](auto& r) { return r.name; });
  if (row == table.end()) Error(error);
  return *row;
}

}  // namespace

Secrets newsecrets(int version, std::string_view hashalg, std::string_view encalg,
                   std::string_view keyblock) {
  const TlsHashalg& hash = lookup(tlshashtab, hashalg, "unsupported hash algorithm");
  const TlsEncalg& enc = lookup(tlsencrypttab, encalg, "unsupported encryption algorithm");
  const Secretbytes keys = dec64(keyblock);
  if (keys.size() < 2 * (hash.maclen + enc.keylen + enc.ivlen))
    Error("not enough secret data provided");
  if (hash.name == "sha256" && version == SSL3Version) Error("sha256 cannot be used with SSL");

  // First both MAC keys, then both keys, then both initialisation vectors.
  auto make = [&](size_t side) -> SecretRef {
    Bytes rest = keys;
    auto part = [&](size_t size) {
      Bytes mine = rest.subspan(side * size, size);
      rest = rest.subspan(2 * size);
      return mine;
    };
    const Bytes mackey = part(hash.maclen), key = part(enc.keylen), iv = part(enc.ivlen);
    if (enc.name.ends_with("_aead")) return std::make_unique<Sealing>(hash, enc, version, key, iv);
    return std::make_unique<Macthenencrypt>(hash, enc, version, mackey, key, iv);
  };
  SecretRef toserver = make(0);
  return {std::move(toserver), make(1)};
}

}  // namespace kern
