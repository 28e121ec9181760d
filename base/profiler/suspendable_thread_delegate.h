#ifndef BASE_PROFILER_SUSPENDABLE_THREAD_DELEGATE_H_
#define BASE_PROFILER_SUSPENDABLE_THREAD_DELEGATE_H_

#include <pthread.h>
#include <stdint.h>

#include <memory>

#include "base/core/platform_thread_id.h"
#include "base/profiler/register_context.h"

namespace base {

// Identifies a thread that can be sampled. The thread must outlive everything that is created with
// its token.
struct SamplingProfilerThreadToken {
  static SamplingProfilerThreadToken ForCurrentThread() {
    return {PlatformThreadIdentity::CurrentId(), pthread_self()};
  }

  PlatformThreadId id;
  pthread_t handle;
};

// A thread that another thread can stop and examine.
class SuspendableThreadDelegate {
 public:
  // While this object exists, the thread is stopped. The stopped thread may hold any lock, even
  // that of the heap. So the thread that has created this object must not allocate memory or take a
  // lock until it has destroyed the object. Otherwise there could be a deadlock.
  class ScopedSuspendThread {
   public:
    virtual ~ScopedSuspendThread() = default;
    virtual bool WasSuccessful() const = 0;
  };

  virtual ~SuspendableThreadDelegate() = default;

  virtual PlatformThreadId GetThreadId() const = 0;
  // The first address above the thread's stack, which grows downwards.
  virtual uintptr_t GetStackBaseAddress() const = 0;
  virtual std::unique_ptr<ScopedSuspendThread> CreateScopedSuspendThread() = 0;
  // May be called only while the thread is stopped.
  virtual bool GetThreadContext(RegisterContext* context) = 0;
  // Returns whether the memory from `stack_pointer` up to the stack's base address can be read.
  virtual bool CanCopyStack(uintptr_t stack_pointer) = 0;
};

// Stops a thread of this process by sending it a real-time signal, whose handler then waits. This
// fails if the handler doesn't start within a second. The thread keeps its errno, but system calls
// that can't be restarted fail with EINTR.
class SuspendableThreadDelegateMac final : public SuspendableThreadDelegate {
 public:
  explicit SuspendableThreadDelegateMac(const SamplingProfilerThreadToken& thread);

  PlatformThreadId GetThreadId() const override { return thread_id_; }
  uintptr_t GetStackBaseAddress() const override { return stack_base_; }
  std::unique_ptr<ScopedSuspendThread> CreateScopedSuspendThread() override;
  bool GetThreadContext(RegisterContext* context) override;
  // Returns false if the thread is using another stack, such as one for signal handlers.
  bool CanCopyStack(uintptr_t stack_pointer) override {
    return stack_limit_ <= stack_pointer && stack_pointer < stack_base_;
  }

 private:
  const PlatformThreadId thread_id_;
  uintptr_t stack_limit_ = 0;
  uintptr_t stack_base_ = 0;
};

}  // namespace base

#endif  // BASE_PROFILER_SUSPENDABLE_THREAD_DELEGATE_H_
