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

// Copies the stack of another thread, which is stopped only while this is done. Addresses that
// point into the stack, from the stack itself or from a register, are changed to point into the
// copy. So the copy can be unwound while the thread is already running again. The bottom of a stack
// is its lowest address, and its top is the first address above the stack.
namespace base {

inline constexpr size_t kPlatformStackAlignment = 16;

// Memory for the copy of a stack, aligned like a stack.
class StackBuffer {
 public:
  // The size is rounded down to whole words. It must be at least one word.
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

// Returns a size that is enough for every thread with the default stack size.
size_t GetStackBufferSize();

class StackCopier {
 public:
  class Delegate {
   public:
    // Called while the thread is stopped. Must not allocate memory or take a lock, since the
    // stopped thread may hold any lock.
    virtual void OnStackCopy() = 0;

   protected:
    ~Delegate() = default;
  };

  virtual ~StackCopier() = default;

  // Stops the thread, copies its stack to `stack_buffer`, and lets the thread run again. The copy
  // then extends from the stack pointer in `context` to `stack_top`. Returns false if the thread
  // can't be stopped, is using another stack than its own, or has more on its stack than fits into
  // the buffer.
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

// Copies the stack that `CopyStack` has stored in `stack_buffer` to a new buffer, so that
// `stack_buffer` can be used for the next sample. `stack_top` and `context` are changed to point
// into the new buffer.
std::unique_ptr<StackBuffer> CloneStack(const StackBuffer& stack_buffer, uintptr_t* stack_top,
                                        RegisterContext* context);

[[gnu::always_inline]] constexpr uintptr_t RewritePointerIfInStack(uintptr_t bottom, uintptr_t top,
                                                                   uintptr_t copy_bottom,
                                                                   uintptr_t value) {
  return bottom <= value && value < top ? value - bottom + copy_bottom : value;
}

// Copies the memory from `bottom` to `top`, and changes addresses in it that point into this
// memory. `top` must be a multiple of the word size. Returns the bottom of the copy, which is
// `bottom % alignment` bytes after `destination`, so that the copy is aligned like the original.
uintptr_t CopyStackContentsAndRewritePointers(uintptr_t bottom, uintptr_t top, size_t alignment,
                                              uintptr_t* destination);

}  // namespace base

#endif  // BASE_PROFILER_STACK_COPIER_H_
