// The MD5 of a stream's samples, which a FLAC file carries.
#pragma once

#include <openssl/evp.h>

#include <array>
#include <memory>
#include <span>

namespace zoruduzo::flac {

class MD5 {
 public:
  MD5() { EVP_DigestInit_ex(state_.get(), EVP_md5(), nullptr); }

  void add(std::span<const uint8_t> bytes) {
    EVP_DigestUpdate(state_.get(), bytes.data(), bytes.size());
  }
  // Of all bytes; nothing more can be added.
  std::array<uint8_t, 16> sum() {
    std::array<uint8_t, 16> sum = {};
    EVP_DigestFinal_ex(state_.get(), sum.data(), nullptr);
    return sum;
  }

 private:
  std::unique_ptr<EVP_MD_CTX, void (*)(EVP_MD_CTX*)> state_{EVP_MD_CTX_new(), EVP_MD_CTX_free};
};

}  // namespace zoruduzo::flac
