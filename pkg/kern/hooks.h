// Where the kernel meets the screen, the sound and the host.
//
// The kernel calls the host through hooks: functions whose initial values work
// without any host, and which the screen and the sound replace when they are
// installed, before the first guest program runs. The host calls the kernel
// through the input functions below, from its own input task.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "pkg/draw/draw.h"
#include "pkg/kern/lock.h"
#include "pkg/kern/qio.h"

namespace memdraw {
struct Memdata;
struct Memimage;
}  // namespace memdraw

namespace kern {

using draw::Point;
using draw::Rectangle;
struct Proc;

// ---- Screen: pkg/gui/install.cpp installs its hooks ----

// The pixels of a new software screen, with their owner: they stay valid for as
// long as somebody holds it.
struct Pixels {
  Buffer bytes;    // from r.Min on
  int64_t stride;  // bytes in a row
  std::shared_ptr<memdraw::Memdata> owner;
};

extern void (*Screeninit)();  // brings the screen up; does nothing
extern void (*Screenbuffer)(Rectangle r, uint32_t chan, const Pixels& pixels);
extern void (*Flushmemscreen)(Rectangle r);  // shows what has changed; Drawlock is held
extern void (*Setcursor)();                  // shows Cursor
extern void (*Mouseset)(Point p);            // moves the host's pointer
// The colour map. Each component is 8 bits, repeated in all four bytes.
struct Colour {
  uint32_t r, g, b;
};
extern Colour (*Getcolor)(uint32_t i);
extern void (*Setcolor)(uint32_t i, Colour c);
// Told when a draw has failed inside the engine; writes it to standard error.
extern void (*Drawlogpanic)(std::string_view failure, std::string_view where);
extern std::string (*Clipread)();
extern int (*Clipwrite)(std::string_view text);  // bytes taken, or -1
extern std::string (*Termctlread)();
extern base::Err (*Termctlwrite)(std::string_view message);

// Console text to the screen; null until the kernel's text window (term.cpp) is there.
extern std::atomic<void (*)(std::string_view text)> Screenputs;

// Serialises all drawing into Gscreen. Printing never waits for it: text that comes
// while it is held is drawn when it is released.
class Drawlocktype {
 public:
  void lock() { lock_.lock(); }
  bool try_lock() { return lock_.try_lock(); }
  void unlock();

 private:
  QLock lock_;
};
extern Drawlocktype Drawlock;

extern memdraw::Memimage* Gscreen;  // the software screen, under Drawlock; null at first

// Starts the software screen and the kernel's text window; called by Screeninit.
void Softscreeninit(Rectangle r, uint32_t chan);
// Makes a new Gscreen and hands its pixels to Screenbuffer.
void Softscreensize(Rectangle r, uint32_t chan);
// The text window, under Drawlock: starts it on Gscreen, draws it anew.
void Terminit();
void screenwin();

// Asks for a new screen size; applied by the kernel's resize process.
void Screenresize(Rectangle r);
void resizeproc();  // its body
// Under Drawlock: the draw device drops its image of the screen and takes the
// new Gscreen, and tells the mouse.
void initscreenimage();

// ---- Input, called by the host's input task ----

void Kbdkey(int32_t rune, bool down);
void Mousetrack(int dx, int dy, int buttons, uint32_t msec);
void Absmousetrack(int x, int y, int buttons, uint32_t msec);
// The screen's clip rectangle has changed: the pointer's room, and news for readers.
void Mouseresize(Rectangle clip);

// The pointer's picture, 16 by 16, most significant bit leftmost.
struct Cursorinfo {
  Point Offset;  // from the pointer to the picture
  uint8_t Clr[32];
  uint8_t Set[32];
};
extern const Cursorinfo Arrow;
Cursorinfo Cursor();  // as it is now

// ---- Sound: pkg/gui/audio.cpp installs its hooks ----

extern void (*Audiodevopen)();
extern void (*Audiodevclose)();
extern int64_t (*Audiodevread)(Buffer buf);  // 16 bits, little-endian, two channels
extern int64_t (*Audiodevwrite)(Bytes data);
extern void (*Audiodevsetvol)(int what, int left, int right);  // -1: leave that side
struct Volume {
  int left, right;  // negative: there is no such control
};
extern Volume (*Audiodevgetvol)(int what);
extern std::string (*Audiodevlist)();
extern std::string (*Audiodevchosen)();
extern void (*Audiodevchoose)(bool in, uint32_t id);
// The controls, by the `what` of the hooks.
enum Volumecontrol { Vaudio, Vsynth, Vcd, Vline, Vmic, Vspeaker, Vtreb, Vbass, Vspeed, Vpcm, Nvol };

// ---- Processes and host files ----

extern uint32_t (*Parentpid)(Proc& p);  // pkg/guest/boot.cpp installs it; 0 without

// Shares a host folder: the name of the device that serves it, for a bind.
base::Result<std::string> Fsshare(std::string_view folder);
// A host descriptor as a descriptor of the calling process, which owns it now.
int Lfdfd(int fd);

// Whether guests may run the host's programs, through #C. Nothing allows it yet.
extern std::atomic<bool> cmdallowed;

// The device files that #N serves.
struct Devicefile {
  std::string Name;
  uint32_t Perm;  // within 0777
};
struct Deviceresult {
  int64_t Count = 0;  // 0 at the end of the file
  base::Err Error;
};
class Devicehandle {  // closed by its end
 public:
  virtual ~Devicehandle() = default;
  virtual Deviceresult Read(Buffer buf, int64_t offset) = 0;
  virtual Deviceresult Write(Bytes data, int64_t offset) = 0;
};
// Called by many tasks at once, none of them a process. What is asked of a device may
// take minutes; the kernel then goes on without the answer when its process is noted.
class Devicefs {
 public:
  virtual ~Devicefs() = default;
  // Whether there can be such a file; answers at once.
  virtual bool Knows(std::string_view name) const = 0;
  // Those there are: all, or with a name only that one.
  virtual std::vector<Devicefile> Files(std::string_view name) = 0;
  virtual base::Result<std::shared_ptr<Devicehandle>> Open(std::string_view name, int mode) = 0;
};
void Setdevicefs(std::shared_ptr<Devicefs> fs);  // by cmd/morvane; none removes the tree

}  // namespace kern
