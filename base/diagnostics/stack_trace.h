#ifndef BASE_DIAGNOSTICS_STACK_TRACE_H_
#define BASE_DIAGNOSTICS_STACK_TRACE_H_

#include <signal.h>
#include <stddef.h>

#include <iosfwd>
#include <span>
#include <string>

namespace base {

// The return addresses of the functions that the calling thread is executing, innermost first. They
// are found by frame pointers, so a trace ends early at code that was compiled without them.
class StackTrace {
 public:
  static constexpr size_t kMaxFrames = 250;

  explicit StackTrace(size_t max_frames = kMaxFrames);
  // Copies the given addresses, but at most `kMaxFrames`.
  explicit StackTrace(std::span<const void* const> addresses);

  std::span<const void* const> addresses() const { return {frames_, count_}; }

  // Returns one line for each frame, with the function's name if it is known.
  std::string ToString() const;

 private:
  const void* frames_[kMaxFrames];
  size_t count_;
};

std::ostream& operator<<(std::ostream& out, const StackTrace& trace);

// Writes one line for each frame, beginning with `prefix`, but at most `StackTrace::kMaxFrames`.
void OutputStackTraceFrames(std::span<const void* const> frames, const char* prefix,
                            std::ostream& out);

// Stores the return addresses of the calling thread in `frames`, except the innermost `skip` ones,
// and returns how many it has stored. Allocates no memory if the thread has a `ThreadStackScope`.
size_t CollectStackTrace(std::span<const void*> frames, size_t skip = 0);

// Prepares a thread for crash reports. Every thread, also the main thread, creates such an object
// at the beginning of its main function, and keeps it as long as it runs. The object looks up where
// the thread's stack ends, which isn't possible during a crash. It also provides a separate stack
// for the signal handler that writes the report, so that even a stack overflow is reported.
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
