#ifndef BASE_THREADING_HEAP_CONTEXT_TRACKER_H_
#define BASE_THREADING_HEAP_CONTEXT_TRACKER_H_

#include <stddef.h>
#include <stdint.h>

#include <atomic>
#include <span>
#include <vector>

namespace base {

// Tells a heap profiler on whose behalf a thread allocates. Each thread has its own. All texts live
// as long as the process.
class HeapContextTracker {
 public:
  static constexpr size_t kMaxTaskContexts = 16;

  // 0, as in every program of ours, means that nobody keeps the trackers up to date.
  static int32_t capture_mode() { return capture_mode_.load(std::memory_order_relaxed); }
  static void SetCaptureMode(int32_t mode) { capture_mode_.store(mode, std::memory_order_relaxed); }

  // Made on first use and gone with the thread. Null for whoever asks while it is being made, as a
  // hook in the heap would.
  static HeapContextTracker* ForCurrentThread();

  // Does nothing for a null name, or without a capture mode.
  static void SetCurrentThreadName(const char* name);
  const char* thread_name() const { return thread_name_; }

  // The innermost is the last. The first is "UntrackedTask" and is never popped; more than
  // `kMaxTaskContexts` in all end the process.
  std::span<const char* const> task_contexts() const { return task_contexts_; }
  void PushTaskContext(const char* context);
  void PopTaskContext();

 private:
  HeapContextTracker();

  static inline constinit std::atomic<int32_t> capture_mode_ = 0;

  const char* thread_name_ = nullptr;
  std::vector<const char*> task_contexts_;
};

// Pushes a task context for a scope, if there is a capture mode when it opens.
class [[nodiscard]] ScopedHeapTaskContext {
 public:
  explicit ScopedHeapTaskContext(const char* context)
      : tracker_(HeapContextTracker::capture_mode() ? HeapContextTracker::ForCurrentThread()
                                                    : nullptr) {
    if (tracker_) tracker_->PushTaskContext(context);
  }
  ~ScopedHeapTaskContext() {
    if (tracker_) tracker_->PopTaskContext();
  }
  ScopedHeapTaskContext(const ScopedHeapTaskContext&) = delete;
  ScopedHeapTaskContext& operator=(const ScopedHeapTaskContext&) = delete;

 private:
  HeapContextTracker* const tracker_;
};

}  // namespace base

#endif  // BASE_THREADING_HEAP_CONTEXT_TRACKER_H_
