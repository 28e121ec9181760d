/*
 * Derives the scope from the command line, and checks that the effective user fits it.
 */
#include "lumet/updater/util/scope.h"

#include <unistd.h>

#include "base/diagnostics/command_line.h"

namespace updater {

UpdaterScope GetUpdaterScope() {
  return base::CommandLine::ForCurrentProcess()->HasSwitch(kSystemSwitch) ? UpdaterScope::kSystem
                                                                          : UpdaterScope::kUser;
}

bool WrongUser(UpdaterScope scope) {
  // The effective user decides, not the one who logged in.
  const bool is_root = geteuid() == 0;
  return is_root != (scope == UpdaterScope::kSystem);
}

}  // namespace updater
