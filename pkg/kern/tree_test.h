// A device for tests: #T, a tree of files in memory, in which any call can be
// made to fail.
#pragma once

#include <mutex>

#include "pkg/kern/kern_test.h"

namespace kern::tree {

struct Node {
  std::string name;
  uint64_t parent;
  uint32_t perm;
};
// The qid path of a node is its place. Node 0 is the root, its own parent.
inline std::vector<Node> nodes;
inline std::mutex lock;

inline std::atomic<int> walks = 0;   // calls with names
inline std::atomic<int> failat = 0;  // the call that fails, counted from 1; 0: none

inline void step() {
  if (failat > 0 && --failat == 0) Error("injected");
}

// Adds a file, or a directory when the name ends in '/', with those above it.
inline void add(std::string_view name) {
  uint64_t at = 0;
  while (!name.empty()) {
    size_t end = std::min(name.find('/'), name.size());
    std::string_view elem = name.substr(0, end);
    uint64_t next = 1;
    while (next < nodes.size() && (nodes[next].parent != at || nodes[next].name != elem)) next++;
    if (next == nodes.size())
      nodes.push_back({std::string(elem), at, end < name.size() ? DMDIR | 0777 : 0666});
    at = next;
    name.remove_prefix(std::min(end + 1, name.size()));
  }
}

inline int describe(Chan& c, uint64_t path, Dir& dp) {
  const Node& n = nodes[path];
  Devdir(c, {path, 0, n.perm & DMDIR ? QTDIR : QTFILE}, n.name, 0, Eve, n.perm, dp);
  return 1;
}

inline int gen(Chan& c, std::string_view, Table, int i, Dir& dp) {
  std::scoped_lock l(lock);
  if (i == DEVDOTDOT) return describe(c, nodes[c.Qid.Path].parent, dp);
  if (!Isdir(c)) return i == 0 ? describe(c, c.Qid.Path, dp) : -1;
  uint64_t path = uint64_t(i) + 1;
  if (path >= nodes.size()) return -1;
  return nodes[path].parent == c.Qid.Path ? describe(c, path, dp) : 0;
}

inline ChanRef attach(std::string_view spec) {
  step();
  return Devattach('T', spec);
}

inline std::optional<Walkqid> walk(Chan& c, Names names) {
  step();
  if (!names.empty()) walks++;
  return Devwalk(c, names, {}, gen);
}

inline int64_t stat(Chan& c, Buffer buf) {
  step();
  return Devstat(c, buf, {}, gen);
}

inline ChanRef open(ChanRef c, int omode) {
  step();
  return Devopen(std::move(c), omode, {}, gen);
}

// "raced" is created by somebody else a moment earlier.
inline ChanRef create(ChanRef c, std::string_view name, int omode, uint32_t perm) {
  step();
  std::scoped_lock l(lock);
  nodes.push_back({std::string(name), c->Qid.Path, perm});
  if (name == "raced") Error(Eexist);
  c->Qid = {nodes.size() - 1, 0, perm & DMDIR ? QTDIR : QTFILE};
  c->Mode = Openmode(omode);
  c->Flag |= COPEN;
  return c;
}

inline void close(Chan&) { step(); }

inline int64_t read(Chan& c, Buffer buf, int64_t) {
  step();
  return Isdir(c) ? Devdirread(c, buf, {}, gen) : 0;
}

inline constexpr size_t kMostwrite = 100;  // bytes taken of one write
inline int64_t write(Chan&, Bytes data, int64_t) {
  step();
  return int64_t(std::min(data.size(), kMostwrite));
}

inline const Dev dev = {.Dc = 'T',
                        .Name = "tree",
                        .Attach = attach,
                        .Walk = walk,
                        .Stat = stat,
                        .Open = open,
                        .Create = create,
                        .Close = close,
                        .Read = read,
                        .Write = write};

// Each test starts with the same few files.
class TreeTest : public KernTest {
 protected:
  TreeTest() {
    if (Devno('T') < 0) Devtab.push_back(&dev);
    nodes = {{"/", 0, DMDIR | 0777}};
    for (auto name : {"a/b/c", "a/f", "x", "A/f", "B/f", "B/g", "D/f", "D/h"}) add(name);
    walks = failat = 0;
  }
};

inline void bind(std::string_view what, std::string_view onto, int flag) {
  ChanRef from = Namec(what, Abind);
  ChanRef to = Namec(onto, Amount);
  Cmount(*from, *to, flag, {});
}

inline void unmount(std::string_view what, std::string_view from) {
  ChanRef mnt = Namec(from, Amount);
  ChanRef mounted = what.empty() ? ChanRef() : Namec(what, Aunmount);
  Cunmount(*mnt, mounted.get());
}

}  // namespace kern::tree
