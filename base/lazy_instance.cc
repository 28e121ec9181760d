/*
 * One atomic word decides which thread creates an object, and later holds the object's address.
 * The thread that changes it from 0 to 1 is the creator, and others wait while it is 1. The
 * creator must therefore complete, or they wait forever.
 */
#include "base/lazy_instance.h"

#include <sched.h>
#include <time.h>

#include "base/at_exit.h"
#include "base/core/time_ticks.h"

namespace base {
namespace {

constexpr uintptr_t kNotCreated = 0;
constexpr uintptr_t kBeingCreated = 1;

// Most objects are created quickly. So a waiting thread only yields the processor during the first
// millisecond, and sleeps after that.
void WaitUntilCreated(const std::atomic<uintptr_t>& state) {
  constexpr TimeDelta kPatience = Milliseconds(1);
  const TimeTicks start = TimeTicks::Now();
  while (state.load(std::memory_order_acquire) == kBeingCreated) {
    if (TimeTicks::Now() - start < kPatience) {
      sched_yield();
    } else {
      const timespec pause = kPatience.ToTimeSpec();
      nanosleep(&pause, nullptr);
    }
  }
}

}  // namespace

bool NeedsLazyInstance(std::atomic<uintptr_t>& state) {
  uintptr_t found = state.load(std::memory_order_acquire);
  // A failed exchange stores the current value in `found`, so a thread that loses the race still
  // waits below.
  if (found == kNotCreated &&
      state.compare_exchange_strong(found, kBeingCreated, std::memory_order_acquire)) {
    return true;
  }
  if (found == kBeingCreated) WaitUntilCreated(state);
  return false;
}

void CompleteLazyInstance(std::atomic<uintptr_t>& state, void* instance, void (*destructor)(void*),
                          void* destructor_argument) {
  // Pairs with the acquire loads: a thread that sees the address also sees the finished object.
  state.store(reinterpret_cast<uintptr_t>(instance), std::memory_order_release);
  if (instance && destructor) AtExitManager::RegisterCallback(destructor, destructor_argument);
}

}  // namespace base
