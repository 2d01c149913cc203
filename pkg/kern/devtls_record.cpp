// The records of a TLS conversation.
//
// There is no task that reads: whoever wants data or a handshake message reads records
// until there is some, and hands on what is for others. Handshake messages wait in a queue.
// When its reader does not come, who reads data waits for room too, but holds no lock, so
// the reader of the queue always gets through.
//
// A note may end any wait. A record is taken off the channel only when all of it is there,
// and what was sealed is kept until the channel has it, so the stream of records goes on.
//
// Nobody who reads ever waits until the peer reads: a peer might refuse. So its answers to
// the peer are left to whoever is writing, or written as far as there is room.

#include <algorithm>
#include <array>
#include <cstring>
#include <functional>

#include "base/bytes.h"
#include "pkg/kern/devtls.h"
#include "pkg/kern/kern.h"

namespace kern {

// ---- Alerts ----

namespace {
enum {
  EUnexpectedMessage = 10,
  ERecordOverflow = 22,
  EIllegalParameter = 47,
  EProtocolVersion = 70,
  EUserCanceled = 90,
  ENoRenegotiation = 100,
  EUnrecognizedName = 112,
};

struct TlsErrs {
  int err;  // our code; what is sent depends on the version
  uint8_t sslerr, tlserr;
  bool fatal;
  std::string_view msg;
};
}  // namespace

static constexpr TlsErrs tlserrs[] = {
    {ECloseNotify, 0, 0, false, "close notify"},
    {EUnexpectedMessage, 10, 10, true, "unexpected message"},
    {EBadRecordMac, 20, 20, true, "bad record mac"},
    {21, 47, 21, true, "decryption failed"},
    {ERecordOverflow, 47, 22, true, "record too long"},
    {30, 30, 30, true, "decompression failed"},
    {40, 40, 40, true, "could not negotiate acceptable security parameters"},
    {41, 41, 46, true, "no appropriate certificate available"},
    {42, 42, 42, true, "corrupted or invalid certificate"},
    {43, 43, 43, true, "unsupported certificate type"},
    {44, 44, 44, true, "revoked certificate"},
    {45, 45, 45, true, "expired certificate"},
    {46, 46, 46, true, "unacceptable certificate"},
    {EIllegalParameter, 47, 47, true, "illegal parameter"},
    {48, 40, 48, true, "unknown certificate authority"},
    {49, 40, 49, true, "access denied"},
    {EDecodeError, 47, 50, true, "error decoding message"},
    {51, 47, 51, true, "error decrypting message"},
    {60, 40, 60, true, "export restriction violated"},
    {EProtocolVersion, 47, 70, true, "protocol version not supported"},
    {71, 40, 71, true, "stronger security routines required"},
    {80, 40, 80, true, "internal error"},
    {EUserCanceled, 0, 90, false, "handshake canceled by user"},
    {ENoRenegotiation, 10, 100, false, "no renegotiation"},
};

static const TlsErrs* alertof(int64_t code) {
  auto row = std::ranges::find(tlserrs, code, &TlsErrs::err);
  return row == std::end(tlserrs) ? nullptr : row;
}

// ---- States ----

static void checkstate(TlsRec& tr, bool ishand, int ok) {
  std::lock_guard lock(tr.statelk);
  if (tr.state & ok) return;
  if (tr.state & (SRClose | SLClose | SClosed)) Error(Etlshungup);
  if (tr.state & (SAlert | SError)) Error(ishand && !tr.err.empty() ? tr.err : Etls);
  Error("tls improperly configured");
}

static bool tlsSetState(TlsRec& tr, int state, int from) {
  std::lock_guard lock(tr.statelk);
  if (!(tr.state & from)) return false;
  tr.state = state;
  return true;
}

static std::shared_ptr<Queue> handqueue(TlsRec& tr) {
  std::lock_guard lock(tr.hqlock);
  return tr.handq;
}

// News for the reader of `hand`, if there is one with room for it.
static void alertHand(TlsRec& tr, std::string_view msg) {
  auto q = handqueue(tr);
  if (!q) return;
  std::string notice = char(RAlert) + std::string(msg) + '\0';
  Qproduce(*q, base::bytesof(notice));
}

// Only the first failure counts. It reaches everybody who reads `hand`, or will.
static void tlsError(TlsRec& tr, std::string_view msg) {
  trace(tr, "tlsError {}\n", msg);
  {
    std::lock_guard lock(tr.statelk);
    if (std::exchange(tr.state, SError) == SError) return;
    tr.err = Kstrcpy(msg, ERRMAX);
  }
  if (auto q = handqueue(tr)) Qhangup(*q, msg);
}

void tlsclosed(TlsRec& tr, TlsState by) {
  {
    std::lock_guard lock(tr.statelk);
    if (tr.state & (SOpen | SHandshake))
      tr.state = by;
    else if ((tr.state | by) == (SRClose | SLClose))
      tr.state = SClosed;
  }
  alertHand(tr, "close notify");
}

// ---- Sending ----

// Seals one record; a change of cipher is the last one of the old cipher.
static BlockRef seal(TlsRec& tr, RecordType type, Bytes data) {
  TlsOneWay& out = tr.out;
  std::lock_guard lock(out.seclock);
  if (type == RChangeCipherSpec && !out.next) Error("change cipher without a new cipher");
  const size_t front = out.sec ? out.sec->front : 0, behind = out.sec ? out.sec->behind : 0;

  BlockRef b = Allocb(int64_t(RecHdrLen + front + data.size() + behind));
  Buffer record = b->room();
  record[0] = type;
  base::putbe(&record[1], uint16_t(tr.version));
  base::putbe(&record[3], uint16_t(data.size()));
  if (!data.empty()) std::memcpy(&record[RecHdrLen + front], data.data(), data.size());
  b->Wp += int64_t(out.sec ? out.sec->seal(out.seq++, record) : RecHdrLen + data.size());

  if (type == RChangeCipherSpec) {
    out.sec = std::move(out.next);
    out.seq = 0;
  }
  return b;
}

// Writes as far as there is room, and drops errors; false when there was none. A process
// made for it does this: it never waits, and the caller's notes are not used up.
static bool withoutwaiting(const Carrier& carrier, const std::function<void()>& write) {
  struct Stand {
    Stand(Proc& with) { Setproc(&with); }
    ~Stand() { Setproc(caller); }
    Proc* const caller = up;
  };
  const auto hasty = Newproc();
  hasty->Quiesce = true;
  // For the answer of a file server the caller waits.
  const bool asks = carrier.served();
  base::Err err;
  {
    Stand stand(asks ? *up : *hasty);
    err = Waserrorfn(write);
  }
  if (err.text() != Eintr) return true;
  if (asks) Procinterrupt(*up);  // for the caller's next wait
  return asks;
}

// Sends the answer that waits, unless somebody writes, who then does it.
static bool sayanswer(TlsRec& tr) {
  bool said = true;
  while (tr.answer && tr.out.io.try_lock()) {
    std::lock_guard io(tr.out.io, std::adopt_lock);
    const uint16_t alert = tr.answer.exchange(0);
    if (!alert) continue;
    uint8_t body[2];
    base::putbe(body, alert);
    said = withoutwaiting(*tr.c, [&] {
      tr.c->flush();
      tr.c->send(seal(tr, RAlert, body));
    });
  }
  return said;
}

namespace {
// The right to write records.
class Writing {
 public:
  explicit Writing(TlsRec& tr) : tr_(tr), io_(Eqlock(tr.out.io)) {}
  ~Writing() {
    io_.unlock();
    sayanswer(tr_);
  }

