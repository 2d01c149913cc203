// Ciphers and digests for the security devices, from the host's library.
//
// Everything works in place and belongs to one task at a time. What holds a key wipes
// it at its end. A host without memory for a cipher raises std::bad_alloc: nothing that
// should be encrypted is ever left as it was.
#pragma once

#include <openssl/evp.h>

#include <array>
#include <cstdint>
#include <memory>
#include <span>

#include "base/error.h"

namespace oscipher {

using Bytes = std::span<const uint8_t>;
using Buffer = std::span<uint8_t>;

inline constexpr base::ErrorValue ErrKeySize{"oscipher: invalid key size"};

// Encrypts whole blocks, each chained to the one before it and the first to ivec, which
// then holds the last one's ciphertext (CBC).
class BlockCipher {
 public:
  explicit BlockCipher(size_t size) : size(size) {}
  virtual ~BlockCipher() = default;
  virtual void encrypt(Buffer blocks, uint8_t* ivec) = 0;
  virtual void decrypt(Buffer blocks, uint8_t* ivec) = 0;

  const size_t size;  // of a block, and of ivec
};

// Mixes data with a stream of bytes that runs on from call to call; the same stream
// gives the data back.
class KeyStream {
 public:
  virtual ~KeyStream() = default;
  virtual void mix(Buffer data) = 0;
};

// Encrypts a message and proves that neither it nor the bytes said with it have changed.
// No nonce may serve for two messages.
class AEAD {
 public:
  static constexpr size_t kNonce = 12, kTag = 16;
  using Nonce = std::array<uint8_t, kNonce>;

  virtual ~AEAD() = default;
  // The last kTag bytes of the message are room for the tag, or the tag. A message that
  // cannot be opened gives false, and is worth nothing afterwards.
  virtual void seal(const Nonce& nonce, Bytes said, Buffer message) = 0;
  virtual bool open(const Nonce& nonce, Bytes said, Buffer message) = 0;
};

template <class T>
using Made = base::Result<std::unique_ptr<T>>;  // ErrKeySize is the only failure

Made<BlockCipher> NewAES(Bytes key);
Made<BlockCipher> NewDES(Bytes key);
Made<BlockCipher> NewTripleDES(Bytes key);
Made<KeyStream> NewRC4(Bytes key);

enum class Seal {
  ChaCha20Poly1305,  // RFC 7539
  ChaCha20Draft,     // as it was before: lengths follow what they count, without padding
  AESGCM,
};
Made<AEAD> newAEAD(Seal alg, Bytes key);

// A digest of the bytes so far; copies go on by themselves.
class Hash {
 public:
  explicit Hash(const EVP_MD* kind);
  Hash(const Hash& other);
  Hash& operator=(const Hash&) = delete;

  Hash& add(Bytes data);
  size_t size() const { return size_t(EVP_MD_CTX_get_size(state_.get())); }
  void sum(uint8_t* digest);  // ends it

 private:
  std::unique_ptr<EVP_MD_CTX, void (*)(EVP_MD_CTX*)> state_;
};

}  // namespace oscipher
