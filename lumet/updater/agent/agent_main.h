#ifndef LUMET_UPDATER_AGENT_AGENT_MAIN_H_
#define LUMET_UPDATER_AGENT_AGENT_MAIN_H_

namespace updater {

// `VordellAgent`, for those who still call the legacy updater's agent.
//
//   VordellAgent -productIDToUpdate ID -printResults YES -userInitiated YES
//
// has the product updated: by the System scope's updater if it is registered there, and otherwise
// by the user's. It prints two lines, and answers 0 for "YES" and 1 for "NO":
//
//   updateCheckSuccessful_=YES
//   successfulInstallCount_=1
//
// Any other command line wakes the updaters of both scopes, doesn't wait for them, and answers 0.
int AgentMain(int argc, const char* const* argv);

}  // namespace updater

#endif  // LUMET_UPDATER_AGENT_AGENT_MAIN_H_
