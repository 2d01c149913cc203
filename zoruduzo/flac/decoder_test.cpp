#include "zoruduzo/flac/decoder.h"

#include <gtest/gtest.h>

#include "zoruduzo/flac/flac.h"
#include "zoruduzo/testdata/readers_test.h"

namespace zoruduzo::flac {
namespace {

using namespace testdata;

struct FLAC : testing::Test {
  void SetUp() override { init(); }
};

TEST_F(FLAC, ReadsWhatOthersWrite) {
  for (auto name : {"s16.flac", "s24.flac", "surround.flac"}) {
    CheckSamples("flac", name);
    CheckReading("flac", name);
    CheckDamage("flac", name);
  }
}

}  // namespace
}  // namespace zoruduzo::flac
