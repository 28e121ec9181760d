#ifndef LUMET_UPDATER_ADMIN_ADMIN_MAIN_H_
#define LUMET_UPDATER_ADMIN_ADMIN_MAIN_H_

namespace updater {

// `vdadmin`, with which a script registers an application: see admin_options.h. It keeps nothing
// itself, and asks the scope's update service. Answers 0 when that has agreed, and otherwise 1,
// after one line on standard error.
//
// An empty version will do for an application that is registered, and for one whose existence
// checker isn't there yet. For any other the answer is 1, though the service keeps the values.
int AdminMain(int argc, const char* const* argv);

}  // namespace updater

#endif  // LUMET_UPDATER_ADMIN_ADMIN_MAIN_H_
