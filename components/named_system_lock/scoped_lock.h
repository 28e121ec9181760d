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

// A named lock that at most one process of a user can hold at a time. Every user, and also root,
// has separate locks. The lock is held as long as this object exists, and is released when its
// process dies.
//
// The lock isn't recursive: a process that holds it and calls `Create` again waits as well. Waiting
// processes get the lock in no particular order. The holder can ask to be notified when another
// process waits, and then release the lock.
class ScopedLock {
 public:
  // Acquires the lock `name`. Returns null if another process still holds it after `timeout`. Tries
  // at least once. Returns null at once if no lock can be created, for example because the file
  // system is read-only. Blocks.
  static std::unique_ptr<ScopedLock> Create(std::string_view name, base::TimeDelta timeout);

  ~ScopedLock();

  // Calls `on_wanted` on another thread as soon as another process waits for the lock. If a process
  // is already waiting, calls `on_wanted` at once. Processes of other users can neither acquire the
  // lock nor cause this call. May be called only once.
  void NotifyWhenWanted(base::OnceClosure on_wanted);

 private:
  explicit ScopedLock(base::ScopedMachReceiveRight port) : port_(std::move(port)) {}

  void TakeCall();

  // The port that is published under the lock's name. A name can belong to only one port at a time,
  // and processes that wait for the lock connect to this port.
  base::ScopedMachReceiveRight port_;
  // The connections of the processes that wait for the lock. They are closed when the lock is
  // released, so that the waiting processes try again.
  std::vector<platform::BootstrapClient> waiting_;
  base::OnceClosure on_wanted_;
  std::optional<base::DispatchSourceMach> source_;
};

}  // namespace named_system_lock

#endif  // COMPONENTS_NAMED_SYSTEM_LOCK_SCOPED_LOCK_H_
