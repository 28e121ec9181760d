#ifndef BASE_CORE_LOCK_H_
#define BASE_CORE_LOCK_H_

#include <pthread.h>

namespace base {

// A mutex. A thread that already holds it must not acquire it again. It may be a global variable:
// it needs no constructor at run time and no destructor, so threads that outlive `main` can still
// use it.
class Lock {
 public:
  constexpr Lock() = default;
  Lock(const Lock&) = delete;
  Lock& operator=(const Lock&) = delete;

  void Acquire();
  void Release();

  // Acquires the lock if it is free. Otherwise returns false at once.
  [[nodiscard]] bool Try();

  // Returns the mutex itself, for example for condition variables.
  pthread_mutex_t* native() { return &mutex_; }

 private:
  pthread_mutex_t mutex_ = PTHREAD_MUTEX_INITIALIZER;
};

// Holds `lock` for the duration of a scope.
class [[nodiscard]] AutoLock {
 public:
  explicit AutoLock(Lock& lock) : lock_(lock) { lock_.Acquire(); }
  ~AutoLock() { lock_.Release(); }
  AutoLock(const AutoLock&) = delete;
  AutoLock& operator=(const AutoLock&) = delete;

 private:
  Lock& lock_;
};

// Releases `lock` for the duration of a scope. The caller must hold the lock.
class [[nodiscard]] AutoUnlock {
 public:
  explicit AutoUnlock(Lock& lock) : lock_(lock) { lock_.Release(); }
  ~AutoUnlock() { lock_.Acquire(); }
  AutoUnlock(const AutoUnlock&) = delete;
  AutoUnlock& operator=(const AutoUnlock&) = delete;

 private:
  Lock& lock_;
};

}  // namespace base

#endif  // BASE_CORE_LOCK_H_
