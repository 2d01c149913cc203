// Control messages that carry keys, and the channel that carries records.
//
// A record that is cut short makes everything after it unreadable, so a note may end a
// wait but never a record. What was received before the note waits for the next reader,
// and what the channel did not take waits for the next writer.

#include "pkg/kern/carrier.h"

#include <algorithm>

#include "base/once.h"
#include "pkg/kern/devtab.h"
#include "pkg/kern/kern.h"
#include "pkg/kern/tlssuite.h"

namespace kern {

void (*prng)(Buffer buf) = Randomread;

static void wipe(std::string& text) { OPENSSL_cleanse(text.data(), text.capacity()); }

Secretcmd::~Secretcmd() {
  wipe(Buf);
  for (std::string& word : F) wipe(word);
}

static int digit64(char c) {
  if (c >= 'A' && c <= 'Z') return c - 'A';
  if (c >= 'a' && c <= 'z') return c - 'a' + 26;
  if (c >= '0' && c <= '9') return c - '0' + 52;
  return c == '+' ? 62 : c == '/' ? 63 : -1;
}

Secretbytes dec64(std::string_view text) {
  Secretbytes out;
  out.reserve(text.size() * 3 / 4 + 1);
  uint32_t bits = 0;
  int n = 0;  // bits that no byte has yet
  for (char c : text) {
    const int digit = digit64(c);
    if (digit < 0) continue;
    bits = bits << 6 | uint32_t(digit);
    n += 6;
    if (n < 8) continue;
    n -= 8;
    out.push_back(uint8_t(bits >> n));
  }
  return out;
}

ChanRef tlsbuftochan(std::string_view fd) {
  const int64_t n = strtol(fd);
  if (n < 0) Error(Ebadarg);
  return Fdtochan(n, ORDWR, true);
}

// ---- The carrying channel ----

BlockRef qgrab(BlockRef& b, int64_t n) {
  BlockRef rest = b->length() > n ? splitblock(b, b->length() - n) : std::move(b->Next);
  return std::exchange(b, std::move(rest));
}

static Lock carrierlock;
namespace {
struct Carriers : std::vector<const Carrier*> {};  // in the order in which they were made
}  // namespace
static Carriers& carriers() { return base::sole<Carriers>(); }  // under carrierlock

Carrier::Carrier(ChanRef channel, const void* conversation, bool advances)
    : c(std::move(channel)), conversation_(conversation), advances_(advances) {
  std::lock_guard lock(carrierlock);
  auto& all = carriers();
  const Chan* at = c.get();
  while (at->Aux) {
    if (at->Aux.get() == conversation_) Error(Ebadusefd);
    auto next = std::ranges::find(all.rbegin(), all.rend(), at->Aux.get(), &Carrier::conversation_);
    if (next == all.rend()) break;
    at = (*next)->c.get();
  }
  served_ = Device(*at).Dc == 'M';
  all.push_back(this);
}

Carrier::~Carrier() {
  std::lock_guard lock(carrierlock);
  std::erase(carriers(), this);
}

// How many of so many bytes the channel moves in one step. Of several steps the later ones
// may wait, and when a note ends that, nobody knows how far the first ones have come.
static int64_t atonce(const Chan& c, int64_t n) {
  return c.Iounit ? std::min<int64_t>(n, c.Iounit) : n;
}

Buffer Carrier::need(int64_t n) {
  int64_t have = 0;
  Block* last = nullptr;
  BlockRef* end = &received_;
  auto toend = [&] {
    for (; *end; end = &(*end)->Next) {
      last = end->get();
      have += last->length();
    }
  };
  toend();
  while (have < n) {
    BlockRef more = Device(*c).Bread(*c, atonce(*c, MaxCipherRecLen + RecHdrLen), 0);
    const int64_t size = Blocklen(more.get());
    if (size == 0) Error(Ehungup);
    // Blocks are as large as what was asked for. A peer that sends single bytes must not
    // fill the memory with them.
    if (last && std::ssize(last->room()) >= size) {
      last->Wp += Readblist(more.get(), last->room(), 0);
      have += size;
    } else {
      *end = std::move(more);
      toend();
    }
  }
  received_ = Pullupblock(std::move(received_), n);
  return received_->data().first(size_t(n));
}

BlockRef Carrier::take(int64_t n) {
  need(n);
  return qgrab(received_, n);
}

void Carrier::flush() {
  if (unsent_ && Device(*c).Dc == '|') {
    if (advances_) c->Offset += unsent_->length();
    Pipepass(*c, std::move(unsent_));
  }
  auto sent = [&](int64_t n) {
    if (advances_) c->Offset += n;
    unsent_->Rp += n;
    if (unsent_->length() == 0) unsent_.reset();
  };
  while (unsent_) {
    const Bytes piece = unsent_->data().first(size_t(atonce(*c, unsent_->length())));
    int64_t n;
    try {
      n = Device(*c).Write(*c, piece, advances_ ? c->Offset.load() : 0);
    } catch (const Ktaken& e) {
      sent(e.Taken);
      Procinterrupt(*up);  // as from a pipe: the next record does not wait either
      throw;
    }
    sent(n);
    if (n < std::ssize(piece)) Error(Eintr);
  }
}

void Carrier::send(BlockRef record) {
  unsent_ = std::move(record);
  flush();
}

}  // namespace kern
