/*
 * Checks the ciphers and AEADs against fixed vectors, and checks that state carries over between
 * calls. Each case turns hex text into bytes, runs the cipher in place on that buffer and compares
 * the whole buffer. Because the work is in place, a step that needs the earlier bytes again takes
 * a copy first. Wrong key sizes are tested apart, through the error that the factories return.
 */
#include "libcrypto/oscipher/oscipher.h"

#include <gtest/gtest.h>

#include <vector>

namespace oscipher {
namespace {

using Data = std::vector<uint8_t>;

// Takes two digits at a time; an odd last digit would be dropped, since the loop needs a full
// pair.
Data hex(std::string_view text) {
  Data out;
  for (size_t i = 0; i + 1 < text.size(); i += 2)
    out.push_back(uint8_t(std::stoi(std::string(text.substr(i, 2)), nullptr, 16)));
  return out;
}
// Bytes that count up from first and wrap from 255 to 0, so that every position within 256 bytes
// differs.
Data counting(size_t n, uint8_t first = 0) {
  Data out(n);
  for (uint8_t& b : out) b = first++;
  return out;
}

// One block each, from the ciphers' standards.
TEST(BlockCiphers, GiveTheStandardsValues) {
  struct {
    const char* name;
    Made<BlockCipher> cipher;
    const char *plain, *sealed;
  } cases[] = {
      {"AES-128", NewAES(counting(16)), "00112233445566778899aabbccddeeff",
       "69c4e0d86a7b0430d8cdb78070b4c55a"},
      {"AES-256", NewAES(counting(32)), "00112233445566778899aabbccddeeff",
       "8ea2b7ca516745bfeafc49904b496089"},
      {"DES", NewDES(hex("133457799bbcdff1")), "0123456789abcdef", "85e813540f0ab405"},
      {"triple DES", NewTripleDES(hex("0123456789abcdef23456789abcdef01456789abcdef0123")),
       "5468652071756663", "a826fd8ce53b855f"},
  };
  for (auto& c : cases) {
    SCOPED_TRACE(c.name);
    ASSERT_TRUE(c.cipher);
    // The ivec starts as zeros, which change nothing when mixed into the first block. The chained
    // result is therefore the plain one-block value of the table.
    Data block = hex(c.plain), ivec(block.size());
    (*c.cipher)->encrypt(block, ivec.data());
    EXPECT_EQ(block, hex(c.sealed));
    EXPECT_EQ(ivec, block);  // the next one is chained to it
    // Decrypting needs the ivec that encrypting began with, not the one it left behind. Afterwards
    // it holds the ciphertext just read, ready for a next block.
    Data zero(block.size());
    (*c.cipher)->decrypt(block, zero.data());
    EXPECT_EQ(block, hex(c.plain));
    EXPECT_EQ(zero, hex(c.sealed));
  }
}

// In one call or in several: the chain runs on.
TEST(BlockCiphers, ChainFromCallToCall) {
  // 24 bytes are a valid key size for both: AES with 192 bits, and triple DES with three keys of
  // 8.
  for (auto& made : {NewAES, NewTripleDES}) {
    auto cipher = std::move(*made(counting(24)));
    // Each pass gets its own copy of the same ivec, because every call overwrites the one it is
    // given.
    Data whole = counting(96), parts = whole, iv1 = counting(cipher->size, 7), iv2 = iv1, iv3 = iv1;
    cipher->encrypt(whole, iv1.data());
    // Cuts must fall between blocks. 32 bytes are two blocks of 16 or four of 8, and the 48 used
    // below are three or six.
    cipher->encrypt(Buffer(parts).first(32), iv2.data());
    cipher->encrypt(Buffer(parts).subspan(32), iv2.data());
    EXPECT_EQ(parts, whole) << "blocks of " << cipher->size;
    cipher->decrypt(Buffer(whole).first(48), iv3.data());
    cipher->decrypt(Buffer(whole).subspan(48), iv3.data());
    EXPECT_EQ(whole, counting(96)) << "blocks of " << cipher->size;
  }
}

TEST(RC4, RunsOn) {
  auto stream = std::move(*NewRC4(hex("4b6579")));
  Data text = hex("506c61696e74657874");  // "Plaintext" under "Key"
  // Nine bytes, cut into four and five: a stream that began again at the second call would spoil
  // everything after the fourth byte.
  stream->mix(Buffer(text).first(4));
  stream->mix(Buffer(text).subspan(4));
  EXPECT_EQ(text, hex("bbf316e8d940af0ad3"));
}

TEST(AEADs, SealAndOpenAndNoticeEveryChange) {
  struct {
    const char* name;
    Seal alg;
    const char *key, *nonce, *said, *plain, *sealed;
  } cases[] = {
      {"ChaCha20", Seal::ChaCha20Poly1305,
       "808182838485868788898a8b8c8d8e8f909192939495969798999a9b9c9d9e9f",
       "070000004041424344454647", "50515253c0c1c2c3c4c5c6c7",
       "4c616469657320616e642047656e746c656d656e206f662074686520636c617373206f66202739393a204966204"
       "9"
       "20636f756c64206f6666657220796f75206f6e6c79206f6e652074697020666f7220746865206675747572652c2"
       "0"
       "73756e73637265656e20776f756c642062652069742e",
       "d31a8d34648e60db7b86afbc53ef7ec2a4aded51296e08fea9e2b5a736ee62d63dbea45e8ca9671282fafb69da9"
       "2"
       "728b1a71de0a9e060b2905d6a5b67ecd3b3692ddbd7f2d778b8c9803aee328091b58fab324e4fad675945585808"
       "b"
       "4831d7bc3ff4def08e4b7a9de576d26586cec64b61161ae10b594f09e26a7e902ecbd0600691"},
      {"its draft", Seal::ChaCha20Draft,
       "4290bcb154173531f314af57f3be3b5006da371ece272afa1b5dbdd1100a1007",
       "00000000cd7cf67be39c794a", "87e229d4500845a079c0", "86d09974840bded2a5ca",
       "e3e446f7ede9a19b62a4677dabf4e3d24b876bb284753896e1d6"},
      {"AES-GCM", Seal::AESGCM, "feffe9928665731c6d6a8f9467308308", "cafebabefacedbaddecaf888",
       "feedfacedeadbeeffeedfacedeadbeefabaddad2",
       "d9313225f88406e5a55909c5aff5269a86a7a9531534f7da2e4c303d8a318a721c3c0c95956809532fcf0e2449a"
       "6"
       "b525b16aedf5aa0de657ba637b39",
       "42831ec2217774244b7221b784d0d49ce3aa212f2c02a4e035c17e2329aca12e21d514b25466931c7d8f6a5aac8"
       "4"
       "aa051ba30b396a0aac973d58e0915bc94fbc3221a5db94fae95ae7121a47"},
  };
  for (auto& c : cases) {
    SCOPED_TRACE(c.name);
    auto aead = std::move(*newAEAD(c.alg, hex(c.key)));
    AEAD::Nonce nonce;
    std::ranges::copy(hex(c.nonce), nonce.begin());
    Data said = hex(c.said), message = hex(c.plain);
    // Makes room for the tag, which seal writes behind the ciphertext; the expected value thus
    // ends with the 16 bytes of the tag.
    message.resize(message.size() + AEAD::kTag);
    aead->seal(nonce, said, message);
    EXPECT_EQ(message, hex(c.sealed));

    // The first byte belongs to the ciphertext and the last to the tag, so both parts are shown to
    // be covered.
    for (size_t at : {size_t(0), message.size() - 1}) {
      // A failed open leaves its buffer worthless, so each attempt spoils a copy and message stays
      // sealed for the good one.
      Data changed = message;
      changed[at] ^= 1;
      EXPECT_FALSE(aead->open(nonce, said, changed));
    }
    Data other = said, copy = message;
    other[3] ^= 1;
    EXPECT_FALSE(aead->open(nonce, other, copy));
    EXPECT_TRUE(aead->open(nonce, said, message));
    // After opening, the tag's bytes still stand at the end and have to go before the comparison.
    message.erase(message.end() - AEAD::kTag, message.end());
    EXPECT_EQ(message, hex(c.plain));
  }
}

TEST(Keys, OfAWrongSizeAreRefused) {
  EXPECT_TRUE(is(NewAES(counting(20)).err(), ErrKeySize));
  EXPECT_TRUE(is(NewDES(counting(7)).err(), ErrKeySize));
  // Two keys of 8 bytes are not enough here: the short form of triple DES is refused, not extended
  // to 24.
  EXPECT_TRUE(is(NewTripleDES(counting(16)).err(), ErrKeySize));
  // RC4 takes keys of varying length, so both sides are tried: nothing at all, and one byte over
  // 256.
  EXPECT_TRUE(is(NewRC4({}).err(), ErrKeySize));
  EXPECT_TRUE(is(NewRC4(counting(257)).err(), ErrKeySize));
  EXPECT_TRUE(is(newAEAD(Seal::ChaCha20Poly1305, counting(16)).err(), ErrKeySize));
  EXPECT_TRUE(is(newAEAD(Seal::AESGCM, counting(20)).err(), ErrKeySize));
}

}  // namespace
}  // namespace oscipher
