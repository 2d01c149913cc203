// Makes HE-AAC v2 for measurements, since no encoder at hand writes it: puts payloads into each
// unit of an ADTS file that has one channel and 22,050 samples a second.

#include <cstdio>

#include "zoruduzo/aac/sbr/payload_test.h"
#include "zoruduzo/format/source.h"

using namespace zoruduzo;

int main(int argc, char** argv) {
  if (argc != 3) {
    fputs("usage: heaac CORE.aac OUTPUT.aac\n", stderr);
    return 2;
  }
  auto source = format::FileSource::Open(argv[1]);
  auto sink = format::FileSink::Create(argv[2]);
  if (!source || !sink) return 1;
  const auto core = format::ReadRest(**source, 1 << 30, base::Err("too big"));
  if (!core) return 1;

  aac::sbr::PayloadWriter writer(
      {.hdr = {.startFreq = 5, .stopFreq = 9}, .sines = 0.02, .iidMode = 1, .iccMode = 1}, 44100,
      1);
  for (auto unit : aac::sbr::units(*core))
    if ((*sink)->Write(aac::sbr::withPayload(unit, writer.next()))) return 1;
  return (*sink)->Close() ? 1 : 0;
}
