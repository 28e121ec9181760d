#ifndef LUMET_UPDATER_ADMIN_ADMIN_MAIN_H_
#define LUMET_UPDATER_ADMIN_ADMIN_MAIN_H_

namespace updater {

// The main function of `vdadmin`. The install script of an application calls this program to
// register the application for updates. admin_options.h describes the command line. `vdadmin`
// stores nothing itself, but calls the scope's update service. Returns 0 if the service has
// accepted the registration. Otherwise prints one line to standard error, and returns 1.
//
// The value of "--version" may be empty in two cases: if the application is registered already, or
// if nothing exists yet at the path in "--xcpath". In any other case `vdadmin` fails, although the
// service has stored the other values.
int AdminMain(int argc, const char* const* argv);

}  // namespace updater

#endif  // LUMET_UPDATER_ADMIN_ADMIN_MAIN_H_
