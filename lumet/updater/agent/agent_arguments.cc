/*
 * Walks over the arguments once, remembering the last key that still waits for a value.
 */
#include "lumet/updater/agent/agent_arguments.h"

#include <string_view>

namespace updater {

AgentArguments ParseAgentArguments(std::span<const char* const> arguments) {
  AgentArguments values;
  std::string pending_key;
  for (const std::string_view argument : arguments) {
    if (argument.starts_with('-')) {
      pending_key = argument.substr(1);
      // Drops the value of an earlier occurrence, so "-b 3 -b" leaves "b" empty. A lone "-" stores
      // an empty key, which can't wait for a value.
      values[pending_key].clear();
    } else if (!pending_key.empty()) {
      values[pending_key] = argument;
      pending_key.clear();
    }
  }
  return values;
}

}  // namespace updater
