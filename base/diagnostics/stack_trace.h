#ifndef BASE_DIAGNOSTICS_STACK_TRACE_H_
#define BASE_DIAGNOSTICS_STACK_TRACE_H_

#include <signal.h>
#include <stddef.h>

#include <iosfwd>
#include <span>
#include <string>

namespace base {

// The return addresses of the functions that the calling thread is in, innermost first. They are
// found by frame pointers, so a trace ends early at code compiled without them.
class StackTrace {
 public:
  static constexpr size_t kMaxFrames = 250;

  explicit StackTrace(size_t max_frames = kMaxFrames);
  // Copies as many addresses as there is room for.
  explicit StackTrace(std::span<const void* const> addresses);

  std::span<const void* const> addresses() const { return {frames_, count_}; }

  // One line for each frame, with demangled names where they are known.
  std::string ToString() const;

 private:
  const void* frames_[kMaxFrames];
  size_t count_;
};

std::ostream& operator<<(std::ostream& out, const StackTrace& trace);

// Writes the first frames, at most `StackTrace::kMaxFrames`, each on a line after `prefix`.
void OutputStackTraceFrames(std::span<const void* const> frames, const char* prefix,
                            std::ostream& out);

// Fills `frames` with the return addresses of the calling thread, without the innermost `skip`
// ones, and returns how many there are. Doesn't allocate on a thread that has a
// `ThreadStackScope`.
size_t CollectStackTrace(std::span<const void*> frames, size_t skip = 0);

// Stands at the beginning of every thread's main function, that of the first thread included, for
// as long as the thread runs. It looks up where the stack ends, which can't be done while the
// process is dying, and gives crash reports a stack of their own, so that even a stack overflow is
// reported.
class ThreadStackScope {
 public:
  ThreadStackScope();
  ~ThreadStackScope();
  ThreadStackScope(const ThreadStackScope&) = delete;
  ThreadStackScope& operator=(const ThreadStackScope&) = delete;

 private:
  stack_t previous_signal_stack_;
  alignas(16) char signal_stack_[64 * 1024];
};

}  // namespace base

#endif  // BASE_DIAGNOSTICS_STACK_TRACE_H_
