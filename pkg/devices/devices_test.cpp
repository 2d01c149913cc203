/*
 * The fixture drives the device files from the guest's side, over a fake host and a clock that a
 * test moves by hand. A read or write in #N goes through the kernel to the tree, the tree asks the
 * host, and the fake counts or notes the question. Tree and Activity share the clock, so a test
 * can step past the time for which a device lingers. The remaining tests use the tree, the
 * Activity and the JPEG encoder without the kernel.
 */
#include "pkg/devices/devices.h"

#include "pkg/kern/files_test.h"

#include <jpeglib.h>  // needs <cstdio> before it

namespace devices {
namespace {

using namespace std::chrono_literals;
using kern::bytes;
using kern::failed;
using kern::File;
using kern::ok;

// A host with two cameras. A failure set for it is its answer to everything.
struct FakeHost : runtime::Devices {
  template <class T>
  using Result = base::Result<T>;

  bool Has(uint64_t caps) const override { return (this->caps & caps) == caps; }
  // Counts the question, then gives the failure if one is set, else the value. Cameras, SetTorch
  // and Notify go round it, so `asked` leaves them out.
  template <class T>
  Result<T> answer(T value) {
    asked++;
    return failure ? Result<T>(failure) : Result<T>(std::move(value));
  }
  // Succeeds even with a failure set, so a test can still reach a photo that fails. The back
  // camera comes second here but is the guest's cam0.
  Result<std::vector<runtime::Camera>> Cameras(Timeout) override {
    listed++;
    return std::vector<runtime::Camera>{{"1", "front", "wide", 640, 480, false},
                                        {"2", "back", "wide", 64, 48, true}};
  }
  Result<runtime::Picture> Photo(const std::string& camera, int w, int h, uint32_t flags,
                                 Timeout) override {
    question = fmt::format("{} {}x{} {}", camera, w, h, flags);
    return answer(picture);
  }
  Result<runtime::DepthMap> Depth(const std::string&, Timeout) override {
    return answer(runtime::DepthMap{2, 1, {1, 2}});
  }
  base::Err SetTorch(const std::string&, bool on, Timeout) override {
    lit = on;
    return failure;
  }
  Result<std::vector<std::string>> Sensors(Timeout) override {
    return answer(std::vector<std::string>{"light"});
  }
  Result<std::vector<double>> Sample(const std::string&, Timeout) override {
    return answer(std::vector<double>{7});
  }
  Result<runtime::Fix> Location(Timeout) override { return answer(runtime::Fix{1, 2, 3, 4}); }
  base::Err Notify(std::string_view title, std::string_view body, std::string_view,
                   Timeout) override {
    question = fmt::format("{}: {}", title, body);
    return failure;
  }

  uint64_t caps = ~0ull;
  base::Err failure;
  runtime::Picture picture{1, 1, std::string(4, 0)};
  std::string question;
  std::atomic<int> asked = 0, listed = 0;
  bool lit = false;
};

class Guest : public kern::KernTest {
 protected:
  Guest() { install(); }
  // The tree reads `now` through this fixture, so it has to leave the kernel before the members
  // go.
  ~Guest() override { kern::Setdevicefs(nullptr); }
  // What the host can do is looked up here, so a test that changes `caps` must call this again.
  void install() {
    kern::Setdevicefs(
        New(host, Available(host.get()), "Morvane", "glenda", activity, [this] { return now; }));
  }
  std::string inuse() const {
    std::string all;
    for (const std::string& name : activity->InUse().Devices) all += name + " ";
    return all;
  }

