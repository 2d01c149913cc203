#include "libvfs_mobile_devices/tree.h"

#include <gtest/gtest.h>

#include "base/bytes.h"

namespace mobile_devices {
namespace {

using namespace interfaces;

// Every device there is. A failure set for one is its answer.
struct Phone : Notifier, Locator, Cameras, Torch, Sensors {
  Err Notify(const Context&, const std::string& title, const std::string& body,
             const std::string& summary) override {
    sent = title + "|" + body + "|" + summary;
    return failure;
  }
  Result<Fix> Locate(const Context&) override {
    fixes++;
    return failure ? failure : Result(Fix{51.5, -0.12, 35, double(fixes)});
  }
  Result<std::vector<Camera>> List(const Context&) override {
    return nocameras ? nocameras : Result(cameras);
  }
  Result<std::string> Photo(const Context&, const std::string& camera,
                            const PhotoOptions& o) override {
    if (failure) return failure;
    return fmt::format("photo by {} {}x{} {} {}", camera, o.Width, o.Height, o.Quality, o.Flash);
  }
  Result<DepthFrame> Depth(const Context&, const std::string&) override { return frame; }
  Err SetTorch(const Context&, bool on) override {
    if (!failure) lit = on;
    return failure;
  }
  std::vector<std::string> Names(const Context&) override { return {"light", "accel", "smell"}; }
  Result<std::vector<double>> Sample(const Context&, const std::string&) override { return values; }

  Err failure, nocameras;
  std::vector<Camera> cameras{{"7", "front", "wide", 640, 480},
                              {"9", "back", "telephoto", 800, 600, true}};
  DepthFrame frame{2, 1, {1, 0x1234}};
  std::vector<double> values{1.5, -2, 300};
  std::string sent;
  int fixes = 0;
  bool lit = false;
};

class DeviceTree : public testing::Test {
 protected:
  std::shared_ptr<FS> tree(std::shared_ptr<Phone> p) {
    return New({.Notifier = p,
                .Locator = p,
                .Cameras = p,
                .Sensors = p,
                .Title = "Morvane",
                .Owner = "glenda",
                .Use = [this](const Use& u) {
                  uses += fmt::format("{}{}:{} ", u.Active ? '+' : '-', u.Device, u.File);
                }});
  }
  std::string list(FS& fs) {
    std::string names;
    const auto files = fs.ReadDir(".");
    for (const Stat& s : *files) names += s.Name + " ";
    return names;
  }
  std::string open(std::string_view name, int mode = OpenRead) {
    auto opened = fs->OpenFile({}, name, OpenMode(mode));
    if (!opened) return "error: " + opened.err().text();
    file = *opened;
    return "";
  }
  // What a read gives, or how it fails.
  std::string read(int64_t offset = 0, size_t size = 200) {
    std::string buf(size, 0);
    Transfer t = file->ReadAt(base::bytesof(buf), offset);
    return t.Error ? "error: " + t.Error.text() : buf.substr(0, size_t(t.Count));
  }
  std::string cat(std::string_view name) {
    std::string err = open(name);
    return err.empty() ? read() : err;
  }
  std::string write(std::string_view text) {
    Transfer t = file->WriteAt(base::bytesof(text), 0);
    return t.Error ? "error: " + t.Error.text() : t.Count == int64_t(text.size()) ? "" : "short";
  }

