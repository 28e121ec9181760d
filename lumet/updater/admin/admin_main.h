#ifndef LUMET_UPDATER_ADMIN_ADMIN_MAIN_H_
#define LUMET_UPDATER_ADMIN_ADMIN_MAIN_H_

namespace updater {

// The main function of `vdadmin`, with which the install script of an application registers it for
// updates. admin_options.h describes the command line. `vdadmin` stores nothing itself, but calls
// the scope's update service. Returns 0 if the service has accepted the registration. Otherwise
// prints one line to standard error, and returns 1.
//
// The version may be empty in two cases: if the application is registered already, or if nothing
// exists at the path of its existence checker yet. In any other case an empty version is an error,
// although the service has stored the other values.
int AdminMain(int argc, const char* const* argv);

}  // namespace updater

#endif  // LUMET_UPDATER_ADMIN_ADMIN_MAIN_H_
