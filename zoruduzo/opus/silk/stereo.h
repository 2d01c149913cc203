// Left and right become mid and side. Most of the side is predicted from the mid, with one weight
// for its low and one for its high part, and only the rest is coded.
#pragma once

#include "zoruduzo/opus/silk/channel.h"

namespace zoruduzo::opus {

struct stereoIx {
  int8_t ix[2][3] = {};  // for each weight: place in the coarse step, fine step, coarse step
};

struct stereoEncState {
  int16_t predPrevQ13[2] = {};             // the weights of the frame before
  int16_t sMid[2] = {}, sSide[2] = {};     // its last samples
  int32_t midSideAmpQ0[4] = {0, 1, 0, 1};  // low mid, low rest, high mid, high rest
  int16_t smthWidthQ14 = 16384, widthPrevQ14 = 0;
  int16_t silentSideLen = 0;  // samples since the side was left out

  struct Plan {
    stereoIx ix;
    bool midOnly = false;
    int rates[2] = {};  // of mid and side, in bits a second
  };
  // x1 and x2 have frameLen + 2 samples. In: left and right from 2 on. Out: the mid, with the two
  // samples before it, and the side's rest from 1 to frameLen.
  Plan lrToMS(int16_t* x1, int16_t* x2, int totalRate, int32_t prevSpeechQ8, int fsKHz,
              int frameLen);

 private:
  // What the side is made of: parts of the mid's low and high half, and the rest at some width.
  struct Mix {
    int32_t weightsQ13[2], widthQ14;
  };
  struct Rates {
    int total, leastMid;
  };
  void midAndSide(int16_t* mid, const int16_t* right, int16_t* side, int frameLen);
  int32_t predict(const int16_t* mid, const int16_t* side, int frameLen, int32_t smoothQ16,
                  int32_t* weightsQ13);
  Mix chooseMix(Plan& plan, const int32_t* weightsQ13, int32_t restQ16, Rates rates) const;
  void holdSide(Plan& plan, int total, int fsKHz, int frameLen);
  void fadeTo(const Mix& mix, int16_t* out, const int16_t* mid, const int16_t* side, int fsKHz,
              int frameLen);
};

void stereoEncodePred(ecEnc& enc, const stereoIx& ix);

}  // namespace zoruduzo::opus
