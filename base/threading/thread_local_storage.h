#ifndef BASE_THREADING_THREAD_LOCAL_STORAGE_H_
#define BASE_THREADING_THREAD_LOCAL_STORAGE_H_

#include <stddef.h>
#include <stdint.h>

namespace base {

// Thread-local values, each with a destructor that runs when the thread ends. This destructor may
// use other slots, `thread_local` variables that have no destructor, and objects that belong to the
// thread's sequence. The values of the main thread are never destroyed.
class ThreadLocalStorage {
 public:
  using Destructor = void (*)(void* value);

  // A slot must be a global variable: a process has only 256 slots, and can't release them.
  class Slot {
   public:
    // Must be called once, before all other functions. When a thread ends, all values that aren't
    // null are destroyed, beginning with the slot that was initialised last. If a destructor sets
    // new values, these are destroyed as well.
    void Initialize(Destructor destructor);

    // Returns the value of the calling thread, or null if the thread hasn't set one.
    void* Get() const;
    void Set(void* value) const;

   private:
    size_t index_ = SIZE_MAX;
  };

  // Returns whether the calling thread is ending, and has already begun to destroy its values.
  static bool HasBeenDestroyed();
};

}  // namespace base

#endif  // BASE_THREADING_THREAD_LOCAL_STORAGE_H_
