#ifndef LUMET_UPDATER_ROLES_SETUP_LOCK_H_
#define LUMET_UPDATER_ROLES_SETUP_LOCK_H_

#include <memory>

#include "components/named_system_lock/scoped_lock.h"
#include "lumet/updater/util/scope.h"

namespace updater {

// The lock that a process holds while it installs or removes this version of the updater in a
// scope. A role that also needs the global prefs takes this lock first. Otherwise two processes
// could wait for each other.
class SetupLock {
 public:
  // Waits for the lock for up to five seconds. Returns 0, or the exit code 75 with a message in the
  // log if another process still holds the lock, or if no lock can be created.
  [[nodiscard]] int Acquire(UpdaterScope scope);

 private:
  std::unique_ptr<named_system_lock::ScopedLock> lock_;
};

}  // namespace updater

#endif  // LUMET_UPDATER_ROLES_SETUP_LOCK_H_
