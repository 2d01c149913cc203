// A conversation of the TLS device: its state, and the records that it sends and receives.
//
// Lock order: hqread, in.io, in.seclock, out.io, out.seclock, and inside them all statelk
// and hqlock. Only the first and the io locks are held over waits, for the carrying channel
// or for a message, so they are taken with Eqlock. Control messages take in.seclock and then
// out.seclock, and leave both before they send anything.
#pragma once

#include <atomic>
#include <memory>
#include <string>

#include "pkg/kern/carrier.h"
#include "pkg/kern/convtable.h"
#include "pkg/kern/error.h"
#include "pkg/kern/tlssuite.h"

namespace kern {

// Each is a bit: what may be done in several states names them all.
enum TlsState {
  SHandshake = 1,  // there is a channel
  SOpen = 2,       // application data may pass
  SRClose = 4,     // the peer has said that it is done
  SLClose = 8,     // we have
  SAlert = 32,     // a fatal alert is being sent
  SError = 64,
  SClosed = 128,  // no channel yet, or all is over
};

struct TlsOneWay {
  QLock io;  // one task at a time receives records, and one sends them

  QLock seclock;  // guards the rest
  uint64_t seq = 0;
  SecretRef sec;   // in force; without one, records pass in the clear
  SecretRef next;  // in force after the next change of cipher
};

struct TlsRec : Owned {
  // Set once, before the state leaves SClosed; gone with the last close.
  std::unique_ptr<Carrier> c;

  // Changed under both seclocks.
  std::atomic<int> version = 0;
  std::atomic<bool> verset = false;  // peers must use this version
  std::atomic<bool> opened = false;  // there may be application data
  std::atomic<bool> debug = false;

  std::atomic<int64_t> handin = 0, handout = 0, datain = 0, dataout = 0;

  Lock statelk;  // guards state and err
  int state = SClosed;
  std::string err;  // of the first failure

  TlsOneWay in, out;
  BlockRef processed;  // received data that nobody has read, under in.io

  // What the reader of records has to say to the peer: an alert's two bytes, or 0. It is
  // sent at once, or by whoever writes just now when he is done.
  std::atomic<uint16_t> answer = 0;
  std::atomic<bool> deaf = false;  // the peer does not read, so it gets no more refusals

  Lock hqlock;                   // guards the pointer
  std::shared_ptr<Queue> handq;  // messages for the reader of `hand`, while that is open
  QLock hqread;                  // one reader at a time
  BlockRef hprocessed;           // the message that it is in the middle of, under hqread
};

inline int stateof(TlsRec& tr) {
  std::lock_guard lock(tr.statelk);
  return tr.state;
}

// The error that a failed conversation gives those who are not told more.
inline constexpr std::string_view Etls = "tls error", Etlshungup = "tls hungup";

BlockRef readdata(TlsRec& tr, int64_t n);  // at least one byte, at most n
BlockRef readhand(TlsRec& tr, int64_t n);
// Sends data in as many records as it takes; none gets between them.
void tlsrecwrite(TlsRec& tr, RecordType type, Bytes data);
// Sends an alert by the code that it has in TLS, if it can be sent. A fatal one ends the
// conversation.
void sendAlert(TlsRec& tr, int64_t code);
inline constexpr int ECloseNotify = 0;
void tlsclosed(TlsRec& tr, TlsState by);  // one side has said that it is done

void openhand(TlsRec& tr);  // raises when somebody has it open
void closehand(TlsRec& tr);
void tlshangup(TlsRec& tr);  // the last close: says goodbye and forgets all keys

template <class... A>
void trace(const TlsRec& tr, fmt::format_string<A...> format, A&&... args) {
  if (tr.debug) Pprint(format, std::forward<A>(args)...);
}

// Shows bytes, 32 a line.
void pdump(const TlsRec& tr, Bytes data, std::string_view tag);

}  // namespace kern
