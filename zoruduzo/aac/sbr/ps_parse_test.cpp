/*
 * Writes payloads bit by bit, reads them with PSData and checks the values and the state that
 * stays for the next payload. The fixture holds one writer and one PSData, so the payloads of a
 * test build on each other and their order matters. read() also checks that a good payload is used
 * up to its last bit.
 */
#include "zoruduzo/aac/sbr/ps_parse.h"

#include <gtest/gtest.h>

#include "zoruduzo/aac/sbr/sbr.h"
#include "zoruduzo/aac/sbr/sbr_freq.h"
#include "zoruduzo/aac/sbr/tables.h"

namespace zoruduzo::aac::sbr {
namespace {

class PSParse : public testing::Test {
 protected:
  void put(int value, int bits) { w_.put(value, bits); }
  void code(const CodeTable& t, int value) {
    const size_t symbol = size_t(value - t.lowest);
    w_.put(t.codes[symbol], t.lengths[symbol]);
  }
  // Reads all that was written.
  base::Err read() {
    // Counted in bits before the bytes are taken, as the last byte may be filled up.
    const size_t bits = w_.position();
    const std::vector<uint8_t> bytes = w_.take();
    base::HighBitReader r(bytes);
    base::Err err = ps_.read(r);
    EXPECT_TRUE(err || r.position() == bits) << r.position() << " of " << bits;
    return err;
  }

  base::HighBitWriter w_;
  PSData ps_;
};

TEST_F(PSParse, Headers) {
  put(0, 4);
  EXPECT_FALSE(read());
  EXPECT_FALSE(ps_.start);  // no header yet
  // A header with nothing enabled, then fixed borders and the bits 01 for one envelope.
  put(0b1000001, 7);
  EXPECT_FALSE(read());
  EXPECT_TRUE(ps_.start);
  EXPECT_EQ(ps_.numEnv, 1);
  put(0b1000000, 7);
  EXPECT_FALSE(read());
  EXPECT_FALSE(ps_.start);  // no envelopes

  // A mode that is not there stays one for later payloads.
  put(0b11110000, 8);
  EXPECT_TRUE(is(read(), errSBRData));
  // The same four bits were fine at the start of the test, and now fail only because mode 6 is
  // still in place.
  put(0, 4);
  EXPECT_TRUE(is(read(), errSBRData));
  put(0b1100100001, 10);  // 20 levels of 0
  put(0, 1 + 20);
  EXPECT_FALSE(read());
}

TEST_F(PSParse, ValuesBuildOnLimitedOnes) {
  put(0b11000, 5);  // levels of ten bands
  put(0b10000, 5);  // coherence
  put(0b010, 3);    // two envelopes
  put(0, 1);
  // -5 - 4 is limited to -7, so the next 1 gives -6 and not -8, and the last 13 gives 7.
  for (int d : {-5, -4, 1, 0, 0, 0, 0, 0, 0, 13}) code(iidDf0, d);
  put(1, 1);
  // Along time, band 0 goes from -5 to -8, limited to -7, and band 1 from -7 to -5.
  for (int d : {-3, 2, 0, 0, 0, 0, 0, 0, 0, 0}) code(iidDt0, d);
  put(0, 1);
  for (int d : {6, 2, -1, 0, 0, 0, 0, 0, 0, -7}) code(iccDf, d);
  put(1, 1);
  for (int d : {0, 0, 0, 0, 0, 0, 0, 0, 0, -1}) code(iccDt, d);
  EXPECT_FALSE(read());
  auto first = [](const PSBands& b) { return std::vector(b.begin(), b.begin() + 10); };
  EXPECT_EQ(first(ps_.iid[0]), (std::vector{-5, -7, -6, -6, -6, -6, -6, -6, -6, 7}));
  EXPECT_EQ(first(ps_.iid[1]), (std::vector{-7, -5, -6, -6, -6, -6, -6, -6, -6, 7}));
  EXPECT_EQ(first(ps_.icc[0]), (std::vector{6, 7, 6, 6, 6, 6, 6, 6, 6, 0}));
  EXPECT_EQ(first(ps_.icc[1]), (std::vector{6, 7, 6, 6, 6, 6, 6, 6, 6, 0}));
  EXPECT_EQ(ps_.lastIID, ps_.iid[1]);
}

TEST_F(PSParse, Phases) {
  // The second round adds to the phases that the first one left in ps_, so the rounds cannot
  // change places.
  for (int time : {0, 1}) {
    put(0b10010, 5);  // only extensions
    put(0b01, 2);     // one envelope
    put(time ? 15 : 5, 4);
    if (time) put(10, 8);  // 25 bytes
    const size_t start = w_.position();
    put(0b001, 3);
    put(time, 1);
    // Along frequency a 6 and four zeros make 6 in all five bands. Along time 6 + 3 is 9, which
    // wraps to 1.
    for (int b = 0; b < 5; b++) code(time ? ipdDt : ipdDf, time ? 3 : b ? 0 : 6);
    put(0, 1);
    // Each band adds 1 to the one below it, so the fifth has 5.
    for (int b = 0; b < 5; b++) code(opdDf, 1);
    put(0, 1);
    put(1, 2);  // an extension that nobody knows, and then nothing is read
    while (w_.position() < start + (time ? 200 : 40)) put(0, 1);
    EXPECT_FALSE(read());
    EXPECT_TRUE(ps_.enableIPD);
    EXPECT_EQ(ps_.ipd[0][4], time ? 1 : 6);
    EXPECT_EQ(ps_.opd[0][4], 5);
  }
}

TEST_F(PSParse, CutValues) {
  // The data ends after the bit for borders of their own. That kind has at least one envelope, so
  // levels are due that are not there.
  put(0b11010001, 8);
  EXPECT_TRUE(is(read(), errBits));
  EXPECT_FALSE(ps_.have);
}

}  // namespace
}  // namespace zoruduzo::aac::sbr
