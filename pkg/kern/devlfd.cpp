// Host descriptors as channels: a way into the kernel for what the program has
// already open, like the connection to its own file server.
//
// Such a channel is made around the descriptor and given to a process. It has no
// name, so nothing leads to it by a walk, and it is a stream, whatever the host's
// file is.

#include "pkg/kern/devtab.h"
#include "pkg/kern/hooks.h"
#include "pkg/kern/hostfile.h"
#include "pkg/kern/kern.h"

namespace kern {

static ChanRef Lfdchan(int fd) {
  ChanRef c = Newchan();
  c->Type = Devno('L');
  c->Aux = std::make_shared<Hostfile>(Fd(fd));
  c->Path = Newpath("fd");
  return Opened(std::move(c), ORDWR);
}

int Lfdfd(int fd) {
  try {
    return Newfd(Lfdchan(fd), 0);
  } catch (const Kerror&) {
    return -1;
  }
}

static ChanRef lfdattach(std::string_view) { Error(Egreg); }
static std::optional<Walkqid> lfdwalk(Chan&, Names) { Error(Egreg); }
static int64_t lfdstat(Chan&, Buffer) { Error(Egreg); }
static ChanRef lfdopen(ChanRef, int) { Error(Egreg); }
static int64_t lfdread(Chan& c, Buffer buf, int64_t) { return c.aux<Hostfile>().read(buf); }
static int64_t lfdwrite(Chan& c, Bytes data, int64_t) { return c.aux<Hostfile>().write(data); }
static void lfdbwrite(Chan& c, BlockRef& b) { c.aux<Hostfile>().writenow(b); }

const Dev lfddevtab = {
    .Dc = 'L',
    .Name = "lfd",
    .Attach = lfdattach,
    .Walk = lfdwalk,
    .Stat = lfdstat,
    .Open = lfdopen,
    .Read = lfdread,
    .Write = lfdwrite,
    .Bwrite = lfdbwrite,
};

}  // namespace kern
