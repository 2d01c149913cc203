// A script that plays a telephone: pushes that come in, a user who answers and hangs up, an
// application that is sent to the background. Tests give it to the host.
//
//   push alice Alice Smith x=1; wait 250; answer; mute 1; end
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/error.h"
#include "native/calls/call_text.h"

namespace game_runtime {

struct CallScriptStep {
  std::string verb;
  std::vector<std::string> arguments;
  std::string file_text;  // of a push-file

  int Number() const;  // the first argument, as far as it is one; else 0
};

base::Result<std::vector<CallScriptStep>> ParseCallScript(std::string_view script);

// Why the system refuses a call. The core is told only of the reasons that have a name here.
enum class CallRefusal { kOff = -1, kDoNotDisturb = 3, kBlocked = 4 };
std::optional<CallRefusal> CallScriptRefusal(std::string_view word);

// What the push of this step carries: an object with the uuid, unless the step says otherwise.
std::string CallScriptPushPayload(const CallScriptStep& step, const Uuid& uuid);

}  // namespace game_runtime
