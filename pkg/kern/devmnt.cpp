// The mount device: files of a 9P server as files of the kernel.
//
// A channel stands for one fid of the server, under the same number, and every
// operation is a request or a few. Nothing is cached. A channel that the server
// has not accepted yet belongs to the root device, whose close sends nothing.

#include <algorithm>
#include <atomic>

#include "pkg/kern/devtab.h"
#include "pkg/kern/kern.h"
#include "pkg/kern/mntrpc.h"

namespace kern {

using namespace fcall;

static std::atomic<uint32_t> id = 1;  // tells the mounted trees apart

ChanRef Mntattach(Chan& c, Chan* ac, std::string_view spec, int flags) {
  if (ac && ac->Mchan.get() != &c) Error(Ebadusefd);
  Mntversion(c);

  ChanRef root = Devattach('M', {});
  const int type = std::exchange(root->Type, 0);
  root->Dev = id++;
  root->Mchan = Share(c);
  Mntreply r = mountcall(*root,
                         {.Type = Tattach,
                          .Fid = uint32_t(root->Fid),
                          .Afid = ac ? uint32_t(ac->Fid) : NOFID,
                          .Uname = up->User,
                          .Aname = std::string(spec)},
                         root.get());
  root->Type = type;
  root->Qid = root->Mqid = r.Qid;
  if (flags & MCACHE) root->Flag |= CCACHE;
  return root;
}

static ChanRef noattach(std::string_view) { Error("mount/attach disallowed"); }

static std::optional<Walkqid> mntwalk(Chan& c, Names names) {
  if (names.size() > MAXWELEM) Error("devmnt: too many name elements");
  Walkqid wq{.Clone = Devclone(c)};
  wq.Clone->Type = 0;

  Mntreply r = mountrpc(c,
                        {.Type = Twalk,
                         .Fid = uint32_t(c.Fid),
                         .Newfid = uint32_t(wq.Clone->Fid),
                         .Nwname = uint16_t(names.size()),
                         .Wname = {names.begin(), names.end()}},
                        wq.Clone.get());
  if (r.Type == Rerror) {
    up->Errstr = Kstrcpy(r.Ename, ERRMAX);
    return {};
  }
  if (r.Nwqid > names.size()) Error("too many QIDs returned by walk");

  wq.Nqid = r.Nwqid;
  std::ranges::copy(r.Wqid, wq.Qid.begin());
  if (r.Nwqid < names.size()) {
    wq.Clone.reset();
    if (r.Nwqid > 0) return wq;
    up->Errstr = Enonexist;  // not that of an earlier call, which may have been a note
    return {};
  }
  wq.Clone->Type = c.Type;
  wq.Clone->Mchan = c.Mchan.share();
  wq.Clone->Flag |= c.Flag & CCACHE;
  if (r.Nwqid > 0) wq.Clone->Qid = r.Wqid.back();
  return wq;
}

// Checks an entry from the server and puts our device in it.
static void mntdirfix(Buffer entry, const Chan& c) {
  Validstat(entry);
  PBIT16(entry.subspan(2), uint16_t(Device(c).Dc));
  PBIT32(entry.subspan(4), c.Dev);
}

static int64_t mntstat(Chan& c, Buffer buf) {
  if (buf.size() < 2) Error(Estatsmall);
  Mntreply r = mountcall(c, {.Type = Tstat, .Fid = uint32_t(c.Fid)});
  if (r.Nstat > buf.size()) {  // the caller learns the size
    PBIT16(buf, uint16_t(r.Nstat - 2));
    return 2;
  }
  std::ranges::copy(r.Stat, buf.begin());
  mntdirfix(buf.first(r.Nstat), c);
  return r.Nstat;
}

static ChanRef opened(ChanRef c, int omode, const Mntreply& r) {
  const uint32_t most = Mntmsize(*c) - IOHDRSZ;
  c->Qid = r.Qid;
  c->Iounit = r.Iounit ? std::min(r.Iounit, most) : most;
  return Opened(std::move(c), omode);
}

static ChanRef mntopen(ChanRef c, int omode) {
  Mntreply r = mountcall(*c, {.Type = Topen, .Fid = uint32_t(c->Fid), .Mode = uint8_t(omode)});
  return opened(std::move(c), omode, r);
}

static ChanRef mntcreate(ChanRef c, std::string_view name, int omode, uint32_t perm) {
  Mntreply r = mountcall(*c, {.Type = Tcreate,
                              .Fid = uint32_t(c->Fid),
                              .Perm = perm,
                              .Name = std::string(name),
                              .Mode = uint8_t(omode)});
  return opened(std::move(c), omode, r);
}

static void mntclose(Chan& c) { mountcall(c, {.Type = Tclunk, .Fid = uint32_t(c.Fid)}, &c); }
static void mntremove(Chan& c) { mountcall(c, {.Type = Tremove, .Fid = uint32_t(c.Fid)}, &c); }

static int64_t mntwstat(Chan& c, Bytes entry) {
  mountcall(
      c, {.Type = Twstat, .Fid = uint32_t(c.Fid), .Nstat = uint16_t(entry.size()), .Stat = entry});
  return int64_t(entry.size());
}

// Transfers size bytes in as many requests as it takes, until one comes short.
// `request` makes the request for the next n bytes from `done` on, and `finish`
// says how many its reply has moved.
template <class Request, class Finish>
static int64_t transfer(Chan& c, size_t size, Request request, Finish finish) {
  for (size_t done = 0;;) {
    const uint32_t n = uint32_t(std::min<size_t>(size - done, c.Iounit));
    Mntreply r = mountcall(c, request(done, n));
    const size_t moved = finish(r, done, std::min(r.Count, n));
    done += moved;
    if (moved != n || done == size) return int64_t(done);
  }
}

static int64_t mntread(Chan& c, Buffer buf, int64_t offset) {
  size_t n = 0;
  auto request = [&](size_t done, uint32_t count) -> Fcall {
    return {
        .Type = Tread, .Fid = uint32_t(c.Fid), .Offset = offset + int64_t(done), .Count = count};
  };
  auto finish = [&](Mntreply& r, size_t done, uint32_t count) {
    const size_t part = size_t(Readblist(r.B.get(), buf.subspan(done, count), 0));
    n = done + part;
    return part;
  };
  try {
    transfer(c, buf.size(), request, finish);
  } catch (const Kerror&) {
    if (n == 0) throw;  // what has come counts: a stream would not give it again
  }
  if (!Isdir(c)) return int64_t(n);

  Buffer entries = buf.first(n);
  while (entries.size() > 2) {
    size_t size = GBIT16(entries) + size_t(2);
    if (size > entries.size()) break;
    mntdirfix(entries.first(size), c);
    entries = entries.subspan(size);
  }
  if (!entries.empty()) Error("invalid directory entry received from server");
  return int64_t(n);
}

static int64_t mntwrite(Chan& c, Bytes data, int64_t offset) {
  return transfer(
      c, data.size(),
      [&](size_t done, uint32_t count) -> Fcall {
        return {.Type = Twrite,
                .Fid = uint32_t(c.Fid),
                .Offset = offset + int64_t(done),
                .Count = count,
                .Data = data.subspan(done, count)};
      },
      [](Mntreply&, size_t, uint32_t count) { return size_t(count); });
}

const Dev mntdevtab = {
    .Dc = 'M',
    .Name = "mnt",
    .Attach = noattach,
    .Walk = mntwalk,
    .Stat = mntstat,
    .Open = mntopen,
    .Create = mntcreate,
    .Close = mntclose,
    .Read = mntread,
    .Write = mntwrite,
    .Remove = mntremove,
    .Wstat = mntwstat,
};

}  // namespace kern
