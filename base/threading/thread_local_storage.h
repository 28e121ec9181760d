#ifndef BASE_THREADING_THREAD_LOCAL_STORAGE_H_
#define BASE_THREADING_THREAD_LOCAL_STORAGE_H_

#include <stddef.h>
#include <stdint.h>

namespace base {

// Values of which each thread has its own, with a destructor that runs when the thread ends. Unlike
// that of a `thread_local` object it may use other slots, `thread_local` values and the thread's
// sequence. The main thread's values stay until the process ends.
class ThreadLocalStorage {
 public:
  using Destructor = void (*)(void* value);

  // Made once and never given back, of 256 that a process has: a global.
  class Slot {
   public:
    // Called once, before anything else. When a thread ends, the slots initialised last are emptied
    // first, over and over as long as destructors set new values. Null values aren't destroyed.
    void Initialize(Destructor destructor);

    // The calling thread's value: null unless set.
    void* Get() const;
    void Set(void* value) const;

   private:
    size_t index_ = SIZE_MAX;
  };

  // Whether the calling thread is on its way out and destroys its values, or already did.
  static bool HasBeenDestroyed();
};

}  // namespace base

#endif  // BASE_THREADING_THREAD_LOCAL_STORAGE_H_
