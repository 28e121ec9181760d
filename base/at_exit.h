#ifndef BASE_AT_EXIT_H_
#define BASE_AT_EXIT_H_

#include "base/containers/circular_deque.h"
#include "base/core/lock.h"
#include "base/functional/callback.h"

namespace base {

// Tears process-wide objects down in order. `main` creates one manager first of all and destroys it
// last, which runs the registered callbacks, newest first, on that thread.
//
// Managers nest: the newest is the current one until it is destroyed, and all static functions
// speak to it. Without any they end the process.
class AtExitManager {
 public:
  AtExitManager();
  AtExitManager(const AtExitManager&) = delete;
  AtExitManager& operator=(const AtExitManager&) = delete;
  ~AtExitManager();

  // From any thread. `parameter` must live until the callback has run.
  static void RegisterCallback(void (*function)(void*), void* parameter);

  // Runs the callbacks now. What is registered meanwhile waits for the next time; if that is the
  // destructor's turn, it is dropped without running.
  static void ProcessCallbacksNow();

 private:
  Lock lock_;
  CircularDeque<OnceClosure> callbacks_;
  AtExitManager* const next_manager_;
};

}  // namespace base

#endif  // BASE_AT_EXIT_H_
