/*
 * Copies a stopped thread's stack into a buffer allocated beforehand, and moves addresses in the
 * stack and the registers by the same distance. The registers can be adjusted after the thread
 * runs again, because they are already in `context`. A clone repeats this from one buffer to
 * another, without stopping a thread.
 */
#include "base/profiler/stack_copier.h"

#include "base/core/check.h"
#include "base/memory/aligned_memory.h"
#include "base/threading/platform_thread.h"

namespace base {
namespace {

constexpr size_t kWordSize = sizeof(uintptr_t);
constexpr size_t kFallbackStackBufferSize = 12 << 20;

void RewriteRegisters(uintptr_t bottom, uintptr_t top, uintptr_t copy_bottom,
                      RegisterContext& context) {
  for (const auto name : kRewritableRegisters)
    context.*name = RewritePointerIfInStack(bottom, top, copy_bottom, context.*name);
}

}  // namespace

// `words_` must be declared before `buffer_`, whose size depends on it. With words of 8 bytes, a
// size of 20 becomes 2 words, or 16 bytes.
StackBuffer::StackBuffer(size_t size_in_bytes)
    : words_(size_in_bytes / kWordSize),
      buffer_(static_cast<uintptr_t*>(AlignedAlloc(words_ * kWordSize, kPlatformStackAlignment))) {
  CHECK(words_ > 0);
}

size_t GetStackBufferSize() {
  const size_t size = QueryDefaultThreadStackSize();
  return size ? size : kFallbackStackBufferSize;
}

bool StackCopierSuspend::CopyStack(StackBuffer* stack_buffer, uintptr_t* stack_top,
                                   TimeTicks* timestamp, RegisterContext* context,
                                   Delegate* delegate) {
  const uintptr_t top = thread_->GetStackBaseAddress();
  uintptr_t bottom, copy_bottom;
  {
    // The thread is stopped until the end of this block. It may hold any lock, so code in here
    // must not allocate memory or take a lock.
    const auto suspension = thread_->CreateScopedSuspendThread();
    *timestamp = TimeTicks::Now();
    if (!suspension->WasSuccessful() || !thread_->GetThreadContext(context)) return false;
    bottom = context->stack_pointer();
    // The copy starts up to 15 bytes into the buffer to keep its alignment, and these bytes need
    // room too: 1000 bytes from a bottom with remainder 8 take 1008.
    if (!thread_->CanCopyStack(bottom) ||
        top - bottom + bottom % kPlatformStackAlignment > stack_buffer->size_in_bytes())
      return false;
    // Reached only after all checks, so the delegate isn't called for a stack that can't be
    // copied.
    delegate->OnStackCopy();
    copy_bottom = CopyStackContentsAndRewritePointers(bottom, top, kPlatformStackAlignment,
                                                      stack_buffer->buffer());
  }
  *stack_top = copy_bottom + (top - bottom);
  RewriteRegisters(bottom, top, copy_bottom, *context);
  return true;
}

std::unique_ptr<StackBuffer> CloneStack(const StackBuffer& stack_buffer, uintptr_t* stack_top,
                                        RegisterContext* context) {
  // Starts at the beginning of the buffer, not at the stack pointer. Buffers are aligned, so the
  // remainder is 0 and the copy begins exactly at the clone's address.
  const uintptr_t bottom = stack_buffer.address(), top = *stack_top;
  auto clone = std::make_unique<StackBuffer>(top - bottom);
  CHECK(CopyStackContentsAndRewritePointers(bottom, top, kPlatformStackAlignment,
                                            clone->buffer()) == clone->address());
  *stack_top = clone->address() + (top - bottom);
  RewriteRegisters(bottom, top, clone->address(), *context);
  return clone;
}

// This function reads the stack of another thread, which the sanitizers would report as an error.
// So they are switched off here. "volatile" keeps the compiler from replacing a loop by a call of
// `memcpy`, which the sanitizers would still check.
__attribute__((no_sanitize("address", "thread"))) uintptr_t CopyStackContentsAndRewritePointers(
    uintptr_t bottom, uintptr_t top, size_t alignment, uintptr_t* destination) {
  const uintptr_t copy_bottom = reinterpret_cast<uintptr_t>(destination) + bottom % alignment;
  uintptr_t from = bottom, to = copy_bottom;
  // Single bytes are copied until `from` is at a word boundary. `to` reaches one at the same time,
  // since both have the same remainder.
  for (; from < top && from % kWordSize != 0; ++from, ++to)
    *reinterpret_cast<uint8_t*>(to) = *reinterpret_cast<const volatile uint8_t*>(from);
  for (; from < top; from += kWordSize, to += kWordSize) {
    // Any word whose value lies in the stack is taken for an address. For a stack from 0x1000 to
    // 0x1800 and a copy at 0x5000, 0x1010 becomes 0x5010, but 0x1800 stays.
    const uintptr_t word = *reinterpret_cast<const volatile uintptr_t*>(from);
    *reinterpret_cast<uintptr_t*>(to) = RewritePointerIfInStack(bottom, top, copy_bottom, word);
  }
  return copy_bottom;
}

}  // namespace base
