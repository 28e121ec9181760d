#ifndef LUMET_UPDATER_AGENT_AGENT_ARGUMENTS_H_
#define LUMET_UPDATER_AGENT_AGENT_ARGUMENTS_H_

#include <map>
#include <span>
#include <string>

namespace updater {

// The legacy agent's command line, "-key value -key value". The keys are stored without the dash.
using AgentArguments = std::map<std::string, std::string>;

// Reads the arguments that follow the name of the program. The value of a key is the next argument,
// unless that is a key itself; then the value is empty. If a key is repeated, its last value
// counts. All other arguments are ignored.
AgentArguments ParseAgentArguments(std::span<const char* const> arguments);

}  // namespace updater

#endif  // LUMET_UPDATER_AGENT_AGENT_ARGUMENTS_H_
