#ifndef LUMET_UPDATER_ROLES_UPDATER_MAIN_H_
#define LUMET_UPDATER_ROLES_UPDATER_MAIN_H_

#include <span>

#include "lumet/updater/app/app.h"

namespace updater {

// What a process of the updater does, for example install a version or serve clients. All roles are
// in the same program. A switch on its command line selects one.
struct Role {
  const char* switch_name;
  // Creates the role.
  base::scoped_refptr<App> (*make)();
  // Called before the role is created, while the process has a single thread. If it doesn't return
  // 0, the process ends with that exit code. May be null.
  int (*before_threads)() = nullptr;
  // Creates a second role, which runs if the first one has ended with 0. If the pointer is null or
  // the function returns null, there is no second role.
  base::scoped_refptr<App> (*make_next)() = nullptr;
  // If this is false, a process that runs as the wrong user for its scope (see `WrongUser`) ends
  // with 42.
  bool skips_user_check = false;
};

// The main function of the updater's program, for all its roles. It goes through these steps:
//
// 1. In the System scope, `ReclaimFolders` makes sure that only root can change the updater's
//    folders.
// 2. The install directory is created if necessary, and the log and the event history are opened.
// 3. In the System scope, installed versions that other users could have changed are repaired or
//    deleted. If that fails, the process ends with a `SetupError`.
// 4. With the switch "test", the process ends here with 0. That only shows that the program can
//    run.
// 5. A second process starts, which writes a report if this one crashes.
// 6. The role that the command line selects is created, and runs until it shuts down. It has a
//    thread pool and IPC.
//
// Returns the exit code of the role, or 9 if the command line selects none. The start and the end
// of the process, with its command line and exit code, are recorded in the event history.
//
// `test_roles` are additional roles, and take precedence over the program's own. Only test
// programs, which are never installed, have any.
int UpdaterMain(int argc, const char* const* argv, std::span<const Role> test_roles = {});

}  // namespace updater

#endif  // LUMET_UPDATER_ROLES_UPDATER_MAIN_H_
