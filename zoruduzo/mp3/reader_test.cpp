#include "zoruduzo/mp3/reader.h"

#include <gtest/gtest.h>

#include "zoruduzo/mp3/mp3.h"
#include "zoruduzo/testdata/readers_test.h"

namespace zoruduzo::mp3 {
namespace {

using namespace testdata;

struct MP3 : testing::Test {
  void SetUp() override { init(); }
};

TEST_F(MP3, ReadsWhatOthersWrite) {
  for (auto name : {"joint.mp3", "mono.mp3", "stereo.mp2"}) {
    CheckSamples("mp3", name, 2.0 / 32768);
    CheckReading("mp3", name);
    CheckDamage("mp3", name);
  }
}

}  // namespace
}  // namespace zoruduzo::mp3
