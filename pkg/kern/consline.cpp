// Console input: typed bytes become lines.
//
// Bytes are edited one by one, so that a line is complete, and belongs to one
// reader, before any of it is given out. A reader holds the lock for its whole
// read, also while it waits for the keyboard: readers are served one after the
// other, and a change of mode comes between two reads.

#include "pkg/kern/consline.h"

#include <poll.h>
#include <unistd.h>

#include <algorithm>

#include "pkg/kern/error.h"
#include "pkg/kern/hooks.h"
#include "pkg/kern/keys.h"

namespace kern {

Queue* Kbdq;
std::atomic<bool> Rawconsole = false;

static Queue* lineq;  // complete lines

static struct {
  QLock lk;
  size_t x = 0;  // bytes in line
  uint8_t line[1024] = {};
} kbd;

static struct {
  Lock lk;  // a control file opens and closes while a reader waits
  int open = 0;
} ctl;

static Queue* openqueue(int64_t limit) {
  auto q = Qopen(limit, 0);
  Qnoblock(*q, true);
  return q.release();
}

void Printinit() {
  lineq = openqueue(2048);
  Kbdq = openqueue(kTypedahead);
}

// What is typed next; nothing at the end of the host's input.
static int64_t readtyped(Buffer buf) {
  if (Screenputs.load() || Qcanread(*Kbdq)) return Qread(*Kbdq, buf);
  Hostwait(STDIN_FILENO, POLLIN);
  return std::max<int64_t>(read(STDIN_FILENO, buf.data(), buf.size()), 0);
}

static void passline(Queue& q) {
  size_t n = std::exchange(kbd.x, 0);
  Qwrite(q, {kbd.line, n});
}

// Reads and edits up to the end of a line. An empty one tells the reader that the
// file ends.
static void editline() {
  for (bool end = false; !end;) {
    uint8_t& key = kbd.line[kbd.x];
    if (readtyped({&key, 1}) != 1) break;
    switch (key) {
      case Keof:
        end = true;
        break;
      case Kbs:
        if (kbd.x > 0) kbd.x--;
        break;
      case Knack:
        kbd.x = 0;
        break;
      default:
        kbd.x++;
        end = key == '\n' || kbd.x == sizeof kbd.line;
    }
  }
  passline(*lineq);
}

int64_t Readconsole(Buffer buf) {
  auto reader = Eqlock(kbd.lk);
  if (!Rawconsole && !Qcanread(*lineq)) editline();
  if (Qcanread(*lineq)) return Qread(*lineq, buf);
  int64_t n = readtyped(buf);
  while (n > 0 && n < std::ssize(buf) && Qcanread(*Kbdq)) n += Qread(*Kbdq, buf.subspan(n));
  return n;
}

void Openconsctl() {
  std::scoped_lock lock(ctl.lk);
  ctl.open++;
}

void Closeconsctl() {
  std::scoped_lock lock(ctl.lk);
  if (--ctl.open == 0) Rawconsole = false;
}

static void command(std::string_view word) {
  bool on = word.starts_with("rawon");
  if (!on && !word.starts_with("rawoff")) return;
  auto reader = Eqlock(kbd.lk);
  if (on && kbd.x > 0) passline(*Kbdq);  // the program sees what was typed so far
  kbd.x = 0;
  Rawconsole = on;
}

void Writeconsctl(std::string_view message) {
  message = cstr(message);
  for (;;) {
    command(message);
    size_t blank = message.find(' ');
    if (blank == message.npos) return;
    message.remove_prefix(blank + 1);
  }
}

}  // namespace kern
