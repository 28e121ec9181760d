#ifndef BASE_CORE_LOCK_CONTENTION_H_
#define BASE_CORE_LOCK_CONTENTION_H_

#include <pthread.h>

namespace base {

// Sets the function that a thread calls when another thread holds the `Lock` that it wants to
// acquire. `wait` must lock `mutex`, and may measure how long that takes.
using ContendedLockFunction = void (*)(pthread_mutex_t* mutex);
void SetContendedLockFunction(ContendedLockFunction wait);

}  // namespace base

#endif  // BASE_CORE_LOCK_CONTENTION_H_
