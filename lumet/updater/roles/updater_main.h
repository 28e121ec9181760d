#ifndef LUMET_UPDATER_ROLES_UPDATER_MAIN_H_
#define LUMET_UPDATER_ROLES_UPDATER_MAIN_H_

#include <span>

#include "lumet/updater/app/app.h"

namespace updater {

// A role of the program, which runs when the command line has its switch.
struct Role {
  const char* switch_name;
  base::scoped_refptr<App> (*make)();
  // What must happen while the process has a single thread, if anything. Anything but 0 is the exit
  // code, and then the role isn't made.
  int (*before_threads)() = nullptr;
  // Makes a second role, or null, to run after the first has ended with 0.
  base::scoped_refptr<App> (*make_next)() = nullptr;
  // Whoever may not serve the scope (`WrongUser`) is turned away with 42, unless everybody may run
  // the role, or it deals with them itself.
  bool is_for_everybody = false;
};

// The main function of the updater's program, whatever its role: the only thing that `main` calls.
// Sets the process up, runs the role, takes everything down again and returns the exit code: the
// role's own, or 9 when the command line names none.
//
// `test_roles` are tried before the program's own. Only programs that are never installed have any.
int UpdaterMain(int argc, const char* const* argv, std::span<const Role> test_roles = {});

}  // namespace updater

#endif  // LUMET_UPDATER_ROLES_UPDATER_MAIN_H_
