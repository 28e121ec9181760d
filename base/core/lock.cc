#include "base/core/lock.h"

#include "base/core/check.h"

namespace base {

void Lock::Acquire() { CHECK(pthread_mutex_lock(&mutex_) == 0); }

void Lock::Release() { CHECK(pthread_mutex_unlock(&mutex_) == 0); }

bool Lock::Try() { return pthread_mutex_trylock(&mutex_) == 0; }

}  // namespace base
