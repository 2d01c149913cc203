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

#include <arpa/inet.h>
#include <netdb.h>
#include <poll.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <charconv>

#include "base/task.h"
#include "pkg/ip/ip.h"
#include "pkg/kern/devtab.h"
#include "pkg/kern/hostfile.h"
#include "pkg/kern/kern.h"

namespace kern {

using ip::Addr;

static constexpr auto kDialtime = std::chrono::seconds(120);
static constexpr std::string_view Enotranslation = "no translation for port found";

// ---- The host's sockets ----

namespace {

struct Address {
  Addr addr{};
  uint16_t port = 0;
};

// An address in the form that a socket of this family takes.
struct Hostaddr {
  sockaddr_storage at{};
  socklen_t length = sizeof at;

  Hostaddr() = default;
  Hostaddr(const Address& a, int family) {
    if (family == AF_INET) {
      sockaddr_in in{.sin_family = AF_INET, .sin_port = htons(a.port)};
      std::memcpy(&in.sin_addr, &a.addr[ip::IPv4off], 4);
      std::memcpy(&at, &in, length = sizeof in);
    } else {
      sockaddr_in6 in{.sin6_family = AF_INET6, .sin6_port = htons(a.port)};
      std::memcpy(&in.sin6_addr, a.addr.data(), 16);
      std::memcpy(&at, &in, length = sizeof in);
    }
  }
  operator sockaddr*() { return reinterpret_cast<sockaddr*>(&at); }

  Address address() const {
    if (at.ss_family == AF_INET) {
      auto& in = reinterpret_cast<const sockaddr_in&>(at);
      std::array<uint8_t, 4> v4;
      std::memcpy(v4.data(), &in.sin_addr, 4);
      return {ip::V4tov6(v4), ntohs(in.sin_port)};
    }
    auto& in = reinterpret_cast<const sockaddr_in6&>(at);
    Address a{.port = ntohs(in.sin6_port)};
    std::memcpy(a.addr.data(), &in.sin6_addr, 16);
    return a;
  }
};

int familyof(const Addr& a) { return ip::Isv4(a) ? AF_INET : AF_INET6; }

// A socket in one of its states. The conversation changes the state; waiting and
// moving data needs only a reference.
class Sock {
 public:
  enum State { Idle, Dialling, Connected, Listening };

  Sock(int type, int family) : Sock(type, family, socket(family, type | SOCK_NONBLOCK | SOCK_CLOEXEC, 0)) {}
  Sock(int type, int family, int fd) : type_(type), family_(family), fd_(fd), file_(Fd(fd)) {
    if (fd < 0) Oserror(errno);
  }

  std::atomic<State> state = Idle;
  bool bound = false;
  int family() const { return family_; }

