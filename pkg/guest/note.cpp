// Notes: short texts that reach a process between two of its instructions.
//
// A note waits in a queue until the process looks. Its handler then runs on a frame
// below the interrupted stack, which keeps the registers, and ends by Noted, which
// brings them back. Without a handler the note ends the process.
//
// While the handler runs, ordinary notes wait. A trap cannot: the instruction would
// only trap again. So traps and kills go in front of the queue, whatever its length,
// and end a process that is in its handler.

#include <algorithm>
#include <cstring>

#include "base/bytes.h"
#include "pkg/arm/exec.h"
#include "pkg/guest/guest.h"
#include "pkg/kern/kern.h"

namespace guest {

namespace {

constexpr size_t Maxnotes = 5;
constexpr size_t Textsize = kern::ERRMAX;
constexpr uint32_t Usermode = 0x10;

// The registers at the interruption, as programs know them.
struct Ureg {
  uint32_t r[15], type, psr, pc;
};

// What a handler finds from its stack pointer up.
struct Frame {
  uint32_t link;          // room for its return address
  uint32_t uregp, textp;  // its arguments
  char text[Textsize];
  struct Saved {
    uint32_t outer;  // the Ureg of the note that was being handled before
    Ureg ureg;
  } saved;
};
static_assert(sizeof(Frame) == 216);

// From the frame to the interrupted stack pointer; the space between stays as it is.
constexpr uint32_t Framespace = 472;

enum Mode { NCONT, NDFLT, NSAVE, NRSTR };

}  // namespace

// ---- Posting ----

bool Proc::deliverable() const {
  return !queue.empty() && (!notified || queue.front().sys || queue.front().exit);
}

// The process looks soon, also when it waits. notemu is held, so that it cannot
// take the note before and be interrupted after.
void Proc::notenoticed() {
  CPU.Pending = true;
  if (Kp->Deadline.load() == kern::Never) Kp->Deadline = Clock::now() + patience;
  waits->kick.post();
  kern::Procinterrupt(*Kp);
}

void Proc::postnote(std::string_view msg, bool sys, bool group) {
  Note note{.msg = std::string(msg.substr(0, Textsize - 1)), .sys = sys, .group = group};
  std::lock_guard lock(notemu);
  if (sys) {
    queue.push_front(std::move(note));
  } else if (queue.size() < Maxnotes) {
    queue.push_back(std::move(note));
  }
  if (deliverable()) notenoticed();
}

void Proc::kill() {
  std::lock_guard lock(notemu);
  queue.push_front({.msg = "sys: killed", .exit = true});
  notenoticed();
}

bool Proc::interrupted() {
  std::lock_guard lock(notemu);
  return deliverable() || Kp->Quiesce;
}

NotegRef Proc::noteg() {
  std::lock_guard lock(notemu);
  return group;
}

void Proc::setNoteg(NotegRef g) {
  std::lock_guard lock(notemu);
  group = std::move(g);
}

void postgroup(const NotegRef& group, std::string_view msg) {
  std::lock_guard lock(group->mu);
  for (int64_t pid : pids())
    if (ProcRef p = lookproc(pid); p && p->noteg() == group) p->postnote(msg, false, true);
}

// A child that comes too late for a note that still waits for its parent gets it too: an
// interrupt ends what was just being started.
void Proc::joingroup(Proc& from) {
  std::vector<Note> waiting;
  {
    std::lock_guard lock(from.notemu);
    std::ranges::copy_if(from.queue, std::back_inserter(waiting), &Note::group);
  }
  for (const Note& note : waiting) postnote(note.msg, false, true);
}

// ---- Delivery ----

void Proc::donotify() {
  bool fatal;
  {
    std::lock_guard lock(notemu);
    kern::takenote(*Kp);
    if (!deliverable()) {
      Kp->Deadline = kern::Never;
      CPU.Pending = false;
      return;
    }
    Note note = std::move(queue.front());
    queue.pop_front();
    lastnote = std::move(note.msg);
    if (note.sys) lastnote += fmt::format(" pc={:#x}", CPU.R[15]);
    fatal = !handler || notified || note.exit;
    if (!fatal) Kp->Deadline = kern::Never;
    notified = true;
    CPU.Pending = deliverable();
  }
  if (fatal || !pushnote(lastnote)) pexit(lastnote);
}

// Lets the handler run next; false when its frame has no place.
bool Proc::pushnote(std::string_view text) {
  uint32_t at = CPU.R[13] - Framespace;
  auto bytes = CPU.Mem->Bytes(at, sizeof(Frame), true);
  if (!bytes || at % 4 != 0 || handler % 4 != 0) return false;

  Frame& f = *reinterpret_cast<Frame*>(bytes->data());
  uint32_t saved = at + offsetof(Frame, saved.ureg);
  f.uregp = saved;
  f.textp = at + offsetof(Frame, text);
  std::ranges::fill(f.text, 0);
  text.substr(0, Textsize - 1).copy(f.text, Textsize - 1);
  f.saved.outer = std::exchange(ureg, saved);
  std::copy_n(CPU.R, 15, f.saved.ureg.r);
  f.saved.ureg.type = 0;
  f.saved.ureg.psr = Usermode | arm::flags(CPU) << 28;
  f.saved.ureg.pc = CPU.R[15];

  std::ranges::copy(CPU.F, fpsave.F);
  fpsave.FPSCR = CPU.FPSCR;
  CPU.R[0] = saved;
  CPU.R[13] = at;
  CPU.R[14] = 0;
  CPU.R[15] = handler;
  return true;
}

// The handler is done; the result is what R0 was.
Sysint Proc::noted(int32_t mode) {
  bool handling;
  {
    std::lock_guard lock(notemu);
    handling = notified;
  }
  if (!handling && mode != NRSTR) return fail(kern::Ebadarg);

  auto die = [&](std::string_view why) {
    pexit(why);
    return done();
  };
  Frame::Saved saved;
  uint32_t at = ureg;
  auto bytes = CPU.Mem->Bytes(at - offsetof(Frame::Saved, ureg), sizeof saved, false);
  if (!bytes) return die("Suicide");
  std::memcpy(&saved, bytes->data(), sizeof saved);
  if (mode != NCONT && mode != NSAVE && mode != NRSTR) return die(lastnote);

  const Ureg& u = saved.ureg;
  if (mode != NSAVE) ureg = saved.outer;
  if (u.pc % 4 != 0 || u.r[13] % 4 != 0 || !CPU.Mem->Seg(u.pc)) return die("Suicide");
  std::copy_n(u.r, 15, CPU.R);
  arm::setflags(CPU, u.psr >> 28);
  if (mode == NSAVE) {  // as in a call of a function whose argument is the Ureg
    uint32_t frame = at - offsetof(Frame, saved.ureg);
    auto call = CPU.Mem->Bytes(frame, 8, true);
    if (!call) return die("Suicide");
    base::putle<uint32_t>(&(*call)[0], 0);
    base::putle(&(*call)[offsetof(Frame, uregp)], at);
    CPU.R[0] = at;
    CPU.R[13] = frame;
  }
  CPU.Branch(u.pc);

  std::lock_guard lock(notemu);
  if (notified) {
    std::ranges::copy(fpsave.F, CPU.F);
    CPU.FPSCR = fpsave.FPSCR;
  }
  notified = false;
  CPU.Pending = !queue.empty();
  return done(CPU.R[0]);
}

// ---- Alarms ----

// Sets the alarm, or none for 0; returns the milliseconds that the old one had left.
uint32_t Proc::alarm(uint32_t ms) {
  std::lock_guard lock(notemu);
  auto now = Clock::now();
  auto left = std::chrono::duration_cast<std::chrono::milliseconds>(alarmat - now);
  base::cancel(alarmtimer);
  alarmat = now;
  alarmno++;
  if (ms) {
    std::chrono::milliseconds time(ms);
    alarmat = now + time;
    alarmtimer = base::after(time, [self = weak_from_this(), number = alarmno] {
      if (ProcRef p = self.lock()) p->ring(number);
    });
  }
  return uint32_t(std::max<int64_t>(0, left.count()));
}

void Proc::ring(uint64_t number) {
  {
    std::lock_guard lock(notemu);
    if (number != alarmno) return;
  }
  postnote("alarm");
}

}  // namespace guest
