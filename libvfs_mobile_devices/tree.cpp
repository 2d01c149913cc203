// Which files there are, and who may open them how.
//
// The list is made anew for each look-up: it is short, and only the providers know what is
// plugged in. Their answers take time, so only those are asked that the name is about.
// Cameras are numbered with the one that people mean first: on the back, with the widest use.
// A list that cannot be had hides the files, no more.

#include "libvfs_mobile_devices/tree.h"

#include <algorithm>
#include <tuple>
#include <utility>

#include "base/bytes.h"
#include "libvfs_mobile_devices/entry.h"

namespace mobile_devices {

using namespace interfaces;

namespace {

// Also the order in which entries lists them, whatever order the provider uses.
constexpr std::string_view kSensors[] = {"accel",    "gyro",  "compass",
                                         "pressure", "light", "proximity"};

// Deliberately wide: it covers "cameras", "camctl" and each camera's files. It only decides
// whether to ask the cameras; lookup still compares the whole name.
bool ofcamera(std::string_view name) { return name.starts_with("cam"); }
bool ofsensor(std::string_view name) {
  return std::ranges::find(kSensors, name) != std::end(kSensors);
}

// The place of a word in a list; the given one when it is not there.
template <size_t n>
size_t rank(const std::string_view (&order)[n], std::string_view word, size_t other) {
  const auto at = std::ranges::find(order, word);
  return at == std::end(order) ? other : size_t(at - order);
}

auto camerakey(const Camera& c) {
  static constexpr std::string_view facings[] = {"back", "front", "external"};
  static constexpr std::string_view kinds[] = {"wide", "ultrawide", "telephoto", "lidar", "tof"};
  // Compared from left to right: a telephoto on the back (0, 2) comes before a wide one on the
  // front (1, 0). An unknown facing ranks with the back, an unknown kind after all known ones. The
  // ID settles ties, so the numbers do not depend on the provider's order.
  return std::tuple(rank(facings, c.Facing, 0), rank(kinds, c.Kind, std::size(kinds)), c.ID);
}

// The one element of a path, or nothing for the root.
Result<std::string> clean(std::string_view path) {
  // Resolved by text alone: "x/../cam0.jpg" is cam0.jpg whether or not there is an x, and ".." at
  // the root stays there.
  std::vector<std::string_view> elements;
  while (!path.empty()) {
    const std::string_view element = path.substr(0, path.find_first_of("/\\"));
    path.remove_prefix(std::min(element.size() + 1, path.size()));
    if (element == "..") {
      if (!elements.empty()) elements.pop_back();
    } else if (!element.empty() && element != ".") {
      elements.push_back(element);
    }
  }
  // The tree has one level, so nothing can lie deeper.
  if (elements.size() > 1) return ErrNotFound;
  return std::string(elements.empty() ? "" : elements[0]);
}

bool allowed(const Entry& e, OpenMode mode) {
  // These flags lie outside the access mask: writing with truncation is 0x11, and masked with 3 it
  // is still OpenWrite.
  if (mode & (OpenTruncate | OpenRemove) && e.kind != Entry::CameraControl) return false;
  const int access = mode & OpenAccess;
  const bool readable = e.mode.bits & 0444, writable = e.mode.bits & 0222;
  // A file that can only be written, like notification, refuses reading and also opening for both.
  if (!readable && access != OpenWrite) return false;
  // What cannot be written opens for reading only, the root included; its execute bits do not
  // permit OpenExecute.
  return writable ? access != OpenExecute : access == OpenRead;
}

}  // namespace

Err deverr(std::string_view device, const Err& failure) {
  // Success passes through as no error, so callers can wrap a result without testing it first.
  return failure ? Err(fmt::format("{} {}", device, failure.text()), failure) : Err();
}

// The clock is taken from cfg_, as config has been moved from by then. This time serves as the
// date of every file.
FS::FS(Config config)
    : cfg_(std::move(config)), born_(cfg_.Now ? cfg_.Now() : std::chrono::system_clock::now()) {}

// The FS must belong to a shared_ptr, because OpenFile hands shared_from_this to each open file.
std::shared_ptr<FS> New(Config config) { return std::shared_ptr<FS>(new FS(std::move(config))); }

// No provider and a failed listing look the same to callers: no cameras. The order made here gives
// cameras their numbers.
std::vector<Camera> FS::cameras(const Context& context) const {
  if (!cfg_.Cameras) return {};
  auto list = cfg_.Cameras->List(context);
  if (!list) return {};
  std::ranges::stable_sort(*list, {}, camerakey);
  return std::move(*list);
}

// Judges by the name alone and asks no device, so true does not mean that the file exists.
bool FS::Knows(std::string_view name) {
  return ofcamera(name) || ofsensor(name) || name == "location" || name == "notification";
}

// An empty name asks for everything. Otherwise the list may hold more than the name asked for, as
// cameras come together and location and notification cost no question.
std::vector<Entry> FS::entries(const Context& context, std::string_view name) const {
  std::vector<Entry> list;
  std::vector<Camera> cams;
  if (name.empty() || ofcamera(name)) cams = cameras(context);
  // Without a camera there is nothing to list or to control, so both files vanish too.
  if (!cams.empty()) {
    list.push_back({"cameras", Entry::CameraList, {0444}});
    list.push_back({"camctl", Entry::CameraControl, {0666}});
  }
  for (size_t n = 0; n < cams.size(); n++) {
    // The number is the place in the sorted list, so it can change for the same camera when
    // another is plugged in. The entry therefore carries the camera itself, whose ID the photo is
    // taken with.
    list.push_back({fmt::format("cam{}.jpg", n), Entry::Photo, {0444}, cams[n]});
    if (cams[n].Depth)
      list.push_back({fmt::format("cam{}.depth", n), Entry::Depth, {0444}, cams[n]});
  }
  if (cfg_.Sensors && (name.empty() || ofsensor(name))) {
    const std::vector<std::string> there = cfg_.Sensors->Names(context);
    // Goes through the known names, so a sensor that only the provider knows stays out of the
    // tree.
    for (std::string_view sensor : kSensors)
      if (std::ranges::find(there, sensor) != there.end())
        list.push_back({std::string(sensor), Entry::Sensor, {0444}});
  }
  if (cfg_.Locator) list.push_back({"location", Entry::Location, {0444}});
  if (cfg_.Notifier) list.push_back({"notification", Entry::Notification, {0222}});
  return list;
}

Result<Entry> FS::lookup(const Context& context, std::string_view path) const {
  const Result<std::string> name = clean(path);
  if (!name) return name.err();
  // Answered before any provider is asked, so the root is there even without devices.
  if (name->empty()) return Entry{".", Entry::Root, {ModeDir | 0555}};
  std::vector<Entry> list = entries(context, *name);
  const auto e = std::ranges::find(list, *name, &Entry::name);
  if (e == list.end()) return ErrNotFound;
  return std::move(*e);
}

// The size of a device file is reported as unknown, since its text or picture does not exist
// before it is opened or read.
Stat FS::stat(const Entry& e) const {
  return {.Name = e.name,
          .Mode = e.mode,
          .Mtime = born_,
          .Atime = born_,
          .Owner = cfg_.Owner,
          .Group = cfg_.Owner,
          .SizeUnknown = e.kind != Entry::Root};
}

Result<Stat> FS::GetStat(const Context& context, std::string_view name) {
  const Result<Entry> e = lookup(context, name);
  return e ? Result(stat(*e)) : e.err();
}

Result<std::vector<Stat>> FS::ReadDir(std::string_view name) {
  const Result<Entry> dir = lookup({}, name);
  if (!dir) return dir.err();
  if (dir->kind != Entry::Root) return ErrNotDir;
  std::vector<Stat> list;
  for (const Entry& e : entries({})) list.push_back(stat(e));
  // Sorted as text, not by number: cam10.jpg comes before cam2.jpg.
  std::ranges::sort(list, {}, &Stat::Name);
  return list;
}

// An open file. What it says is taken from the device at the open, for pictures, and else at
// each read from the start: a program that reads on gets the rest of the same sample.
class OpenedFile : public File {
 public:
  OpenedFile(std::shared_ptr<FS> fs, Entry e, OpenMode mode, std::string data)
      : fs_(std::move(fs)), e_(std::move(e)), mode_(mode), data_(std::move(data)) {}

