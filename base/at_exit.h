#ifndef BASE_AT_EXIT_H_
#define BASE_AT_EXIT_H_

#include "base/containers/circular_deque.h"
#include "base/core/lock.h"
#include "base/functional/callback.h"

namespace base {

// Destroys process-wide objects in the right order. `main` creates an `AtExitManager` before
// anything else, and destroys it last. The destructor runs the registered callbacks, the newest
// first.
//
// Managers can be nested. The static functions use the manager that was created last and still
// exists. If there is none, they end the process.
class AtExitManager {
 public:
  AtExitManager();
  AtExitManager(const AtExitManager&) = delete;
  AtExitManager& operator=(const AtExitManager&) = delete;
  ~AtExitManager();

  // Any thread may call this. `parameter` must stay valid until the callback has run.
  static void RegisterCallback(void (*function)(void*), void* parameter);

  // Runs the callbacks now. A callback that is registered in the meantime only runs at the next
  // call. If the destructor is running the callbacks, there is no next call, and the new callback
  // never runs.
  static void ProcessCallbacksNow();

 private:
  Lock lock_;
  CircularDeque<OnceClosure> callbacks_;
  AtExitManager* const next_manager_;
};

}  // namespace base

#endif  // BASE_AT_EXIT_H_
