/*
 * Joins the bundle ID, `name` and the scope into the lock's name, without separators. The scope
 * keeps User and System updaters from blocking each other.
 */
#include "lumet/updater/util/lock.h"

#include <string>

#include "lumet/updater/util/paths.h"

namespace updater {

std::unique_ptr<named_system_lock::ScopedLock> CreateScopedLock(std::string_view name,
                                                                UpdaterScope scope,
                                                                base::TimeDelta timeout) {
  return named_system_lock::ScopedLock::Create(
      kUpdaterBundleId + std::string(name) + ToString(scope) + ".lock", timeout);
}

}  // namespace updater
