// The mount table, and the groups that processes share.
//
// A name space owns its mounts in one list, in the order they were made, which
// is how /proc/N/ns shows them and how a new process can repeat them. Each mount
// point's head holds its union as pointers into that list. Whatever leaves the
// table moves to a list of the caller's, which is released after the locks:
// closing a channel may mean a request to a server.

#include "pkg/kern/pgrp.h"

#include <fmt/format.h>

#include <algorithm>
#include <mutex>
#include <shared_mutex>
#include <unordered_map>

#include "base/text.h"
#include "pkg/kern/kern.h"

namespace kern {

constexpr std::string_view Emount = "inconsistent mount";

PgrpRef Newpgrp() { return PgrpRef(new Pgrp); }
RgrpRef Newrgrp() { return RgrpRef(new Rgrp); }
EgrpRef Newegrp() { return EgrpRef(new Egrp); }

static std::vector<MheadRef>& bucketof(Pgrp& pg, const Qid& qid) {
  return pg.Mnthash[qid.Path % pg.Mnthash.size()];
}

static auto findhead(std::vector<MheadRef>& bucket, int type, uint32_t dev, const Qid& qid) {
  return std::ranges::find_if(
      bucket, [&](const MheadRef& m) { return Eqchantdqid(*m->From, type, dev, qid); });
}

// Moves one member of a union, or all of them, out of the name space.
static void removemounts(Pgrp& pg, Mhead& head, const Mount* one, std::list<Mount>& gone) {
  std::erase_if(head.Union, [&](const Mount* m) { return !one || m == one; });
  for (auto it = pg.Mntorder.begin(); it != pg.Mntorder.end();) {
    auto m = it++;
    if (one ? &*m == one : m->Umh == &head) gone.splice(gone.end(), pg.Mntorder, m);
  }
}

// The mounts that binding `what` makes: itself, and the rest of the union that
// it stands for. Each once: unions that are bound to each other would double each time.
static std::list<Mount> newmounts(Chan& what, int flag, std::string_view spec) {
  std::list<Mount> made;
  made.push_back({.To = Share(what), .Mflag = flag, .Spec = std::string(spec)});
  if (!what.Umh) return made;

  int order = flag & MORDER;
  std::shared_lock lock(what.Umh->Lock);
  const std::vector<Mount*>& members = what.Umh->Union;
  bool creates = members.empty() || (members.size() == 1 && (members[0]->Mflag & MCREATE));
  if ((flag & MCREATE) && !creates) Error(Emount);
  for (size_t i = 1; i < members.size(); i++) {
    auto same = [&](const Mount& m) { return Eqchan(*m.To, *members[i]->To); };
    if (std::ranges::any_of(made, same)) continue;
    made.push_back({.To = members[i]->To.share(),
                    .Mflag = order == MREPL ? int(MAFTER) : order,
                    .Spec = members[i]->Spec});
  }
  return made;
}

void Cmount(Chan& what, Chan& old, int flag, std::string_view spec) {
  int order = flag & MORDER;
  if (old.Umh) Print("cmount: unexpected umh\n");
  if (Isdir(old) != Isdir(what) || (!Isdir(old) && order != MREPL)) Error(Emount);

  std::list<Mount> gone, made = newmounts(what, flag, spec);
  Pgrp& pg = *up->Pgrp;
  std::unique_lock ns(pg.Ns);

  std::vector<MheadRef>& bucket = bucketof(pg, old.Qid);
  auto it = findhead(bucket, old.Type, old.Dev, old.Qid);
  if (it == bucket.end()) {
    it = bucket.emplace(it, new Mhead);
    (*it)->From = Share(old);
    if (order != MREPL) {  // the directory itself is a member of the union it starts
      Mount& self = pg.Mntorder.emplace_back(Mount{.Umh = it->get(), .To = Share(old), .Mflag = 0});
      (*it)->Union.push_back(&self);
    }
  }

  Mhead& head = **it;
  if (order != MREPL && what.Umh.get() == &head) return;  // a union has its own members already
  std::unique_lock lock(head.Lock);
  if (order == MREPL) removemounts(pg, head, nullptr, gone);
  auto at = order == MBEFORE ? head.Union.begin() : head.Union.end();
  for (Mount& m : made) {
    m.Umh = &head;
    at = head.Union.insert(at, &m) + 1;
  }
  pg.Mntorder.splice(pg.Mntorder.end(), made);
}

void Cunmount(Chan& mnt, Chan* mounted) {
  if (mnt.Umh)
    Print("cunmount newp extra umh {} has {}\n", fmt::ptr(&mnt), fmt::ptr(mnt.Umh.get()));

  std::list<Mount> gone;
  MheadRef head;
  Pgrp& pg = *up->Pgrp;
  std::unique_lock ns(pg.Ns);

  std::vector<MheadRef>& bucket = bucketof(pg, mnt.Qid);
  auto it = findhead(bucket, mnt.Type, mnt.Dev, mnt.Qid);
  if (it == bucket.end()) Error("not mounted");
  head = it->share();
  std::unique_lock lock(head->Lock);

  const Mount* one = nullptr;
  if (mounted) {
    auto m = std::ranges::find_if(head->Union, [&](const Mount* m) {
      return Eqchan(*m->To, *mounted) || (m->To->Mchan && Eqchan(*m->To->Mchan, *mounted));
    });
    if (m == head->Union.end()) Error("not in union");
    one = *m;
  }
  removemounts(pg, *head, one, gone);
  if (head->Union.empty()) bucket.erase(it);
}

bool Findmount(ChanRef& c, MheadRef* m, int type, uint32_t dev, const Qid& qid) {
  ChanRef to;
  MheadRef head;
  {
    Pgrp& pg = *up->Pgrp;
    std::shared_lock ns(pg.Ns);
    std::vector<MheadRef>& bucket = bucketof(pg, qid);
    auto it = findhead(bucket, type, dev, qid);
    if (it == bucket.end()) return false;
    to = (*it)->Union[0]->To.share();
    if (m) head = it->share();
  }
  c = std::move(to);
  if (m) *m = std::move(head);
  return true;
}

void Pgrpcpy(Pgrp& to, Pgrp& from) {
  std::unique_lock target(to.Ns);
  std::shared_lock source(from.Ns);

  std::unordered_map<const Mount*, Mount*> copies;
  for (const Mount& m : from.Mntorder)
    copies[&m] =
        &to.Mntorder.emplace_back(Mount{.To = m.To.share(), .Mflag = m.Mflag, .Spec = m.Spec});

  for (size_t i = 0; i < from.Mnthash.size(); i++)
    for (const MheadRef& head : from.Mnthash[i]) {
      MheadRef& copy = to.Mnthash[i].emplace_back(new Mhead);
      copy->From = head->From.share();
      for (const Mount* m : head->Union) {
        copies[m]->Umh = copy.get();
        copy->Union.push_back(copies[m]);
      }
    }
  to.Devmask = from.Devmask;
}

void Devmask(Pgrp& pgrp, bool invert, std::string_view devices) {
  std::bitset<256> set;
  while (!devices.empty()) {
    base::Decoded d = base::decoderune(devices);
    devices.remove_prefix(size_t(d.length));
    int type = Devno(char32_t(d.rune));
    if (type >= 0) set.set(size_t(type));
  }
  std::unique_lock lock(pgrp.Ns);
  pgrp.Devmask |= invert ? ~set : set;
}

bool Devmasked(Pgrp& pgrp, int type) {
  std::shared_lock lock(pgrp.Ns);
  return pgrp.Devmask[size_t(type)];
}

FgrpRef Dupfgrp(Fgrp* f) {
  FgrpRef copy(new Fgrp);
  if (!f) {
    copy->Fd.resize(DELTAFD);
    return copy;
  }
  std::lock_guard lock(f->Lk);
  copy->Maxfd = f->Maxfd;
  copy->Fd.resize(size_t(f->Maxfd / DELTAFD + 1) * DELTAFD);
  for (size_t i = 0; i <= size_t(f->Maxfd); i++) {
    copy->Fd[i].C = f->Fd[i].C.share();
    copy->Fd[i].Flag = f->Fd[i].Flag;
  }
  return copy;
}

void Putref(Mhead* m) {
  if (Decref(*m) > 0) return;
  if (!m->Union.empty()) Panic("putmhead: mount != nil");
  delete m;
}

void Putref(Pgrp* g) {
  if (Decref(*g) > 0) return;
  // A channel may keep a head, and read its union, for longer.
  for (auto& bucket : g->Mnthash)
    for (MheadRef& head : bucket) {
      std::unique_lock lock(head->Lock);
      head->Union.clear();
    }
  delete g;
}

void Putref(Fgrp* g) {
  if (Decref(*g) == 0) delete g;
}

void Putref(Rgrp* g) {
  if (Decref(*g) == 0) delete g;
}

void Putref(Egrp* g) {
  if (Decref(*g) == 0) delete g;
}

}  // namespace kern
