// Files of the host. "#Us1" is the first shared folder, "#U" the whole host.
//
// Guests see each file as either writable or not, owned by the host's owner. A
// file is known by a hash of its path on the host, the one that it has after all
// links are followed. So it is the same file by whichever folder or link it is
// reached, and another one after it was renamed.
//
// A channel keeps the path it was walked to, and looks it up anew for every
// operation. But an open file is known by its descriptor, since its name may have
// gone to another one, or to none. Processes that share an open file may rename it,
// so the path has a lock, and operations work on a copy.

#include <fcntl.h>
#include <openssl/evp.h>

#include <atomic>
#include <cerrno>
#include <mutex>

#include "base/text.h"
#include "pkg/kern/devfs_share.h"
#include "pkg/kern/devtab.h"
#include "pkg/kern/kern.h"

namespace kern {

constexpr uint16_t fstype = 'M';  // shown in entries, as file servers' are

namespace {
struct Ufsinfo {
  const fsroot* Root;
  std::string Path;            // in Root; under Lk
  std::atomic<uint32_t> Mode;  // its permissions
  Lock Lk;

  // Of an open channel: the file, or the directory and how far it is read.
  std::unique_ptr<Hostfile> Fd;
  std::unique_ptr<fsdir> Dir;
  int64_t Offset = 0;

