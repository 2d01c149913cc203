// The service registry: open channels published under names.
//
// A process creates a file and writes the number of a descriptor into it. Whoever
// opens the file then gets that very channel, most often one end of a pipe with a
// file server behind it, to be mounted. There is one registry for all name
// spaces, and an entry outlives the process that made it.
//
// Channels are closed only after the registry's lock is released: every handle
// that may hold the last reference is declared before the lock.

#include <algorithm>
#include <mutex>
#include <shared_mutex>

#include "base/bytes.h"
#include "base/once.h"
#include "base/words.h"
#include "pkg/kern/devtab.h"
#include "pkg/kern/kern.h"

namespace kern {

namespace {

constexpr size_t kNamelen = 128;  // a name has one byte less

struct Service {
  std::string name;
  std::string owner;
  uint32_t perm;
  uint64_t path;  // of its qid; never used again
  ChanRef chan;   // none until it is posted
};

struct Registry {
  RWLock lk;                      // guards the rest
  uint64_t path = 0;              // the last one given out
  std::vector<Service> services;  // newest first
};

}  // namespace

static Registry& registry() { return base::sole<Registry>(); }

static std::vector<Service>::iterator byname(std::string_view name) {
  return std::ranges::find(registry().services, name, &Service::name);
}

// The service that c names; raises when it has been removed.
static std::vector<Service>::iterator serviceof(const Chan& c) {
  auto s = std::ranges::find(registry().services, c.Qid.Path, &Service::path);
  if (s == registry().services.end()) Error(Enonexist);
  return s;
}

// The same, for a change that only its owner may make.
static std::vector<Service>::iterator ownservice(const Chan& c) {
  auto s = serviceof(c);
  if (s->owner != up->User) Error(Eperm);
  return s;
}

static int srvgen(Chan& c, std::string_view name, Table, int i, Dir& dp) {
  if (i == DEVDOTDOT) {
    Devdir(c, {.Type = QTDIR}, "#s", 0, Eve, 0777, dp);
    return 1;
  }
  Registry& r = registry();
  std::shared_lock lock(r.lk);
  auto s = !name.empty() ? byname(name)
                         : r.services.begin() + std::min<ptrdiff_t>(i, std::ssize(r.services));
  if (s == r.services.end()) return -1;
  Devdir(c, {.Path = s->path}, s->name, 0, s->owner, s->perm, dp);
  return 1;
}

static ChanRef srvopen(ChanRef c, int omode) {
  if (Isdir(*c)) {
    if (omode != OREAD) Error(Eisdir);
    return Opened(std::move(c), omode);
  }
  if (omode & OTRUNC) Error(Eexist);
  if (omode & ORCLOSE) Error(Eperm);
  int mode = Openmode(omode);

  Registry& r = registry();
  std::shared_lock lock(r.lk);
  auto s = std::ranges::find(r.services, c->Qid.Path, &Service::path);
  if (s == r.services.end() || !s->chan) Error("device shut down");
  if (s->chan->Mode != mode && s->chan->Mode != ORDWR) Error(Eperm);
  Devpermcheck(s->owner, s->perm, omode);
  return s->chan.share();
}

static ChanRef srvcreate(ChanRef c, std::string_view name, int omode, uint32_t perm) {
  if (Openmode(omode) != OWRITE) Error(Eperm);
  if (name.size() >= kNamelen) Error(Enamelong);

  Registry& r = registry();
  std::lock_guard lock(r.lk);
  if (byname(name) != r.services.end()) Error(Eexist);
  r.services.insert(r.services.begin(), {std::string(name), up->User, perm & 0777, ++r.path, {}});
  c->Qid = {.Path = r.path};
  return Opened(std::move(c), omode);
}

static int64_t srvread(Chan& c, Buffer buf, int64_t) {
  if (!Isdir(c)) Error(Enotdir);
  return Devdirread(c, buf, {}, srvgen);
}

// The descriptor that a text names: decimal, or 0x, 0o, 0 or 0b before the digits.
static int32_t descriptor(std::string_view text) {
  text = base::trim(text.substr(0, text.find_last_not_of('\0') + 1));

  static constexpr std::pair<std::string_view, int> prefixes[] = {
      {"0x", 16}, {"0o", 8}, {"0b", 2}, {"0", 8}};
  int radix = 10;
  for (auto [prefix, its] : prefixes) {
    if (text.size() <= prefix.size() || !text.starts_with(prefix)) continue;
    text.remove_prefix(prefix.size());
    radix = its;
    break;
  }
  const auto fd = base::number<uint32_t>(text, radix);
  if (!fd || *fd > INT32_MAX) Error(Ebadfd);
  return int32_t(*fd);
}

static int64_t srvwrite(Chan& c, Bytes data, int64_t) {
  if (data.size() >= 32) Error(Etoobig);
  ChanRef posted = Fdtochan(descriptor(base::textof(data)), -1, false);

  std::lock_guard lock(registry().lk);
  if (posted->Qid.Type & QTAUTH) Error("cannot post auth file in srv");
  auto s = serviceof(c);
  if (s->chan) Error(Ebadusefd);
  s->chan = std::move(posted);
  return int64_t(data.size());
}

static void srvremove(Chan& c) {
  if (Isdir(c)) Error(Eperm);
  ChanRef posted;
  std::lock_guard lock(registry().lk);
  auto s = ownservice(c);
  posted = std::move(s->chan);
  registry().services.erase(s);
}

static int64_t srvwstat(Chan& c, Bytes entry) {
  if (Isdir(c)) Error(Eperm);
  Dir d;
  if (fcall::ConvM2D(entry, d) != entry.size()) Error(Estatsmall);

  std::lock_guard lock(registry().lk);
  auto s = ownservice(c);
  if (!d.Name.empty() && d.Name != s->name) {
    if (d.Name.find('/') != std::string::npos) Error("bad character in file name");
    if (d.Name.size() >= kNamelen) Error(Enamelong);
    if (byname(d.Name) != registry().services.end()) Error(Eexist);
    s->name = d.Name;
  }
  if (!d.Uid.empty()) s->owner = d.Uid;
  if (d.Mode != UINT32_MAX) s->perm = d.Mode & 0777;
  return int64_t(entry.size());
}

static void srvclose(Chan& c) {
  if ((c.Flag & CRCLOSE) && !Isdir(c)) srvremove(c);
}

void srvrenameuser(std::string_view from, std::string_view to) {
  std::lock_guard lock(registry().lk);
  for (Service& s : registry().services) {
    if (s.owner == from) s.owner = to;
  }
}

const Dev srvdevtab = {
    .Dc = 's',
    .Name = "srv",
    .Gen = srvgen,
    .Open = srvopen,
    .Create = srvcreate,
    .Close = srvclose,
    .Read = srvread,
    .Write = srvwrite,
    .Remove = srvremove,
    .Wstat = srvwstat,
};

}  // namespace kern
