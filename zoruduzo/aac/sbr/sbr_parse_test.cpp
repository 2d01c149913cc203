/*
 * Checks the reader of Spectral Band Replication payloads bit by bit. Grids are written by hand,
 * field by field, and go straight to `readSBRGrid`; the other tests take payloads mostly from a
 * `PayloadWriter` and pass them through `SbrElem::read`. An `SbrElem` is kept over several calls
 * there, since the point is what one payload leaves behind for the next: the header, the tables
 * built from it, and the count `have`. An error converts to true, so `ASSERT_FALSE(read(...))`
 * means that the payload was accepted.
 */
#include "zoruduzo/aac/sbr/sbr_parse.h"

#include "zoruduzo/aac/sbr/payload_test.h"
#include "zoruduzo/aac/sbr/sbr.h"

namespace zoruduzo::aac::sbr {
namespace {

// Fields as pairs of a value and its bits.
using Fields = std::vector<std::pair<int, int>>;
void put(base::HighBitWriter& w, const Fields& fields) {
  for (auto [value, bits] : fields) w.put(value, bits);
}

// The accepted cases write exactly the bits that a grid takes, so that the reader's final position
// can be checked too. The refused ones break off or go wrong in a grid that does not fit: too many
// envelopes, borders out of order, or an attack placed before the unit.
TEST(SBRParse, Grids) {
  const struct {
    const char* what;
    Fields fields;
    std::vector<int> tE, tQ;  // none: refused
    int lA = -1;
  } cases[] = {
      {"one envelope", {{0, 2}, {0, 2}, {1, 1}}, {0, 16}, {0, 16}},
      {"four envelopes", {{0, 2}, {2, 2}, {1, 1}}, {0, 4, 8, 12, 16}, {0, 8, 16}},
      {"eight envelopes", {{0, 2}, {3, 2}, {1, 1}}, {}, {}},
      {"a late end", {{1, 2}, {2, 2}, {1, 2}, {1, 2}, {1, 2}, {0, 2}}, {0, 14, 18}, {0, 14, 18}, 2},
      {"a late start", {{2, 2}, {3, 2}, {1, 2}, {2, 2}, {2, 2}, {0, 2}}, {3, 9, 16}, {3, 9, 16}, 1},
      {"six envelopes", {{3, 2}, {0, 2}, {0, 2}, {3, 2}, {2, 2}}, {}, {}},
      {"envelopes that overlap", {{3, 2}, {0, 2}, {0, 2}, {2, 2}, {2, 2}, {255, 8}}, {}, {}},
      {"an attack beyond the start", {{1, 2}, {0, 2}, {3, 2}, {0, 6}, {7, 3}, {0, 4}}, {}, {}},
  };
  for (const auto& c : cases) {
    base::HighBitWriter w;
    put(w, c.fields);
    // The count of bits written, before `take` hands over whole bytes: 2 + 2 + 1 = 5 for "one
    // envelope".
    const size_t bits = w.position();
    const Bytes bytes = w.take();
    base::HighBitReader r(bytes);
    auto g = readSBRGrid(r, true);
    // An empty `tE` marks a case that must be refused. The assertion also ends the test before `g`
    // could be used without a value.
    ASSERT_EQ(bool(g), !c.tE.empty()) << c.what;
    if (!g) {
      EXPECT_TRUE(is(g.err(), errSBRData));
      continue;
    }
    EXPECT_EQ(r.position(), bits) << c.what;
    // There is one border more than there are envelopes, since the last is the end. The array has
    // a fixed size, so only its first `numEnv + 1` entries are compared: 0, 14, 18 for two
    // envelopes.
    EXPECT_EQ(std::vector(g->tE.begin(), g->tE.begin() + g->numEnv + 1), c.tE) << c.what;
    EXPECT_EQ(std::vector(g->tQ.begin(), g->tQ.begin() + g->numNoise + 1), c.tQ) << c.what;
    EXPECT_EQ(g->lA, c.lA) << c.what;
    // The reader was given `ampRes` as true, yet a grid with a single envelope must come back with
    // the finer steps of 1.5 dB.
    EXPECT_EQ(g->ampRes, g->numEnv > 1) << c.what;
  }
}

// Skips the four bits that stand before what `SbrElem::read` expects. `cut` moves the end that is
// announced back by whole bytes while the bytes themselves stay in the reader.
base::Err read(SbrElem& e, const Bytes& payload, int channels, size_t cut = 0) {
  base::HighBitReader r(payload);
  r.skip(4);
  return e.read(r, false, channels, 44100, 8 * (payload.size() - cut));
}

TEST(SBRParse, HeadersHoldUntilTheNext) {
  Plan plan{.channels = 2, .hdr = {.startFreq = 5, .stopFreq = 9}};
  PayloadWriter writer(plan, 44100, 1);
  const Bytes first = writer.next(), second = writer.next();
  SbrElem e;
  // The second payload has no header and comes first here. That is no error, but the element
  // cannot use its data.
  ASSERT_FALSE(read(e, second, 2));
  EXPECT_EQ(e.have, 0);  // nobody knows what it means
  ASSERT_FALSE(read(e, first, 2));
  ASSERT_FALSE(read(e, second, 2));
  EXPECT_EQ(e.have, 2);
  EXPECT_TRUE(e.reset);

  // Only the limiter changes.
  e.reset = false;
  // `reset` was cleared by hand, as a user of the data would do it. A new limiter setting has to
  // rebuild `lim`, here to one band from 14 to 47, without raising `reset` again.
  plan.hdr.limiterBands = 0;
  writer.change(plan);
  ASSERT_FALSE(read(e, writer.next(), 2));
  EXPECT_FALSE(e.reset);
  EXPECT_EQ(e.freq->lim, (std::vector{14, 47}));

  // A header without tables leaves the old one.
  base::HighBitWriter w;
  // The first four bits are those that `read` skips. The header that follows names start frequency
  // 15 and stop frequency 0, which give no usable tables, so the 5 from before must survive.
  // `have` was 2 and must fall to 0.
  put(w, {{13, 4}, {1, 1}, {0, 1}, {15, 4}, {0, 4}, {0, 3}, {0, 4}, {0, 32}});
  EXPECT_TRUE(is(read(e, w.take(), 2), errSBRData));
  EXPECT_EQ(e.hdr.startFreq, 5);
  EXPECT_EQ(e.have, 0);
}

TEST(SBRParse, APayloadThatIsCutLeavesNothing) {
  PayloadWriter writer({.channels = 2, .hdr = {.startFreq = 5, .stopFreq = 9}, .sines = 0.5}, 44100,
                       1);
  const Bytes whole = writer.next();
  SbrElem e;
  ASSERT_FALSE(read(e, whole, 2));
  // The same element serves for every length, so its header is already known and `have` must be 0
  // by the failure itself, not for want of a header.
  for (size_t size = 5; size < whole.size(); size++) {
    EXPECT_TRUE(is(read(e, Bytes(whole.begin(), whole.begin() + size), 2), errBits)) << size;
    EXPECT_EQ(e.have, 0);
  }
  // Here no byte is missing from the reader, so only the check against `end` can notice that the
  // payload is too long.
  EXPECT_TRUE(is(read(e, whole, 2, 1), errBits));  // it reaches into the next element
}

// What Parametric Stereo is for one channel means nothing to a pair.
TEST(SBRParse, Extensions) {
  // Both rounds write the same stereo data. For a pair it has to be passed over without an error
  // and without losing the two channels.
  for (int channels : {1, 2}) {
    Plan plan{.channels = channels, .hdr = {.startFreq = 5, .stopFreq = 9}, .iidMode = 5};
    PayloadWriter writer(plan, 44100, 1);
    SbrElem e;
    ASSERT_FALSE(read(e, writer.next(), channels));
    EXPECT_EQ(e.have, channels);
    EXPECT_EQ(e.ps.has_value(), channels == 1);
  }
}

}  // namespace
}  // namespace zoruduzo::aac::sbr
