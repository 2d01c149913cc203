// Where commands come from: a text, a file, or a person, who gets prompts.
//
// From the console one read brings at most one line, so what is typed ahead is left
// for the commands that run meanwhile.
//
// An interrupt gives up what was typed, so it must end the read that waits for more. It
// may come just before, when the shell has seen that nothing stopped it and the kernel
// does not know yet what it is about to do. Then the note's handler moves it past the call.

#include <algorithm>

#include "guest/lib/io.h"
#include "guest/rc/rc.h"

extern "C" {

extern const char unseen[], called[];  // the instructions between the look and the call

[[gnu::naked]] int unlessstopped(int, ...) {
  asm("push {r0-r3}\n"
      "ldr r1, =stopped\n"
      "mov r0, #0\n"
      "ldrb r1, [r1]\n"
      "unseen: cmp r1, #0\n"
      "ldreq r0, [sp]\n"
      "bne called\n"
      "svc 0\n"
      "called: add sp, sp, #16\n"
      "bx lr\n"
      ".ltorg");
}

}  // extern "C"

// What an interrupt gave up is still on the screen's line. The next prompt begins a new
// one: nobody else knows whether the last prompt came before the interrupt or after it.
static volatile bool midline;

Noted interrupted(Ureg* at, const char* note) {
  if (std::string_view(note) != "interrupt") return NDFLT;
  stopped = true;
  midline = true;
  if (at->pc >= uint32_t(unseen) && at->pc < uint32_t(called)) {
    at->r[0] = 0;
    at->pc = uint32_t(called);
  }
  return NCONT;
}

bool Input::fill() {
  if (over_ || stopped) return false;
  const bool inside = inside_;
  if (file_.empty()) {
    Words prompts = ::get("prompt");
    prompts.resize(2);
    std::string prompt = text(midline ? "\n" : "", prompts[inside]);
    inside_ = true;
    midline = false;
    unlessstopped(PWRITE, 2, prompt.data(), int(prompt.size()), -1, -1);
    if (stopped) midline = true;
  }
  char buf[4096];
  int n = unlessstopped(PREAD, fd_, buf, sizeof buf, -1, -1);
  if (stopped) return false;
  if (n < 0 && !file_.empty()) {  // half a script must not pass for all of it
    ::place = place();
    complain(errstr());
  }
  read_ = read_.substr(at_).append(buf, size_t(std::max(n, 0)));
  at_ = 0;
  over_ = n <= 0;
  if (over_ && inside) write(2, "\n");
  return n > 0;
}

int Input::peek(size_t ahead) {
  while (at_ + ahead >= read_.size())
    if (!fill()) return -1;
  return uint8_t(read_[at_ + ahead]);
}

int Input::get() {
  int c = peek();
  if (c >= 0) at_++;
  if (c == '\n') line_++;
  return c;
}

// Control-D in the middle of a command gives up that, not the session.
void Input::begin() {
  if (inside_) over_ = false;
  inside_ = false;
}

void Input::dropline() {
  while (at_ < read_.size() && get() != '\n') {
  }
}

std::string place;

std::string Input::place() const { return file_.empty() ? ::place : text(file_, ':', line_, ": "); }
