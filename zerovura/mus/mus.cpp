// Each event of a score becomes one of MIDI, and the time division gives the same clock.

#include "zerovura/mus/mus.h"

#include <algorithm>

#include "base/bytes.h"
#include "zerovura/midi/midi.h"

namespace zerovura::mus {
namespace {

using base::errorf;
using music::Err;
using Bytes = std::span<const uint8_t>;

constexpr std::string_view kMark{"MUS\x1A", 4};
constexpr size_t kHead = 16;
constexpr int kPercussion = 15, kDrums = 9;  // channels there and here
// delay() compares with this after every 7 bits, so its sum stays far below the limit of 64 bits.
constexpr uint64_t kLongestDelay = uint64_t(1) << 40;

// MIDI's controllers, by the score's numbers.
constexpr uint8_t controllers[15] = {0, 32, 1, 7, 10, 11, 91, 93, 64, 67, 120, 123, 126, 127, 121};

class Converter {
 public:
  Converter(Bytes data, size_t start) : data_(data), r_(data) { r_.skip(start); }
  music::Result<midi::File> convert();

 private:
  Err event(uint8_t descriptor, size_t at);
  Err delay();
  int channelOf(int channel);
  void add(int status, int a, int b = -1) {
    events_.push_back({.Tick = tick_, .Status = uint8_t(status)});
    bytes_.push_back(uint8_t(a));
    if (b >= 0) bytes_.push_back(uint8_t(b));
  }

