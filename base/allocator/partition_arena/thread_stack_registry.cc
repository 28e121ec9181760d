/*
 * Maps thread ids to the addresses where the threads' stacks start, in one table for the process.
 * A thread adds and removes only its own entry, because both calls take the id from `gettid`, but
 * it can look up the entry of another. Each of these calls holds the lock throughout, and the
 * binary search relies on the sorted order.
 */
#include "base/allocator/partition_arena/thread_stack_registry.h"

#include <unistd.h>

#include <algorithm>

namespace partition_arena {

[[gnu::noinline]] void* CurrentStackAddress() { return __builtin_frame_address(0); }

ThreadStackRegistry& ThreadStackRegistry::Instance() {
  static constinit ThreadStackRegistry registry;
  return registry;
}

ThreadStackRegistry::Entry* ThreadStackRegistry::PlaceOf(pid_t thread_id) {
  return std::ranges::lower_bound(entries_.begin(), entries_.end(), thread_id, {},
                                  &Entry::thread_id);
}

ThreadStackRegistry::Entry* ThreadStackRegistry::Find(pid_t thread_id) {
  Entry* const entry = PlaceOf(thread_id);
  return entry != entries_.end() && entry->thread_id == thread_id ? entry : nullptr;
}

void ThreadStackRegistry::Register(void* stack_top) {
  const pid_t thread_id = gettid();
  const ScopedLock hold(lock_);
  // Inserting at this place keeps the order: with 5 and 9 registered, 7 goes before 9.
  if (!Find(thread_id)) entries_.Insert(PlaceOf(thread_id), {thread_id, stack_top});
}

void ThreadStackRegistry::Unregister() {
  const pid_t thread_id = gettid();
  const ScopedLock hold(lock_);
  if (Entry* const entry = Find(thread_id)) entries_.Erase(entry);
}

void* ThreadStackRegistry::StackTopOf(pid_t thread_id) {
  const ScopedLock hold(lock_);
  const Entry* const entry = Find(thread_id);
  return entry ? entry->stack_top : nullptr;
}

}  // namespace partition_arena