  std::string path() {
    std::lock_guard lock(Lk);
    return Path;
  }
};
}  // namespace

static std::string below(const std::string& path, std::string_view name) {
  std::string all = path;
  if (!all.empty()) all += '/';
  return all += name;
}

static std::string lastname(const std::string& path) { return path.substr(path.rfind('/') + 1); }

// Raises unless this may be the name of a new file.
static void checkname(std::string_view name) {
  if (name == "." || name == ".." || name.find_first_of("/\0"sv) != name.npos)
    Error("bad character in file name");
}

// ---- What guests see of a file ----

static void fsstatof(const Ufsinfo& f, const std::string& path, struct stat& st) {
  if (f.Fd ? fstat(f.Fd->fd(), &st) < 0 : !f.Root->stat(path, st)) fsfail();
}

static uint32_t permissions(const struct stat& st) {
  if (st.st_mode == 0) return 0;  // nothing is known of the file
  return st.st_mode & S_IWUSR ? 0777 : 0555;
}

// The first bytes of SHA-1 over the path in UTF-16, with backslashes. A byte that
// is no UTF-8 counts as a half of a character, which no text has, so that
// different names stay different.
static uint64_t fsqidpath(std::string_view path) {
  std::vector<uint16_t> units;
  units.reserve(path.size());
  while (!path.empty()) {
    if (const auto c = uint8_t(path[0]); c < 0x80) {  // as most are
      units.push_back(c == '/' ? '\\' : c);
      path.remove_prefix(1);
      continue;
    }
    auto [rune, length, valid] = base::decoderune(path);
    if (!valid) {
      units.push_back(0xDC00 | uint8_t(path[0]));
    } else if (rune > 0xFFFF) {
      units.push_back(uint16_t(0xD800 + (rune - 0x10000) / 0x400));
      units.push_back(uint16_t(0xDC00 + (rune - 0x10000) % 0x400));
    } else {
      units.push_back(uint16_t(rune));
    }
    path.remove_prefix(size_t(length));
  }
  // The library would look a digest up by its name each time.
  static const EVP_MD* sha1 = EVP_MD_fetch(nullptr, "SHA1", nullptr);
  uint8_t digest[EVP_MAX_MD_SIZE];
  if (!EVP_Digest(units.data(), 2 * units.size(), digest, nullptr, sha1, nullptr))
    throw std::bad_alloc();
  return base::le<uint64_t>(digest);
}

static Qid fsqid(const fsroot& root, const std::string& place, const struct stat& st) {
  if (place == root.host()) return {.Type = QTDIR};  // what an attach gives
  return {.Path = fsqidpath(place),
          .Vers = uint32_t(st.st_mtime),
          .Type = S_ISDIR(st.st_mode) ? QTDIR : QTFILE};
}

static Dir entry(const Chan& c, const Qid& qid, std::string_view name, const struct stat& st,
                 const std::string& owner = Eve) {
  return {.Type = fstype,
          .Dev = c.Dev,
          .Qid = qid,
          .Mode = uint32_t(qid.Type) << 24 | permissions(st),
          .Atime = uint32_t(st.st_mtime),
          .Mtime = uint32_t(st.st_mtime),
          .Length = st.st_size,
          .Name = std::string(name),
          .Uid = owner,
          .Gid = owner,
          .Muid = owner};
}

// ---- Names ----

static ChanRef fsattach(std::string_view spec) {
  static std::atomic<uint32_t> fsdevno = 0;
  const fsroot* root = fsrootof(spec);
  if (!root) Error("bad attach specifier");
  struct stat st;
  if (!root->stat("", st)) fsfail();

  ChanRef c = Devattach('U', spec);
  c->Aux = std::make_shared<Ufsinfo>(root, "", permissions(st));
  c->Dev = fsdevno++;
  return c;
}

// Moves c, a clone, to the file of this name; false when there is none.
static bool fswalk1(Chan& c, std::string_view name) {
  Ufsinfo& f = c.aux<Ufsinfo>();
  std::string path = below(f.Path, name);
  if (f.Root->contained()) path = Cleanname("/" + path).substr(1);
  struct stat st;
  std::string place;
  if (!f.Root->stat(path, st, &place)) {
    fscheckhost();
    return false;
  }
  // With every ".." kept, the path of one who moves about would soon be too long for the host.
  if (name == ".." && !f.Root->contained() && !place.starts_with('/')) path = place;
  c.Qid = fsqid(*f.Root, place, st);
  f.Mode = permissions(st);
  f.Path = std::move(path);
  return true;
}

static std::optional<Walkqid> fswalk(Chan& c, Names names) {
  Ufsinfo& from = c.aux<Ufsinfo>();
  Walkqid wq{.Clone = Devclone(c)};
  wq.Clone->Aux = std::make_shared<Ufsinfo>(from.Root, from.path(), from.Mode.load());
  for (std::string_view name : names) {
    if (!fswalk1(*wq.Clone, name)) break;
    wq.Qid[wq.Nqid++] = wq.Clone->Qid;
  }
  if (wq.Nqid == int(names.size())) return wq;
  up->Errstr = Enonexist;
  if (wq.Nqid == 0) return {};
  wq.Clone.reset();
  return wq;
}

static int64_t fsstat(Chan& c, Buffer buf) {
  if (buf.size() < 2) Error(Estatsmall);
  Ufsinfo& f = c.aux<Ufsinfo>();
  const std::string path = f.path();
  struct stat st;
  fsstatof(f, path, st);
  return fcall::ConvD2M(entry(c, c.Qid, path.empty() ? "/" : lastname(path), st), buf);
}

// ---- Opening ----

static ChanRef fsopen(ChanRef c, int omode) {
  static constexpr int access[] = {O_RDONLY, O_WRONLY, O_RDWR};  // by open mode
  const int mode = Openmode(omode);
  Ufsinfo& f = c->aux<Ufsinfo>();
  if (Isdir(*c)) {
    if (mode != OREAD) Error(Eperm);
    f.Dir = f.Root->opendir(f.Path);
  } else {
    int flags = access[mode] | (omode & OTRUNC ? O_TRUNC : 0);
    f.Fd = std::make_unique<Hostfile>(f.Root->openfile(f.Path, flags));
  }
  return Opened(std::move(c), omode);
}

// Never takes a file that is there already: whoever wants to create or open will
// open it next, and whoever wants it for himself must learn that he came late.
static ChanRef fscreate(ChanRef c, std::string_view name, int omode, uint32_t perm) {
  const int mode = Openmode(omode);
  checkname(name);
  const Ufsinfo& in = c->aux<Ufsinfo>();
  const fsroot& root = *in.Root;
  const std::string path = below(in.Path, name);
  const uint32_t allowed = perm & in.Mode & 0777;

  auto made = std::make_shared<Ufsinfo>(&root, path, in.Mode.load());
  if (perm & DMDIR) {
    if (mode != OREAD) Error(Eperm);
    root.mkdir(path, allowed);
    made->Dir = root.opendir(path);
  } else {
    int flags = O_CREAT | O_EXCL | (mode == OWRITE ? O_WRONLY : O_RDWR);
    made->Fd = std::make_unique<Hostfile>(root.openfile(path, flags, allowed));
  }
  struct stat st;
  std::string place;
  if (!root.stat(path, st, &place)) fsfail();
  c->Qid = fsqid(root, place, st);
  c->Aux = std::move(made);
  return Opened(std::move(c), omode);
}

// Raises when the name of an open file has gone to another one, which is to keep it.
static void checkowner(const Ufsinfo& f, const std::string& path) {
  struct stat own, named;
  if (!f.Fd) return;
  if (fstat(f.Fd->fd(), &own) < 0 || !f.Root->stat(path, named)) fsfail();
  if (own.st_dev != named.st_dev || own.st_ino != named.st_ino) Error(Enonexist);
}

static void fsremove(Chan& c) {
  Ufsinfo& f = c.aux<Ufsinfo>();
  const std::string path = f.path();
  checkowner(f, path);
  f.Root->remove(path);
}

static void fsclose(Chan& c) {
  if ((c.Flag & COPEN) && (c.Flag & CRCLOSE)) fsremove(c);
}

// ---- Contents ----

namespace {
struct Found {
  std::string Name;
  struct stat St = {};  // all zeros when the host does not tell it
};
}  // namespace

// The next files of a directory whose entries, each `fixed` bytes and its name, fit into
// so much room; none at the end. Many at once, and nothing is made of them yet: after each
// call of the host everything else is slow for a while.
static std::vector<Found> findsome(fsdir& dir, size_t room, size_t fixed) {
  std::vector<Found> some;
  some.reserve(64);
  for (; some.size() < some.capacity() && dir.name(); dir.next()) {
    const size_t size = fixed + strlen(dir.name());
    if (size > room) break;
    if (!dir.stat(some.emplace_back(dir.name()).St) && errno == ENOENT)
      some.pop_back();  // removed since the host has listed it
    else
      room -= size;
  }
  return some;
}

// Entries from where the last read ended, or from the start.
static int64_t fsdirread(Chan& c, Buffer buf, int64_t offset) {
  Ufsinfo& f = c.aux<Ufsinfo>();
  const std::string dir = f.path();
  if (offset == 0)
    f.Dir->rewind();
  else if (offset != f.Offset)
    Error("bad offset in fsdirread");
  f.Offset = offset;

  const std::string place = f.Dir->place(), owner = Eve;
  const size_t fixed = fcall::STATFIXLEN + 3 * owner.size();
  size_t used = 0;
  for (;;) {
    std::vector<Found> some = findsome(*f.Dir, buf.size() - used, fixed);
    if (some.empty()) break;
    for (auto& [name, st] : some) {
      std::string at = below(place, name);
      if (S_ISLNK(st.st_mode) && !f.Root->stat(below(dir, name), st, &at)) {
        fscheckhost();
        st = {};
      }
      const Dir d = entry(c, fsqid(*f.Root, at, st), name, st, owner);
      used += fcall::ConvD2M(d, buf.subspan(used));
    }
  }
  if (used == 0 && !buf.empty() && f.Dir->name()) Error(Eshort);  // not the end yet
  f.Offset += int64_t(used);
  return int64_t(used);
}

static Hostfile& fileof(Chan& c) {
  const Ufsinfo& f = c.aux<Ufsinfo>();
  if (!f.Fd) Error("bad file descriptor");
  return *f.Fd;
}

static int64_t fsread(Chan& c, Buffer buf, int64_t offset) {
  return Isdir(c) ? fsdirread(c, buf, offset) : fileof(c).readat(buf, offset);
}

static int64_t fswrite(Chan& c, Bytes data, int64_t offset) {
  return fileof(c).writeat(data, offset);
}

// ---- Changing what a file is ----

// Each change stands when a later one fails. Of an open file it also tells whether all that was
// written is kept, so a change of nothing asks for that, as 9P has it.
static int64_t fswstat(Chan& c, Bytes packed) {
  constexpr uint32_t same = ~0u;  // leaves a field as it is
  Dir d;
  if (fcall::ConvM2D(packed, d) != packed.size()) Error("malformed stat buffer");
  Ufsinfo& f = c.aux<Ufsinfo>();
  std::string path = f.path();
  struct stat st;
  fsstatof(f, path, st);
  checkname(d.Name);
  Fd found;
  auto file = [&]() -> int {
    if (f.Fd) return f.Fd->fd();
    if (found < 0) found = f.Root->file(path);
    return found;
  };

  bool deadlink = st.st_mode == 0;  // has a name to change, and nothing else
  if (d.Mode != same && (deadlink || (d.Mode & 0777) != permissions(st))) {
    fschmod(file(), d.Mode & 0777);
    f.Mode = d.Mode & 0777;
  }
  if (!d.Name.empty() && d.Name != lastname(path)) {
    checkowner(f, path);
    f.Root->rename(path, d.Name);
    path.replace(path.rfind('/') + 1, path.npos, d.Name);
    std::lock_guard lock(f.Lk);
    f.Path = path;
  }
  if (d.Length != -1 && d.Length != st.st_size) fstruncate(file(), d.Length);
  if (d.Atime != same || d.Mtime != same) {  // last: a new length sets the time, too
    auto time = [](uint32_t t, timespec unset) { return t == same ? unset : timespec{t, 0}; };
    Quietly([&] {
      fschtimes(file(), time(d.Atime, st.st_mtim), time(d.Mtime, {.tv_nsec = UTIME_OMIT}));
    });
  }
  if (f.Fd) fswritten(f.Fd->fd());
  return int64_t(packed.size());
}

const Dev fsdevtab = {
    .Dc = 'U',
    .Name = "fs",
    .Attach = fsattach,
    .Walk = fswalk,
    .Stat = fsstat,
    .Open = fsopen,
    .Create = fscreate,
    .Close = fsclose,
    .Read = fsread,
    .Write = fswrite,
    .Remove = fsremove,
    .Wstat = fswstat,
};

}  // namespace kern
