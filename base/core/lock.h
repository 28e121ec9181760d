#ifndef BASE_CORE_LOCK_H_
#define BASE_CORE_LOCK_H_

#include <pthread.h>

namespace base {

// A plain mutex, not recursive. It is constant-initialised, so it may be a global, and it is
// trivially destructible there: threads that outlive `main` may still take it.
class Lock {
 public:
  constexpr Lock() = default;
  Lock(const Lock&) = delete;
  Lock& operator=(const Lock&) = delete;

  void Acquire();
  void Release();

  // Takes the lock if that is possible at once.
  [[nodiscard]] bool Try();

  // For condition variables and the like.
  pthread_mutex_t* native() { return &mutex_; }

 private:
  pthread_mutex_t mutex_ = PTHREAD_MUTEX_INITIALIZER;
};

// Holds `lock` for a scope.
class [[nodiscard]] AutoLock {
 public:
  explicit AutoLock(Lock& lock) : lock_(lock) { lock_.Acquire(); }
  ~AutoLock() { lock_.Release(); }
  AutoLock(const AutoLock&) = delete;
  AutoLock& operator=(const AutoLock&) = delete;

 private:
  Lock& lock_;
};

// Lets go of a held `lock` for a scope.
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
