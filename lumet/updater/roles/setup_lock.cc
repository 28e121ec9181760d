#include "lumet/updater/roles/setup_lock.h"

#include "base/diagnostics/logging.h"
#include "lumet/updater/roles/exit_codes.h"
#include "lumet/updater/util/lock.h"
#include "lumet/updater/util/version.h"

namespace updater {

int SetupLock::Acquire(UpdaterScope scope) {
  lock_ = CreateScopedLock("{534603E1-ADFA-49A3-94F3-02E45E15A331}." + GetUpdaterVersion(), scope,
                           base::Seconds(5));
  if (lock_) return 0;
  VLOG(0) << "Failed to acquire setup mutex; shutting down.";
  return kErrorNoSetupLock;
}

}  // namespace updater
