#ifndef BASE_SCHEDULER_THREAD_POOL_KEEP_FRAME_H_
#define BASE_SCHEDULER_THREAD_POOL_KEEP_FRAME_H_

namespace base {

// Called at the end of a function that exists only to be seen in stack traces. Keeps the compiler
// from removing the function's frame by a tail call, and from merging the function with one that
// differs only in `mark`.
[[gnu::always_inline]] inline void KeepFrame(int mark) { asm volatile("" : : "r"(mark)); }

}  // namespace base

#endif  // BASE_SCHEDULER_THREAD_POOL_KEEP_FRAME_H_
