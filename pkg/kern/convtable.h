// The conversations of the TLS device #a and the SSL device #D, and the files that show them:
// the device holds one directory, that one `clone` and a directory for each conversation.
//
// An open file keeps its conversation as Aux, so only an open looks for it in the table.
#pragma once

#include <algorithm>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "pkg/kern/kern.h"

namespace kern {

// What the files of a conversation have in common, under the table's lock.
struct Owned {
  int ref = 1;  // open files
  std::string user;
  uint32_t perm = 0660;
};

// A qid's path is the conversation's number and the file's type. These types are the same in
// both devices. A device's further files beside `clone` follow, then a conversation's
// directory and what is in it, first `data` and `ctl`.
enum { convQtopdir = 1, convQprotodir, convQclonus };
inline uint64_t convQID(size_t conv, int type) { return conv << 5 | uint64_t(type); }
inline int convTYPE(const Chan& c) { return int(c.Qid.Path & 31); }
inline size_t convCONV(const Chan& c) { return c.Qid.Path >> 5; }

template <class T>  // an Owned
struct Convtable {
  const std::span<const std::string_view> names;  // of the files, by type
  const int convdir;                              // the type of a conversation's directory
  const bool clonefirst;                          // whether `clone` is listed before them
  const size_t most;
  uint32_t (*const perm)(const T* conversation, int type);  // with null for one that is over

  Lock mu;  // guards the rest, and owners and permissions
  // By number. The places of those that are over are free, and used again.
  std::vector<std::shared_ptr<T>> all;

  // ---- Under mu ----

  // Makes a conversation in this place. The channel becomes a file of it.
  void put(Chan& c, size_t place, int type) {
    auto s = std::make_shared<T>();
    s->user = up->User;
    all[place] = s;
    c.Qid = {.Path = convQID(place, type)};
    c.Aux = std::move(s);
  }

  // Makes one in the first free place, as an open of `clone` does.
  void clone(Chan& c) {
    const size_t place = size_t(std::ranges::find(all, nullptr) - all.begin());
    if (place == most) Error("no free devices");
    if (place == all.size()) all.emplace_back();
    put(c, place, convdir + 2);
  }

  // ---- Without it ----

  // A file of a conversation is closed. Returns whether it was the last.
  bool leave(const Chan& c) {
    std::lock_guard lock(mu);
    if (--c.aux<T>().ref > 0) return false;
    all[convCONV(c)] = nullptr;
    return true;
  }

  // Changes owner and permission, for the owner. Files that all conversations share count as
  // the first one's.
  int64_t wstat(const Chan& c, Bytes entry) {
    std::lock_guard lock(mu);
    const size_t conv = convCONV(c);
    T* s = conv < all.size() ? all[conv].get() : nullptr;
    if (!s) Error(Ebadusefd);
    return Devgive(entry, s->user, s->perm);
  }

  // Describes entry i of a directory, as a DevgenFn.
  int gen(const Chan& c, int i, Dir& dp) {
    const int type = convTYPE(c);
    const size_t n = size_t(i);
    if (type == convQtopdir) {
      if (i == DEVDOTDOT) return give(c, 0, convQtopdir, dp);
      return i == 0 ? give(c, 0, convQprotodir, dp) : -1;
    }
    if (type == convQprotodir) {
      if (i == DEVDOTDOT) {
        give(c, 0, convQtopdir, dp);
        dp.Name.assign(1, '.');
        return 1;
      }
      std::unique_lock lock(mu);
      const size_t convs = all.size(), shared = size_t(convdir - convQclonus);
      lock.unlock();
      const size_t file = clonefirst ? n : n - convs, conv = clonefirst ? n - shared : n;
      if (file < shared) return give(c, 0, convQclonus + int(file), dp);
      return conv < convs ? give(c, conv, convdir, dp) : -1;
    }
    if (type == convdir) {  // `ctl` comes before `data`
      if (i == DEVDOTDOT) return give(c, 0, convQprotodir, dp);
      const int file = convdir + 1 + (i < 2 ? 1 - i : i);
      return file < std::ssize(names) ? give(c, convCONV(c), file, dp) : -1;
    }
    return give(c, convCONV(c), type, dp);
  }

 private:
  int give(const Chan& c, size_t conv, int type, Dir& dp) {
    std::lock_guard lock(mu);
    const T* s = type < convdir ? nullptr : all[conv].get();
    const bool dir = type <= convQprotodir || type == convdir;
    Devdir(c, {.Path = convQID(conv, type), .Type = dir ? QTDIR : QTFILE},
           type == convdir ? std::to_string(conv) : std::string(names[size_t(type)]), 0,
           s ? s->user : std::string(Eve), perm(s, type), dp);
    return 1;
  }
};

// A device's functions, by the function that gives its table.
template <auto table>
int convgen(Chan& c, std::string_view, Table, int i, Dir& dp) {
  return table().gen(c, i, dp);
}
template <auto table>
int64_t convwstat(Chan& c, Bytes entry) {
  return table().wstat(c, entry);
}
template <char32_t dc>
ChanRef convattach(std::string_view spec) {
  ChanRef c = Devattach(dc, spec);
  c->Qid.Path = convQID(0, convQtopdir);
  return c;
}

}  // namespace kern
