#ifndef LUMET_UPDATER_AGENT_AGENT_ARGUMENTS_H_
#define LUMET_UPDATER_AGENT_AGENT_ARGUMENTS_H_

#include <map>
#include <span>
#include <string>

namespace updater {

// The legacy agent's command line, "-key value -key value", by keys without their dash.
using AgentArguments = std::map<std::string, std::string>;

// `arguments` are those after the program's name. A key without a value has an empty one, of a
// repeated key the last counts, and what is neither a key nor the word after one is ignored.
AgentArguments ParseAgentArguments(std::span<const char* const> arguments);

}  // namespace updater

#endif  // LUMET_UPDATER_AGENT_AGENT_ARGUMENTS_H_
