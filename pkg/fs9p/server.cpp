// Serves files that never change, so it can be simple: one request at a time,
// no locks on files, and a file's bytes are shared between the cache and all who
// have it open.
//
// A message is at most 65560 bytes, or what the client has asked for with its
// Tversion. A directory is packed once, when it is opened; a read gets as many
// whole entries as fit.

#include "pkg/fs9p/server.h"

#include <algorithm>
#include <new>

namespace fs9p {

using namespace fcall;

namespace {

constexpr uint32_t kMaxmsg = 65536 + IOHDRSZ;
constexpr uint32_t kMinmsg = 256;  // holds every reply but the stat of a long name

constexpr base::ErrorValue ErrEnd{"end of the stream"};
constexpr base::ErrorValue ErrSize{"fs9p: bad message size"};
constexpr base::ErrorValue ErrMessage{"fs9p: bad message"};
constexpr base::ErrorValue ErrNotExist{"file does not exist"};

Fcall error(std::string_view text) { return {.Type = Rerror, .Ename = std::string(text)}; }
Fcall readonly() { return error("read-only file system"); }

std::string child(const std::string& dir, const std::string& name) {
  return dir == "." ? name : dir + "/" + name;
}

std::string parent(const std::string& name) {
  size_t slash = name.rfind('/');
  return slash == name.npos ? "." : name.substr(0, slash);
}

// Cuts a stream into messages.
class Input {
 public:
  explicit Input(Socket& stream) : stream_(stream), buf_(kMaxmsg) {}

  // The next message, valid until the next call.
  base::Result<Bytes> next() {
    begin_ += size_;
    size_ = 0;
    if (base::Err err = fill(4)) return err;
    uint32_t size = GBIT32(Bytes(buf_).subspan(begin_));
    if (size < HEADERSZ || size > kMaxmsg) return ErrSize;
    if (base::Err err = fill(size)) return err;
    size_ = size;
    return Bytes(buf_).subspan(begin_, size);
  }

 private:
  // Reads until n bytes of the message are there, and takes what else comes.
  base::Err fill(size_t n) {
    if (begin_ + n > buf_.size() || begin_ == end_) {
      std::copy(buf_.begin() + begin_, buf_.begin() + end_, buf_.begin());
      end_ -= begin_;
      begin_ = 0;
    }
    while (end_ - begin_ < n) {
      base::Result<size_t> got = stream_.read(Buffer(buf_).subspan(end_));
      if (!got) return got.err();
      if (*got == 0) return ErrEnd;
      end_ += *got;
    }
    return {};
  }

  Socket& stream_;
  std::vector<uint8_t> buf_;
  size_t begin_ = 0, end_ = 0;  // bytes read and not used yet
  size_t size_ = 0;             // of the message given out, at begin_
};

}  // namespace

// ---- The cache ----

SharedContents lru::get(std::string_view key) {
  std::lock_guard lock(mu_);
  auto it = byKey_.find(key);
  if (it == byKey_.end()) return nullptr;
  order_.splice(order_.begin(), order_, it->second);
  return it->second->data;
}

void lru::put(std::string_view key, const SharedContents& data) {
  if (data->size() > max_ / 4) return;
  std::lock_guard lock(mu_);
  if (byKey_.contains(key)) return;
  order_.push_front({std::string(key), data});
  size_ += data->size();  // first: it holds also where there is no memory for the key
  byKey_.emplace(order_.front().key, order_.begin());
  while (size_ > max_) {
    size_ -= order_.back().data->size();
    byKey_.erase(order_.back().key);
    order_.pop_back();
  }
}

void lru::clear() {
  std::lock_guard lock(mu_);
  byKey_.clear();
  order_.clear();
  size_ = 0;
}

// ---- The server ----

struct Server::fid {
  std::string name;
  bool dir;
  bool open = false;
  SharedContents data;         // of an open file
  std::vector<uint8_t> ents;   // of an open directory: its packed entries,
  std::vector<uint64_t> ends;  // and where each of them ends
};

struct Server::Connection {
  std::unordered_map<uint32_t, fid> fids;
  uint32_t msize = kMaxmsg;
  std::vector<uint8_t> entry;  // what the reply to a Tstat points to

