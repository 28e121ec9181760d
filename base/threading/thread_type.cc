/*
 * Remembers the type of the current task per thread, and falls back to the thread's own type if
 * none is set.
 */
#include "base/threading/thread_type.h"

#include <algorithm>

#include "base/threading/platform_thread.h"

namespace base {
namespace {

constinit thread_local std::optional<ThreadType> t_task_thread_type;

}  // namespace

ThreadType GetTaskThreadTypeForCurrentThread() {
  return t_task_thread_type.value_or(PlatformThread::GetCurrentThreadType());
}

ScopedSetTaskThreadType::ScopedSetTaskThreadType(ThreadType type) : previous_(t_task_thread_type) {
  // Capped at the thread's type: a `kAudio` task on a `kDefault` thread counts as `kDefault`.
  t_task_thread_type = std::min(type, PlatformThread::GetCurrentThreadType());
}

ScopedSetTaskThreadType::~ScopedSetTaskThreadType() { t_task_thread_type = previous_; }

}  // namespace base
