/*
 * Maps thread ids to names under one lock. The name strings are kept in a set that never shrinks,
 * so pointers to them stay valid after a thread is renamed or removed.
 */
#include "base/threading/thread_id_name_manager.h"

#include "base/core/check.h"
#include "base/threading/heap_context_tracker.h"

namespace base {

ThreadIdNameManager& ThreadIdNameManager::GetInstance() {
  static auto& instance = *new ThreadIdNameManager;
  return instance;
}

void ThreadIdNameManager::RegisterThread(PlatformThreadId id) {
  const AutoLock hold(lock_);
  names_[id] = "";
}

void ThreadIdNameManager::RemoveThread(PlatformThreadId id) {
  const AutoLock hold(lock_);
  // Ends the process if the thread has no entry, for example on a second removal.
  CHECK(names_.erase(id) == 1);
}

void ThreadIdNameManager::SetName(const std::string& name) {
  const char* interned;
  {
    const AutoLock hold(lock_);
    // The nodes of a set never move, and equal names share one string.
    interned = interned_names_.insert(name).first->c_str();
    names_[PlatformThreadIdentity::CurrentId()] = interned;
  }
  HeapContextTracker::SetCurrentThreadName(interned);
}

const char* ThreadIdNameManager::GetName(PlatformThreadId id) {
  const AutoLock hold(lock_);
  const auto name = names_.find(id);
  return name == names_.end() ? "" : name->second;
}

}  // namespace base
