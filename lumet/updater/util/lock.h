#ifndef LUMET_UPDATER_UTIL_LOCK_H_
#define LUMET_UPDATER_UTIL_LOCK_H_

#include <memory>
#include <string_view>

#include "base/core/time_delta.h"
#include "components/named_system_lock/scoped_lock.h"
#include "lumet/updater/util/scope.h"

namespace updater {

// Takes the lock called `name`, which all versions of the scope's updater share. Blocks for up to
// `timeout`, and returns null if another process still holds the lock then. Returns null at once if
// no lock can be created.
std::unique_ptr<named_system_lock::ScopedLock> CreateScopedLock(std::string_view name,
                                                                UpdaterScope scope,
                                                                base::TimeDelta timeout);

}  // namespace updater

#endif  // LUMET_UPDATER_UTIL_LOCK_H_
