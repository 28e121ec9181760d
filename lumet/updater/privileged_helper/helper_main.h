#ifndef LUMET_UPDATER_PRIVILEGED_HELPER_HELPER_MAIN_H_
#define LUMET_UPDATER_PRIVILEGED_HELPER_HELPER_MAIN_H_

namespace updater {

// The privileged helper, with which a browser that an ordinary user runs gets the System scope's
// updater. It runs as root, and is meant to be used once:
//
// 1. An administrator installs it. systemd starts it when somebody calls its port, or root by hand.
// 2. A browser that is signed like the helper asks for the setup: see client.h and system_setup.h.
//    Requests are carried out one after the other. Until the first comes, the helper stays.
// 3. A second after its last answer it takes no more callers, removes its job, its program and its
//    seal, and answers 0.
//
// Answers 1, and removes nothing, if it can't have its port.
int HelperMain(int argc, const char* const* argv);

}  // namespace updater

#endif  // LUMET_UPDATER_PRIVILEGED_HELPER_HELPER_MAIN_H_
