// A track that is cut short keeps the events before the cut. Bytes that can't be MIDI refuse
// the file.

#include "zerovura/midi/smf.h"

#include <algorithm>
#include <optional>

#include "base/bytes.h"

namespace zerovura::midi {
namespace {

using base::errorf;
using base::Result;
using Bytes = std::span<const uint8_t>;

class TrackReader {
 public:
  explicit TrackReader(Bytes body) : body_(body) {}

  Result<Track> read(size_t most);

 private:
  // Seven bits a byte, in at most four; nothing when the track ends in it.
  std::optional<uint32_t> number() {
    uint32_t v = 0;
    for (int i = 0; i < 4 && at_ < body_.size(); i++) {
      const uint8_t b = body_[at_++];
      v = v << 7 | (b & 0x7F);
      if (!(b & 0x80)) return v;
    }
    return {};
  }
  // The bytes that a number announces, or as many as there are.
  std::optional<Bytes> sized() {
    const auto size = number();
    if (!size) return {};
    const Bytes data = body_.subspan(at_, std::min<size_t>(*size, body_.size() - at_));
    at_ += data.size();
    return data;
  }

  const Bytes body_;
  size_t at_ = 0;
};

Result<Track> TrackReader::read(size_t most) {
  Track track;
  uint8_t running = 0;
  uint64_t tick = 0;
  while (at_ < body_.size()) {
    const auto delta = number();
    if (!delta || at_ == body_.size()) break;
    tick += *delta;
    if (track.Events.size() >= most)
      return errorf("more than {} events: too many for a MIDI file", File::kMostEvents);

    const uint8_t first = body_[at_];
    Event e{.Tick = tick, .Status = first};
    if (first < 0xF0) {
      if (first < 0x80) {
        if (!running)
          return errorf("data byte 0x{:02X} at byte {} of the track with no status before it",
                        first, at_);
        e.Status = running;
      } else {
        at_++;
      }
      const size_t size = e.Status >= 0xC0 && e.Status < 0xE0 ? 1 : 2;
      if (body_.size() - at_ < size) break;
      e.Data = body_.subspan(at_, size);
      for (uint8_t b : e.Data)
        if (b & 0x80)
          return errorf("a status byte 0x{:02X} inside a channel message at byte {} of the track",
                        b, at_);
      at_ += size;
      running = e.Status;
    } else if (first == 0xF0 || first == 0xF7 || first == 0xFF) {
      at_++;
      if (first == 0xFF) {
        if (at_ == body_.size()) break;
        e.Meta = body_[at_++];
      }
      const auto data = sized();
      if (!data) break;
      e.Data = *data;
    } else {
      return errorf("status byte 0x{:02X} at byte {} of the track is not allowed in a MIDI file",
                    first, at_);
    }
    track.Events.push_back(e);
    if (e.Status == 0xFF && e.Meta == 0x2F) break;  // the track's end
  }
  return track;
}

}  // namespace

Result<File> Parse(Bytes data, music::Data bytes) {
  if (data.size() < 8 || !base::textof(data).starts_with("MThd"))
    return music::Err("not a Standard MIDI File: no MThd header");
  const uint32_t head = base::be<uint32_t>(&data[4]);
  if (head < 6 || data.size() - 8 < head)
    return errorf("the MThd header is {} bytes: it must hold 6", head);

  File file{.Format = base::be<uint16_t>(&data[8]), .Division = base::be<uint16_t>(&data[12])};
  file.bytes = std::move(bytes);
  if (file.Format > 2) return errorf("MIDI file type {}: only types 0, 1 and 2 exist", file.Format);
  const int frames = -int8_t(file.Division >> 8);  // of SMPTE, when above 0
  if (!file.Division || (frames > 0 && !(file.Division & 0xFF)))
    return music::Err("the MIDI file's time division is 0");
  if (file.Division & 0x8000 && frames != 24 && frames != 25 && frames != 29 && frames != 30)
    return errorf(
        "the MIDI file's SMPTE time division has {} frames a second: only 24, 25, 29 and 30 exist",
        int8_t(frames));

  size_t events = 0;
  for (Bytes rest = data.subspan(8 + head); rest.size() >= 8;) {
    const size_t size = std::min<size_t>(base::be<uint32_t>(&rest[4]), rest.size() - 8);
    if (base::textof(rest).starts_with("MTrk")) {
      auto track = TrackReader(rest.subspan(8, size)).read(File::kMostEvents - events);
      if (!track) return base::wrap(fmt::format("track {}", file.Tracks.size() + 1), track.err());
      events += track->Events.size();
      file.Tracks.push_back(std::move(*track));
    }
    rest = rest.subspan(8 + size);
  }
  if (file.Tracks.empty()) return music::Err("the MIDI file has no tracks");
  return file;
}

Sequence File::Song(int64_t n) const {
  const int64_t count = std::ssize(Tracks);
  const int64_t from = Format == 2 ? std::clamp<int64_t>(n, 0, count) : 0;
  const int64_t to = Format == 2 ? std::clamp<int64_t>(n + 1, 0, count) : count;
  std::vector<const Event*> order;
  for (int64_t i = from; i < to; i++)
    for (const Event& e : Tracks[i].Events) order.push_back(&e);
  if (Format != 2) std::ranges::stable_sort(order, {}, &Event::Tick);

  const bool smpte = Division & 0x8000;
  double tick = 0.5 / Division;  // seconds, at the usual tempo
  if (smpte) {
    const int frames = -int8_t(Division >> 8);
    tick = 1 / ((Division & 0xFF) * (frames == 29 ? 29.97 : frames));
  }
  Sequence s;
  uint64_t last = 0;
  for (const Event* e : order) {
    s.Length += double(e->Tick - last) * tick;
    last = e->Tick;
    s.Events.push_back({s.Length, e});
    if (smpte || e->Status != 0xFF || e->Meta != 0x51 || e->Data.size() < 3) continue;
    const int tempo = e->Data[0] << 16 | e->Data[1] << 8 | e->Data[2];  // microseconds
    if (tempo) tick = tempo / 1e6 / Division;
  }
  return s;
}

}  // namespace zerovura::midi
