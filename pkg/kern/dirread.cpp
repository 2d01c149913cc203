// Directories as processes see them.
//
// A device lists its own files. A process sees more: a directory may be a union
// of several, whose entries come one after the other, and an entry may be a mount
// point, which must look like what is mounted there. A mounted file's entry can
// be longer than the one that it covers, so what the device gave for a buffer may
// no longer fit into it.
//
// So entries go through a store in the channel: they come in as the device gave
// them and leave, as far as the caller's buffer goes, as the process sees them.
// The store is empty between most reads. The device's offset counts what came in,
// the caller's what left.

#include "pkg/kern/dirread.h"

#include <shared_mutex>

#include "pkg/kern/pgrp.h"
#include "pkg/kern/sys.h"

namespace kern {

using fcall::GBIT16, fcall::GBIT32, fcall::GBIT64;

// The first entry of a list of whole ones.
static Bytes first(Bytes entries) { return entries.first(GBIT16(entries) + 2u); }

static void checkentries(Bytes entries) {
  while (!entries.empty()) {
    size_t size = entries.size() < 2 ? 0 : GBIT16(entries) + 2u;
    if (size > entries.size() || fcall::Statcheck(entries.first(size)) < 0)
      Error("oops in rockfix");
    entries = entries.subspan(size);
  }
}

// The entry of a mount point as it looks with the mounted file there. Empty when
// the entry stays: nothing is mounted, the directory is itself part of the union,
// or the mounted file does not answer.
static std::vector<uint8_t> mountedentry(Bytes entry) {
  const uint16_t dc = GBIT16(entry.subspan(2));
  int type = Devno(dc);
  uint32_t dev = GBIT32(entry.subspan(4));
  Qid qid{.Path = GBIT64(entry.subspan(13)), .Vers = GBIT32(entry.subspan(9)), .Type = entry[8]};

  ChanRef file;
  MheadRef head;
  if (!Findmount(file, &head, type, dev, qid)) {
    if (dc != 'M') return {};
    type = Devno('U');  // files of the host are shown as a server's, too
    if (!Findmount(file, &head, type, dev, qid)) return {};
  }
  {
    std::shared_lock lock(head->Lock);
    for (Mount* m : head->Union) {
      if (Eqchantdqid(*m->To, type, dev, qid)) return {};
    }
  }
  try {
    Dir d = Dirchanstat(*file);
    d.Name = fcall::entryname(entry);
    return packed(d);
  } catch (const Kerror& e) {
    if (e.Text == Eintr) throw;  // or a process could not be killed while servers hang
    return {};
  }
}

// Moves entries from the store to buf, as the process sees them. Those in front
// that are too long for the whole buffer stay, for a reader with a larger one.
static int64_t deliver(std::vector<uint8_t>& store, Buffer buf) {
  size_t from = 0, to = 0, used = 0;
  while (to < store.size()) {
    Bytes entry = first(Bytes(store).subspan(to));
    std::vector<uint8_t> mounted = mountedentry(entry);
    Bytes shown = mounted.empty() ? entry : mounted;
    bool fits = shown.size() <= buf.size() - used;
    if (!fits && used > 0) break;
    to += entry.size();
    if (fits) {
      std::ranges::copy(shown, buf.begin() + ptrdiff_t(used));
      used += shown.size();
    } else {
      from = to;
    }
  }
  store.erase(store.begin() + ptrdiff_t(from), store.begin() + ptrdiff_t(to));
  return int64_t(used);
}

// The member of a union at this place; none at the end.
static ChanRef member(Mhead& head, int i) {
  std::shared_lock lock(head.Lock);
  return size_t(i) < head.Union.size() ? head.Union[size_t(i)]->To.share() : ChanRef();
}

static int64_t readmember(Chan& c, Chan& to, Buffer buf) {
  try {
    if (!c.Umc) {
      ChanRef clone = Cclone(to);
      c.Umc = Device(*clone).Open(std::move(clone), OREAD);
    }
    int64_t n = Device(*c.Umc).Read(*c.Umc, buf, c.Umc->Offset);
    c.Umc->Offset += n;
    return n;
  } catch (const Kfault&) {
    throw;
  } catch (const Kerror& e) {
    // These two are about the read, not the member, whose entries must not be lost.
    if (e.Text == Eintr || e.Text == Eshort) throw;
    return 0;
  }
}

// The next entries of a union: each member's in turn, and none of a member that
// cannot be read.
static int64_t unionread(Chan& c, Buffer buf) {
  while (ChanRef to = member(*c.Umh, c.Uri)) {
    int64_t n = readmember(c, *to, buf);
    if (n > 0) return n;
    c.Umc.reset();
    ++c.Uri;
  }
  return 0;
}

// Takes in the next entries of the directory, with buf as scratch. False at the end.
static bool fetch(Chan& c, Buffer buf, int64_t offset) {
  int64_t n;
  if (c.Umh) {
    n = unionread(c, buf);
  } else {
    if (offset != c.Offset) Error(Edirseek);
    n = Device(c).Read(c, buf, c.Devoffset);
  }
  Bytes entries = buf.first(size_t(n));
  checkentries(entries);
  c.Dirrock.insert(c.Dirrock.end(), entries.begin(), entries.end());
  c.Devoffset += n;
  return n > 0;
}

static void rewind(Chan& c) {
  c.Offset = c.Devoffset = 0;
  c.Dirrock.clear();
  c.Dri = c.Uri = 0;
  c.Umc.reset();
}

int64_t Dirread(Chan& c, Buffer buf, std::optional<int64_t> at) {
  auto lock = Eqlock(c.Dirqlock);
  int64_t offset = at.value_or(c.Offset);
  if (offset < 0) Error(Enegoff);
  if (offset == 0) rewind(c);

  int64_t n = deliver(c.Dirrock, buf);
  while (n == 0 && fetch(c, buf, offset)) n = deliver(c.Dirrock, buf);
  if (n == 0 && !c.Dirrock.empty()) Error(Eshort);
  c.Offset += n;
  return n;
}

}  // namespace kern