 private:
  TlsRec& tr_;
  std::unique_lock<QLock> io_;
};
}  // namespace

void tlsrecwrite(TlsRec& tr, RecordType type, Bytes data) {
  const bool ishand = type != RApplication;
  const int ok = type == RApplication ? SOpen : SOpen | SHandshake | SRClose;
  const size_t size = data.size();
  Writing writing(tr);
  trace(tr, "send {}\n", data.size());
  pdump(tr, data, "sent:");
  do {
    checkstate(tr, ishand, ok);
    auto onchannel = [&](auto write) {
      try {
        write();
      } catch (const Kerror& e) {
        if (e.Text != Eintr) {
          tlsError(tr, "channel error");
          throw;
        }
        // It may have taken the record all the same, and then the next one can follow.
        if (tr.c->unsent() || data.empty()) throw Ktaken{e, int64_t(size - data.size())};
      }
    };
    onchannel([&] { tr.c->flush(); });
    const Bytes piece = data.first(std::min(data.size(), size_t(MaxRecLen)));
    data = data.subspan(piece.size());
    BlockRef record = seal(tr, type, piece);
    onchannel([&] { tr.c->send(std::move(record)); });
  } while (!data.empty());
}

void sendAlert(TlsRec& tr, int64_t code) {
  trace(tr, "sendAlert {}\n", code);
  const TlsErrs* row = alertof(code);
  const bool fatal = !row || row->fatal;
  const uint8_t sent = !row ? uint8_t(code) : tr.version == SSL3Version ? row->sslerr : row->tlserr;
  const uint8_t alert[] = {uint8_t(fatal ? 2 : 1), sent};
  if (!fatal) {
    Quietly([&] { tlsrecwrite(tr, RAlert, alert); });
    return;
  }
  if (tlsSetState(tr, SAlert, SOpen | SHandshake | SRClose)) {
    tr.answer = base::be<uint16_t>(alert);
    sayanswer(tr);
  }
  tlsError(tr, row ? row->msg : "tls unknown alert");
}

// ---- Receiving ----

// Ends the conversation because of what the peer has sent.
[[noreturn]] static void rcvError(TlsRec& tr, int code, std::string_view msg) {
  trace(tr, "rcvError: {}\n", msg);
  sendAlert(tr, code);
  Error(tr.opened ? Etls : msg);
}

[[noreturn]] static void rcvAlert(TlsRec& tr, int code) {
  const TlsErrs* row = alertof(code);
  const std::string_view text = row ? row->msg : "unknown error";
  trace(tr, "rcvAlert: {}\n", text);
  tlsError(tr, text);
  Error(tr.opened ? Etls : text);
}

static void alerted(TlsRec& tr, Bytes body) {
  if (body.size() != 2) rcvError(tr, EDecodeError, "invalid alert");
  const int level = body[0], code = body[1];
  if (level == 2) rcvAlert(tr, code);
  if (level != 1) rcvError(tr, EIllegalParameter, "invalid alert fatal code");
  switch (code) {
    case ECloseNotify:
      tlsclosed(tr, SRClose);
      Error(tr.opened ? Etlshungup : "close notify");
    case EUserCanceled:
    case ENoRenegotiation:
      return alertHand(tr, alertof(code)->msg);
    case EUnrecognizedName:
      return;
    default:
      rcvError(tr, EIllegalParameter, "invalid alert code");
  }
}

static void changecipher(TlsRec& tr, Bytes body) {
  if (body.size() != 1 || body[0] != 1) rcvError(tr, EDecodeError, "invalid change cipher spec");
  {
    std::lock_guard lock(tr.in.seclock);
    if (tr.in.next) {
      tr.in.sec = std::move(tr.in.next);
      tr.in.seq = 0;
      return;
    }
  }
  rcvError(tr, EUnexpectedMessage, "unexpected change cipher spec");
}

// Queues a message for the reader of `hand`. Where there is none, the peer hears that no
// handshake will follow.
static void handshake(TlsRec& tr, BlockRef message) {
  if (auto q = handqueue(tr))
    if (Quietly([&] { Qbwrite(*q, std::move(message), false); })) return;
  if (!tr.verset || tr.version == SSL3Version || tr.deaf) return;
  uint16_t none = 0;
  tr.answer.compare_exchange_strong(none, 1 << 8 | ENoRenegotiation);
  if (!sayanswer(tr)) tr.deaf = true;
}

// Takes the protection off, and leaves the data in the block.
static void unprotect(TlsRec& tr, Block& b) {
  Secret::Opened opened;
  {
    std::lock_guard lock(tr.in.seclock);
    if (!tr.in.sec) {
      b.Rp += RecHdrLen;
      return;
    }
    opened = tr.in.sec->open(tr.in.seq++, b.data());
  }
  if (!opened.decrypted.empty()) {
    trace(tr, "decrypted {}\n", opened.decrypted.size());
    pdump(tr, opened.decrypted, "decrypted:");
  }
  if (opened.alert) rcvError(tr, opened.alert, opened.why);
  b.Rp = opened.data.data() - b.Base;
  b.Wp = b.Rp + std::ssize(opened.data);
}

// Reads a record and deals with it; in.io is held.
static void tlsrecread1(TlsRec& tr) {
  constexpr int SSL2ClientHello = 1, HSSL2ClientHello = 9;
  auto need = [&](int64_t n) {
    Buffer bytes = tr.c->need(n);
    trace(tr, "ensure read {}\n", tr.c->waiting());
    return bytes;
  };

  std::array<uint8_t, RecHdrLen> header;
  std::ranges::copy(need(RecHdrLen), header.begin());
  int type = header[0], version = base::be<uint16_t>(&header[1]);
  int64_t length = base::be<uint16_t>(&header[3]);
  const bool oldest = tr.handin == 0 && type & 0x80;
  if (oldest) {
    // The first message may be one that all old servers understand.
    length = (base::be<uint16_t>(&header[0]) & 0x7FFF) - 3;
    type = header[2];
    version = base::be<uint16_t>(&header[3]);
    if (type != SSL2ClientHello || length < 22)
      rcvError(tr, EProtocolVersion, "invalid initial SSL2-like message");
  }
  if (version != tr.version &&
      (tr.verset || version < MinProtoVersion || version > MaxProtoVersion)) {
    rcvError(tr, EProtocolVersion,
             fmt::format("devtls expected ver={:x}{}, saw (len={}) type={:x} ver={:x} '{}'",
                         tr.version.load(), tr.verset ? "/set" : "", length, type, version,
                         cstr(base::textof(header))));
  }
  if (length <= 0 || length > MaxCipherRecLen)
    rcvError(tr, ERecordOverflow, fmt::format("bad record message length {}", length));
  need(RecHdrLen + length);

  // From here on nothing waits: the record is off the channel.
  BlockRef b = tr.c->take(RecHdrLen + length);
  trace(tr, "consumed {} header\n", RecHdrLen);
  trace(tr, "consumed unprocessed {}\n", length);
  unprotect(tr, *b);
  if (oldest) {
    const uint32_t size = uint32_t(b->length()) + 3;
    b = Padblock(std::move(b), 8);
    const uint8_t front[] = {
        RHandshake,    HSSL2ClientHello, uint8_t(size >> 16),   uint8_t(size >> 8),
        uint8_t(size), SSL2ClientHello,  uint8_t(version >> 8), uint8_t(version)};
    std::ranges::copy(front, b->data().begin());
    return handshake(tr, std::move(b));
  }
  switch (type) {
    case RChangeCipherSpec:
      return changecipher(tr, b->data());
    case RAlert:
      return alerted(tr, b->data());
    case RHandshake:
      if (b->length() == 0) return;
      b = Padblock(std::move(b), 1);
      b->data()[0] = RHandshake;
      return handshake(tr, std::move(b));
    case RApplication:
      if (!tr.opened)
        rcvError(tr, EUnexpectedMessage, "application message received before handshake completed");
      if (b->length()) tr.processed = std::move(b);
      return;
    default:
      rcvError(tr, EIllegalParameter, fmt::format("invalid record message {:#x}", type));
  }
}

static void tlsrecread(TlsRec& tr) {
  try {
    tlsrecread1(tr);
  } catch (const Kerror& e) {
    if (e.Text != Eintr) tlsError(tr, "channel error");
    throw;
  }
}

BlockRef readdata(TlsRec& tr, int64_t n) {
  BlockRef data;
  for (bool room = false; !data; room = true) {
    // Without room for handshake messages no record is read, since it may be one.
    if (room)
      if (auto q = handqueue(tr)) Qroom(*q);
    auto io = Eqlock(tr.in.io);
    checkstate(tr, false, SOpen);
    if (!tr.processed && room) tlsrecread(tr);
    if (tr.processed) data = qgrab(tr.processed, n);
  }
  trace(tr, "consumed processed {}\n", data->length());
  pdump(tr, data->data(), "consumed:");
  tr.datain += data->length();
  return data;
}

// Until there is application data, only the reader of `hand` reads records.
BlockRef readhand(TlsRec& tr, int64_t n) {
  auto reader = Eqlock(tr.hqread);
  const auto q = handqueue(tr);
  auto mustread = [&] { return !tr.opened && !Qcanread(*q); };
  for (;;) {
    checkstate(tr, true, SOpen | SHandshake | SLClose);
    if (tr.hprocessed) break;
    if (mustread()) {
      auto io = Eqlock(tr.in.io);
      if (mustread()) tlsrecread(tr);
      continue;
    }
    BlockRef message = Qbread(*q, Maxatomic);
    if (!message) continue;
    const uint8_t kind = message->data()[0];
    message->Rp++;
    if (kind == RAlert) Error(base::textof(message->data()));
    tr.hprocessed = std::move(message);
    break;  // also when the conversation has ended behind it
  }
  BlockRef data = qgrab(tr.hprocessed, n);
  tr.handin += data->length();
  return data;
}

// ---- Open and closed ----

void openhand(TlsRec& tr) {
  std::lock_guard lock(tr.hqlock);
  if (tr.handq) Error(Einuse);
  tr.handq = Qopen(2 * MaxCipherRecLen, 0);
}

void closehand(TlsRec& tr) {
  tr.hprocessed.reset();  // nobody reads any more
  std::shared_ptr<Queue> q;
  {
    std::lock_guard lock(tr.hqlock);
    q = std::move(tr.handq);
  }
  Qclose(*q);
}

void tlshangup(TlsRec& tr) {
  if (tr.c) {
    const bool open = stateof(tr) & (SOpen | SHandshake | SRClose);
    auto goodbye = [&] { open ? sendAlert(tr, ECloseNotify) : tr.c->flush(); };
    // A slow peer gets all of it, but nobody who was killed waits for one that does not read.
    if (open && up->Deadline.load() == Never)
      goodbye();
    else
      withoutwaiting(*tr.c, goodbye);
  }
  tlsSetState(tr, SClosed, ~0);
  tr.processed.reset();
  tr.c.reset();
  for (TlsOneWay* way : {&tr.in, &tr.out}) {
    way->sec.reset();
    way->next.reset();
  }
}

}  // namespace kern
