#ifndef LUMET_UPDATER_ROLES_SETUP_LOCK_H_
#define LUMET_UPDATER_ROLES_SETUP_LOCK_H_

#include <memory>
#include <string_view>

#include "components/named_system_lock/scoped_lock.h"
#include "lumet/updater/util/scope.h"

namespace updater {

inline constexpr char kWrongUserMessage[] =
    "The current user is not compatible with the current scope.";

// The right to install or remove this version in a scope. A role that needs the global prefs as
// well takes this first.
class SetupLock {
 public:
  // Blocks for up to five seconds. Answers 0, or else the role's exit code, whose reason is logged:
  // 42 for the wrong user, with `hint` for him, and 75 when another process has the lock.
  [[nodiscard]] int Acquire(UpdaterScope scope, std::string_view hint = {});

 private:
  std::unique_ptr<named_system_lock::ScopedLock> lock_;
};

}  // namespace updater

#endif  // LUMET_UPDATER_ROLES_SETUP_LOCK_H_
