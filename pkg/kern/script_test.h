// For tests: a 9P server that the test plays itself, byte by byte and without our
// codec, so that it answers when and how the test wants.
#pragma once

#include <fmt/format.h>

#include <optional>

#include "pkg/kern/files_test.h"
#include "pkg/kern/mntrpc.h"

namespace kern::script {

using Data = std::vector<uint8_t>;

inline Data le(uint64_t value, int size) {
  Data out;
  for (int i = 0; i < size; i++) out.push_back(uint8_t(value >> (8 * i)));
  return out;
}
inline Data raw(std::string_view s) { return {s.begin(), s.end()}; }
inline Data operator+(Data a, const Data& b) {
  a.insert(a.end(), b.begin(), b.end());
  return a;
}
inline Data text(std::string_view s) { return le(s.size(), 2) + raw(s); }
inline Data counted(std::string_view s) { return le(s.size(), 4) + raw(s); }
inline uint64_t number(const Data& in, size_t at, int size) {
  uint64_t value = 0;
  while (size-- > 0) value = value << 8 | in[at + size_t(size)];
  return value;
}
inline Data message(int type, uint64_t tag, const Data& body) {
  return le(7 + body.size(), 4) + le(uint64_t(type), 1) + le(tag, 2) + body;
}
inline Data qid(int type, uint64_t path) { return le(uint64_t(type), 1) + le(0, 4) + le(path, 8); }

struct Request {
  int type = 0;
  uint64_t tag = 0;
  Data body;
};

// A process that calls a function. Its result is a text: the number or the text that the
// function gives, or the error's.
class Caller {
 public:
  template <class F>
  explicit Caller(F fn) {
    process_.emplace([this, fn] {
      if (base::Err err = Waserrorfn([&] { keep(fn); })) result_ = err.text();
    });
  }
  Proc& proc() { return *process_->proc; }
  std::string result() {
    process_.reset();  // waits for its end
    return result_;
  }

 private:
  template <class F>
  void keep(const F& fn) {
    if constexpr (std::is_void_v<decltype(fn())>)
      fn();
    else
      result_ = fmt::format("{}", fn());
  }

  std::string result_;
  std::optional<Process> process_;
};

class ScriptTest : public KernTest {
 protected:
  ScriptTest() {
    const auto [one, other] = newpipe();
    client = Fdtochan(one, ORDWR, false);
    server = Fdtochan(other, ORDWR, false);
  }
  ~ScriptTest() override { server.reset(); }  // first: then nobody waits for answers

  void send(const Data& bytes) { Device(*server).Write(*server, bytes, 0); }
  void reply(const Request& r, const Data& body = {}) { send(message(r.type + 1, r.tag, body)); }
  void fail(const Request& r, std::string_view error) { send(message(107, r.tag, text(error))); }

  Request next() {
    while (in.size() < 4 || in.size() < number(in, 0, 4)) {
      Data part(9000);
      part.resize(size_t(Device(*server).Read(*server, part, 0)));
      if (part.empty()) return {};
      in = std::move(in) + part;
    }
    const auto end = in.begin() + int64_t(number(in, 0, 4));
    Request r{in[4], number(in, 5, 2), Data(in.begin() + 7, end)};
    in.erase(in.begin(), end);
    return r;
  }

  // Mounts the server's tree, whose top is a folder.
  void mount(uint32_t msize = 32792) {
    Caller c([&] { root = Mntattach(*client, nullptr, "", 0); });
    reply(next(), le(msize, 4) + text("9P2000"));
    reply(next(), qid(0x80, 0));
    EXPECT_EQ(c.result(), "");
  }

  ChanRef root;  // declared first: closed when the server is gone
  ChanRef client, server;
  Data in;
};

}  // namespace kern::script
