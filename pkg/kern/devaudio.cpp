// The audio device: sound as files.
//
// The host has the sound; this is its front for guests. The device knows who has
// the sound file open, and in which direction, and puts volumes and devices into
// words. Volumes have no lock here: the host keeps them.

#include <algorithm>

#include "base/words.h"
#include "pkg/kern/devtab.h"
#include "pkg/kern/hooks.h"
#include "pkg/kern/kern.h"

namespace kern {

enum { Qaudiodir, Qaudio, Qvolume, Qaudiodevs, Qaudioctl };

static constexpr Dirtab audiodir[] = {
    {".", {.Path = Qaudiodir, .Type = QTDIR}, 0, DMDIR | 0555},
    {"audio", {.Path = Qaudio}, 0, 0666},
    {"volume", {.Path = Qvolume}, 0, 0666},
    {"audiodevs", {.Path = Qaudiodevs}, 0, 0444},
    {"audioctl", {.Path = Qaudioctl}, 0, 0666},
};

enum Mode { Aclosed, Arecord, Aplay };

static struct {
  QLock lk;  // held while sound is moved
  std::atomic<Mode> amode = Aclosed;
} audio;

// ---- Volumes ----

enum Volumeflag {
  Fmono = 1,  // one level for both sides
  Fin = 2,    // for recording too
  Fout = 4,
};

struct Volumeinfo {
  std::string_view name;
  int flag;
  int ilval, irval;  // what "reset" sets
};

// By Volumecontrol.
static constexpr Volumeinfo volumes[Nvol] = {
    {"audio", Fout, 50, 50},
    {"synth", Fin | Fout, 0, 0},
    {"cd", Fin | Fout, 0, 0},
    {"line", Fin | Fout, 0, 0},
    {"mic", Fmono | Fin | Fout, 0, 0},
    {"speaker", Fmono | Fout, 0, 0},
    {"treb", Fout, 50, 50},
    {"bass", Fout, 50, 50},
    {"speed", Fmono | Fin | Fout, 44100, 44100},
    {"pcm", Fout, 50, 50},
};

static std::string volumetext() {
  std::string text;
  for (int i = 0; i < Nvol; i++) {
    const auto& v = volumes[i];
    const auto [left, right] = Audiodevgetvol(i);
    if (left < 0 && right < 0) continue;
    const std::string level = v.flag & Fmono || left == right
                                  ? fmt::format(" {}", left)
                                  : fmt::format(" left {} right {}", left, right);
    const std::string_view direction = v.flag & Fin ? "" : " out";
    text += fmt::format("{}{}{}\n", v.name, direction, level);
  }
  return text.substr(0, 299);
}

static void writevolume(Bytes data) {
  int control = Vaudio;
  bool left = true, right = true, out = true;
  for (const std::string& word : Parsecmd(data).F) {
    if (!word.empty() && word[0] >= '0' && word[0] <= '9') {
      const int level = int(std::min<uint64_t>(strtoul(word, 10).value, INT32_MAX));
      if (out) Audiodevsetvol(control, left ? level : -1, right ? level : -1);
      continue;
    }
    const auto named = std::ranges::find(volumes, word, &Volumeinfo::name);
    if (named != std::end(volumes)) {
      control = int(named - volumes);
      left = right = out = true;
    } else if (word == "in" || word == "out") {
      out = word == "out";
    } else if (word == "left" || word == "right") {
      left = word == "left";
      right = !left;
    } else if (word == "reset") {
      for (int i = 0; i < Nvol; i++) Audiodevsetvol(i, volumes[i].ilval, volumes[i].irval);
    } else {
      Error("illegal volume specifier");
    }
  }
}

// Chooses the host's device for one direction.
static void writeaudioctl(Bytes data) {
  const auto words = Parsecmd(data).F;
  if (words.size() != 2 || (words[0] != "out" && words[0] != "in"))
    Error("usage: out|in id|default");
  const std::string& word = words[1];
  uint32_t id = 0;
  if (word != "default") {
    const auto number = base::number<uint32_t>(word);
    if (!number) Errorf("bad audio device {}", word);
    id = *number;
  }
  Audiodevchoose(words[0] == "in", id);
}

// ---- The device ----

static ChanRef audioopen(ChanRef c, int omode) {
  Devopencheck(*c, omode, audiodir, Devgen);
  if (c->Qid.Path == Qaudio) {
    auto lock = Eqlock(audio.lk);
    if (audio.amode != Aclosed) Error(Einuse);
    Audiodevopen();
    audio.amode = Openmode(omode) == OREAD ? Arecord : Aplay;
  }
  return Opened(std::move(c), omode);
}

static void audioclose(Chan& c) {
  if (c.Qid.Path != Qaudio || !(c.Flag & COPEN)) return;
  std::lock_guard lock(audio.lk);
  Quietly([] { Audiodevclose(); });
  audio.amode = Aclosed;
}

// Holds the stream, which must have this direction.
static std::unique_lock<QLock> stream(Mode mode) {
  if (audio.amode != mode) Error("illegal open mode");
  return Eqlock(audio.lk);
}

static int64_t audioread(Chan& c, Buffer buf, int64_t offset) {
  switch (c.Qid.Path) {
    case Qaudiodir:
      return Devdirread(c, buf, audiodir, Devgen);
    case Qaudio: {
      auto lock = stream(Arecord);
      return Audiodevread(buf);
    }
    case Qvolume:
      return Readstr(offset, buf, volumetext());
    case Qaudiodevs:
      return Readstr(offset, buf, Audiodevlist());
    case Qaudioctl:
      return Readstr(offset, buf, Audiodevchosen());
  }
  Error(Eperm);
}

static int64_t audiowrite(Chan& c, Bytes data, int64_t) {
  switch (c.Qid.Path) {
    case Qaudio: {
      auto lock = stream(Aplay);
      return Audiodevwrite(data);
    }
    case Qvolume:
      writevolume(data);
      return std::ssize(data);
    case Qaudioctl:
      writeaudioctl(data);
      return std::ssize(data);
  }
  Error(Eperm);
}

const Dev audiodevtab = {
    .Dc = 'A',
    .Name = "audio",
    .Tab = audiodir,
    .Open = audioopen,
    .Close = audioclose,
    .Read = audioread,
    .Write = audiowrite,
};

}  // namespace kern
