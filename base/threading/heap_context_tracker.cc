/*
 * Keeps a tracker for each thread in a thread-local slot, which creates it on first use and
 * deletes it when the thread ends, and maintains its stack of task contexts.
 */
#include "base/threading/heap_context_tracker.h"

#include "base/core/check.h"
#include "base/threading/thread_local_storage.h"

namespace base {
namespace {

const ThreadLocalStorage::Slot& TrackerSlot() {
  static const ThreadLocalStorage::Slot slot = [] {
    ThreadLocalStorage::Slot made;
    made.Initialize([](void* tracker) { delete static_cast<HeapContextTracker*>(tracker); });
    return made;
  }();
  return slot;
}

}  // namespace

HeapContextTracker::HeapContextTracker() {
  // With room for all 16 contexts from the start, `PushTaskContext` never allocates and so can't
  // set off a heap hook.
  task_contexts_.reserve(kMaxTaskContexts);
  task_contexts_.push_back("UntrackedTask");
}

HeapContextTracker* HeapContextTracker::ForCurrentThread() {
  void* const being_made = reinterpret_cast<void*>(UINTPTR_MAX);
  const ThreadLocalStorage::Slot& slot = TrackerSlot();
  if (slot.Get() == being_made) return nullptr;
  if (!slot.Get()) {
    // Must come before `new`: a nested call that found the slot empty would start to make a
    // tracker too, and so on without end.
    slot.Set(being_made);
    slot.Set(new HeapContextTracker);
  }
  return static_cast<HeapContextTracker*>(slot.Get());
}

void HeapContextTracker::SetCurrentThreadName(const char* name) {
  if (!name || !capture_mode()) return;
  if (HeapContextTracker* tracker = ForCurrentThread()) tracker->thread_name_ = name;
}

void HeapContextTracker::PushTaskContext(const char* context) {
  CHECK(task_contexts_.size() < kMaxTaskContexts);
  task_contexts_.push_back(context);
}

void HeapContextTracker::PopTaskContext() {
  if (task_contexts_.size() > 1) task_contexts_.pop_back();
}

}  // namespace base
