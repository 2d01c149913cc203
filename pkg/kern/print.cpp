// Kernel messages: how they are cut, kept and passed on.
//
// Printing must work anywhere, also without a process and in a broken kernel. So
// it never waits for a reader: what the kprint queue cannot take is dropped.

#include "pkg/kern/print.h"

#include <cstdio>
#include <cstring>

#include "base/bytes.h"
#include "pkg/kern/dev.h"
#include "pkg/kern/hooks.h"
#include "pkg/kern/pgrp.h"
#include "pkg/kern/proc.h"

namespace kern {

static constexpr size_t kLine = 255;      // bytes kept of one message
static constexpr size_t kProcLine = 511;  // of one on a process's descriptor
static constexpr size_t kLog = 16384;

std::atomic<Queue*> Kprintoq = nullptr;
std::atomic<void (*)(std::string_view)> Screenputs = nullptr;
static std::atomic<bool> panicking = false;  // output is for people now, not for programs

// The valid bytes are always the first `size` ones, oldest first.
static struct {
  Lock lock;
  size_t size = 0;
  char text[kLog] = {};
} messages;

static void keep(std::string_view text) {
  if (text.size() > kLog) text.remove_prefix(text.size() - kLog);
  std::scoped_lock lock(messages.lock);
  size_t all = messages.size + text.size();
  if (size_t drop = all > kLog ? all - kLog : 0) {
    messages.size -= drop;
    std::memmove(messages.text, messages.text + drop, messages.size);
  }
  std::memcpy(messages.text + messages.size, text.data(), text.size());
  messages.size += text.size();
}

std::string kmesg() {
  std::scoped_lock lock(messages.lock);
  return std::string(messages.text, messages.size);
}

static void puthost(FILE* out, std::string_view text) {
  std::fwrite(text.data(), 1, text.size(), out);
  std::fflush(out);
}

void Showtext(std::string_view text) {
  if (auto puts = Screenputs.load()) return puts(text);
  puthost(stdout, text);
}

void Consputs(std::string_view text) {
  keep(text);
  Queue* reader = Kprintoq;
  if (reader && !panicking && !Qisclosed(*reader)) {
    Qiwrite(*reader, base::bytesof(text));
  } else {
    Showtext(text);
  }
}

int Printtext(std::string_view text) {
  text = text.substr(0, kLine);
  Consputs(text);
  return text.size();
}

int Iprinttext(std::string_view text) {
  text = text.substr(0, kLine);
  puthost(stderr, text);
  if (auto puts = Screenputs.load()) puts(text);
  return text.size();
}

// The calling process's descriptor 2, if it can be written.
static ChanRef errorchan() {
  if (!up || !up->Fgrp) return {};
  std::scoped_lock lock(up->Fgrp->Lk);
  auto& fds = up->Fgrp->Fd;
  if (fds.size() <= 2 || !fds[2].C) return {};
  Chan& c = *fds[2].C;
  if (c.Flag & CMSG) return {};  // its server takes nothing but messages
  return c.Mode == OWRITE || c.Mode == ORDWR ? Share(c) : ChanRef();
}

int Pprinttext(std::string_view text) {
  ChanRef c = errorchan();
  if (!c) return 0;
  std::string line = fmt::format("{} {}: {}", up->Text, up->Pid, text).substr(0, kProcLine);
  Bytes data = base::bytesof(line);
  auto write = [&] {
    try {
      Device(*c).Write(*c, data, c->Offset);
    } catch (const Kerror& e) {
      if (e.Text == Eintr) Procinterrupt(*up);  // the note is for the caller's next wait
      throw;
    }
  };
  if (!Quietly(write)) return 0;
  c->Offset += line.size();
  return line.size();
}

void Panictext(std::string_view text) {
  std::string line = fmt::format("panic: {}", text).substr(0, kLine);
  puthost(stderr, line + '\n');  // first: the console may be what is broken
  if (!panicking.exchange(true)) Consputs(line + '\n');
  throw base::Panicked{"kern: " + line};
}

}  // namespace kern