  Transfer ReadAtContext(const Context& context, Buffer buf, int64_t offset) override {
    if (offset < 0) return {.Error = ErrInvalidOffset};
    if ((mode_ & OpenAccess) == OpenWrite) return {.Error = ErrPermission};
    if (e_.kind == Entry::Root) return {.Error = ErrIsDir};

    std::unique_lock lock(mu_);
    const bool picture = e_.kind == Entry::Photo || e_.kind == Entry::Depth;
    // Offset 0 takes a new sample, and so does a first read at any other offset, since there is
    // nothing to continue yet.
    if (!closed_ && !picture && (offset == 0 || !have_)) {
      lock.unlock();
      Result<std::string> fresh = fs_->content(context, e_);
      if (!fresh) return {.Error = fresh.err()};
      // The file may have been closed while the device worked, which is why closed_ is tested
      // after this and not just before.
      lock.lock();
      data_ = std::move(*fresh);
      have_ = true;
    }
    if (closed_) return {.Error = ErrClosed};
    if (uint64_t(offset) >= data_.size()) return {.End = true};
    const size_t n = data_.copy(reinterpret_cast<char*>(buf.data()), buf.size(), size_t(offset));
    // A buffer filled exactly does not report the end: with 10 bytes of text and room for 10, the
    // next read gives none and End.
    return {.Count = int64_t(n), .End = n < buf.size()};
  }

