#ifndef BASE_ALLOCATOR_PARTITION_ARENA_THREAD_STACK_REGISTRY_H_
#define BASE_ALLOCATOR_PARTITION_ARENA_THREAD_STACK_REGISTRY_H_

#include <sys/types.h>

#include "base/allocator/partition_arena/internal_vector.h"
#include "base/allocator/partition_arena/partition_lock.h"

namespace partition_arena {

// An address just below the caller's frame.
void* CurrentStackAddress();

// Where the stacks of the threads begin that `base` has started. For any thread.
class ThreadStackRegistry {
 public:
  static ThreadStackRegistry& Instance();

  // Of the calling thread. The first registration stays.
  void Register(void* stack_top);
  void Unregister();

  // Null for a thread that isn't registered.
  void* StackTopOf(pid_t thread_id);

  // For forks.
  PartitionLock& lock() { return lock_; }

 private:
  struct Entry {
    pid_t thread_id;
    void* stack_top;
  };

  // Where the entry of `thread_id` is or belongs.
  Entry* PlaceOf(pid_t thread_id);
  Entry* Find(pid_t thread_id);

  PartitionLock lock_;
  // Sorted by thread.
  InternalVector<Entry> entries_;
};

}  // namespace partition_arena

#endif  // BASE_ALLOCATOR_PARTITION_ARENA_THREAD_STACK_REGISTRY_H_
