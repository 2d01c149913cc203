// A small writer of ASF files, for tests. Other programs read its files too.
//
//   asfFile({.tag = 0x0161, .channels = 2, ...}, units)   // each unit in a packet of its own
//
// Parts of units, several in a packet, or streams beside the sound (which is stream 1):
//
//   asfFile(wf, 400, {packet(400, {{.num = 0, .size = 500, .data = front}}),
//                     packet(400, {{.num = 0, .offset = 300, .size = 500, .data = rest},
//                                  {.num = 1, .size = 20, .data = next}})})
#pragma once

#include "base/bytes.h"
#include "zoruduzo/wma/asf.h"

namespace zoruduzo::wma {

// Part of a media object, mostly of a unit.
struct Payload {
  int stream = 1;
  uint32_t num = 0;     // of the object
  uint32_t offset = 0;  // in the object
  uint32_t size = 0;    // of the object; 0: it is whole here
  uint32_t time = 0;    // ms
  Bytes data;
};

inline Bytes packet(size_t size, const std::vector<Payload>& payloads) {
  base::ByteWriter body;
  for (const Payload& p : payloads) {
    body.le<uint8_t>(0x80 | p.stream).le<uint8_t>(p.num).le<uint32_t>(p.offset).le<uint8_t>(8);
    body.le<uint32_t>(p.size ? p.size : p.data.size()).le<uint32_t>(p.time);
    body.le<uint16_t>(p.data.size()).add(p.data);
  }
  // No error correction; several payloads, with padding behind them; the widths of their fields.
  base::ByteWriter packet;
  packet.le<uint8_t>(0x82).le<uint16_t>(0).le<uint8_t>(0x11).le<uint8_t>(0x5D);
  packet.le<uint16_t>(size - 14 - body.bytes.size());
  packet.le<uint32_t>(payloads.empty() ? 0 : payloads[0].time).le<uint16_t>(0);
  packet.le<uint8_t>(0x80 | payloads.size()).add(body.bytes);
  packet.bytes.resize(size);
  return packet.bytes;
}

inline Bytes asfObject(std::span<const uint8_t> id, const Bytes& body) {
  return base::ByteWriter().add(id).le<uint64_t>(24 + body.size()).add(body).bytes;
}

// The object that describes a stream.
inline Bytes asfStream(const WaveFormat& wf, int number = 1,
                       std::span<const uint8_t> type = guidAudio) {
  base::ByteWriter w;
  w.add(type).add(Bytes(16)).le<uint64_t>(0);
  w.le<uint32_t>(18 + wf.extra.size()).le<uint32_t>(0).le<uint16_t>(number).le<uint32_t>(0);
  w.le<uint16_t>(wf.tag).le<uint16_t>(wf.channels);
  w.le<uint32_t>(wf.sampleRate).le<uint32_t>(wf.avgBytes);
  w.le<uint16_t>(wf.blockAlign).le<uint16_t>(wf.bits);
  w.le<uint16_t>(wf.extra.size()).add(wf.extra);
  return asfObject(guidStreamProp, w.bytes);
}

// A file of any objects in its header, besides those that tell the size of the packets.
inline Bytes asfFile(const std::vector<Bytes>& streams, size_t packetSize,
                     const std::vector<Bytes>& packets) {
  base::ByteWriter props, header, data, file;
  props.add(Bytes(24)).le<uint64_t>(0).le<uint64_t>(packets.size());
  props.le<uint64_t>(0).le<uint64_t>(0).le<uint64_t>(0).le<uint32_t>(2);
  props.le<uint32_t>(packetSize).le<uint32_t>(packetSize).le<uint32_t>(0);
  header.le<uint32_t>(1 + streams.size()).le<uint16_t>(0x0201);
  header.add(asfObject(guidFileProps, props.bytes));
  for (const Bytes& stream : streams) header.add(stream);
  data.add(Bytes(16)).le<uint64_t>(packets.size()).le<uint16_t>(0x0101);
  for (const Bytes& p : packets) data.add(p);
  return file.add(asfObject(guidHeader, header.bytes)).add(asfObject(guidData, data.bytes)).bytes;
}

inline Bytes asfFile(const WaveFormat& wf, size_t packetSize, const std::vector<Bytes>& packets) {
  return asfFile(std::vector<Bytes>{asfStream(wf)}, packetSize, packets);
}

inline Bytes asfFile(const WaveFormat& wf, const std::vector<Bytes>& units) {
  size_t most = 0;
  for (const Bytes& unit : units) most = std::max(most, unit.size());
  const size_t size = most + 14 + 17;
  std::vector<Bytes> packets;
  uint64_t bytes = 0;
  for (const Bytes& unit : units) {
    const auto time = uint32_t(bytes * 1000 / uint64_t(std::max<int64_t>(wf.avgBytes, 1)));
    packets.push_back(
        packet(size, {{.num = uint32_t(packets.size()), .time = time, .data = unit}}));
    bytes += unit.size();
  }
  return asfFile(wf, size, packets);
}

}  // namespace zoruduzo::wma
