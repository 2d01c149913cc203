#include "pkg/devices/activity.h"
#include "pkg/screen/screen_test.h"

namespace screen {

using namespace std::chrono_literals;

class WatchTest : public testing::Test {
 protected:
  // Waits until the window's title is this, and gives how long that took.
  std::chrono::nanoseconds titled(const std::string& wanted) {
    const auto start = devices::Clock::now();
    std::string title = "nothing";
    while (title != wanted && devices::Clock::now() < start + 10s) {
      for (const std::string& r : requests(host)) title = r;
      std::this_thread::sleep_for(1ms);
    }
    EXPECT_EQ(title, wanted);
    return devices::Clock::now() - start;
  }
  std::string notice() {
    std::lock_guard lock(display->mu);
    return display->devicetext;
  }

  runtime::Host host{kDesktop};
  std::unique_ptr<Display> display = NewDisplay(host, window());
  std::shared_ptr<devices::Activity> activity = std::make_shared<devices::Activity>();
};

TEST_F(WatchTest, DevicesAreShownWhileTheyAreUsed) {
  display->settitle("Morvane");
  auto stop = display->WatchDevices(activity, "Morvane");
  activity->Use({"camera", "cam0.jpg", true});
  titled("title Morvane — camera in use");
  EXPECT_EQ(notice(), "Morvane used your camera");
  activity->Use({"notification", "notification", true});
  titled("title Morvane — camera, notifications in use");
  EXPECT_EQ(notice(), "Morvane used notifications");

  activity->Use({"notification", "notification", false});
  activity->Use({"camera", "cam0.jpg", false});
  EXPECT_NEAR(double(titled("title Morvane") / 1ms), 3000, 500);
  EXPECT_EQ(notice(), "Morvane used notifications") << "a second longer";
  stop();
  EXPECT_EQ(notice(), "");
}

TEST_F(WatchTest, TheEndClearsTheIndicators) {
  auto stop = display->WatchDevices(activity, "");
  activity->Use({"sensor", "light", true});
  titled("title pellago — sensors in use");
  EXPECT_EQ(notice(), "The server used your sensors");
  stop();
  titled("title pellago");
  activity->Use({"torch", "camctl", true});
  EXPECT_EQ(notice(), "");
}

}  // namespace screen
