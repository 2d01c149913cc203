// Makes ten minutes of WMA Professional for measurements, with 128 kbit/s, since no encoder at
// hand writes it.

#include <cstdio>

#include "zoruduzo/format/source.h"
#include "zoruduzo/wma/pro_test.h"

using namespace zoruduzo;

int main(int argc, char** argv) {
  if (argc != 2) {
    fputs("usage: wmapro OUTPUT.wma\n", stderr);
    return 2;
  }
  wma::ProFile file({.flags = 1 << 3, .coefs = 2000});
  file.frames(600 * 44100 / 2048);
  auto sink = format::FileSink::Create(argv[1]);
  return sink && !(*sink)->Write(file.file()) && !(*sink)->Close() ? 0 : 1;
}
