// What devices have in common: files described by a table or a generator.
//
// A generator names the entries of a directory one by one, and everything else
// follows from that: a walk looks for the entry of a name, a listing packs them
// all, stat and open look for the entry with the channel's own qid. A table is
// the simplest generator's input. It describes one directory, so a walk through
// it finds names only from there.

#include "pkg/kern/dev.h"

#include <algorithm>
#include <cstring>

#include "base/text.h"
#include "pkg/kern/kern.h"

namespace kern {

std::vector<const Dev*> Devtab;

int Devno(char32_t dc) {
  auto it = std::ranges::find(Devtab, dc, &Dev::Dc);
  return it == Devtab.end() ? -1 : int(it - Devtab.begin());
}

void Devdir(const Chan& c, Qid qid, std::string_view name, int64_t length, std::string_view user,
            uint32_t perm, Dir& dp) {
  if (c.Flag & CMSG) qid.Type |= QTMOUNT;
  dp.Type = uint16_t(Device(c).Dc);
  dp.Dev = c.Dev;
  dp.Qid = qid;
  dp.Mode = perm | uint32_t(qid.Type) << 24;
  dp.Atime = Seconds();
  dp.Mtime = Kerndate;
  dp.Length = length;
  dp.Name = name;
  dp.Uid = user;
  dp.Gid = Eve;
  dp.Muid = user;
}

int Devgen(Chan& c, std::string_view name, Table tab, int i, Dir& dp) {
  if (tab.empty()) return -1;
  size_t row = size_t(i + 1);  // DEVDOTDOT: the directory itself
  if (i != DEVDOTDOT && !name.empty())
    row = size_t(std::ranges::find(tab.begin() + 1, tab.end(), name, &Dirtab::Name) - tab.begin());
  if (row >= tab.size()) return -1;
  Devdir(c, tab[row].Qid, tab[row].Name, tab[row].Length, Eve, tab[row].Perm, dp);
  return 1;
}

ChanRef Devattach(char32_t dc, std::string_view spec) {
  std::string name = "#";
  base::appendrune(name, base::Rune(dc));
  name += spec;

  ChanRef c = Newchan();
  c->Type = Devno(dc);
  c->Qid.Type = QTDIR;
  c->Path = Newpath(name);
  return c;
}

ChanRef Devclone(Chan& c) {
  if (c.Flag & COPEN) Panic("clone of open file type {}", char(Device(c).Dc));
  ChanRef clone = Newchan();
  clone->Type = c.Type;
  clone->Dev = c.Dev;
  clone->Mode = c.Mode;
  clone->Qid = c.Qid;
  clone->Offset = c.Offset.load();
  clone->Aux = c.Aux;
  clone->Mqid = c.Mqid;
  return clone;
}

// Moves c, a clone for the device dev, to the entry of this name; false when
// there is none.
static bool walkone(const Dev& dev, Chan& c, std::string_view name, Table tab, DevgenFn gen) {
  if (name == ".") return true;

  Dir dir;
  if (name == "..") {
    if (gen(c, {}, tab, DEVDOTDOT, dir) != 1) {
      Print("devgen walk .. in dev{} {:x} broken\n", dev.Name, c.Qid.Path);
      Error("broken devgen");
    }
    c.Qid = dir.Qid;
    return true;
  }

  if (gen == Devgen && (tab.empty() || c.Qid.Path != tab[0].Qid.Path)) return false;
  for (int i = 0;; i++) {
    int n = gen(c, name, tab, i, dir);
    if (n < 0) return false;
    if (n == 1 && dir.Name == name) {
      c.Qid = dir.Qid;
      return true;
    }
  }
}

std::optional<Walkqid> Devwalk(Chan& c, Names names, Table tab, DevgenFn gen) {
  if (!names.empty() && !Isdir(c)) {
    up->Errstr = Enotdir;
    return {};
  }

  Walkqid wq{.Clone = Devclone(c)};
  wq.Clone->Type = 0;  // the device closes only clones that came all the way
  for (std::string_view name : names) {
    if (!Isdir(*wq.Clone)) break;
    if (!walkone(Device(c), *wq.Clone, name, tab, gen)) {
      up->Errstr = Enonexist;
      if (wq.Nqid == 0) return {};
      break;
    }
    wq.Qid[wq.Nqid++] = wq.Clone->Qid;
  }
  if (wq.Nqid < int(names.size()))
    wq.Clone.reset();
  else
    wq.Clone->Type = c.Type;
  return wq;
}

// The generator's entry for c itself.
static bool findself(Chan& c, Table tab, DevgenFn gen, Dir& dir) {
  for (int i = 0;; i++) {
    int n = gen(c, {}, tab, i, dir);
    if (n < 0) return false;
    if (n == 1 && dir.Qid.Path == c.Qid.Path) return true;
  }
}

std::optional<Walkqid> Devwalk(Chan& c, Names names) {
  return Devwalk(c, names, Device(c).Tab, Device(c).Gen);
}

int64_t Devstat(Chan& c, Buffer buf) { return Devstat(c, buf, Device(c).Tab, Device(c).Gen); }

int64_t Devstat(Chan& c, Buffer buf, Table tab, DevgenFn gen) {
  Dir dir;
  if (!findself(c, tab, gen, dir)) {
    // No generator lists its own directory: it is called as it was reached.
    if (!Isdir(c)) Error(Enonexist);
    std::string_view name = c.Path ? std::string_view(c.Path->S) : "???";
    if (name != "/") name.remove_prefix(name.rfind('/') + 1);
    Devdir(c, c.Qid, name, 0, Eve, DMDIR | 0555, dir);
  }
  uint32_t n = fcall::ConvD2M(dir, buf);
  if (n == 0) Error(Ebadarg);
  return n;
}

int64_t Devdirread(Chan& c, Buffer buf, Table tab, DevgenFn gen) {
  size_t used = 0;
  while (used < buf.size()) {
    Dir dir;
    int n = gen(c, {}, tab, c.Dri, dir);
    if (n < 0) break;
    if (n == 1) {
      uint32_t size = fcall::ConvD2M(dir, buf.subspan(used));
      if (size <= 2) {  // it does not fit
        if (used == 0) Error(Eshort);
        break;
      }
      used += size;
    }
    c.Dri++;
  }
  return int64_t(used);
}

void Devpermcheck(std::string_view owner, uint32_t perm, int omode) {
  static constexpr uint32_t access[] = {4, 2, 6, 1};            // by open mode
  int shift = up->User == owner ? 6 : up->User == Eve ? 3 : 0;  // every file's group is Eve
  uint32_t wanted = access[omode & 3];
  if ((perm >> shift & wanted) != wanted) Error(Eperm);
}

int64_t Devgive(Bytes entry, std::string& owner, uint32_t& perm) {
  if (up->User != owner) Error(Eperm);
  Dir d;
  const uint32_t n = fcall::ConvM2D(entry, d);
  if (n == 0) Error(Estatsmall);
  if (!d.Uid.empty()) owner = d.Uid;
  if (d.Mode != ~0u) perm = d.Mode;
  return n;
}

void Devopencheck(Chan& c, int omode, Table tab, DevgenFn gen) {
  Dir dir;
  if (findself(c, tab, gen, dir)) Devpermcheck(dir.Uid, dir.Mode, omode);
  if (Isdir(c) && omode != OREAD) Error(Eperm);
  Openmode(omode);
}

ChanRef Devopen(ChanRef c, int omode, Table tab, DevgenFn gen) {
  Devopencheck(*c, omode, tab, gen);
  return Opened(std::move(c), omode);
}

ChanRef Opened(ChanRef c, int omode) {
  c->Mode = Openmode(omode);
  c->Offset = 0;
  c->Flag |= COPEN;
  return c;
}

int Openmode(int omode) {
  omode &= ~(OTRUNC | OCEXEC | ORCLOSE);
  if (omode < 0 || omode > OEXEC) Error(Ebadarg);
  return omode == OEXEC ? OREAD : omode;
}

BlockRef Devbread(Chan& c, int64_t n, int64_t offset) {
  BlockRef b = Allocb(n);
  b->Wp += Device(c).Read(c, b->room().first(size_t(n)), offset);
  return b;
}

void Devclose(Chan&) {}
ChanRef Devcreate(ChanRef, std::string_view, int, uint32_t) { Error(Eperm); }
int64_t Devwrite(Chan&, Bytes, int64_t) { Error(Eperm); }
void Devremove(Chan&) { Error(Eperm); }
int64_t Devwstat(Chan&, Bytes) { Error(Eperm); }

int64_t Readstr(int64_t offset, Buffer buf, std::string_view text) {
  if (offset < 0 || uint64_t(offset) >= text.size()) return 0;
  text = text.substr(size_t(offset), buf.size());
  memcpy(buf.data(), text.data(), text.size());
  return int64_t(text.size());
}

}  // namespace kern
