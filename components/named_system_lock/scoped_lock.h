#ifndef COMPONENTS_NAMED_SYSTEM_LOCK_SCOPED_LOCK_H_
#define COMPONENTS_NAMED_SYSTEM_LOCK_SCOPED_LOCK_H_

#include <memory>
#include <optional>
#include <string_view>
#include <utility>
#include <vector>

#include "base/core/port_rights.h"
#include "base/core/time_delta.h"
#include "base/functional/callback.h"
#include "base/process/dispatch_source.h"
#include "platform/ports/bootstrap.h"

namespace named_system_lock {

// A lock by which the processes of one user, or all those of root, exclude each other. It is held
// as long as this object exists, and never longer than its process does.
//
// There is no owner and no order among those who wait: whoever holds a lock and asks for it again
// waits like anybody else. But the holder can hear that somebody waits, and leave.
class ScopedLock {
 public:
  // Takes the lock with this name, or answers null if it is still taken after `timeout`. Tries at
  // least once. Blocks.
  static std::unique_ptr<ScopedLock> Create(std::string_view name, base::TimeDelta timeout);

  ~ScopedLock();

  // Has `on_wanted` run, on a thread of its own, once another process waits for the lock, or if one
  // does so already. Other users can neither have the lock nor be heard. Call this once.
  void NotifyWhenWanted(base::OnceClosure on_wanted);

 private:
  explicit ScopedLock(base::ScopedMachReceiveRight port) : port_(std::move(port)) {}

  void TakeCall();

  // Only one port at a time can be published under a name. Whoever waits for the lock calls it.
  base::ScopedMachReceiveRight port_;
  // Kept, since they learn by the end of their call that the lock is free.
  std::vector<platform::BootstrapClient> waiting_;
  base::OnceClosure on_wanted_;
  std::optional<base::DispatchSourceMach> source_;
};

}  // namespace named_system_lock

#endif  // COMPONENTS_NAMED_SYSTEM_LOCK_SCOPED_LOCK_H_
