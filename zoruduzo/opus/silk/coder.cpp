// A frame must end within its bits, and nobody knows what it takes before its pulses are written.
// So it is quantised and written up to seven times, louder or quieter: larger gains make fewer
// pulses, and near the limit bits fall about as gains rise. Between a trial that fitted and one
// that did not, the next is set in proportion. Gains come in steps, so different factors may mean
// the same trial, which is not repeated.
//
// When none fits, the frame keeps the gain of the one before and has no pulses. The quantiser then
// goes on from what a decoder makes of that.

#include <optional>

#include "zoruduzo/opus/silk/encoding.h"

namespace zoruduzo::opus {
namespace {

constexpr int lastTrial = 6;

// What identifies the gains of a trial.
int32_t gainsID(const silkChanEnc& s) {
  int32_t id = 0;
  for (int k = 0; k < s.nbSubfr; k++) id = add32(s.indices.gains[k], shl32(id, 8));
  return id;
}

// One frame on its way through the trials.
class Trials {
 public:
  Trials(silkChanEnc& coder, ecEnc& ec, bool active, int cond)
      : s_(coder),
        ec_(ec),
        active_(active),
        cond_(cond),
        ctl_(s_.analyse(active ? silkUnvoiced : silkInactive, cond)),
        start_{ec, s_.nsq, s_.indices.seed, s_.ecPrevLagIndex, s_.ecPrevSignalType} {
    s_.x16(x16_);
  }

  void run(int maxBits, bool exact);
  bool replaced() const { return replaced_; }

 private:
  struct Limit {  // the trials nearest to maxBits from either side
    bool found = false;
    int32_t id = -1;
    int bits = 0;
    int32_t factor = 0;
  };
  struct Start {
    ecEnc ec;
    silkNSQ nsq;
    int8_t seed;
    int16_t prevLagIndex;
    int prevSignalType;
  };
  struct Result {
    ecEnc ec;
    silkNSQ nsq;
    silkIndices indices;
  };

  int write() {
    s_.ecPrevLagIndex = start_.prevLagIndex;
    s_.ecPrevSignalType = start_.prevSignalType;
    writeFrame(ec_, s_, pulses_, active_, cond_);
    return ec_.tell();
  }
  int writeNothing();
  void setGains();

  silkChanEnc& s_;
  ecEnc& ec_;
  const bool active_;
  const int cond_;
  silkFrameCtl ctl_;
  const Start start_;
  int16_t x16_[silkMaxFrame];
  int8_t pulses_[silkMaxFrame];
  bool replaced_ = false;

  int32_t factor_ = 256;  // of the gains, Q8
};

int Trials::writeNothing() {
  std::fill_n(s_.indices.gains, s_.nbSubfr, int8_t(4));
  if (cond_ != codeConditionally) s_.indices.gains[0] = int8_t(s_.lastGainIndex);
  std::fill_n(pulses_, s_.frameLength, int8_t(0));
  replaced_ = true;
  return write();
}

void Trials::setGains() {
  int32_t gQ16[4];
  for (int k = 0; k < s_.nbSubfr; k++)
    gQ16[k] = lshiftSat32(smulwb(ctl_.gainsUnqQ16[k], factor_), 8);
  s_.setGains(ctl_, gQ16, cond_);
}

void Trials::run(int maxBits, bool exact) {
  // Bits that may stay unused. Their number is partly chance, so each trial is content with less.
  auto margin = [&, own = maxBits - start_.ec.tell()](int trial) {
    return exact ? 5 + trial * own / 40 : maxBits / 4;
  };
  Limit lower, upper;
  std::optional<Result> fits;
  for (int trial = 0;; trial++) {
    const int32_t id = gainsID(s_);
    int bits;
    if (lower.found && id == lower.id) {
      bits = lower.bits;
    } else if (upper.found && id == upper.id) {
      bits = upper.bits;
    } else {
      if (trial > 0) {
        ec_ = start_.ec;
        s_.nsq = start_.nsq;
        s_.indices.seed = start_.seed;
      }
      s_.indices.seed = int8_t(s_.nsq.delDec(s_.makeNsqControl(ctl_), x16_, pulses_));
      bits = write();
      if (trial == lastTrial && !lower.found && bits > maxBits) {
        ec_ = start_.ec;
        bits = writeNothing();
      }
      if (!exact && trial == 0 && bits <= maxBits) return;
    }

    const bool enough = bits <= maxBits && bits >= maxBits - margin(trial);
    if (trial == lastTrial || enough) {
      if (lower.found && (id == lower.id || bits > maxBits)) {
        ec_ = fits->ec;
        s_.nsq = fits->nsq;
        s_.indices = fits->indices;
      }
      return;
    }

    if (bits > maxBits) {
      if (!lower.found && trial >= 2) {
        // More gain alone won't do: bits become dearer.
        ctl_.lambda = std::max(1.5 * ctl_.lambda, 1.5);
        s_.indices.quantOffset = 0;
        upper = {};
      } else {
        upper = {true, id, bits, factor_};
      }
    } else {
      if (!lower.found || id != lower.id) fits.emplace(ec_, s_.nsq, s_.indices);
      lower = {true, id, bits, factor_};
    }

    if (lower.found && upper.found) {
      const int32_t range = upper.factor - lower.factor, quarter = range >> 2;
      factor_ = lower.factor + (maxBits - lower.bits) * range / (upper.bits - lower.bits);
      if (factor_ > lower.factor + quarter)
        factor_ = lower.factor + quarter;
      else if (factor_ < upper.factor - quarter)
        factor_ = upper.factor - quarter;
    } else if (bits > maxBits) {
      // A frame with too much gain is noisy, but one without pulses is silent, and the next one has
      // nothing to go on from. So the last trial goes further than all others. Those before it aim
      // below the limit, as bits become dearer unless one fits soon.
      const int next = factor_ * bits / std::max(maxBits * 7 / 8, 1);
      factor_ = trial + 1 == lastTrial ? 2048 : std::min(next, 1024);
    } else {
      factor_ = std::max(factor_ * bits / maxBits, 64);
    }
    setGains();
  }
}

}  // namespace

void silkChanEnc::codeFrame(ecEnc& ec, bool active, int cond, int rate, int maxBits, bool exact) {
  controlSNR(rate);
  Trials trials(*this, ec, active, cond);
  trials.run(maxBits, exact);

  silkControl heard;
  decodeParameters(heard, cond);
  if (trials.replaced()) {
    const int32_t pulses[silkMaxFrame] = {};
    int16_t xq[silkMaxFrame];
    decodeCore(heard, xq, pulses);
    decoded(heard, xq);
    std::copy_n(outBuf, ltpMemLength, nsq.xq);
    std::copy_n(sLPCQ14Buf, 16, nsq.sLPCQ14);
    nsq.prevGainQ16 = prevGainQ16;
    nsq.lagPrev = lagPrev;
  } else {
    // The quantiser has made the decoder's sound already.
    std::copy_n(nsq.sLPCQ14, 16, sLPCQ14Buf);
    prevGainQ16 = nsq.prevGainQ16;
    decoded(heard, nsq.xq + ltpMemLength - frameLength);
  }
}

}  // namespace zoruduzo::opus