  // 0, or the host's error.
  int bind(const Address& a) {
    int on = 1, off = 0;
    if (type_ == SOCK_STREAM) setsockopt(fd_, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    // Without an address, IPv4 comes too.
    if (family_ == AF_INET6) setsockopt(fd_, IPPROTO_IPV6, IPV6_V6ONLY, &off, sizeof off);
    Hostaddr host(a, family_);
    if (::bind(fd_, host, host.length) < 0) return errno;
    bound = true;
    return 0;
  }

  void connect(const Address& a) {
    if (family_ == AF_INET && !ip::Isv4(a.addr)) Oserror(EAFNOSUPPORT);
    Hostaddr host(a, family_);
    if (::connect(fd_, host, host.length) == 0) return;
    if (errno != EINPROGRESS) Oserror(errno);
    if (!Hostwait(fd_, POLLOUT, kDialtime)) Oserror(ETIMEDOUT);
    int error = 0;
    socklen_t size = sizeof error;
    getsockopt(fd_, SOL_SOCKET, SO_ERROR, &error, &size);
    if (error) Oserror(error);
  }

  void listen() {
    if (type_ != SOCK_STREAM) Error("operation not supported");
    if (state != Idle) Oserror(EINVAL);  // it may be about to dial
    if (::listen(fd_, SOMAXCONN) < 0) Oserror(errno);
    state = Listening;
  }

  // Waits for a call.
  std::shared_ptr<Sock> accept(Address& peer) {
    for (;;) {
      Hostwait(fd_, POLLIN);
      Hostaddr host;
      int fd = accept4(fd_, host, &host.length, SOCK_NONBLOCK | SOCK_CLOEXEC);
      if (fd >= 0) {
        peer = host.address();
        auto call = std::make_shared<Sock>(type_, family_, fd);
        call->state = Connected;
        return call;
      }
      if (errno != EAGAIN && errno != EINTR && errno != ECONNABORTED) Oserror(errno);
    }
  }

  Address local() const {
    Hostaddr host;
    if (getsockname(fd_, host, &host.length) < 0) Oserror(errno);
    return host.address();
  }

  int64_t read(Buffer buf) { return file_.read(buf); }
  int64_t write(Bytes data) { return file_.write(data); }

  // Ends the waits of those who still have a reference.
  void hangup() { shutdown(fd_, SHUT_RDWR); }

 private:
  const int type_, family_;
  const int fd_;  // file_'s
  Hostfile file_;
};
using SockRef = std::shared_ptr<Sock>;

}  // namespace

// Runs a call of the host that may take long and cannot be waited for, on a task of
// its own; a note ends the wait, and the call's result is then dropped.
template <class F>
static auto Hostcall(F call) {
  struct State {
    Rendez sleep;
    std::atomic<bool> done = false;
    std::invoke_result_t<F> result;
  };
  auto state = std::make_shared<State>();
  try {
    base::spawn("resolver", [state, call = std::move(call)] {
      state->result = call();
      state->done = true;
      Wakeup(state->sleep);
    }).detach();
  } catch (const std::system_error& e) {  // too many wait already
    Oserror(e.code().value());
  }
  Sleep(state->sleep, [&] { return state->done.load(); });
  return std::move(state->result);
}

// The first few addresses of a host, in the resolver's order.
static std::vector<Addr> so_gethostbyname(const std::string& host) {
  return Hostcall([host] {
    std::vector<Addr> all;
    addrinfo want{.ai_socktype = SOCK_STREAM}, *list = nullptr;
    if (getaddrinfo(host.c_str(), nullptr, &want, &list) != 0) return all;
    for (addrinfo* a = list; a && all.size() < 8; a = a->ai_next) {
      Hostaddr one;
      std::memcpy(&one.at, a->ai_addr, a->ai_addrlen);
      all.push_back(one.address().addr);
    }
    freeaddrinfo(list);
    return all;
  });
}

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
  Lock L;  // guards the rest
  int Inuse = 0;  // open ctl and data files
  uint32_t Ctime = 0;  // when it was last handed out
};

struct Proto {
  std::string_view Name;
  int Stype;
  size_t Maxconv;
  Lock L;  // guards Conv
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

static uint64_t ipQID(size_t proto, size_t conv, Kind kind) { return proto << 16 | conv << 4 | kind; }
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
    static_cast<Call&>(cv) = {.Owner = Kstrcpy(up->User, KNAMELEN), .Perm = 0660, .Sfd = std::move(call)};
    cv.Ctime = Seconds();
    return n;
  }
  Error("no free devices");
}

