// What the files do: each asks its device, and puts the answer into text, or takes a text to
// the device. The user is told of every use, from before the device is asked until it has
// answered; a torch is in use while it is lit.

#include <algorithm>
#include <optional>
#include <utility>

#include "base/bytes.h"
#include "base/text.h"
#include "base/words.h"
#include "libvfs_mobile_devices/entry.h"
#include "libvfs_mobile_devices/tree.h"

namespace mobile_devices {

using namespace interfaces;

namespace {

// In bytes; what follows is cut off without an error.
constexpr size_t kMaxNotification = 4096;
constexpr int kMaxSide = 32768;  // of a photo

// Tells of a use, for as long as it lives.
class InUse {
 public:
  // Keeps a reference to the configuration, so it must not outlive the FS; the names are copied.
  InUse(const Config& cfg, std::string_view device, const Entry& e)
      : cfg_(cfg), use_{std::string(device), e.name} {
    tell(true);
  }
  // Runs on every way out of the caller, so a device that fails still has its use ended.
  ~InUse() { tell(false); }

 private:
  void tell(bool active) {
    use_.Active = active;
    if (cfg_.Use) cfg_.Use(use_);
  }
  const Config& cfg_;
  Use use_;
};

// A decimal number from 1 to max, and nothing else.
std::optional<int> number(std::string_view text, int max) {
  const auto n = base::number<int>(text);
  // With a max of 100, both "0" and "101" give nothing.
  return n && *n >= 1 && *n <= max ? n : std::nullopt;
}

}  // namespace

// The text for a read, asked for by OpenedFile without its lock held. Pictures are not made here
// but at the open, and like the other kinds without text they give ErrInvalid.
Result<std::string> FS::content(const Context& context, const Entry& e) {
  switch (e.kind) {
    case Entry::Location:
      return locate(context, e);
    case Entry::CameraList:
      return cameralist(context);
    case Entry::CameraControl:
      return settings();
    case Entry::Sensor:
      return sample(context, e);
    default:
      return ErrInvalid;
  }
}

// ---- Cameras ----

Result<std::string> FS::photo(const Context& context, const Entry& e) {
  const InUse use(cfg_, "camera", e);
  std::unique_lock lock(mu_);
  // A copy, taken so that the lock is free while the camera works: settings changed meanwhile
  // count for the next photo.
  const PhotoOptions options = opts_;
  lock.unlock();
  return cfg_.Cameras->Photo(context, e.camera.ID, options);
}

Result<std::string> FS::depth(const Context& context, const Entry& e) {
  const InUse use(cfg_, "camera", e);
  const Result<DepthFrame> frame = cfg_.Cameras->Depth(context, e.camera.ID);
  return frame ? PGM(*frame) : frame.err();
}

// Writes a binary graymap with two bytes for each value, the high one first. A frame of 2x1 gives
// a header of 13 bytes and 4 bytes of values, 17 in all.
Result<std::string> PGM(const DepthFrame& f) {
  const size_t n = f.MM.size();
  // Divided, for a product that no integer holds.
  if (f.Width <= 0 || f.Height <= 0 || n % size_t(f.Width) ||
      n / size_t(f.Width) != size_t(f.Height))
    return base::errorf("bad depth frame {}x{} with {} values", f.Width, f.Height, n);
  std::string pgm = fmt::format("P5\n{} {}\n65535\n", f.Width, f.Height);
  const size_t header = pgm.size();
  pgm.resize(header + 2 * n);
  auto* out = reinterpret_cast<uint8_t*>(&pgm[header]);
  for (size_t i = 0; i < n; i++) base::putbe(out + 2 * i, f.MM[i]);
  return pgm;
}

std::string FS::cameralist(const Context& context) const {
  std::string text;
  // Counts through the same sorted list as entries does, so that the line "cam0" describes
  // cam0.jpg.
  int n = 0;
  for (const Camera& c : cameras(context))
    text += fmt::format("cam{} {} {} {}x{}{}\n", n++, c.Facing, c.Kind, c.Width, c.Height,
                        c.Depth ? " depth" : "");
  return text;
}

// Shows the settings in the words that control takes. A width of 0 stands for "max".
std::string FS::settings() const {
  std::lock_guard lock(mu_);
  const std::string size =
      opts_.Width > 0 ? fmt::format("{}x{}", opts_.Width, opts_.Height) : "max";
  return fmt::format("size {}\nquality {}\nflash {}\ntorch {}\n", size, opts_.Quality, opts_.Flash,
                     opts_.Torch ? "on" : "off");
}

// Lines take effect one by one and the first bad one ends the work, with those before it kept:
// "flash on", "quality 0", "size max" changes the flash and never gets to the size.
Err FS::control(const Context& context, std::string_view lines) {
  while (!lines.empty()) {
    const std::string_view line = lines.substr(0, lines.find('\n'));
    // The last line may lack its newline, so the step over it is capped at what is left.
    lines.remove_prefix(std::min(line.size() + 1, lines.size()));

    const auto words = base::words(line);
    if (words.empty()) continue;
    const bool on = words.back() == "on";
    // The torch is handled apart from the settings in set, because it asks the device, which must
    // not happen under the lock.
    if (words.size() == 2 && words[0] == "torch" && (on || words[1] == "off")) {
      if (Err err = torch(context, on)) return err;
    } else if (!set(words)) {
      return base::errorf("bad camctl message {}", base::quote(line));
    }
  }
  return {};
}

// Changes a setting; false when the words are none.
bool FS::set(const std::vector<std::string_view>& words) {
  if (words.size() != 2) return false;
  const std::string_view what = words[0], value = words[1];
  std::lock_guard lock(mu_);
  if (what == "flash" && (value == "auto" || value == "on" || value == "off")) {
    opts_.Flash = value;
    return true;
  }
  if (what == "quality") {
    const auto quality = number(value, 100);
    // A bad number leaves the old quality in place.
    opts_.Quality = quality.value_or(opts_.Quality);
    return quality.has_value();
  }
  if (what != "size") return false;
  if (value == "max") {
    opts_.Width = opts_.Height = 0;
    return true;
  }
  // Without an 'x' the whole value becomes the width and the height is missing, so "640" is
  // refused while "640x480" splits at 3.
  const size_t x = std::min(value.find('x'), value.size());
  const auto width = number(value.substr(0, x), kMaxSide);
  const auto height = x < value.size() ? number(value.substr(x + 1), kMaxSide) : std::nullopt;
  // Both are checked before either is stored, so a bad size never changes just one side.
  if (!width || !height) return false;
  opts_.Width = *width;
  opts_.Height = *height;
  return true;
}

Err FS::torch(const Context& context, bool on) {
  // A torch is an extra ability of the camera provider. Having no provider at all ends in the same
  // error as having one without a torch.
  auto* torch = dynamic_cast<Torch*>(cfg_.Cameras.get());
  if (!torch) return deverr("torch", ErrUnavailable);
  if (Err err = torch->SetTorch(context, on)) return deverr("torch", err);
  // Only after the device has agreed, so that the settings show what the torch really does.
  torchis(on);
  return {};
}

// Tells of a change only: a second "torch on" is not reported again. The callback runs after the
// unlock, so it may read the settings itself.
void FS::torchis(bool on) {
  std::unique_lock lock(mu_);
  const bool changed = std::exchange(opts_.Torch, on) != on;
  lock.unlock();
  if (changed && cfg_.Use) cfg_.Use({"torch", "camctl", on});
}

Err FS::Close() {
  std::unique_lock lock(mu_);
  const bool lit = opts_.Torch;
  // Released here because torch takes the lock again through torchis.
  lock.unlock();
  if (!lit) return {};
  Err err = torch({}, false);
  torchis(false);  // nobody will ask any more, so its use ends also when it stays lit
  return err;
}

// ---- The others ----

Result<std::string> FS::locate(const Context& context, const Entry& e) {
  const InUse use(cfg_, "location", e);
  const Result<Fix> fix = cfg_.Locator->Locate(context);
  if (!fix) return deverr("location", fix.err());
  // Each number has six decimals and is padded to at least 11 places: 1.5 becomes three spaces and
  // "1.500000".
  return fmt::format("{:11f} {:11f} {:11f} {:11f}\n", fix->Latitude, fix->Longitude, fix->Altitude,
                     fix->Accuracy);
}

Result<std::string> FS::sample(const Context& context, const Entry& e) {
  const InUse use(cfg_, "sensor", e);
  const Result<std::vector<double>> values = cfg_.Sensors->Sample(context, e.name);
  if (!values) return deverr(e.name, values.err());
  const size_t want = e.name == "accel" || e.name == "gyro" || e.name == "compass" ? 3 : 1;
  // Also makes sure that text is not empty below, where its last space becomes the newline.
  if (values->size() != want)
    return base::errorf("{}: {} values, want {}", e.name, values->size(), want);
  std::string text;
  for (double v : *values) text += fmt::format("{:11f} ", v);
  text.back() = '\n';
  return text;
}

// The last line is the summary.
Err FS::notify(const Context& context, const Entry& e, std::string_view bytes) {
  // Cut before it is cleaned, since the cut may fall inside a character of several bytes.
  const std::string clean = base::cleanutf8(bytes.substr(0, kMaxNotification));
  const std::string_view text = base::trim(clean);
  // Blank text counts as written, but neither the notifier nor the user hears of it.
  if (text.empty()) return {};
  // With a single line rfind finds nothing, and adding 1 to its npos gives 0: the summary is then
  // the whole text.
  const std::string_view summary = base::trim(text.substr(text.rfind('\n') + 1));
  const InUse use(cfg_, "notification", e);
  return deverr("notification", cfg_.Notifier->Notify(context, cfg_.Title, std::string(text),
                                                      std::string(summary)));
}

}  // namespace mobile_devices
