// The host's library has two faces. Through the newer one come AES and the sealed
// messages, since only there the processor's own instructions are used. Single DES and
// RC4 are no longer offered there, so they come through the older one, and Triple DES,
// which is made of the same parts, with them.
//
// A context keeps its key from message to message and is only given a new nonce: setting
// up a key costs as much as a short message.

#define OPENSSL_SUPPRESS_DEPRECATED

#include "libcrypto/oscipher/oscipher.h"

#include <openssl/crypto.h>
#include <openssl/des.h>
#include <openssl/rc4.h>

#include <cstring>
#include <new>

#include "base/bytes.h"

namespace oscipher {
namespace {

void must(int done) {
  if (done != 1) throw std::bad_alloc();
}

template <class T>
T* got(T* made) {
  if (!made) throw std::bad_alloc();
  return made;
}

template <class T, void (*free)(T*)>
struct Free {
  void operator()(T* p) const { free(p); }
};
using Context = std::unique_ptr<EVP_CIPHER_CTX, Free<EVP_CIPHER_CTX, EVP_CIPHER_CTX_free>>;

Context context(const EVP_CIPHER* cipher, Bytes key, bool encrypts) {
  Context c(got(EVP_CIPHER_CTX_new()));
  must(EVP_CipherInit_ex(c.get(), cipher, nullptr, key.data(), nullptr, encrypts));
  EVP_CIPHER_CTX_set_padding(c.get(), 0);
  return c;
}

void start(const Context& c, const uint8_t* iv, bool encrypts) {
  must(EVP_CipherInit_ex(c.get(), nullptr, nullptr, nullptr, iv, encrypts));
}

void update(const Context& c, uint8_t* to, Bytes from) {
  int n;
  must(EVP_CipherUpdate(c.get(), to, &n, from.data(), int(from.size())));
}

// The library's ChaCha20 works on a copy of the key on the stack, and leaves it there. To be
// called from no deeper than the library was.
[[gnu::noinline]] void wipestack() {
  uint8_t used[2048];
  OPENSSL_cleanse(used, sizeof used);
}

// ---- Block ciphers and streams ----

class AES : public BlockCipher {
 public:
  AES(const EVP_CIPHER* cipher, Bytes key)
      : BlockCipher(16), to_(context(cipher, key, true)), from_(context(cipher, key, false)) {}

  void encrypt(Buffer blocks, uint8_t* ivec) override {
    if (blocks.empty()) return;
    start(to_, ivec, true);
    update(to_, blocks.data(), blocks);
    std::memcpy(ivec, blocks.last(size).data(), size);
  }
  void decrypt(Buffer blocks, uint8_t* ivec) override {
    if (blocks.empty()) return;
    uint8_t last[16];
    std::memcpy(last, blocks.last(size).data(), size);
    start(from_, ivec, false);
    update(from_, blocks.data(), blocks);
    std::memcpy(ivec, last, size);
  }

 private:
  Context to_, from_;
};

// With one key, or with three.
class DES : public BlockCipher {
 public:
  explicit DES(Bytes key) : BlockCipher(8), keys_(key.size() / 8) {
    for (size_t i = 0; i < keys_; i++) {
      DES_cblock one;
      std::memcpy(one, &key[i * 8], 8);
      DES_set_key_unchecked(&one, &key_[i]);
      OPENSSL_cleanse(one, sizeof one);
    }
  }
  ~DES() override { OPENSSL_cleanse(key_, sizeof key_); }

  void encrypt(Buffer blocks, uint8_t* ivec) override { run(blocks, ivec, DES_ENCRYPT); }
  void decrypt(Buffer blocks, uint8_t* ivec) override { run(blocks, ivec, DES_DECRYPT); }

 private:
  void run(Buffer blocks, uint8_t* ivec, int way) {
    auto* iv = reinterpret_cast<DES_cblock*>(ivec);
    const long n = long(blocks.size());
    if (keys_ == 1) {
      DES_ncbc_encrypt(blocks.data(), blocks.data(), n, &key_[0], iv, way);
    } else {
      DES_ede3_cbc_encrypt(blocks.data(), blocks.data(), n, &key_[0], &key_[1], &key_[2], iv, way);
    }
  }

  const size_t keys_;
  DES_key_schedule key_[3];
};

class RC4Stream : public KeyStream {
 public:
  explicit RC4Stream(Bytes key) { RC4_set_key(&key_, int(key.size()), key.data()); }
  ~RC4Stream() override { OPENSSL_cleanse(&key_, sizeof key_); }
  void mix(Buffer data) override { RC4(&key_, data.size(), data.data(), data.data()); }

 private:
  RC4_KEY key_;
};

// ---- Sealed messages ----

class Sealed : public AEAD {
 public:
  Sealed(const EVP_CIPHER* cipher, Bytes key) : c_(context(cipher, key, true)) {}

  void seal(const Nonce& nonce, Bytes said, Buffer message) override {
    run(nonce, said, message, true);
    int n;
    must(EVP_CipherFinal_ex(c_.get(), message.last(kTag).data(), &n));
    must(EVP_CIPHER_CTX_ctrl(c_.get(), EVP_CTRL_AEAD_GET_TAG, kTag, message.last(kTag).data()));
    wipestack();
  }
  bool open(const Nonce& nonce, Bytes said, Buffer message) override {
    run(nonce, said, message, false);
    must(EVP_CIPHER_CTX_ctrl(c_.get(), EVP_CTRL_AEAD_SET_TAG, kTag, message.last(kTag).data()));
    uint8_t nothing[kTag];
    int n;
    const bool sound = EVP_CipherFinal_ex(c_.get(), nothing, &n) == 1;
    wipestack();
    return sound;
  }

