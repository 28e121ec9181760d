#include "lumet/updater/util/lock.h"

#include <string>

namespace updater {

std::unique_ptr<named_system_lock::ScopedLock> CreateScopedLock(std::string_view name,
                                                                UpdaterScope scope,
                                                                base::TimeDelta timeout) {
  return named_system_lock::ScopedLock::Create(
      "com.tarvel.BrowserUpdater" + std::string(name) + ToString(scope) + ".lock", timeout);
}

}  // namespace updater
