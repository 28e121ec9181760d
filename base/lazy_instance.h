#ifndef BASE_LAZY_INSTANCE_H_
#define BASE_LAZY_INSTANCE_H_

#include <stdint.h>

#include <atomic>

namespace base {

// Lets exactly one thread create an object when it is first needed. `state` is 0 at the start, 1
// while the object is being created, and then the object's address.
//
// Returns true if the calling thread must create the object and then call `CompleteLazyInstance`.
// Otherwise waits until the object exists, and returns false.
bool NeedsLazyInstance(std::atomic<uintptr_t>& state);

// Makes `instance` available to all threads. If `destructor` isn't null, the current
// `AtExitManager` will call it with `destructor_argument`.
void CompleteLazyInstance(std::atomic<uintptr_t>& state, void* instance, void (*destructor)(void*),
                          void* destructor_argument);

// A global object that is created when it is first needed, and destroyed by the current
// `AtExitManager`:
//
//   constinit LazyInstance<Registry> g_registry;
//
// If it is needed again after that, a new object is created.
template <typename T>
class LazyInstance {
 public:
  constexpr LazyInstance() = default;
  LazyInstance(const LazyInstance&) = delete;
  LazyInstance& operator=(const LazyInstance&) = delete;

  T& Get() {
    if (NeedsLazyInstance(state_)) CompleteLazyInstance(state_, new T, &Destroy, this);
    return *reinterpret_cast<T*>(state_.load(std::memory_order_acquire));
  }

 private:
  static void Destroy(void* self) {
    delete reinterpret_cast<T*>(static_cast<LazyInstance*>(self)->state_.exchange(0));
  }

  std::atomic<uintptr_t> state_ = 0;
};

}  // namespace base

#endif  // BASE_LAZY_INSTANCE_H_
