// The network: Plan 9 conversations carried by the host's sockets.
//
// Opening net/tcp/clone gives a conversation: a directory of files about one
// connection. "connect" written to its ctl dials, "announce" takes calls, and each
// open of listen waits for one call and gives it as a conversation of its own. The
// conversation is free again when the last ctl and data file is closed. net/cs turns
// "tcp!host!service" into the clone file to open and the address to write.
//
// A conversation's lock guards its fields and is never held over a wait: whoever
// waits keeps the socket by a reference of its own. Lock order: the protocol's lock,
// then a conversation's.

#include <algorithm>
#include <cerrno>
#include <charconv>

#include "base/bytes.h"
#include "pkg/kern/connserver.h"
#include "pkg/kern/devtab.h"
#include "pkg/kern/kern.h"
#include "pkg/kern/socket.h"

namespace kern {

// ---- Conversations ----

namespace {

// What a conversation forgets when it is free again.
struct Call {
  std::string Owner = "network";
  uint32_t Perm = 0666;
  std::string_view State = "Closed";
  Address Local, Remote;
  bool Restricted = false;  // leaves from a port below 1024
  SockRef Sfd;
};

struct IPConv : Call {
  Lock L;              // guards the rest
  int Inuse = 0;       // open ctl and data files
  uint32_t Ctime = 0;  // when it was last handed out
};

struct Proto {
  std::string_view Name;
  int Stype;
  size_t Maxconv;
  Lock L;                                     // guards Conv
  std::vector<std::unique_ptr<IPConv>> Conv;  // made when needed, never freed
};

// A file is named by its kind, and by protocol and conversation where it has them.
enum Kind { Qtop = 1, Qcs, Qproto, Qclone, Qconv, Qctl, Qdata, Qstatus, Qremote, Qlocal, Qlisten };

}  // namespace

static constexpr size_t kProtos = 2;
static Proto* protocols() {
  static auto* all = new Proto[kProtos]{{"udp", SOCK_DGRAM, 10}, {"tcp", SOCK_STREAM, 30}};
  return all;
}

static uint64_t ipQID(size_t proto, size_t conv, Kind kind) {
  return proto << 16 | conv << 4 | kind;
}
static Kind kindof(const Chan& c) { return Kind(c.Qid.Path & 15); }
static size_t numberof(const Chan& c) { return c.Qid.Path >> 4 & 0xFFF; }
static Proto& protoof(const Chan& c) { return protocols()[c.Qid.Path >> 16 & 0xFF]; }
static IPConv& convof(const Chan& c) {
  Proto& p = protoof(c);
  std::lock_guard lock(p.L);
  return *p.Conv[numberof(c)];
}

// Hands out a free conversation, with an accepted call if there is one.
static size_t protoclone(Proto& p, SockRef call = nullptr) {
  std::lock_guard lock(p.L);
  for (size_t n = 0; n < p.Maxconv; n++) {
    if (n == p.Conv.size()) p.Conv.push_back(std::make_unique<IPConv>());
    IPConv& cv = *p.Conv[n];
    std::lock_guard one(cv.L);
    if (cv.Inuse) continue;
    cv.Inuse = 1;
    static_cast<Call&>(cv) = {
        .Owner = Kstrcpy(up->User, KNAMELEN), .Perm = 0660, .Sfd = std::move(call)};
    cv.Ctime = Seconds();
    return n;
  }
  Error("no free devices");
}

// ---- Control messages ----

static ip::Addr hostof(std::string_view text) {
  auto address = ip::Wholeip(text);
  if (!address) Error("malformed address");
  return *address;
}

static uint16_t portof(std::string_view text) {
  uint16_t port = 0;
  auto [end, bad] = std::from_chars(text.data(), text.data() + text.size(), port);
  if (bad == std::errc::result_out_of_range) Error("malformed address");
  return port;  // 0 when there are no digits
}

// Binds the conversation's socket to its local address. The lock is held.
static void setlport(IPConv& cv, int type) {
  if (!cv.Restricted && cv.Local.port == 0) return;
  if (!cv.Sfd) {
    bool any = cv.Local.addr == ip::Addr{};
    try {
      cv.Sfd = std::make_shared<Sock>(type, familyof(cv.Local.addr));
    } catch (const Kerror&) {
      if (!any) throw;
      cv.Sfd = std::make_shared<Sock>(type, AF_INET);  // a host without IPv6
    }
  }
  Sock& s = *cv.Sfd;
  if (s.bound || s.state != Sock::Idle) Oserror(EINVAL);
  int error = EADDRINUSE;
  if (!cv.Restricted) error = s.bind(cv.Local);
  for (uint16_t port = 600; cv.Restricted && port < 1024; port++)
    if (s.bind({cv.Local.addr, port}) == 0) return;
  if (!error) return;
  cv.Sfd = nullptr;  // the next try may be for the other family
  Oserror(error);
}

static void dial(IPConv& cv, int type, const std::vector<std::string>& args) {
  if (args.size() < 2) Error("bad args to connect");
  std::string_view text = args[1];
  size_t bang = text.find('!');
  if (bang == text.npos) Error("malformed address");

  SockRef s;
  Address to;
  {
    std::lock_guard lock(cv.L);
    to.addr = hostof(text.substr(0, bang));
    text.remove_prefix(bang + 1);
    to.port = portof(text);
    cv.Remote = to;
    if (size_t flag = text.find('!'); flag != text.npos && text.substr(flag) == "!r")
      cv.Restricted = true;
    if (args.size() == 3) {
      cv.Local.port = portof(args[2]);
      setlport(cv, type);
    }
    if (!cv.Sfd) cv.Sfd = std::make_shared<Sock>(type, familyof(to.addr));
    s = cv.Sfd;
    if (s->state != Sock::Idle) Oserror(EISCONN);
    s->state = Sock::Dialling;
  }

  try {
    s->connect(to);
  } catch (const Kerror&) {
    // A socket that has dialled in vain is spent. Another takes its place and port.
    std::lock_guard lock(cv.L);
    cv.Sfd = nullptr;
    if (s->bound) {
      // The dial has given it one of the host's addresses, which may not reach the next peer.
      const Address from{cv.Local.addr, s->local().port};
      auto next = std::make_shared<Sock>(type, s->family());
      s = nullptr;
      if (next->bind(from) == 0) cv.Sfd = next;
    }
    throw;
  }
  std::lock_guard lock(cv.L);
  s->state = Sock::Connected;
  cv.Local = s->local();
  cv.State = "Established";
}

static void announce(IPConv& cv, int type, const std::vector<std::string>& args) {
  if (args.size() != 2) Error("bad args to announce");
  std::string_view port = args[1], host;
  if (size_t bang = port.find('!'); bang != port.npos) {
    host = port.substr(0, bang);
    port.remove_prefix(bang + 1);
  }
  std::lock_guard lock(cv.L);
  cv.Local.addr = host.empty() || host == "*" ? ip::Addr{} : hostof(host);
  cv.Local.port = portof(port);
  setlport(cv, type);
  if (!cv.Sfd) Oserror(EBADF);
  cv.Sfd->listen();
  cv.State = "Announced";
}

static void bindport(IPConv& cv, int type, const std::vector<std::string>& args) {
  if (args.size() != 2) Error("bad args to bind");
  std::lock_guard lock(cv.L);
  cv.Local.port = portof(args[1]);
  setlport(cv, type);
}

static int64_t control(Chan& c, Bytes data) {
  data = data.first(std::min<size_t>(data.size(), 127));
  auto words = Tokenize(base::textof(data), 3);
  std::string_view word = words.empty() ? ""sv : words[0];
  IPConv& cv = convof(c);
  int type = protoof(c).Stype;
  if (word == "connect")
    dial(cv, type, words);
  else if (word == "announce")
    announce(cv, type, words);
  else if (word == "bind")
    bindport(cv, type, words);
  else
    Error("bad control message");
  return std::ssize(data);
}

static SockRef sockof(const Chan& c) {
  IPConv& cv = convof(c);
  std::lock_guard lock(cv.L);
  if (!cv.Sfd) Oserror(EBADF);
  return cv.Sfd;
}

// ---- The connection server's file ----

// What cs has answered on a channel, which several processes may share.
namespace {
struct Answer {
  Lock L;
  std::string Text;
};
}  // namespace

// The line at this offset.
static int64_t csread(Chan& c, Buffer buf, int64_t offset) {
  auto& answer = c.aux<Answer>();
  std::lock_guard lock(answer.L);
  size_t end = answer.Text.find('\n', size_t(offset));
  if (end != std::string::npos) end++;
  return Readstr(offset, buf, std::string_view(answer.Text).substr(0, end));
}

static void cswrite(Chan& c, std::string_view request) {
  std::string text = translate(cstr(request));
  auto& answer = c.aux<Answer>();
  std::lock_guard lock(answer.L);
  answer.Text = std::move(text);
}

// ---- Files ----

// Describes the file that this qid path names.
static void describe(const Chan& c, uint64_t path, Dir& dp) {
  constexpr std::string_view names[] = {"",    "",     "cs",     "",       "clone", "",
                                        "ctl", "data", "status", "remote", "local", "listen"};
  Kind kind = Kind(path & 15);
  size_t number = path >> 4 & 0xFFF;
  Proto& p = protocols()[path >> 16 & 0xFF];
  switch (kind) {
    case Qtop:
      return Devdir(c, {.Path = path, .Type = QTDIR}, fmt::format("#I{}", c.Dev), 0, "network",
                    0555, dp);
    case Qproto:
      return Devdir(c, {.Path = path, .Type = QTDIR}, p.Name, 0, "network", 0555, dp);
    case Qcs:
      return Devdir(c, {.Path = path}, names[kind], 0, "network", 0664, dp);
    case Qclone:
      return Devdir(c, {.Path = path}, names[kind], 0, "network", 0666, dp);
    default:
      break;
  }
  IPConv& cv = *p.Conv[number];  // p.L is held
  std::lock_guard lock(cv.L);
  if (kind == Qconv) {
    Devdir(c, {.Path = path, .Type = QTDIR}, std::to_string(number), 0, cv.Owner, 0555, dp);
  } else {
    bool fixed = kind == Qstatus || kind == Qremote || kind == Qlocal;
    Devdir(c, {.Path = path}, names[kind], 0, cv.Owner, fixed ? 0444 : cv.Perm, dp);
  }
  dp.Mtime = cv.Ctime;
}

static int ipgen(Chan& c, std::string_view, Table, int i, Dir& dp) {
  constexpr Kind files[] = {Qctl, Qdata, Qstatus, Qremote, Qlocal, Qlisten};
  size_t proto = c.Qid.Path >> 16 & 0xFF, n = size_t(i);
  std::lock_guard lock(protocols()[proto].L);
  auto give = [&](uint64_t path) {
    describe(c, path, dp);
    return 1;
  };
  switch (kindof(c)) {
    case Qtop:
      if (i == DEVDOTDOT) return give(Qtop);
      if (n < kProtos) return give(ipQID(n, 0, Qproto));
      return n == kProtos ? give(Qcs) : -1;
    case Qproto: {
      if (i == DEVDOTDOT) return give(Qtop);
      size_t made = protocols()[proto].Conv.size();
      if (n < made) return give(ipQID(proto, n, Qconv));
      return n == made ? give(ipQID(proto, 0, Qclone)) : -1;
    }
    case Qconv:
      if (i == DEVDOTDOT) return give(ipQID(proto, 0, Qproto));
      return n < std::size(files) ? give(ipQID(proto, numberof(c), files[n])) : -1;
    default:
      return give(c.Qid.Path);
  }
}

static void ipinit() {
  char name[256] = "";
  gethostname(name, sizeof name - 1);
  Sysname = name;
}

static ChanRef ipattach(std::string_view spec) {
  ChanRef c = Devattach('I', spec);
  c->Qid.Path = Qtop;
  return c;
}

static int64_t ipstat(Chan& c, Buffer buf) {
  Dir d;
  {
    std::lock_guard lock(protoof(c).L);
    describe(c, c.Qid.Path, d);
  }
  uint32_t n = fcall::ConvD2M(d, buf);
  if (n == 0) Error(Ebadarg);
  return n;
}

// The lock is held.
static void permit(const IPConv& cv, int mode) {
  constexpr uint32_t need[] = {4, 2, 6};
  bool owner = Kstrcpy(up->User, KNAMELEN) == cv.Owner;
  uint32_t granted = owner ? cv.Perm >> 6 : cv.Perm;
  if (need[mode] & ~granted) Error(Eperm);
}

// Opens a ctl or data file of a conversation that may be free.
static void take(Chan& c, int mode) {
  Proto& p = protoof(c);
  std::lock_guard lock(p.L);
  IPConv& cv = *p.Conv[numberof(c)];
  std::lock_guard one(cv.L);
  permit(cv, mode);
  if (cv.Inuse++ == 0) {
    cv.Owner = Kstrcpy(up->User, KNAMELEN);
    cv.Perm = 0660;
  }
}

static ChanRef ipopen(ChanRef c, int omode) {
  int mode = Openmode(omode);
  Proto& p = protoof(*c);
  auto becomectl = [&](size_t conv) {
    c->Qid = {.Path = ipQID(size_t(&p - protocols()), conv, Qctl)};
  };
  switch (kindof(*c)) {
    case Qcs:
      c->Aux = std::make_shared<Answer>();
      break;
    case Qclone:
      becomectl(protoclone(p));
      break;
    case Qlisten: {
      SockRef s;
      {
        IPConv& cv = convof(*c);
        std::lock_guard lock(cv.L);
        permit(cv, mode);
        s = cv.Sfd;
        if (!s || s->state != Sock::Listening) Oserror(EINVAL);
      }
      Address peer;
      SockRef call = s->accept(peer);
      Address local = call->local();
      becomectl(protoclone(p, std::move(call)));
      IPConv& cv = convof(*c);
      std::lock_guard lock(cv.L);
      cv.Remote = peer;
      cv.Local = local;
      cv.State = "Established";
      break;
    }
    case Qctl:
    case Qdata:
      take(*c, mode);
      break;
    default:
      if ((omode & 3) != OREAD) Error(Eperm);
  }
  return Opened(std::move(c), mode);
}

static void ipclose(Chan& c) {
  Kind kind = kindof(c);
  if (!(c.Flag & COPEN) || (kind != Qctl && kind != Qdata)) return;
  IPConv& cv = convof(c);
  Call last;  // its socket is closed without the lock
  std::lock_guard lock(cv.L);
  if (--cv.Inuse) return;
  std::swap(last, static_cast<Call&>(cv));
  // Somebody may still wait for a call.
  if (last.Sfd && last.Sfd->state == Sock::Listening) last.Sfd->hangup();
}

static int64_t ipread(Chan& c, Buffer buf, int64_t offset) {
  if (Isdir(c)) return Devdirread(c, buf, {}, ipgen);
  auto text = [&](std::string_view s) { return Readstr(offset, buf, s); };
  auto fields = [&](auto&& show) {
    IPConv& cv = convof(c);
    std::lock_guard lock(cv.L);
    return show(cv);
  };
  auto address = [](const Address& a) {
    return fmt::format("{}!{}\n", ip::Eipfmt('I', a.addr), a.port);
  };
  switch (kindof(c)) {
    case Qcs:
      return csread(c, buf, offset);
    case Qctl:
      return text(std::to_string(numberof(c)));
    case Qdata:
      return sockof(c)->read(buf);
    case Qstatus:
      return text(fields([&](IPConv& cv) {
        return fmt::format("{}/{} {} {} \n", protoof(c).Name, numberof(c), cv.Inuse, cv.State);
      }));
    case Qremote:
      return text(fields([&](IPConv& cv) { return address(cv.Remote); }));
    case Qlocal:
      return text(fields([&](IPConv& cv) { return address(cv.Local); }));
    default:
      Error(Eperm);
  }
}

static int64_t ipwrite(Chan& c, Bytes data, int64_t) {
  switch (kindof(c)) {
    case Qcs:
      cswrite(c, base::textof(data));
      return std::ssize(data);
    case Qctl:
      return control(c, data);
    case Qdata:
      return sockof(c)->write(data);
    default:
      Error(Eperm);
  }
}

static void ipbwrite(Chan& c, BlockRef& b) {
  if (kindof(c) != Qdata) Error(Eperm);
  sockof(c)->writenow(b);
}

const Dev ipdevtab = {
    .Dc = 'I',
    .Name = "ip",
    .Init = ipinit,
    .Gen = ipgen,
    .Attach = ipattach,
    .Stat = ipstat,
    .Open = ipopen,
    .Close = ipclose,
    .Read = ipread,
    .Write = ipwrite,
    .Bwrite = ipbwrite,
};

}  // namespace kern
