#include "pkg/screen/callq.h"

namespace screen {

void callq::push(std::function<void(Kernel&)> call) {
  std::lock_guard lock(mu_);
  if (done_) return;
  q_.push_back(std::move(call));
  cond_.notify_one();
}

void callq::run() {
  for (;;) {
    std::vector<std::function<void(Kernel&)>> batch;
    {
      std::unique_lock lock(mu_);
      cond_.wait(lock, [this] { return done_ || !q_.empty(); });
      if (done_) return;
      batch.swap(q_);
    }
    for (auto& call : batch) call(k_);
  }
}

void callq::stop() {
  std::lock_guard lock(mu_);
  done_ = true;
  cond_.notify_one();
}

void callq::Absmousetrack(int x, int y, int buttons, uint32_t msec) {
  push([=](Kernel& k) { k.Absmousetrack(x, y, buttons, msec); });
}
void callq::Kbdkey(int32_t rune, bool down) {
  push([=](Kernel& k) { k.Kbdkey(rune, down); });
}
void callq::Mousetrack(int dx, int dy, int buttons, uint32_t msec) {
  push([=](Kernel& k) { k.Mousetrack(dx, dy, buttons, msec); });
}
void callq::Screenresize(Rectangle r) {
  push([=](Kernel& k) { k.Screenresize(r); });
}

}  // namespace screen
