#ifndef BASE_SYNCHRONIZATION_CONDITION_VARIABLE_H_
#define BASE_SYNCHRONIZATION_CONDITION_VARIABLE_H_

#include <pthread.h>

#include "base/core/location.h"
#include "base/core/lock.h"

namespace base {

// Lets a thread wait until other threads have changed something that a lock guards:
//
//   AutoLock hold(lock_);
//   while (queue_.empty()) not_empty_.Wait();
class ConditionVariable {
 public:
  // `lock` must outlive this object.
  explicit ConditionVariable(Lock* lock) : lock_(*lock) {}
  ConditionVariable(const ConditionVariable&) = delete;
  ConditionVariable& operator=(const ConditionVariable&) = delete;

  // Waits for `Signal` or `Broadcast`. The caller must hold the lock, which is released while this
  // function waits. The function may also return without a signal.
  void Wait(const Location& from_here = Location::Current());

  // `Signal` wakes one waiting thread, `Broadcast` wakes all of them. The caller needn't hold the
  // lock.
  void Signal();
  void Broadcast();

 private:
  pthread_cond_t condition_ = PTHREAD_COND_INITIALIZER;
  Lock& lock_;
};

}  // namespace base

#endif  // BASE_SYNCHRONIZATION_CONDITION_VARIABLE_H_
