// Device services as files: cameras, sensors, location, notifications.
//
// The kernel knows nothing of what the files mean. It lists the names that the
// installed tree offers and passes opens, reads and writes on to it. Any of these
// may take seconds, so no lock is held over them. A file that is open goes on with
// its handle when the tree is replaced.
//
// Names get numbers when they are first seen and keep them, so a file that
// disappears and returns is the same file.

#include <algorithm>
#include <mutex>

#include "pkg/kern/devtab.h"
#include "pkg/kern/hooks.h"
#include "pkg/kern/kern.h"

namespace kern {

static struct Devices {
  Lock lock;  // guards the rest
  std::shared_ptr<Devicefs> fs;
  std::vector<std::string> names;  // a file's qid path is its name's place, from 1
}& devices = *new Devices;

void Setdevicefs(std::shared_ptr<Devicefs> fs) {
  std::lock_guard lock(devices.lock);
  devices.fs.swap(fs);  // the old one ends after the lock
}

static std::shared_ptr<Devicefs> devicefs() {
  std::lock_guard lock(devices.lock);
  return devices.fs;
}

static uint64_t devicepath(const std::string& name) {
  std::lock_guard lock(devices.lock);
  auto at = std::ranges::find(devices.names, name);
  if (at == devices.names.end()) at = devices.names.insert(at, name);
  return uint64_t(at - devices.names.begin() + 1);
}

static std::string devicename(uint64_t path) {
  std::lock_guard lock(devices.lock);
  return devices.names[path - 1];
}

// The whole directory, for one operation: each question to the tree may take a while.
class Listing {
 public:
  Listing() {
    if (auto fs = devicefs()) files_ = fs->Files();
    tab_.push_back({"#N", {.Type = QTDIR}, 0, DMDIR | 0555});
    for (const Devicefile& f : files_)
      tab_.push_back({f.Name, {.Path = devicepath(f.Name)}, 0, f.Perm});
  }
  operator Table() const { return tab_; }

 private:
  std::vector<Devicefile> files_;
  std::vector<Dirtab> tab_;
};

static ChanRef devicesattach(std::string_view spec) { return Devattach('N', spec); }
static std::optional<Walkqid> deviceswalk(Chan& c, Names names) {
  if (names.empty()) return Devwalk(c, names, {}, Devgen);
  return Devwalk(c, names, Listing(), Devgen);
}
static int64_t devicesstat(Chan& c, Buffer buf) {
  if (Isdir(c)) return Devstat(c, buf, {}, Devgen);
  return Devstat(c, buf, Listing(), Devgen);
}

static ChanRef devicesopen(ChanRef c, int omode) {
  if (Isdir(*c)) return Devopen(std::move(c), omode, {}, Devgen);
  const std::string name = devicename(c->Qid.Path);
  Dir file;
  if (Devgen(*c, name, Listing(), 0, file) < 0) Error(Enonexist);
  Devpermcheck(Eve, file.Mode, omode);
  const int mode = Openmode(omode);

  auto fs = devicefs();
  if (!fs) Error(Enonexist);
  auto handle = fs->Open(name, mode);
  if (!handle) Error(handle.err().text());
  c->Aux = *handle;
  return Opened(std::move(c), omode);
}

static Devicehandle& handleof(Chan& c) {
  if (!c.Aux) Error(Egreg);
  return c.aux<Devicehandle>();
}

static int64_t devicesread(Chan& c, Buffer buf, int64_t offset) {
  if (Isdir(c)) return Devdirread(c, buf, Listing(), Devgen);
  Deviceresult r = handleof(c).Read(buf, offset);
  if (r.Error && r.Count == 0) Error(r.Error.text());
  return r.Count;
}

static int64_t deviceswrite(Chan& c, Bytes data, int64_t offset) {
  if (Isdir(c)) Error(Eisdir);
  Deviceresult r = handleof(c).Write(data, offset);
  if (r.Error) Error(r.Error.text());
  return r.Count;
}

const Dev devicesdevtab = {
    .Dc = 'N',
    .Name = "devices",
    .Attach = devicesattach,
    .Walk = deviceswalk,
    .Stat = devicesstat,
    .Open = devicesopen,
    .Read = devicesread,
    .Write = deviceswrite,
};

}  // namespace kern
