// A 9P2000 server for a tree of files that never changes.
//
// Files are read whole when they are opened. All who have a file open share its bytes, and
// they are kept for later opens up to a limit; Trim forgets them. One server may serve many
// streams at once, each from a task of its own.
#pragma once

#include <cstdint>
#include <list>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "base/error.h"
#include "pkg/fcall/fcall.h"
#include "pkg/fs9p/socket.h"
#include "pkg/fs9p/tree.h"

namespace fs9p {

using fcall::Fcall;
using SharedContents = std::shared_ptr<const Contents>;

// The contents of the files opened last, up to a number of bytes. What it hands
// out stays valid when it has dropped it.
class lru {
 public:
  explicit lru(size_t max) : max_(max) {}

  SharedContents get(std::string_view key);  // null when it has none
  void put(std::string_view key, const SharedContents& data);
  void clear();

 private:
  struct entry {
    std::string key;
    SharedContents data;
  };

  std::mutex mu_;
  const size_t max_;
  size_t size_ = 0;
  std::list<entry> order_;                                                  // used last, first
  std::unordered_map<std::string_view, std::list<entry>::iterator> byKey_;  // keys lie in order_
};

class Server {
 public:
  // All files belong to uid and gid. The cache holds up to `cache` bytes.
  Server(std::shared_ptr<Tree> fsys, std::string uid, std::string gid, size_t cache);

  // Answers the stream's requests until it ends or carries something that is no
  // message; the error says which.
  base::Err Serve(Socket& stream);

  // Empties the cache, from any task.
  void Trim() { cache_.clear(); }

 private:
  struct fid;
  struct Connection;

  Fcall handle(Connection& conn, const Fcall& t);
  Fcall version(Connection& conn, const Fcall& t);
  Fcall attach(Connection& conn, const Fcall& t);
  Fcall walk(Connection& conn, const fid& from, const Fcall& t);
  Fcall open(Connection& conn, fid& f, uint8_t mode);
  Fcall read(const Connection& conn, const fid& f, int64_t offset, uint32_t count);
  Fcall statreply(Connection& conn, const fid& f);

  fcall::Qid qid(const std::string& name, bool dir);
  base::Result<std::vector<uint8_t>> stat(const std::string& name);  // packed
  base::Result<SharedContents> contents(const std::string& name);
  base::Err list(fid& f);

  // What is there of a file that somebody has open.
  struct Unpacked {
    std::mutex mu;  // held while it is unpacked: who comes second waits for the result
    std::weak_ptr<const Contents> data;
  };

  const std::shared_ptr<Tree> fsys_;
  const std::string uid_, gid_;
  std::mutex mu_;
  std::unordered_map<std::string, uint64_t> paths_;  // under mu_: numbers in order of first sight
  std::unordered_map<std::string, std::shared_ptr<Unpacked>> unpacked_;  // under mu_
  lru cache_;
};

}  // namespace fs9p