  const Bytes data_;
  base::ByteReader r_;
  uint64_t tick_ = 0;
  int map_[16] = {};  // a MIDI channel + 1; 0: not yet
  int next_ = 0;
  uint8_t velocity_[16];
  std::vector<midi::Event> events_;
  std::vector<uint8_t> bytes_;  // of their data
};

music::Result<midi::File> Converter::convert() {
  std::ranges::fill(velocity_, 127);
  const Err cut("the MUS score is cut short");
  for (;;) {
    const size_t at = r_.position();
    const uint8_t descriptor = r_.u8();
    if (r_.truncated()) return cut;
    // The end is recognised before event() is called, because channelOf() would otherwise give its
    // channel a MIDI channel and add a controller event.
    if ((descriptor >> 4 & 7) == 6) break;  // the score's end
    Err err = event(descriptor, at);
    if (!err && descriptor & 0x80) err = delay();
    // This goes before the error: after a last byte of 0x3F the missing number could fail the
    // check for 10 to 14, and the message would hide that the score is cut.
    if (r_.truncated()) return cut;
    if (err) return err;
    if (events_.size() > midi::File::kMostEvents)
      return errorf("more than {} events: too many for a MUS score", midi::File::kMostEvents);
  }

  // No tempo is written, so MIDI's default of half a second per quarter note holds: 70 ticks in
  // 0.5 seconds are 140 a second.
  midi::File file{.Division = 70};
  // The data gets its spans only now, since bytes_ moves in memory while it grows. The file shares
  // ownership of the vector and so keeps the spans valid.
  auto bytes = std::make_shared<const std::vector<uint8_t>>(std::move(bytes_));
  size_t at = 0;
  for (midi::Event& e : events_) {
    // These sizes must agree with what add() was given: one byte for a program change, two for the
    // rest.
    const size_t size = e.Status >> 4 == 0xC ? 1 : 2;
    e.Data = Bytes(*bytes).subspan(at, size);
    at += size;
  }
  events_.push_back({.Tick = tick_, .Status = 0xFF, .Meta = 0x2F});
  file.Tracks.push_back({std::move(events_)});
  file.bytes = std::move(bytes);
  return file;
}

// A channel gets the next free one when it is first used, which then is silent.
int Converter::channelOf(int channel) {
  if (channel == kPercussion) return kDrums;
  if (!map_[channel]) {
    // MIDI channel 9 is left to the drums. The first nine channels get 0 to 8 and the tenth gets
    // 10, so the fifteen that are not percussion just fit, up to 15.
    if (next_ == kDrums) next_++;
    map_[channel] = ++next_;
    add(0xB0 | (map_[channel] - 1), 123, 0);
  }
  return map_[channel] - 1;
}

Err Converter::event(uint8_t descriptor, size_t at) {
  const int ch = channelOf(descriptor & 15), type = descriptor >> 4 & 7;
  const size_t place = r_.position();
  switch (type) {
    case 0:
      add(0x80 | ch, r_.u8() & 0x7F, 0);
      return {};
    case 1: {
      const uint8_t note = r_.u8();
      // The top bit says that a new velocity follows. Without it the note takes the channel's last
      // one, which is 127 at first.
      if (note & 0x80) velocity_[ch] = r_.u8() & 0x7F;
      add(0x90 | ch, note & 0x7F, velocity_[ch]);
      return {};
    }
    case 2: {
      // Eight bits become MIDI's fourteen, low seven first: 128 gives 8192, the bytes 0 and 64,
      // which is the middle.
      const int bend = r_.u8() * 64;
      add(0xE0 | ch, bend & 0x7F, bend >> 7);
      return {};
    }
    case 3: {
      const int c = r_.u8();
      if (c < 10 || c > 14)
        return errorf("MUS system event {} at byte {}: only 10 to 14 exist", c, place);
      add(0xB0 | ch, controllers[c], 0);
      return {};
    }
    case 4: {
      const int number = r_.u8(), value = r_.u8();
      if (number > 9)
        return errorf("MUS controller {} at byte {}: only 0 to 9 exist", number, place);
      if (number == 0) {
        add(0xC0 | ch, value & 0x7F);
      } else {
        // A MIDI data byte ends at 127, so a value of 200 becomes 127.
        add(0xB0 | ch, controllers[number], std::min(value, 127));
      }
      return {};
    }
    default:
      return errorf("MUS event type {} at byte {}: no such event", type, at);
  }
}

Err Converter::delay() {
  uint64_t ticks = 0;
  for (uint8_t b = 0x80; b & 0x80;) {
    b = r_.u8();
    // Seven bits a byte, the highest first: 0x81, 12 gives 1 * 128 + 12 = 140 ticks.
    ticks = ticks << 7 | (b & 0x7F);
    if (ticks > kLongestDelay) return Err("a MUS delay is too long");
  }
  tick_ += ticks;
  return {};
}

// Those that the header names.
std::vector<std::string> instruments(Bytes data) {
  std::vector<std::string> names;
  base::ByteReader r(data);
  r.skip(12);
  const int count = r.le<uint16_t>();
  r.skip(2);
  // The list ends early when the data does, whatever count the header claims. Key 135 is named 35.
  for (int i = 0; i < count && r.left() >= 2; i++) {
    const int n = r.le<uint16_t>();
    names.push_back(n < 128                ? midi::GMProgramNames[n]
                    : n >= 135 && n <= 181 ? fmt::format("Percussion key {}", n - 100)
                                           : fmt::format("Instrument {}", n));
  }
  return names;
}

music::Opened open(const music::Data& data) {
  auto file = Convert(*data);
  if (!file) return file.err();
  auto music = std::make_shared<midi::Music>(std::move(*file), "mus");
  if (auto names = instruments(*data); !names.empty()) music->description.Instruments = names;
  return music::Opened(music);
}

}  // namespace

music::Result<midi::File> Convert(Bytes data) {
  if (data.size() < kHead || !base::textof(data).starts_with(kMark))
    return Err("not a MUS score: no MUS header");
  // A start equal to the size passes here, and convert() then finds the score cut short at its
  // first byte.
  const size_t start = base::le<uint16_t>(&data[6]);
  if (start > data.size()) return Err("the MUS score starts past the end of the file");
  return Converter(data, start).convert();
}

void init() {
  music::Register({.Name = "mus",
                   .Description = "Doom MUS music",
                   .Extensions = {".mus"},
                   .Magic = {std::string(kMark)},
                   .Open = open});
}

}  // namespace zerovura::mus
