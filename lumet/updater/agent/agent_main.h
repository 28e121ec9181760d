#ifndef LUMET_UPDATER_AGENT_AGENT_MAIN_H_
#define LUMET_UPDATER_AGENT_AGENT_MAIN_H_

namespace updater {

// The main function of `VordellAgent`. It replaces the agent of the legacy updater, which some
// programs still call. This command line has an application updated:
//
//   VordellAgent -productIDToUpdate ID -printResults YES -userInitiated YES
//
// If the application is registered in the System scope, the machine's updater updates it, and
// otherwise the user's updater. Then the agent prints two lines, and returns 0 for "YES" and 1 for
// "NO":
//
//   updateCheckSuccessful_=YES
//   successfulInstallCount_=1
//
// With any other command line, the agent starts the hourly job's work in both scopes, and returns 0
// without waiting for it.
int AgentMain(int argc, const char* const* argv);

}  // namespace updater

#endif  // LUMET_UPDATER_AGENT_AGENT_MAIN_H_
