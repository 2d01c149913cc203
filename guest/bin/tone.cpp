// tone hertz seconds: plays a sine.

#include "guest/lib/io.h"

// By its series, which is quick for less than half a turn.
static double cosine(double x) {
  double sum = 1, term = 1;
  for (int n = 1; n < 24; n += 2) sum += term *= -x * x / (n * (n + 1));
  return sum;
}

int main(int argc, char** argv) {
  Args args(argc, argv, "", "hertz seconds");
  if (args.names.size() != 2) args.misused();
  constexpr int Rate = 44100;
  int hertz = number(args.names[0]);
  int64_t ms = thousandths(args.names[1]);
  if (ms < 0) args.misused();
  if (hertz <= 0 || hertz >= Rate / 2) fail("a tone has 1 to ", Rate / 2 - 1, " hertz");
  int audio = open("#A/audio", OWRITE);
  if (audio < 0) fail(errstr());

  // Each sample follows from the two before it.
  double turn = cosine(2 * 3.14159265358979 * hertz / Rate);
  double last = 0, now = 10000 * __builtin_sqrt(1 - turn * turn);
  for (int64_t left = ms * Rate / 1000; left > 0;) {
    int16_t samples[2048];  // left and right in turn
    int n = 0;
    for (; n < 2048 && left > 0; left--) {
      samples[n++] = int16_t(last);
      samples[n++] = int16_t(last);
      double next = 2 * turn * now - last;
      last = now;
      now = next;
    }
    write(audio, {reinterpret_cast<char*>(samples), size_t(n) * 2});
  }
}
