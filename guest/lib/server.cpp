#include "guest/lib/server.h"

#include <algorithm>
#include <cstring>

#include "base/bytes.h"
#include "guest/lib/io.h"

using namespace fcall;

static uint8_t in[8192 + IOHDRSZ], out[sizeof in];

// Bytes of a name, as on the host: an entry has room for it.
static constexpr size_t kLongest = 255;

void Server::start(const std::string& service, const char* dir, int flag, void (*work)(int fd)) {
  int end[2];
  if (pipe(end) < 0) fail(errstr());
  // It has no names: among the caller's will be the folder itself, which it would hold.
  int pid = rfork(RFPROC | RFFDG | RFNOTEG | RFNOWAIT | RFCNAMEG);
  if (pid < 0) fail(errstr());
  if (pid == 0) {
    for (int fd : {0, 1, 2, end[0]}) close(fd);
    work(end[1]);
    exits(nullptr);
  }
  close(end[1]);
  int post = create(text("/srv/", service).c_str(), OWRITE, 0600);
  if (post < 0) fail(errstr());
  ::write(post, std::to_string(end[0]));
  close(post);
  if (mount(end[0], -1, dir, flag, "") < 0) fail(errstr());
}

void Server::serve(int fd) {
  fd_ = fd;
  for (size_t have = 0;;) {
    while (have < 4 || have < GBIT32(in)) {
      int n = ::read(fd, in + have, int(sizeof in - have));
      if (n <= 0) return;
      have += size_t(n);
    }
    semacquire(&lock);
    Fcall ask, reply;
    uint32_t size = ConvM2S({in, have}, ask);
    if (size == 0) return;
    reply.Type = ask.Type + 1;
    reply.Tag = ask.Tag;
    if (const char* error = answer(ask, reply)) {
      reply.Type = Rerror;
      reply.Ename = error;
    }
    if (ask.Type != Tread || reply.Type == Rerror) send(reply);
    semrelease(&lock);
    have -= size;
    memmove(in, in + size, have);
  }
}

void Server::send(const Fcall& reply) { ::write(fd_, out, int(ConvS2M(reply, out))); }

void Server::send(uint16_t tag, std::string_view bytes) {
  Fcall reply{Rread, tag};
  reply.Count = uint32_t(bytes.size());
  reply.Data = base::bytesof(bytes);
  send(reply);
}

const char* Server::answer(const Fcall& ask, Fcall& reply) {
  size_t fid = size_t(std::ranges::find(fids_, ask.Fid, &Fid::number) - fids_.begin());
  switch (ask.Type) {
    case Tversion:
      reply.Msize = std::min<uint32_t>(ask.Msize, sizeof in);
      reply.Version = ask.Version.starts_with("9P2000") ? "9P2000" : "unknown";
      return nullptr;
    case Tauth:
      return "no authentication needed";
    case Tflush:
      flush(ask.Oldtag);
      return nullptr;
    case Tattach:
      if (fid < fids_.size()) return "fid in use";
      fids_.push_back({ask.Fid, 0});
      files_[0].users++;
      reply.Qid = entry(0).Qid;
      return nullptr;
  }
  if (fid == fids_.size()) return "unknown fid";
  Fid& at = fids_[fid];
  switch (ask.Type) {
    case Twalk:
      return walk(ask, reply);
    case Topen: {
      constexpr uint32_t needs[] = {0444, 0222, 0666, 0111};
      uint32_t need = needs[ask.Mode & 3];
      if ((files_[at.file].mode & need) != need) return "permission denied";
      at.open = true;
      files_[at.file].open++;
      reply.Qid = entry(at.file).Qid;
      return nullptr;
    }
    case Tread:
      if (at.file == 0)
        list(ask);
      else if (files_[at.file].mode & DMDIR)
        send(ask.Tag, "");
      else
        read(ask.Tag, at.file, std::min<uint32_t>(ask.Count, sizeof out - IOHDRSZ));
      return nullptr;
    case Twrite:
      reply.Count = ask.Count;
      return write(at.file, base::textof(ask.Data));
    case Tstat: {
      static uint8_t packed[512];
      reply.Nstat = uint16_t(ConvD2M(entry(at.file), packed));
      reply.Stat = {packed, reply.Nstat};
      return nullptr;
    }
    case Tclunk:
      release(fid);
      return nullptr;
    case Tremove:
      release(fid);
      return "permission denied";
    default:
      return "permission denied";
  }
}

const char* Server::walk(const Fcall& ask, Fcall& reply) {
  size_t file = std::ranges::find(fids_, ask.Fid, &Fid::number)->file;
  for (const std::string& name : ask.Wname) {
    size_t next = name == ".." || name.size() > kLongest || file != 0 ? 0 : find(name);
    if (next == 0 && name != "..") break;
    file = next;
    reply.Wqid.push_back(entry(file).Qid);
  }
  reply.Nwqid = uint16_t(reply.Wqid.size());
  if (reply.Nwqid < ask.Nwname) return reply.Nwqid == 0 ? "file does not exist" : nullptr;
  files_[file].users++;
  auto old = std::ranges::find(fids_, ask.Newfid, &Fid::number);
  if (old != fids_.end()) release(size_t(old - fids_.begin()));
  fids_.push_back({ask.Newfid, file});
  return nullptr;
}

void Server::list(const Fcall& ask) {
  std::string entries;
  int64_t at = 0;
  for (size_t i = 1; i < files_.size(); i++) {
    if (files_[i].users == 0) continue;
    uint8_t packed[512];
    uint32_t n = ConvD2M(entry(i), packed);
    if (at >= ask.Offset) {
      if (entries.size() + n > ask.Count) break;
      entries.append(reinterpret_cast<char*>(packed), n);
    }
    at += n;
  }
  send(ask.Tag, entries);
}

void Server::release(size_t fid) {
  size_t file = fids_[fid].file;
  bool last = fids_[fid].open && --files_[file].open == 0;
  fids_.erase(fids_.begin() + long(fid));
  files_[file].users--;
  if (last) closed(file);
}

Dir Server::entry(size_t file) const {
  const File& f = files_[file];
  Dir dir;
  dir.Qid = {file, 0, uint8_t(f.mode >> 24)};
  dir.Mode = f.mode;
  dir.Name = f.name;
  dir.Uid = dir.Gid = dir.Muid = "sys";
  return dir;
}

size_t Server::find(std::string_view name) {
  for (size_t i = 1; i < files_.size(); i++)
    if (files_[i].name == name) return i;
  return 0;
}
void Server::read(uint16_t tag, size_t, uint32_t) { send(tag, ""); }
const char* Server::write(size_t, std::string_view) { return "permission denied"; }
void Server::closed(size_t) {}
void Server::flush(uint16_t) {}
