#ifndef BASE_SYNCHRONIZATION_CONDITION_VARIABLE_H_
#define BASE_SYNCHRONIZATION_CONDITION_VARIABLE_H_

#include <pthread.h>

#include "base/core/location.h"
#include "base/core/lock.h"

namespace base {

// Lets threads wait until something that a lock guards has changed:
//
//   AutoLock hold(lock_);
//   while (queue_.empty()) not_empty_.Wait();
class ConditionVariable {
 public:
  // `lock` lives longer than this.
  explicit ConditionVariable(Lock* lock) : lock_(*lock) {}
  ConditionVariable(const ConditionVariable&) = delete;
  ConditionVariable& operator=(const ConditionVariable&) = delete;

  // Lets go of the lock, which the caller must hold, while it waits. May return without a signal.
  void Wait(const Location& from_here = Location::Current());

  // Wakes one waiter, or all. The lock need not be held.
  void Signal();
  void Broadcast();

 private:
  pthread_cond_t condition_ = PTHREAD_COND_INITIALIZER;
  Lock& lock_;
};

}  // namespace base

#endif  // BASE_SYNCHRONIZATION_CONDITION_VARIABLE_H_
