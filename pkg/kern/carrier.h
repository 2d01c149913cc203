// What the TLS device #a and the SSL device #D share: the handling of keys, and the channel
// that carries records.
//
// No key stays in memory behind its last use. Whatever holds one wipes it at its end.
#pragma once

#include <openssl/crypto.h>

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

// The names of a table, with blanks between them.
template <class Table>
std::string Algnames(const Table& table) {
  std::string all;
  for (const auto& row : table) all.append(all.empty() ? "" : " ").append(row.name);
  return all;
}

// ---- The carrying channel ----

// "interrupted", from a write to a conversation that has taken this much of the data: it is
// on its way, and must not be written again.
struct Ktaken : Kerror {
  int64_t Taken;
};

// Takes up to n bytes of the first block off a list.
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

}  // namespace kern
