// chmod mode file...: sets permissions, three octal digits.

#include "base/words.h"
#include "guest/lib/io.h"

int main(int argc, char** argv) {
  Args args(argc, argv, "", "mode file...");
  auto mode = base::number<uint32_t>(args.names.empty() ? "" : args.names[0], 8);
  if (!mode || *mode > 0777) args.misused();
  int failed = 0;
  for (size_t i = 1; i < args.names.size(); i++) {
    fcall::Dir change = nochange();
    auto now = stat(args.names[i]);
    if (now) change.Mode = (now->Mode & ~0777u) | *mode;
    if (!now || !wstat(args.names[i], change)) {
      warn(errstr());
      failed = 1;
    }
  }
  return failed;
}
