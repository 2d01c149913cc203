#include "api/runtime/devices/devices.h"

#include <gtest/gtest.h>

#include "base/task.h"

namespace runtime {
namespace {

using namespace std::chrono_literals;

// A host that has everything and gives one answer; the question stays to be looked at.
class DeviceRequests : public testing::Test {
 protected:
  template <class Question>
  auto ask(RawInput answer, Question question) {
    std::thread other = base::spawn("host", [&] {
      Taken taken;
      while (taken.requests.empty()) taken = host.Take(10, 1000);
      asked = taken.requests[0];
      answer.RequestID = asked.RequestID;
      host.Answer(std::move(answer));
    });
    auto result = question();
    other.join();
    return result;
  }
  template <class T>
  static std::string text(const Result<T>& r) {
    return r.err().text();
  }

  Host host{~0ull};
  HostDevices devices{host};
  HostRequest asked;
};

TEST(Answers, ListCameras) {
  auto two = ParseCameras("7\tfront\twide\t640\t480\t0\n\nx\tback\ttof\t0\t0\t1\n\n");
  ASSERT_EQ(two->size(), 2);
  EXPECT_EQ((*two)[0].Width, 640);
  EXPECT_FALSE((*two)[0].Depth);
  EXPECT_EQ((*two)[1].ID, "x");
  EXPECT_TRUE((*two)[1].Depth);
  for (const char* bad :
       {"7\tfront\twide\t640\t480", "\tfront\twide\t640\t480\t0", "7\tfront\twide\t-1\t480\t0",
        "7\tfront\twide\t6x\t480\t0", "7\tfront\twide\t640\t480\t0\t1"}) {
    auto list = ParseCameras(std::string("1\tfront\twide\t640\t480\t0\n") + bad);
    EXPECT_TRUE(is(list.err(), ErrInvalidRawInput)) << bad;
  }
  EXPECT_EQ(ParseCameras("a\tb").err().text(), "camera line \"a\\tb\": invalid raw input event");
}

TEST(Answers, TellThePlace) {
  EXPECT_EQ(ParseFix(" 51.5 -0.12\n-35 10")->Altitude, -35);
  for (const char* bad :
       {"1 2 3", "1 2 3 4 5", "1 2 3 x", "91 0 0 0", "0 -181 0 0", "0 0 0 -1", "nan 0 0 0"})
    EXPECT_TRUE(is(ParseFix(bad).err(), ErrInvalidRawInput)) << bad;
  EXPECT_EQ(ParseFix("91 0 0 0").err().text(),
            "location answer \"91 0 0 0\" out of range: invalid raw input event");
}

TEST_F(DeviceRequests, Photos) {
  auto photo = [&](int w = 10, int h = 20) { return devices.Photo("7", w, h, 0xff, 5s); };
  auto good = ask({.Kind = RawPhoto, .Width = 2, .Height = 1, .Payload = "rgbaRGBA"}, photo);
  EXPECT_EQ(good->Pixels, "rgbaRGBA");
  EXPECT_EQ(asked.Kind, HostTakePhoto);
  EXPECT_EQ(asked.Payload, "7");
  EXPECT_EQ(asked.Width * 100 + asked.Height, 1020);
  EXPECT_EQ(asked.Value, 7);
  EXPECT_EQ(text(ask({.Kind = RawPhoto}, photo)),
            "photo answer 0x0 with 0 bytes: invalid raw input event");
  EXPECT_EQ(text(ask({.Kind = RawPhoto, .Width = 2, .Height = 1, .Payload = "rgba"}, photo)),
            "photo answer 2x1 with 4 bytes: invalid raw input event");
  EXPECT_TRUE(ask({.Kind = RawPhoto, .Width = 1, .Height = 1, .Payload = "rgba"},
                  [&] { return photo(32768, 32768); }));
  EXPECT_EQ(text(photo(32769, 1)), "photo size 32769x1 out of range");
  EXPECT_EQ(text(photo(0, -1)), "photo size 0x-1 out of range");
}

TEST_F(DeviceRequests, Distances) {
  auto depth = [&] { return devices.Depth("d", 5s); };
  auto map = ask({.Kind = RawDepth, .Width = 1, .Height = 2, .Payload = {"\1\2\3\4", 4}}, depth);
  EXPECT_EQ(map->MM, (std::vector<uint16_t>{0x201, 0x403}));
  EXPECT_EQ(text(ask({.Kind = RawDepth, .Width = 1, .Height = 1}, depth)),
            "depth answer 1x1 with 0 bytes: invalid raw input event");
}

TEST_F(DeviceRequests, Sensors) {
  EXPECT_EQ(*ask({.Payload = " accel\n light "}, [&] { return devices.Sensors(5s); }),
            (std::vector<std::string>{"accel", "light"}));
  auto sample = [&] { return devices.Sample("accel", 5s); };
  EXPECT_EQ(*ask({.Payload = "1.5 2 -3e2"}, sample), (std::vector<double>{1.5, 2, -300}));
  EXPECT_EQ(asked.Payload, "accel");
  EXPECT_EQ(text(ask({.Payload = "1 x"}, sample)),
            "sensor answer \"1 x\": invalid raw input event");
  EXPECT_EQ(text(ask({}, sample)), "sensor answer with no values: invalid raw input event");
}

TEST_F(DeviceRequests, Notifications) {
  auto notify = [&] { return devices.Notify("t", "a\xff\xfe b", "", 5s); };
  EXPECT_FALSE(ask({}, notify));
  EXPECT_EQ(asked.Payload, std::string("t\0a\uFFFD b\0\0", 10));
  EXPECT_EQ(devices.Notify({"a\0b", 3}, "", "", 5s).text(), "notification text with a NUL");
}

TEST_F(DeviceRequests, FailAsTheHostSays) {
  auto torch = [&] { return devices.SetTorch("", true, 5s); };
  EXPECT_TRUE(
      is(ask({.Flags = RawFlagDenied | RawFlagFailed, .Payload = "no"}, torch), ErrDeviceDenied));
  EXPECT_TRUE(is(ask({.Flags = RawFlagUnsupported}, torch), ErrDeviceUnsupported));
  EXPECT_TRUE(is(ask({.Flags = RawFlagBusy}, torch), ErrDeviceBusy));
  EXPECT_EQ(ask({.Flags = RawFlagFailed}, torch).text(), "host request failed");
  Err told = ask({.Flags = RawFlagFailed, .Payload = "no lamp"}, torch);
  EXPECT_EQ(told.text(), "host request failed: no lamp");
  EXPECT_TRUE(is(told, ErrHostFailed));
  EXPECT_TRUE(is(devices.Sensors(1ms).err(), ErrHostTimeout));

  Host poor(CapabilityCamera);
  EXPECT_TRUE(is(HostDevices(poor).Location(5s).err(), ErrHostUnsupported));
  EXPECT_EQ(poor.Take(1, 1).count, 0);
}

}  // namespace
}  // namespace runtime
