/*
 * Wraps a pthread mutex, and lets one process-wide function take over the waiting when a lock is
 * contended.
 */
#include "base/core/lock.h"

#include <atomic>

#include "base/core/check.h"
#include "base/core/lock_contention.h"

namespace base {
namespace {

constinit std::atomic<ContendedLockFunction> g_contended_lock_function = nullptr;

}  // namespace

void SetContendedLockFunction(ContendedLockFunction wait) { g_contended_lock_function = wait; }

void Lock::Acquire() {
  const ContendedLockFunction wait = g_contended_lock_function.load(std::memory_order_relaxed);
  // Once a function is set, `Try` comes first, so `wait` runs only after a failed attempt and must
  // return with the mutex locked.
  if (!wait) [[likely]] {
    CHECK(pthread_mutex_lock(&mutex_) == 0);
  } else if (!Try()) {
    wait(&mutex_);
  }
}

void Lock::Release() { CHECK(pthread_mutex_unlock(&mutex_) == 0); }

bool Lock::Try() { return pthread_mutex_trylock(&mutex_) == 0; }

}  // namespace base
