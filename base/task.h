// Tasks: OS threads with a name.
#pragma once

#include <functional>
#include <string>
#include <thread>

namespace base {

// Thrown to end the task it is thrown in, from any depth. No catch of an error
// or a std::exception meets it.
struct TaskEnd {};

// Starts a task that runs fn; join or detach it. The first 15 bytes of the name
// are shown by debuggers and by ps.
std::thread spawn(const std::string& name, std::function<void()> fn);

}  // namespace base
