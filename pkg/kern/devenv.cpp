// The environment device: a process's variables as the files of one directory.
//
// The variables belong to a group that processes share or copy. A process without
// a group of its own sees the host's environment, as it was when somebody first
// asked for it. A channel keeps only the number of its variable, so when that is
// removed the channel's next use fails.

#include <unistd.h>

#include <algorithm>
#include <mutex>
#include <shared_mutex>

#include "base/bytes.h"
#include "pkg/kern/devtab.h"
#include "pkg/kern/kern.h"

namespace kern {

constexpr uint64_t kMaxvalue = 16300;  // bytes of a value
constexpr size_t kMaxname = 127;

using Variables = std::vector<Evalue>;

static Evalue& add(Egrp& g, std::string_view name) {
  ++g.Vers;
  return g.Ent.emplace_back(Evalue{std::string(name), {}, {.Path = ++g.Path}});
}

void Envcpy(Egrp& to, Egrp& from) {
  std::shared_lock lock(from.Lock);
  // With their numbers, so that an open file stays the same variable.
  for (const Evalue& e : from.Ent) to.Ent.push_back({e.Name, e.Value, {.Path = e.Qid.Path}});
  to.Path = from.Path;
}

static Egrp& hostgroup() {
  static Egrp& group = *[] {
    Egrp* g = new Egrp;
    for (char** text = environ; text && *text; ++text) {
      std::string_view all = *text;
      std::string_view name = all.substr(0, all.find('='));
      std::string_view value = all.substr(std::min(name.size() + 1, all.size()));
      add(*g, name).Value.assign(value.begin(), value.end());
    }
    return g;
  }();
  return group;
}

static Egrp& envgrp() { return up->Egrp ? *up->Egrp : hostgroup(); }

static Variables::iterator byname(Egrp& g, std::string_view name) {
  return std::ranges::find(g.Ent, name, &Evalue::Name);
}

// The variable that c names; raises when it has been removed.
static Variables::iterator variableof(Egrp& g, const Chan& c) {
  auto e = std::ranges::find(g.Ent, c.Qid.Path, [](auto& e) { return e.Qid.Path; });
  if (e == g.Ent.end()) Error(Enonexist);
  return e;
}

static int envgen(Chan& c, std::string_view name, Table, int i, Dir& dp) {
  if (i == DEVDOTDOT) {
    Devdir(c, c.Qid, "#e", 0, Eve, DMDIR | 0775, dp);
    return 1;
  }
  Egrp& g = envgrp();
  std::shared_lock lock(g.Lock);
  auto e =
      !name.empty() ? byname(g, name) : g.Ent.begin() + std::min<ptrdiff_t>(i, std::ssize(g.Ent));
  if (e == g.Ent.end()) return -1;
  // A long name of the host's is listed shortened, but found by all of it.
  std::string shown = name.empty() ? Kstrcpy(e->Name, kMaxname + 1) : std::string(name);
  Devdir(c, e->Qid, shown, std::ssize(e->Value), Eve, 0666, dp);
  return 1;
}

static ChanRef envattach(std::string_view spec) {
  if (!spec.empty()) Error(Ebadarg);
  return Devattach('e', spec);
}

static int64_t envstat(Chan& c, Buffer buf) {
  int64_t n = Devstat(c, buf, {}, envgen);
  Dir d;
  if (!Isdir(c) || !fcall::ConvM2D(buf.first(size_t(n)), d)) return n;
  Egrp& g = envgrp();
  std::shared_lock lock(g.Lock);
  d.Qid.Vers = g.Vers;
  return fcall::ConvD2M(d, buf);
}

static ChanRef envopen(ChanRef c, int omode) {
  if (Isdir(*c)) {
    if (omode != OREAD) Error(Eperm);
    return Opened(std::move(c), omode);
  }
  Openmode(omode);  // a mode that is none must not truncate
  Egrp& g = envgrp();
  if (omode & OTRUNC) {
    std::lock_guard lock(g.Lock);
    Evalue& e = *variableof(g, *c);
    if (!e.Value.empty()) ++e.Qid.Vers;
    e.Value.clear();
  } else {
    std::shared_lock lock(g.Lock);
    variableof(g, *c);
  }
  return Opened(std::move(c), omode);
}

static ChanRef envcreate(ChanRef c, std::string_view name, int omode, uint32_t) {
  if (c->Qid.Type != QTDIR) Error(Eperm);
  if (name.size() > kMaxname) Error(Enamelong);
  Openmode(omode);  // raises before anything is made
  Egrp& g = envgrp();
  {
    std::lock_guard lock(g.Lock);
    if (byname(g, name) != g.Ent.end()) Error(Eexist);
    c->Qid = add(g, name).Qid;
  }
  return Opened(std::move(c), omode);
}

static int64_t envread(Chan& c, Buffer buf, int64_t offset) {
  if (Isdir(c)) return Devdirread(c, buf, {}, envgen);
  Egrp& g = envgrp();
  std::shared_lock lock(g.Lock);
  const auto& value = variableof(g, c)->Value;
  return Readstr(offset, buf, base::textof(value));
}

static int64_t envwrite(Chan& c, Bytes data, int64_t offset) {
  if (data.empty()) return 0;
  uint64_t start = uint64_t(offset);
  if (start > kMaxvalue || data.size() > kMaxvalue - start) Error(Etoobig);
  Egrp& g = envgrp();
  std::lock_guard lock(g.Lock);
  Evalue& e = *variableof(g, c);
  e.Value.resize(std::max(e.Value.size(), start + data.size()));
  base::putbytes(e.Value.data() + offset, data);
  ++e.Qid.Vers;
  ++g.Vers;
  return int64_t(data.size());
}

static void envremove(Chan& c) {
  if (Isdir(c)) Error(Eperm);
  Egrp& g = envgrp();
  std::lock_guard lock(g.Lock);
  Evalue& gone = *variableof(g, c);  // raises when there is none, not even a last one
  std::swap(gone, g.Ent.back());
  g.Ent.pop_back();
  ++g.Vers;
}

static void envclose(Chan& c) {
  if (c.Flag & CRCLOSE) envremove(c);
}

const Dev envdevtab = {
    .Dc = 'e',
    .Name = "env",
    .Gen = envgen,
    .Attach = envattach,
    .Stat = envstat,
    .Open = envopen,
    .Create = envcreate,
    .Close = envclose,
    .Read = envread,
    .Write = envwrite,
    .Remove = envremove,
};

}  // namespace kern
