// In front of the sound stands a frame that plays as silence, and tells players how long the sound
// is, where to go for each hundredth of it, and how many samples to leave out at both ends.

#include "zoruduzo/mp3/writer.h"

#include <algorithm>

#include "base/bytes.h"
#include "zoruduzo/mp3/tables.h"

namespace zoruduzo::mp3 {
namespace {

using base::HighBitWriter;
using format::Err;

constexpr int kDelay = 528;      // samples in front of the sound, as players count them
constexpr int kInfoBytes = 156;  // of the facts in the first frame

void writeGranule(HighBitWriter& bw, const GranuleResult& g, const Bounds& bounds) {
  for (int b = 0; b < kBands - 1; b++) bw.put(uint64_t(g.sf[b]), slenTable[g.compress][b >= 11]);
  writeValues(bw, std::span(g.ix).first<576>(), g.neg, g.cd, bounds);
}

void writeSide(HighBitWriter& side, const GranuleResult& g) {
  side.put(uint64_t(g.part23()), 12);
  side.put(uint64_t(g.cd.bigValues), 9);
  side.put(uint64_t(g.gg), 8);
  side.put(uint64_t(g.compress), 4);
  side.put(0, 1);  // usual windows
  for (int table : g.cd.table) side.put(uint64_t(table), 5);
  side.put(uint64_t(g.cd.region0), 4);
  side.put(uint64_t(g.cd.region1), 3);
  side.put(0, 2);
  side.put(uint64_t(g.cd.count1Tab), 1);
}

// CRC-16/ARC.
uint16_t crc16(std::span<const uint8_t> bytes, uint16_t crc = 0) {
  static constexpr auto kTable = [] {
    std::array<uint16_t, 256> table = {};
    for (unsigned i = 0; i < 256; i++) {
      unsigned v = i;
      for (int bit = 0; bit < 8; bit++) v = v >> 1 ^ (v & 1 ? 0xA001 : 0);
      table[i] = uint16_t(v);
    }
    return table;
  }();
  for (uint8_t byte : bytes) crc = uint16_t(crc >> 8 ^ kTable[(crc ^ byte) & 255]);
  return crc;
}

}  // namespace

std::array<uint8_t, 4> FrameWriter::header(int kbps, int padding, bool ms) const {
  const auto index = std::ranges::find(bitrates[2], kbps) - bitrates[2];
  return {0xFF, 0xFB, uint8_t(index << 4 | s_.rateIdx << 2 | padding << 1),
          uint8_t((s_.ch == 1 ? 0xC0 : 0x40) | (ms ? 0x20 : 0) | 4)};
}

Err FrameWriter::add(const Granules<GranuleResult>& granules, const Bounds& bounds, int kbps,
                     int padding, bool ms) {
  const int capBytes = s_.capacity(kbps, padding), begin = reserve();
  HighBitWriter main, side;
  side.put(uint64_t(begin), 9);
  side.put(0, s_.ch == 1 ? 5 : 3);
  side.put(0, 4 * s_.ch);
  for (int gr = 0; gr < 2; gr++)
    for (int c = 0; c < s_.ch; c++) {
      writeGranule(main, granules[gr][c], bounds);
      writeSide(side, granules[gr][c]);
    }

  const auto data = main.bytes();
  const int left = capBytes + begin - int(data.size());
  if (left < 0)
    return base::errorf("mp3: internal error: a frame of {} bytes of main data does not fit {}",
                        data.size(), capBytes + begin);
  mainStream_.insert(mainStream_.end(), data.begin(), data.end());
  mainStream_.resize(mainStream_.size() + std::max(left - kMostReserve, 0));

  const auto h = header(kbps, padding, ms);
  slots_.push_back({{h.begin(), h.end()}, capBytes});
  slots_.back().head.insert(slots_.back().head.end(), side.bytes().begin(), side.bytes().end());
  pCap_ += capBytes;
  emit();
  return {};
}

// Finishes the frames that have all their data.
void FrameWriter::emit() {
  size_t placed = 0;
  for (; !slots_.empty() && mainStream_.size() >= placed + slots_[0].cap; slots_.pop_front()) {
    const auto& [head, cap] = slots_[0];
    starts_.push_back(music_.size());
    music_.insert(music_.end(), head.begin(), head.end());
    music_.insert(music_.end(), mainStream_.begin() + placed, mainStream_.begin() + placed + cap);
    placed += cap;
    pCap_ -= cap;
  }
  mainStream_.erase(mainStream_.begin(), mainStream_.begin() + placed);
}

std::vector<uint8_t> FrameWriter::infoFrame(int64_t samples) const {
  const size_t at = 4 + s_.sideLen();
  const uint16_t* rate = std::ranges::find(bitrates[2], s_.kbps);
  while (s_.frameBytes(*rate) < int(at) + kInfoBytes) rate++;
  std::vector<uint8_t> frame(s_.frameBytes(*rate));
  std::ranges::copy(header(*rate, 0, false), frame.begin());

  const auto frames = int64_t(starts_.size());
  const size_t total = music_.size() + frame.size();
  base::ByteWriter w;
  w.text(s_.vbr ? "Xing" : "Info").be<uint32_t>(15);
  w.be<uint32_t>(uint32_t(frames)).be<uint32_t>(uint32_t(total));
  for (int64_t i = 0; i < 100; i++) {
    const size_t place = frame.size() + starts_[frames * i / 100];
    w.bytes.push_back(uint8_t(s_.vbr ? std::min<size_t>(place * 256 / total, 255) : i * 256 / 100));
  }
  w.be<uint32_t>(0).text("zoruduzo ");
  w.bytes.push_back(s_.vbr ? 4 : 1);
  w.bytes.resize(w.bytes.size() + 10);
  w.bytes.push_back(uint8_t(s_.vbr ? 32 : std::min(s_.kbps, 255)));
  const int64_t padding = std::clamp<int64_t>(frames * 1152 - samples - kDelay, 0, 4095);
  w.be<uint16_t>(uint16_t(kDelay << 4 | padding >> 8));
  w.bytes.push_back(uint8_t(padding));
  w.be<uint32_t>(0).be<uint32_t>(uint32_t(total)).be<uint16_t>(crc16(music_));
  std::ranges::copy(w.bytes, frame.begin() + at);
  base::putbe(&frame[at + kInfoBytes - 2], crc16(std::span(frame).first(at + kInfoBytes - 2)));
  return frame;
}

Err FrameWriter::write(format::ByteSink& w, int64_t samples) {
  mainStream_.resize(pCap_);  // the last frames are not full
  emit();
  if (Err err = w.Write(infoFrame(samples))) return err;
  return w.Write(music_);
}

}  // namespace zoruduzo::mp3
