#ifndef LUMET_UPDATER_AGENT_AGENT_MAIN_H_
#define LUMET_UPDATER_AGENT_AGENT_MAIN_H_

namespace updater {

// The main function of `VordellAgent`. It replaces the agent of the legacy updater, which some
// programs still call. With this command line, the agent updates one application:
//
//   VordellAgent -productIDToUpdate ID -printResults YES -userInitiated YES
//
// If the application is registered in the System scope, the agent calls the machine's updater, and
// otherwise the user's updater. Then it prints two lines, and returns 0:
//
//   updateCheckSuccessful_=YES
//   successfulInstallCount_=1
//
// If the check or the installation has failed, the first line says "NO", and the agent returns 1.
//
// With any other command line, the agent starts the work of the hourly job in both scopes, and
// returns 0 without waiting for it.
int AgentMain(int argc, const char* const* argv);

}  // namespace updater

#endif  // LUMET_UPDATER_AGENT_AGENT_MAIN_H_
