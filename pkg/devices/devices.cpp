// Each kind of device that the host has becomes a provider of the tree: it asks the host, with
// a time that fits the question (a user may have to grant it first), and translates the
// failure. The tree becomes the kernel's, which knows errors only by their text.

#include "pkg/devices/devices.h"

#include <condition_variable>
#include <utility>

namespace devices {
namespace {

using namespace std::chrono_literals;
using base::Err;
using base::Result;
using interfaces::Context;
using runtime::Devices;
namespace mobile = mobile_devices;

constexpr auto kQuick = 10s, kGranted = 120s, kPicture = 130s;
constexpr auto kSensorsAgain = 1min;

struct Services : mobile::Notifier, mobile::Locator, mobile::Cameras {
  explicit Services(std::shared_ptr<Devices> h) : host(std::move(h)) {}

  Err Notify(const Context&, const std::string& title, const std::string& body,
             const std::string& summary) override {
    return deviceErr(host->Notify(title, body, summary, kGranted));
  }

  Result<mobile::Fix> Locate(const Context&) override {
    const auto fix = host->Location(kGranted);
    if (!fix) return deviceErr(fix.err());
    return mobile::Fix{fix->Latitude, fix->Longitude, fix->Altitude, fix->Accuracy};
  }

  Result<std::vector<mobile::Camera>> List(const Context&) override {
    const auto there = host->Cameras(kQuick);
    if (!there) return deviceErr(there.err());
    std::vector<mobile::Camera> list;
    for (const runtime::Camera& c : *there)
      list.push_back({c.ID, c.Facing, c.Kind, c.Width, c.Height, c.Depth});
    return list;
  }

  Result<std::string> Photo(const Context&, const std::string& camera,
                            const mobile::PhotoOptions& o) override {
    uint32_t flash = 0;
    if (o.Flash == "on") flash = runtime::PhotoFlash;
    if (o.Flash == "auto") flash = runtime::PhotoFlashAuto;
    const auto picture = host->Photo(camera, o.Width, o.Height, flash, kPicture);
    return picture ? JPEG(*picture, o.Quality) : deviceErr(picture.err());
  }

  Result<mobile::DepthFrame> Depth(const Context&, const std::string& camera) override {
    auto map = host->Depth(camera, kPicture);
    if (!map) return deviceErr(map.err());
    return mobile::DepthFrame{map->Width, map->Height, std::move(map->MM)};
  }

  const std::shared_ptr<Devices> host;
};

struct WithTorch : Services, mobile::Torch {
  using Services::Services;
  Err SetTorch(const Context&, bool on) override {
    return deviceErr(host->SetTorch("", on, kQuick));
  }
};

// The host's sensors stay the same, so it is asked for them once. When it fails to answer it
// is asked again, but not so often that every listing waits for it.
class Sensors : public mobile::Sensors {
 public:
  Sensors(std::shared_ptr<Devices> h, std::function<Clock::time_point()> now)
      : host_(std::move(h)), now_(std::move(now)) {}

  std::vector<std::string> Names(const Context&) override {
    std::unique_lock lock(mu_);
    answered_.wait(lock, [&] { return !asking_; });
    if (known_ || (again_ && now_() < *again_)) return names_;

    asking_ = true;
    lock.unlock();
    auto names = host_->Sensors(kQuick);
    lock.lock();
    asking_ = false;
    known_ = bool(names);
    if (names)
      names_ = std::move(*names);
    else
      again_ = now_() + kSensorsAgain;
    answered_.notify_all();
    return names_;
  }

  Result<std::vector<double>> Sample(const Context&, const std::string& name) override {
    auto values = host_->Sample(name, kQuick);
    return values ? std::move(values) : deviceErr(values.err());
  }

