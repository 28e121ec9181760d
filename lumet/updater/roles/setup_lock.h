#ifndef LUMET_UPDATER_ROLES_SETUP_LOCK_H_
#define LUMET_UPDATER_ROLES_SETUP_LOCK_H_

#include <memory>

#include "components/named_system_lock/scoped_lock.h"
#include "lumet/updater/util/scope.h"

namespace updater {

// The right to install or remove this version in a scope. A role that needs the global prefs as
// well takes this first.
class SetupLock {
 public:
  // Blocks for up to five seconds. Answers 0, or else the role's exit code, whose reason is logged:
  // 75 when another process has the lock.
  [[nodiscard]] int Acquire(UpdaterScope scope);

 private:
  std::unique_ptr<named_system_lock::ScopedLock> lock_;
};

}  // namespace updater

#endif  // LUMET_UPDATER_ROLES_SETUP_LOCK_H_
