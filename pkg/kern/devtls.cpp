// The TLS device: a directory for each conversation, with the files that drive it.
//
// The device only protects records. A program opens tls/clone, which makes a conversation
// and becomes its ctl file, and names a connection there. It makes the handshake itself,
// through `hand`, loads the keys that come out of it and opens the way for others, who then
// use `data` like any connection.

#include "pkg/kern/devtls.h"

#include <algorithm>

#include "pkg/kern/devtab.h"
#include "pkg/kern/kern.h"

namespace kern {

constexpr size_t Statlen = 1023;  // most bytes of the status text

enum {
  tlsQencalgs = convQclonus + 1,
  tlsQhashalgs,
  tlsQconvdir,
  tlsQdata,
  tlsQctl,
  tlsQhand,
  tlsQstatus,
  tlsQstats,
};

static uint32_t shownperm(const TlsRec* tr, int type) {
  if (type == tlsQencalgs || type == tlsQhashalgs) return 0444;
  if (type <= tlsQconvdir) return 0555;
  const uint32_t perm = tr ? tr->perm : 0;
  return type == tlsQstatus || type == tlsQstats ? perm & 0444 : perm;
}

static Convtable<TlsRec>& tlsdevs() {
  static constexpr std::string_view names[] = {"", "#a",   "tls", "clone", "encalgs", "hashalgs",
                                               "", "data", "ctl", "hand",  "status",  "stats"};
  static auto& all = *new Convtable<TlsRec>{
      .names = names, .convdir = tlsQconvdir, .clonefirst = true, .most = 1024, .perm = shownperm};
  return all;
}

// ---- Open and close ----

static void claim(Chan& c, int omode) {  // under the table's lock
  const std::shared_ptr<TlsRec>& tr = tlsdevs().all[convCONV(c)];
  if (!tr) Error("must open connection using clone");
  Devpermcheck(tr->user, tr->perm, omode);
  if (convTYPE(c) == tlsQhand) openhand(*tr);
  tr->ref++;
  c.Aux = tr;
}

static ChanRef tlsopen(ChanRef c, int omode) {
  Openmode(omode);  // a bad mode must not count as an open file
  const int type = convTYPE(*c);
  const bool writable =
      type == convQclonus || type == tlsQctl || type == tlsQdata || type == tlsQhand;
  if (!writable && omode != OREAD) Error(Eperm);
  std::lock_guard lock(tlsdevs().mu);
  if (type == convQclonus)
    tlsdevs().clone(*c);
  else if (type > tlsQconvdir)
    claim(*c, omode);
  c->Iounit = type == tlsQdata ? Qiomaxatomic : type == tlsQhand ? MaxRecLen : 0;
  return Opened(std::move(c), omode);
}

static void tlsclose(Chan& c) {
  if (!(c.Flag & COPEN) || !c.Aux) return;
  TlsRec& tr = c.aux<TlsRec>();
  if (convTYPE(c) == tlsQhand) closehand(tr);
  if (tlsdevs().leave(c)) tlshangup(tr);
}

// ---- Control messages ----

static int versionof(std::string_view text) {
  const int64_t version = strtol(text);
  if (version < MinProtoVersion || version > MaxProtoVersion) Error("unsupported version");
  return int(version);
}

static void setchannel(TlsRec& tr, std::string_view fd, std::string_view version) {
  if (tr.c) Error(Einuse);
  const int v = versionof(version);
  tr.c = std::make_unique<Carrier>(tlsbuftochan(fd), &tr);
  tr.version = v;
  std::lock_guard state(tr.statelk);
  if (tr.state == SClosed) tr.state = SHandshake;
}

static void setsecret(TlsRec& tr, const std::vector<std::string>& args) {
  tr.in.next.reset();
  tr.out.next.reset();
  Secrets s = newsecrets(tr.version, args[1], args[2], args[4]);
  const bool isclient = strtol(args[3]) != 0;
  tr.in.next = std::move(isclient ? s.toclient : s.toserver);
  tr.out.next = std::move(isclient ? s.toserver : s.toclient);
}

static void opendata(TlsRec& tr) {
  if (!tr.in.sec || !tr.out.sec) Error("cipher must be configured before enabling data messages");
  std::lock_guard lock(tr.statelk);
  if (!(tr.state & (SHandshake | SOpen))) Error("cannot enable data messages");
  tr.state = SOpen;
  tr.opened = true;
}

static void sendclose(TlsRec& tr) {
  sendAlert(tr, ECloseNotify);
  tlsclosed(tr, SLClose);
}

static void control(TlsRec& tr, const std::vector<std::string>& args) {
  const std::string& word = args[0];
  auto usage = [&](size_t n, std::string_view text) {
    if (args.size() != n) Errorf("usage: {}", text);
  };
  auto needchannel = [&](std::string_view error) {
    if (!tr.c) Error(error);
  };
  constexpr std::string_view noalerts = "must set fd before sending alerts";

  std::unique_lock in(tr.in.seclock), out(tr.out.seclock);
  auto unlock = [&] {
    out.unlock();
    in.unlock();
  };
  if (word == "fd") {
    usage(3, "fd open-fd version");
    setchannel(tr, args[1], args[2]);
  } else if (word == "version") {
    usage(2, "version vers");
    needchannel("must set fd before version");
    if (tr.verset) Error("version already set");
    tr.version = versionof(args[1]);
    tr.verset = true;
  } else if (word == "secret") {
    usage(5, "secret hashalg encalg isclient secretdata");
    if (!tr.c || !tr.verset) Error("must set fd and version before secrets");
    setsecret(tr, args);
  } else if (word == "changecipher") {
    usage(1, "changecipher");
    if (!tr.out.next) Error("cannot change cipher spec without setting secret");
    unlock();
    constexpr uint8_t one[] = {1};
    tlsrecwrite(tr, RChangeCipherSpec, one);
  } else if (word == "opened") {
    usage(1, "opened");
    opendata(tr);
  } else if (word == "alert") {
    usage(2, "alert n");
    needchannel(noalerts);
    unlock();
    if (const int64_t code = strtol(args[1]); code != ECloseNotify)
      sendAlert(tr, code);
    else
      sendclose(tr);
  } else if (word == "hangup") {
    needchannel(noalerts);
    unlock();
    sendclose(tr);
  } else if (word == "debug") {
    tr.debug = args.size() != 2 || args[1] == "on";
  } else {
    Error(Ebadarg);
  }
}

// ---- What can be read and written ----

static std::string_view tlsstate(int state) {
  switch (state) {
    case SHandshake:
      return "Handshaking";
    case SOpen:
      return "Established";
    case SRClose:
      return "RemoteClosed";
    case SLClose:
      return "LocalClosed";
    case SAlert:
      return "Alerting";
    case SError:
      return "Errored";
    case SClosed:
      return "Closed";
    default:
      return "Unknown";
  }
}

static std::string status(TlsRec& tr) {
  std::scoped_lock in(tr.in.seclock);
  std::scoped_lock out(tr.out.seclock);
  std::string text =
      fmt::format("State: {}\nVersion: {:#x}\n", tlsstate(stateof(tr)), tr.version.load());
  auto show = [&](std::string_view kind, std::string_view way, const SecretRef& s) {
    if (s)
      text += fmt::format("{0}Enc{1}: {2}\n{0}Hash{1}: {3}\n", kind, way, s->encalg, s->hashalg);
  };
  show("", "In", tr.in.sec);
  show("New", "In", tr.in.next);
  show("", "Out", tr.out.sec);
  show("New", "Out", tr.out.next);
  if (tr.c) text += fmt::format("Chan: {}\n", tr.c->c->Path ? tr.c->c->Path->S : "<nil path>");
  return text.substr(0, Statlen);
}

static std::string stats(const TlsRec& tr) {
  return fmt::format("DataIn: {}\nDataOut: {}\nHandIn: {}\nHandOut: {}\n", tr.datain.load(),
                     tr.dataout.load(), tr.handin.load(), tr.handout.load());
}

void pdump(const TlsRec& tr, Bytes data, std::string_view tag) {
  if (!tr.debug) return;
  while (!data.empty()) {
    const Bytes part = data.first(std::min<size_t>(data.size(), 32));
    data = data.subspan(part.size());
    std::string line(tag);
    for (uint8_t b : part)
      line += b >= 0x20 && b < 0x7F ? fmt::format(" {}", char(b)) : fmt::format(" {:02x}", b);
    Pprint("{}{}\n", line, data.empty() ? "" : "...");
  }
}

static BlockRef tlsbread(Chan& c, int64_t n, int64_t offset) {
  switch (convTYPE(c)) {
    case tlsQdata:
      return readdata(c.aux<TlsRec>(), n);
    case tlsQhand:
      return readhand(c.aux<TlsRec>(), n);
    default:
      return Devbread(c, n, offset);
  }
}

static int64_t tlsread(Chan& c, Buffer buf, int64_t offset) {
  if (Isdir(c)) return Devdirread(c, buf, {}, convgen<tlsdevs>);
  switch (convTYPE(c)) {
    case tlsQencalgs:
      return Readstr(offset, buf, Algnames(tlsencrypttab));
    case tlsQhashalgs:
      return Readstr(offset, buf, Algnames(tlshashtab));
    case tlsQctl:
      return Readstr(offset, buf, std::to_string(convCONV(c)));
    case tlsQstatus:
      return Readstr(offset, buf, status(c.aux<TlsRec>()));
    case tlsQstats:
      return Readstr(offset, buf, stats(c.aux<TlsRec>()));
    case tlsQdata:
    case tlsQhand:
      return Readblist(tlsbread(c, std::ssize(buf), offset).get(), buf, 0);
    default:
      Error(Ebadusefd);
  }
}

static int64_t tlswrite(Chan& c, Bytes data, int64_t) {
  const int type = convTYPE(c);
  if (type != tlsQctl && type != tlsQdata && type != tlsQhand) Error(Ebadusefd);
  TlsRec& tr = c.aux<TlsRec>();
  if (type == tlsQctl) {
    const Secretcmd message(data);
    if (message.F.empty()) Error("short control request");
    control(tr, message.F);
  } else {
    const bool hand = type == tlsQhand;
    std::atomic<int64_t>& sent = hand ? tr.handout : tr.dataout;
    try {
      tlsrecwrite(tr, hand ? RHandshake : RApplication, data);
    } catch (const Ktaken& e) {
      sent += e.Taken;
      throw;
    }
    sent += std::ssize(data);
  }
  return std::ssize(data);
}

const Dev tlsdevtab = {
    .Dc = 'a',
    .Name = "tls",
    .Gen = convgen<tlsdevs>,
    .Attach = convattach<'a'>,
    .Open = tlsopen,
    .Close = tlsclose,
    .Read = tlsread,
    .Bread = tlsbread,
    .Write = tlswrite,
    .Wstat = convwstat<tlsdevs>,
};

}  // namespace kern
