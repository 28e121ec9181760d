#ifndef BASE_THREADING_HEAP_CONTEXT_TRACKER_H_
#define BASE_THREADING_HEAP_CONTEXT_TRACKER_H_

#include <stddef.h>
#include <stdint.h>

#include <atomic>
#include <span>
#include <vector>

namespace base {

// Tells a heap profiler for which task a thread is allocating memory. Each thread has its own
// tracker. All strings must live until the process ends.
class HeapContextTracker {
 public:
  static constexpr size_t kMaxTaskContexts = 16;

  // Whether the trackers are kept up to date. 0 means no, which is the case in all programs of this
  // project.
  static int32_t capture_mode() { return capture_mode_.load(std::memory_order_relaxed); }
  static void SetCaptureMode(int32_t mode) { capture_mode_.store(mode, std::memory_order_relaxed); }

  // Returns the tracker of the current thread. The first call on a thread creates the tracker,
  // which allocates memory. If a hook in the heap calls this function again during that allocation,
  // this inner call returns null.
  static HeapContextTracker* ForCurrentThread();

  // Does nothing if `name` is null, or if the capture mode is 0.
  static void SetCurrentThreadName(const char* name);
  const char* thread_name() const { return thread_name_; }

  // The contexts of the tasks that the thread is running. The context of a task is the name of the
  // source file that posted it. If a task runs another one, the context of the inner task comes
  // later. The first element is always "UntrackedTask". The process ends if there would be more
  // than `kMaxTaskContexts` elements.
  std::span<const char* const> task_contexts() const { return task_contexts_; }
  void PushTaskContext(const char* context);
  void PopTaskContext();

 private:
  HeapContextTracker();

  static inline constinit std::atomic<int32_t> capture_mode_ = 0;

  const char* thread_name_ = nullptr;
  std::vector<const char*> task_contexts_;
};

// Adds a task context for the lifetime of this object. Does nothing if the capture mode is 0.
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
