// A machine's devices as files: reading a camera's file takes a photo, reading `location` a
// fix, writing `notification` shows one.
//
//   cameras                a line a camera: its number, facing, kind, size
//   camctl                 the photos' settings, and the torch
//   cam0.jpg cam0.depth    a photo; distances, as a PGM picture
//   accel gyro compass pressure light proximity
//   location               latitude, longitude, altitude, accuracy
//   notification
//
// The devices themselves are the caller's: it gives a provider for each kind that there is.
// Only files that something stands behind are in the tree.
#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "libvfs/interfaces/interfaces.h"

namespace mobile_devices {

using base::Err;
using base::Result;
using interfaces::Context;
using interfaces::File;
using interfaces::FileMode;
using interfaces::OpenMode;
using interfaces::Stat;

// What providers fail with, where one of them fits.
inline constexpr base::ErrorValue ErrDenied{"permission denied"};
inline constexpr base::ErrorValue ErrUnavailable{"unavailable"};
inline constexpr base::ErrorValue ErrBusy{"busy"};
inline constexpr base::ErrorValue ErrTimedOut{"timed out"};

struct Camera {
  std::string ID;      // the provider's
  std::string Facing;  // "back", "front" or "external"
  std::string Kind;    // "wide", "ultrawide", "telephoto", "lidar" or "tof"
  int64_t Width = 0, Height = 0;
  bool Depth = false;  // it measures distances, too
};

struct PhotoOptions {
  int Width = 0, Height = 0;   // 0: as large as the camera can
  int Quality = 90;            // of the JPEG, up to 100
  std::string Flash = "auto";  // or "on" or "off"
  bool Torch = false;
};

struct DepthFrame {
  int64_t Width = 0, Height = 0;
  std::vector<uint16_t> MM;  // millimetres, row by row
};

struct Fix {
  double Latitude = 0, Longitude = 0, Altitude = 0, Accuracy = 0;
};

// ---- Providers. Any task calls them, several at once, and no lock is held meanwhile. ----

struct Notifier {
  virtual ~Notifier() = default;
  virtual Err Notify(const Context& context, const std::string& title, const std::string& body,
                     const std::string& summary) = 0;
};
struct Locator {
  virtual ~Locator() = default;
  virtual Result<Fix> Locate(const Context& context) = 0;
};
struct Cameras {
  virtual ~Cameras() = default;
  virtual Result<std::vector<Camera>> List(const Context& context) = 0;
  virtual Result<std::string> Photo(const Context& context, const std::string& camera,
                                    const PhotoOptions& options) = 0;  // a JPEG
  virtual Result<DepthFrame> Depth(const Context& context, const std::string& camera) = 0;
};
struct Torch {  // a Cameras may be one, too
  virtual ~Torch() = default;
  virtual Err SetTorch(const Context& context, bool on) = 0;
};
struct Sensors {
  virtual ~Sensors() = default;
  virtual std::vector<std::string> Names(const Context& context) = 0;  // as files of the tree
  virtual Result<std::vector<double>> Sample(const Context& context, const std::string& name) = 0;
};

// A device begins or ends to be used. Each begin is followed by its end.
struct Use {
  std::string Device;  // "camera", "location", "sensor", "notification" or "torch"
  std::string File;    // through which
  bool Active = false;
};

struct Config {
  std::shared_ptr<mobile_devices::Notifier> Notifier;
  std::shared_ptr<mobile_devices::Locator> Locator;
  std::shared_ptr<mobile_devices::Cameras> Cameras;
  std::shared_ptr<mobile_devices::Sensors> Sensors;
  std::string Title;                                    // who sends the notifications
  std::string Owner;                                    // of the files
  std::function<void(const mobile_devices::Use&)> Use;  // may be none; called without a lock
  std::function<interfaces::Time()> Now;                // none: the system's clock
};

struct Entry;

// A file of the tree that is only read, or the directory of all. Used by one task at a time.
class View {
 public:
  const interfaces::Stat& Stat() const { return stat_; }
  interfaces::Transfer Read(interfaces::Buffer buf);
  Err Close();

  struct Listing {
    std::vector<interfaces::Stat> Entries;
    bool End = false;  // there are no more, where some were asked for
    Err Error;
  };
  Listing ReadDir(int64_t n);  // the next n entries at most; for 0 and less all that are left

 private:
  friend class FS;
  interfaces::Stat stat_;
  std::shared_ptr<File> file_;  // none: the directory
  std::vector<interfaces::Stat> entries_;
};

// The tree. Thread-safe; open files keep it alive. Cameras are asked for again at each
// operation on one of their files, so their numbers follow what is plugged in.
class FS : public std::enable_shared_from_this<FS> {
 public:
  // Each name is one file's; "", "." and "/" are the root.
  Result<std::shared_ptr<File>> OpenFile(const Context& context, std::string_view name,
                                         OpenMode mode);
  // For reading. The name is a path as others write it, "." for the root.
  Result<std::shared_ptr<View>> Open(std::string_view name);
  Result<std::vector<Stat>> ReadDir(std::string_view name);  // sorted by name
  Result<Stat> GetStat(const Context& context, std::string_view name);

  static bool Knows(std::string_view name);  // whether some machine has such a file

  Err Close();  // puts the torch out if it was lit here

 private:
  friend std::shared_ptr<FS> New(Config config);
  friend class OpenedFile;
  explicit FS(Config config);

  std::vector<Camera> cameras(const Context& context) const;  // as they are numbered
  // All files there are, or with a name at least that one, if it is there.
  std::vector<Entry> entries(const Context& context, std::string_view name = "") const;
  Result<Entry> lookup(const Context& context, std::string_view name) const;
  Stat stat(const Entry& e) const;

  // What a file has to say now.
  Result<std::string> content(const Context& context, const Entry& e);
  Result<std::string> photo(const Context& context, const Entry& e);
  Result<std::string> depth(const Context& context, const Entry& e);
  Result<std::string> locate(const Context& context, const Entry& e);
  Result<std::string> sample(const Context& context, const Entry& e);
  std::string cameralist(const Context& context) const;
  std::string settings() const;

  Err notify(const Context& context, const Entry& e, std::string_view text);
  Err control(const Context& context, std::string_view lines);
  bool set(const std::vector<std::string_view>& words);
  Err torch(const Context& context, bool on);
  void torchis(bool on);

  const Config cfg_;
  const interfaces::Time born_;
  mutable std::mutex mu_;  // guards the rest
  PhotoOptions opts_;
};

std::shared_ptr<FS> New(Config config);

// A 16-bit grey picture.
Result<std::string> PGM(const DepthFrame& frame);

}  // namespace mobile_devices
