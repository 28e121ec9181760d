#ifndef BASE_SCHEDULER_THREAD_POOL_KEEP_FRAME_H_
#define BASE_SCHEDULER_THREAD_POOL_KEEP_FRAME_H_

namespace base {

// Ends a function that exists only to be seen in stack traces. The compiler can then neither leave
// its frame out nor merge it with one that has another `mark`.
[[gnu::always_inline]] inline void KeepFrame(int mark) { asm volatile("" : : "r"(mark)); }

}  // namespace base

#endif  // BASE_SCHEDULER_THREAD_POOL_KEEP_FRAME_H_
