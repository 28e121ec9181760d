#ifndef LUMET_UPDATER_ADMIN_ADMIN_MAIN_H_
#define LUMET_UPDATER_ADMIN_ADMIN_MAIN_H_

namespace updater {

// The main function of `vdadmin`. The install script of an application calls this program to
// register the application for updates. admin_options.h describes the command line. `vdadmin`
// stores nothing itself, but calls the updater's background process, which keeps the registrations.
// Returns 0 if the background process has accepted the registration. Otherwise prints one line to
// standard error, and returns 1.
//
// The value of "--version" may be empty in two cases: if the application is registered already, or
// if nothing exists yet at the path in "--xcpath". If the version is empty in any other case,
// `vdadmin` returns 1, although the other values have been stored.
int AdminMain(int argc, const char* const* argv);

}  // namespace updater

#endif  // LUMET_UPDATER_ADMIN_ADMIN_MAIN_H_
