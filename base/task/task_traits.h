#ifndef BASE_TASK_TASK_TRAITS_H_
#define BASE_TASK_TASK_TRAITS_H_

#include <stdint.h>

#include <optional>

#include "base/threading/thread_type.h"

namespace base {

// How urgent a task is. Each value is equal to a value of `ThreadType`, so that a priority can be
// converted to a thread type.
enum class TaskPriority : uint8_t {
  // Nobody waits for the result, so the task may be delayed for a long time.
  kBestEffort = 0,
  kUserVisible = 1,
  // The user or another task is waiting for the result.
  kUserBlocking = 2,
};

enum class TaskShutdownBehavior : uint8_t {
  // Shutdown doesn't wait for the task, even if it is running. So the task must not use anything
  // that is destroyed when the process ends. The task must also end at some time, because the
  // destructor of the thread pool does wait for it.
  kContinueOnShutdown = 0,
  // Shutdown waits for the task if it is already running. If it isn't, the task never runs.
  kSkipOnShutdown = 1,
  // Shutdown waits until the task has run. But if the task was posted with a delay, and isn't
  // running yet when shutdown begins, it never runs.
  kBlockShutdown = 2,
};

enum class ThreadPolicy : uint8_t {
  // The task runs on a background thread if its priority is low.
  kPreferBackground = 0,
  // The task runs on a foreground thread, even if its priority is low. Use this if an important
  // task may have to wait for this task, for example because both need the same lock.
  kMustUseForeground = 1,
};

// The task may block on files, processes and the like.
struct MayBlock {};
// The task may wait for events and condition variables.
struct WithBaseSyncPrimitives {};

// The properties of a task that the thread pool has to know. The constructor takes any of the types
// above, in any order. It also takes a `ThreadType`, which then determines how important the task
// is, instead of the `TaskPriority`. Example:
//
//   ThreadPool::PostTask(FROM_HERE, {MayBlock(), TaskPriority::kBestEffort}, std::move(task));
class TaskTraits {
 public:
  template <typename... Traits>
  constexpr TaskTraits(Traits... traits) {
    (Set(traits), ...);
  }

  constexpr TaskPriority priority() const {
    return priority_.value_or(TaskPriority::kUserBlocking);
  }
  constexpr bool priority_set_explicitly() const { return priority_.has_value(); }
  constexpr std::optional<ThreadType> importance() const { return importance_; }
  constexpr TaskShutdownBehavior shutdown_behavior() const { return shutdown_behavior_; }
  constexpr ThreadPolicy thread_policy() const { return thread_policy_; }
  constexpr bool may_block() const { return may_block_; }
  constexpr bool with_base_sync_primitives() const { return with_base_sync_primitives_; }

  // Sets the priority as if it had been passed to the constructor.
  constexpr void UpdatePriority(TaskPriority priority) { priority_ = priority; }

 private:
  constexpr void Set(TaskPriority priority) { priority_ = priority; }
  constexpr void Set(ThreadType importance) { importance_ = importance; }
  constexpr void Set(TaskShutdownBehavior behavior) { shutdown_behavior_ = behavior; }
  constexpr void Set(ThreadPolicy policy) { thread_policy_ = policy; }
  constexpr void Set(MayBlock) { may_block_ = true; }
  constexpr void Set(WithBaseSyncPrimitives) { with_base_sync_primitives_ = true; }

  std::optional<TaskPriority> priority_;
  std::optional<ThreadType> importance_;
  TaskShutdownBehavior shutdown_behavior_ = TaskShutdownBehavior::kSkipOnShutdown;
  ThreadPolicy thread_policy_ = ThreadPolicy::kPreferBackground;
  bool may_block_ = false;
  bool with_base_sync_primitives_ = false;
};

}  // namespace base

#endif  // BASE_TASK_TASK_TRAITS_H_