  std::string uses;
  std::shared_ptr<Phone> phone = std::make_shared<Phone>();
  std::shared_ptr<FS> fs = tree(phone);
  std::shared_ptr<File> file;
};

TEST_F(DeviceTree, HasAFileForWhatIsThere) {
  EXPECT_EQ(list(*fs),
            "accel cam0.depth cam0.jpg cam1.jpg camctl cameras light location notification ");
  EXPECT_EQ(cat("cameras"), "cam0 back telephoto 800x600 depth\ncam1 front wide 640x480\n");
  phone->nocameras = ErrTimedOut;
  EXPECT_EQ(list(*fs), "accel light location notification ");
  EXPECT_EQ(list(*New({.Notifier = phone})), "notification ");
  EXPECT_EQ(list(*New({})), "");
}

TEST_F(DeviceTree, NamesAreCleaned) {
  for (const char* root : {"", ".", "/", "..", "a/.."})
    EXPECT_TRUE(fs->GetStat({}, root)->IsDir()) << root;
  for (const char* name : {"camctl", "\\camctl", "/x/..//camctl/"})
    EXPECT_EQ(fs->GetStat({}, name)->Mode.bits, 0666) << name;
  EXPECT_TRUE(is(fs->GetStat({}, "x/camctl").err(), ErrNotFound));
  EXPECT_TRUE(is(fs->ReadDir("camctl").err(), ErrNotDir));
}

TEST_F(DeviceTree, OpensOnlyAsTheFilesAllow) {
  for (auto [name, mode] : std::initializer_list<std::pair<const char*, int>>{
           {"notification", OpenRead},
           {"notification", OpenReadWrite},
           {"notification", OpenWrite | OpenTruncate},
           {"cameras", OpenWrite},
           {"cameras", OpenExecute},
           {"camctl", OpenExecute},
           {"cam0.jpg", OpenRead | OpenRemove}})
    EXPECT_EQ(open(name, mode), "error: permission denied") << name << mode;
  EXPECT_EQ(open("camctl", OpenWrite | OpenTruncate), "");
  EXPECT_EQ(read(), "error: permission denied");
  EXPECT_EQ(open("."), "");
  EXPECT_EQ(read(), "error: is a directory");
  EXPECT_EQ(uses, "");
}

TEST_F(DeviceTree, PicturesAreTakenAtTheOpen) {
  EXPECT_EQ(open("camctl", OpenReadWrite), "");
  EXPECT_EQ(write("size 640x480\nflash off\nquality 50\n"), "");
  EXPECT_EQ(cat("cam1.jpg"), "photo by 7 640x480 50 off");
  EXPECT_EQ(read(6, 4), "by 7");
  EXPECT_EQ(cat("cam0.depth"), std::string("P5\n2 1\n65535\n\0\1\x12\x34", 17));
  EXPECT_EQ(uses, "+camera:cam1.jpg -camera:cam1.jpg +camera:cam0.depth -camera:cam0.depth ");

  phone->frame.Height = 2;
  EXPECT_EQ(open("cam0.depth"), "error: camera bad depth frame 2x2 with 2 values");
  uses.clear();
  phone->failure = ErrBusy;
  auto busy = fs->OpenFile({}, "cam0.jpg", OpenRead);
  EXPECT_EQ(busy.err().text(), "camera busy");
  EXPECT_TRUE(is(busy.err(), ErrBusy));
  EXPECT_EQ(uses, "+camera:cam0.jpg -camera:cam0.jpg ");
}

TEST_F(DeviceTree, EachReadFromTheStartIsNew) {
  EXPECT_EQ(cat("location"), "  51.500000   -0.120000   35.000000    1.000000\n");
  EXPECT_EQ(read(36, 50), "   1.000000\n") << "the same fix";
  EXPECT_EQ(read(100), "");
  EXPECT_EQ(read().substr(36), "   2.000000\n");
  phone->failure = ErrDenied;
  EXPECT_EQ(read(), "error: location permission denied");
  EXPECT_EQ(read(36), "   2.000000\n");
  EXPECT_EQ(read(-1), "error: invalid offset");
  EXPECT_FALSE(file->Close());
  EXPECT_EQ(read(), "error: file already closed");
  EXPECT_TRUE(is(file->Close(), ErrClosed));
}

TEST_F(DeviceTree, PositionsMove) {
  open("cameras");
  uint8_t buf[5];
  EXPECT_EQ(file->Read(buf).Count, 5);
  EXPECT_EQ(*file->Seek(0, 1), 5);
  EXPECT_EQ(*file->Seek(-6, 2), 52);
  EXPECT_EQ(file->Read(buf).Count, 5);
  EXPECT_EQ(std::string(buf, buf + 5), "0x480");
  EXPECT_TRUE(is(file->Seek(-1, 0).err(), ErrInvalidOffset));
  EXPECT_TRUE(is(file->Seek(0, 3).err(), ErrInvalid));
}

TEST_F(DeviceTree, SensorsHaveTheirNumberOfValues) {
  EXPECT_EQ(cat("accel"), "   1.500000   -2.000000  300.000000\n");
  EXPECT_EQ(cat("light"), "error: light: 3 values, want 1");
  EXPECT_EQ(uses, "+sensor:accel -sensor:accel +sensor:light -sensor:light ");
}

TEST_F(DeviceTree, SettingsAreChecked) {
  EXPECT_EQ(open("camctl", OpenReadWrite), "");
  EXPECT_EQ(read(), "size max\nquality 90\nflash auto\ntorch off\n");
  for (const char* bad : {"quality 0", "quality 101", "quality 5x", "size 0x10", "size 40000x10",
                          "size 10", "size 10x", "flash red", "torch", "on", "torch dim"})
    EXPECT_EQ(write(bad), fmt::format("error: bad camctl message \"{}\"", bad));
  EXPECT_EQ(write("flash on\n\n  size  640x480\nflash \t\nquality 7"),
            "error: bad camctl message \"flash \\t\"");
  EXPECT_EQ(read(), "size 640x480\nquality 90\nflash on\ntorch off\n");
  EXPECT_EQ(write("size max"), "");
  EXPECT_EQ(read().substr(0, 9), "size max\n");
}

TEST_F(DeviceTree, TheTorchIsInUseWhileItIsLit) {
  open("camctl", OpenWrite);
  EXPECT_EQ(write("torch on\ntorch on\n"), "");
  EXPECT_TRUE(phone->lit);
  EXPECT_EQ(uses, "+torch:camctl ");
  EXPECT_FALSE(fs->Close());
  EXPECT_FALSE(phone->lit);
  EXPECT_EQ(uses, "+torch:camctl -torch:camctl ");

  write("torch on");
  uses.clear();
  phone->failure = ErrTimedOut;
  EXPECT_EQ(write("torch off"), "error: torch timed out");
  EXPECT_EQ(fs->Close().text(), "torch timed out");
  EXPECT_EQ(uses, "-torch:camctl ");
}

TEST_F(DeviceTree, NotificationsAreTrimmed) {
  open("notification", OpenWrite);
  EXPECT_EQ(write(" \n\t"), "");
  EXPECT_EQ(phone->sent + uses, "");
  EXPECT_EQ(write("  Tea \n is ready\xff\xfe \n"), "");
  EXPECT_EQ(phone->sent, "Morvane|Tea \n is ready\uFFFD|is ready\uFFFD");
  EXPECT_EQ(write(std::string(5000, 'x')), "");
  EXPECT_EQ(phone->sent.size(), 8 + 4096 + 1 + 4096);
  phone->failure = ErrUnavailable;
  EXPECT_EQ(write("x"), "error: notification unavailable");
}

}  // namespace
}  // namespace mobile_devices
