#ifndef BASE_THREADING_THREAD_ID_NAME_MANAGER_H_
#define BASE_THREADING_THREAD_ID_NAME_MANAGER_H_

#include <map>
#include <set>
#include <string>

#include "base/core/lock.h"
#include "base/core/platform_thread_id.h"

namespace base {

// Knows the names of all threads of the process, whole. Any thread may call anything. Names that
// were handed out live until the process ends.
class ThreadIdNameManager {
 public:
  static ThreadIdNameManager& GetInstance();

  // Around the life of each thread that the process starts.
  void RegisterThread(PlatformThreadId id);
  void RemoveThread(PlatformThreadId id);

  // Names the calling thread. The main thread need not be registered.
  void SetName(const std::string& name);

  // Empty for a thread that has none, has ended or never was.
  const char* GetName(PlatformThreadId id);

 private:
  ThreadIdNameManager() = default;

  Lock lock_;
  std::set<std::string> interned_names_;
  std::map<PlatformThreadId, const char*> names_;
};

}  // namespace base

#endif  // BASE_THREADING_THREAD_ID_NAME_MANAGER_H_
