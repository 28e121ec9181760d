#ifndef BASE_PROFILER_STACK_COPIER_H_
#define BASE_PROFILER_STACK_COPIER_H_

#include <stddef.h>
#include <stdint.h>
#include <stdlib.h>

#include <memory>
#include <utility>

#include "base/core/time_ticks.h"
#include "base/profiler/register_context.h"
#include "base/profiler/suspendable_thread_delegate.h"

// A thread is stopped only for as long as it takes to copy its stack. Whatever points into the
// stack, in the copy or in a register, is then made to point into the copy, which can be unwound at
// leisure. The bottom of a stack is its lowest address; the top is the one above it.
namespace base {

inline constexpr size_t kPlatformStackAlignment = 16;

// Room for a stack, aligned like one.
class StackBuffer {
 public:
  // Whole words only, and at least one.
  explicit StackBuffer(size_t size_in_bytes);
  ~StackBuffer() { free(buffer_); }
  StackBuffer(const StackBuffer&) = delete;
  StackBuffer& operator=(const StackBuffer&) = delete;

  uintptr_t* buffer() const { return buffer_; }
  uintptr_t address() const { return reinterpret_cast<uintptr_t>(buffer_); }
  size_t size_in_bytes() const { return words_ * sizeof(uintptr_t); }

 private:
  const size_t words_;
  uintptr_t* const buffer_;
};

// Enough for a thread with the default stack.
size_t GetStackBufferSize();

class StackCopier {
 public:
  class Delegate {
   public:
    // The thread is stopped: nothing may be allocated or locked.
    virtual void OnStackCopy() = 0;

   protected:
    ~Delegate() = default;
  };

  virtual ~StackCopier() = default;

  // Afterwards the copy reaches from the context's stack pointer to `stack_top`. False when the
  // thread can't be stopped, isn't on its own stack, or needs more room. In any case it runs again.
  virtual bool CopyStack(StackBuffer* stack_buffer, uintptr_t* stack_top, TimeTicks* timestamp,
                         RegisterContext* context, Delegate* delegate) = 0;
};

class StackCopierSuspend final : public StackCopier {
 public:
  explicit StackCopierSuspend(std::unique_ptr<SuspendableThreadDelegate> thread)
      : thread_(std::move(thread)) {}

  bool CopyStack(StackBuffer* stack_buffer, uintptr_t* stack_top, TimeTicks* timestamp,
                 RegisterContext* context, Delegate* delegate) override;

 private:
  const std::unique_ptr<SuspendableThreadDelegate> thread_;
};

// Copies what `CopyStack` has left in `stack_buffer` once more, so that this is free for the next
// sample. `stack_top` and `context` move along.
std::unique_ptr<StackBuffer> CloneStack(const StackBuffer& stack_buffer, uintptr_t* stack_top,
                                        RegisterContext* context);

[[gnu::always_inline]] constexpr uintptr_t RewritePointerIfInStack(uintptr_t bottom, uintptr_t top,
                                                                   uintptr_t copy_bottom,
                                                                   uintptr_t value) {
  return bottom <= value && value < top ? value - bottom + copy_bottom : value;
}

// Returns the bottom of the copy, which lies `bottom` modulo `alignment` into `destination`. `top`
// is a multiple of the word size.
uintptr_t CopyStackContentsAndRewritePointers(uintptr_t bottom, uintptr_t top, size_t alignment,
                                              uintptr_t* destination);

}  // namespace base

#endif  // BASE_PROFILER_STACK_COPIER_H_
