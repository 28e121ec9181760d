#ifndef LUMET_UPDATER_PRIVILEGED_HELPER_HELPER_MAIN_H_
#define LUMET_UPDATER_PRIVILEGED_HELPER_HELPER_MAIN_H_

namespace updater {

// The main function of the privileged helper. This program lets a browser install the updater of
// the System scope, although an ordinary user runs the browser. The helper runs as root, and is
// meant to be used once:
//
// 1. An administrator installs the helper. systemd starts it as soon as a process connects to its
//    port. Root can also start it by hand.
// 2. A browser asks for the setup (client.h), and the helper carries it out (system_setup.h). The
//    browser must be signed by the same team as the helper. Several requests are carried out one
//    after the other. If no request comes, the helper keeps running.
// 3. One second after its last answer, the helper accepts no more browsers. It deletes its systemd
//    units, its program and the program's signature file, and returns 0.
//
// Returns 1 and deletes nothing if the helper can't publish its port, for example because another
// helper is running.
int HelperMain(int argc, const char* const* argv);

}  // namespace updater

#endif  // LUMET_UPDATER_PRIVILEGED_HELPER_HELPER_MAIN_H_
