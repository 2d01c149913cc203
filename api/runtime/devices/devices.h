// The host's devices: cameras, a torch, sensors, the location, notifications.
//
// Each operation asks the host and waits for the answer, so never call one on the host's own
// thread. A time-out of zero or less waits until the host answers or is closed. They fail as
// Host::Ask does, with the errors below, or with ErrHostFailed and the host's own words; an
// answer that makes no sense is ErrInvalidRawInput.
#pragma once

#include <chrono>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "api/runtime/host.h"

namespace runtime {

inline constexpr base::ErrorValue ErrDeviceDenied{"permission denied"};
inline constexpr base::ErrorValue ErrDeviceUnsupported{"not supported here"};
inline constexpr base::ErrorValue ErrDeviceBusy{"busy"};

struct Camera {
  std::string ID, Facing, Kind;
  int64_t Width = 0, Height = 0;
  bool Depth = false;  // can give depth maps
};

struct Picture {
  uint32_t Width = 0, Height = 0;
  std::string Pixels;  // red, green, blue, alpha; rows without gaps
};

struct DepthMap {
  uint32_t Width = 0, Height = 0;
  std::vector<uint16_t> MM;  // millimetres, row by row
};

struct Fix {
  double Latitude = 0, Longitude = 0;  // degrees
  double Altitude = 0, Accuracy = 0;
};

enum PhotoFlag : uint32_t {
  PhotoTorch = GAME_PHOTO_TORCH,
  PhotoFlash = GAME_PHOTO_FLASH,
  PhotoFlashAuto = GAME_PHOTO_FLASH_AUTO,
};

// Thread-safe.
class Devices {
 public:
  using Timeout = std::chrono::nanoseconds;

  virtual ~Devices() = default;
  virtual bool Has(uint64_t caps) const = 0;  // all of these capabilities

  virtual Result<std::vector<Camera>> Cameras(Timeout timeout) = 0;
  // At most as large as wanted; with no size, as the host likes.
  virtual Result<Picture> Photo(const std::string& camera, int width, int height, uint32_t flags,
                                Timeout timeout) = 0;
  virtual Result<DepthMap> Depth(const std::string& camera, Timeout timeout) = 0;
  virtual Err SetTorch(const std::string& camera, bool on, Timeout timeout) = 0;
  virtual Result<std::vector<std::string>> Sensors(Timeout timeout) = 0;
  virtual Result<std::vector<double>> Sample(const std::string& sensor, Timeout timeout) = 0;
  virtual Result<Fix> Location(Timeout timeout) = 0;
  virtual Err Notify(std::string_view title, std::string_view body, std::string_view summary,
                     Timeout timeout) = 0;
};

// Those behind a Host, which must outlive this.
class HostDevices final : public Devices {
 public:
  explicit HostDevices(Host& host) : host_(host) {}

  bool Has(uint64_t caps) const override { return host_.Has(caps); }
  Result<std::vector<Camera>> Cameras(Timeout timeout) override;
  Result<Picture> Photo(const std::string& camera, int width, int height, uint32_t flags,
                        Timeout timeout) override;
  Result<DepthMap> Depth(const std::string& camera, Timeout timeout) override;
  Err SetTorch(const std::string& camera, bool on, Timeout timeout) override;
  Result<std::vector<std::string>> Sensors(Timeout timeout) override;
  Result<std::vector<double>> Sample(const std::string& sensor, Timeout timeout) override;
  Result<Fix> Location(Timeout timeout) override;
  Err Notify(std::string_view title, std::string_view body, std::string_view summary,
             Timeout timeout) override;

 private:
  Result<RawInput> ask(uint64_t cap, HostRequest request, Timeout timeout);

  Host& host_;
};

// The texts of the host's answers.
Result<std::vector<Camera>> ParseCameras(std::string_view text);
Result<Fix> ParseFix(std::string_view text);

}  // namespace runtime
