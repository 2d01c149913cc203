// The service of one kind that the host offers at the moment. There is one registry a kind
// in the process, behind the functions of voice.h and calls.h.
#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

namespace runtime {

// Thread-safe. Callbacks run in the order of their registration, without the lock.
template <class Service>
class HostRegistry {
 public:
  using Host = std::shared_ptr<Service>;
  using Withdrawn = std::function<void(const Host&)>;

  Host Current() {
    std::lock_guard lock(mu_);
    return h_;
  }
  void OnWithdrawn(Withdrawn callback) {
    std::lock_guard lock(mu_);
    withdraw_.push_back(std::move(callback));
  }
  void Set(Host h) {
    std::unique_lock lock(mu_);
    Host old = std::exchange(h_, h);
    if (old && old != h) tell(old, lock);
  }
  void Remove(const Host& h) {
    std::unique_lock lock(mu_);
    if (!h || h != h_) return;
    h_ = nullptr;
    tell(h, lock);
  }

 private:
  void tell(const Host& gone, std::unique_lock<std::mutex>& lock) {
    std::vector<Withdrawn> callbacks = withdraw_;
    lock.unlock();
    for (const Withdrawn& callback : callbacks) callback(gone);
  }

  std::mutex mu_;
  Host h_;
  std::vector<Withdrawn> withdraw_;
};

}  // namespace runtime