// ---- Control messages ----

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
    bool any = cv.Local.addr == Addr{};
    try {
      cv.Sfd = std::make_shared<Sock>(type, familyof(cv.Local.addr));
    } catch (const Kerror&) {
      if (!any) throw;
      cv.Sfd = std::make_shared<Sock>(type, AF_INET);  // a host without IPv6
    }
  }
  Sock& s = *cv.Sfd;
  if (s.bound || s.state != Sock::Idle) Oserror(EINVAL);
  if (!cv.Restricted) {
    if (int error = s.bind(cv.Local)) Oserror(error);
    return;
  }
  for (uint16_t port = 600; port < 1024; port++)
    if (s.bind({cv.Local.addr, port}) == 0) return;
  Oserror(EADDRINUSE);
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
    if (ip::Parseip(to.addr, text.substr(0, bang)) < 0) Error("malformed address");
    text.remove_prefix(bang + 1);
    to.port = portof(text);
    cv.Remote = to;
    if (size_t flag = text.find('!'); flag != text.npos && text.substr(flag) == "!r") cv.Restricted = true;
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
      Address from = s->local();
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
  if (ip::Parseip(cv.Local.addr, host) < 0 && !host.empty() && host != "*") Error("malformed address");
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
  auto words = Tokenize({reinterpret_cast<const char*>(data.data()), data.size()}, 3);
  std::string_view word = words.empty() ? ""sv : words[0];
  IPConv& cv = convof(c);
  int type = protoof(c).Stype;
  if (word == "connect") dial(cv, type, words);
  else if (word == "announce") announce(cv, type, words);
  else if (word == "bind") bindport(cv, type, words);
  else Error("bad control message");
  return std::ssize(data);
}

static SockRef sockof(const Chan& c) {
  IPConv& cv = convof(c);
  std::lock_guard lock(cv.L);
  if (!cv.Sfd) Oserror(EBADF);
  return cv.Sfd;
}

// ---- The connection server ----

// Services that the host's own list may lack.
static constexpr struct {
  std::string_view name;
  uint16_t port;
} cstab[] = {
    {"cs", 1}, {"echo", 7}, {"discard", 9}, {"systat", 11}, {"daytime", 13}, {"netstat", 15}, {"chargen", 19},
    {"ftp-data", 20}, {"ftp", 21}, {"ssh", 22}, {"telnet", 23}, {"smtp", 25}, {"time", 37}, {"whois", 43},
    {"dns", 53}, {"domain", 53}, {"uucp", 64}, {"gopher", 70}, {"rje", 77}, {"finger", 79}, {"http", 80},
    {"link", 87}, {"supdup", 95}, {"hostnames", 101}, {"iso-tsap", 102}, {"x400", 103}, {"x400-snd", 104},
    {"csnet-ns", 105}, {"pop-2", 109}, {"pop3", 110}, {"portmap", 111}, {"uucp-path", 117}, {"nntp", 119},
    {"netbios", 139}, {"imap4", 143}, {"NeWS", 144}, {"print-srv", 170}, {"z39.50", 210}, {"fsb", 400},
    {"sysmon", 401}, {"proxy", 402}, {"proxyd", 404}, {"https", 443}, {"cifs", 445}, {"ssmtp", 465},
    {"rexec", 512}, {"login", 513}, {"shell", 514}, {"printer", 515}, {"courier", 530}, {"cscan", 531},
    {"snntp", 563}, {"9fs", 564}, {"whoami", 565}, {"guard", 566}, {"ticket", 567}, {"dlsftp", 666},
    {"fmclient", 729}, {"imaps", 993}, {"pop3s", 995}, {"ingreslock", 1524}, {"pptp", 1723}, {"nfs", 2049},
    {"webster", 2627}, {"weather", 3000}, {"secstore", 5356}, {"Xdisplay", 6000}, {"styx", 6666}, {"mpeg", 6667},
    {"rstyx", 6668}, {"infdb", 6669}, {"infsigner", 6671}, {"infcsigner", 6672}, {"inflogin", 6673},
    {"bandt", 7330}, {"face", 32000}, {"dhashgate", 11978}, {"exportfs", 17007}, {"rexexec", 17009},
    {"ncpu", 17010}, {"cpu", 17013}, {"rcpu", 17019}, {"t9fs", 17020}, {"glenglenda2", 17021},
    {"glenglenda3", 17022}, {"glenglenda4", 17023}, {"glenglenda5", 17024}, {"glenglenda6", 17025},
    {"glenglenda7", 17026}, {"glenglenda8", 17027}, {"glenglenda9", 17028}, {"glenglenda10", 17029},
    {"flyboy", 17032}, {"venti", 17034}, {"wiki", 17035}, {"vica", 17036},
};

