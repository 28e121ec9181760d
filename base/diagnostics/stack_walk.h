#ifndef BASE_DIAGNOSTICS_STACK_WALK_H_
#define BASE_DIAGNOSTICS_STACK_WALK_H_

#include <stddef.h>
#include <stdint.h>

#include <span>

// Functions that read the stack, for stack traces and crash reports. All of them are safe in signal
// handlers.
namespace base {

// Follows the frame pointers from `frame_pointer`, which must be a valid frame of the calling
// thread. Stores the return addresses in `frames`, except the first `skip` ones, and returns how
// many it has stored. Code that was compiled without frame pointers breaks the chain, which ends
// the walk. Nothing outside the stack is read. If `stack_end` is 0 (unknown), only the first frame
// is used.
size_t WalkFramePointers(uintptr_t frame_pointer, uintptr_t stack_end, size_t skip,
                         std::span<const void*> frames);

// Returns whether `frame_pointer` can point to a frame of a stack that reaches from `lowest` to
// `stack_end`, so that it's safe to read.
bool IsPlausibleFrame(uintptr_t frame_pointer, uintptr_t lowest, uintptr_t stack_end);

// Returns the end of the calling thread's stack (the address after its highest byte), or 0 if it
// hasn't been looked up yet.
uintptr_t KnownStackEnd();

}  // namespace base

#endif  // BASE_DIAGNOSTICS_STACK_WALK_H_
