// A RIFF MIDI file is a list of chunks: the MIDI file itself, texts about it, and perhaps a
// bank of sounds.

#include <map>

#include "zerovura/midi/midi.h"
#include "zerovura/music/riff.h"
#include "zerovura/music/text.h"

namespace zerovura::midi {
using riff::Bytes;

music::Result<RMI> ParseRMI(const music::Data& data) {
  const Bytes file = riff::file(*data, "RMID");
  if (file.empty()) return music::Err("not a RIFF MIDI file: no RIFF RMID header");

  RMI rmi;
  std::optional<Bytes> smf;
  std::map<std::string_view, std::string> texts;
  for (const riff::Chunk& c : riff::chunks(file.subspan(12))) {
    if (c.id == "data" && !smf) smf = c.body;
    if (c.list("INFO")) {
      for (const riff::Chunk& t : riff::chunks(c.items())) {
        const std::string text = music::TextToZero(t.body);
        if (!text.empty()) texts[t.id] = text;
      }
    }
    if ((c.id == "LIST" || c.id == "RIFF") && base::textof(c.body).starts_with("DLS "))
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
