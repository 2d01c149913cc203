// A RIFF MIDI file is a list of chunks: the MIDI file itself, texts about it, and perhaps a
// bank of sounds.

#include <algorithm>
#include <map>

#include "base/bytes.h"
#include "zerovura/midi/midi.h"
#include "zerovura/midi/text/text.h"

namespace zerovura::midi {
namespace {

using Bytes = std::span<const uint8_t>;

struct Chunk {
  std::string id;
  Bytes body;

  bool is(std::string_view type) const {  // a list of this type
    return body.size() >= 4 && std::ranges::equal(body.first(4), type);
  }
};

std::vector<Chunk> riffChunks(Bytes b) {
  std::vector<Chunk> chunks;
  while (b.size() >= 8) {
    const size_t size = std::min<size_t>(base::le<uint32_t>(&b[4]), b.size() - 8);
    chunks.push_back({std::string(b.begin(), b.begin() + 4), b.subspan(8, size)});
    b = b.subspan(std::min(8 + size + size % 2, b.size()));
  }
  return chunks;
}

}  // namespace

music::Result<RMI> ParseRMI(const music::Data& data) {
  const Bytes file = *data;
  if (file.size() < 12 || !std::ranges::equal(file.first(4), std::string_view("RIFF")) ||
      !std::ranges::equal(file.subspan(8, 4), std::string_view("RMID")))
    return music::Err("not a RIFF MIDI file: no RIFF RMID header");
  const uint64_t end = std::max<uint64_t>(8 + uint64_t(base::le<uint32_t>(&file[4])), 12);

  RMI rmi;
  std::optional<Bytes> smf;
  std::map<std::string, std::string> texts;
  for (const Chunk& c : riffChunks(file.first(std::min<uint64_t>(end, file.size())).subspan(12))) {
    if (c.id == "data" && !smf) smf = c.body;
    if (c.id == "LIST" && c.is("INFO")) {
      for (const Chunk& t : riffChunks(c.body.subspan(4))) {
        const std::string text = Text(t.body.first(std::ranges::find(t.body, 0) - t.body.begin()));
        if (!text.empty()) texts[t.id] = text;
      }
    }
    if ((c.id == "LIST" || c.id == "RIFF") && c.is("DLS "))
      rmi.DLS =
          base::ByteWriter().text("RIFF").le<uint32_t>(uint32_t(c.body.size())).add(c.body).bytes;
  }
  if (!smf) return music::Err("the RIFF MIDI file has no data chunk");
  auto parsed = Parse(*smf, data);
  if (!parsed) return parsed.err();
  rmi.music = std::make_shared<Music>(std::move(*parsed), "rmi");

  music::Info& info = rmi.music->description;
  for (auto [id, field] : {std::pair("INAM", &info.Title),
                           {"IART", &info.Author},
                           {"ICOP", &info.Copyright},
                           {"ICRD", &info.Released}})
    if (texts.contains(id)) *field = texts[id];
  std::string comment;
  for (const std::string& part : {texts["ICMT"], texts["ISBJ"], info.Comment}) {
    if (!comment.empty() && !part.empty()) comment += '\n';
    comment += part;
  }
  info.Comment = comment;
  return rmi;
}

music::Format RMIFormat() {
  return {.Name = "rmi",
          .Description = "RIFF MIDI file",
          .Extensions = {".rmi"},
          .MIME = "audio/mid",
          .Magic = {"RIFF????RMID"},
          .Open = [](const music::Data& data) -> music::Opened {
            auto rmi = ParseRMI(data);
            if (!rmi) return rmi.err();
            return music::Opened(rmi->music);
          }};
}

}  // namespace zerovura::midi
