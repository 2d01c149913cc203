// For tests of the security devices: keys and bytes as texts.
#pragma once

#include <openssl/evp.h>

#include <string>

#include "pkg/kern/files_test.h"
#include "pkg/kern/tlsrec.h"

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

}  // namespace kern
