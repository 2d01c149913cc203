// The draw device, #i: how guest programs get pictures.
//
// Opening draw/new makes a client with a directory of its own. Messages go into its
// data file (drawmesg.cpp) and pixels asked for come out; ctl describes an image,
// colormap is the screen's, and refresh tells which windows want to be repainted.
// winname is the name by which a client can attach the whole screen.
//
// A channel holds its client from open to close, and only its maker and Eve get in.
// The last close ends the client, with all its images and windows.

#include "pkg/kern/devdraw.h"

#include "base/bytes.h"
#include "pkg/kern/devtab.h"
#include "pkg/kern/kern.h"

namespace kern {
namespace drawdev {
namespace {

constexpr uint32_t kIounit = 65536;
constexpr std::string_view Enoclient = "no such draw client", Eshortread = "draw read too short";

// A qid's path: the client's slot + 1, or 0, and the kind of file.
enum Kind { Qtopdir, Qnew, Qwinname, Qclientdir, Qdrawdir, Qcolormap, Qctl, Qdata, Qrefresh };
constexpr int kShift = 4;
Kind kindof(const Chan& c) { return Kind(c.Qid.Path & 15); }
size_t slotof(const Chan& c) { return size_t(c.Qid.Path >> kShift) - 1; }  // none: too large
fcall::Qid qid(size_t slot, Kind kind) {
  bool dir = kind == Qtopdir || kind == Qclientdir || kind == Qdrawdir;
  return {(uint64_t(slot) + 1) << kShift | kind, 0, dir ? QTDIR : QTFILE};
}

struct Entry {
  std::string_view Name;
  Kind Is;
  uint32_t Perm;
};
constexpr Entry topdir[] = {{"draw", Qdrawdir, 0555}, {"winname", Qwinname, 0444}};
constexpr Entry clientdir[] = {
    {"colormap", Qcolormap, 0600},
    {"ctl", Qctl, 0600},
    {"data", Qdata, 0600},
    {"refresh", Qrefresh, 0400},
};
constexpr size_t kNoslot = size_t(-1);

int entry(Chan& c, size_t slot, const Entry& e, Dir& dp) {
  Devdir(c, qid(slot, e.Is), e.Name, 0, Eve, e.Perm, dp);
  return 1;
}

std::string clientname(size_t slot) {
  const auto& all = clients();
  return slot < all.size() && all[slot] ? fmt::format("{}", all[slot]->Clientid) : "??";
}

int parent(Chan& c, Dir& dp) {
  if (kindof(c) != Qclientdir) return entry(c, kNoslot, {"#i", Qtopdir, 0500}, dp);
  return entry(c, kNoslot, {clientname(slotof(c)), Qdrawdir, 0500}, dp);
}

int drawgen(Chan& c, std::string_view, Table, int i, Dir& dp) {
  if (i == DEVDOTDOT) return parent(c, dp);
  const size_t n = size_t(i);
  switch (kindof(c)) {
    case Qtopdir:
    case Qwinname:
      return n < std::size(topdir) ? entry(c, kNoslot, topdir[n], dp) : -1;
    case Qdrawdir:
    case Qnew:
      if (n == 0) return entry(c, kNoslot, {"new", Qnew, 0666}, dp);
      if (n > clients().size()) return -1;
      return clients()[n - 1] ? entry(c, n - 1, {clientname(n - 1), Qclientdir, 0555}, dp) : 0;
    default:
      return n < std::size(clientdir) ? entry(c, slotof(c), clientdir[n], dp) : -1;
  }
}

ChanRef drawattach(std::string_view spec) {
  auto started = [] {
    std::lock_guard lock(Drawlock);
    return Gscreen != nullptr;
  };
  static QLock starting;
  {
    std::lock_guard lock(starting);
    if (!started()) Screeninit();
  }
  {
    std::lock_guard lock(Drawlock);
    if (!screenimage()) initscreenimage();
    if (!screenimage()) Error(Enoframe);
  }
  return Devattach('i', spec);
}

std::optional<Walkqid> drawwalk(Chan& c, Names names) {
  std::lock_guard lock(Drawlock);
  if (!screenimage()) Error(Enoframe);
  return Devwalk(c, names, {}, drawgen);
}

int64_t drawstat(Chan& c, Buffer buf) {
  std::lock_guard lock(Drawlock);
  return Devstat(c, buf, {}, drawgen);
}

// --- Opening and closing.

std::shared_ptr<Client> clientof(const Chan& c) {
  const size_t slot = slotof(c);
  auto client = slot < clients().size() ? clients()[slot] : nullptr;
  if (!client) Error(Enoclient);
  if (up->User != client->User && up->User != Eve) Error(Eperm);
  return client;
}

ChanRef drawopen(ChanRef c, int omode) {
  Openmode(omode);  // a mode that is none must not make a client
  std::lock_guard lock(Drawlock);
  if (Isdir(*c)) {
    c = Devopen(std::move(c), omode, {}, drawgen);
  } else if (kindof(*c) != Qwinname) {
    const bool isnew = kindof(*c) == Qnew;
    auto client = isnew ? std::make_shared<Client>() : clientof(*c);
    if (isnew || kindof(*c) == Qctl) {
      if (client->Busy) Error(Einuse);
      Drawflush();
      openscreen(*client);
      client->Busy = true;
    }
    if (isnew) {
      client->User = up->User;
      c->Qid = qid(addclient(client), Qctl);
    }
    client->Files++;
    c->Aux = std::move(client);
  }
  c->Iounit = kIounit;
  return Opened(std::move(c), omode);
}

void drawclose(Chan& c) {
  if (!(c.Flag & COPEN) || !c.Aux) return;
  std::lock_guard lock(Drawlock);
  Client& client = c.aux<Client>();
  if (kindof(c) == Qctl) client.Busy = false;
  if (--client.Files == 0) endclient(client);
}

// --- Reading.

std::string describe(Client& c) {
  if (c.Infoid < 0) Error(Enodrawimage);
  DImage* d = c.Infoid == 0 ? screenimage() : image(c, c.Infoid).get();
  if (!d) Error(Enodrawimage);
  const Memimage& i = *d->Image;
  std::string text = fmt::format("{:11} {:11} {:>11} {:11} ", c.Clientid, c.Infoid,
                                 Chantostr(i.Chan), i.Flags & Frepl ? 1 : 0);
  for (const Rectangle& r : {i.R, i.Clipr})
    text += fmt::format("{:11} {:11} {:11} {:11} ", r.Min.X, r.Min.Y, r.Max.X, r.Max.Y);
  c.Infoid = -1;
  return text;
}

std::string colormap() {
  std::string text;
  for (uint32_t i = 0; i < 256; i++) {
    const Colour c = Getcolor(i);
    text += fmt::format("{:11} {:11} {:11} {:11}\n", i, c.r >> 24, c.g >> 24, c.b >> 24);
  }
  return text;
}

int64_t readdata(Client& c, Buffer buf) {
  if (!c.Readdata) Error("no draw data");
  if (buf.size() < c.Readdata->Data.size()) Error(Eshortread);
  const auto pixels = *std::exchange(c.Readdata, std::nullopt);
  base::putbytes(buf.data(), pixels.Data);
  return std::ssize(pixels.Data);
}

int64_t readrefresh(Client& c, Buffer buf, std::unique_lock<Drawlocktype>& lock) {
  constexpr size_t size = 20;  // of a record
  if (buf.size() < size) Error(Ebadarg);
  while (!c.News) {
    lock.unlock();
    {
      auto reader = Eqlock(c.Refq);
      Sleep(c.Refrend, [&] { return c.News.load(); });
    }
    lock.lock();
  }
  uint8_t* p = buf.data();
  for (size_t left = buf.size(); left >= size && !c.Refreshes.empty(); left -= size) {
    const auto [id, r] = c.Refreshes.back();
    for (int64_t v : {int64_t(id), r.Min.X, r.Min.Y, r.Max.X, r.Max.Y}) {
      base::putle(p, uint32_t(v));
      p += 4;
    }
    c.Refreshes.pop_back();
  }
  c.Refreshme = false;
  c.tellnews();
  return p - buf.data();
}

int64_t drawread(Chan& c, Buffer buf, int64_t offset) {
  std::unique_lock lock(Drawlock);
  if (Isdir(c)) return Devdirread(c, buf, {}, drawgen);
  if (kindof(c) == Qwinname) return Readstr(offset, buf, screenname());
  Client& client = c.aux<Client>();
  switch (kindof(c)) {
    case Qcolormap:
      return Readstr(offset, buf, colormap());
    case Qctl:
      if (buf.size() < 144) Error(Eshortread);
      return Readstr(0, buf, describe(client));
    case Qdata:
      return readdata(client, buf);
    default:
      return readrefresh(client, buf, lock);
  }
}

// --- Writing.

// Sets the colour that a line gives: an index and its red, green and blue.
void setcolour(std::string_view line) {
  const auto words = Tokenize(line, 4);
  if (words.size() != 4) Error(Ebadarg);
  uint32_t v[4];
  for (int k = 0; k < 4; k++) {
    const Number n = strtoul(words[k]);
    if (n.value > 255 || (k == 3 && !n.ok)) Error(Ebadarg);
    v[k] = uint32_t(n.value);
  }
  constexpr uint32_t all = 0x01010101;
  Setcolor(v[0], {v[1] * all, v[2] * all, v[3] * all});
}

// Takes whole lines only.
int64_t setcolormap(std::string_view text) {
  size_t done = 0;
  for (;;) {
    std::string_view rest = text.substr(done, 127);
    size_t end = rest.find('\n');
    if (end == rest.npos) return int64_t(done);
    setcolour(rest.substr(0, end + 1));
    done += end + 1;
  }
}

int64_t drawwrite(Chan& c, Bytes data, int64_t) {
  if (Isdir(c)) Error(Eisdir);
  if (!c.Aux) Error(Enoclient);
  std::lock_guard lock(Drawlock);
  Client& client = c.aux<Client>();
  switch (kindof(c)) {
    case Qcolormap:
      return setcolormap(base::textof(data));
    case Qctl:
      if (data.size() != 4) Error("unknown draw control request");
      client.Infoid = int32_t(base::le<uint32_t>(data.data()));
      break;
    case Qdata:
      Drawmesg(client, data);
      break;
    default:
      Error(Ebadusefd);
  }
  return std::ssize(data);
}

}  // namespace
}  // namespace drawdev

const Dev drawdevtab = {
    .Dc = 'i',
    .Name = "draw",
    .Init = drawdev::startdraw,
    .Attach = drawdev::drawattach,
    .Walk = drawdev::drawwalk,
    .Stat = drawdev::drawstat,
    .Open = drawdev::drawopen,
    .Close = drawdev::drawclose,
    .Read = drawdev::drawread,
    .Write = drawdev::drawwrite,
};

}  // namespace kern
