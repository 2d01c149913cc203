#include "zerovura/audioformat/audioformat.h"

#include "zerovura/music/music.h"

namespace zerovura::audioformat {
namespace {

using music::Result;
using zoruduzo::format::ByteSource;

Result<std::unique_ptr<music::Stream>> decode(const music::Format& format, ByteSource& source) {
  auto data = music::ReadFile(source);
  if (!data) return data.err();
  auto music = music::OpenAs(format, *data);
  if (!music) return music.err();
  return (*music)->Render((*music)->info().DefaultSong, {});
}

}  // namespace

void init() {
  for (const music::Format& format : music::All())
    zoruduzo::format::Register({.Name = format.Name,
                                .Description = format.Description,
                                .Extensions = format.Extensions,
                                .MIME = format.MIME,
                                .Magic = format.Magic,
                                .Decode = [format](std::shared_ptr<ByteSource> source) {
                                  return decode(format, *source);
                                }});
}

}  // namespace zerovura::audioformat
