#ifndef COMPONENTS_NAMED_SYSTEM_LOCK_SCOPED_LOCK_H_
#define COMPONENTS_NAMED_SYSTEM_LOCK_SCOPED_LOCK_H_

#include <memory>
#include <string_view>
#include <utility>

#include "base/core/port_rights.h"
#include "base/core/time_delta.h"

namespace named_system_lock {

// A lock by which the processes of one user, or all those of root, exclude each other. It is held
// as long as this object exists, and never longer than its process does.
//
// There is no owner and no order among those who wait: whoever asks for a lock that he holds
// already waits like anybody else.
class ScopedLock {
 public:
  // Takes the lock with this name, or answers null if it is still taken after `timeout`. Tries at
  // least once. Blocks.
  static std::unique_ptr<ScopedLock> Create(std::string_view name, base::TimeDelta timeout);

  ~ScopedLock();

 private:
  explicit ScopedLock(base::ScopedMachReceiveRight port) : port_(std::move(port)) {}

  // Only one port at a time can be published under a name.
  base::ScopedMachReceiveRight port_;
};

}  // namespace named_system_lock

#endif  // COMPONENTS_NAMED_SYSTEM_LOCK_SCOPED_LOCK_H_
