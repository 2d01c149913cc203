// The first and the last instructions of a program, and the way into the kernel.
//
// The kernel finds the arguments of a call as words on the stack, behind the
// call's number. Pushing the four argument registers of a C call makes just that.

#include "guest/lib/io.h"

int main(int argc, char** argv);
const char* argv0;

extern "C" {

extern void (*const _init[])();
extern void (*const _initend[])();

static const uint32_t* tos;  // the kernel's block at the top of the stack

[[gnu::used]] void begin(const uint32_t* top, int argc, char** argv) {
  tos = top;
  argv0 = argv[0];
  for (const char* at = argv0; *at; at++)
    if (*at == '/') argv0 = at + 1;
  for (auto init = _init; init != _initend; init++) (*init)();
  if (main(argc, argv) != 0) exits("error");
  if (kept(1)) exits(nullptr);
  warn(errstr());
  exits("write error");
}

[[gnu::naked, gnu::used]] void _start() {
  asm("ldr r1, [sp]\n"
      "add r2, sp, #4\n"
      "bl begin");
}

[[gnu::naked]] int syscall(int, ...) {
  asm("push {r0-r3}\n"
      "svc 0\n"
      "add sp, sp, #16\n"
      "bx lr");
}

static Notehandler handler;

[[gnu::used]] void handlenote(Ureg* at, const char* note) {
  syscall(NOTED, handler(at, note));
  exits("noted");
}

// The note's text comes on the stack only.
[[gnu::naked]] static void noteentry() {
  asm("ldr r1, [sp, #8]\n"
      "b handlenote");
}

}  // extern "C"

int notify(Notehandler h) {
  handler = h;
  return syscall(NOTIFY, h ? noteentry : nullptr);
}

void exits(const char* message) {
  for (;;) syscall(EXITS, message);
}

void (*unlessbroken)();

void broken(const char* why) {
  for (const char* part : {argv0, ": ", why, "\n"}) write(2, part, int(__builtin_strlen(part)));
  if (unlessbroken) unlessbroken();
  exits(why);
}

int getpid() { return int(tos[12]); }
