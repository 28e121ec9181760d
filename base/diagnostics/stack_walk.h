#ifndef BASE_DIAGNOSTICS_STACK_WALK_H_
#define BASE_DIAGNOSTICS_STACK_WALK_H_

#include <stddef.h>
#include <stdint.h>

#include <span>

// Safe in signal handlers. Only stack traces and crash reports use this.
namespace base {

// Follows the chain of frames that begins at `frame_pointer`, a valid frame of the calling thread,
// and stores their return addresses, without the first `skip` ones. Frames of code without frame
// pointers break the chain at any place; nothing outside the stack is read then. With an unknown
// `stack_end` (0) only the first frame is certain.
size_t WalkFramePointers(uintptr_t frame_pointer, uintptr_t stack_end, size_t skip,
                         std::span<const void*> frames);

// Whether `frame_pointer` may be read as a frame of a stack that reaches from `lowest` to
// `stack_end`.
bool IsPlausibleFrame(uintptr_t frame_pointer, uintptr_t lowest, uintptr_t stack_end);

// The address behind the calling thread's stack, or 0 when nobody has looked it up yet.
uintptr_t KnownStackEnd();

}  // namespace base

#endif  // BASE_DIAGNOSTICS_STACK_WALK_H_
