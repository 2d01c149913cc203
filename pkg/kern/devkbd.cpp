// The keyboard: every key of the host goes to one of two readers.
//
// While a program has the kbd file open, it gets each press and each release.
// Otherwise presses are typed on the console: sequences that begin with Alt are
// composed, and what results is shown and queued for Readconsole.
//
// The compose state belongs to the host's input task, the only one that has keys.

#include "base/bytes.h"
#include "base/text.h"
#include "pkg/kern/consline.h"
#include "pkg/kern/devtab.h"
#include "pkg/kern/hooks.h"
#include "pkg/kern/keys.h"
#include "pkg/kern/latin1.h"
#include "pkg/kern/print.h"

namespace kern {

enum { Qkbddir, Qkbd };

static constexpr Dirtab kbddir[] = {
    {".", {.Path = Qkbddir, .Type = QTDIR}, 0, DMDIR | 0555},
    {"kbd", {.Path = Qkbd}, 0, 0444},
};

static Queue* keyq;  // presses and releases for the reader of kbd
static std::atomic<bool> kbdinuse = false;

using base::bytesof;

// ---- Typing on the console ----

static void echo(std::string_view text) {
  if (Rawconsole) return;
  bool visible = Screenputs.load() && text == "\x15";
  Showtext(visible ? "^U\n" : text);
}

static void type(int32_t rune) {
  std::string text;
  base::appendrune(text, rune);
  echo(text);
  Qproduce(*Kbdq, bytesof(text));
}

static struct {
  bool collecting = false;
  int nk = 0;
  int32_t kc[kMostkeys] = {};
} kbdcompose;

static void compose(int32_t key) {
  auto& k = kbdcompose;
  k.kc[k.nk++] = key;
  std::span<const int32_t> keys(k.kc, size_t(k.nk));
  int32_t rune = Latin1(keys);
  if (rune < -1) return;
  k.collecting = false;
  if (rune != -1) return type(rune);
  for (int32_t each : keys) type(each);
}

static void press(int32_t key) {
  switch (key) {
    case Kshift:
    case Kctl:
    case Kcaps:
    case Knum:
    case Kaltgr:
    case Kmod4:
      return;
    case Kalt:  // a second one takes the first one back
      kbdcompose.collecting = !kbdcompose.collecting || kbdcompose.nk > 0;
      kbdcompose.nk = 0;
      return;
  }
  kbdcompose.collecting ? compose(key) : type(key);
}

void Kbdkey(int32_t rune, bool down) {
  if (rune == 0) return;
  if (kbdinuse) {
    std::string message(1, down ? 'r' : 'R');
    base::appendrune(message, rune);
    message += '\0';
    Qproduce(*keyq, bytesof(message));
  } else if (down) {
    press(rune);
  }
}

// ---- The device ----

static void kbdinit() {
  keyq = Qopen(kTypedahead, Qcoalesce).release();
  Qnoblock(*keyq, true);
}

static ChanRef kbdopen(ChanRef c, int omode) {
  Devopencheck(*c, omode, kbddir, Devgen);
  if (c->Qid.Path == Qkbd && kbdinuse.exchange(true)) Error(Einuse);
  return Opened(std::move(c), omode);
}

static void kbdclose(Chan& c) {
  if (c.Qid.Path == Qkbd && c.Flag & COPEN) kbdinuse = false;
}

static int64_t kbdread(Chan& c, Buffer buf, int64_t) {
  if (buf.empty()) return 0;
  return Isdir(c) ? Devdirread(c, buf, kbddir, Devgen) : Qread(*keyq, buf);
}

const Dev kbddevtab = {
    .Dc = 'b',
    .Name = "kbd",
    .Init = kbdinit,
    .Tab = kbddir,
    .Open = kbdopen,
    .Close = kbdclose,
    .Read = kbdread,
};

}  // namespace kern