static int64_t lookupport(const std::string& service) {
  if (Number n = strtoul(service); n.ok && n.rest.empty()) return int64_t(n.value);
  addrinfo want{.ai_socktype = SOCK_STREAM}, *list = nullptr;
  if (!service.empty() && getaddrinfo(nullptr, service.c_str(), &want, &list) == 0) {
    Hostaddr a;
    std::memcpy(&a.at, list->ai_addr, list->ai_addrlen);
    freeaddrinfo(list);
    return a.address().port;
  }
  for (auto& row : cstab)
    if (row.name == service) return row.port;
  return 0;
}

// Answers proto!host!service with a line for each way to dial it.
static std::string translate(std::string_view request) {
  size_t first = request.find('!'), last = request.rfind('!');
  if (std::ranges::count(request, '!') != 2) Error("can't translate");
  std::string_view proto = request.substr(0, first);
  std::string host(request.substr(first + 1, last - first - 1)), service(request.substr(last + 1));

  int64_t port = lookupport(service);
  if (port <= 0 || port > 65535) Error(Enotranslation);
  std::string clone = fmt::format("/net/{}/clone ", proto == "net" ? "tcp" : proto);
  if (host == "*") return clone + std::to_string(port);

  std::vector<Addr> all(1);
  if (ip::Parseip(all[0], host) < 0) all = so_gethostbyname(host);
  if (all.empty()) Error("no translation for host found");
  std::string answer;
  for (const Addr& one : all)
    answer += fmt::format("{}{}{}!{}", answer.empty() ? "" : "\n", clone, ip::Eipfmt('I', one), port);
  return answer;
}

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
  std::string text = translate(request.substr(0, request.find('\0')));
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
      return Devdir(c, {.Path = path, .Type = QTDIR}, fmt::format("#I{}", c.Dev), 0, "network", 0555, dp);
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

static std::optional<Walkqid> ipwalk(Chan& c, Names names) { return Devwalk(c, names, {}, ipgen); }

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

// Opens a ctl or data file of a conversation that may be free.
static void take(Chan& c, int omode) {
  constexpr uint32_t need[] = {4, 2, 6, 0};
  Proto& p = protoof(c);
  std::lock_guard lock(p.L);
  IPConv& cv = *p.Conv[numberof(c)];
  std::lock_guard one(cv.L);
  uint32_t granted = up->User == cv.Owner ? cv.Perm >> 6 : cv.Perm;
  if (need[omode & 3] & ~granted) Error(Eperm);
  if (cv.Inuse++ == 0) {
    cv.Owner = Kstrcpy(up->User, KNAMELEN);
    cv.Perm = 0660;
  }
}

static ChanRef ipopen(ChanRef c, int omode) {
  int mode = Openmode(omode);
  Proto& p = protoof(*c);
  auto becomectl = [&](size_t conv) { c->Qid = {.Path = ipQID(size_t(&p - protocols()), conv, Qctl)}; };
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
      take(*c, omode);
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
  auto address = [](const Address& a) { return fmt::format("{}!{}\n", ip::Eipfmt('I', a.addr), a.port); };
  switch (kindof(c)) {
    case Qcs:
      return csread(c, buf, offset);
    case Qctl:
      return text(std::to_string(numberof(c)));
    case Qdata: {
      SockRef s = sockof(c);
      return s->read(buf);
    }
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
      cswrite(c, {reinterpret_cast<const char*>(data.data()), data.size()});
      return std::ssize(data);
    case Qctl:
      return control(c, data);
    case Qdata: {
      SockRef s = sockof(c);
      if (s->state != Sock::Connected) Oserror(ENOTCONN);
      return s->write(data);
    }
    default:
      Error(Eperm);
  }
}

const Dev ipdevtab = {
    .Dc = 'I',
    .Name = "ip",
    .Init = ipinit,
    .Attach = ipattach,
    .Walk = ipwalk,
    .Stat = ipstat,
    .Open = ipopen,
    .Close = ipclose,
    .Read = ipread,
    .Write = ipwrite,
};

}  // namespace kern
