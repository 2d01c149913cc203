#include "base/task.h"

#include <pthread.h>

namespace base {

std::thread spawn(const std::string& name, std::function<void()> fn) {
  return std::thread([name = name.substr(0, 15), fn = std::move(fn)]() mutable {
    pthread_setname_np(pthread_self(), name.c_str());
    try {
      fn();
    } catch (const TaskEnd&) {
    }
  });
}

}  // namespace base
