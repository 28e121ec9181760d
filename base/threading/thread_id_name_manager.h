#ifndef BASE_THREADING_THREAD_ID_NAME_MANAGER_H_
#define BASE_THREADING_THREAD_ID_NAME_MANAGER_H_

#include <map>
#include <set>
#include <string>

#include "base/core/lock.h"
#include "base/core/platform_thread_id.h"

namespace base {

// Stores the full names of all threads of the process. Thread-safe. The strings that `GetName`
// returns live until the process ends.
class ThreadIdNameManager {
 public:
  static ThreadIdNameManager& GetInstance();

  // Each thread that the process starts must be registered at its beginning, and removed at its
  // end.
  void RegisterThread(PlatformThreadId id);
  void RemoveThread(PlatformThreadId id);

  // Sets the name of the calling thread. The main thread needn't be registered for this.
  void SetName(const std::string& name);

  // Returns an empty string if the thread has no name, or doesn't exist.
  const char* GetName(PlatformThreadId id);

 private:
  ThreadIdNameManager() = default;

  Lock lock_;
  std::set<std::string> interned_names_;
  std::map<PlatformThreadId, const char*> names_;
};

}  // namespace base

#endif  // BASE_THREADING_THREAD_ID_NAME_MANAGER_H_