 private:
  const std::shared_ptr<Devices> host_;
  const std::function<Clock::time_point()> now_;
  std::mutex mu_;  // guards the rest
  std::condition_variable answered_;
  bool asking_ = false, known_ = false;
  std::vector<std::string> names_;
  std::optional<Clock::time_point> again_;
};

// ---- The kernel's side ----

kern::Deviceresult result(interfaces::Transfer t) { return {t.Count, std::move(t.Error)}; }

class Handle : public kern::Devicehandle {
 public:
  explicit Handle(std::shared_ptr<interfaces::File> file) : file_(std::move(file)) {}
  ~Handle() override { file_->Close(); }
  kern::Deviceresult Read(kern::Buffer buf, int64_t offset) override {
    return result(file_->ReadAt(buf, offset));
  }
  kern::Deviceresult Write(kern::Bytes data, int64_t offset) override {
    return result(file_->WriteAt(data, offset));
  }

 private:
  const std::shared_ptr<interfaces::File> file_;
};

class Tree : public kern::Devicefs {
 public:
  explicit Tree(mobile::Config config) : fs_(mobile::New(std::move(config))) {}
  ~Tree() override { fs_->Close(); }

  bool Knows(std::string_view name) const override { return mobile::FS::Knows(name); }

  std::vector<kern::Devicefile> Files(std::string_view name) override {
    std::vector<interfaces::Stat> files;
    if (name.empty()) {
      if (auto all = fs_->ReadDir("")) files = std::move(*all);
    } else if (auto one = fs_->GetStat({}, name)) {
      files.push_back(std::move(*one));
    }
    std::vector<kern::Devicefile> list;
    for (const interfaces::Stat& f : files) list.push_back({f.Name, f.Mode.bits & 0777});
    return list;
  }

  Result<std::shared_ptr<kern::Devicehandle>> Open(std::string_view name, int mode) override {
    auto file = fs_->OpenFile({}, name, interfaces::OpenMode(mode));
    if (!file) return file.err();
    return std::shared_ptr<kern::Devicehandle>(new Handle(std::move(*file)));
  }

 private:
  const std::shared_ptr<mobile::FS> fs_;
};

}  // namespace

Err deviceErr(const Err& err) {
  static constexpr std::pair<const base::ErrorValue&, const base::ErrorValue&> kMeanings[] = {
      {runtime::ErrDeviceDenied, mobile::ErrDenied},
      {runtime::ErrDeviceBusy, mobile::ErrBusy},
      {runtime::ErrHostTimeout, mobile::ErrTimedOut},
      {runtime::ErrDeviceUnsupported, mobile::ErrUnavailable},
      {runtime::ErrHostUnsupported, mobile::ErrUnavailable},
      {runtime::ErrHostClosed, mobile::ErrUnavailable}};
  for (const auto& [host, ours] : kMeanings)
    if (is(err, host)) return ours;
  if (!is(err, runtime::ErrHostFailed)) return err;
  // "failed: " and the host's reason, if it has given one.
  std::string text = err.text();
  if (text.starts_with(runtime::ErrHostFailed.text))
    text.erase(0, runtime::ErrHostFailed.text.size());
  return Err("failed" + text);
}

Switches Available(const Devices* host) {
  if (!host) return {};
  return {.Notifications = host->Has(runtime::CapabilityNotifications),
          .Location = host->Has(runtime::CapabilityLocation),
          .Camera = host->Has(runtime::CapabilityCamera) || host->Has(runtime::CapabilityDepth),
          .Sensors = host->Has(runtime::CapabilitySensors)};
}

std::shared_ptr<kern::Devicefs> New(std::shared_ptr<Devices> host, Switches switches,
                                    std::string title, std::string user,
                                    std::shared_ptr<Activity> activity,
                                    std::function<Clock::time_point()> now) {
  mobile::Config cfg{.Title = std::move(title), .Owner = std::move(user)};
  const Switches has = Available(host.get());
  const bool torch = host && host->Has(runtime::CapabilityTorch);
  const auto services =
      torch ? std::make_shared<WithTorch>(host) : std::make_shared<Services>(host);
  if (switches.Notifications && has.Notifications) cfg.Notifier = services;
  if (switches.Location && has.Location) cfg.Locator = services;
  if (switches.Camera && has.Camera) cfg.Cameras = services;
  if (switches.Sensors && has.Sensors)
    cfg.Sensors = std::make_shared<Sensors>(host, std::move(now));
  if (activity) cfg.Use = [activity](const mobile::Use& use) { activity->Use(use); };
  return std::make_shared<Tree>(std::move(cfg));
}

}  // namespace devices