  // The offset is ignored: each write is a message of its own and is acted on at once.
  Transfer WriteAtContext(const Context& context, Bytes data, int64_t) override {
    if (const int access = mode_ & OpenAccess; access != OpenWrite && access != OpenReadWrite)
      return {.Error = ErrPermission};
    {
      // Held for this test only, so that other calls on the file need not wait for the device.
      std::lock_guard lock(mu_);
      if (closed_) return {.Error = ErrClosed};
    }
    const std::string_view text = base::textof(data);
    // Only notification and camctl can be opened for writing, so whatever is not the first is the
    // second.
    Err err = e_.kind == Entry::Notification ? fs_->notify(context, e_, text)
                                             : fs_->control(context, text);
    if (err) return {.Error = std::move(err)};
    return {.Count = int64_t(data.size())};
  }

  Transfer Read(Buffer buf) override {
    std::unique_lock lock(mu_);
    const int64_t at = position_;
    // ReadAt takes the same lock, so it must be free here.
    lock.unlock();
    Transfer t = ReadAt(buf, at);
    lock.lock();
    // A failed read has a count of 0 and leaves the position where it was.
    position_ = at + t.Count;
    return t;
  }
  Transfer Write(Bytes data) override { return WriteAt(data, 0); }

  Result<int64_t> Seek(int64_t offset, int whence) override {
    std::lock_guard lock(mu_);
    // The end is that of the text held now, which is 0 for a text file before its first read.
    const int64_t from[] = {0, position_, int64_t(data_.size())};
    int64_t to;
    if (whence < 0 || whence > 2) return ErrInvalid;
    if (__builtin_add_overflow(from[whence], offset, &to) || to < 0) return ErrInvalidOffset;
    // May lie past the end, where a read just reports End. Going back to 0 makes the next Read
    // take a new sample.
    return position_ = to;
  }

  Result<interfaces::Stat> Stat(const Context&) override { return fs_->stat(e_); }

  Err Close() override {
    std::lock_guard lock(mu_);
    // Only the first close succeeds. It does not put out the torch, which belongs to the FS and
    // goes out with FS::Close.
    if (std::exchange(closed_, true)) return ErrClosed;
    data_ = {};
    return {};
  }

 private:
  // Keeps the FS, and with it the providers, alive for as long as a file is open.
  const std::shared_ptr<FS> fs_;
  const Entry e_;
  const OpenMode mode_;
  std::mutex mu_;  // guards the rest; never held while a device works
  std::string data_;
  bool have_ = false;  // data_ holds a sample
  int64_t position_ = 0;
  bool closed_ = false;
};

Result<std::shared_ptr<File>> FS::OpenFile(const Context& context, std::string_view name,
                                           OpenMode mode) {
  Result<Entry> e = lookup(context, name);
  if (!e) return e.err();
  // Comes before the picture is taken, so a refused open never uses the camera.
  if (!allowed(*e, mode)) return ErrPermission;

  // Stays empty for the other kinds, whose text is fetched by the first read.
  Result<std::string> picture = std::string();
  if (e->kind == Entry::Photo) picture = photo(context, *e);
  if (e->kind == Entry::Depth) picture = depth(context, *e);
  if (!picture) return deverr("camera", picture.err());
  return std::shared_ptr<File>(
      new OpenedFile(shared_from_this(), std::move(*e), mode, std::move(*picture)));
}

}  // namespace mobile_devices
