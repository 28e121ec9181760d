#ifndef LUMET_UPDATER_PRIVILEGED_HELPER_HELPER_MAIN_H_
#define LUMET_UPDATER_PRIVILEGED_HELPER_HELPER_MAIN_H_

namespace updater {

// The main function of the privileged helper. With this program, a browser that an ordinary user
// runs can have the updater of the System scope installed. The helper runs as root, and is meant to
// be used once:
//
// 1. An administrator installs it. systemd starts it as soon as a process connects to its port;
//    root can also start it by hand.
// 2. A browser that the helper's own team has signed asks for the setup (client.h), and the helper
//    carries it out (system_setup.h). Several requests are carried out one after the other. If no
//    request comes, the helper keeps running.
// 3. One second after its last answer, the helper accepts no more browsers, deletes its systemd
//    units, its program and its seal, and returns 0.
//
// Returns 1 and deletes nothing if the helper can't have its port, for example because another
// helper runs.
int HelperMain(int argc, const char* const* argv);

}  // namespace updater

#endif  // LUMET_UPDATER_PRIVILEGED_HELPER_HELPER_MAIN_H_
