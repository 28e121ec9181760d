#ifndef BASE_PROFILER_SUSPENDABLE_THREAD_DELEGATE_H_
#define BASE_PROFILER_SUSPENDABLE_THREAD_DELEGATE_H_

#include <pthread.h>
#include <stdint.h>

#include <memory>

#include "base/core/platform_thread_id.h"
#include "base/profiler/register_context.h"

namespace base {

// Names a thread that can be sampled. The thread must outlive whatever is made from its token.
struct SamplingProfilerThreadToken {
  static SamplingProfilerThreadToken ForCurrentThread() {
    return {PlatformThreadIdentity::CurrentId(), pthread_self()};
  }

  PlatformThreadId id;
  pthread_t handle;
};

// A thread, as another one that stops it sees it.
class SuspendableThreadDelegate {
 public:
  // The thread stands still while this lives, and may hold any lock, also that of the heap: whoever
  // has stopped it neither allocates nor locks.
  class ScopedSuspendThread {
   public:
    virtual ~ScopedSuspendThread() = default;
    virtual bool WasSuccessful() const = 0;
  };

  virtual ~SuspendableThreadDelegate() = default;

  virtual PlatformThreadId GetThreadId() const = 0;
  // The address above its stack, which grows downwards.
  virtual uintptr_t GetStackBaseAddress() const = 0;
  virtual std::unique_ptr<ScopedSuspendThread> CreateScopedSuspendThread() = 0;
  // Only while it is suspended.
  virtual bool GetThreadContext(RegisterContext* context) = 0;
  // Whether all from `stack_pointer` up to the base can be read.
  virtual bool CanCopyStack(uintptr_t stack_pointer) = 0;
};

// Stops a thread of this process inside the handler of a real-time signal. That fails when the
// thread doesn't answer within a second. The thread keeps its errno, but its system calls that
// can't be restarted end with EINTR. Only on x86-64 is there a context.
class SuspendableThreadDelegateMac final : public SuspendableThreadDelegate {
 public:
  explicit SuspendableThreadDelegateMac(const SamplingProfilerThreadToken& thread);

  PlatformThreadId GetThreadId() const override { return thread_id_; }
  uintptr_t GetStackBaseAddress() const override { return stack_base_; }
  std::unique_ptr<ScopedSuspendThread> CreateScopedSuspendThread() override;
  bool GetThreadContext(RegisterContext* context) override;
  // False on any other stack, such as that for signals.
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
