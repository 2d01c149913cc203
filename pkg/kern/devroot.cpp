// The root device: the empty directories on which a name space is built.
//
// It serves three directories: the root, boot with the files built into the
// program, and mnt. All other entries are empty directories to bind on. A qid
// path tells the directory that an entry is in by its upper bits, so ".." needs
// no table. Nothing changes once the kernel has started.

#include "pkg/kern/devtab.h"
#include "pkg/kern/kern.h"

namespace kern {

enum : uint64_t {
  Qroot = 0,
  Qboot = 0x1000,
  Qmnt = 0x2000,
  Qindir = 0xfff,  // the place in the directory
};
static constexpr Dirtab dir(std::string_view name, uint64_t path) {
  return {name, {path, 0, QTDIR}, 0, DMDIR | 0555};
}

constexpr Dirtab roottab[] = {
    dir("#/", Qroot), dir("boot", Qboot), dir("mnt", Qmnt), dir("bin", 4),  dir("dev", 5),
    dir("env", 6),    dir("fd", 7),       dir("n", 8),      dir("net", 9),  dir("net.alt", 10),
    dir("proc", 11),  dir("rc", 12),      dir("root", 13),  dir("srv", 14), dir("shr", 15),
};
constexpr Dirtab mnttab[] = {dir("mnt", Qmnt), dir("factotum", Qmnt + 1)};

// The boot directory, filled before the kernel starts. The file in row i has the
// qid path Qboot + i + 1.
static std::array<Dirtab, 32> boottab = {dir("boot", Qboot)};
static std::array<std::string_view, boottab.size()> bootcontents;
static size_t nboot = 1;

void addbootfile(std::string_view name, std::string_view contents, uint32_t perm) {
  if (nboot == boottab.size()) Panic("too many root files");
  bootcontents[nboot] = contents;
  boottab[nboot] = {name, {Qboot + nboot + 1, 0, QTFILE}, int64_t(contents.size()), perm};
  nboot++;
}

// The directory that a path is in, or is; empty for a path that is in none.
static Table tableof(uint64_t path) {
  switch (path & ~Qindir) {
    case Qroot:
      return roottab;
    case Qboot:
      return Table(boottab).first(nboot);
    case Qmnt:
      return mnttab;
  }
  return {};
}

static int rootgen(Chan& c, std::string_view name, Table, int i, Dir& dp) {
  uint64_t path = c.Qid.Path;
  bool listed = (path & Qindir) == 0;
  if (i == DEVDOTDOT) {
    Devdir(c, {listed ? Qroot : path & ~Qindir, 0, QTDIR}, "#/", 0, Eve, 0555, dp);
    return 1;
  }
  if (listed) return Devgen(c, name, tableof(path), i, dp);

  // A file, or an empty directory: it lists nothing, and describes itself.
  if (i != 0 || !name.empty()) return -1;
  for (const Dirtab& row : tableof(path))
    if (row.Qid.Path == path) {
      Devdir(c, row.Qid, row.Name, row.Length, Eve, row.Perm, dp);
      return 1;
    }
  return -1;
}

static ChanRef rootopen(ChanRef c, int omode) { return Devopen(std::move(c), omode, {}, Devgen); }

static int64_t rootread(Chan& c, Buffer buf, int64_t offset) {
  uint64_t path = c.Qid.Path;
  if ((path & Qindir) == 0) return Devdirread(c, buf, {}, rootgen);
  if (Isdir(c)) return 0;
  uint64_t row = path - Qboot - 1;
  if (row >= nboot) Error(Egreg);
  return Readstr(offset, buf, bootcontents[row]);
}

static int64_t rootwrite(Chan&, Bytes, int64_t) { Error(Egreg); }

constinit const Dev rootdevtab = {
    .Dc = '/',
    .Name = "root",
    .Gen = rootgen,
    .Open = rootopen,
    .Read = rootread,
    .Write = rootwrite,
};

}  // namespace kern