 private:
  void run(const Nonce& nonce, Bytes said, Buffer message, bool encrypts) {
    start(c_, nonce.data(), encrypts);
    if (!said.empty()) update(c_, nullptr, said);
    Buffer text = message.first(message.size() - kTag);
    if (!text.empty()) update(c_, text.data(), text);
  }
  Context c_;
};

// The first block of the cipher's stream gives the key of the tag; the text is mixed
// with the blocks after it.
class Draft : public AEAD {
 public:
  explicit Draft(Bytes key) : c_(context(EVP_chacha20(), key, true)) {
    std::unique_ptr<EVP_MAC, Free<EVP_MAC, EVP_MAC_free>> poly(
        got(EVP_MAC_fetch(nullptr, "POLY1305", nullptr)));
    mac_.reset(got(EVP_MAC_CTX_new(poly.get())));
  }

  void seal(const Nonce& nonce, Bytes said, Buffer message) override {
    begin(nonce);
    Buffer text = message.first(message.size() - kTag);
    mix(text);
    tag(said, text, message.last(kTag).data());
    wipestack();
  }
  bool open(const Nonce& nonce, Bytes said, Buffer message) override {
    begin(nonce);
    Buffer text = message.first(message.size() - kTag);
    uint8_t right[kTag];
    tag(said, text, right);
    const bool sound = CRYPTO_memcmp(right, message.last(kTag).data(), kTag) == 0;
    if (sound) mix(text);
    wipestack();
    return sound;
  }

 private:
  void begin(const Nonce& nonce) {
    uint8_t iv[16] = {};  // the number of the block, and the nonce
    std::memcpy(iv + 4, nonce.data(), kNonce);
    start(c_, iv, true);
    uint8_t block[64] = {};
    update(c_, block, block);
    must(EVP_MAC_init(mac_.get(), block, 32, nullptr));
    OPENSSL_cleanse(block, sizeof block);
  }
  void mix(Buffer text) {
    if (!text.empty()) update(c_, text.data(), text);
  }
  void tag(Bytes said, Bytes text, uint8_t* to) {
    for (Bytes part : {said, text}) {
      uint8_t length[8];
      base::putle<uint64_t>(length, part.size());
      must(EVP_MAC_update(mac_.get(), part.data(), part.size()));
      must(EVP_MAC_update(mac_.get(), length, sizeof length));
    }
    size_t n;
    must(EVP_MAC_final(mac_.get(), to, &n, kTag));
  }

  Context c_;
  std::unique_ptr<EVP_MAC_CTX, Free<EVP_MAC_CTX, EVP_MAC_CTX_free>> mac_;
};

template <class T, class Base, class... A>
Made<Base> make(A&&... a) {
  return std::unique_ptr<Base>(std::make_unique<T>(std::forward<A>(a)...));
}

const EVP_CIPHER* bykey(Bytes key, const EVP_CIPHER* a, const EVP_CIPHER* b, const EVP_CIPHER* c) {
  return key.size() == 16 ? a : key.size() == 24 ? b : key.size() == 32 ? c : nullptr;
}

}  // namespace

Made<BlockCipher> NewAES(Bytes key) {
  auto* cipher = bykey(key, EVP_aes_128_cbc(), EVP_aes_192_cbc(), EVP_aes_256_cbc());
  if (!cipher) return ErrKeySize;
  return make<AES, BlockCipher>(cipher, key);
}

Made<BlockCipher> NewDES(Bytes key) {
  if (key.size() != 8) return ErrKeySize;
  return make<DES, BlockCipher>(key);
}

Made<BlockCipher> NewTripleDES(Bytes key) {
  if (key.size() != 24) return ErrKeySize;
  return make<DES, BlockCipher>(key);
}

Made<KeyStream> NewRC4(Bytes key) {
  if (key.empty() || key.size() > 256) return ErrKeySize;
  return make<RC4Stream, KeyStream>(key);
}

Made<AEAD> newAEAD(Seal alg, Bytes key) {
  if (alg == Seal::AESGCM) {
    auto* cipher = bykey(key, EVP_aes_128_gcm(), EVP_aes_192_gcm(), EVP_aes_256_gcm());
    if (!cipher) return ErrKeySize;
    return make<Sealed, AEAD>(cipher, key);
  }
  if (key.size() != 32) return ErrKeySize;
  if (alg == Seal::ChaCha20Draft) return make<Draft, AEAD>(key);
  return make<Sealed, AEAD>(EVP_chacha20_poly1305(), key);
}

// ---- Digests ----

Hash::Hash(const EVP_MD* kind) : state_(got(EVP_MD_CTX_new()), EVP_MD_CTX_free) {
  must(EVP_DigestInit_ex(state_.get(), kind, nullptr));
}
Hash::Hash(const Hash& other) : state_(got(EVP_MD_CTX_new()), EVP_MD_CTX_free) {
  must(EVP_MD_CTX_copy_ex(state_.get(), other.state_.get()));
}

Hash& Hash::add(Bytes data) {
  must(EVP_DigestUpdate(state_.get(), data.data(), data.size()));
  return *this;
}

void Hash::sum(uint8_t* digest) { must(EVP_DigestFinal_ex(state_.get(), digest, nullptr)); }

}  // namespace oscipher