  Clock::time_point now{};
  std::shared_ptr<FakeHost> host = std::make_shared<FakeHost>();
  std::shared_ptr<Activity> activity = std::make_shared<Activity>([this] { return now; });
};

TEST_F(Guest, SeesTheDevicesAsFiles) {
  EXPECT_EQ(kern::list("#N"),
            "cam0.depth cam0.jpg cam1.jpg camctl cameras light location notification");
  EXPECT_LE(host->listed, 3) << "each of them takes a frame";
  host->listed = 0;
  for (auto name : {"light", "location", "cons", "no-such-file"})
    kern::Sysstat(fmt::format("#N/{}", name), {});
  EXPECT_EQ(host->listed, 0) << "only a camera's name is worth it";
  EXPECT_EQ(kern::get("#N/cameras"), "cam0 back wide 64x48 depth\ncam1 front wide 640x480\n");
  EXPECT_EQ(kern::get("#N/light"), "   7.000000\n");
  EXPECT_EQ(kern::get("#N/location"), "   1.000000    2.000000    3.000000    4.000000\n");
  // Each sample takes two bytes, the high one first. The length is given, 13 of header and 4 of
  // samples, because the text has zero bytes in it.
  EXPECT_EQ(kern::get("#N/cam0.depth"), std::string("P5\n2 1\n65535\n\0\1\0\2", 17));
  // The four are the list of sensors, the light, the location and the depth; the list is kept from
  // the first look.
  EXPECT_EQ(host->asked, 4) << "the sensors once";

  kern::put("#N/notification", "Tea is ready\n");
  EXPECT_EQ(host->question, "Morvane: Tea is ready");
  EXPECT_EQ(inuse(), "camera location notification sensor ");
  now += 3s;
  EXPECT_EQ(inuse(), "");
}

TEST_F(Guest, SetsThePhotos) {
  File ctl("#N/camctl", kern::ORDWR);
  for (auto [flash, flags] : {std::pair("auto", 4), {"on", 2}, {"off", 0}}) {
    // One write sets both size and flash, a line each, and they hold for a photo opened afterwards
    // by its own name.
    ok(kern::Syswrite(ctl, bytes(fmt::format("size 320x200\nflash {}", flash))));
    EXPECT_EQ(kern::get("#N/cam1.jpg").substr(0, 2), "\xff\xd8");
    EXPECT_EQ(host->question, fmt::format("1 320x200 {}", flags));
  }
  ok(kern::Syswrite(ctl, bytes("torch on")));
  EXPECT_TRUE(host->lit);
  // A lit torch is held, not lingering, so even an hour doesn't end its use.
  now += 1h;
  EXPECT_EQ(inuse(), "torch ");
  ctl = File();
  kern::Setdevicefs(nullptr);
  EXPECT_FALSE(host->lit);
}

TEST_F(Guest, LearnsWhatWentWrong) {
  struct Case {
    base::Err host;
    const char* text;
  };
  // The device's name goes before the text. The host's own words lose their prefix: "host request
  // failed: no lens" becomes "failed: no lens".
  for (const Case& c :
       {Case{runtime::ErrDeviceDenied, "permission denied"}, Case{runtime::ErrDeviceBusy, "busy"},
        Case{runtime::ErrHostTimeout, "timed out"},
        Case{runtime::ErrDeviceUnsupported, "unavailable"},
        Case{runtime::ErrHostClosed, "unavailable"},
        Case{runtime::ErrHostQueueFull, "host request queue is full"},
        Case{base::Err("host request failed: no lens", runtime::ErrHostFailed), "failed: no lens"},
        Case{runtime::ErrHostFailed, "failed"}}) {
    host->failure = c.host;
    // A photo fails at the open, a location only at the read.
    EXPECT_EQ(kern::refused("#N/cam0.jpg", kern::OREAD), fmt::format("camera {}", c.text));
    EXPECT_EQ(kern::readerror(File("#N/location", kern::OREAD)),
              fmt::format("location {}", c.text));
  }
  EXPECT_EQ(inuse(), "camera location ") << "the indicator stays for a moment";
  now += 3s;
  EXPECT_EQ(inuse(), "");
}

TEST_F(Guest, GetsOnlyWhatIsAllowedAndThere) {
  host->caps = runtime::CapabilityDepth | runtime::CapabilityLocation;
  install();
  EXPECT_EQ(kern::list("#N"), "cam0.depth cam0.jpg cam1.jpg camctl cameras location");
  // The fake's SetTorch would give no error here, so the refusal comes from the missing capability
  // and not from the host's answer.
  EXPECT_EQ(failed(kern::Syswrite(File("#N/camctl", kern::OWRITE), bytes("torch on"))),
            "torch unavailable");
  // A file needs both the switch and the host: notifications are switched on but not in `caps`,
  // the cameras are there but not switched on.
  kern::Setdevicefs(New(host, {.Notifications = true, .Location = true}, "", "", nullptr));
  EXPECT_EQ(kern::list("#N"), "location");
  kern::Setdevicefs(New(nullptr, Available(nullptr), "", "", nullptr));
  EXPECT_EQ(kern::list("#N"), "");
}

TEST_F(Guest, SensorsReturnWhenTheHostAnswers) {
  host->caps = runtime::CapabilitySensors;
  install();
  host->failure = runtime::ErrHostTimeout;
  EXPECT_EQ(kern::list("#N"), "");
  // The failed answer stands for a while though the host is well again; a minute later it is asked
  // anew. A good answer still serves an hour on, without another question.
  host->failure = {};
  EXPECT_EQ(kern::list("#N"), "");
  EXPECT_EQ(host->asked, 1) << "not again at once";
  now += 1min;
  EXPECT_EQ(kern::list("#N"), "light");
  host->failure = runtime::ErrHostTimeout;
  now += 1h;
  EXPECT_EQ(kern::list("#N"), "light");
  EXPECT_EQ(host->asked, 2);
}

TEST(Devices, ServeManyTasks) {
  auto host = std::make_shared<FakeHost>();
  auto activity = std::make_shared<Activity>();
  const auto fs = New(host, Available(host.get()), "", "", activity);
  {
    // The threads join at the end of this block, before the counts are read.
    std::vector<std::jthread> tasks;
    for (int i = 0; i < 8; i++) {
      tasks.emplace_back([&] {
        EXPECT_EQ(fs->Files("").size(), 8);
        const auto ctl = *fs->Open("camctl", kern::ORDWR);
        const auto light = *fs->Open("light", kern::OREAD);
        for (int n = 0; n < 20; n++) {
          uint8_t buf[100];
          EXPECT_EQ(ctl->Write(bytes("size 12x34"), 0).Count, 10);
          EXPECT_EQ(ctl->Read(buf, 0).Count, 43);
          EXPECT_EQ(light->Read(buf, 0).Count, 12);
        }
      });
    }
  }
  EXPECT_EQ(host->asked, 1 + 8 * 20) << "the sensors once";
  // Setting a size is no use of the camera. The clock is the real one here, so the sensor shows
  // only while its last read is under three seconds old.
  EXPECT_EQ(activity->InUse().Devices, std::vector<std::string>{"sensor"});
}

TEST(Activity, TellsOfChanges) {
  Clock::time_point now{};
  Activity activity([&] { return now; });
  std::string told;
  activity.SetChanged([&](std::string_view first) { told.append(first).append(","); });
  activity.Use({"camera", "", false});
  EXPECT_EQ(activity.InUse().Devices, std::vector<std::string>{"camera"})
      << "a release alone lingers";
  for (bool on : {true, true, false}) activity.Use({"camera", "", on});
  // Four calls, a comma each: the lone release names nothing, the first hold names the camera, the
  // second hold and its release name nothing.
  EXPECT_EQ(told, ",camera,,,");
  EXPECT_FALSE(activity.InUse().Until) << "one use goes on";
  now += 1s;
  activity.Use({"camera", "", false});
  activity.Use({"torch", "", true});
  // The camera's last release starts its three seconds; the torch, still held, adds no end of its
  // own.
  EXPECT_EQ(*activity.InUse().Until, now + 3s);
  activity.SetChanged(nullptr);
  activity.SetLast([&](std::string_view device, Clock::time_point at) {
    told.append(device);
    EXPECT_EQ(at, now);
    EXPECT_EQ(activity.InUse().Devices.size(), 2u) << "no lock is held";
  });
  activity.Use({"torch", "", false});
  activity.Use({"torch", "", true});
  EXPECT_EQ(told, ",camera,,,,torch,torch");
}

TEST(JPEG, KeepsSizeAndColour) {
  // Neither side is a multiple of 8, the side of a JPEG block, so the padding must not show in the
  // size.
  runtime::Picture picture{70, 33, {}};
  for (int i = 0; i < 70 * 33; i++) picture.Pixels.append("\xc8\x64\x1e\xff");
  const base::Result<std::string> file = JPEG(picture, 90);

  jpeg_decompress_struct d;
  jpeg_error_mgr err;
  d.err = jpeg_std_error(&err);
  jpeg_create_decompress(&d);
  jpeg_mem_src(&d, reinterpret_cast<const uint8_t*>(file->data()), file->size());
  jpeg_read_header(&d, TRUE);
  jpeg_start_decompress(&d);
  EXPECT_EQ(d.output_width, 70);
  EXPECT_EQ(d.output_height, 33);
  std::vector<uint8_t> row(70 * 3);
  constexpr int colour[] = {200, 100, 30};
  uint8_t* rows[] = {row.data()};
  while (d.output_scanline < d.output_height) {
    jpeg_read_scanlines(&d, rows, 1);
    // JPEG is lossy, hence the margin. A pixel has three bytes here, as the alpha is gone.
    for (size_t i = 0; i < row.size(); i++) EXPECT_NEAR(row[i], colour[i % 3], 3);
  }
  jpeg_destroy_decompress(&d);
  // The width is over the library's limit, and its error comes back as text instead of ending the
  // process.
  EXPECT_EQ(JPEG({70000, 1, std::string(280000, 0)}, 90).err().text(),
            "Maximum supported image dimension is 65500 pixels");
}

}  // namespace
}  // namespace devices
