// Makes HE-AAC for measurements and for the recorded files, since no encoder at hand writes it:
// puts payloads into each unit of an ADTS file of up to 24,000 samples a second. One channel
// becomes HE-AAC v2.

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
  if (!core || core->size() < 7) return 1;
  constexpr int kRates[16] = {96000, 88200, 64000, 48000, 44100, 32000,
                              24000, 22050, 16000, 12000, 11025, 8000};
  const int rate = kRates[(*core)[2] >> 2 & 15];

  aac::sbr::Plan plan{.channels = ((*core)[2] & 1) << 2 | (*core)[3] >> 6,
                      .hdr = {.startFreq = 5, .stopFreq = 9},
                      .sines = 0.02};
  if (plan.channels == 1) plan.iidMode = plan.iccMode = 1;
  aac::sbr::PayloadWriter writer(plan, 2 * rate, 1);
  for (auto unit : aac::sbr::units(*core))
    if ((*sink)->Write(aac::sbr::withPayload(unit, writer.next()))) return 1;
  return (*sink)->Close() ? 1 : 0;
}
