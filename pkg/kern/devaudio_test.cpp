#include "pkg/kern/files_test.h"
#include "pkg/kern/hooks.h"

namespace kern {
namespace {

std::string calls;  // of the host's sound

// The first test: later ones have a host.
class Silence : public KernTest {};

TEST_F(Silence, IsWhatAMachineWithoutSoundHas) {
  for (int i = 0; i < 2; i++) EXPECT_EQ(refused("#A/audio", OWRITE), "no audio support");
  EXPECT_EQ(get("#A/audiodevs") + get("#A/audioctl"), "");
  const File volume("#A/volume", ORDWR);
  EXPECT_EQ(readerror(volume), "no audio support");
  EXPECT_EQ(failed(Syswrite(volume, bytes("5"))), "no audio support");
}

class Sound : public KernTest {
 protected:
  Sound() {
    Audiodevopen = [] { calls += "open "; };
    Audiodevclose = [] { calls += "close "; };
    Audiodevread = [](Buffer buf) { return int64_t(buf.size() / 2); };
    Audiodevwrite = [](Bytes data) { return int64_t(data.size() / 2); };
    Audiodevsetvol = [](int what, int left, int right) {
      calls += fmt::format("{}:{},{} ", what, left, right);
    };
    Audiodevgetvol = [](int what) {
      return what == Vaudio   ? Volume{100, 100}
             : what == Vline  ? Volume{1, 2}
             : what == Vbass  ? Volume{-1, 3}
             : what == Vspeed ? Volume{44100, 44100}
                              : Volume{-1, -1};
    };
    Audiodevchoose = [](bool in, uint32_t id) {
      calls += fmt::format("{}{} ", in ? "in" : "out", id);
    };
    calls.clear();
  }

  // What the host is told, and then the error, if any.
  static std::string write(std::string_view file, std::string_view text) {
    calls.clear();
    const base::Err error = Syswrite(File(file, OWRITE), bytes(text)).Error;
    return calls + error.text();
  }
};

TEST_F(Sound, HasOneStreamInOneDirection) {
  struct {
    int mode;
    std::string_view read, written;
  } cases[] = {
      {OREAD, "", Ebadusefd},
      {OWRITE, Ebadusefd, ""},
      {ORDWR, "illegal open mode", ""},
  };
  for (auto& c : cases) {
    SCOPED_TRACE(fmt::format("open mode {}", c.mode));
    const File fd("#A/audio", c.mode);
    EXPECT_EQ(refused("#A/audio", OREAD), Einuse);
    EXPECT_EQ(refused("#A/audio", OWRITE), Einuse);
    uint8_t buf[8];
    Sysint n = Sysread(fd, buf);
    EXPECT_EQ(n.Error.text(), c.read);
    EXPECT_EQ(n.Value, c.read.empty() ? 4 : -1);
    n = Syswrite(fd, buf);
    EXPECT_EQ(n.Error.text(), c.written);
    EXPECT_EQ(n.Value, c.written.empty() ? 4 : -1);
  }
  EXPECT_EQ(calls, "open close open close open close ");
}

TEST_F(Sound, VolumesAreWords) {
  EXPECT_EQ(get("#A/volume"),
            "audio out 100\nline left 1 right 2\nbass out left -1 right 3\nspeed 44100\n");
  struct {
    std::string_view text, told;
  } cases[] = {
      {"30", "0:30,30 "},
      {"left 30", "0:30,-1 "},
      {"speed 22050", "8:22050,22050 "},
      {"line right 7 left 8 mic 9x", "3:-1,7 3:8,-1 4:9,9 "},
      {"99999999999", "0:2147483647,2147483647 "},
      {"in 20", ""},
      {"in 20 out 21 in cd 22", "0:21,21 2:22,22 "},
      {"reset", "0:50,50 1:0,0 2:0,0 3:0,0 4:0,0 5:0,0 6:50,50 7:50,50 8:44100,44100 9:50,50 "},
      {"5 loud 6", "0:5,5 illegal volume specifier"},
  };
  for (auto& c : cases) EXPECT_EQ(write("#A/volume", c.text), c.told) << c.text;
}

TEST_F(Sound, DevicesAreChosen) {
  struct {
    std::string_view text, told;
  } cases[] = {
      {"out default", "out0 "},
      {"in 7\n", "in7 "},
      {"out", "usage: out|in id|default"},
      {"up 1", "usage: out|in id|default"},
      {"in one", "bad audio device one"},
      {"in 4294967296", "bad audio device 4294967296"},
      {"in 1x", "bad audio device 1x"},
  };
  for (auto& c : cases) EXPECT_EQ(write("#A/audioctl", c.text), c.told) << c.text;
}

}  // namespace
}  // namespace kern
