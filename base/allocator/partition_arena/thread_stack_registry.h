#ifndef BASE_ALLOCATOR_PARTITION_ARENA_THREAD_STACK_REGISTRY_H_
#define BASE_ALLOCATOR_PARTITION_ARENA_THREAD_STACK_REGISTRY_H_

#include <sys/types.h>

#include "base/allocator/partition_arena/internal_vector.h"
#include "base/allocator/partition_arena/partition_lock.h"

namespace partition_arena {

// Returns an address on the calling thread's stack, just below the stack frame of the caller.
void* CurrentStackAddress();

// Records where the stacks of threads begin, for the threads that `base` has started. Thread-safe.
class ThreadStackRegistry {
 public:
  static ThreadStackRegistry& Instance();

  // Registers the start of the calling thread's stack. Does nothing if the thread is already
  // registered.
  void Register(void* stack_top);
  void Unregister();

  // Returns the start of the thread's stack, or null if the thread isn't registered.
  void* StackTopOf(pid_t thread_id);

  // `Partition::LockAllForFork` acquires this lock.
  PartitionLock& lock() { return lock_; }

 private:
  struct Entry {
    pid_t thread_id;
    void* stack_top;
  };

  // Returns the entry of `thread_id`, or the place where it would have to be inserted.
  Entry* PlaceOf(pid_t thread_id);
  Entry* Find(pid_t thread_id);

  PartitionLock lock_;
  // The registered threads, sorted by `thread_id`.
  InternalVector<Entry> entries_;
};

}  // namespace partition_arena

#endif  // BASE_ALLOCATOR_PARTITION_ARENA_THREAD_STACK_REGISTRY_H_
