#ifndef BASE_LAZY_INSTANCE_H_
#define BASE_LAZY_INSTANCE_H_

#include <stdint.h>

#include <atomic>

namespace base {

// How an object is created once, when it is first needed, by whichever thread is first. `state` is
// 0 before that, then 1, and then the object's address.
//
// Returns true to the thread that has to create it and then calls `CompleteLazyInstance`; all
// others wait for that and get false.
bool NeedsLazyInstance(std::atomic<uintptr_t>& state);

// Publishes `instance`. With a `destructor`, the current `AtExitManager` will call it with
// `destructor_argument`.
void CompleteLazyInstance(std::atomic<uintptr_t>& state, void* instance, void (*destructor)(void*),
                          void* destructor_argument);

// A global `T`, created when it is first needed and destroyed by the current `AtExitManager`:
//
//   constinit LazyInstance<Registry> g_registry;
//
// Code that still asks for it afterwards gets a new one.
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
