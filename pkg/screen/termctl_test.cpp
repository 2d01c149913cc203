#include "pkg/screen/screen_test.h"

namespace screen {
namespace {

class Termctl : public ScreenTest {};

TEST_F(Termctl, TellsHowTheScreenIsShown) {
  EXPECT_EQ(s.termctlread(), "scale points\npixels 2\ndensity 2\nsize 800 600\nwindow 800 600\n");
  EXPECT_FALSE(s.termctlwrite("scale 1.2345"));
  EXPECT_EQ(s.termctlread().substr(0, 26), "scale 1.235\npixels 1.235\nd");
  EXPECT_FALSE(s.termctlwrite("scale 1"));  // a window pixel a kernel pixel
  EXPECT_EQ(s.termctlread().substr(0, 13), "scale native\n");
}

TEST_F(Termctl, SaysWhatIsWrong) {
  const std::string scale = "scale: want native, points or a number from 0.1 to 16";
  const std::string size = "size: want fit, <w>x<h> or <w> <h>, from 320x200 to 8192x8192";
  struct {
    std::string_view message, error;
  } cases[] = {
      {"\n\n \n", ""},
      {"size 1024X768", ""},
      {"size\t1024  768\n", ""},
      {"size fit", ""},
      {"size FIT", size},
      {"size 300x200", size},
      {"size 8193 768", size},
      {"size", size},
      {"scale 0.05", scale},
      {"scale 17", scale},
      {"scale nan", scale},
      {"scale 2x", scale},
      {"scale", "usage: scale native|points|<number>"},
      {"scale 2 2", "usage: scale native|points|<number>"},
      {"save", "save: nowhere to save this session's settings"},
      {"save it", "usage: save"},
      {"reset it", "usage: reset"},
      {"bogus", "unknown control message"},
  };
  for (const auto& c : cases) EXPECT_EQ(s.termctlwrite(c.message).text(), c.error) << c.message;
}

TEST_F(Termctl, WorksLineByLineUntilOneFails) {
  EXPECT_TRUE(s.termctlwrite("bogus\nscale 2"));
  EXPECT_EQ(s.opts.Scale, 1);
  EXPECT_TRUE(s.termctlwrite("scale 2\nbogus\nscale 3"));
  EXPECT_EQ(s.opts.Scale, 2);
}

TEST_F(Termctl, AsksForWindowsThatTheHostCanOpen) {
  EXPECT_FALSE(s.termctlwrite("size 1024 768"));
  EXPECT_EQ(requests(host), List{"size 1024 768"});
  EXPECT_FALSE(s.termctlwrite("scale 16\nsize 8192 8192"));
  EXPECT_EQ(requests(host), List{"size 16384 16384"});
  EXPECT_FALSE(s.termctlwrite("scale 1\nsize fit"));
  EXPECT_EQ(requests(host), List{"size 960 540"});
}

TEST_F(Termctl, KeepsAndForgetsTheSettings) {
  std::optional<Termsettings> kept;
  Err fails;
  s.opts.OnSave = [&](const Termsettings& t) {
    if (!fails) kept = t;
    return fails;
  };
  s.opts.OnReset = [&] {
    if (!fails) kept.reset();
    return fails;
  };
  auto saved = [&] { return s.termctlread().ends_with("saved yes\n"); };

  EXPECT_FALSE(saved());
  EXPECT_FALSE(s.termctlwrite("scale 2\nsave"));
  EXPECT_EQ(kept->Scale, 2);
  EXPECT_EQ(kept->Window, (Point{800, 600}));
  EXPECT_TRUE(saved());
  display->pixelw = 1000;
  EXPECT_FALSE(saved());

  fails = Err("disk full");
  EXPECT_EQ(s.termctlwrite("save").text(), "save: disk full");
  EXPECT_EQ(s.termctlwrite("reset").text(), "reset: disk full");
  EXPECT_EQ(s.opts.Scale, 2);
  fails = {};
  EXPECT_FALSE(s.termctlwrite("reset"));
  EXPECT_FALSE(kept);
  EXPECT_EQ(s.opts.Scale, 1);
  EXPECT_TRUE(saved());
}

TEST_F(Termctl, KeepsTheSizeThatTheWindowIsAboutToHave) {
  Termsettings kept;
  s.opts.OnSave = [&](const Termsettings& t) {
    kept = t;
    return Err();
  };
  auto resized = [&](uint32_t width, uint32_t height) {
    display->HandleRawInput(std::array{
        runtime::RawInput{.Kind = runtime::RawWindowResized, .Width = width, .Height = height}});
  };

  EXPECT_FALSE(s.termctlwrite("size 1024x768\nsave"));
  EXPECT_EQ(kept.Window, (Point{1024, 768}));
  resized(1600, 1200);  // as it was: the host has not come to it yet
  EXPECT_FALSE(s.termctlwrite("save"));
  EXPECT_EQ(kept.Window, (Point{1024, 768}));
  display->askeduntil = {};  // a maximised window stays as it is
  EXPECT_FALSE(s.termctlwrite("save"));
  EXPECT_EQ(kept.Window, (Point{800, 600}));
  EXPECT_FALSE(s.termctlwrite("size 1024x768"));
  resized(2000, 1400);  // all that the desktop has room for
  EXPECT_FALSE(s.termctlwrite("save"));
  EXPECT_EQ(kept.Window, (Point{1000, 700}));
}

class Television : public ScreenTest {
 protected:
  Television() : ScreenTest({.Scale = 1}, kDesktop | runtime::CapabilityRemote) {}
};

TEST_F(Television, HasAScreenOfItsOwnSize) {
  EXPECT_EQ(s.vsize, ScreenFullHD);
  EXPECT_FALSE(s.termctlwrite("size 800 600"));
  EXPECT_EQ(s.vsize, (Point{800, 600}));
  EXPECT_EQ(s.fbscale(), 2);
  s.tv.keyboardtop = 1000;  // 16 pixels above the keyboard
  EXPECT_EQ(s.fbscale(), float(984.0 / 600));
  EXPECT_FALSE(s.termctlwrite("size fit"));
  EXPECT_EQ(s.vsize, ScreenFullHD);
  EXPECT_EQ(requests(host), List{});
}

}  // namespace
}  // namespace screen
