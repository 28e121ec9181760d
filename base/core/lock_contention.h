#ifndef BASE_CORE_LOCK_CONTENTION_H_
#define BASE_CORE_LOCK_CONTENTION_H_

#include <pthread.h>

namespace base {

// From now on a thread that finds a `Lock` taken calls `wait`, which must lock `mutex` and may
// measure how long that takes.
using ContendedLockFunction = void (*)(pthread_mutex_t* mutex);
void SetContendedLockFunction(ContendedLockFunction wait);

}  // namespace base

#endif  // BASE_CORE_LOCK_CONTENTION_H_
