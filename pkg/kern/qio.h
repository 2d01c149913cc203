// Blocks and queues: the kernel's data path.
//
// A block is a buffer with room in front of and behind its data, so that
// protocol layers add headers without copying. A queue carries blocks between
// tasks: readers sleep while it is empty, writers while it holds more than its
// limit, and closing it wakes both.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "pkg/kern/lock.h"

namespace kern {

using Bytes = std::span<const uint8_t>;
using Buffer = std::span<uint8_t>;

inline constexpr int64_t Maxatomic = 65536;         // most bytes in one block of a write
inline constexpr int64_t Qiomaxatomic = Maxatomic;  // the I/O unit of queue-backed files

struct Block;
struct Freeblist {
  void operator()(Block* first) const;
};
// Owns a block and those that follow it.
using BlockRef = std::unique_ptr<Block, Freeblist>;

struct Block {
  BlockRef Next;
  int64_t Rp;  // the data is Base[Rp, Wp)
  int64_t Wp;
  int64_t Lim;    // bytes of the buffer
  uint8_t* Base;  // owned by the block

  int64_t length() const { return Wp - Rp; }
  Buffer data() { return {Base + Rp, size_t(Wp - Rp)}; }
  Buffer room() { return {Base + Wp, size_t(Lim - Wp)}; }
};

BlockRef Allocb(int64_t size);  // room for size bytes of data, uninitialised
int64_t Blocklen(const Block* list);
// Room for size more bytes in front of the data (size >= 0), or -size behind it.
BlockRef Padblock(BlockRef b, int64_t size);
// Cuts the last n bytes off b and returns them, with what follows; the smaller part is copied.
BlockRef splitblock(BlockRef& b, int64_t n);
// The first n bytes made contiguous in the first block; none when there are fewer.
BlockRef Pullupblock(BlockRef list, int64_t n);
// Removes up to n bytes from the front; the number removed.
int64_t Pullblock(BlockRef& list, int64_t n);
// Copies the data from byte `from` on into buf; the number copied.
int64_t Readblist(const Block* list, Buffer buf, int64_t from);

// Blocks alive now; equal before and after whatever leaks none.
extern std::atomic<int64_t> liveblocks;

enum QueueState {
  Qstarve = 1,  // a reader found it empty
  Qmsg = 2,     // a write is one message, a read takes at most one
  Qclosed = 4,
  Qflow = 8,       // writers must wait
  Qcoalesce = 16,  // a read gathers several blocks
};

struct Queue {
  Lock Lk;  // guards all up to Err; never held over a wakeup
  int State;
  int64_t Dlen = 0;  // bytes of data queued
  uint32_t Rp = 0;   // running totals of bytes allocated: taken out, put in
  uint32_t Wp = 0;
  int64_t Limit;
  int64_t Inilim;
  bool Noblock = false;  // writers never wait: what does not fit is dropped
  int Eof = 0;           // ends of file given since it was closed
  BlockRef Bfirst;
  Block* Blast = nullptr;
  std::string Err;  // of a closed queue

  QLock Rlock;  // readers are served one at a time
  Rendez Rr;
  QLock Wlock;
  Rendez Wr;
};

std::unique_ptr<Queue> Qopen(int64_t limit, int mode);  // mode: 0, Qmsg or Qcoalesce

// These wait, and raise the queue's error when it is closed. An end of file is
// an empty result.
BlockRef Qbread(Queue& q, int64_t n);
int64_t Qread(Queue& q, Buffer buf);
int64_t Qbwrite(Queue& q, BlockRef list, bool wait = true);  // without: goes over the limit
int64_t Qwrite(Queue& q, Bytes data);
// Only waits, until a write would find room or an error.
void Qroom(Queue& q);

// These never wait and need no process. They return the bytes queued; Qpass and
// Qproduce -1 when the queue is full.
int64_t Qiwrite(Queue& q, Bytes data);
int64_t Qpass(Queue& q, BlockRef list);
int64_t Qproduce(Queue& q, Bytes data);

int64_t Qdiscard(Queue& q, int64_t n);
void Qflush(Queue& q);
void Qclose(Queue& q);                                  // drops the data
void Qhangup(Queue& q, std::string_view message = {});  // the data can still be read
void Qreopen(Queue& q);
void Qnoblock(Queue& q, bool on);
bool Qisclosed(Queue& q);
int64_t Qlen(Queue& q);
bool Qcanread(Queue& q);

}  // namespace kern
