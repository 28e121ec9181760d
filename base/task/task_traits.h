#ifndef BASE_TASK_TASK_TRAITS_H_
#define BASE_TASK_TASK_TRAITS_H_

#include <stdint.h>

#include <optional>

#include "base/threading/thread_type.h"

namespace base {

// The values are those of `ThreadType`, so that the two can be compared.
enum class TaskPriority : uint8_t {
  // Nobody waits for the result; may be delayed for long.
  kBestEffort = 0,
  kUserVisible = 1,
  // The user, or other work, waits for it.
  kUserBlocking = 2,
};

enum class TaskShutdownBehavior : uint8_t {
  // Doesn't keep the process from ending, even while it runs. So it must not use what is destroyed
  // then. It has to end by itself: a pool that is joined waits for it.
  kContinueOnShutdown = 0,
  // Shutdown waits for it if it is running, and drops it otherwise.
  kSkipOnShutdown = 1,
  // Shutdown waits until it has run.
  kBlockShutdown = 2,
};

enum class ThreadPolicy : uint8_t {
  // Unimportant tasks run on unimportant threads.
  kPreferBackground = 0,
  // For tasks that others may come to wait for, such as those that hold a lock.
  kMustUseForeground = 1,
};

// The task may block on files, processes and the like.
struct MayBlock {};
// The task may wait for events and condition variables.
struct WithBaseSyncPrimitives {};

// What the thread pool needs to know about tasks. Any of the types above, in any order; a
// `ThreadType` says how important the task is regardless of its priority:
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

  // The priority counts as chosen by the caller.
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