  uint32_t iounit() const { return msize - IOHDRSZ; }
};

Server::Server(std::shared_ptr<Tree> fsys, std::string uid, std::string gid, size_t cache)
    : fsys_(std::move(fsys)),
      uid_(std::move(uid)),
      gid_(std::move(gid)),
      paths_{{".", 0}},
      cache_(cache) {}

base::Err Server::Serve(Socket& stream) {
  Connection conn;
  Input input(stream);
  std::vector<uint8_t> out(kMaxmsg);
  for (;;) {
    base::Result<Bytes> message = input.next();
    if (!message) return message.err();
    Fcall t;
    if (ConvM2S(*message, t) != message->size()) return ErrMessage;

    Fcall r;
    try {
      r = handle(conn, t);
    } catch (const std::bad_alloc&) {  // a file that is too large ends nothing but its own request
      r = error("no free memory");
    }
    r.Tag = t.Tag;
    uint32_t n = ConvS2M(r, Buffer(out).first(conn.msize));
    if (n == 0) {
      r = error("reply too big");
      r.Tag = t.Tag;
      n = ConvS2M(r, out);
    }
    if (base::Err err = stream.write(Bytes(out).first(n))) return err;
  }
}

Fcall Server::handle(Connection& conn, const Fcall& t) {
  switch (t.Type) {
    case Tversion:
      return version(conn, t);
    case Tauth:
      return error("no authentication required");
    case Tattach:
      return attach(conn, t);
    case Tflush:
      return {.Type = Rflush};  // nothing is ever pending
  }

  auto it = conn.fids.find(t.Fid);
  if (it == conn.fids.end()) return error("unknown fid");
  fid& f = it->second;
  switch (t.Type) {
    case Twalk:
      return walk(conn, f, t);
    case Topen:
      return open(conn, f, t.Mode);
    case Tread:
      return read(conn, f, t.Offset, t.Count);
    case Tstat:
      return statreply(conn, f);
    case Tclunk:
      conn.fids.erase(it);
      return {.Type = Rclunk};
    case Tremove:
      conn.fids.erase(it);
      return readonly();
    case Tcreate:
    case Twrite:
    case Twstat:
      return readonly();
    default:
      return error("bad 9P message");
  }
}

Fcall Server::version(Connection& conn, const Fcall& t) {
  conn.fids.clear();
  if (t.Msize < kMinmsg) return error("message size too small");
  conn.msize = std::min(t.Msize, kMaxmsg);
  return {.Type = Rversion, .Msize = conn.msize, .Version = "9P2000"};
}

Fcall Server::attach(Connection& conn, const Fcall& t) {
  if (!conn.fids.try_emplace(t.Fid, fid{".", true}).second) return error("fid in use");
  return {.Type = Rattach, .Qid = qid(".", true)};
}

Fcall Server::walk(Connection& conn, const fid& from, const Fcall& t) {
  if (from.open) return error("walk of open fid");
  if (t.Newfid != t.Fid && conn.fids.contains(t.Newfid)) return error("fid in use");

  Fcall r{.Type = Rwalk};
  fid at{from.name, from.dir};
  for (const std::string& name : t.Wname) {
    if (!at.dir) break;
    if (name != ".." && (name.empty() || name == "." || name.find('/') != name.npos)) break;
    std::string next = name == ".." ? parent(at.name) : child(at.name, name);
    std::optional<Info> info = fsys_->stat(next);
    if (!info) break;
    at = {std::move(next), info->dir};
    r.Wqid.push_back(qid(at.name, at.dir));
  }
  if (r.Wqid.empty() && !t.Wname.empty()) return error(ErrNotExist.text);
  if (r.Wqid.size() == t.Wname.size()) conn.fids.insert_or_assign(t.Newfid, std::move(at));
  r.Nwqid = uint16_t(r.Wqid.size());
  return r;
}

Fcall Server::open(Connection& conn, fid& f, uint8_t mode) {
  if (f.open) return error("already open");
  int access = mode & 3;
  if (access == OWRITE || access == ORDWR || mode & (OTRUNC | ORCLOSE)) return readonly();

  if (f.dir) {
    if (base::Err err = list(f)) return error(err.text());
  } else {
    base::Result<SharedContents> data = contents(f.name);
    if (!data) return error(data.err().text());
    f.data = *data;
  }
  f.open = true;
  return {.Type = Ropen, .Qid = qid(f.name, f.dir), .Iounit = conn.iounit()};
}

Fcall Server::read(const Connection& conn, const fid& f, int64_t offset, uint32_t count) {
  if (!f.open) return error("not open");
  if (offset < 0) return error("negative offset");

  Bytes all = f.dir ? Bytes(f.ents) : Bytes(*f.data);
  size_t from = std::min<uint64_t>(offset, all.size());
  size_t end = std::min<size_t>(from + std::min(count, conn.iounit()), all.size());
  if (f.dir) {
    auto after = std::upper_bound(f.ends.begin(), f.ends.end(), end);
    end = after == f.ends.begin() ? from : std::max<size_t>(from, after[-1]);
  }
  return {.Type = Rread, .Count = uint32_t(end - from), .Data = all.subspan(from, end - from)};
}

Fcall Server::statreply(Connection& conn, const fid& f) {
  base::Result<std::vector<uint8_t>> entry = stat(f.name);
  if (!entry) return error(entry.err().text());
  conn.entry = std::move(*entry);
  return {.Type = Rstat, .Nstat = uint16_t(conn.entry.size()), .Stat = conn.entry};
}

fcall::Qid Server::qid(const std::string& name, bool dir) {
  std::lock_guard lock(mu_);
  uint64_t path = paths_.try_emplace(name, paths_.size()).first->second;
  return {.Path = path, .Type = dir ? QTDIR : QTFILE};
}

base::Result<std::vector<uint8_t>> Server::stat(const std::string& name) {
  std::optional<Info> info = fsys_->stat(name);
  if (!info) return ErrNotExist;
  const uint32_t time = uint32_t(info->mtime);
  return packed({.Qid = qid(name, info->dir),
                 .Mode = (info->perm & 0777) | (info->dir ? DMDIR : 0),
                 .Atime = time,
                 .Mtime = time,
                 .Length = info->dir ? 0 : info->size,
                 .Name = name == "." ? "/" : name.substr(name.rfind('/') + 1),
                 .Uid = uid_,
                 .Gid = gid_,
                 .Muid = uid_});
}

base::Result<SharedContents> Server::contents(const std::string& name) {
  if (SharedContents data = cache_.get(name)) return data;
  std::shared_ptr<Unpacked> file;
  {
    std::lock_guard lock(mu_);
    std::shared_ptr<Unpacked>& known = unpacked_[name];
    if (!known) known = std::make_shared<Unpacked>();
    file = known;
  }
  std::lock_guard lock(file->mu);
  if (SharedContents data = file->data.lock()) return data;
  base::Result<Contents> read = fsys_->read(name);
  if (!read) return read.err();
  auto data = std::make_shared<const Contents>(std::move(*read));
  file->data = data;
  cache_.put(name, data);
  return SharedContents(data);
}

// Packs the entries of a directory, for reads to take from.
base::Err Server::list(fid& f) {
  base::Result<std::vector<std::string>> names = fsys_->list(f.name);
  if (!names) return names.err();
  for (const std::string& name : *names) {
    base::Result<std::vector<uint8_t>> entry = stat(child(f.name, name));
    if (!entry) continue;
    f.ents.insert(f.ents.end(), entry->begin(), entry->end());
    f.ends.push_back(f.ents.size());
  }
  return {};
}

}  // namespace fs9p
