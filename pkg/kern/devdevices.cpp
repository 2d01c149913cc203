// Device services as files: cameras, sensors, location, notifications.
//
// The kernel knows nothing of what the files mean. It lists the names that the
// installed tree offers and passes opens, reads and writes on to it. Any of these
// may take minutes, when a user has to grant it first, so no lock is held over them,
// and a note ends the wait. A file that is open goes on with its handle when the tree
// is replaced.
//
// Programs look in /dev for names of all kinds, and what no other device has is looked
// for here. So the tree is asked only for names that it knows.
//
// Names get numbers when they are first seen and keep them, so a file that
// disappears and returns is the same file.

#include <algorithm>
#include <mutex>

#include "base/once.h"
#include "pkg/kern/devtab.h"
#include "pkg/kern/hooks.h"
#include "pkg/kern/hostcall.h"
#include "pkg/kern/kern.h"

namespace kern {

constexpr size_t kMost = 16 << 20;  // bytes in one read or write

namespace {
struct Devices {
  Lock lock;  // guards the rest
  std::shared_ptr<Devicefs> fs;
  std::vector<std::string> names;  // a file's qid path is its name's place, from 1
};
}  // namespace

static Devices& devices() { return base::sole<Devices>(); }

void Setdevicefs(std::shared_ptr<Devicefs> fs) {
  std::lock_guard lock(devices().lock);
  devices().fs.swap(fs);  // the old one ends after the lock
}

static std::shared_ptr<Devicefs> devicefs() {
  std::lock_guard lock(devices().lock);
  return devices().fs;
}

static uint64_t devicepath(const std::string& name) {
  std::lock_guard lock(devices().lock);
  auto at = std::ranges::find(devices().names, name);
  if (at == devices().names.end()) at = devices().names.insert(at, name);
  return uint64_t(at - devices().names.begin() + 1);
}

static std::string devicename(uint64_t path) {
  std::lock_guard lock(devices().lock);
  return devices().names[path - 1];
}

// A directory with the files of these names, or with all: for one operation, since each
// question to the tree may take a while.
class Listing {
 public:
  explicit Listing(Names names) {
    for (std::string_view name : names) add(std::string(name));
  }
  Listing() { add(""); }
  operator Table() const { return tab_; }

 private:
  void add(const std::string& name) {
    auto fs = devicefs();
    if (!fs || (!name.empty() && !fs->Knows(name))) return;
    files_.push_back(Hostcall([fs = std::move(fs), name] { return fs->Files(name); }));
    for (const Devicefile& f : files_.back())
      tab_.push_back({f.Name, {.Path = devicepath(f.Name)}, 0, f.Perm});
  }

  std::vector<std::vector<Devicefile>> files_;  // whose names the table has
  std::vector<Dirtab> tab_ = {{"#N", {.Type = QTDIR}, 0, DMDIR | 0555}};
};

static std::optional<Walkqid> deviceswalk(Chan& c, Names names) {
  return Devwalk(c, names, Listing(names), Devgen);
}

// The file that a channel stands for, if the tree still has it.
static Listing listingof(const Chan& c) {
  const std::string name = devicename(c.Qid.Path);
  const std::string_view names[] = {name};
  return Listing(names);
}

static int64_t devicesstat(Chan& c, Buffer buf) {
  if (Isdir(c)) return Devstat(c, buf, {}, Devgen);
  return Devstat(c, buf, listingof(c), Devgen);
}

static ChanRef devicesopen(ChanRef c, int omode) {
  if (Isdir(*c)) return Devopen(std::move(c), omode, {}, Devgen);
  Dir file;
  if (Devgen(*c, {}, listingof(*c), 0, file) < 0) Error(Enonexist);
  Devpermcheck(Eve, file.Mode, omode);
  const int mode = Openmode(omode);

  auto fs = devicefs();
  if (!fs) Error(Enonexist);
  auto handle = Hostcall(
      [fs = std::move(fs), name = file.Name, mode] { return fs->Open(name, mode); }, usercalls);
  if (!handle) Error(handle.err().text());
  c->Aux = *handle;
  return Opened(std::move(c), omode);
}

static std::shared_ptr<Devicehandle> handleof(Chan& c) {
  if (!c.Aux) Error(Egreg);
  return std::static_pointer_cast<Devicehandle>(c.Aux);
}

static int64_t devicesread(Chan& c, Buffer buf, int64_t offset) {
  if (Isdir(c)) return Devdirread(c, buf, Listing(), Devgen);
  struct Got {
    std::vector<uint8_t> data;
    Deviceresult result;
  };
  const size_t most = std::min(buf.size(), kMost);
  auto read = [handle = handleof(c), most, offset] {
    Got g{.data = std::vector<uint8_t>(most)};
    g.result = handle->Read(g.data, offset);
    return g;
  };
  const Got got = Hostcall(std::move(read), usercalls);
  const Deviceresult& r = got.result;
  if (r.Error && r.Count == 0) Error(r.Error.text());
  std::copy_n(got.data.begin(), r.Count, buf.begin());
  return r.Count;
}

static int64_t deviceswrite(Chan& c, Bytes data, int64_t offset) {
  if (Isdir(c)) Error(Eisdir);
  data = data.first(std::min(data.size(), kMost));
  auto write = [handle = handleof(c), copy = std::vector(data.begin(), data.end()), offset] {
    return handle->Write(copy, offset);
  };
  const Deviceresult r = Hostcall(std::move(write), usercalls);
  if (r.Error) Error(r.Error.text());
  return r.Count;
}

const Dev devicesdevtab = {
    .Dc = 'N',
    .Name = "devices",
    .Walk = deviceswalk,
    .Stat = devicesstat,
    .Open = devicesopen,
    .Read = devicesread,
    .Write = deviceswrite,
};

}  // namespace kern
