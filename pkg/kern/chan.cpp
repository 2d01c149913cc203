// Channels, their numbers, and the names they were reached by.

#include "pkg/kern/chan.h"

#include "base/once.h"
#include "pkg/kern/dev.h"
#include "pkg/kern/error.h"
#include "pkg/kern/pgrp.h"
#include "pkg/kern/sys.h"

namespace kern {

int32_t Decref(Ref& r) {
  int32_t count = r.Count.fetch_sub(1, std::memory_order_acq_rel) - 1;
  if (count < 0) Panic("decref");
  return count;
}

// ---- Channels ----

std::atomic<int64_t> livechans = 0;

// Numbers of closed channels are used again, the latest first, so that they
// stay small.
namespace {
class Fids {
 public:
  int take() {
    std::scoped_lock lock(lock_);
    if (free_.empty()) return ++last_;
    int fid = free_.back();
    free_.pop_back();
    return fid;
  }
  void give(int fid) {
    std::scoped_lock lock(lock_);
    free_.push_back(fid);
  }

 private:
  Lock lock_;
  int last_ = 0;
  std::vector<int> free_;
};
}  // namespace

static Fids& fids() { return base::sole<Fids>(); }

ChanRef Newchan() {
  ChanRef c(new Chan);
  livechans++;
  c->Fid = fids().take();
  return c;
}

void Putref(Chan* c) {
  if (Decref(*c) > 0) return;
  if (Mnt* m = c->Mux) Muxclose(m);
  Quietly([c] { Device(*c).Close(*c); });
  int fid = c->Fid;
  delete c;
  livechans--;
  // The mount driver sets 0 when it gives a number up: its server may still use it.
  if (fid != 0) fids().give(fid);
}

ChanRef Cclone(Chan& c) {
  auto walked = Device(c).Walk(c, {});
  if (!walked || !walked->Clone) Error("clone failed");
  walked->Clone->Path = c.Path.share();
  return std::move(walked->Clone);
}

ChanRef Cunique(ChanRef c) {
  if (c->Count != 1) c = Cclone(*c);
  if (c->Umh) {
    Print("cunique umh != nil\n");
    c->Umh.reset();
  }
  return c;
}

bool Eqchantdqid(const Chan& c, int type, uint32_t dev, const Qid& qid) {
  return c.Qid.Path == qid.Path && c.Type == type && c.Dev == dev;
}

bool Eqchan(const Chan& a, const Chan& b) { return Eqchantdqid(a, b.Type, b.Dev, b.Qid); }

// ---- Paths ----

PathRef Newpath(std::string_view name) {
  if (name.find('/') != name.npos && name != "#/" && name != "/") Print("newpath: {}\n", name);
  PathRef p(new Path);
  p->S = name;
  p->Mtpt.emplace_back();
  return p;
}

void Putref(Path* p) {
  if (Decref(*p) == 0) delete p;
}

PathRef uniquepath(PathRef p) {
  if (p->Count == 1) return p;
  PathRef copy(new Path);
  copy->S = p->S;
  copy->Mtpt.reserve(p->Mtpt.size() + 1);  // most copies are made to add an element
  for (const ChanRef& c : p->Mtpt) copy->Mtpt.push_back(c.share());
  return copy;
}

// Cleans a name that has got a ".." at its end. A device's root is #c, not #c/,
// but the root device's is #/.
static void fixdotdotname(std::string& name) {
  if (!name.starts_with('#')) {
    name = Cleanname(name);
    return;
  }
  size_t slash = name.find('/');
  if (slash == name.npos) return;
  std::string rest = Cleanname(std::string_view(name).substr(slash));
  name.resize(slash);
  if (rest != "/" || slash == 1) name += rest;
}

PathRef addelem(PathRef p, std::string_view element, Chan* from) {
  if (element == ".") return p;
  p = uniquepath(std::move(p));
  if (!p->S.empty() && !p->S.ends_with('/') && !element.starts_with('/')) p->S += '/';
  p->S += element;
  if (element == "..") {
    fixdotdotname(p->S);
    if (p->Mtpt.size() > 1) p->Mtpt.pop_back();
  } else {
    p->Mtpt.push_back(from ? Share(*from) : ChanRef());
  }
  return p;
}

}  // namespace kern
