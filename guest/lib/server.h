// A file server of one flat folder, for programs that mount themselves.
//
// The program that starts it ends as soon as the folder can be used; the server goes
// on alone, in a note group of its own, until nobody holds the folder any more.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "pkg/fcall/fcall.h"

class Server {
 public:
  // Offers the folder as /srv/service and mounts it on dir. In the new process, work
  // gets the descriptor to serve() on. A failure ends the program.
  static void start(const std::string& service, const char* dir, int flag, void (*work)(int fd));

  // Answers requests until the other end is gone. Each is handled under `lock`, which
  // other processes that share the memory take as well.
  void serve(int fd);
  int lock = 1;  // a semaphore

 protected:
  struct File {
    std::string name;
    uint32_t mode;
    int users = 0;  // it is kept and listed while it has some
    int open = 0;
  };
  std::vector<File> files_ = {{"/", fcall::DMDIR | 0555, 1}};  // the folder comes first

  // What a kind of server does in its own way. An error is a text, or null.
  virtual size_t find(std::string_view name);  // the file's place in the list, 0 if there is none
  virtual void read(uint16_t tag, size_t file, uint32_t count);  // sends() the bytes, now or later
  virtual const char* write(size_t file, std::string_view bytes);
  virtual void closed(size_t file);  // the last time it was open
  virtual void flush(uint16_t tag);  // that read is not wanted any more
  void send(uint16_t tag, std::string_view bytes);

 private:
  struct Fid {
    uint32_t number;
    size_t file;
    bool open = false;
  };

  const char* answer(const fcall::Fcall& ask, fcall::Fcall& reply);
  const char* walk(const fcall::Fcall& ask, fcall::Fcall& reply);
  void list(const fcall::Fcall& ask);
  void release(size_t fid);
  fcall::Dir entry(size_t file) const;
  void send(const fcall::Fcall& reply);

  int fd_ = -1;
  std::vector<Fid> fids_;
};
