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

static int devicesgen(Chan& c, std::string_view name, Table, int i, Dir& dp) {
  if (i == DEVDOTDOT) {
    Devdir(c, {.Type = QTDIR}, "#N", 0, Eve, DMDIR | 0555, dp);
    return 1;
  }
  auto fs = devicefs();
  if (!fs) return -1;
  std::vector<Devicefile> files = fs->Files();
  size_t at = size_t(i);
  if (!name.empty()) at = size_t(std::ranges::find(files, name, &Devicefile::Name) - files.begin());
  if (at >= files.size()) return -1;
  const Devicefile& f = files[at];
  Devdir(c, {.Path = devicepath(f.Name)}, f.Name, 0, Eve, f.Perm, dp);
  return 1;
}

static ChanRef devicesattach(std::string_view spec) { return Devattach('N', spec); }
static std::optional<Walkqid> deviceswalk(Chan& c, Names names) {
  return Devwalk(c, names, {}, devicesgen);
}
static int64_t devicesstat(Chan& c, Buffer buf) { return Devstat(c, buf, {}, devicesgen); }

static ChanRef devicesopen(ChanRef c, int omode) {
  if (Isdir(*c)) return Devopen(std::move(c), omode, {}, devicesgen);
  std::string name = devicename(c->Qid.Path);
  Dir file;
  if (devicesgen(*c, name, {}, 0, file) < 0) Error(Enonexist);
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
  if (Isdir(c)) return Devdirread(c, buf, {}, devicesgen);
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
